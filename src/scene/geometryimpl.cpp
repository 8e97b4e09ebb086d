#include "scene/geometryimpl.h"

#include "scene/scene.h"

namespace renderer {

void CGeometryImpl::leaveScene() {
    if (scene_) scene_->removeGeometryEntry(*this);
}

}  // namespace renderer

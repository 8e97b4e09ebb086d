#include "scene/scenes.h"

#include "scene/scene.h"

namespace renderer {

IScene* Scenes::createScene() {
    return new CScene(*this);
}

}  // namespace renderer

/*
 * Passes a light's change on to the registry of its scene, static and dynamic lights by separate
 * calls; without a scene nothing happens.
 */
#include "scene/lightimpl.h"

#include "foundation/identifiers.h"
#include "scene/scene.h"

namespace renderer {

CLightImpl::CLightImpl(LightKind kind, uint32_t identifier)
    : kind_(kind), identifier_(identifier ? identifier : generateUID32()) {}

void CLightImpl::changed() {
    if (scene_) scene_->lights().staticLightChanged();
}

void CLightImplDynamic::changed() {
    if (scene_) scene_->lights().dynamicLightChanged(*this);
}

}  // namespace renderer

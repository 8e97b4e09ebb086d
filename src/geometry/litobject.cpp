/*
 * Gives an object its place in the scene and the records through which it takes light and casts
 * shadows. `stand` makes them at the first call and afterwards only moves them; `vanish` takes
 * them all away, after which `stand` may begin anew. The entity comes first and goes last, since
 * the other records refer to it.
 */
#include "geometry/litobject.h"

#include "scene/scene.h"

namespace renderer {

CLitObject::~CLitObject() = default;

void CLitObject::requestLights() {
    if (lightReceiver_) lightReceiver_->setLightsChanged();
}

ILightReceiverView* CLitObject::getReceiverView(CSceneView& view) {
    return CLitGeometryView::find(views_, view);
}

bool CLitObject::receivesShadowFrom(const CShadowCaster& caster) {
    // Its own shadow falls on it only with the flag `self`. Without a caster of its own the
    // pointer is null, and every caster passes.
    return flags().self || &caster != shadowCaster_.get();
}

bool CLitObject::castsOnto(const CLightReceiverRecord& receiver) {
    return &receiver != lightReceiver_.get();
}

void CLitObject::enumLights(const Enumerator& callback) {
    if (!dynamicReceiver_) return;
    // The weight is reported as the mean of its colours: (0.6, 0.3, 0.3) gives 0.4.
    for (const auto& [light, weight] : dynamicReceiver_->lights())
        callback(*light, (weight.r + weight.g + weight.b) / 3);
}

void CLitObject::stand(CScene& scene, const Place& place) {
    if (entity_) {
        entity_->setBox(place.box);
    } else {
        entity_ = std::make_unique<CGeomEntity>(scene, place.box);
        visibility_ = createVisibility(*entity_);
        lightReceiver_ = createLightReceiver(*entity_);
        // Needs `entity_`, and so comes after it; without one it would only remove the caster.
        castChanged();
    }
    setLightingPlace(place);
}

void CLitObject::vanish() {
    // Asked before the receiver is gone, for the call at the end depends on it.
    const bool wasLit = lightReceiver_ != nullptr;
    shadowCaster_.reset();
    dynamicReceiver_.reset();
    lightReceiver_.reset();
    visibility_.reset();
    entity_.reset();
    // Must be forgotten too: with the same box at the next `stand`, `setLightingPlace` would see
    // no change and make no dynamic receiver.
    lightingBox_.reset();
    if (wasLit) lightsChanged({});  // it may still be drawn, and nobody tells it any more when a light ends
}

std::unique_ptr<CLightReceiverRecord> CLitObject::createLightReceiver(CGeomEntity& entity) {
    return std::make_unique<CLightReceiverRecord>(entity.scene().lights(), entity, *this);
}

void CLitObject::setLightingPlace(const Place& place) {
    // An unchanged box needs only the new transformation. Without a receiver an equal box means
    // that there is none on either side, and nothing is to be done. Any other box, or its loss,
    // replaces the receiver and asks for lights again.
    if (dynamicReceiver_ && place.lightingBox == lightingBox_) return dynamicReceiver_->setTransform(place.world);
    if (place.lightingBox == lightingBox_) return;
    dynamicReceiver_.reset();
    lightingBox_ = place.lightingBox;
    if (lightingBox_)
        dynamicReceiver_ = std::make_unique<CDynamicLightReceiver>(entity_->scene().lights(), *lightReceiver_,
                                                                   *lightingBox_, place.world);
    requestLights();
}

void CLitObject::castChanged() {
    // The old caster goes in any case, so this also serves when the flag `cast` has been taken
    // away.
    shadowCaster_.reset();
    if (entity_ && flags().cast)
        shadowCaster_ = std::make_unique<CShadowCaster>(entity_->scene().lights(), *entity_, *this, getCasterParams());
}

void CLitObject::casterParamsChanged() {
    if (shadowCaster_) shadowCaster_->setParameters(getCasterParams());
}

}  // namespace renderer

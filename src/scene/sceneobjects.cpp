/*
 * Keeps a box registered with its scene from construction to destruction. A move tells the scene's
 * bounds and the visibility at once, while the light receiver and the shadow caster hear of it
 * when setPlaced follows.
 */
#include "scene/sceneobjects.h"

#include "scene/scene.h"
#include "scene/shadowcaster.h"

namespace renderer {

CGeomEntity::CGeomEntity(CScene& scene, const CObb3D& box, const CGeomEntity* thrownBy)
    : scene_(scene), box_(box), thrownBy_(thrownBy) {
    scene_.addEntity(*this);
}

CGeomEntity::~CGeomEntity() {
    scene_.removeEntity(*this);
}

void CGeomEntity::setBox(const CObb3D& box) {
    if (box == box_) return;
    box_ = box;
    scene_.entityBounds_.set(index_, aabbFromObb(box));
    if (visibility_) visibility_->entityMoved();
    requestPlacement();
}

void CGeomEntity::requestPlacement() {
    placed_ = false;
    scene_.placementPending_ = true;
}

void CGeomEntity::setPlaced(bool outside) {
    placed_ = true;
    outside_ = outside;
    // Told after both fields are set, so that they can already read the new place.
    if (lightReceiver_) lightReceiver_->setMoved();
    if (shadowCaster_) shadowCaster_->invalidate();
}

}  // namespace renderer

/*
 * Keeps the light registry informed of what is lit. Records and the receivers of moving objects
 * enter its lists when built and leave them when destroyed; in between, a move or another material
 * only sets flags, which the registry's refresh works off. A record also answers whether a sphere
 * or a box meets it, by its tree if it has one, else by its entity's box.
 */
#include "foundation/lists.h"
#include "geomath/abtree.h"
#include "geomath/boxtests.h"
#include "scene/lightregistry.h"

namespace renderer {

CLightReceiverRecord::CLightReceiverRecord(CSceneLightRegistry& registry, CGeomEntity& entity,
                                           ILightReceiverCallback& callback)
    : registry_(registry), entity_(entity), callback_(callback) {
    registry.add(*this);
    entity.lightReceiver_ = this;
}

CLightReceiverRecord::CLightReceiverRecord(CSceneLightRegistry& registry, CGeomEntity& entity,
                                           ILightReceiverCallback& callback, const CABTree& tree, const CMatrix& world)
    : CLightReceiverRecord(registry, entity, callback) {
    tree_ = &tree;
    world_ = world;
    inverseWorld_ = invertAffineMatrix(world);
}

CLightReceiverRecord::~CLightReceiverRecord() {
    entity_.lightReceiver_ = nullptr;
    registry_.remove(*this);
}

void CLightReceiverRecord::setTransform(const CMatrix& world) {
    // Without a tree the matrix has no use, and setMoved is the call that counts.
    if (!tree_ || world == world_) return;
    world_ = world;
    inverseWorld_ = invertAffineMatrix(world);
    moved_ = true;
    registry_.receiversChanged_ = true;
}

void CLightReceiverRecord::setMoved() {
    if (tree_) return;  // its matrix says more
    moved_ = true;
    registry_.receiversChanged_ = true;
}

void CLightReceiverRecord::setLightsChanged() {
    lightsChanged_ = true;
    registry_.receiversChanged_ = true;
}

bool CLightReceiverRecord::intersectsSphere(const CVector3& center, float radius) const {
    if (tree_) return tree_->intersectsSphere({transformPoint(center, inverseWorld_), radius});
    // Squares are compared, and touching counts: a box 3 away from the center is met by radius 3,
    // as 9 <= 9.
    return sqDistPointObb(entity_.box(), center) <= radius * radius;
}

bool CLightReceiverRecord::intersectsObb(const CObb3D& box) const {
    return tree_ ? tree_->intersectsObb(transformObb(inverseWorld_, box)) : testObbObb(box, entity_.box());
}

CDynamicLightReceiver::CDynamicLightReceiver(CSceneLightRegistry& registry, CLightReceiverRecord& owner,
                                             const CAabb3D& box, const CMatrix& world)
    : registry_(registry), owner_(owner), box_(box), world_(world), worldBox_(transformAabbToObb(world, box)) {
    registry.dynamicReceivers_.push_back(this);
    owner.setLightsChanged();
}

CDynamicLightReceiver::~CDynamicLightReceiver() {
    eraseFromBack(registry_.dynamicReceivers_, this);
}

void CDynamicLightReceiver::setTransform(const CMatrix& world) {
    if (world == world_) return;
    world_ = world;
    worldBox_ = transformAabbToObb(world, box_);
    moved_ = true;
    // The owner raises receiversChanged_, without which refresh would pass over this object even
    // with moved_ set.
    owner_.setLightsChanged();
}

}  // namespace renderer

/*
 * Lights and shadows several geometries as one object while each of them still draws itself. A
 * member joins through addMember; once the composite is in a scene it adds its members there too,
 * and remembers which ones it added so that it takes out no others. The place used for lighting is
 * the union of the members' world boxes, cached in bounds_ and renewed on request after
 * boundsDirty_ is set. Lights found for that place go on to the members, and so do the shadow
 * calls.
 */
#include "geometry/compositegeometry.h"

#include "norvane/host.h"
#include "scene/scene.h"

#include <stdexcept>

namespace renderer {

namespace {

constexpr const WChar* lightingElement = u"Lighting";

// An attribute that cannot be read as a vector ends the load with the caller's message, so no
// half-read envelope is kept.
CVector3 readVector(IXmlReaderNode& element, const WChar* attribute, const char* failure) {
    CVector3 value;
    if (!element.getAttributeVector3(element.findAttribute(attribute, false), &value))
        throw std::runtime_error(failure);
    return value;
}

}  // namespace

// Its members draw themselves. Here they are only lit and shadowed together.
class CCompositeGeometry::View final : public CLitGeometryView {
public:
    View(CSceneView& sceneView, CCompositeGeometry& composite)
        : CLitGeometryView(sceneView, composite.views_), composite_(composite) {}

    CGeometryImpl& getGeometry() override { return composite_; }
    bool isReceiving() override { return composite_.isInSight(sceneView()); }
    bool stopsShadows() override { return true; }
    void setShadowed(bool shadowed) override {
        forEach([&](ILightReceiverView& member) { member.setShadowed(shadowed); });
    }
    // Members are picked by stopsShadows and not by isReceiving, so one that forEach would leave
    // out can still draw here.
    void drawSecondDepth(CViewRenderInfo& view, const ShadowMapRecord& map) override {
        for (const Member& member : composite_.members_) {
            ILightReceiverView* const stopping = member.geometry->getReceiverView(sceneView());
            if (stopping && stopping->stopsShadows()) stopping->drawSecondDepth(view, map);
        }
    }
    void drawShadow(CViewRenderInfo& view, CShadowReceiverGroup& shadows, bool adds) override {
        forEach([&](ILightReceiverView& member) { member.drawShadow(view, shadows, adds); });
    }

private:
    // Hidden members take no part, and do not know the frame's camera.
    void forEach(auto&& call) {
        for (const Member& member : composite_.members_) {
            ILightReceiverView* const view = member.geometry->getReceiverView(sceneView());
            if (view && view->isReceiving()) call(*view);
        }
    }

    CCompositeGeometry& composite_;
};

CCompositeGeometry::CCompositeGeometry(uint32_t identifier)
    : CGeometryBase(identifier), CLitObject({.cast = true, .receive = true}) {}

// Since this constructor delegates, the object counts as made before the body runs: a throw from
// here runs the destructor, which then finds no members.
CCompositeGeometry::CCompositeGeometry(uint32_t identifier, IXmlReaderNode& description)
    : CCompositeGeometry(identifier) {
    CShadowsParams::read(&description);
    IXmlReaderNode* const lighting = description.findChild(lightingElement, false);
    if (!lighting) throw std::runtime_error("no lighting envelope data found");
    lightingEnvelope_.center = readVector(*lighting, u"center", "invalid lighting envelope center");
    lightingEnvelope_.extents = readVector(*lighting, u"extent", "invalid lighting envelope extent");
}

CCompositeGeometry::~CCompositeGeometry() {
    vanish();  // while it can still tell its members that their lights are gone
    // This walks members_ itself, so compositeReleased must not call removeMember, which would
    // erase from the list during the loop.
    for (const Member& member : members_) member.geometry->compositeReleased();
}

// Element and attribute names must stay the same as those the constructor reads, which throws when
// one of them is not found.
bool CCompositeGeometry::writeXml(IXmlWriterNode* description) {
    CShadowsParams::write(*description);
    const ReleasePtr<IXmlWriterNode> lighting(description->addChild(lightingElement));
    lighting->setAttributeVector3(u"center", lightingEnvelope_.center);
    lighting->setAttributeVector3(u"extent", lightingEnvelope_.extents);
    return true;
}

void* CCompositeGeometry::query(uint32_t wanted) {
    if (wanted == ICompositeGeometry::id) return static_cast<ICompositeGeometry*>(this);
    if (wanted == IShadowsParams::id) return static_cast<IShadowsParams*>(this);
    return CGeometryBase::query(wanted);
}

void CCompositeGeometry::release() {
    // Done before the base call, while the scene and the member list are still at hand.
    if (scene()) takeMembersOut(*scene());
    CGeometryBase::release();
}

// Members

void CCompositeGeometry::addMember(ICompositeGeometryMember& member) {
    // Without a scene the entry stays marked as not added until sceneChanged brings it in.
    members_.push_back({&member, false});
    boundsDirty_ = true;
    if (!scene()) return;
    bringIntoScene(members_.back());
    // The box has to include the new member before lights are requested for it.
    updatePlace();
    requestLights();
}

void CCompositeGeometry::removeMember(ICompositeGeometryMember& member) {
    // The entry goes before vanish, so the leaving member, which may be inside its destructor,
    // hears nothing more from here. It is compared by address alone.
    std::erase_if(members_, [&](const Member& entry) { return entry.geometry == &member; });
    boundsDirty_ = true;
    if (members_.empty()) vanish();
}

void CCompositeGeometry::bringIntoScene(Member& member) {
    // The answer is kept as the mark of ownership: a geometry that addGeometry did not take on
    // this call is left alone by takeMembersOut.
    member.isAdded = scene()->addGeometry(&member.geometry->getMember(), static_cast<IScene::Layer>(layer()));
}

void CCompositeGeometry::takeMembersOut(CScene& scene) {
    // The mark is cleared as it is read, so a second call, as from release and then sceneChanged,
    // removes nothing twice.
    for (Member& member : members_)
        if (std::exchange(member.isAdded, false)) scene.removeGeometry(&member.geometry->getMember());
}

// Its place in the scene

void CCompositeGeometry::sceneChanged(CScene* previous) {
    // By now scene() is the new scene and the old one comes as the argument; either may be null.
    // The old lights and members are dropped before any member enters the new scene.
    vanish();
    if (previous) takeMembersOut(*previous);
    if (!scene()) return;
    for (Member& member : members_) bringIntoScene(member);
    updatePlace();
}

void CCompositeGeometry::updateEntity() {
    if (scene()) updatePlace();
}

void CCompositeGeometry::updatePlace() {
    // Callers check that there is a scene. The box is already in world space, so world_ is passed
    // beside it and not applied to it.
    if (!members_.empty()) stand(*scene(), {obbFromAabb(updatedBounds()), world_, lightingEnvelope_});
}

void CCompositeGeometry::setWorldMatrix(const CMatrix& matrix) {
    if (matrix == world_) return;
    world_ = matrix;
    // Members place themselves relative to world_, so their world boxes move with it.
    boundsDirty_ = true;
    // In the foreground nobody asks for changes before a frame.
    if (scene() && layer() == IScene::foreground) updatePlace();
}

void CCompositeGeometry::setLightingEnvelope(const CAabb3D& envelope) {
    lightingEnvelope_ = envelope;
    if (scene()) updatePlace();
}

const CAabb3D& CCompositeGeometry::updatedBounds() {
    // With no members the last box is returned and the flag stays set, so the next member still
    // causes a new union.
    if (!boundsDirty_ || members_.empty()) return bounds_;
    boundsDirty_ = false;
    // Starting from a real box avoids taking in the origin by mistake: members spanning 2 to 4 and
    // 3 to 7 on an axis give 2 to 7, not 0 to 7.
    CBounds3D all = boundsFromAabb(members_.front().geometry->getWorldAabb());
    for (const Member& member : members_) {
        const CBounds3D bounds = boundsFromAabb(member.geometry->getWorldAabb());
        all = {minimum(all.min, bounds.min), maximum(all.max, bounds.max)};
    }
    return bounds_ = aabbFromBounds(all);
}

// In the scene's views

std::unique_ptr<CGeometryView> CCompositeGeometry::createView(CSceneView& view) {
    return std::make_unique<View>(view, *this);
}

std::unique_ptr<CVisibilityObject> CCompositeGeometry::createVisibility(CGeomEntity& entity) {
    return std::make_unique<CVisObjBox>(entity, true);  // members say themselves whether mirrors show them
}

// What is in the foreground is never hidden, nor is a member that the host has added to another scene.
bool CCompositeGeometry::isInSight(const CSceneView& view) const {
    // The cast holds because createVisibility makes nothing but a CVisObjBox. Without one the
    // composite counts as in sight.
    const auto* const box = static_cast<const CVisObjBox*>(visibility());
    return !box || &view.scene() != scene() || layer() == IScene::foreground || box->isVisible(view);
}

void CCompositeGeometry::lightsChanged(const ReceivedLights& lights) {
    for (const Member& member : members_) member.geometry->lightsChanged(lights);
}

void CCompositeGeometry::drawShadowDepth(CViewRenderInfo& view, const ShadowMapRecord& map) {
    // No question of sight is asked here; each member decides for itself whether it draws.
    for (const Member& member : members_) member.geometry->drawShadowDepth(view, map);
}

}  // namespace renderer

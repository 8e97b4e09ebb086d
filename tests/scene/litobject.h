/*
 * Stands in for real geometry in tests of light and shadow, registering with the scene as real
 * geometry would. Once the scene takes the object, sceneChanged builds its records, and through
 * them the scene calls back with lights and channels, which are kept in public fields for the
 * tests to read. Moving passes the new place on to the records, so it needs a scene. The object
 * must come from new, because release deletes it.
 */
#pragma once

#include "scene/geometryview.h"
#include "scene/scene.h"
#include "scene/shadowcaster.h"

#include <optional>

// What every lit geometry does in its scene, without anything to draw: it stands in a box, takes its light from all
// that the scene has, and casts a shadow. It keeps what the scene tells it.
class LitObject : public renderer::CGeometryImpl,
                  public renderer::IGeometry,
                  public renderer::ILightReceiverCallback,
                  public renderer::IShadowCasterCallback {
public:
    struct Records {
        Records(renderer::CScene& scene, LitObject& object, const CAabb3D& box, const CMatrix& world)
            : entity(scene, transformAabbToObb(world, box)),
              receiver(scene.lights(), entity, object),
              moving(scene.lights(), receiver, box, world),
              caster(scene.lights(), entity, object, object.shadow) {}

        // The order counts: the later records are built from the entity and the receiver, and
        // members end in reverse, so none outlives what it was given.
        renderer::CGeomEntity entity;
        renderer::CLightReceiverRecord receiver;
        renderer::CDynamicLightReceiver moving;
        renderer::CShadowCaster caster;
    };

    explicit LitObject(const CVector3& place, const CVector3& halfSize = {0.5f, 0.5f, 0.5f})
        : CGeometryImpl(0), box{{}, halfSize} {
        world.rows[3] = place;
    }

    // Only while in a scene, as there are no records otherwise. The entity takes the box in world
    // space, the moving receiver the matrix itself.
    void moveTo(const CVector3& place) {
        world.rows[3] = place;
        records->entity.setBox(transformAabbToObb(world, box));
        records->moving.setTransform(world);
    }

    // CGeometryImpl
    IGeometry* getInterface() override { return this; }
    std::unique_ptr<renderer::CGeometryView> createView(renderer::CSceneView&) override {
        throw std::logic_error("it has nothing to show");
    }
    void sceneChanged(renderer::CScene*) override {
        // The old records go first, while what they refer to is still there; new ones follow only
        // if there is a scene now.
        records.reset();
        if (scene()) records.emplace(*scene(), *this, box, world);
    }

    // IGeometry
    void* query(uint32_t wanted) override {
        // The cast matters: with several base classes the address of this one may differ from that
        // of the object, and a void pointer cannot be adjusted later.
        return wanted == CGeometryImpl::id ? static_cast<CGeometryImpl*>(this) : nullptr;
    }
    void release() override {
        // Before the delete, since virtual calls made from a base destructor no longer reach this
        // class.
        leaveScene();
        delete this;
    }
    uint32_t getId() override { return identifier(); }
    void setId(uint32_t identifier) override { setIdentifier(identifier); }
    bool isVisible() override { return true; }
    void setVisible(bool) override {}
    bool isVisibleInPlanarViews() override { return true; }
    void setVisibleInPlanarViews(bool) override {}

    CAabb3D box;
    CMatrix world;
    renderer::CPrefabShadowsParam shadow;
    std::optional<Records> records;  // while it is in a scene

    // What it was told
    int tellings = 0;
    int changes = 0;  // of lights that reach it
    std::vector<renderer::CLightImplDynamic*> lights;
    std::vector<uint32_t> channels;
    uint32_t enumerations = 0;  // of its lights, for its shadow

protected:
    // ILightReceiverCallback
    void lightsChanged(const renderer::ReceivedLights& received) override {
        ++tellings;
        lights.assign(received.dynamic.begin(), received.dynamic.end());
        channels.assign(received.activeChannels.begin(), received.activeChannels.end());
    }
    renderer::ILightReceiverView* getReceiverView(renderer::CSceneView&) override { return nullptr; }
    // An object does not shade itself; castsOnto keeps the same rule from the caster's side.
    bool receivesShadowFrom(const renderer::CShadowCaster& caster) override { return &caster != &records->caster; }
    void lightChanged(renderer::CLightImplDynamic&) override { ++changes; }

    // IShadowCasterCallback
    bool castsOnto(const renderer::CLightReceiverRecord& receiver) override { return &receiver != &records->receiver; }
    void enumLights(const Enumerator& callback) override {
        ++enumerations;
        // The shadow follows the lights of the moving receiver, not the dynamic ones in the list
        // above. Each counts by the mean of its weight: {1, 0.5, 0} gives 0.5.
        for (const auto& [light, weight] : records->moving.lights())
            callback(*light, (weight.r + weight.g + weight.b) / 3);
    }
    void drawShadowDepth(renderer::CViewRenderInfo&, const renderer::ShadowMapRecord&) override {}
};

#pragma once

#include "geometry/materialgeometryview.h"
#include "scene/lightregistry.h"
#include "scene/shadowcaster.h"
#include "scene/visibilityobjects.h"

#include <optional>

namespace renderer {

// The part of a geometry that its scene has as one thing: it stands somewhere, is seen or not, takes light and shadows,
// and casts a shadow of its own.
class CLitObject : public CShadowsParams, public ILightReceiverCallback, public IShadowCasterCallback {
public:
    ~CLitObject() override;

    // Null while it is in no scene, or has no part in light there.
    CGeomEntity* entity() const { return entity_.get(); }
    const CDynamicLightReceiver* dynamicReceiver() const { return dynamicReceiver_.get(); }
    // It has materials that do not know its lights yet.
    void requestLights();

    // ILightReceiverCallback, IShadowCasterCallback
    ILightReceiverView* getReceiverView(CSceneView& view) override;
    bool receivesShadowFrom(const CShadowCaster& caster) override;
    bool castsOnto(const CLightReceiverRecord& receiver) override;
    void enumLights(const Enumerator& callback) override;

protected:
    struct Place {
        CObb3D box;                          // around all of it, in the world
        CMatrix world;                       // leads there from its own space
        std::optional<CAabb3D> lightingBox;  // in its own space: where it takes the light of things that move
    };

    explicit CLitObject(const Flags& flags) : CShadowsParams(flags) {}

    // Brings it into the scene, or moves it there. An equal place changes nothing.
    void stand(CScene& scene, const Place& place);
    void vanish();

    virtual std::unique_ptr<CVisibilityObject> createVisibility(CGeomEntity& entity) = 0;
    virtual std::unique_ptr<CLightReceiverRecord> createLightReceiver(CGeomEntity& entity);
    CVisibilityObject* visibility() const { return visibility_.get(); }

    void castChanged() override;
    void casterParamsChanged() override;

    CLitGeometryView::List views_;

private:
    void setLightingPlace(const Place& place);

    // Each needs those above it.
    std::unique_ptr<CGeomEntity> entity_;
    std::unique_ptr<CVisibilityObject> visibility_;
    std::unique_ptr<CLightReceiverRecord> lightReceiver_;
    std::unique_ptr<CDynamicLightReceiver> dynamicReceiver_;
    std::unique_ptr<CShadowCaster> shadowCaster_;
    std::optional<CAabb3D> lightingBox_;  // that of the dynamic receiver
};

}  // namespace renderer

#pragma once

#include "geometry/litobject.h"
#include "scene/geometrybase.h"

namespace renderer {

// A geometry that can belong to a composite, which then stands in the scene for it. It joins when it is made, and
// leaves when it ends.
struct ICompositeGeometryMember {
    virtual IGeometry& getMember() = 0;
    virtual CAabb3D getWorldAabb() = 0;
    // What reaches the composite.
    virtual void lightsChanged(const ReceivedLights& lights) = 0;
    virtual ILightReceiverView* getReceiverView(CSceneView& view) = 0;  // null where it has none
    virtual void drawShadowDepth(CViewRenderInfo& view, const ShadowMapRecord& map) = 0;
    virtual void compositeReleased() = 0;  // from now on it stands for itself

protected:
    ~ICompositeGeometryMember() = default;
};

// Several geometries as one: a body with what it wears and carries. They are lit from one place and cast one shadow.
class CCompositeGeometry final : public CGeometryBase<ICompositeGeometry>, public CLitObject {
public:
    explicit CCompositeGeometry(uint32_t identifier);
    CCompositeGeometry(uint32_t identifier, IXmlReaderNode& description);
    ~CCompositeGeometry() override;

    // For members
    void addMember(ICompositeGeometryMember& member);
    void removeMember(ICompositeGeometryMember& member);
    void invalidateBounds() { boundsDirty_ = true; }
    const CMatrix& world() const { return world_; }
    bool isInSight(const CSceneView& view) const;

    // CGeometryImpl
    std::unique_ptr<CGeometryView> createView(CSceneView& view) override;
    void updateEntity() override;
    bool supportsForeground() const override { return true; }
    void sceneChanged(CScene* previous) override;

    // ICompositeGeometry
    void* query(uint32_t wanted) override;
    void release() override;
    bool isVisible() override { return false; }
    void setVisible(bool) override {}
    bool isVisibleInPlanarViews() override { return false; }
    void setVisibleInPlanarViews(bool) override {}
    void getWorldMatrix(CMatrix* matrix) override { *matrix = world_; }
    void setWorldMatrix(const CMatrix& matrix) override;
    void getLightingEnvelope(CAabb3D* envelope) override { *envelope = lightingEnvelope_; }
    void setLightingEnvelope(const CAabb3D& envelope) override;
    void getBounds(CAabb3D* bounds) override { *bounds = updatedBounds(); }
    bool writeXml(IXmlWriterNode* description) override;

private:
    class View;
    struct Member {
        ICompositeGeometryMember* geometry;
        bool isAdded;  // to the scene by the composite, and not by the host
    };

    void bringIntoScene(Member& member);
    void takeMembersOut(CScene& scene);
    const CAabb3D& updatedBounds();
    void updatePlace();

    // CLitObject
    std::unique_ptr<CVisibilityObject> createVisibility(CGeomEntity& entity) override;
    CPrefabShadowsParam& getCasterParams() override { return casterParams_; }
    void lightsChanged(const ReceivedLights& lights) override;
    void drawShadowDepth(CViewRenderInfo& view, const ShadowMapRecord& map) override;

    std::vector<Member> members_;
    CMatrix world_;
    CAabb3D lightingEnvelope_ = {{}, {1, 1, 1}};
    CAabb3D bounds_;
    bool boundsDirty_ = true;
    CPrefabShadowsParam casterParams_;
};

}  // namespace renderer

#pragma once

#include "geometry/litobject.h"
#include "geometry/materialdynamic.h"
#include "geometry/receiverlights.h"
#include "scene/geometrybase.h"

namespace renderer {

class Scenes;

// A geometry that the host writes itself, and may write again in every frame.
class CGeometryDynamic final : public CGeometryBase<IGeometryDynamic>,
                               public CLitObject,
                               public CMaterialTransparency,
                               private IDiscardable {
public:
    explicit CGeometryDynamic(Scenes& scenes);
    // Without vertices: these are the host's to write.
    CGeometryDynamic(Scenes& scenes, uint32_t identifier, IReadStream& stream, IXmlReaderNode* description);
    ~CGeometryDynamic() override;

    Scenes& scenes() const { return scenes_; }
    const WText& name() const { return name_; }

    // For its materials
    void materialFacesChanged();  // one has its first faces, or none any more
    void materialBoundsChanged();

    // CGeometryImpl
    std::unique_ptr<CGeometryView> createView(CSceneView& view) override;
    void updateEntity() override;
    void sceneChanged(CScene* previous) override;

    // IGeometryDynamic
    void* query(uint32_t wanted) override;
    bool isVisibleInPlanarViews() override { return true; }
    void setVisibleInPlanarViews(bool) override {}
    void getName(ISafeStringW* name) override { name->assign(name_.c_str()); }
    void setName(const WChar* name) override { name_ = name; }
    void getWorldMatrix(CMatrix* matrix) override { *matrix = world_; }
    void setWorldMatrix(const CMatrix& matrix) override { world_ = matrix; }
    bool getBounds(CAabb3D* bounds) override;
    void setBounds(const CAabb3D& bounds) override;
    IMaterialListDynamic* getMaterials() override { return &materials_; }
    bool save(IWOStream* stream, IXmlWriterNode* description, IErrorSink* sink) override;
    void validate(engine::IValidator* validator, IUsageCollector* usage) override;

private:
    class View;

    class MaterialList final : public CMaterialList<CMaterialDynamic, IMaterialListDynamic> {
    public:
        explicit MaterialList(CGeometryDynamic& geometry) : geometry_(geometry) {}
        IMaterialDynamic* addMaterial(uint32_t vertexCount, uint32_t faceCount) override;

    private:
        CGeometryDynamic& geometry_;
    };

    // Around all that is drawn; nothing as long as no material says where it is.
    const std::optional<CAabb3D>& updatedBounds();

    // CLitObject
    std::unique_ptr<CVisibilityObject> createVisibility(CGeomEntity& entity) override;
    CPrefabShadowsParam& getCasterParams() override { return casterParams_; }
    void lightsChanged(const ReceivedLights& lights) override;
    void drawShadowDepth(CViewRenderInfo& view, const ShadowMapRecord& map) override;

    // CMaterialTransparency
    CObb3D getBox() override;

    // IDiscardable
    void discard() override;
    void restore() override {}  // when the host writes again

    Scenes& scenes_;
    WText name_ = u"{dynamic}";
    CMatrix world_;
    std::optional<CAabb3D> bounds_;
    bool hasHostBounds_ = false;  // the host has set them
    CPrefabShadowsParam casterParams_;
    ReceiverLights receiverLights_;
    MaterialList materials_{*this};
    DiscardableRegistration registration_;
};

}  // namespace renderer

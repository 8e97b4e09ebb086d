#pragma once

#include "geometry/compositegeometry.h"
#include "geometry/prefabbanim.h"
#include "geometry/receiverlights.h"
#include "scene/geometrybase.h"
#include "scene/scenerenderlist.h"

namespace renderer {

// A skinned prefab as a member of a composite, in the pose that the host gives it.
//
// The device moves each vertex with up to four bones. Whoever needs the mesh here gets an approximation: each vertex
// with its strongest bone.
class CGeometryBAnim final : public CGeometryBase<IGeometryBAnim>,
                             public IGeomIntersectable,
                             public CMaterialTransparency,
                             public CSceneRenderList,
                             public ICompositeGeometryMember {
public:
    explicit CGeometryBAnim(PrefabUse<CGeometryPrefabBAnim> prefab);
    ~CGeometryBAnim() override;

    void join(CCompositeGeometry& composite);

    std::unique_ptr<CBAnimImportData> createImportData() const;  // null when the prefab has none
    void meshChanged();                                          // that of its prefab

    // CGeometryImpl
    std::unique_ptr<CGeometryView> createView(CSceneView& view) override;
    void updateEntity() override;
    bool supportsForeground() const override { return true; }
    void sceneChanged(CScene* previous) override;

    // IGeometryBAnim
    void* query(uint32_t wanted) override;
    bool isVisibleInPlanarViews() override { return true; }
    void setVisibleInPlanarViews(bool) override {}
    IGeometryPrefabBAnim* getPrefab() override { return prefab_.get(); }
    void getPrefabName(ISafeStringW* name) override { prefab_->getName(name); }
    void getWorldMatrix(CMatrix* matrix) override { *matrix = local_; }
    void setWorldMatrix(const CMatrix& matrix) override;
    void advanceTextures(uint32_t nanoseconds) override;
    float getScale() override { return scale_; }
    void setScale(float scale) override;
    uint32_t getBoneCount() override { return static_cast<uint32_t>(boneMatrices_.size()); }
    uint32_t findBone(const char* name) override;
    void getBoneName(uint32_t bone, ISafeString* name) override;
    void resetBoneMatrices() override;
    void getBoneMatrix(uint32_t bone, CMatrix* matrix) override;
    void setBoneMatrix(uint32_t bone, const CMatrix& matrix) override;
    void getWorldBox(CObb3D* box) override { *box = getBox(); }
    bool intersectRay(const CRay3D& ray, bool edges, IGeneric* importData, float* distance) override;
    bool intersectRayAny(const CRay3D& ray, bool edges, IGeneric* importData) override;
    IMaterialList* getMaterials() override { return &prefab_->materials(); }
    bool isMaterialVisible(uint32_t material) override;
    void setMaterialVisible(uint32_t material, bool visible) override;
    ILocalEffectParameters* getMaterialParameters(uint32_t material) override;
    ISceneRenderList* getSceneRenderList() override { return this; }

    // IGeomIntersectable
    bool intersectAny(const CRay3D& ray, float farthest) override;
    bool intersectNearest(const CRay3D& ray, float* distance) override;

    // ISceneRenderList
    uint32_t getUses(uint32_t index) override { return prefab_->materials().getProjectionUses(index); }

    // ICompositeGeometryMember
    IGeometry& getMember() override { return *this; }
    CAabb3D getWorldAabb() override { return aabbFromObb(getBox()); }
    void lightsChanged(const ReceivedLights& lights) override;
    ILightReceiverView* getReceiverView(CSceneView& view) override { return CLitGeometryView::find(views_, view); }
    void drawShadowDepth(CViewRenderInfo& view, const ShadowMapRecord& map) override;
    void compositeReleased() override { composite_ = nullptr; }

private:
    class View;
    class Material;

    CMatrix world() const;
    CRay3D toLocal(const CRay3D& ray) const;
    void moved();
    void poseChanged();
    void updateSkin();
    const CAabb3D& updatedBounds();
    // Calls `visit` with the corners of each face near the ray, until it returns true; tells whether it did.
    bool anyFaceNear(const CRay3D& ray, auto&& visit);

    // CMaterialTransparency, CSceneRenderList
    CObb3D getBox() override;
    void sceneRendersChanged() override;

    const PrefabUse<CGeometryPrefabBAnim> prefab_;
    CCompositeGeometry* composite_ = nullptr;  // null again when it ends before this
    CMatrix local_;
    float scale_ = 1;
    std::vector<CMatrix> boneMatrices_;
    std::vector<DualQuat> bones_;  // the same for shaders, with the prefab's own transformation
    bool skinDirty_ = true, boundsDirty_ = true;
    CAabb3D bounds_;  // in its own space, before the scale
    ReceiverLights receiverLights_;
    CLitGeometryView::List views_;
    std::vector<std::unique_ptr<Material>> materials_;  // one for each of the prefab
    std::unique_ptr<CGeomEntity> entity_;
    std::unique_ptr<CVisObjBox> visibility_;
};

}  // namespace renderer

/*
 * Declares one placed instance of a rigid prefab. Mesh, tree, material list and shadow parameters
 * come from the prefab, which instances can share, while the matrix, the flags, the lightmap
 * textures and one Material for each prefab material belong to the instance. Changes of the shared
 * parts come in through the calls kept for the prefab. Changes of the shadow parameters go the
 * other way, from the instance to the prefab. The place in the scene and the received light run
 * through the CLitObject base.
 */
#pragma once

#include "geometry/bakelight.h"
#include "geometry/compositegeometry.h"
#include "geometry/litobject.h"
#include "geometry/materialinstance.h"
#include "geometry/materiallightmaps.h"
#include "geometry/placement.h"
#include "geometry/prefabrigid.h"
#include "geometry/receiverlights.h"
#include "scene/geometrybase.h"
#include "scene/scenerenderlist.h"

namespace renderer {

// A rigid prefab in one place: alone, or as a member of a composite.
class CGeometryRigid final : public CGeometryBase<IGeometryRigid>,
                             public CLitObject,
                             public CMaterialTransparency,
                             public CSceneRenderList,
                             public CSimplePlaceableGeom,
                             public ICompositeGeometryMember {
public:
    using PrefabPtr = PrefabUse<CGeometryPrefabRigid>;

    CGeometryRigid(PrefabPtr prefab, uint32_t identifier);
    ~CGeometryRigid() override;

    void join(CCompositeGeometry& composite);
    // An instance as it was saved. The stream may be null; otherwise the result tells whether the light in it fits the
    // prefab, and is therefore used. Without import data it is kept on the device alone.
    bool load(IReadStream* stream, IXmlReaderNode* description, CRigidImportData* importData);
    std::unique_ptr<CRigidImportData> createImportData() const;  // null when the prefab has none

    // For its prefab
    void meshChanging();
    void meshChanged();
    void lightingBoxChanged();
    // Listeners are optional, so this lets a caller find out beforehand whether telling would
    // reach anybody.
    bool hasListener() const { return listener_ != nullptr; }
    // Does nothing without a listener, so the caller needs no test of its own.
    void tellListener() const {
        if (listener_) listener_->onLightingBoxChanged();
    }
    // The qualified name picks the version of the base. An unqualified call would reach the
    // override below, which hands the change back to the prefab.
    void updateShadow() { CLitObject::casterParamsChanged(); }

    // CGeometryImpl
    std::unique_ptr<CGeometryView> createView(CSceneView& view) override;
    bool supportsForeground() const override { return true; }
    void sceneChanged(CScene* previous) override;

    // IGeometryRigid
    void* query(uint32_t wanted) override;
    IGeometryPrefabRigid* getPrefab() override { return prefab_.get(); }
    void getPrefabName(ISafeStringW* name) override { prefab_->getName(name); }
    // Gives out local_ just as it is stored and does not go through world().
    void getWorldMatrix(CMatrix* matrix) override { *matrix = local_; }
    void setWorldMatrix(const CMatrix& matrix) override;
    void advanceTextures(uint32_t nanoseconds) override;
    bool isDynamicReceiver() override { return isDynamicReceiver_; }
    void setDynamicReceiver(bool on) override;
    bool receivesFogVolumes() override { return receivesFogVolumes_; }
    // Only stores the flag and notifies nobody, so whoever depends on it has to ask again.
    void setReceivesFogVolumes(bool receives) override { receivesFogVolumes_ = receives; }
    // The box of the prefab's tree, without the matrix of this instance, so instances of one
    // prefab all give the same box.
    void getLocalBox(CAabb3D* box) override { *box = prefab_->tree().box; }
    bool intersectRay(const CRay3D& ray, bool edges, IGeneric* importData, float* distance) override;
    bool intersectRayAny(const CRay3D& ray, bool edges, IGeneric* importData) override;
    // This list belongs to the prefab, so a change made through it concerns the other instances of
    // that prefab too.
    IMaterialList* getMaterials() override { return &prefab_->materials(); }
    IMaterialPV* getMaterialPV(uint32_t material) override;
    ILocalEffectParameters* getMaterialParameters(uint32_t material) override;
    ISceneRenderList* getSceneRenderList() override { return this; }
    bool save(IWOStream* stream, IXmlWriterNode* description, IErrorSink* sink, IGeneric* importData) override;
    ISimpleMesh* createSimpleMesh(uint32_t count, const uint32_t* materials, IGeneric* importData) override;
    IGeomSampler* createSampler(IGeneric* importData) override;
    void resetLightmaps(IGeneric* importData) override;
    bool storeBakedLighting(ILightmapBuilderScene* scene, ILightmapObject* object, uint32_t channel,
                            const AtlasParams& atlas, uint32_t detail, IGeneric* importData,
                            IProgressCallback* progress, IErrorSink* sink) override;
    uint32_t getMemorySize(IGeneric* importData) override;
    bool exportLightmaps(const WChar* nativePrefix, IGeneric* importData) override;
    bool isPerVertexLighting() override { return isPerVertexLighting_; }
    void setPerVertexLighting(bool on) override;
    IGeometryRigid* clone(IGeneric** importData) override;
    // Kept as a plain pointer that holds no reference. The listener must stay alive until it is
    // replaced or set to null.
    void setListener(IListener* listener) override { listener_ = listener; }

    // ISceneRenderList
    uint32_t getUses(uint32_t index) override { return prefab_->materials().getProjectionUses(index); }

    // ICompositeGeometryMember, and the same for one that stands alone
    IGeometry& getMember() override { return *this; }
    CAabb3D getWorldAabb() override;
    void lightsChanged(const ReceivedLights& lights) override;
    // The qualification is needed: without it this method would call itself without end.
    ILightReceiverView* getReceiverView(CSceneView& view) override { return CLitObject::getReceiverView(view); }
    void drawShadowDepth(CViewRenderInfo& view, const ShadowMapRecord& map) override;
    void compositeReleased() override;

private:
    class View;
    // Only declared here. Destroying the vector of unique_ptr below needs the complete type, which
    // is why the destructor is not defined in this header.
    class Material;

    CRigidImportData* findImportData(IGeneric* importData) const;  // null for that of others
    CMatrix world() const;
    CRay3D toLocal(const CRay3D& ray) const;
    void place();
    // The cast is unchecked, so createVisibility must not make any other kind of object than a
    // CVisObjGeomTree.
    CVisObjGeomTree* seenTree() const { return static_cast<CVisObjGeomTree*>(visibility()); }  // null when all is seen
    const CDynamicLightReceiver* lightSource() const;
    void requestNewLights();
    // The light of each material goes to the device. The result tells which pages of lightmaps it needs.
    std::vector<bool> bindLight(const std::vector<LightmapCoords>& light);
    void dropLight();
    std::vector<FacePage> layOutPage(const CFacePictures& pictures, std::span<const uint32_t> materials,
                                     const AtlasParams& atlas) const;
    void collectLeaves(const CObb3D& box, std::vector<LeafRange>& leaves) const;
    // The second number is the index of the last leaf, not a count: five leaves give {0, 4}. The
    // tree must have at least one leaf, since the subtraction is unsigned.
    LeafRange allLeaves() const { return {0, static_cast<uint32_t>(prefab_->tree().leaves.size() - 1)}; }

    // CLitObject
    std::unique_ptr<CVisibilityObject> createVisibility(CGeomEntity& entity) override;
    std::unique_ptr<CLightReceiverRecord> createLightReceiver(CGeomEntity& entity) override;
    CPrefabShadowsParam& getCasterParams() override { return prefab_->casterParams(); }
    // The parameters are those of the prefab, so the news goes there instead of staying with this
    // one instance.
    void casterParamsChanged() override { prefab_->casterParamsChanged(); }

    // CMaterialTransparency, CSceneRenderList, CSimplePlaceableGeom
    CObb3D getBox() override;
    void sceneRendersChanged() override;
    CGeomEntity* getEntity() override { return entity(); }
    ReleasePtr<IBaseMesh> getPlacementSource(IGeneric* importData, CMatrix* world) override;

    // Fixed for the life of the instance. As the first member it is destroyed after the others, so
    // the prefab is still held while the materials go.
    const PrefabPtr prefab_;
    // Null at first: a new instance stands alone.
    CCompositeGeometry* composite_ = nullptr;
    IListener* listener_ = nullptr;
    CMatrix local_;
    bool isDynamicReceiver_ = false;
    bool receivesFogVolumes_ = false;
    bool isPerVertexLighting_ = false;
    CLightmapsSet::PageTextures lightmaps_;
    ReceiverLights receiverLights_;
    std::vector<std::unique_ptr<Material>> materials_;  // one for each of the prefab
};

}  // namespace renderer

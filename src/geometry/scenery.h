#pragma once

#include "core/core.h"
#include "effects/effects.h"
#include "geometry/bakelight.h"
#include "geometry/import/importmaterials.h"
#include "geometry/materiallightmaps.h"
#include "geometry/receiverlights.h"
#include "geometry/stdmaterialinfo.h"
#include "scene/geometrybase.h"
#include "scene/scenes.h"

// What static geometry and levels have in common: a mesh of their own, which stays where the host has put it, and light
// that was baked on it.

namespace renderer {

// What the host may keep of one: its meshes with their baked light, and the pages of that light.
struct CSceneryImportData : IGeneric {
    static constexpr uint32_t id = 0x52c1e07b;

    CSceneryImportData(std::shared_ptr<CGeomImportData> source, std::unique_ptr<CLightmapsSet> pages)
        : source(std::move(source)), pages(std::move(pages)) {}

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }

    CGeomMaterialLMap& mesh(uint32_t material) const {
        return static_cast<CGeomMaterialLMap&>(*source->materials[material]);
    }

    const std::shared_ptr<CGeomImportData> source;
    const std::unique_ptr<CLightmapsSet> pages;
};

// `Interface` is IGeometryStatic or IGeometryLevel.
template <typename Interface>
class CScenery : public CGeometryBase<Interface>, public ILightReceiverCallback {
public:
    Scenes& scenes() const { return scenes_; }
    const WText& name() const { return name_; }
    const CMatrix& world() const { return world_; }
    IDirect3DBaseTexture9* findLightmap(uint32_t lightmap, const LightInput& input) const;  // null without one
    CSceneryImportData* findImportData(IGeneric* importData) const;                         // null for that of others
    void requestLights();  // it has materials that do not know them yet
    // New streams for the vertices of one material.
    bool importStreams(uint32_t material, const IStreamImport::Source& streams, IGeneric* importData);

    // IGeometryScenery
    void* query(uint32_t wanted) override;
    void getName(ISafeStringW* name) override { name->assign(name_.c_str()); }
    void setName(const WChar* name) override { name_ = name; }
    void getWorldMatrix(CMatrix* matrix) override { *matrix = world_; }
    bool intersectRay(const CRay3D& ray, bool edges, IGeneric* importData, float* distance) override;
    bool intersectRayAny(const CRay3D& ray, bool edges, IGeneric* importData) override;
    ISimpleMesh* createSimpleMesh(uint32_t count, const uint32_t* materials, IGeneric* importData) override;
    IGeomSampler* createSampler(IGeneric* importData) override;
    void resetLightmaps(IGeneric* importData) override;
    bool storeBakedLighting(ILightmapBuilderScene* scene, ILightmapObject* object, uint32_t channel,
                            const AtlasParams& atlas, uint32_t detail, IGeneric* importData,
                            IProgressCallback* progress, IErrorSink* sink) override;
    void rebuildBuffers(IGeneric* importData) override;
    uint32_t getMemorySize(IGeneric* importData) override;
    bool exportLightmaps(const WChar* nativePrefix, IGeneric* importData) override;
    bool isPerVertexLighting() override { return isPerVertexLighting_; }
    void setPerVertexLighting(bool on) override;

    // ILightReceiverCallback
    void lightsChanged(const ReceivedLights& lights) override { setLights(receiverLights_.collect(nullptr, lights)); }
    ILightReceiverView* getReceiverView(CSceneView& view) override { return CLitGeometryView::find(views_, view); }
    bool receivesShadowFrom(const CShadowCaster&) override { return true; }

protected:
    CScenery(Scenes& scenes, uint32_t identifier, const WChar* name)
        : CGeometryBase<Interface>(identifier), scenes_(scenes), name_(name) {}

    virtual CMaterialListBase& materialList() = 0;
    virtual void buildMaterial(uint32_t material, const CGeomImportData::CMaterial& mesh) = 0;  // its buffers
    // With other faces than before, which cast other shadows: all lightmaps go. False, with nothing changed, when the
    // host can't divide them.
    virtual bool replaceMesh(uint32_t material, std::unique_ptr<CGeomImportData::CMaterial> mesh,
                             CSceneryImportData& importData) = 0;
    virtual void setLights(const CReceiverLightSet& lights) = 0;
    virtual std::vector<bool> usedPages() const = 0;

    // For bakes
    virtual bool keepsLightAtVertices(uint32_t material) const = 0;
    virtual std::vector<FacePage> layOutPages(const CGeomImportData& source, const CFacePictures& pictures,
                                              std::span<const uint32_t> materials) = 0;
    // Finds the lightmaps that belong to its materials, with those that have just come to one channel.
    virtual std::set<uint32_t> assignLightmaps(const CSceneryImportData& data, uint32_t channel,
                                               const BakedLight& baked) = 0;
    // Finds those that are left when one material has lost its baked light.
    virtual std::set<uint32_t> releaseLightmaps(const CSceneryImportData& data, uint32_t material) = 0;

    CSceneryImportData& requireImportData(IGeneric* importData) const;
    void optimizeAndBuild(uint32_t material, CGeomImportData::CMaterial& mesh);
    void updateLightmaps(const CLightmapsSet& pages);  // after changes of what the effects read of them

    CRay3D toLocal(const CRay3D& ray) const;

    Scenes& scenes_;
    WText name_;
    CMatrix world_;
    // The import data is the host's. It is known again by its meshes.
    std::weak_ptr<const CGeomImportData> source_;
    CLightmapsSet::PageTextures lightmaps_;

    CLitGeometryView::List views_;
    // The receiver needs the entity.
    std::unique_ptr<CGeomEntity> entity_;
    std::unique_ptr<CLightReceiverRecord> lightReceiver_;

private:
    ReceiverLights receiverLights_;
    bool isPerVertexLighting_ = false;
};

// A material of such a geometry. `StdInfo` says how its faces are divided.
template <typename StdInfo, typename Geometry>
class CSceneryMaterial : public StdInfo, public IStreamImport {
public:
    // The source is an ImportedMaterial, or a CChunkReader.
    CSceneryMaterial(Geometry& geometry, uint32_t index, auto& source)
        : StdInfo(geometry.scenes().effects(), source), geometry_(geometry), index_(index) {}

    const CMaterialLightmaps& light() const { return light_; }

    // Fills the buffers, as the mesh is.
    void build(const CGeomImportData::CMaterial& mesh) {
        this->buildBuffers(mesh);
        light_.bindLightmapStreams(this->effects().core().vertexBuffers(),
                                   static_cast<const CGeomMaterialLMap&>(mesh).light, this->getVertexCount(),
                                   this->streamEffect());
        geometry_.requestLights();
    }
    void optimizeAndBuild(CGeomImportData::CMaterial& mesh) {
        mesh.optimizeFaceRanges(this->ranges());
        build(mesh);
    }

    // IMaterialStatic, IStreamImport
    void* query(uint32_t wanted) override {
        return wanted == IStreamImport::id ? static_cast<IStreamImport*>(this) : StdInfo::query(wanted);
    }
    void removeStream(uint32_t index, IGeneric* importData) override {
        if (index >= this->getStreamCount(importData)) return;
        findSource(importData)->removeElement(index);
        optimizeAndBuild(*findSource(importData));
    }
    bool importStreams(const IStreamImport::Source& streams, IGeneric* importData) override {
        return geometry_.importStreams(index_, streams, importData);
    }
    void getStreamName(uint32_t index, ISafeString* name, IGeneric* importData) override {
        if (index < this->getStreamCount(importData))
            name->assign(findSource(importData)->mesh().elements[index].name.c_str());
    }

protected:
    CGeomMaterialLMap* findSource(IGeneric* importData) override {
        const CSceneryImportData* const data = geometry_.findImportData(importData);
        return data ? static_cast<CGeomMaterialLMap*>(data->source->materials[index_].get()) : nullptr;
    }

    Geometry& geometry_;

private:
    uint32_t index_;
    CMaterialLightmaps light_;
};

}  // namespace renderer

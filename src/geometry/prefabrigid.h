#pragma once

#include "geometry/import/importmaterials.h"
#include "geometry/meshprefab.h"
#include "geometry/stdmaterialinfo.h"
#include "lighting/lightmapsset.h"
#include "scene/geometryimpl.h"

#include <optional>

namespace renderer {

class CGeometryPrefabRigid;
class CGeometryRigid;
class CImportSystem;
class Scenes;

// What the host may keep of an instance: the mesh, which is the prefab's, and the light that is baked on this one.
class CRigidImportData final : public IGeneric {
public:
    static constexpr uint32_t id = 0x6d3f8a15;

    CRigidImportData(Textures& textures, const CGeometryPrefabRigid& prefab);

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }

    // Light that was baked on another mesh is forgotten.
    void keepUpWith(const CGeometryPrefabRigid& prefab);

    const std::shared_ptr<CGeomImportDataRigid> source;
    std::vector<LightmapCoords> light;  // of each material
    std::unique_ptr<CLightmapsSet> pages;

private:
    uint32_t meshEdits_;
};

// A mesh that its instances show as it is.
class CGeometryPrefabRigid final
    : public CMeshPrefab<IGeometryPrefabRigid, CGeometryRigid, CRigidImportData, CGeomImportDataRigid> {
public:
    static constexpr PrefabKind prefabKind = PrefabKind::rigid;
    class CMatInfo;
    using MaterialList = CMaterialList<CMatInfo>;

    // From the description of a mesh.
    CGeometryPrefabRigid(Scenes& scenes, const CImportSystem& limits, IReadStream& description,
                         IMissingTextureCallback* missingTexture);
    CGeometryPrefabRigid(Scenes& scenes, CPrefabManager& manager, const WText& name, CChunkReader& reader);
    ~CGeometryPrefabRigid() override;

    MaterialList& materials() { return materials_; }
    const CABTree& tree() const { return tree_; }
    const CAabb3D& lightingBox() const { return lightingBox_; }
    uint32_t meshEdits() const { return meshEdits_; }

    // How the shadows of all instances look. Code that changes it says so.
    CPrefabShadowsParam& casterParams() { return casterParams_; }
    void casterParamsChanged();

    // CGeometryPrefabImpl
    PrefabKind kind() const override { return prefabKind; }

    // IGeometryPrefabRigid
    void validate(engine::IValidator* validator, IUsageCollector* usage) override;
    void getTransform(CMatrix* transform) override { *transform = transform_; }
    bool hasLightmapCoords() override { return hasLightmapCoords_; }
    void setLightmapCoords(bool on, IGeneric* importData) override;
    float getLightmapStretch() override { return lightmapStretch_; }
    void generateLightmapCoords(float stretch, IGeneric* importData) override;
    void getLightingBox(CAabb3D* box) override { *box = lightingBox_; }
    void setLightingBox(const CAabb3D& box) override;

private:
    void write(CChunkWriter& writer) const override;

    // All instances show the new meshes from here on.
    void changeMeshes(CGeomImportDataRigid& source, CGeomImportDataRigid changed);
    void buildMeshes(CGeomImportDataRigid& source);
    // Throws when the surface cannot be laid out flat.
    void addLightmapCoords(CGeomImportDataRigid& source, float stretch);

    CPrefabShadowsParam casterParams_;
    MaterialList materials_;
    CABTree tree_;
    float lightmapStretch_ = 0.16f;
    bool hasLightmapCoords_ = false;
    CAabb3D lightingBox_;
    uint32_t meshEdits_ = 0;
};

class CGeometryPrefabRigid::CMatInfo final : public CStdMaterialInfoABT, public IStreamImport {
public:
    CMatInfo(CGeometryPrefabRigid& prefab, const ImportedMaterial& source);
    CMatInfo(CGeometryPrefabRigid& prefab, uint32_t index, CChunkReader& reader);

    // IMaterialStatic, IStreamImport
    void* query(uint32_t wanted) override;
    void setEffect(IBase* effect, IGeneric* importData) override;
    void removeStream(uint32_t index, IGeneric* importData) override;
    void setTextureId(const uint64_t* texture, IGeneric* importData) override;
    bool importStreams(const Source& source, IGeneric* importData) override;
    void getStreamName(uint32_t index, ISafeString* name, IGeneric* importData) override;

private:
    CGeomImportData::CMaterial* findSource(IGeneric* importData) override;
    void valuesChanged() override { prefab_.setModified(); }

    CGeometryPrefabRigid& prefab_;
    uint32_t index_;
};

}  // namespace renderer

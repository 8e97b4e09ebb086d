#pragma once

#include "geomath/rotation.h"
#include "geometry/import/importmaterials.h"
#include "geometry/materialinstance.h"
#include "geometry/meshprefab.h"
#include "geometry/stdmaterialinfo.h"

namespace renderer {

class CGeometryBAnim;
class CImportSystem;
class Scenes;

// What draws of skinned materials ask of the instance that is drawn.

struct CSkinnedView : CSceneRenderGeometryView {
    using CSceneRenderGeometryView::CSceneRenderGeometryView;
    virtual std::span<const CVector3> getFaceCenters(uint32_t material) = 0;
};

struct CSkinnedMaterialInstance : CLocalMaterialInstance {
    using CLocalMaterialInstance::CLocalMaterialInstance;
    virtual std::span<const DualQuat> getBones() = 0;  // of the whole prefab
    virtual float getScale() = 0;
};

// What the host may keep of an instance.
struct CBAnimImportData final : IGeneric {
    static constexpr uint32_t id = 0x2e94b7c3;

    explicit CBAnimImportData(std::shared_ptr<CGeomImportDataBAnim> source) : source(std::move(source)) {}
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }

    const std::shared_ptr<CGeomImportDataBAnim> source;  // the prefab's
};

// A mesh that follows bones. Its instances say where these are.
class CGeometryPrefabBAnim final
    : public CMeshPrefab<IGeometryPrefabBAnim, CGeometryBAnim, CBAnimImportData, CGeomImportDataBAnim> {
public:
    static constexpr PrefabKind prefabKind = PrefabKind::skinned;
    static constexpr uint32_t mostBones = 255;
    class CMatInfo;
    using MaterialList = CMaterialList<CMatInfo>;

    struct FaceRef {
        uint32_t material;
        Face vertices;
    };
    static_assert(sizeof(FaceRef) == 16);

    struct Bone {
        std::string name;
        CMatrix pivot;
        std::vector<FaceRef> faces;  // those with a vertex that follows it
        CObb3D box;                  // around the vertices that follow it; nothing without faces
    };

    // From the description of a mesh.
    CGeometryPrefabBAnim(Scenes& scenes, const CImportSystem& limits, IReadStream& description,
                         IMissingTextureCallback* missingTexture);
    CGeometryPrefabBAnim(Scenes& scenes, CPrefabManager& manager, const WText& name, CChunkReader& reader);
    ~CGeometryPrefabBAnim() override;

    MaterialList& materials() { return materials_; }
    const CMatrix& transform() const { return transform_; }  // comes before the bones
    std::span<const Bone> bones() const { return bones_; }

    // CGeometryPrefabImpl
    PrefabKind kind() const override { return prefabKind; }

    // IGeometryPrefabBAnim
    void validate(engine::IValidator* validator, IUsageCollector* usage) override;
    bool getBoneBox(uint32_t bone, CObb3D* box) override;
    void getBounds(CAabb3D* bounds, const CMatrix* boneMatrices) override;

private:
    void write(CChunkWriter& writer) const override;

    void readBones(CChunkReader& reader);
    void writeBones(CChunkWriter& writer) const;
    void buildBoneData();
    void changeMesh(uint32_t material, std::unique_ptr<CGeomImportData::CMaterial> mesh);

    MaterialList materials_;
    std::vector<Bone> bones_;
};

class CGeometryPrefabBAnim::CMatInfo final : public CStdMaterialInfo,
                                             public IStreamImport,
                                             public IRenderChunkNormal,
                                             public IRenderChunkSorted,
                                             public IBones {
public:
    static constexpr size_t mostBones = 100;  // in a draw

    CMatInfo(CGeometryPrefabBAnim& prefab, const ImportedMaterial& source);
    CMatInfo(CGeometryPrefabBAnim& prefab, uint32_t index, CChunkReader& reader);
    void write(CChunkWriter& writer) const;

    // Vertices that follow bones of the prefab from now on follow those of the material's own list.
    void chooseBones(CGeomMaterialBAnim& mesh);
    // Throws read_error for bones that are not there.
    void requireBones(const CGeomMaterialBAnim& mesh, size_t boneCount) const;
    void build(const CGeomMaterialBAnim& mesh);

    std::span<const uint8_t> palette() const { return palette_; }
    // For who follows the mesh without the device: each vertex with its strongest bone, a number of the prefab's list.
    std::span<const CVector3> positions() const { return positions_; }
    std::span<const uint8_t> strongestBones() const { return strongestBones_; }

    // CMaterialBase
    IRenderChunkNormal* getNormalChunk() override { return buffers().indices ? this : nullptr; }
    IRenderChunkSorted* getSortedChunk() override { return buffers().centers.empty() ? nullptr : this; }
    Transform getTransformProvider() override { return {.provider = 1, .bones = this}; }

    // IMaterialStatic, IStreamImport
    void* query(uint32_t wanted) override;
    void setEffect(IBase* effect, IGeneric* importData) override;
    void removeStream(uint32_t index, IGeneric* importData) override;
    bool importStreams(const Source& source, IGeneric* importData) override;
    void getStreamName(uint32_t index, ISafeString* name, IGeneric* importData) override;
    // Skinned things are not in the way of baked light.
    void setTextureId(const uint64_t*, IGeneric*) override {}
    void setTextureFactor(float, IGeneric*) override {}

    // IRenderChunkNormal, IRenderChunkSorted, IBones
    void draw(IMaterialRenderChunkView& chunk, CViewRenderInfo& view, const CGeomClipper* clipper) override;
    void enumFaces(IMaterialRenderChunkView& chunk, IFacesCallback& callback) override;
    void drawFaces(IMaterialRenderChunkView& chunk, CViewRenderInfo& view, uint32_t first, uint32_t count) override;
    void setBoneConstants(IDirect3DDevice9& device, uint32_t bonesRegister, uint32_t scaleRegister,
                          CEffectRenderData& instance) override;

    void drawAll(CViewRenderInfo& view) const;

private:
    CGeomMaterialBAnim* findSource(IGeneric* importData) override;
    void valuesChanged() override { prefab_.setModified(); }

    CGeometryPrefabBAnim& prefab_;
    uint32_t index_;
    std::vector<uint8_t> palette_;  // bones of the prefab
    uint32_t influenceCount_ = 0;   // the most that a vertex follows
    std::vector<CVector3> positions_;
    std::vector<uint8_t> strongestBones_;
};

}  // namespace renderer

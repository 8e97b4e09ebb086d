#pragma once

#include "core/streamdescriptor.h"
#include "foundation/chunks.h"
#include "geometry/materiallist.h"
#include "geometry/simplemesh.h"
#include "lighting/lightmaptype.h"

#include <array>
#include <memory>
#include <optional>

namespace renderer {

class CTextureData;
class CTextureLibrary;

using Face = std::array<uint32_t, 3>;  // its vertices

struct FaceRange {
    uint32_t first = 0, count = 0;
    bool operator==(const FaceRange&) const = default;
};

// What vertices have beside their positions; hosts know it as a stream.
struct VertexElement {
    std::shared_ptr<const CStreamDescriptor> descriptor;
    std::string name;
    std::vector<uint8_t> values;  // of all vertices, one behind the other
};

// What vertices have on the device behind the streams that an effect reads, whichever it is.
struct VertexTail {
    using Value = std::array<uint8_t, 8>;

    std::vector<D3DVERTEXELEMENT9> elements;  // their offsets count from the start of the tail
    std::vector<Value> values;                // for each vertex; none without elements
};

struct MaterialMesh {
    uint32_t vertexCount() const { return static_cast<uint32_t>(positions.size()); }
    uint32_t faceCount() const { return static_cast<uint32_t>(faces.size()); }

    std::vector<CVector3> positions;
    // Where the description has the position: what is one corner there can be several vertices here, because of their
    // normals or texture coordinates.
    std::vector<uint32_t> positionIds;
    std::vector<VertexElement> elements;
    std::vector<Face> faces;
};

// Where a geometry comes from: for each of its materials the mesh, as it was imported. Buffers are filled from it, it
// is saved, and the host may keep it for later changes, for rays and for baked light.
//
// Faces are counted over all materials where they are not looked up in one.
class CGeomImportData : public CMaterialListBase::IImportData {
public:
    class CMaterial;

    std::vector<uint32_t> getFaceOffsets() const;  // the number of each material's first face, and that of all faces
    // Of some of the materials, or with an empty list of all; null for a list with one that does not exist.
    std::unique_ptr<CSimpleMesh> createSimpleMesh(std::span<const uint32_t> chosen = {}) const;
    std::vector<uint32_t> listFaces(std::span<const uint32_t> chosen) const;  // the numbers of those in such a mesh
    // Throws std::runtime_error with all that is wrong with the mesh as a whole.
    void requireValidMesh(const CImportSystem& limits) const;

    // As in IGeometryScenery, but in the space of the mesh.
    bool intersectRay(const CRay3D& ray, bool edges, float* distance) const;
    bool intersectRayAny(const CRay3D& ray, bool edges) const;

    uint32_t getExtraDataSize() const;  // bytes of baked light
    void write(CChunkWriter& writer) const;

    // IImportData
    MaterialSource getSource(uint32_t material) const final;
    bool sameTexture(uint32_t a, uint32_t b) const final;

    std::vector<std::unique_ptr<CMaterial>> materials;  // in step with the geometry's list of materials
};

// The mesh of one material. Whatever happens to its vertices and faces, all that belongs to them follows; a kind of
// geometry that keeps more for them overrides the operations that say so.
class CGeomImportData::CMaterial {
public:
    static constexpr uint32_t maxVertexCount = 0x10000;  // on the device: its indices have 16 bits

    explicit CMaterial(MaterialMesh mesh) : mesh_(std::move(mesh)) {}
    explicit CMaterial(CChunkReader& reader);
    virtual ~CMaterial() = default;
    // To try something on: who may fail changes a copy and puts it in the place of the original in the end.
    virtual std::unique_ptr<CMaterial> clone() const = 0;
    virtual void write(CChunkWriter& writer) const;

    const MaterialMesh& mesh() const { return mesh_; }
    const VertexElement* findElement(uint32_t type) const;  // null when the vertices don't have it
    // Its values, as the descriptor has them in memory: CVector3 for normals, CVector2, BumpVertex, D3DCOLOR.
    template <typename T>
    std::span<const T> findValues(uint32_t type) const;
    float getSurfaceArea() const;

    // Vertices that agree in all they have become one.
    void weldVertices();
    // Each corner of each face gets a vertex of its own: vertex 3 * f + k is corner k of face f.
    void splitVertices();
    void removeElement(uint32_t index);  // and welds
    // Better orders for the device's caches. Ranges stay together.
    void optimizeFaces(FaceRange range);
    void optimizeVertices();
    void optimizeFaceRanges(std::span<const FaceRange> ranges);  // faces, then vertices
    // Faces take the places that they have in another mesh. False, with nothing changed, when the two differ in one.
    bool arrangeFacesAs(const MaterialMesh& other);

    // A welded copy with new streams, as the host gives them; null when they don't fit. Baked light stays behind.
    std::unique_ptr<CMaterial> importStreams(const IStreamImport::Source& source) const;

    // Vertices and faces get new places; see reordering.h. Overrides call the base.
    virtual void remapVertices(std::span<const uint32_t> newToOld);
    virtual void reorderFaces(uint32_t first, std::span<const uint32_t> newToOld);
    virtual bool sameVertex(uint32_t a, uint32_t b) const;
    virtual void clearLightmapCoords() {}  // baked light at the vertices stays
    virtual void clearBakedLight() {}      // all of it
    virtual uint32_t getExtraDataSize() const { return 0; }
    virtual VertexTail getVertexTail() const { return {}; }

    // Vertices in the same place with the same normals: they get the same light when it is kept at the vertices.
    struct VertexGroups {
        std::vector<uint32_t> first;    // vertex of each group
        std::vector<uint32_t> groupOf;  // each vertex
    };
    VertexGroups groupVertices() const;

    // How opaque the surface is for light: the alpha of a texture of the library, or without one what the effect says,
    // times the factor.
    std::optional<uint64_t> textureId;
    float textureFactor = 1;
    // False without a texture. `data` may be null: 0 stands for no texture.
    bool getTexture(CTextureLibrary& library, std::shared_ptr<const CTextureData>& data) const;

protected:
    CMaterial(const CMaterial&) = default;
    void writeTexture(CChunkWriter& writer) const;
    void readTexture(CChunkReader& reader);

private:
    MaterialMesh mesh_;
};

// A vertex, as conversions of baked light ask for it.
class CVertexInfo final : public LightmapType::ITexelInfo {
public:
    CVertexInfo(const CGeomImportData::CMaterial& material, uint32_t vertex) : material_(material), vertex_(vertex) {}

    CVector3 getNormal() const override;
    CVector3 getTangent(uint32_t stream) const override;
    CVector3 getBinormal(uint32_t stream) const override;

private:
    const CGeomImportData::CMaterial& material_;
    uint32_t vertex_;
};

// Import data of one kind of geometry.
template <typename Material>
class CGeomImportDataOf : public CGeomImportData {
public:
    CGeomImportDataOf() = default;
    explicit CGeomImportDataOf(CChunkReader& reader) {
        for (auto left = reader.readValue<uint32_t>(); left > 0; --left)
            materials.push_back(std::make_unique<Material>(reader));
    }

    void add(MaterialMesh mesh) { materials.push_back(std::make_unique<Material>(std::move(mesh))); }
    Material& operator[](uint32_t index) const { return static_cast<Material&>(*materials[index]); }
};

template <typename T>
std::span<const T> CGeomImportData::CMaterial::findValues(uint32_t type) const {
    const VertexElement* const element = findElement(type);
    if (!element) return {};
    return {reinterpret_cast<const T*>(element->values.data()), mesh_.positions.size()};
}

}  // namespace renderer

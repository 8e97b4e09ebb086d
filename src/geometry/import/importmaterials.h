#pragma once

#include "geometry/import/importdata.h"
#include "geometry/import/lightmapcoords.h"

// What each kind of geometry keeps for the vertices and faces of its import materials.

namespace renderer {

// With baked light.
class CGeomMaterialLMap : public CGeomImportData::CMaterial {
public:
    explicit CGeomMaterialLMap(MaterialMesh mesh) : CMaterial(std::move(mesh)) {}
    explicit CGeomMaterialLMap(CChunkReader& reader);

    std::unique_ptr<CMaterial> clone() const override { return std::make_unique<CGeomMaterialLMap>(*this); }
    void write(CChunkWriter& writer) const override;
    void remapVertices(std::span<const uint32_t> newToOld) override;
    bool sameVertex(uint32_t a, uint32_t b) const override;
    void clearLightmapCoords() override { light.uvSets.clear(); }
    void clearBakedLight() override { light.clear(); }
    uint32_t getExtraDataSize() const override { return light.getSize(); }
    // New sets take the place of those with the same purpose. Coordinates are those of the faces' corners; values, of
    // the vertices as they are.
    void storeLight(const LightmapCoords& baked);

    LightmapCoords light;
};

using CGeomMaterialLevel = CGeomMaterialLMap;

class CGeomMaterialStatic final : public CGeomMaterialLMap {
public:
    static constexpr int32_t noGroup = -1;  // light is kept at the vertices

    explicit CGeomMaterialStatic(MaterialMesh mesh) : CGeomMaterialLMap(std::move(mesh)) {}
    explicit CGeomMaterialStatic(CChunkReader& reader);

    std::unique_ptr<CMaterial> clone() const override { return std::make_unique<CGeomMaterialStatic>(*this); }
    void write(CChunkWriter& writer) const override;

    int32_t atlasGroup = 0;  // materials of one group share lightmap pages
};

// Of a rigid prefab: where its instances put the light that is baked for them.
class CGeomMaterialABTPrefab final : public CGeomImportData::CMaterial {
public:
    // Coordinates on the surface, cut into charts. Each instance packs them on pages of its own.
    struct CoordSet {
        LightmapType type;
        std::vector<CVector2> coords;  // for each vertex
        std::vector<uint32_t> charts;  // for each face
    };

    explicit CGeomMaterialABTPrefab(MaterialMesh mesh) : CMaterial(std::move(mesh)) {}
    explicit CGeomMaterialABTPrefab(CChunkReader& reader);

    std::unique_ptr<CMaterial> clone() const override { return std::make_unique<CGeomMaterialABTPrefab>(*this); }
    void write(CChunkWriter& writer) const override;
    void remapVertices(std::span<const uint32_t> newToOld) override;
    void reorderFaces(uint32_t first, std::span<const uint32_t> newToOld) override;
    bool sameVertex(uint32_t a, uint32_t b) const override;
    void clearBakedLight() override { coordSets.clear(); }

    // They have a place of their own in the prefab's file.
    void writeCoordSets(CChunkWriter& writer) const;
    void readCoordSets(CChunkReader& reader, uint32_t chartLimit);

    const CoordSet* findCoordSet(const LightmapType& type) const;  // or null

    std::vector<CoordSet> coordSets;
};

// Of a skinned prefab.
class CGeomMaterialBAnim final : public CGeomImportData::CMaterial {
public:
    // The bones that move a vertex, the strongest first. They are numbers of the material's own list of bones.
    struct Influence {
        std::array<uint8_t, 4> bones, weights;  // weights: 255 is 1, and behind the first 0 there is no other
        bool operator==(const Influence&) const = default;
    };
    static_assert(sizeof(Influence) == 8);

    explicit CGeomMaterialBAnim(MaterialMesh mesh)
        : CMaterial(std::move(mesh)), influences(this->mesh().vertexCount()) {}
    explicit CGeomMaterialBAnim(CChunkReader& reader);

    std::unique_ptr<CMaterial> clone() const override { return std::make_unique<CGeomMaterialBAnim>(*this); }
    void write(CChunkWriter& writer) const override;
    void remapVertices(std::span<const uint32_t> newToOld) override;
    VertexTail getVertexTail() const override;

    std::vector<Influence> influences;  // of each vertex
};

using CGeomImportDataStatic = CGeomImportDataOf<CGeomMaterialStatic>;
using CGeomImportDataLevel = CGeomImportDataOf<CGeomMaterialLevel>;
using CGeomImportDataRigid = CGeomImportDataOf<CGeomMaterialABTPrefab>;
using CGeomImportDataBAnim = CGeomImportDataOf<CGeomMaterialBAnim>;

}  // namespace renderer

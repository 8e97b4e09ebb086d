/*
 * Reads, writes and keeps in step what the kinds of material add to the data of CMaterial: baked
 * light, coordinate sets with charts, or influences of bones. A constructor takes the parts in the
 * order in which write puts them down, the base's part first, so a change to one needs the same
 * change in the other. When vertices or faces move, an override lets the base move its data and
 * then applies the same table to its own. Coordinate sets are no part of write; they go through a
 * separate pair of methods.
 */
#include "geometry/import/importmaterials.h"

#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "geometry/import/reordering.h"

namespace renderer {

CGeomMaterialLMap::CGeomMaterialLMap(CChunkReader& reader) : CMaterial(reader) {
    // The length of the light's arrays comes from the mesh, so the base must have read that
    // before.
    light.read(reader, mesh().vertexCount());
    readTexture(reader);
}

void CGeomMaterialLMap::write(CChunkWriter& writer) const {
    CMaterial::write(writer);
    light.write(writer, mesh().vertexCount());
    writeTexture(writer);
}

void CGeomMaterialLMap::remapVertices(std::span<const uint32_t> newToOld) {
    CMaterial::remapVertices(newToOld);
    light.remapVertices(newToOld);
}

bool CGeomMaterialLMap::sameVertex(uint32_t a, uint32_t b) const {
    // Vertices that differ in their light alone count as different, or a seam between lightmap
    // charts would be lost.
    return CMaterial::sameVertex(a, b) && light.sameVertex(a, b);
}

void CGeomMaterialLMap::storeLight(const LightmapCoords& baked) {
    // Values belong to the vertices as they are now, so they must go in before the split changes
    // these.
    for (const LightmapCoords::ValueSet& set : baked.valueSets) light.store(set);
    splitVertices();
    // Coordinates come one for each corner, so they fit only while no two corners share a vertex:
    // after the split and before the weld.
    for (const LightmapCoords::UVSet& set : baked.uvSets) light.store(set);
    weldVertices();
    optimizeVertices();
}

CGeomMaterialStatic::CGeomMaterialStatic(CChunkReader& reader) : CGeomMaterialLMap(reader) {
    reader.openChunk();
    atlasGroup = reader.readValue<int32_t>();
    reader.closeChunk();
}

void CGeomMaterialStatic::write(CChunkWriter& writer) const {
    CGeomMaterialLMap::write(writer);
    writer.beginChunk(0);
    writer.writeValue<int32_t>(atlasGroup);
    writer.endChunk();
}

CGeomMaterialABTPrefab::CGeomMaterialABTPrefab(CChunkReader& reader) : CMaterial(reader) {
    readTexture(reader);
}

void CGeomMaterialABTPrefab::write(CChunkWriter& writer) const {
    CMaterial::write(writer);
    writeTexture(writer);
}

void CGeomMaterialABTPrefab::remapVertices(std::span<const uint32_t> newToOld) {
    CMaterial::remapVertices(newToOld);
    for (CoordSet& set : coordSets) followVertices(set.coords, newToOld);
}

void CGeomMaterialABTPrefab::reorderFaces(uint32_t first, std::span<const uint32_t> newToOld) {
    CMaterial::reorderFaces(first, newToOld);
    // Charts belong to faces, so they move here and not in remapVertices.
    for (CoordSet& set : coordSets) followFaces(set.charts, first, newToOld);
}

bool CGeomMaterialABTPrefab::sameVertex(uint32_t a, uint32_t b) const {
    return CMaterial::sameVertex(a, b) &&
           std::ranges::all_of(coordSets, [&](const CoordSet& set) { return set.coords[a] == set.coords[b]; });
}

const CGeomMaterialABTPrefab::CoordSet* CGeomMaterialABTPrefab::findCoordSet(const LightmapType& type) const {
    const auto found = std::ranges::find(coordSets, type, &CoordSet::type);
    // The pointer leads into coordSets, so it is no longer valid once sets are added or cleared.
    return found == coordSets.end() ? nullptr : &*found;
}

// One chunk: the number of sets, for each its type, two floats for each vertex, and the chart of each face.
void CGeomMaterialABTPrefab::writeCoordSets(CChunkWriter& writer) const {
    writer.beginChunk(0);
    writer.writeValue<uint32_t>(static_cast<uint32_t>(coordSets.size()));
    for (const CoordSet& set : coordSets) {
        writeLightmapType(writer, set.type);
        writer.writeArray(set.coords);
        writer.writeArray(set.charts);
    }
    writer.endChunk();
}

void CGeomMaterialABTPrefab::readCoordSets(CChunkReader& reader, uint32_t chartLimit) {
    coordSets.clear();
    reader.openChunk();
    for (auto left = reader.readValue<uint32_t>(); left > 0; --left) {
        CoordSet& set = coordSets.emplace_back();
        set.type = readLightmapType(reader);
        // Both lengths come from the mesh, which must have as many vertices and faces as when the
        // sets were written.
        set.coords = reader.readArray<CVector2>(mesh().vertexCount());
        set.charts = reader.readArray<uint32_t>(mesh().faceCount());
        // With a limit of 3, charts 0, 1 and 2 pass and 3 is an error.
        if (std::ranges::any_of(set.charts, [&](uint32_t chart) { return chart >= chartLimit; })) throw read_error();
    }
    reader.closeChunk();
}

CGeomMaterialBAnim::CGeomMaterialBAnim(CChunkReader& reader) : CMaterial(reader) {
    reader.openChunk();
    influences = reader.readArray<Influence>(mesh().vertexCount());
    reader.closeChunk();
}

void CGeomMaterialBAnim::write(CChunkWriter& writer) const {
    CMaterial::write(writer);
    writer.beginChunk(0);
    writer.writeArray(influences);
    writer.endChunk();
}

void CGeomMaterialBAnim::remapVertices(std::span<const uint32_t> newToOld) {
    CMaterial::remapVertices(newToOld);
    followVertices(influences, newToOld);
}

// Four numbers of bones, and their weights in the order in which a colour stores what shaders see as x, y, z, w.
VertexTail CGeomMaterialBAnim::getVertexTail() const {
    VertexTail tail = {{{0, 0, D3DDECLTYPE_UBYTE4, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_BLENDINDICES, 0},
                        {0, 4, D3DDECLTYPE_D3DCOLOR, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_BLENDWEIGHT, 0}},
                       {}};
    // Weights 200, 40, 15, 0 are stored as 15, 40, 200, 0. A D3DCOLOR has blue in its lowest byte
    // and red in the third, and red arrives as x, so the shader finds the 200 of the first bone in
    // x.
    for (const auto& [bones, w] : influences)
        tail.values.push_back({bones[0], bones[1], bones[2], bones[3], w[2], w[1], w[0], w[3]});
    return tail;
}

}  // namespace renderer

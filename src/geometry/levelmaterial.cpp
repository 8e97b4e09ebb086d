/*
 * Divides the faces of a level's material by sector and draws, lights and stores each part as a
 * chunk. `divide` sorts the faces and makes one range and one chunk for each sector in use; from
 * then on a chunk finds its faces through the number of its range. Lightmaps take two steps: the
 * material names a set of coordinates, and the chunk's `pages` turn that into a page of the level.
 * After a bake `assignPages` brings both sides into line, and after loading `requireChunks` must
 * run before chunks are used.
 */
#include "geometry/levelmaterial.h"

#include "geomath/fitboxes.h"

#include <numeric>

namespace renderer {

void CGeometryLevel::CMatInfo::assignPages(std::vector<LightmapCoords::UVSet>& sets, uint32_t channel,
                                           uint32_t firstFace, const BakedLight& baked) {
    for (const std::unique_ptr<Chunk>& chunk : chunks_) {
        std::vector<uint32_t> pages;
        for (const LightmapCoords::UVSet& set : sets) {
            // Only sets that this bake has made get a new page; those of other channels or types
            // keep theirs.
            const bool isNew = set.lightingId == channel && baked.lightmapOf.contains(set.type);
            // A chunk has one page for each set, so the page of its first face stands for all of
            // its faces. The bake counts faces over the whole mesh, hence `firstFace`.
            pages.push_back(isNew ? baked.lightmapOf.at(set.type)[firstFace + ranges()[chunk->range()].first]
                                  : chunk->pageOf(set.lightmap));
        }
        // Replaced only after the loop, since `pageOf` above still reads the old list.
        chunk->pages = std::move(pages);
    }
    // Until here `lightmap` of a kept set is its old position. Say the sets were A and B with
    // pages {4, 7}, A is gone and a new C lies on page 9: B looks up position 1 and finds 7, the
    // list becomes {7, 9}, and B and C are now numbered 0 and 1. Numbering before all chunks are
    // done would make B look up 4.
    for (uint32_t i = 0; i < sets.size(); ++i) sets[i].lightmap = i;
}

void CGeometryLevel::CMatInfo::setEffect(IBase* effect, IGeneric* importData) {
    const auto* const wanted = queryInterface<CEffectImpl>(effect);
    const CGeomMaterialLMap* const source = findSource(importData);
    // Without import data there is nothing to build from, so the material keeps its old effect and
    // number.
    if (!wanted || !source) return;
    setEffectID(wanted->getID());
    build(*source);
    geometry_.updateLightmaps(*geometry_.findImportData(importData)->pages);
}

void CGeometryLevel::CMatInfo::setPerVertex(bool perVertex, IGeneric* importData) {
    if (perVertex == isPerVertex() || !findSource(importData)) return;
    // The qualified name reaches the field of the base class, which the method of the same name
    // hides here.
    CStdMaterialInfoLevel::isPerVertex = perVertex;
    geometry_.resetLightmaps(importData);
}

void CGeometryLevel::CMatInfo::divide(CGeomImportData::CMaterial& mesh, std::span<const uint32_t> faceSectors) {
    std::vector<uint32_t> newToOld(faceSectors.size());
    std::iota(newToOld.begin(), newToOld.end(), 0);
    // Faces of one sector keep their order among themselves. Sectors {1, 0, 1, 0} give the order
    // {1, 3, 0, 2} and the ranges {0, 2} and {2, 2}, each as first face and count.
    std::ranges::stable_sort(newToOld, {}, [&](uint32_t face) { return faceSectors[face]; });
    mesh.reorderFaces(0, newToOld);

    chunks_.clear();
    std::vector<FaceRange> ranges;
    std::vector<CVector3> corners;  // each once: more of them make a box slow to fit
    // Holds for each vertex the first face of the chunk that used it last. Each chunk begins at
    // another face, so the marks need no clearing between chunks.
    std::vector<uint32_t> lastUser(mesh.mesh().vertexCount(), ~0u);
    for (uint32_t first = 0, end; first < newToOld.size(); first = end) {
        // `faceSectors` is still in the old order and is read through `newToOld`, while the faces
        // of the mesh have already moved and are read directly.
        const uint32_t sector = faceSectors[newToOld[first]];
        corners.clear();
        for (end = first; end < newToOld.size() && faceSectors[newToOld[end]] == sector; ++end)
            for (const uint32_t vertex : mesh.mesh().faces[end])
                if (std::exchange(lastUser[vertex], first) != first) corners.push_back(mesh.mesh().positions[vertex]);
        // The range is added right after this, so the present size is its number, and chunk and
        // range have the same place in their lists.
        chunks_.push_back(
            std::make_unique<Chunk>(*this, sector, static_cast<uint32_t>(ranges.size()), fitObbToPoints(corners)));
        ranges.push_back({first, end - first});
    }
    setRanges(std::move(ranges));
}

// Behind the material itself one chunk: the number of its parts, and each of them as a chunk.
void CGeometryLevel::CMatInfo::readChunks(CChunkReader& reader) {
    reader.openChunk();
    for (auto left = reader.readValue<uint32_t>(); left > 0; --left)
        chunks_.push_back(std::make_unique<Chunk>(*this, reader));
    reader.closeChunk();
}

void CGeometryLevel::CMatInfo::write(CChunkWriter& writer) const {
    CStdMaterialInfoLevel::write(writer);
    writer.beginChunk(0);
    writer.writeValue<uint32_t>(static_cast<uint32_t>(chunks_.size()));
    for (const std::unique_ptr<Chunk>& chunk : chunks_) chunk->write(writer);
    writer.endChunk();
}

// The numbers in the chunks come from a file and are used as indices without another test, as in
// `Chunk::faces`, so they are checked here once ranges and sectors are known.
void CGeometryLevel::CMatInfo::requireChunks(uint32_t faceCount, uint32_t sectorCount) const {
    requireRanges(ranges().size(), faceCount);
    for (const std::unique_ptr<Chunk>& chunk : chunks_)
        if (chunk->range() >= ranges().size() || chunk->sector() >= sectorCount) throw read_error();
}

// Parts of a material

CGeometryLevel::Chunk::Chunk(CMatInfo& material, uint32_t sector, uint32_t range, const CObb3D& box)
    : CMaterialInstance(material), material_(material), sector_(sector), range_(range), box_(box) {}

//      4  sector
//      4  number of its range in the material
//      4  number of pages, and 4 bytes for each
//      60 box
CGeometryLevel::Chunk::Chunk(CMatInfo& material, CChunkReader& reader)
    : CMaterialInstance(material), material_(material) {
    reader.openChunk();
    sector_ = reader.readValue<uint32_t>();
    range_ = reader.readValue<uint32_t>();
    pages = reader.readArray<uint32_t>(reader.readValue<uint32_t>());
    box_ = reader.readValue<CObb3D>();
    reader.closeChunk();
}

// The order must match the constructor that reads. A part with two pages takes 4 + 4 + 4 + 8 + 60
// = 80 bytes within its chunk.
void CGeometryLevel::Chunk::write(CChunkWriter& writer) const {
    writer.beginChunk(0);
    writer.writeValue<uint32_t>(sector_);
    writer.writeValue<uint32_t>(range_);
    writer.writeValue<uint32_t>(static_cast<uint32_t>(pages.size()));
    writer.writeArray(pages);
    writer.writeValue<CObb3D>(box_);
    writer.endChunk();
}

FaceRange CGeometryLevel::Chunk::faces() const {
    return material_.ranges()[range_];
}

const MeshBuffers& CGeometryLevel::Chunk::buffers() const {
    return material_.buffers();
}

void CGeometryLevel::Chunk::drawAll(CViewRenderInfo& view) const {
    buffers().drawRange(*material_.effects().core().device(), view, faces());
}

void CGeometryLevel::Chunk::enumFaces(IMaterialRenderChunkView&, IFacesCallback& callback) {
    const auto [first, count] = faces();
    // Three indices but one centre belong to each triangle: the range {2, 2} begins at index 6 and
    // at centre 2.
    callback.addTriangles(count, &buffers().sortedIndices[first * 3], &buffers().centers[first]);
}

void CGeometryLevel::Chunk::drawFaces(IMaterialRenderChunkView&, CViewRenderInfo& view, uint32_t first,
                                      uint32_t count) {
    // `first` goes on as it comes; the start of the chunk's own range is not added.
    buffers().drawSorted(*material_.effects().core().device(), view, first, count);
}

// Goes from channel and input to the material's set, from there to the chunk's page and then to
// the level's texture. When any step finds nothing, the result is an empty page. With `pages` {7,
// 9}, set 1 leads to page 9 of the level. The coordinates still belong to the material's page.
CEffectRenderData::LightmapPage CGeometryLevel::Chunk::getLightmapPage(uint32_t channel, const LightInput& input) {
    const CMaterialLightmaps::Page* const page = material_.light().findPage(channel, input);
    const uint32_t lightmap = page ? pageOf(page->lightmap) : noPage;
    if (lightmap == noPage) return {};
    IDirect3DBaseTexture9* const texture = material_.level().findLightmap(lightmap, input);
    return texture ? LightmapPage{texture, page->coords.get()} : LightmapPage();
}

CVertexBuffer* CGeometryLevel::Chunk::getVertexLighting(uint32_t channel, const LightInput& input) {
    // Nothing here depends on the chunk: all chunks of a material share the buffer, which covers
    // the material's vertices.
    return material_.light().findValues(channel, input);
}

WText CGeometryLevel::Chunk::getObjectName() const {
    return material_.level().name();
}

void CGeometryLevel::Chunk::requestLights() {
    material_.level().requestLights();
}

}  // namespace renderer

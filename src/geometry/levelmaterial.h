/*
 * Declares the material of a level and the chunks into which its faces are divided, one for each
 * sector they lie in. The material owns the chunks, the ranges of faces and the buffers; a chunk
 * keeps only numbers, a box and its pages, and asks the material for the rest. A chunk offers
 * itself for normal or sorted drawing depending on which buffers the material has. Chunks come
 * either from `divide` or from `readChunks`, and what was read must pass `requireChunks`.
 */
#pragma once

#include "geometry/geometrylevel.h"
#include "geometry/materialinstance.h"

namespace renderer {

// The faces of a material that lie in one sector.
class CGeometryLevel::Chunk final : public CMaterialInstance, private IRenderChunkNormal, private IRenderChunkSorted {
public:
    // The same value as in the results of a bake, so pages can be copied from there unchanged.
    static constexpr uint32_t noPage = BakedLight::noLightmap;

    Chunk(CMatInfo& material, uint32_t sector, uint32_t range, const CObb3D& box);
    Chunk(CMatInfo& material, CChunkReader& reader);
    void write(CChunkWriter& writer) const;

    uint32_t sector() const { return sector_; }
    uint32_t range() const { return range_; }
    const CObb3D& box() const { return box_; }

    // Lightmaps of the level: one for each set of coordinates that the material has.
    std::vector<uint32_t> pages;
    // A list that is too short is no error: chunks fresh from `divide` have no pages yet and
    // answer `noPage` for every set.
    uint32_t pageOf(uint32_t set) const { return set < pages.size() ? pages[set] : noPage; }

private:
    FaceRange faces() const;
    const MeshBuffers& buffers() const;
    void drawAll(CViewRenderInfo& view) const;

    // CMaterialInstance
    IRenderChunkNormal* getNormalChunk() override { return buffers().indices ? this : nullptr; }
    // Sorting needs the centres of the faces, so their presence decides; `enumFaces` may rely on
    // them.
    IRenderChunkSorted* getSortedChunk() override { return buffers().centers.empty() ? nullptr : this; }
    LightmapPage getLightmapPage(uint32_t channel, const LightInput& input) override;
    CVertexBuffer* getVertexLighting(uint32_t channel, const LightInput& input) override;
    // The box is not used: the whole chunk goes into the shadow, whatever part of it the box
    // covers.
    void drawShadowFaces(IMaterialRenderChunkView*, CViewRenderInfo& view, const CObb3D&) override { drawAll(view); }
    WText getObjectName() const override;
    void requestLights() override;

    // IRenderChunkNormal, IRenderChunkSorted
    void draw(IMaterialRenderChunkView&, CViewRenderInfo& view, const CGeomClipper*) override { drawAll(view); }
    void enumFaces(IMaterialRenderChunkView& chunk, IFacesCallback& callback) override;
    void drawFaces(IMaterialRenderChunkView& chunk, CViewRenderInfo& view, uint32_t first, uint32_t count) override;

    // The material owns the chunk and so outlives it, but it must not move in memory while chunks
    // refer to it.
    CMatInfo& material_;
    // `range_` is a place in the material's list of ranges, not a number of a face.
    uint32_t sector_, range_;
    CObb3D box_;
};

// Joins what the scenery shares among its materials with the host's interface for lighting at the
// vertices. Its chunks and the ranges of the base class belong together: whoever changes one must
// change the other, as `divide` does.
class CGeometryLevel::CMatInfo final : public CSceneryMaterial<CStdMaterialInfoLevel, CGeometryLevel>,
                                       public IMaterialPV {
public:
    using CSceneryMaterial::CSceneryMaterial;

    CGeometryLevel& level() const { return geometry_; }
    std::span<const std::unique_ptr<Chunk>> chunks() const { return chunks_; }
    // Chunks without an effect are passed over. Light is worked out at the vertices as soon as
    // either the material or the whole geometry asks for it.
    void setLights(const CReceiverLightSet& lights) {
        for (const std::unique_ptr<Chunk>& chunk : chunks_)
            if (chunk->effect()) chunk->effect()->setLights(lights, isPerVertex() || geometry_.isPerVertexLighting());
    }

    // A bake has changed the sets of coordinates of one channel. The lists of pages follow, in the order of the sets.
    void assignPages(std::vector<LightmapCoords::UVSet>& sets, uint32_t channel, uint32_t firstFace,
                     const BakedLight& baked);
    // Puts the faces in the order of their sectors.
    void divide(CGeomImportData::CMaterial& mesh, std::span<const uint32_t> faceSectors);
    // Adds to the chunks that are there, so it is meant for a material that has none.
    void readChunks(CChunkReader& reader);
    void requireChunks(uint32_t faceCount, uint32_t sectorCount) const;  // throws read_error
    void write(CChunkWriter& writer) const;

    // IMaterialStatic, IMaterialPV
    void* query(uint32_t wanted) override {
        // The cast is needed because the result is a plain pointer: IMaterialPV is the second base
        // class and may lie at another address than the object itself.
        return wanted == IMaterialPV::id ? static_cast<IMaterialPV*>(this) : CSceneryMaterial::query(wanted);
    }
    void setEffect(IBase* effect, IGeneric* importData) override;
    bool isPerVertex() override { return CStdMaterialInfoLevel::isPerVertex; }
    void setPerVertex(bool perVertex, IGeneric* importData) override;

private:
    // Held by pointer, so that a chunk keeps its address when the list grows.
    std::vector<std::unique_ptr<Chunk>> chunks_;
};

}  // namespace renderer

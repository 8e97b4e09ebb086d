#pragma once

#include "geometry/materialbase.h"
#include "geometry/materialgeometryview.h"
#include "geometry/meshbuffers.h"
#include "scene/visibilityobjects.h"

namespace renderer {

struct ImportedMaterial;

// A material of an imported mesh: its buffers, and the ranges of faces that are drawn or left out together.
//
// Each kind of geometry finds out which import material belongs to it, and decides what its changes lead to.
class CStdMaterialInfo : public CMaterialStatic {
public:
    using CMaterialStatic::CMaterialStatic;
    CStdMaterialInfo(Effects& effects, const ImportedMaterial& source);

    const MeshBuffers& buffers() const { return buffers_; }
    // Fills them for the material's effect, whose instances begin anew.
    void buildBuffers(const CGeomImportData::CMaterial& source);

    std::span<const FaceRange> ranges() const { return ranges_; }
    void setRanges(std::vector<FaceRange> ranges) { ranges_ = std::move(ranges); }
    // For ranges from a file: throws read_error unless they are as many as that, and one behind the other make up the
    // faces of the material.
    void requireRanges(size_t count, uint32_t faceCount) const;

    Declaration getVertexDeclaration() override { return {buffers_.declaration, 1}; }

    // IMaterialStatic
    uint32_t getVertexCount() final { return buffers_.vertexCount; }
    uint32_t getFaceCount() final { return buffers_.faceCount; }
    uint32_t getStreamCount(IGeneric* importData) final;
    uint32_t getStreamType(uint32_t index, ISafeString* typeName, IGeneric* importData) final;
    bool getTextureId(uint64_t* texture, IGeneric* importData) final;
    void setTextureId(const uint64_t* texture, IGeneric* importData) override;
    float getTextureFactor(IGeneric* importData) final;
    void setTextureFactor(float factor, IGeneric* importData) override;

protected:
    // Null for import data of something else, and without any.
    virtual CGeomImportData::CMaterial* findSource(IGeneric* importData) = 0;

    void writeRanges(CChunkWriter& writer) const;
    void readRanges(CChunkReader& reader);

private:
    MeshBuffers buffers_;
    std::vector<FaceRange> ranges_;
};

// A view of a geometry whose faces lie in the leaves of a tree.
class CGeometryABTView : public CSceneRenderGeometryView {
public:
    using CSceneRenderGeometryView::CSceneRenderGeometryView;
    // With a clipper only those that reach into its space. They stay where they are until the next call.
    virtual std::span<const LeafRange> getVisibleLeaves(const CGeomClipper* clipper) = 0;
};

// One of which only the visible leaves are drawn: range n holds the faces in leaf n of the geometry's tree. It is given
// CGeometryABTViews only.
class CStdMaterialInfoABT : public CStdMaterialInfo, public IRenderChunkNormal, public IRenderChunkSorted {
public:
    using CStdMaterialInfo::CStdMaterialInfo;
    CStdMaterialInfoABT(Effects& effects, CChunkReader& reader);
    void write(CChunkWriter& writer) const;

    const CObb3D& box() const { return box_; }  // around its vertices
    void fitBox(const CGeomImportData::CMaterial& source);
    bool hasFacesIn(std::span<const LeafRange> leaves) const;
    void drawLeaves(CViewRenderInfo& view, std::span<const LeafRange> leaves) const;

    IRenderChunkNormal* getNormalChunk() final { return buffers().indices ? this : nullptr; }
    IRenderChunkSorted* getSortedChunk() final { return buffers().centers.empty() ? nullptr : this; }
    void draw(IMaterialRenderChunkView& chunk, CViewRenderInfo& view, const CGeomClipper* clipper) final;
    void enumFaces(IMaterialRenderChunkView& chunk, IFacesCallback& callback) final;
    void drawFaces(IMaterialRenderChunkView& chunk, CViewRenderInfo& view, uint32_t first, uint32_t count) final;

private:
    FaceRange facesIn(const LeafRange& leaves) const;

    CObb3D box_;
};

// One of a level, whose ranges belong to parts of sectors.
class CStdMaterialInfoLevel : public CStdMaterialInfo {
public:
    using CStdMaterialInfo::CStdMaterialInfo;
    CStdMaterialInfoLevel(Effects& effects, CChunkReader& reader);
    void write(CChunkWriter& writer) const;

    // The parts draw themselves.
    IRenderChunkNormal* getNormalChunk() final { return nullptr; }
    IRenderChunkSorted* getSortedChunk() final { return nullptr; }

    bool isPerVertex = false;  // keeps baked light at its vertices
};

}  // namespace renderer

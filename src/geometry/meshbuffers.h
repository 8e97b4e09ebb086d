#pragma once

#include "core/core.h"
#include "effects/effect.h"
#include "geometry/import/importdata.h"

namespace renderer {

// The vertices and faces of a material as the device draws them: what an effect reads, and nothing else.
struct MeshBuffers {
    static constexpr uint64_t nothingToDraw = ~0ull;

    VDeclManager::Reference declaration;
    uint32_t stride = 0;
    uint32_t vertexCount = 0, faceCount = 0;
    std::shared_ptr<CVertexBuffer> vertices;  // null without any
    std::shared_ptr<CIndexBuffer> indices;    // null when nobody draws the faces as they lie
    // For who sorts faces before he draws them: three indices each, and the middle of each. Empty when nobody does.
    std::vector<uint16_t> sortedIndices;
    std::vector<CVector3> centers;
    // The effect that they are for: 0, the invalid one, when the mesh lacks what the wanted one reads.
    uint64_t effect = nothingToDraw;

    // Each counts itself in the view. The first takes faces as they lie, the other those of the index buffer that is
    // set.
    void drawRange(IDirect3DDevice9& device, CViewRenderInfo& view, FaceRange range) const;
    void drawSorted(IDirect3DDevice9& device, CViewRenderInfo& view, uint32_t firstIndex, uint32_t triangleCount) const;
};

// A line in the log for what an effect reads, and the vertices do not have. `material` is a name, here and below; hosts
// need not give one.
void reportMissingStream(const Core& core, uint32_t type, const CEffectImpl& effect, const std::string& material);

// Throws for a mesh with more vertices than the device can number.
void requireVertexCount(const std::string& material, const CGeomImportData::CMaterial& source);

// Null stands for an effect that the library does not have. Throws for a mesh with too many vertices, or when the
// device refuses a buffer.
MeshBuffers buildMaterialInfoBuffers(Core& core, const std::string& material, const CGeomImportData::CMaterial& source,
                                     const CEffectImpl* effect);

}  // namespace renderer

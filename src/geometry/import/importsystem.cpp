/*
 * Tests triangles against the two import limits and passes requests for better orders of faces and
 * vertices on. The face methods go to the renderer's own functions, the vertex methods to D3DX,
 * and all four report failure by returning false. Only the thinness test reads the limits.
 */
#include "geometry/import/importsystem.h"

#include "core/indexbuffers.h"
#include "foundation/math.h"

#include <d3dx9.h>

namespace renderer {

// Edges and area are tested apart because neither covers the other: with the default limits a face
// 100 long with one edge of 1e-9 has area enough, but fails by that edge.
bool CImportSystem::isTooThin(const CVector3& a, const CVector3& b, const CVector3& c) const {
    // Asks for what makes a good face, so that corners too far away for floats make none.
    const bool isGood = length(b - a) >= minEdgeLength_ && length(c - a) >= minEdgeLength_ &&
                        length(c - b) >= minEdgeLength_ && length(cross(b - a, c - a)) >= 2 * minFaceArea_;
    // The cross product is as long as twice the area, hence the factor 2. A length that is NaN
    // fails its comparison, so the face counts as too thin.
    return !isGood;
}

bool CImportSystem::optimizeFaces32(uint32_t* remap, uint32_t vertexCount, uint32_t faceCount,
                                    const uint32_t* indices) {
    // The indices are three for each face, while `remap` gets one entry for each face.
    return renderer::optimizeFaces32({indices, size_t{faceCount} * 3}, vertexCount, {remap, faceCount});
}

bool CImportSystem::optimizeFaces16(uint32_t* remap, uint32_t vertexCount, uint32_t faceCount,
                                    const uint16_t* indices) {
    return renderer::optimizeFaces16({indices, size_t{faceCount} * 3}, vertexCount, {remap, faceCount});
}

bool CImportSystem::optimizeVertices32(uint32_t* remap, uint32_t vertexCount, uint32_t faceCount,
                                       const uint32_t* indices) {
    // TRUE stands for 32-bit indices. Here `remap` needs room for `vertexCount` entries, not for
    // `faceCount`.
    return SUCCEEDED(D3DXOptimizeVertices(indices, faceCount, vertexCount, TRUE, remap));
}

bool CImportSystem::optimizeVertices16(uint32_t* remap, uint32_t vertexCount, uint32_t faceCount,
                                       const uint16_t* indices) {
    return SUCCEEDED(D3DXOptimizeVertices(indices, faceCount, vertexCount, FALSE, remap));
}

}  // namespace renderer

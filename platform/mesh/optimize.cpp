/*
 * Reorders faces for the vertex cache and vertices for fetching, both with meshoptimizer. The two
 * D3DX functions first read either index width into 32-bit corners and refuse corners out of
 * range; orderFaces checks nothing, so its callers must.
 */
#include "mesh/optimize.h"

#include <d3dx9.h>
#include <meshoptimizer.h>

#include <algorithm>
#include <numeric>
#include <optional>
#include <tuple>

namespace mesh {
namespace {

// The faces sorted by their corners.
std::vector<uint32_t> sortFaces(std::span<const uint32_t> indices) {
    std::vector<uint32_t> faces(indices.size() / 3);
    std::iota(faces.begin(), faces.end(), 0);
    std::ranges::sort(faces, {}, [&](uint32_t face) {
        // The face number comes last so that equal faces keep their order, which orderFaces needs
        // to pair them.
        return std::tuple(indices[face * 3], indices[face * 3 + 1], indices[face * 3 + 2], face);
    });
    return faces;
}

// Nothing when there is no face, or one names a vertex that does not exist.
std::optional<std::vector<uint32_t>> readIndices(const void* indices, UINT faces, UINT vertices, BOOL indices32) {
    if (!indices || faces == 0) return {};
    const size_t count = size_t{faces} * 3;
    std::vector<uint32_t> result(count);
    if (indices32) {
        std::copy_n(static_cast<const uint32_t*>(indices), count, result.begin());
    } else {
        std::copy_n(static_cast<const uint16_t*>(indices), count, result.begin());
    }
    if (*std::ranges::max_element(result) >= vertices) return {};
    return result;
}

}  // namespace

std::vector<uint32_t> orderFaces(std::span<const uint32_t> indices, uint32_t vertices) {
    std::vector<uint32_t> moved(indices.size());
    meshopt_optimizeVertexCache(moved.data(), indices.data(), indices.size(), vertices);

    // The optimiser tells where the corners went, not the faces. Sorted by their corners, both orders list the same
    // faces.
    const std::vector<uint32_t> before = sortFaces(indices), after = sortFaces(moved);
    std::vector<uint32_t> order(before.size());
    // Place i of both sorted lists is the same face, provided the optimiser keeps the order of
    // corners within a face. If (2, 3, 4), (0, 1, 2) became (0, 1, 2), (2, 3, 4), `before` is 1, 0
    // and `after` 0, 1, so the order is 1, 0.
    for (size_t i = 0; i < order.size(); ++i) order[after[i]] = before[i];
    return order;
}

}  // namespace mesh

HRESULT D3DXOptimizeFaces(const void* indices, UINT faces, UINT vertices, BOOL indices32, DWORD* faceRemap) {
    const auto corners = mesh::readIndices(indices, faces, vertices, indices32);
    if (!corners || !faceRemap) return D3DERR_INVALIDCALL;
    const std::vector<uint32_t> order = mesh::orderFaces(*corners, vertices);
    // Turns the order round: entry i is the new place of old face i. Order 2, 0, 1 gives 1, 2, 0.
    for (uint32_t place = 0; place < faces; ++place) faceRemap[order[place]] = place;
    return S_OK;
}

HRESULT D3DXOptimizeVertices(const void* indices, UINT faces, UINT vertices, BOOL indices32, DWORD* vertexRemap) {
    const auto corners = mesh::readIndices(indices, faces, vertices, indices32);
    if (!corners || !vertexRemap) return D3DERR_INVALIDCALL;
    // Numbers vertices by first use; those that no face uses get 0xFFFFFFFF. `vertexRemap` needs
    // `vertices` entries.
    meshopt_optimizeVertexFetchRemap(vertexRemap, corners->data(), corners->size(), vertices);
    return S_OK;
}

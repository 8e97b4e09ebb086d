/*
 * Implements D3DXUVAtlasPartition: it cuts a mesh into charts and builds a new mesh whose vertices
 * carry the charts' texture coordinates. Positions, corners, adjacency and metrics go into
 * makeCharts, and its one result feeds all the outputs. Faces keep their number and order
 * throughout, so per-face data of the source fits the new mesh as well. Adjacency between charts
 * is cut only when the caller asks for it.
 */
#include "databuffer.h"
#include "mesh/adjacency.h"
#include "mesh/charts.h"
#include "mesh/mesh.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace mesh {
namespace {

// Lengths must be finite numbers, and their products too.
bool isMeasurable(const D3DXVECTOR3& position) {
    // Two positions are then less than 2e8 apart on an axis, a cross product of two such edges has
    // components up to 8e16, and its squared length is about 2e34, which a float still holds.
    constexpr float farthest = 1e8F;
    // A comparison with NaN is false, so NaN is refused here just as infinity is.
    return std::abs(position.x) < farthest && std::abs(position.y) < farthest && std::abs(position.z) < farthest;
}

// The faces as they were, with the vertices of the charts.
ComPtr<ID3DXMesh> makeMesh(Mesh& source, const Charts& charts, DWORD textureIndex) {
    ComPtr<IDirect3DDevice9> device;
    source.GetDevice(device.put());
    ComPtr<ID3DXMesh> result;
    D3DXCreateMeshFVF(source.GetNumFaces(), static_cast<DWORD>(charts.vertices.size()), source.GetOptions(),
                      source.GetFVF(), device.get(), result.put());
    if (!result) return nullptr;
    Mesh& target = static_cast<Mesh&>(*result);
    for (uint32_t i = 0; i < charts.vertices.size(); ++i) {
        // Each entry names the source vertex to copy from, so one source vertex can be copied to
        // several places; the complex number's real part becomes u and its imaginary part v.
        const auto& [original, place] = charts.vertices[i];
        target.setVertex(i, source, original, textureIndex,
                         {static_cast<float>(place.real()), static_cast<float>(place.imag())});
    }
    target.setCorners(charts.corners);
    DWORD *from = nullptr, *to = nullptr;
    source.LockAttributeBuffer(D3DLOCK_READONLY, &from);
    target.LockAttributeBuffer(0, &to);
    std::copy_n(from, source.GetNumFaces(), to);
    return result;
}

// Neighbours in other charts are none any more.
std::vector<DWORD> adjacencyWithin(const Charts& charts, std::span<const DWORD> adjacency) {
    std::vector<DWORD> result(adjacency.begin(), adjacency.end());
    for (size_t edge = 0; edge < result.size(); ++edge) {
        DWORD& other = result[edge];
        // Adjacency has three entries for each face, so entry 7 belongs to face 2. The test for
        // noFace must come first, because noFace is no index into faceCharts.
        if (other != noFace && charts.faceCharts[other] != charts.faceCharts[edge / 3]) other = noFace;
    }
    return result;
}

}  // namespace
}  // namespace mesh

HRESULT D3DXUVAtlasPartition(ID3DXMesh* mesh, UINT maxCharts, float maxStretch, DWORD textureIndex,
                             const DWORD* adjacency, const DWORD* falseEdgeAdjacency, const float* metric,
                             void* callback, float /*callbackFrequency*/, void* /*userContext*/, DWORD /*options*/,
                             ID3DXMesh** result, ID3DXBuffer** facePartitioning, ID3DXBuffer** vertexRemap,
                             ID3DXBuffer** resultAdjacency, float* stretch, UINT* chartCount) {
    // Written as a negated range so that a NaN stretch is refused too.
    if (!mesh || !adjacency || !result || !(maxStretch >= 0 && maxStretch <= 1)) return D3DERR_INVALIDCALL;
    if (maxCharts || falseEdgeAdjacency || callback || vertexRemap) return D3DERR_INVALIDCALL;
    // The cast requires the caller's mesh to be a mesh::Mesh, whose own methods supply the
    // positions and corners below.
    auto& source = static_cast<mesh::Mesh&>(*mesh);
    const std::vector<D3DXVECTOR3> positions = source.positions();
    if (textureIndex >= source.textureSets() || !source.cornersAreValid() ||
        !std::ranges::all_of(positions, mesh::isMeasurable)) {
        return D3DERR_INVALIDCALL;
    }
    const std::vector<uint32_t> corners = source.corners();
    // Without metrics from the caller each face gets the identity, so no direction on it counts
    // more than another.
    std::vector<mesh::Metric> metrics(source.GetNumFaces(), {1, 0, 1});
    if (metric) std::memcpy(metrics.data(), metric, metrics.size() * sizeof(mesh::Metric));
    // The bare pointer has no length: the caller must supply one entry for each corner, three for
    // each face.
    const std::span neighbours(adjacency, corners.size());
    const auto charts = mesh::makeCharts(positions, corners, neighbours, metrics, maxStretch);
    if (!charts) return D3DERR_INVALIDCALL;

    ComPtr<ID3DXMesh> made = mesh::makeMesh(source, *charts, textureIndex);
    // Nothing has been written to the caller's pointers up to here, so a failed call leaves them
    // as they were.
    if (!made) return D3DERR_INVALIDCALL;
    *result = made.detach();
    if (facePartitioning)
        *facePartitioning = platform::makeBuffer(std::as_bytes(std::span(charts->faceCharts))).detach();
    if (resultAdjacency) {
        const std::vector<DWORD> left = mesh::adjacencyWithin(*charts, neighbours);
        *resultAdjacency = platform::makeBuffer(std::as_bytes(std::span(left))).detach();
    }
    if (stretch) *stretch = static_cast<float>(charts->stretch);
    if (chartCount) *chartCount = charts->count;
    return S_OK;
}

/*
 * Cuts the surface of a mesh into flat charts with D3DX, and measures beforehand how much detail
 * each face needs. The metrics from measureSignals can go into partitionCharts, which copies the
 * chosen faces into a D3DX mesh, has it cut and brings the results back to the face numbers of the
 * whole mesh. Two numberings meet here: that of the mesh, and that of the chosen faces, which D3DX
 * sees. Failed D3DX calls that are checked end in an exception.
 */
#include "lighting/atlas.h"

#include "foundation/math.h"
#include "geomath/meshadjacency.h"

#include <comptr.h>
#include <d3dx9.h>
#include <cstring>
#include <numbers>
#include <numeric>
#include <stdexcept>

namespace renderer {

namespace {

struct ChartVertex {
    CVector3 position;
    CVector2 coords;
};
// Buffers are filled and read through these types: five floats for a position with one pair of
// texture coordinates, and three floats for a metric. Padding would shift all that follows.
static_assert(sizeof(ChartVertex) == 20 && sizeof(FaceMetric) == 3 * sizeof(float));

// What D3DX expects in an adjacency list for an edge without a neighbour.
constexpr DWORD noNeighbour = 0xFFFFFFFF;

void check(HRESULT result) {
    if (FAILED(result)) throw std::runtime_error("can't cut the mesh into charts");
}

// A choice of faces, numbered anew from 0: with the mask {1, 0, 1}, number 1 stands for face 2 of
// the mesh. The mesh is only referred to and must live longer.
class ChosenFaces {
public:
    ChosenFaces(IBaseMesh& mesh, std::span<const uint8_t> mask) : mesh_(mesh) {
        for (uint32_t face = 0; face < mesh.getFaceCount(); ++face) {
            if (mask.empty() || mask[face]) faces_.push_back(face);
        }
    }

    const std::vector<uint32_t>& numbers() const { return faces_; }
    DWORD count() const { return static_cast<DWORD>(faces_.size()); }

    ComPtr<ID3DXMesh> createMesh(IDirect3DDevice9& device) const {
        ComPtr<ID3DXMesh> result;
        check(D3DXCreateMeshFVF(count(), mesh_.getVertexCount(), D3DXMESH_SYSTEMMEM | D3DXMESH_32BIT,
                                D3DFVF_XYZ | D3DFVF_TEX1, &device, result.put()));
        void* data = nullptr;
        check(result->LockVertexBuffer(0, &data));
        auto* vertices = static_cast<ChartVertex*>(data);
        // Takes all vertices, also unused ones, so that the indices of the faces can be copied as
        // they are.
        for (uint32_t i = 0; i < mesh_.getVertexCount(); ++i) vertices[i] = {mesh_.getVertices()[i], {}};
        result->UnlockVertexBuffer();

        check(result->LockIndexBuffer(0, &data));
        auto* indices = static_cast<uint32_t*>(data);
        // copy_n returns the place behind what it wrote, where the next face goes.
        for (const uint32_t face : faces_) indices = std::copy_n(mesh_.getFaces() + 3 * size_t{face}, 3, indices);
        result->UnlockIndexBuffer();
        return result;
    }

    // Three neighbours for each face. Light breaks at hard edges, so charts end there.
    std::vector<DWORD> neighbours() const {
        // The cosine of 30 degrees, about 0.866. Normals 25 degrees apart give 0.906 and stay
        // joined; 35 degrees give 0.819 and are parted.
        const float hardest = std::cos(std::numbers::pi_v<float> / 6);
        const std::span indices(mesh_.getFaces(), 3 * size_t{mesh_.getFaceCount()});
        const CMeshAdjacency adjacency = buildMeshAdjacency(indices, faces_);
        std::vector<DWORD> result;
        for (uint32_t i = 0; i < faces_.size(); ++i) {
            for (const uint32_t edgeNumber : adjacency.triangles[i].edges) {
                const MeshAdjacencyEdge& edge = adjacency.edges[edgeNumber];
                // The triangles of an edge are numbered among the chosen faces, so a left out face
                // is no neighbour, and normals need the way back through faces_.
                const uint32_t other = edge.forwardTriangle == i ? edge.backwardTriangle : edge.forwardTriangle;
                const bool isSmooth =
                    other != MeshAdjacencyEdge::none && dot(normalOf(faces_[i]), normalOf(faces_[other])) > hardest;
                result.push_back(isSmooth ? other : noNeighbour);
            }
        }
        return result;
    }

private:
    CVector3 normalOf(uint32_t face) const {
        const uint32_t* corners = mesh_.getFaces() + 3 * size_t{face};
        const CVector3* points = mesh_.getVertices();
        const CVector3& origin = points[corners[0]];
        return normalizeVector3(cross(points[corners[1]] - origin, points[corners[2]] - origin));
    }

    IBaseMesh& mesh_;
    std::vector<uint32_t> faces_;
};

}  // namespace

std::vector<FaceMetric> measureSignals(IDirect3DDevice9& device, IBaseMesh& mesh, std::span<const FaceSignal> signals) {
    ComPtr<ID3DXMesh> single;  // for one face after the other
    check(D3DXCreateMeshFVF(1, 3, D3DXMESH_SYSTEMMEM, D3DFVF_XYZ | D3DFVF_TEX1, &device, single.put()));
    void* data = nullptr;
    check(single->LockIndexBuffer(0, &data));
    // Without D3DXMESH_32BIT the indices have 16 bits. They stay 0, 1, 2 for good; only the
    // vertices change from face to face.
    std::iota(static_cast<uint16_t*>(data), static_cast<uint16_t*>(data) + 3, uint16_t{0});
    single->UnlockIndexBuffer();

    std::vector<FaceMetric> metrics(signals.size());
    for (size_t face = 0; face < signals.size(); ++face) {
        const auto& [width, height, texels, corners] = signals[face];
        // Keeps the default metric of 1, 0, 1, which treats both directions alike.
        if (!texels) continue;
        check(single->LockVertexBuffer(0, &data));
        for (size_t i = 0; i < 3; ++i) {
            // Corners count texels from their middles, texture coordinates from the edge of the
            // picture: corner 0 of 8 texels lies at 0.5 / 8 = 0.0625, corner 7 at 0.9375.
            const CVector2 coords = {(corners[i].x + 0.5f) / static_cast<float>(width),
                                     (corners[i].y + 0.5f) / static_cast<float>(height)};
            static_cast<ChartVertex*>(data)[i] = {mesh.getVertices()[mesh.getFaces()[3 * face + i]], coords};
        }
        single->UnlockVertexBuffer();
        ComPtr<ID3DXBuffer> metric;
        // Each texel is three floats, and all three count. The mesh has one face, so the result is
        // a single metric.
        check(D3DXComputeIMTFromPerTexelSignal(single.get(), 0, texels, width, height, 3, 3, 0, nullptr, nullptr,
                                               metric.put()));
        std::memcpy(&metrics[face], metric->GetBufferPointer(), sizeof(FaceMetric));
    }
    return metrics;
}

Charts partitionCharts(IDirect3DDevice9& device, IBaseMesh& mesh, float maxStretch, std::span<const uint8_t> faceMask,
                       std::span<const FaceMetric> metrics) {
    Charts charts;
    charts.coords.resize(3 * size_t{mesh.getFaceCount()});
    charts.chartOf.assign(mesh.getFaceCount(), noChart);
    const ChosenFaces chosen(mesh, faceMask);
    // Faces left out keep noChart and zero coordinates. With none chosen there is nothing to cut,
    // and chosenMetrics would have no first element to point to.
    if (chosen.count() == 0) return charts;

    std::vector<FaceMetric> chosenMetrics(chosen.count());
    // Metrics come in the numbers of the whole mesh, D3DX wants them in those of the chosen faces.
    // Without any, the defaults stay.
    for (size_t i = 0; i < chosenMetrics.size() && !metrics.empty(); ++i)
        chosenMetrics[i] = metrics[chosen.numbers()[i]];

    ComPtr<ID3DXMesh> cut;
    ComPtr<ID3DXBuffer> partitioning, adjacency;
    // A chart limit of 0 leaves their number to the stretch, which D3DX takes from 0 to 1. The
    // temporary mesh and neighbours live until the call is over.
    check(D3DXUVAtlasPartition(chosen.createMesh(device).get(), 0, std::clamp(maxStretch, 0.0f, 1.0f), 0,
                               chosen.neighbours().data(), nullptr, &chosenMetrics[0].uu, nullptr, 0, nullptr,
                               D3DXUVATLAS_GEODESIC_QUALITY, cut.put(), partitioning.put(), nullptr, adjacency.put(),
                               &charts.maxStretch, &charts.count));

    void *indices = nullptr, *vertices = nullptr;
    check(cut->LockIndexBuffer(D3DLOCK_READONLY, &indices));
    check(cut->LockVertexBuffer(D3DLOCK_READONLY, &vertices));
    const auto* chartNumbers = static_cast<const DWORD*>(partitioning->GetBufferPointer());
    for (size_t i = 0; i < chosen.numbers().size(); ++i) {
        const uint32_t face = chosen.numbers()[i];
        charts.chartOf[face] = chartNumbers[i];
        for (size_t corner = 0; corner < 3; ++corner) {
            // Cutting splits vertices at the borders of charts, so corners must go through the
            // indices of the cut mesh, not the old ones. With i = 1 for face 2, indices 3 to 5
            // fill coordinates 6 to 8.
            const uint32_t vertex = static_cast<const uint32_t*>(indices)[3 * i + corner];
            charts.coords[3 * size_t{face} + corner] = static_cast<const ChartVertex*>(vertices)[vertex].coords;
        }
    }
    cut->UnlockVertexBuffer();
    cut->UnlockIndexBuffer();
    return charts;
}

}  // namespace renderer

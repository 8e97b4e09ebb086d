#include "geomath/meshadjacency.h"

#include <algorithm>
#include <stdexcept>
#include <tuple>

namespace {

// An edge as one triangle runs along it.
struct Side {
    uint32_t minVertex, maxVertex;
    uint32_t corner;  // where it starts, three a triangle
    bool backward;

    auto edge() const { return std::tuple(minVertex, maxVertex); }
};

std::vector<Side> sortedSides(std::span<const uint32_t> indices) {
    std::vector<Side> sides(indices.size());
    for (uint32_t corner = 0; corner < indices.size(); ++corner) {
        const uint32_t from = indices[corner], to = indices[corner % 3 == 2 ? corner - 2 : corner + 1];
        sides[corner] = {std::min(from, to), std::max(from, to), corner, from > to};
    }
    std::ranges::sort(sides, {}, &Side::edge);
    return sides;
}

}  // namespace

CMeshAdjacency buildMeshAdjacency(std::span<const uint32_t> indices) {
    CMeshAdjacency mesh;
    mesh.triangles.resize(indices.size() / 3);
    for (const Side& side : sortedSides(indices)) {
        if (mesh.edges.empty() || std::tuple(mesh.edges.back().minVertex, mesh.edges.back().maxVertex) != side.edge()) {
            mesh.edges.push_back({side.minVertex, side.maxVertex});
        }
        MeshAdjacencyEdge& edge = mesh.edges.back();
        uint32_t& triangle = side.backward ? edge.backwardTriangle : edge.forwardTriangle;
        if (triangle != MeshAdjacencyEdge::none) throw std::runtime_error("mesh is not 2-manifold");
        triangle = side.corner / 3;
        mesh.triangles[triangle].edges[side.corner % 3] = static_cast<uint32_t>(mesh.edges.size() - 1);
    }

    const size_t last = indices.empty() ? 0 : std::ranges::max(indices);
    mesh.vertices.resize(last + 1);
    for (uint32_t edge = 0; edge < mesh.edges.size(); ++edge) {
        mesh.vertices[mesh.edges[edge].minVertex].edges.push_back(edge);
        mesh.vertices[mesh.edges[edge].maxVertex].edges.push_back(edge);
    }
    for (uint32_t corner = 0; corner < indices.size(); ++corner) {
        mesh.vertices[indices[corner]].triangles.push_back(corner / 3);
    }
    return mesh;
}

CMeshAdjacency buildMeshAdjacency(std::span<const uint32_t> indices, std::span<const uint32_t> faces) {
    std::vector<uint32_t> chosen;
    chosen.reserve(faces.size() * 3);
    for (const uint32_t face : faces) {
        const auto corners = indices.subspan(size_t{face} * 3, 3);
        chosen.insert(chosen.end(), corners.begin(), corners.end());
    }
    return buildMeshAdjacency(chosen);
}

/*
 * Links the vertices, edges and triangles of a mesh, and rejects meshes in which two triangles run
 * along an edge the same way. `buildMeshAdjacency` sorts all sides by their vertices, so that
 * those of one edge become neighbours and merge into one record; the lists of the vertices are
 * then filled from the finished edges. `requireTwoManifold` reaches the same verdict without
 * building these records, by grouping the sides by the vertex where they start.
 */
#include "geomath/meshadjacency.h"

#include <algorithm>
#include <numeric>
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
        // The third corner leads back to the first, as 5 to 3, so the number of indices must be a
        // multiple of three.
        const uint32_t from = indices[corner], to = indices[corner % 3 == 2 ? corner - 2 : corner + 1];
        sides[corner] = {std::min(from, to), std::max(from, to), corner, from > to};
    }
    std::ranges::sort(sides, {}, &Side::edge);
    return sides;
}

[[noreturn]] void throwNotTwoManifold() {
    throw std::runtime_error("mesh is not 2-manifold");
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
        // Each direction has one slot, so the order that the sort gives to sides of the same edge
        // does not matter, and a third triangle finds its slot taken.
        uint32_t& triangle = side.backward ? edge.backwardTriangle : edge.forwardTriangle;
        if (triangle != MeshAdjacencyEdge::none) throwNotTwoManifold();
        triangle = side.corner / 3;
        mesh.triangles[triangle].edges[side.corner % 3] = static_cast<uint32_t>(mesh.edges.size() - 1);
    }

    const size_t last = indices.empty() ? 0 : std::ranges::max(indices);
    mesh.vertices.resize(last + 1);
    // Going through edges and corners by number keeps the lists of each vertex ascending without a
    // sort.
    for (uint32_t edge = 0; edge < mesh.edges.size(); ++edge) {
        mesh.vertices[mesh.edges[edge].minVertex].edges.push_back(edge);
        mesh.vertices[mesh.edges[edge].maxVertex].edges.push_back(edge);
    }
    for (uint32_t corner = 0; corner < indices.size(); ++corner) {
        mesh.vertices[indices[corner]].triangles.push_back(corner / 3);
    }
    return mesh;
}

// Faces 5 and 2 become triangles 0 and 1, while vertices keep their numbers. A face that is named
// twice throws, as its sides repeat.
CMeshAdjacency buildMeshAdjacency(std::span<const uint32_t> indices, std::span<const uint32_t> faces) {
    std::vector<uint32_t> chosen;
    chosen.reserve(faces.size() * 3);
    for (const uint32_t face : faces) {
        const auto corners = indices.subspan(size_t{face} * 3, 3);
        chosen.insert(chosen.end(), corners.begin(), corners.end());
    }
    return buildMeshAdjacency(chosen);
}

void requireTwoManifold(std::span<const uint32_t> indices) {
    if (indices.empty()) return;
    // For each vertex, where the sides lead that start there. They lie one vertex behind the other; `ends` runs over
    // them while they are filled in.
    std::vector<uint32_t> ends(size_t{std::ranges::max(indices)} + 2), targets(indices.size());
    for (const uint32_t vertex : indices) ++ends[vertex + 1];
    // Now `ends[v]` is where the targets of v begin; filling them moves it to where they end. For
    // triangles 0 1 2 and 0 2 3 it goes from 0 2 3 5 6 to 2 3 5 6 6.
    std::partial_sum(ends.begin(), ends.end(), ends.begin());
    for (size_t corner = 0; corner < indices.size(); ++corner)
        targets[ends[indices[corner]]++] = indices[corner % 3 == 2 ? corner - 2 : corner + 1];

    auto first = targets.begin();
    for (size_t vertex = 0; vertex + 1 < ends.size(); ++vertex) {
        const auto last = targets.begin() + ends[vertex];
        std::sort(first, last);
        // The same target twice from one vertex means two sides in the same direction.
        if (std::adjacent_find(first, last) != last) throwNotTwoManifold();
        first = last;
    }
}

/*
 * Builds adjacency from short index lists and compares it with numbers worked out by hand. An edge
 * is kept once, smaller vertex first. A triangle that runs from the smaller to the larger vertex
 * takes its forward place, one that runs back takes the backward place. Each place holds one
 * triangle, so a second use in the same direction is refused with an exception.
 */
#include "geomath/meshadjacency.h"

#include <gtest/gtest.h>

#include <array>

namespace {

using Numbers = std::vector<uint32_t>;
constexpr uint32_t none = MeshAdjacencyEdge::none;

std::vector<std::array<uint32_t, 4>> edgesOf(const CMeshAdjacency& mesh) {
    std::vector<std::array<uint32_t, 4>> edges;
    for (const auto& edge : mesh.edges) {
        edges.push_back({edge.minVertex, edge.maxVertex, edge.forwardTriangle, edge.backwardTriangle});
    }
    return edges;
}

}  // namespace

TEST(MeshAdjacency, NumbersWhatMeets) {
    const Numbers indices = {0, 1, 2, 2, 1, 3};
    const CMeshAdjacency mesh = buildMeshAdjacency(indices);
    // Sorted by smaller, then larger vertex. Triangle 0 runs from 1 to 2 and triangle 1 from 2 to
    // 1, so edge 2 holds both.
    const std::vector<std::array<uint32_t, 4>> edges = {
        {0, 1, 0, none}, {0, 2, none, 0}, {1, 2, 0, 1}, {1, 3, 1, none}, {2, 3, none, 1}};
    EXPECT_EQ(edgesOf(mesh), edges);
    ASSERT_EQ(mesh.triangles.size(), 2);
    EXPECT_EQ(std::to_array(mesh.triangles[0].edges), (std::array<uint32_t, 3>{0, 2, 1}));
    EXPECT_EQ(std::to_array(mesh.triangles[1].edges), (std::array<uint32_t, 3>{2, 3, 4}));
    ASSERT_EQ(mesh.vertices.size(), 4);
    EXPECT_EQ(mesh.vertices[1].triangles, (Numbers{0, 1}));
    EXPECT_EQ(mesh.vertices[1].edges, (Numbers{0, 2, 3}));

    // The same from a larger mesh, where other faces use the edges too.
    const Numbers larger = {0, 1, 3, 2, 1, 3, 0, 1, 2};
    // Only the listed faces count, numbered by their place in the list: face 2 becomes triangle 0.
    // Face 0 also runs from 0 to 1 and would clash with it.
    const CMeshAdjacency part = buildMeshAdjacency(larger, Numbers{2, 1});
    EXPECT_EQ(edgesOf(part), edges);
    EXPECT_EQ(std::to_array(part.triangles[1].edges), (std::array<uint32_t, 3>{2, 3, 4}));
}

TEST(MeshAdjacency, TakesOddMeshes) {
    const CMeshAdjacency nothing = buildMeshAdjacency({});
    // The size is the highest index plus one, and an empty list is treated as if that index were
    // 0.
    EXPECT_EQ(nothing.vertices.size(), 1);
    EXPECT_TRUE(nothing.edges.empty() && nothing.triangles.empty());

    const CMeshAdjacency late = buildMeshAdjacency(Numbers{5, 6, 7});
    EXPECT_EQ(late.vertices.size(), 8);
    EXPECT_TRUE(late.vertices[4].edges.empty());

    const CMeshAdjacency collapsed = buildMeshAdjacency(Numbers{4, 4, 7});
    // Going from 4 to 4 counts as forward. From 4 to 7 and back, one triangle fills both places of
    // an edge.
    EXPECT_EQ(edgesOf(collapsed), (std::vector<std::array<uint32_t, 4>>{{4, 4, 0, none}, {4, 7, 0, 0}}));
    EXPECT_EQ(collapsed.vertices[4].triangles, (Numbers{0, 0}));
}

TEST(MeshAdjacency, RefusesEdgesUsedTwiceInOneDirection) {
    const Numbers cases[] = {{0, 1, 2, 0, 1, 3}, {0, 1, 2, 1, 0, 3, 4, 0, 1}, {0, 1, 2, 0, 1, 2}};
    const auto expectRefusal = [](const Numbers& indices, auto&& check) {
        try {
            check(indices);
            ADD_FAILURE() << indices.size();
        } catch (const std::exception& e) {
            EXPECT_STREQ(e.what(), "mesh is not 2-manifold");
        }
    };
    for (const Numbers& indices : cases) {
        expectRefusal(indices, [](const Numbers& mesh) { buildMeshAdjacency(mesh); });
        expectRefusal(indices, [](const Numbers& mesh) { requireTwoManifold(mesh); });
    }
    for (const Numbers& sound : {Numbers{}, Numbers{0, 1, 2, 2, 1, 3}, Numbers{5, 6, 7}, Numbers{4, 4, 7}})
        requireTwoManifold(sound);
}

/*
 * Checks how two mesh types join vertices: one merges equal places on request through weld(), the
 * other merges equal keys at once, as vertices are added or appended.
 */
#include "geometry/simplemesh.h"

#include <gtest/gtest.h>

using namespace renderer;

TEST(SimpleMesh, WeldsByPlace) {
    CSimpleMesh mesh;
    const CVector3 positions[] = {{0, 0, 0}, {1, 0, 0}, {-0.0f, 0, 0}};
    mesh.append(positions, std::array{0u, 1u, 2u});
    mesh.append(positions, std::array{2u, 1u, 0u});
    // The second append moves its indices past the 3 vertices already there, so 2 becomes 5.
    EXPECT_EQ(mesh.getFaces()[3], 5u);
    mesh.weld();
    EXPECT_EQ(mesh.getVertexCount(), 2u);
    EXPECT_TRUE(std::ranges::equal(mesh.indices(), std::array{0, 1, 0, 0, 1, 0}));
    EXPECT_EQ(mesh.getGroupCount(), 2u);
}

TEST(MergeableMesh, JoinsWhatHasTheSameKey) {
    CMergeableMesh a, b;
    EXPECT_EQ(a.getVertexCount(), 0u);
    a.addVertex(10, {0, 0, 0});
    a.addVertex(11, {1, 0, 0});
    EXPECT_EQ(a.addVertex(10, {5, 5, 5}), 0u);
    const uint32_t last = b.addVertex(12, {2, 0, 0}), shared = b.addVertex(11, {7, 7, 7});
    for (const uint32_t vertex : {last, shared, shared}) b.addIndex(vertex);
    CMergeableMesh both = a;
    both.append(b);
    EXPECT_EQ(both.getVertexCount(), 3u);
    EXPECT_EQ(both.getVertices()[1], (CVector3{1, 0, 0}));
    // Key 12 is new and becomes 2, while key 11 is found again at 1.
    EXPECT_TRUE(std::equal(both.getFaces(), both.getFaces() + 3, std::array{2, 1, 1}.begin()));
}

/*
 * Checks the queries that run a box, a sphere or a triangle against a BSP volume. One table of
 * places serves all three: the sphere and the triangle are made from the box's centre and size,
 * and what they should give follows from the box's side. An empty tree is tried as well, and there
 * everything lies outside.
 */
#include "geomath/bsptreetests.h"

#include <gtest/gtest.h>

namespace {

// Two rooms, 0 to 1 and 1 to 3 along x, with a pillar cut out of the second, from 2 to 3 along x and 0 to 0.5 along z.
CBSPTree rooms() {
    const std::vector<CVector3> vertices{{0, 0, 0}, {2, 0, 0}, {2, 0, 0.5f}, {3, 0, 0.5f}, {3, 0, 1},
                                         {0, 0, 1}, {0, 1, 0}, {2, 1, 0},    {2, 1, 0.5f}, {3, 1, 0.5f},
                                         {3, 1, 1}, {0, 1, 1}, {2, 0, 1},    {2, 1, 1}};
    // Facing out of the rooms.
    const std::vector<std::vector<uint32_t>> faces{
        {0, 6, 7, 1},  {1, 7, 8, 2},     {2, 8, 9, 3},  {3, 9, 10, 4},     {4, 10, 13, 11, 5, 12},
        {5, 11, 6, 0}, {0, 1, 2, 12, 5}, {2, 3, 4, 12}, {6, 11, 13, 8, 7}, {8, 13, 10, 9}};
    const std::vector<std::span<const uint32_t>> spans(faces.begin(), faces.end());
    return buildBspVolume(vertices, spans).tree;
}

TEST(BspTreeTests, KnowWhatLiesInside) {
    const CBSPTree tree = rooms();
    struct Case {
        CVector3 center;
        float size;  // half of it
        // -1 is wholly inside the volume, 1 wholly outside and 0 partly both.
        int side;
        const char* what;
    };
    for (const Case& test :
         {Case{{0.5f, 0.5f, 0.5f}, 0.2f, -1, "in the first room"},
          Case{{2, 0.5f, 0.75f}, 0.2f, -1, "across both cells"}, Case{{2.5f, 0.5f, 0.25f}, 0.2f, 1, "in the pillar"},
          Case{{2.5f, 0.5f, 0.5f}, 0.2f, 0, "half in the pillar"}, Case{{-1, 0.5f, 0.5f}, 0.2f, 1, "beside them"},
          Case{{1.5f, 0.5f, 0.5f}, 5, 0, "around everything"}}) {
        const CObb3D box{test.center, {test.size, test.size, test.size}};
        EXPECT_EQ(classifyObbAgainstTree(box, tree), test.side) << test.what;
        // The sphere finds something unless the box is wholly outside, and the triangle leaves the
        // volume unless the box is wholly inside.
        EXPECT_EQ(treeSearchSphere(tree, {test.center, test.size}), test.side != 1) << test.what;
        // For the box half in the pillar, the last corner is at x = 2.7 and z = 0.3, within the
        // pillar, while the second is above it at z = 0.7.
        const std::array corners{test.center - CVector3{test.size, 0, 0}, test.center + CVector3{0, 0, test.size},
                                 test.center + CVector3{test.size, 0, -test.size}};
        EXPECT_EQ(triangleLeavesBspVolume(corners, tree), test.side != -1) << test.what;
    }
}

TEST(BspTreeTests, FindNothingInAnEmptyVolume) {
    EXPECT_FALSE(treeSearchSphere({}, {{}, 100}));
    EXPECT_EQ(classifyObbAgainstTree({{}, {1, 1, 1}}, {}), 1);
    EXPECT_TRUE(triangleLeavesBspVolume({{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}}, {}));
}

}  // namespace

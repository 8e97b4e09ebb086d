/*
 * Checks the box trees that sort triangles, plants and points into leaves: how they are built,
 * queried, saved and loaded. Items go in as boxes or points, and the builders return a tree
 * together with the item numbers of each leaf. The helpers walk such a tree to prove its
 * structure, or send it through a memory stream. Queries are compared with a plain search over all
 * leaves or points, and damaged files have to be refused or give a tree that can still be walked.
 */
#include "geomath/abtree.h"

#include "damage.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "geomath/boxtests.h"

#include <gtest/gtest.h>

#include <set>

namespace {

CBounds3D triangle(const CVector3& a, const CVector3& b, const CVector3& c) {
    return boundsFromPoints(std::array{a, b, c});
}

// Small triangles across a square, and some that span all of it.
std::vector<CBounds3D> scatteredTriangles(int count) {
    // The seed is fixed, and the standard defines this generator's numbers exactly, so each run
    // gets the same triangles.
    std::mt19937 random(1);
    const auto coordinate = [&] { return static_cast<float>(random() % 1000); };
    std::vector<CBounds3D> triangles;
    for (int i = 0; i < count; ++i) {
        const CVector3 corner = {coordinate(), coordinate(), coordinate() / 100};
        // One in fifty is large, beginning with the first: 60 of 3000. These cross nearly any cut
        // and force the two sides of a node to overlap.
        const float size = i % 50 ? 3 : 800;
        triangles.push_back(triangle(corner, corner + CVector3{size, 0, 0}, corner + CVector3{0, size, 1}));
    }
    return triangles;
}

bool contains(const CBounds3D& outer, const CBounds3D& inner, float tolerance = 0.001f) {
    const CVector3 low = inner.min - outer.min, high = outer.max - inner.max;
    // The six differences are the margins on each side. The smallest is negative where the inner
    // box sticks out, and the tolerance absorbs rounding.
    return std::min({low.x, low.y, low.z, high.x, high.y, high.z}) >= -tolerance;
}

// Every item is in one leaf, and within the boxes that lead there.
void expectSound(const FilledABTree& filled, const std::vector<CBounds3D>& items) {
    const CABTree& tree = filled.tree;
    // Each node has two children, so a whole tree has one leaf more than it has nodes.
    ASSERT_EQ(tree.leaves.size(), tree.nodes.size() + 1);
    // As many different numbers as items, and no more entries than that, together mean that no
    // item is missing or listed twice.
    EXPECT_EQ(std::set(filled.items.begin(), filled.items.end()).size(), items.size());
    EXPECT_EQ(filled.items.size(), items.size());

    uint32_t nextNode = 0, nextLeaf = 0;
    // The explicit void is needed because ASSERT returns without a value. It leaves only the
    // current call of the lambda, not the whole walk.
    const auto visit = [&](auto& self, uint32_t reference, const CBounds3D& box) -> void {
        // References below the node count are nodes, the others are leaves shifted by that count.
        // With 3 nodes, 5 means leaf 2; without nodes, 0 is the only leaf. Both kinds must be
        // numbered in the order of this walk, left before right.
        if (reference >= tree.nodes.size()) {
            ASSERT_EQ(reference, tree.nodes.size() + nextLeaf);
            for (const uint32_t item : filled.leafItems(nextLeaf)) {
                EXPECT_TRUE(contains(boundsFromAabb(tree.leaves[nextLeaf].box), items[item]));
                EXPECT_TRUE(contains(box, items[item]));
            }
            ++nextLeaf;
            return;
        }
        ASSERT_EQ(reference, nextNode++);
        const ABTreeNode& node = tree.nodes[reference];
        const uint32_t firstLeaf = nextLeaf;
        // A child's box is its parent's, cut on one axis only. The left and right limits are
        // separate values, so the children may overlap.
        CBounds3D left = box, right = box;
        left.max[node.axis] = node.leftMax;
        right.min[node.axis] = node.rightMin;
        self(self, node.children[0], left);
        self(self, node.children[1], right);
        // Despite its name, the count is that of the leaves below the node, not of the triangles.
        EXPECT_EQ(node.itemCount, nextLeaf - firstLeaf);
    };
    visit(visit, 0, boundsFromAabb(tree.box));
    EXPECT_EQ(nextLeaf, tree.leaves.size());
}

std::string written(const CABTree& tree) {
    CMemoryWriteStream stream;
    CChunkWriter writer(stream);
    tree.write(writer);
    return stream.bytes;
}

CABTree readBack(const std::string& bytes) {
    CMemoryReadStream stream(bytes);
    CChunkReader reader(stream);
    return CABTree::read(reader);
}

}  // namespace

TEST(ABTree, HoldsEveryTriangleOnce) {
    const std::vector<CBounds3D> triangles = scatteredTriangles(3000);
    expectSound(buildTriangleTree(triangles, 100), triangles);
    EXPECT_GT(buildTriangleTree(triangles, 100).tree.leaves.size(), 30u);
    // A limit above the number of triangles leaves them all in one leaf, and even an empty input
    // gets a leaf that can be asked for its items.
    EXPECT_EQ(buildTriangleTree(triangles, 3001).tree.leaves.size(), 1u);
    EXPECT_EQ(buildTriangleTree({}).leafItems(0).size(), 0u);
}

TEST(ABTree, CutsWhereItSavesMost) {
    // Ten triangles at either end of a row, and one between them that reaches over the best cut.
    std::vector<CBounds3D> triangles;
    for (int i = 0; i < 20; ++i) {
        const float x = i < 10 ? 0.0f : 32.0f;
        triangles.push_back(triangle({x, 0, 0}, {x + 1, 0, 0}, {x, 1, 1}));
    }
    // This one reaches from 0.5 to 3, between groups that fill 0 to 1 and 32 to 33. It has to join
    // the left group, which makes leaves of 11 and 10.
    triangles.push_back(triangle({0.5f, 0, 0}, {3, 0, 0}, {3, 1, 1}));
    const FilledABTree filled = buildTriangleTree(triangles, 15);
    ASSERT_EQ(filled.tree.nodes.size(), 1u);
    const ABTreeNode& node = filled.tree.nodes[0];
    EXPECT_EQ(node.axis, 0);
    EXPECT_EQ(filled.leafItems(0).size(), 11u);
    EXPECT_EQ(filled.leafItems(0).back(), 20u);
    EXPECT_FLOAT_EQ(node.leftMax, 3);
    // Both limits land at 3, the end of the left group, although the right group begins only at
    // 32.
    EXPECT_FLOAT_EQ(node.rightMin, 3);
}

TEST(ABTree, EndsWithTrianglesThatNothingSeparates) {
    // No cut can part equal triangles, and 50 are more than the limit of 10, so the build needs
    // another reason to stop. The 17 nodes mean 18 leaves, and each triangle still has to be in
    // exactly one.
    const std::vector<CBounds3D> triangles(50, triangle({0, 0, 0}, {1, 0, 0}, {0, 1, 0}));
    const FilledABTree filled = buildTriangleTree(triangles, 10);
    expectSound(filled, triangles);
    EXPECT_EQ(filled.tree.nodes.size(), 17u);
}

TEST(ABTree, SpreadsPlantsOverSmallLeaves) {
    std::vector<CVector3> row;
    // The points reach from 0 to 20 on x alone, so only that axis can be cut. The cut at 30 * 20 /
    // 65, about 9.23, leaves points 0 to 9 on the left; one step earlier, at about 8.92, there
    // would be nine. With 20 points instead of 21 nothing is divided.
    for (int i = 0; i < 21; ++i) row.push_back({static_cast<float>(i), 0, 0});
    const FilledABTree filled = buildPointTree(row);
    ASSERT_EQ(filled.tree.nodes.size(), 1u);
    EXPECT_EQ(filled.tree.nodes[0].axis, 0);
    EXPECT_FLOAT_EQ(filled.tree.nodes[0].leftMax, 30 * 20 / 65.0f);  // the first cut with ten on one side
    EXPECT_EQ(filled.tree.nodes[0].leftMax, filled.tree.nodes[0].rightMin);
    EXPECT_EQ(buildPointTree(std::span(row).first(20)).tree.nodes.size(), 0u);

    // Plants in one place end in one leaf, however many they are and whatever else there is.
    std::vector<CVector3> crowd(100, {3, 4, 5});
    EXPECT_EQ(buildPointTree(crowd).tree.leaves.size(), 1u);
    // This point is only two float steps away from the crowd, while the next one stretches the
    // whole box by a thousand: cuts have to cope with both scales at once.
    crowd.push_back({3, 4, 5.000001f});
    crowd.push_back({-1000, 0, 1000});
    crowd.insert(crowd.end(), row.begin(), row.end());
    std::vector<CBounds3D> bounds;
    for (const CVector3& point : crowd) bounds.push_back({point, point});
    expectSound(buildPointTree(crowd), bounds);
    crowd.push_back({-1e30f, 0, 1e30f});
    // At this size the fixed tolerance of the box checks means nothing beside the rounding, so
    // only the number of items is compared.
    EXPECT_EQ(buildPointTree(crowd).items.size(), crowd.size());
}

TEST(ABTree, TellsWhatItsLeavesTouch) {
    const std::vector<CBounds3D> triangles = scatteredTriangles(500);
    const CABTree tree = buildTriangleTree(triangles, 20).tree;
    std::mt19937 random(2);
    int hits = 0;
    for (int i = 0; i < 300; ++i) {
        // Centres are spread over twice the range of the corners, so that some queries miss.
        const CVector3 center = {static_cast<float>(random() % 2000), static_cast<float>(random() % 2000), 5};
        const CSphere3D sphere = {center, static_cast<float>(random() % 50)};
        // The first two axes are a turn about z with unit length, as 0.36 + 0.64 = 1, so the box
        // is not aligned with the leaves.
        const CObb3D box = {center, {sphere.radius, 1, 1}, {{0.6f, 0.8f, 0}, {-0.8f, 0.6f, 0}, {0, 0, 1}}};
        const auto touchesSphere = [&](const CABTree::Leaf& leaf) {
            return sqDistPointAabb(center, leaf.box) <= sphere.radius * sphere.radius;
        };
        const auto touchesBox = [&](const CABTree::Leaf& leaf) { return testAabbObb(leaf.box, box); };
        // The tree answers for the boxes of its leaves, not for the triangles inside, so the plain
        // search over all leaves has to agree exactly.
        const bool expected = std::ranges::any_of(tree.leaves, touchesSphere);
        hits += expected;
        EXPECT_EQ(tree.intersectsSphere(sphere), expected);
        EXPECT_EQ(tree.intersectsObb(box), std::ranges::any_of(tree.leaves, touchesBox));
    }
    // These bounds make sure that both answers occur often; a tree that gave the same one each
    // time could otherwise pass.
    EXPECT_GT(hits, 50);
    EXPECT_LT(hits, 250);
    EXPECT_FALSE(CABTree{}.intersectsSphere({{0, 0, 0}, 1}));
}

TEST(ABTree, SurvivesItsFile) {
    const CABTree tree = buildTriangleTree(scatteredTriangles(200), 30).tree;
    const std::string bytes = written(tree);
    // The size is exact, so a change to the stored layout shows here first. A tree of 9 nodes and
    // 10 leaves takes 24 + 32 + 189 + 280 = 525 bytes.
    EXPECT_EQ(bytes.size(), 3 * 8 + 32 + 21 * tree.nodes.size() + 28 * tree.leaves.size());
    const CABTree copy = readBack(bytes);
    EXPECT_EQ(copy.box, tree.box);
    EXPECT_EQ(written(copy), bytes);
    EXPECT_TRUE(readBack(written({})).leaves.empty());

    int refused = 0;
    // A damaged copy may be refused or read, but another kind of exception or an endless query
    // fails the test.
    forEachDamagedCopy(bytes, 5000, [&](const std::string& damaged) {
        try {
            // Each part of a tree can be reached, and only once, or this would never return.
            readBack(damaged).intersectsSphere({{1e30f, 0, 0}, 1e20f});
        } catch (const read_error&) {
            ++refused;
        }
    });
    EXPECT_GT(refused, 3000);
}

TEST(ABTree, RefusesWhatIsNoTree) {
    // With one node and two leaves, 0 refers to the node itself and 1 and 2 to the leaves. Each
    // case departs from that in one point: a child 0, a leaf used twice, a child 3, an axis past
    // 2, a count of 7 for two leaves, or a third leaf that no child names.
    const struct {
        const char* what;
        std::vector<ABTreeNode> nodes;
        size_t leaves;
    } cases[] = {
        {"a node below itself", {{2, 0, 1, 1, {0, 1}}}, 2},       {"one leaf twice", {{2, 0, 1, 1, {1, 1}}}, 2},
        {"a child that is not there", {{2, 0, 1, 1, {1, 3}}}, 2}, {"no such axis", {{2, 3, 1, 1, {1, 2}}}, 2},
        {"a wrong number of items", {{7, 0, 1, 1, {1, 2}}}, 2},   {"leaves that nobody has", {{2, 0, 1, 1, {1, 2}}}, 3},
    };
    // The sound form of the same tree has to pass, so that each refusal below is due to the one
    // value changed.
    EXPECT_NO_THROW(readBack(written({{}, {{2, 0, 1, 1, {1, 2}}}, std::vector<CABTree::Leaf>(2, {1, {}})})));
    for (const auto& [what, nodes, leaves] : cases) {
        const CABTree damaged = {{}, nodes, std::vector<CABTree::Leaf>(leaves, {1, {}})};
        EXPECT_THROW(readBack(written(damaged)), read_error) << what;
    }
}

TEST(GenABTree, FindsWhatIsNear) {
    std::mt19937 random(1);
    std::vector<CVector3> points;
    for (int i = 0; i < 2000; ++i) points.push_back({random() * 0x1p-32f, random() * 0x1p-32f, random() * 0x1p-32f});
    // The callback decides on each cut: it may reorder its part of the points, and returning
    // nothing makes that part a leaf. Halving 2000 points until fewer than 16 are left gives
    // leaves of 8 or 15.
    const CGenABTree tree =
        buildGenABTree(std::span(points), {},
                       [](std::span<CVector3> part, const CBounds3D&, unsigned depth) -> std::optional<ABTreeCut> {
                           if (part.size() < 16) return {};
                           const auto axis = static_cast<uint8_t>(depth % 3);
                           std::ranges::sort(part, {}, [axis](const CVector3& point) { return point[axis]; });
                           const size_t middle = part.size() / 2;
                           return ABTreeCut{axis, part[middle][axis], part[middle][axis], middle};
                       });

    size_t visited = 0;
    for (int i = 0; i < 100; ++i) {
        const CVector3 center = points[random() % points.size()];
        const float squaredRadius = 0.01f;
        const auto isNear = [&](const CVector3& point) { return dot(point - center, point - center) <= squaredRadius; };
        ptrdiff_t found = 0;
        // Returning false keeps the query going, and it then returns false itself. Leaves also
        // hold points outside the radius, so these are filtered before counting. The leaf ranges
        // index the points as the build has reordered them.
        EXPECT_FALSE(queryFlatTreeWithinRadius(tree, center, squaredRadius, [&](const ABTreeLeafRange& leaf) {
            found += std::ranges::count_if(std::span(points).subspan(leaf.first, leaf.count), isNear);
            ++visited;
            return false;
        }));
        EXPECT_EQ(found, std::ranges::count_if(points, isNear));

        // The first leaf is the one around the point.
        EXPECT_TRUE(queryFlatTreeWithinRadius(tree, center, squaredRadius, [&](const ABTreeLeafRange& leaf) {
            // Returning true ends the query after one leaf, so a wrong first leaf cannot be made
            // up for by a later one.
            const auto items = std::span(points).subspan(leaf.first, leaf.count);
            EXPECT_NE(std::ranges::find(items, center), items.end());
            return true;
        }));
    }
    // Only the first query of each round counts its leaves. On average it has to stay below a
    // quarter of them, or the tree would hardly beat a plain search.
    EXPECT_LT(visited, 100 * tree.leaves.size() / 4);
}

/*
 * Builds trees from closed meshes with buildBspVolume and checks that they tell inside from
 * outside, refuse bad input and survive writing and reading. Mesh holds the vertices and
 * outward-facing faces, and isInside walks the finished tree for a single point. The result is
 * compared with a formula for the shape or with another tree. Trees themselves are compared by the
 * bytes that written gives, which readBack turns into a tree again. Random points come from
 * generators with a fixed seed, so each run repeats the same checks.
 */
#include "geomath/bsptree.h"

#include "damage.h"
#include "foundation/errors.h"
#include "foundation/math.h"
#include "foundation/streams.h"

#include <gtest/gtest.h>

#include <numbers>
#include <numeric>

namespace {

struct Mesh {
    std::vector<CVector3> vertices;
    std::vector<std::vector<uint32_t>> faces;

    CBSPTree tree() const {
        // The spans only refer to the index lists in faces, which therefore have to stay in place
        // until the tree is built.
        const std::vector<std::span<const uint32_t>> spans(faces.begin(), faces.end());
        return buildBspVolume(vertices, spans).tree;
    }
};

// The vertex with bit 0 set has the larger x, bit 1 y, bit 2 z.
Mesh box(const CVector3& min, const CVector3& max) {
    // The faces come in the order -x, +x, -y, +y, -z, +z, and their corners run so that the
    // normals point outwards. For the first, the edges go along z and then y, and z cross y is -x.
    // Other tests replace single faces by these positions.
    Mesh mesh{{}, {{0, 4, 6, 2}, {1, 3, 7, 5}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 2, 3, 1}, {4, 5, 7, 6}}};
    for (int i = 0; i < 8; ++i) {
        mesh.vertices.push_back({i & 1 ? max.x : min.x, i & 2 ? max.y : min.y, i & 4 ? max.z : min.z});
    }
    return mesh;
}

// Two units long along x and y, one wide and high. The caps are cut in two.
const Mesh angle = {{{0, 0, 0},
                     {2, 0, 0},
                     {2, 1, 0},
                     {1, 1, 0},
                     {1, 2, 0},
                     {0, 2, 0},
                     {0, 1, 0},
                     {0, 0, 1},
                     {2, 0, 1},
                     {2, 1, 1},
                     {1, 1, 1},
                     {1, 2, 1},
                     {0, 2, 1},
                     {0, 1, 1}},
                    {{0, 1, 8, 7},
                     {1, 2, 9, 8},
                     {2, 3, 10, 9},
                     {3, 4, 11, 10},
                     {4, 5, 12, 11},
                     {5, 0, 7, 12},
                     {2, 1, 0, 6},
                     {4, 3, 6, 5},
                     {7, 8, 9, 13},
                     {13, 10, 11, 12}}};

constexpr float ringRadius = 10, tubeRadius = 4;
Mesh ring(uint32_t steps) {
    // The angle of step i out of steps, in radians. It serves both for the way around the ring and
    // for the way around the tube.
    const auto at = [steps](uint32_t i) { return 2 * std::numbers::pi_v<float> * static_cast<float>(i) / steps; };
    Mesh mesh;
    for (uint32_t i = 0; i < steps; ++i) {
        for (uint32_t j = 0; j < steps; ++j) {
            const float distance = ringRadius + tubeRadius * std::cos(at(j));
            mesh.vertices.push_back(
                {distance * std::cos(at(i)), distance * std::sin(at(i)), tubeRadius * std::sin(at(j))});
            // The remainder joins the last step to the first in both directions, so the surface is
            // closed.
            const uint32_t i2 = (i + 1) % steps, j2 = (j + 1) % steps;
            const uint32_t a = i * steps + j, b = i2 * steps + j, c = i2 * steps + j2, d = i * steps + j2;
            mesh.faces.push_back({a, b, c});
            mesh.faces.push_back({a, c, d});
        }
    }
    return mesh;
}

bool isInside(const CBSPTree& tree, const CVector3& point) {
    // The planes face out of the volume, so a point exactly on one is not in front of it.
    const auto inFront = [&](const CPlane3D& plane) { return dot(plane.normal, point) + plane.d > 0; };
    // An empty tree has no part 0. Without this check, the walk would end at a leaf that does not
    // exist.
    if (tree.nodes.empty() && tree.leaves.empty()) return false;
    const auto nodeCount = static_cast<int32_t>(tree.nodes.size());
    int32_t part = 0;
    // Parts are numbered with the nodes first and the leaves after them: with 2 nodes, part 3 is
    // leaf 1. If there are no nodes, part 0 is the first leaf and the loop does not run. The walk
    // ends only if no node is below itself.
    while (part != CBSPTree::outside && part < nodeCount) {
        part = inFront(tree.nodes[part].plane) ? tree.nodes[part].front : tree.nodes[part].back;
    }
    // Reaching a leaf is not enough, since its planes still bound the cell: the point must be in
    // front of none of them.
    return part != CBSPTree::outside && std::ranges::none_of(tree.leaves[part - nodeCount], inFront);
}

std::string written(const CBSPTree& tree) {
    CMemoryWriteStream stream;
    CChunkWriter writer(stream);
    writeBspTree(tree, writer);
    return stream.bytes;
}

CBSPTree readBack(const std::string& bytes) {
    CMemoryReadStream stream(bytes);
    CChunkReader reader(stream);
    return loadBspTree(reader);
}

}  // namespace

TEST(BspTree, TakesAConvexVolumeAsOneLeaf) {
    const CBSPTree cube = box({-1, -1, -1}, {1, 1, 1}).tree();
    EXPECT_TRUE(cube.nodes.empty());
    ASSERT_EQ(cube.leaves.size(), 1u);
    // A plane holds the points where normal * point + d is 0, so the side at x = 1 has d = -1, and
    // so does the side at x = -1 with its normal turned round. The order is that of the faces.
    const CBSPTree::Leaf planes = {{{-1, 0, 0}, -1}, {{1, 0, 0}, -1},  {{0, -1, 0}, -1},
                                   {{0, 1, 0}, -1},  {{0, 0, -1}, -1}, {{0, 0, 1}, -1}};
    EXPECT_EQ(cube.leaves[0], planes);

    // One face alone need not close anything: it bounds the half space where x is below 0.5.
    const CBSPTree face = Mesh{{{0.5f, 0, 0}, {0.5f, 1, 0}, {0.5f, 1, 1}}, {{0, 1, 2}}}.tree();
    EXPECT_TRUE(face.nodes.empty());
    EXPECT_EQ(face.leaves, (std::vector<CBSPTree::Leaf>{{{{1, 0, 0}, -0.5f}}}));

    const CBSPTree nothing = Mesh{}.tree();
    EXPECT_TRUE(nothing.nodes.empty() && nothing.leaves.empty());
}

TEST(BspTree, TellsInsideFromOutside) {
    const CBSPTree tree = angle.tree();
    // One cut parts the angle into two convex pieces, hence one node and two leaves.
    EXPECT_EQ(tree.nodes.size(), 1u);
    EXPECT_EQ(tree.leaves.size(), 2u);
    std::mt19937 random(1);
    const auto coordinate = [&random] { return static_cast<float>(random() % 3990) / 1000 - 0.995f; };
    for (int i = 0; i < 1000; ++i) {
        const auto [x, y, z] = CVector3(coordinate(), coordinate(), coordinate() / 2);
        // The last condition takes away the notch, where both x and y are above 1.
        const bool expected = x > 0 && y > 0 && x < 2 && y < 2 && z > 0 && z < 1 && (x < 1 || y < 1);
        EXPECT_EQ(isInside(tree, {x, y, z}), expected) << x << " " << y << " " << z;
    }
}

TEST(BspTree, TakesConcaveFaces) {
    Mesh whole = angle;
    // Keeps the six walls and drops the four pieces of the caps.
    whole.faces.resize(6);
    // The first three corners of a cap turn the other way round.
    whole.faces.insert(whole.faces.end(), {{4, 3, 2, 1, 0, 6, 5}, {9, 10, 11, 12, 13, 7, 8}});
    const CBSPTree tree = whole.tree(), expected = angle.tree();
    std::mt19937 random(1);
    const auto coordinate = [&random] { return static_cast<float>(random() % 5990) / 2000 - 0.4975f; };
    for (int i = 0; i < 1000; ++i) {
        const CVector3 point = {coordinate(), coordinate(), coordinate() / 2};
        EXPECT_EQ(isInside(tree, point), isInside(expected, point)) << point.x << " " << point.y << " " << point.z;
    }
}

// Its floor and its ceiling are faces that a slit leads into.
TEST(BspTree, HoldsAYardAroundATower) {
    Mesh yard;
    // Gives 0 to 3 for the outer square on the floor, 4 to 7 for the tower's there, and the same
    // plus 8 at the ceiling.
    for (const float height : {0.0f, 1.0f})
        for (const float edge : {2.0f, 1.0f})
            for (const auto& [x, y] : {std::pair(-edge, -edge), {edge, -edge}, {edge, edge}, {-edge, edge}})
                yard.vertices.push_back({x, y, height});
    for (uint32_t i = 0; i < 4; ++i) {
        const uint32_t next = (i + 1) % 4;
        yard.faces.push_back({i, next, next + 8, i + 8});
        // The tower's walls run the other way round than the outer ones, because out of the volume
        // here means into the tower.
        yard.faces.push_back({next + 4, i + 4, i + 12, next + 12});
    }
    // Goes around the outer square, along the slit from 8 to 12, around the tower in the opposite
    // direction, and back along the slit from 12 to 8.
    yard.faces.push_back({8, 9, 10, 11, 8, 12, 15, 14, 13, 12});
    yard.faces.push_back({4, 5, 6, 7, 4, 0, 3, 2, 1, 0});
    const CBSPTree tree = yard.tree();
    // Samples sit about 0.05 away from the walls at 1 and 2, so the rounding that adds up in the
    // loop cannot carry one across.
    for (float x = -2.45f; x < 2.5f; x += 0.1f)
        for (float y = -2.45f; y < 2.5f; y += 0.1f) {
            const float distance = std::max(std::abs(x), std::abs(y));
            EXPECT_EQ(isInside(tree, {x, y, 0.5f}), distance > 1 && distance < 2) << x << " " << y;
        }
}

// Its corners leave the planes of their faces when they are rounded.
TEST(BspTree, HoldsAHouseThatStandsAtAnyAngle) {
    constexpr float width = 3, depth = 4, eaves = 2.5f, ridge = 4;  // from the middle of its floor
    Mesh house = box({-width, 0, -depth}, {width, eaves, depth});
    house.vertices.insert(house.vertices.end(), {{0, ridge, -depth}, {0, ridge, depth}});
    // The ceiling of the box becomes the left slope of the roof, the two ends get the ridge as a
    // fifth corner, and the right slope is added.
    house.faces[3] = {2, 6, 9, 8};
    house.faces[4] = {0, 2, 8, 3, 1};
    house.faces[5] = {4, 5, 7, 9, 6};
    house.faces.push_back({3, 8, 9, 7});
    std::mt19937 random(1);
    const auto coordinate = [&random] { return static_cast<float>(random() % 10000) / 1000 - 5; };
    for (int degrees = 0; degrees < 360; degrees += 10) {
        const float radians = static_cast<float>(degrees) * std::numbers::pi_v<float> / 180;
        const CMatrix turn = {
            {{std::cos(radians), 0, std::sin(radians)}, {0, 1, 0}, {-std::sin(radians), 0, std::cos(radians)}, {}}};
        Mesh turned = house;
        for (CVector3& vertex : turned.vertices) vertex = transformPoint(vertex, turn);
        const CBSPTree tree = turned.tree();
        for (int i = 0; i < 200; ++i) {
            const CVector3 point = {coordinate(), coordinate(), coordinate()};
            // The roof falls evenly from the ridge to the eaves: 4 at x = 0, 3.25 at 1.5 and 2.5
            // at 3.
            const float x = std::abs(point.x), roof = ridge - (ridge - eaves) * x / width;
            // The least of the distances to the sides, with the roof measured straight down; it is
            // negative as soon as one side is passed. Points near 0 are skipped, since rounded
            // corners shift the sides a little.
            const float depthInside = std::min({width - x, point.y, roof - point.y, depth - std::abs(point.z)});
            if (std::abs(depthInside) < 0.02f) continue;
            // The expected answer comes from the house as it stood before the turn; only the point
            // given to the tree is turned.
            EXPECT_EQ(isInside(tree, transformPoint(point, turn)), depthInside > 0) << degrees;
        }
    }
}

TEST(BspTree, RefusesFacesThatCrossEachOtherAllOver) {
    Mesh thicket;
    std::mt19937 random(1);
    const auto coordinate = [&random] { return static_cast<float>(random() % 10000) / 100; };
    for (uint32_t i = 0; i < 800; ++i) {
        for (int corner = 0; corner < 3; ++corner)
            thicket.vertices.push_back({coordinate(), coordinate(), coordinate()});
        // No two triangles share a corner, and they are large compared with the space they fill,
        // so many cut through each other. The build has to give up with an exception.
        thicket.faces.push_back({3 * i, 3 * i + 1, 3 * i + 2});
    }
    EXPECT_THROW(thicket.tree(), std::runtime_error);
}

TEST(BspTree, RefusesToCutFacesWithoutAnEnd) {
    Mesh comb;
    // The upper edge jumps between 5 and 1 at each step, and the two last corners close the face
    // along y = 0. A single face with 20002 corners must be refused as well.
    for (uint32_t i = 0; i < 20000; ++i) comb.vertices.push_back({static_cast<float>(i), i % 2 ? 1.0f : 5.0f, 0});
    comb.vertices.insert(comb.vertices.end(), {{20000, 0, 0}, {0, 0, 0}});
    std::vector<uint32_t>& face = comb.faces.emplace_back(comb.vertices.size());
    std::iota(face.begin(), face.end(), 0);
    EXPECT_THROW(comb.tree(), std::runtime_error);
}

TEST(BspTree, HoldsACurvedVolume) {
    // Far from the origin the numbers no longer fit into a double.
    for (const CVector3& origin : {CVector3{0, 0, 0}, CVector3{3000, -7000, 100}}) {
        Mesh mesh = ring(24);
        for (CVector3& vertex : mesh.vertices) vertex += origin;
        const CBSPTree tree = mesh.tree();
        std::mt19937 random(1);
        const auto coordinate = [&random](float range) {
            // Brings the generator's 32 bits to 0 to 2, then to -1 to 1, then to the range wanted.
            return (static_cast<float>(random()) * 0x1p-31f - 1) * range;
        };
        for (int i = 0; i < 2000; ++i) {
            const CVector3 point = {coordinate(15), coordinate(15), coordinate(5)};
            // Distance from the circle in the middle of the tube. The origin is left out here and
            // added only for the tree, so the expected answer stays exact far away too.
            const float distance = std::hypot(std::hypot(point.x, point.y) - ringRadius, point.z);
            // With 24 steps, flat sides cut up to 14 * (1 - cos 7.5°) = 0.12 into the outermost
            // circle and 0.03 into the tube, less than the 0.2 that is skipped.
            if (std::abs(distance - tubeRadius) < 0.2f) continue;  // between the ring and its flat faces
            EXPECT_EQ(isInside(tree, origin + point), distance < tubeRadius);
        }
    }
}

TEST(BspTree, LeavesOutFacesWithoutArea) {
    Mesh mesh = box({0, 0, 0}, {1, 1, 1});
    const std::string expected = written(mesh.tree());
    // Vertex 8 lies on the edge from 0 to 1, so {0, 8, 1} has three corners but no area.
    mesh.vertices.push_back({0.5f, 0, 0});
    mesh.faces.insert(mesh.faces.end(), {{}, {3}, {1, 2}, {0, 8, 1}, {5, 5, 5, 5}});
    // The same side of the cube with a needless corner on one edge must give the same plane, and
    // so the same bytes.
    mesh.faces[4] = {0, 2, 3, 1, 8};
    EXPECT_EQ(written(mesh.tree()), expected);
    // The first three corners are on one line.
    mesh.faces[4] = {1, 8, 0, 2, 3};
    EXPECT_EQ(written(mesh.tree()), expected);
}

TEST(BspTree, NamesTheFaceThatIsWrong) {
    const float none = std::numeric_limits<float>::quiet_NaN();
    const struct {
        CVector3 vertex;
        uint32_t number;
        const char* message;
    } cases[] = {
        {{1.01f, 1, 1}, 7, "face #2 is not planar"},
        {{1, 1, none}, 7, "face #2 has an invalid vertex"},
        {{3e38f, 1, 1}, 7, "face #2 has an invalid vertex"},
        {{1, 1, 1}, 8, "face #2 has no such vertex"},
    };
    for (const auto& [vertex, number, message] : cases) {
        // Vertex 7 is replaced in every case. The first face to use it is faces[1], and messages
        // count from 1, hence #2. At 1.01 the vertex leaves the plane x = 1; 3e38 is finite, yet
        // refused as too large; index 8 is one past the last vertex.
        Mesh mesh = box({0, 0, 0}, {1, 1, 1});
        mesh.vertices[7] = vertex;
        mesh.faces[1] = {1, 3, number, 5};
        try {
            mesh.tree();
            ADD_FAILURE() << message;
        } catch (const std::runtime_error& error) {
            EXPECT_STREQ(error.what(), message);
        }
    }
}

TEST(BspTree, SurvivesItsFile) {
    EXPECT_EQ(written({}).size(), 16u);
    const CBSPTree tree = ring(4).tree();
    ASSERT_GT(tree.nodes.size(), 5u);
    const std::string bytes = written(tree);
    EXPECT_EQ(written(readBack(bytes)), bytes);

    int refused = 0;
    // A damaged copy must either be refused with read_error or give a tree that can be walked to
    // its end. Any other exception fails the test.
    forEachDamagedCopy(bytes, 5000, [&](const std::string& damaged) {
        try {
            const CBSPTree copy = readBack(damaged);
            for (const CVector3& point : {CVector3{10, 0, 0}, CVector3{0, 10, 1}}) isInside(copy, point);
        } catch (const read_error&) {
            ++refused;
        }
    });
    // Shows that the damage does reach the reader's checks.
    EXPECT_GT(refused, 1000);
}

TEST(BspTree, RefusesWhatIsNoTree) {
    // With two nodes and two leaves, the parts are nodes 0 and 1 and leaves 2 and 3. Each may be
    // the child of only one node, which also keeps a walk from going in circles.
    const CBSPTree::Node last = {{}, 3, CBSPTree::outside};
    const struct {
        const char* what;
        CBSPTree::Node first, second;
    } cases[] = {
        {"a node below itself", {{}, 0, 1}, last}, {"a node below one that is below it", {{}, 1, 2}, {{}, 0, 3}},
        {"one part twice", {{}, 1, 3}, last},      {"a child that is not there", {{}, 1, 4}, last},
        {"a negative child", {{}, 1, -2}, last},
    };
    // The sound tree from which the others differ: node 0 leads to node 1 and leaf 2, node 1 to
    // leaf 3 and outside.
    EXPECT_NO_THROW(readBack(written({{{{}, 1, 2}, last}, {{}, {}}})));
    for (const auto& [what, first, second] : cases) {
        EXPECT_THROW(readBack(written({{first, second}, {{}, {}}})), read_error) << what;
    }
}

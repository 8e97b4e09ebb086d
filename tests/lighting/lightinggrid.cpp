/*
 * Reads grids from the bytes of a GridFile and checks what they hold, which files are refused, and
 * what queries over boxes tell. Most tests take the valid file, change one thing and load it. The
 * grid begins at (10, 0, -4) and has 4 x 2 x 2 cells of 2 x 1 x 4, so it measures 8 x 2 x 8 around
 * (14, 1, 0); a box there with half sizes of 50 covers all of it. Queries add up volumes: a result
 * is a mean only after it is divided by the volume.
 */
#include "lighting/lightinggrid.h"

#include "damage.h"
#include "gridfile.h"

#include <gtest/gtest.h>

using namespace renderer;

namespace {

// The stream ends with this call, so the grid must have read all it needs by then.
CLightingGrid load(std::string_view bytes) {
    CMemoryReadStream stream(bytes);
    return CLightingGrid(stream);
}

// By a tree that is as flat as can be.
void joinLeaves(GridFile& file) {
    file.nodes.clear();
    // Node k gets the children 2k + 1 and 2k + 2. Four leaves need the nodes 0 to 2, and the
    // numbers 3 to 6 are then the leaves. All cuts are at the same place, which is enough where
    // only the walk matters.
    for (uint32_t i = 1; i < file.leaves.size(); ++i) file.nodes.push_back({2 * i - 1, 2 * i, 1, 0});
}

void expectColor(const ColorRGB& color, const ColorRGB& expected) {
    EXPECT_NEAR(color.r, expected.r, 1e-3f);
    EXPECT_NEAR(color.g, expected.g, 1e-3f);
    EXPECT_NEAR(color.b, expected.b, 1e-3f);
}

}  // namespace

TEST(LightingGrid, ReadsAndWritesItsFile) {
    const GridFile file;
    CLightingGrid grid = load(file.bytes());
    CMemoryWriteStream stream;
    grid.write(&stream);
    // The packed bytes are compared, so order, sizes and packing must all come out alike.
    EXPECT_EQ(stream.bytes, file.bytes());

    uint32_t x, y, z;
    grid.getCellCounts(&x, &y, &z);
    EXPECT_EQ((std::array{x, y, z}), file.cellCounts);
    EXPECT_EQ(grid.getLightCount(), 2u);
    EXPECT_EQ(grid.getLightListCount(), 3u);
    // Three leaves of 8 bytes, two nodes of 12, and the 16 bytes of the pool of lists.
    EXPECT_EQ(grid.getMemorySize(), 3 * 8 + 2 * 12 + 16u);
    ASSERT_EQ(grid.getGroupCount(), 1u);
    EXPECT_EQ(grid.getGroupId(0), 5u);
    EXPECT_EQ(grid.getGroupMemorySize(0), 12 + 2 * 4u);

    // It takes nothing, and says so only by its result, which write() has to turn into an error.
    struct FullStream final : IWOStream {
        void* query(uint32_t) override { return nullptr; }
        bool write(const void*, uint32_t) override { return false; }
    } full;
    EXPECT_THROW(grid.write(&full), write_error);
}

TEST(LightingGrid, RefusesWhatNoQueryCouldWalk) {
    // Each entry breaks one rule that a walk through the grid relies on. A node that leads back to
    // itself would never end; a child, list or light beyond its array would be read from foreign
    // memory. With two nodes and three leaves the last valid child is 4, and the pool's last list
    // begins at 14, as its count alone takes two bytes.
    const std::pair<const char*, void (*)(GridFile&)> faults[] = {
        {"no leaf", [](GridFile& f) { f.nodes.clear(), f.leaves.clear(); }},
        {"a node that is its own child", [](GridFile& f) { f.nodes[1].first = 1; }},
        {"a child that is not there", [](GridFile& f) { f.nodes[1].second = 5; }},
        {"a fourth axis", [](GridFile& f) { f.nodes[0].axis = 3; }},
        {"no cells", [](GridFile& f) { f.cellCounts[1] = 0; }},
        {"more cells than nodes can split", [](GridFile& f) { f.cellCounts[1] = 0x10000; }},
        {"more cells than can be counted",
         [](GridFile& f) {
             // Each count is allowed by itself; their product is 2^31.
             f.cellCounts = {0x8000, 0x8000, 2};
         }},
        {"flat cells", [](GridFile& f) { f.cellSize.z = 0; }},
        {"a list behind the pool", [](GridFile& f) { f.leaves[2].lightList = 15; }},
        {"a list that leaves the pool", [](GridFile& f) { f.lightLists[14] = 1; }},
        {"shares that leave the pool", [](GridFile& f) { f.lightLists.resize(13), f.leaves[2] = f.leaves[0]; }},
        {"a light that is not there", [](GridFile& f) { f.lightLists[10] = 2; }},
        {"lists that share their bytes",
         [](GridFile& f) {
             f.lights.assign(0x101, 0);
             f.lightLists.assign(0x10000, 1);  // each place begins a list of 257 times the last light
             f.leaves.clear();
             for (uint32_t i = 0; i < 10'000; ++i) f.leaves.push_back({i, 0});
             joinLeaves(f);
         }},
        {"a group that goes round", [](GridFile& f) { f.groupNodes[0].first = 0; }},
        {"a group without leaves", [](GridFile& f) { f.groupNodes.clear(), f.groupColors.clear(); }},
    };
    for (const auto& [name, spoil] : faults) {
        // Made anew for each fault, so that none of them hides behind the one before.
        GridFile file;
        spoil(file);
        EXPECT_THROW(load(file.bytes()), read_error) << name;
    }
}

// Bakes used to add them once more to the same grid when a host asked again.
TEST(LightingGrid, ReadsLightsThatWereAddedTwice) {
    GridFile file;
    // Four entries of three bytes: light 0 without shadow and light 1 in full shadow, each of them
    // twice.
    file.lightLists = {4, 0, 0, 0, 0, 1, 0, 255, 0, 0, 0, 1, 0, 255};
    // All leaves then use the list at offset 0.
    file.leaves.assign(3, {});
    LightingGridQuery result;
    queryLightingGridObb(load(file.bytes()), {{14, 1, 0}, {1, 0.5f, 1}}, result);
    EXPECT_EQ(result.lights[0].lit, result.lights[0].reached);
    EXPECT_EQ(result.lights[1].lit, 0);
}

TEST(LightingGrid, SurvivesDamagedFiles) {
    const std::string bytes = GridFile().bytes();
    // Refusing a copy is as good as reading it; what fails is a crash or a hang. The count makes
    // sure that some copies get as far as the query.
    int read = 0;
    forEachDamagedCopy(bytes, 3000, [&](const std::string& copy) {
        try {
            const CLightingGrid grid = load(copy);
            LightingGridQuery result;
            // The box covers the whole grid, so the query visits whatever the damage has left.
            queryLightingGridObb(grid, {{14, 1, 0}, {50, 50, 50}}, result);
            ++read;
        } catch (const std::exception&) {
        }
    });
    EXPECT_GT(read, 0) << "some damage is harmless";
}

TEST(LightingGrid, TellsTheLightAroundABox) {
    const CLightingGrid grid = load(GridFile().bytes());
    LightingGridQuery result;
    // From the middle of the first cells into those above it, in the lower half of z; 1 high.
    queryLightingGridObb(grid, {{12, 0.5f, -2}, {1, 0.5f, 2}}, result);
    EXPECT_FLOAT_EQ(result.volume, 8);
    // The cut lies at x = 12, so each leaf gets 1 * 1 * 4 = 4 of the box: 4 times red 1 and 4
    // times green 0.5.
    expectColor(result.color, {4, 2, 0});
    EXPECT_FLOAT_EQ(result.lights[0].reached, 4);
    EXPECT_FLOAT_EQ(result.lights[0].lit, 4);
    // The first leaf lies in its shadow. Of the second one the box touches two eighths, of which one is lit, at half
    // its strength.
    EXPECT_FLOAT_EQ(result.lights[1].reached, 8);
    // Of the 4 in the second leaf half is lit, and that at a share of 16 / 32, which leaves 4 / 2
    // / 2 = 1.
    EXPECT_FLOAT_EQ(result.lights[1].lit, 1);

    queryLightingGridObb(grid, {{100, 0, 0}, {1, 1, 1}}, result);
    EXPECT_EQ(result.volume, 0);
    EXPECT_EQ(result.lights[1].reached, 0) << "nothing is left of the query before";

    // The box of 2 x 1 x 2 is halved by the cut at y = 1, so each color of 2 counts with a volume
    // of 2.
    const LightingGridGroupQuery group = queryLightingGridGroupObb(grid, 0, {{14, 1, 0}, {1, 0.5f, 1}});
    EXPECT_FLOAT_EQ(group.volume, 4);
    expectColor(group.color, {4, 4, 0});
}

// As a level has them with as many lamps as a bake takes. Reading the list for each leaf would take seconds.
TEST(LightingGrid, LetsManyLeavesShareManyLights) {
    constexpr uint32_t lightCount = 0xFFFF;
    GridFile file;
    file.lights.resize(lightCount);
    // The count of the one list, 65535, as two bytes. Entries follow for all lights, of which
    // those with odd numbers are in full shadow.
    file.lightLists = {0xFF, 0xFF};
    for (uint32_t i = 0; i < lightCount; ++i)
        file.lightLists.insert(file.lightLists.end(), {uint8_t(i), uint8_t(i >> 8), uint8_t(i % 2 ? 255 : 0)});
    file.leaves.assign(20'000, {});
    joinLeaves(file);
    const CLightingGrid grid = load(file.bytes());
    LightingGridQuery result;
    queryLightingGridObb(grid, {{14, 1, 0}, {50, 50, 50}}, result);
    // All 16 cells of 8 units, once each: however many leaves share the list, a light must not
    // count more than the volume. The last light has the even number 65534.
    EXPECT_FLOAT_EQ(result.lights[lightCount - 1].lit, 16 * 8);
    EXPECT_FLOAT_EQ(result.lights[lightCount - 2].reached, 16 * 8);
    EXPECT_EQ(result.lights[lightCount - 2].lit, 0);
}

TEST(LightingGrid, IsTheSumOfItsCells) {
    const CLightingGrid grid = load(GridFile().bytes());
    ColorRGB sum;
    uint32_t cells = 0;
    grid.forEachLeaf({{0, 0, 0}, {3, 1, 1}}, [&](uint32_t leaf, const CellRange& range) {
        uint32_t count = 1;
        // Both ends of a range belong to it, so from 0 to 3 are four cells.
        for (uint32_t axis = 0; axis < 3; ++axis) count *= range.last[axis] - range.first[axis] + 1;
        const ColorRGB color = rgbeToColor(std::bit_cast<RgbePixel>(grid.leaf(leaf).color));
        // A cell has a volume of 2 * 1 * 4 = 8, by which queries weigh its color.
        for (uint32_t i = 0; i < count; ++i) sum = {sum.r + color.r * 8, sum.g + color.g * 8, sum.b + color.b * 8};
        cells += count;
    });
    EXPECT_EQ(cells, 16u);

    // A box that is turned touches all leaves too, and counts with the box around it.
    LightingGridQuery result;
    const float s = std::sqrt(0.5f);
    queryLightingGridObb(grid, {{14, 1, 0}, {9, 9, 9}, {{s, 0, s}, {0, 1, 0}, {-s, 0, s}}}, result);
    EXPECT_FLOAT_EQ(result.volume, 16 * 8);
    expectColor(result.color, sum);
}

/*
 * Builds grids from hand-made cells and checks them by queries whose results can be worked out on
 * paper. Cells are filled with x running fastest and refer to a list of lights by the address of
 * its key in `lightLists`, so equal lists are one pointer. One test looks at how like cells are
 * joined into few leaves, the other at whether a grid copes with a different list in each cell.
 */
#include "foundation/packedvalues.h"
#include "foundation/streams.h"
#include "lighting/lightinggrid.h"
#include "lighting/lightinggridbuilddata.h"

#include <gtest/gtest.h>

#include <bit>

using namespace renderer;

TEST(LightingGridBuild, JoinsCellsThatAreAlike) {
    const auto pack = [](const ColorRGB& color) { return std::bit_cast<uint32_t>(colorToRgbe(color)); };
    CLightingGridBuildData data;
    data.cellSize = {1, 1, 1};
    data.cellCounts = {8, 2, 2};
    data.lights = {1};
    // Light 1 with no eighth in shadow and a share of 16 out of 32, so it arrives at half its
    // strength.
    const auto* const lit = &data.lightLists.emplace(CLightingGridBuildData::LightList{{1, 0, 16}}, 16).first->first;
    for (uint32_t i = 0; i < 32; ++i) {
        const bool left = i % 8 < 4;
        // Only the green part and the list differ between the halves, so a single cut at x = 4 is
        // enough: one node with two leaves.
        data.cells.push_back({left ? nullptr : lit, pack({0.5f, 0, 0}), pack({0, left ? 0.25f : 0.5f, 0})});
        data.layers[3].push_back(pack({i % 8 == 7 ? 1.0f : 0.0f, 0, 0}));
    }
    const uint32_t identifiers[] = {10, 20};
    CLightingGrid grid(data, identifiers);
    EXPECT_EQ(grid.getNodeCount(), 1u);
    EXPECT_EQ(grid.getGroupId(0), 3u);
    EXPECT_EQ(grid.groups()[0].nodes.size(), 9u) << "single cells at the bright end";

    // As the file is read, everything in it is checked.
    CMemoryWriteStream stream;
    grid.write(&stream);
    CMemoryReadStream stored(stream.bytes);
    const CLightingGrid again(stored);
    LightingGridQuery query;
    // The box spans x from 2 to 6 and the whole of y and z, 4 * 2 * 2 = 16. Half of it is on the
    // lit side, which makes 8 reached and 4 lit, and the mean green is (0.25 + 0.5) / 2.
    queryLightingGridObb(again, {{4, 1, 1}, {2, 1, 1}}, query);
    EXPECT_FLOAT_EQ(query.volume, 16);
    EXPECT_NEAR(query.color.r / query.volume, 0.5f, 0.01f);
    EXPECT_NEAR(query.color.g / query.volume, 0.375f, 0.01f);
    EXPECT_FLOAT_EQ(query.lights[1].reached, 8);
    EXPECT_FLOAT_EQ(query.lights[1].lit, 4);
    EXPECT_NEAR(queryLightingGridGroupObb(again, 0, {{7.5f, 1, 1}, {0.5f, 1, 1}}).color.r, 4, 0.05f);
}

// Each cell has lights of its own, as where many lamps shine through leaves.
TEST(LightingGridBuild, KeepsTensOfThousandsOfLightLists) {
    constexpr uint32_t edge = 32;
    CLightingGridBuildData data;
    data.cellSize = {1, 1, 1};
    data.cellCounts = {edge, edge, edge};
    data.lights = {0, 1, 2};
    for (uint32_t i = 0; i < edge * edge * edge; ++i) {
        // The three entries take the 15 bits of i apart: five for the share, eight for the mask,
        // two for the last mask. So no two of the 32768 lists are equal.
        const auto mask = static_cast<uint8_t>(i >> 5), share = static_cast<uint8_t>(1 + i % 32);
        const CLightingGridBuildData::LightList lights = {{0, 0, 32}, {1, mask, share}, {2, uint8_t(i >> 13), 32}};
        data.cells.push_back({&data.lightLists.emplace(lights, 1).first->first});
    }
    const uint32_t identifiers[] = {10, 20, 30};
    const CLightingGrid grid(data, identifiers);
    for (uint32_t i = 0; i < edge * edge * edge; i += 1001) {
        const CVector3 corner = {float(i % edge), float(i / edge % edge), float(i / edge / edge)};
        LightingGridQuery found;
        queryLightingGridObb(grid, {corner + CVector3{0.5f, 0.5f, 0.5f}, {0.5f, 0.5f, 0.5f}}, found);
        // Each set bit of the mask takes away an eighth. For i = 1001 the mask is 31 and the share
        // 10, so 3 / 8 * 10 / 32 = 0.117 of the cell is lit.
        const float reached = 8 - static_cast<float>(std::popcount(i >> 5 & 255));
        EXPECT_NEAR(found.lights[1].lit, reached / 8 * static_cast<float>(1 + i % 32) / 32, 1e-4f) << i;
    }
}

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
    const auto* const dark = &data.lightLists.emplace(CLightingGridBuildData::LightList(), 16).first->first;
    const auto* const lit = &data.lightLists.emplace(CLightingGridBuildData::LightList{{1, 0, 16}}, 16).first->first;
    for (uint32_t i = 0; i < 32; ++i) {
        const bool left = i % 8 < 4;
        data.cells.push_back({left ? dark : lit, pack({0.5f, 0, 0}), pack({0, left ? 0.25f : 0.5f, 0})});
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
    queryLightingGridObb(again, {{4, 1, 1}, {2, 1, 1}}, query);
    EXPECT_FLOAT_EQ(query.volume, 16);
    EXPECT_NEAR(query.color.r / query.volume, 0.5f, 0.01f);
    EXPECT_NEAR(query.color.g / query.volume, 0.375f, 0.01f);
    EXPECT_FLOAT_EQ(query.lights[1].reached, 8);
    EXPECT_FLOAT_EQ(query.lights[1].lit, 4);
    EXPECT_NEAR(queryLightingGridGroupObb(again, 0, {{7.5f, 1, 1}, {0.5f, 1, 1}}).color.r, 4, 0.05f);
}

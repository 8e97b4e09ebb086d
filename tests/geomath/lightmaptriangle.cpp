#include "geomath/lightmaptriangle.h"

#include <gtest/gtest.h>

#include <limits>

namespace {

// Red tells the column, green the row.
ColorGrid ramp(uint32_t width, uint32_t height) {
    ColorGrid grid = {width, height, {}};
    for (uint32_t i = 0; i < width * height; ++i) {
        grid.texels.push_back({static_cast<float>(i % width), static_cast<float>(i / width), 0});
    }
    return grid;
}

struct Target {
    ColorGrid grid = {4, 4, std::vector<ColorRGB>(16, {9, 9, 9})};
    std::vector<uint8_t> covered = std::vector<uint8_t>(16);

    void draw(const std::array<CVector2, 3>& corners, const ColorGrid& source, const std::array<CVector2, 3>& from) {
        rasterizeTriangleLightmapSet(grid, covered, corners, source, from);
    }
};

}  // namespace

TEST(LightmapTriangle, SamplesBetweenTexels) {
    const ColorGrid source = ramp(4, 3);
    // The whole triangle shows one position of the source.
    const struct {
        CVector2 position;
        ColorRGB expected;
    } cases[] = {
        {{2.75f, 1.5f}, {2.75f, 1.5f, 0}},
        {{3.5f, 1}, {3, 1, 0}},         // beyond the last column
        {{-0.25f, 0}, {-0.25f, 0, 0}},  // goes on before the first
        {{1, 1e9f}, {1, 2, 0}},
    };
    for (const auto& [position, expected] : cases) {
        Target target;
        target.draw({{{0, 0}, {2, 0}, {0, 2}}}, source, {position, position, position});
        EXPECT_EQ(target.grid.texels[1], expected) << position.x;
    }
}

TEST(LightmapTriangle, FollowsItsCornersAndLeavesWhatIsCovered) {
    Target target;
    target.covered[5] = 1;
    // Reaches over all borders of the target; one texel of it is half a texel of the source.
    target.draw({{{-4, -4}, {12, -4}, {-4, 12}}}, ramp(8, 8), {{{0, 0}, {8, 0}, {0, 8}}});
    for (uint32_t i = 0; i < 16; ++i) {
        const ColorRGB drawn = {2 + static_cast<float>(i % 4) / 2, 2 + static_cast<float>(i / 4) / 2, 0};
        EXPECT_EQ(target.grid.texels[i], i == 5 ? ColorRGB(9, 9, 9) : drawn) << i;
        EXPECT_EQ(target.covered[i], 1);
    }
    target.draw({{{0, 0}, {4, 0}, {0, 4}}}, ramp(8, 8), {{{0, 0}, {0, 0}, {0, 0}}});
    EXPECT_EQ(target.grid.texels[0], ColorRGB(2, 2, 0)) << "the first to come stays";
}

TEST(LightmapTriangle, LeavesOutWhatOnlySnappingGaveAnArea) {
    Target target;
    target.draw({{{0, 0}, {1, 0.03125f}, {2, 0.0625f}}}, ramp(4, 4), {{{0, 0}, {1, 1}, {3, 3}}});
    for (const ColorRGB& texel : target.grid.texels) EXPECT_EQ(texel, ColorRGB(9, 9, 9));
}

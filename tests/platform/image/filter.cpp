/*
 * Checks scaling, mip chains and the making of normals from heights. Scaling is tried on single
 * rows of floats, where each expected number can be worked out by hand. Mip chains are judged by
 * their last texel, which has to be the mean of the picture, and normals by the light they would
 * catch.
 */
#include "image/filter.h"

#include "image/convert.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

using namespace image;

namespace {

// A row of heights as floats, which no rounding disturbs.
Image line(const std::vector<float>& values) {
    const Image image(*findPixelFormat(D3DFMT_R32F), static_cast<uint32_t>(values.size()), 1);
    std::copy(values.begin(), values.end(), reinterpret_cast<float*>(image.bytes.get()));
    return image;
}

std::vector<float> scaledLine(const std::vector<float>& values, uint32_t width, Filter filter,
                              Edges edges = Edges::wrap) {
    const Image result = line(std::vector<float>(width));
    // The target starts as zeros, so texels that a filter leaves alone show up as 0. Filter::none
    // relies on this when three values go into five.
    resample(line(values).texels(0, 0), result.texels(0, 0), filter, edges);
    const float* first = reinterpret_cast<const float*>(result.bytes.get());
    return {first, first + width};
}

}  // namespace

TEST(Filter, ScalesAsItsNameSays) {
    // For the box, five texels into two gives each result a span of 2.5: (1 + 1 + 5 / 2) / 2.5 =
    // 1.8. For the triangle, eight into four weighs the texels around a result with 1/8, 3/8, 3/8
    // and 1/8, so a lone 8 gives 1 and 3.
    struct Case {
        std::vector<float> source;
        Filter filter;
        Edges edges;
        std::vector<float> result;
    };
    // Edges matter when {0, 8} grows to four: the first result lies a quarter texel before the
    // centre of the first value. Wrapping mixes in a quarter of the 8 and gives 2, mirroring finds
    // the 0 again.
    const Edges wrap = Edges::wrap;
    const Case cases[] = {
        {{1, 3, 5, 9}, Filter::box, wrap, {2, 7}},
        {{1, 1, 5, 1, 1}, Filter::box, wrap, {1.8f, 1.8f}},  // the middle one belongs to both
        {{1, 2, 3, 4}, Filter::point, wrap, {2, 4}},
        {{1, 2, 3}, Filter::none, wrap, {1, 2, 3, 0, 0}},
        {{1, 2, 3}, Filter::none, wrap, {1, 2}},
        {{0, 8}, Filter::linear, wrap, {2, 2, 6, 6}},
        {{0, 8}, Filter::linear, Edges::mirror, {0, 2, 6, 8}},
        {{0, 0, 8, 0, 0, 0, 0, 0}, Filter::triangle, wrap, {1, 3, 0, 0}},
        {{8, 0, 0, 0}, Filter::triangle, Edges::mirror, {4, 0}},
    };
    for (const Case& c : cases) {
        const std::vector<float> result =
            scaledLine(c.source, static_cast<uint32_t>(c.result.size()), c.filter, c.edges);
        for (size_t i = 0; i < result.size(); ++i) {
            EXPECT_NEAR(result[i], c.result[i], 1e-5) << "case " << &c - cases << " texel " << i;
        }
    }
}

TEST(Filter, FillsMipChainsOfAnyFormatAndSize) {
    for (const D3DFORMAT format : {D3DFMT_A8R8G8B8, D3DFMT_DXT1}) {
        // The levels measure 20 x 6, 10 x 3, 5 x 1, 2 x 1 and 1 x 1, so odd sizes and partly used
        // blocks occur on the way.
        const Image image(*findPixelFormat(format), 20, 6, fullLevelCount(20, 6));
        const Image half(*findPixelFormat(D3DFMT_L8), 20, 6);  // left half white
        for (uint32_t i = 0; i < half.size(); ++i) half.bytes[i] = i % 20 < 10 ? 255 : 0;
        convert(half.texels(0, 0), image.texels(0, 0));
        std::vector<Texels> levels;
        for (uint32_t level = 0; level < image.levels; ++level) levels.push_back(image.texels(0, level));
        fillLevels(levels, Filter::box);
        const Image last(*findPixelFormat(D3DFMT_L8), 1, 1);
        convert(levels.back(), last.texels(0, 0));
        EXPECT_EQ(image.levels, 5u);
        // Half white and half black is 127.5 on average; the tolerance leaves room for rounding at
        // each level and for packing.
        EXPECT_NEAR(last.bytes[0], 128, 4);
    }
}

// A round bump, lit from the upper left by a lamp that stands in the tangent frame which belongs to the normals: the
// side that faces the lamp is the bright one.
TEST(Filter, NormalsLightBumpsFromTheRightSide) {
    const uint32_t size = 64;
    const Image heights(*findPixelFormat(D3DFMT_L8), size, size);
    for (uint32_t y = 0; y < size; ++y) {
        for (uint32_t x = 0; x < size; ++x) {
            const double distance = std::hypot(x - 31.5, y - 31.5) / 24;
            heights.bytes[y * size + x] =
                static_cast<uint8_t>(distance < 1 ? 255 * std::sqrt(1 - distance * distance) : 0);
        }
    }
    const Image normals(*findPixelFormat(D3DFMT_X8R8G8B8), size, size);
    computeNormals(heights.texels(0, 0), normals.texels(0, 0), 20);

    const auto brightness = [&](int x, int y) {
        const uint8_t* texel = normals.bytes.get() + (y * size + x) * 4;
        // The bytes are blue, green and red, so u is the third. Dividing by 127.5 maps 0 to 255
        // onto -1 to 1.
        const float u = texel[2] / 127.5f - 1, v = texel[1] / 127.5f - 1, up = texel[0] / 127.5f - 1;
        return -0.5f * u - 0.5f * v + 0.7f * up;  // u to the right, v down
    };
    EXPECT_NEAR(brightness(0, 0), 0.7f, 0.01f);  // level ground
    // Both points lie 13.5 texels from the centre at 31.5 in each direction, on opposite slopes,
    // so a flipped sign of u or v would show.
    EXPECT_GT(brightness(18, 18), 0.9f);
    EXPECT_LT(brightness(45, 45), 0.2f);
}

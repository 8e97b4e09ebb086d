/*
 * Checks how baked light becomes lightmap texels and pages. The first tests hand made-up texels
 * and colours straight to the conversions and compare the values, packed numbers and shader code.
 * The page tests wrap small pictures as signals, draw them at given page coordinates and look at
 * single texels of the resulting levels.
 */
#include "lighting/lightmaptype.h"

#include "bakedsurface.h"
#include "foundation/math.h"
#include "lighting/facelighting.h"
#include "norvane/lighting.h"

#include <gtest/gtest.h>

using namespace renderer;

namespace {

using enum LightmapType::Kind;
constexpr uint32_t reverse = LightmapType::reverseSide;

// Each basis colour is a pure one and the reverse side has other numbers than the front, so a
// result shows which side and basis vector it came from.
TexelLighting sampleTexel() {
    TexelLighting texel;
    texel.basisColors = {{{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}}, {{{2, 0, 0}, {0, 2, 0}, {0, 0, 2}}}}};
    texel.basis = {{{0, 0, 1}, {0.6f, 0, 0.8f}, {0, 1, 0}}};
    texel.allColor = {{{3, 4, 5}, {6, 7, 8}}};
    texel.direction = {{{0, 0.6f, 0.8f}, {0, 0, 0}}};
    return texel;
}

// The signal points at the picture's own floats, so the picture must hold a texel and outlive the
// drawing.
FaceSignal signalOf(const ColorGrid& picture, const std::array<CVector2, 3>& corners) {
    return {picture.width, picture.height, &picture.texels[0].r, {corners[0], corners[1], corners[2]}};
}

const ColorRGB& at(const ColorGrid& grid, uint32_t x, uint32_t y) {
    return grid.texels[y * grid.width + x];
}

}  // namespace

// The back sizes are the front ones five bits higher: 4 << 5 is 128, 7 << 5 is 224.
TEST(LightmapType, TellsWhatABakeComputesAndHowAVertexIsRead) {
    const struct {
        LightmapType type;
        uint32_t front, back;
        const char* code;
    } cases[] = {
        {{normalColor}, 4, 128, "pv = sampleLightmapPV(inp.L1_0);\n"},
        {{allColor}, 8, 256, "pv = sampleLightmapPV(inp.L1_0);\n"},
        {{direction}, 16, 512, "pv = bx2(half3(inp.L1_0.rgb));\n"},
        {{tangentColor, 3}, 7, 224, "pv = sampleLightmapBiasedPV(inp.L1_0);\n"},
        {{binormalColor, 3}, 7, 224, "pv = sampleLightmapBiasedPV(inp.L1_0);\n"},
        {{tangentDirection, 3}, 16, 512, "pv = bx2(half3(inp.L1_0.rgb));\n"},
    };
    for (const auto& [type, front, back, code] : cases) {
        EXPECT_EQ(type.getTexelSize(), front) << type.type;
        EXPECT_EQ((LightmapType{type.type, type.flags | reverse}.getTexelSize()), back) << type.type;
        EXPECT_EQ(emitLightmapSampleCode(type, "pv", "inp.L1_0"), code);
    }
}

// With flag 2 the tangent's weights for red, green and blue are the z parts of the basis vectors:
// 1, 0.8 and 0, doubled by the colours of the reverse side. The binormal's are the negated x
// parts, hence -0.6. The direction (0, 0.6, 0.8) has 0.8 along the tangent, 0 along the binormal
// and 0.6 along the normal.
TEST(LightmapType, TakesItsValueFromATexel) {
    const struct {
        LightmapType type;
        CVector4 value;
    } cases[] = {
        {{normalColor}, {0, 0, 1, 1}},
        {{normalColor, reverse}, {0, 0, 2, 1}},
        {{allColor}, {3, 4, 5, 1}},
        {{allColor, reverse}, {6, 7, 8, 1}},
        {{direction}, {0.8f, 0.6f, 0, 1}},     // in the object's space
        {{direction, reverse}, {0, 0, 0, 0}},  // no light comes from anywhere
        {{tangentColor, 2}, {1, 0.8f, 0, 1}},
        {{tangentColor, 2 | reverse}, {2, 1.6f, 0, 1}},
        {{binormalColor, 2}, {0, -0.6f, 0, 1}},
        {{tangentDirection, 2}, {0.8f, 0, 0.6f, 1}},
    };
    const BakedSurface surface;
    for (const auto& [type, expected] : cases) {
        const CVector4 value = rasterizeLightmapTexels(sampleTexel(), type, surface, surface.placement());
        const CVector4 difference = value - expected;
        EXPECT_LT(dot(difference, difference), 1e-10f) << type.type << ", " << type.flags;
    }
}

TEST(LightmapType, EncodesColorsForShaders) {
    EXPECT_EQ(convertLightmapTexel({1, 1, 1}, {normalColor}), 0xFF808080);
    // Signed colours span -2 to 2: 1 lies at three quarters of 255, which is 0xBF, and -3 is
    // clamped to 0.
    EXPECT_EQ(convertLightmapTexel({1, 1, -3}, {tangentColor}), 0xFFBFBF00);
    EXPECT_EQ(convertLightmapTexel({0, 0, 1}, {direction}), 0xFF8080FF);

    // The top byte is an exponent of 1.0273, the smallest whose power reaches the largest
    // component. For 2 it is 26, as the power is about 2.014: 2 / 2.014 * 255 gives 253. Light up
    // to 1 needs exponent 0. The scale ends near 961, so 5000 is cut off.
    const struct {
        ColorRGB color;
        bool biased;
        uint32_t packed;
    } cases[] = {
        {{2, 1, 0.5f}, false, 26u << 24 | 253 << 16 | 127 << 8 | 63},
        {{0.5f, 0.25f, 0.1f}, false, 128 << 16 | 64 << 8 | 26},
        {{0, 0, 0}, false, 0},
        {{0, 0, 0}, true, 0x808080},
        {{-1, 0, 1}, true, 0x0080FF},
        {{-1, 5000, 0}, false, 0xFF00FF00},
    };
    for (const auto& [color, biased, packed] : cases) {
        EXPECT_EQ(packSharedExponentColor(color, biased), packed) << color.r << ", " << biased;
    }
    // As shaders decode it.
    for (float light = 0.01f; light < 900; light *= 1.37f) {
        const uint32_t packed = packSharedExponentColor({light, 0, 0}, false);
        const double decoded = (packed >> 16 & 0xFF) / 255.0 * std::pow(1.0273, packed >> 24);
        // Rounding to a byte errs by up to 1/510 of the scale. The scale does not fall below 1, so
        // dim light gets a fixed tolerance.
        EXPECT_NEAR(decoded, light, std::max(light, 1.0f) / 500);
    }
}

TEST(LightmapPage, ShowsTheLightOfAFaceAndFillsTheGapsAroundIt) {
    CFaceLighting face({{{0, 0}, {4, 0}, {0, 4}}}, 1);
    for (uint32_t row = 0; row < face.height(); ++row) {
        for (uint32_t column = 0; column + row < 5; ++column) {  // what lies in the triangle
            // The basis colours stay zero, which is why normalColor yields an empty picture below.
            face.getTexel(row, column).allColor[0] = {0.5f, 1, 2};
            face.coverage()[row * face.width() + column] = 1;
        }
    }
    const BakedSurface surface;
    EXPECT_TRUE(convertTexels({normalColor}, face, surface, 0).texels.empty()) << "nothing arrives along the normal";
    const ColorGrid picture = convertTexels({allColor}, face, surface, 0);
    ASSERT_EQ(picture.texels.size(), 25u);
    EXPECT_EQ(at(picture, 3, 3), ColorRGB(0.5f, 1, 2)) << "two texels beside the triangle";

    // Coordinates come in threes, in the order of the faces. The first face has no picture and no
    // area, and must not disturb the second.
    const FaceSignal faces[] = {{5, 5, nullptr, {}}, signalOf(picture, face.corners())};
    const CVector2 coords[] = {{0, 0}, {0, 0}, {0, 0}, {8, 8}, {16, 8}, {8, 16}};
    const LightmapLevels levels = rasterizeLightmapPage({allColor}, 32, 32, faces, coords, 2);
    for (uint32_t level = 0; level < levels.size(); ++level) {
        EXPECT_EQ(levels[level].width, 32u >> level);
        // The shift follows one spot through the levels: texel 9, then 4, then 2, which stands for
        // texels 8 to 11.
        const ColorRGB light = at(levels[level], 9 >> level, 9 >> level);
        EXPECT_NEAR(light.r, 0.5f, 1e-5f) << level;
        EXPECT_NEAR(light.b, 2, 1e-5f) << "no darkness from beside the chart, level " << level;
    }
    // The chart starts at x = 8: two texels to its left are filled, five to its left are not.
    EXPECT_NEAR(at(levels[0], 6, 8).g, 1, 1e-5f);
    EXPECT_EQ(at(levels[0], 3, 8), ColorRGB());
}

TEST(LightmapPage, ShowsFacesThatPassBetweenItsTexels) {
    const ColorGrid white = {1, 1, {{1, 1, 1}}};
    const FaceSignal faces[] = {signalOf(white, {})};
    // No whole column lies between 8.3 and 8.7, yet columns 8 and 9 on both sides must be lit.
    const CVector2 coords[] = {{8.3f, 4}, {8.7f, 4}, {8.5f, 28}};
    const LightmapLevels levels = rasterizeLightmapPage({allColor}, 32, 32, faces, coords, 1);
    for (uint32_t y = 4; y <= 28; ++y)
        for (const uint32_t x : {8, 9}) EXPECT_NEAR(at(levels[0], x, y).g, 1, 1e-5f) << x << ", " << y;
}

// They have room where charts are those of a prefab.
TEST(LightmapPage, DrawsDarkFacesInsteadOfFillingThem) {
    const ColorGrid white = {1, 1, {{1, 1, 1}}};
    // The empty second face covers the other half of the square. (13, 13) lies just beyond the
    // shared diagonal x + y = 24, where light would be filled in if the dark face were not drawn.
    const FaceSignal faces[] = {signalOf(white, {}), {}};
    const CVector2 coords[] = {{8, 8}, {16, 8}, {8, 16}, {16, 16}, {8, 16}, {16, 8}};
    const LightmapLevels levels = rasterizeLightmapPage({allColor}, 32, 32, faces, coords, 2);
    EXPECT_EQ(at(levels[0], 9, 9), ColorRGB(1, 1, 1));
    EXPECT_LT(at(levels[0], 13, 13).g, 0.5f);
    EXPECT_EQ(at(levels[0], 15, 15), ColorRGB());
}

TEST(LightmapPage, KeepsDirectionsAtTheirLength) {
    const ColorGrid left = {1, 1, {{-0.5f, 0, 0}}}, up = {1, 1, {{0, 2, 0}}}, none = {1, 1, {{0, 0, 0}}};
    const FaceSignal faces[] = {signalOf(left, {}), signalOf(up, {}), signalOf(none, {})};
    // Two that meet in a column, and one without light further on.
    const CVector2 coords[] = {{0, 0}, {2, 0}, {0, 60}, {3, 0}, {5, 0}, {3, 60}, {16, 0}, {18, 0}, {16, 60}};
    const LightmapLevels levels = rasterizeLightmapPage({LightmapType::direction}, 32, 32, faces, coords, 1);
    const auto expect = [&](uint32_t level, uint32_t x, const ColorRGB& color) {
        const ColorRGB difference = at(levels[level], x, 0) - color;
        EXPECT_LT(std::abs(difference.r) + std::abs(difference.g) + std::abs(difference.b), 1e-5f)
            << level << ", " << x;
    };
    constexpr ColorRGB grey = {0.5f, 0.5f, 0.5f};
    // Directions are brought to length 1 and stored as v / 2 + 0.5, so (-0.5, 0, 0) gets red 0.
    // Zero gives grey, as do texels without a face.
    expect(0, 0, {0, 0.5f, 0.5f});
    expect(0, 3, {0.5f, 1, 0.5f});
    expect(0, 16, grey);
    expect(0, 10, grey);
    // The average of a block points between the two, at full length.
    const ColorRGB mixed = at(levels[2], 0, 0) * 2 - ColorRGB{1, 1, 1};
    // An even mean of two perpendicular unit vectors is about 0.71 long, so the average has to be
    // lengthened again.
    EXPECT_NEAR(mixed.r * mixed.r + mixed.g * mixed.g + mixed.b * mixed.b, 1, 1e-5f);
    EXPECT_LT(mixed.r, -0.1f);
    EXPECT_GT(mixed.g, 0.1f);
}

/*
 * Holds packed directions, half floats and colours with a shared exponent to exact values, and
 * allows for lost precision where a value is packed and unpacked again.
 */
#include "foundation/packedvalues.h"

#include <gtest/gtest.h>

TEST(PackedValues, Directions) {
    const struct {
        CVector3 direction;
        uint16_t packed;
    } cases[] = {
        {{0, 0, 1}, 0x7f00}, {{0, 0, -1}, 0x7fff}, {{1, 0, 0}, 0x7f7f}, {{0, 1, 0}, 0xbf7f}, {{0, -1, 0}, 0x3f7f},
    };
    // The low byte runs from 0 at +z to 0xff at -z. The high byte is 0x7f at +x and changes by
    // 0x40 per quarter turn.
    for (const auto& [direction, packed] : cases) {
        EXPECT_EQ(packDirectionAngles(direction), packed);
        EXPECT_GT(dot(unpackDirectionAngles(packed), direction), 0.999f) << packed;
    }
}

TEST(PackedValues, HalfFloats) {
    EXPECT_EQ(decodeHalfFloat(0x3c00), 1);
    EXPECT_EQ(decodeHalfFloat(0xc500), -5);
    EXPECT_EQ(decodeHalfFloat(0x0000), 0);
    EXPECT_EQ(decodeHalfFloat(0x0400), 0x1p-14f);
}

TEST(PackedValues, ColoursWithSharedExponent) {
    const RgbePixel orange{128, 64, 0, 129};
    EXPECT_EQ(rgbeToColor(orange), (ColorRGB{1, 0.5f, 0}));
    EXPECT_EQ(colorToRgbe({1, 0.5f, 0}), orange);
    EXPECT_EQ(colorToRgbe({1, -1, 0}), (RgbePixel{128, 0, 0, 129}));
    EXPECT_EQ(colorToRgbe({1e-33f, 0, 0}), RgbePixel{});
    // 3000 lies between 2048 and 4096, where one step is 4096 / 256 = 16.
    EXPECT_NEAR(rgbeToColor(colorToRgbe({0, 3000, 0})).g, 3000, 12);
}

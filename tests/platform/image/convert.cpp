/*
 * Checks the conversion between pixel formats, mostly with A32B32G32R32F as the common ground: a
 * texel turned into four floats shows how its bytes were read, and floats turned into another
 * format show how they are rounded and limited. Plain formats must come through the round trip
 * exactly, while compressed ones may lose a little.
 */
#include "image/convert.h"

#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <cstring>
#include <random>

using namespace image;

namespace {

using Color = std::array<float, 4>;

// Makes an image of one texel from its raw bytes, lowest byte first. The const covers the image
// but not the bytes it points to, so they can still be written.
Image texel(D3DFORMAT format, const std::vector<uint8_t>& bytes) {
    const Image image(*findPixelFormat(format), 1, 1);
    EXPECT_EQ(image.size(), bytes.size());
    std::memcpy(image.bytes.get(), bytes.data(), bytes.size());
    return image;
}

// The float format stores red, green, blue and alpha in this order, so its 16 bytes fit the array
// as they are.
Color colorOf(const Image& image) {
    Color color;
    std::memcpy(color.data(), converted(image, *findPixelFormat(D3DFMT_A32B32G32R32F)).bytes.get(), sizeof(color));
    return color;
}

}  // namespace

TEST(Convert, ReadsTexelsAsShadersDo) {
    // Bytes stand lowest first: 0xF0, 0x30 in A4R4G4B4 is 0x30F0, so alpha is 3 of 15, or 0.2, and
    // green is full. Channels that a format lacks read as 1, except that A8 gives black; L8
    // repeats its value in red, green and blue.
    struct Case {
        D3DFORMAT format;
        std::vector<uint8_t> bytes;
        Color color;
    };
    const float ff = 1.0f, h80 = 128 / 255.0f, h40 = 64 / 255.0f, h20 = 32 / 255.0f;
    // clang-format off
    const Case cases[] = {
        {D3DFMT_A8R8G8B8,      {0x20, 0x40, 0x80, 0xFF}, {h80, h40, h20, ff}},
        {D3DFMT_X8R8G8B8,      {0x20, 0x40, 0x80, 0x00}, {h80, h40, h20, 1}},
        {D3DFMT_A8B8G8R8,      {0x20, 0x40, 0x80, 0x00}, {h20, h40, h80, 0}},
        {D3DFMT_R8G8B8,        {0x20, 0x40, 0x80},       {h80, h40, h20, 1}},
        {D3DFMT_R5G6B5,        {0x1F, 0xF8},             {1, 0, 1, 1}},
        {D3DFMT_X1R5G5B5,      {0xE0, 0x03},             {0, 1, 0, 1}},
        {D3DFMT_A1R5G5B5,      {0x00, 0x7C},             {1, 0, 0, 0}},
        {D3DFMT_A4R4G4B4,      {0xF0, 0x30},             {0, 1, 0, 0.2f}},
        {D3DFMT_A8,            {0x80},                   {0, 0, 0, h80}},
        {D3DFMT_L8,            {0x80},                   {h80, h80, h80, 1}},
        {D3DFMT_A8L8,          {0x80, 0x40},             {h80, h80, h80, h40}},
        {D3DFMT_G16R16,        {0xFF, 0xFF, 0, 0},       {1, 0, 1, 1}},
        {D3DFMT_G16R16F,       {0x00, 0x3C, 0x00, 0xBC}, {1, -1, 1, 1}},
        {D3DFMT_R32F,          {0, 0, 0x20, 0x40},       {2.5f, 1, 1, 1}},
        {D3DFMT_A2R10G10B10,   {0xFF, 0x03, 0, 0xC0},    {0, 0, 1, 1}},
        {D3DFMT_A16B16G16R16F, {0, 0x3C, 0, 0, 0, 0x40, 0, 0x38}, {1, 0, 2, 0.5f}},
        // White, then the same two ends in an order that makes their third mixture transparent.
        {D3DFMT_DXT1,          {0xFF, 0xFF, 0, 0, 0, 0, 0, 0}, {1, 1, 1, 1}},
        {D3DFMT_DXT1,          {0, 0, 0xFF, 0xFF, 3, 0, 0, 0}, {0, 0, 0, 0}},
    };
    // clang-format on
    for (const Case& c : cases) {
        const Color color = colorOf(texel(c.format, c.bytes));
        for (int i = 0; i < 4; ++i) {
            EXPECT_NEAR(color[i], c.color[i], 1e-6) << findPixelFormat(c.format)->name << " channel " << i;
        }
    }
}

TEST(Convert, NumbersSurviveTheWayThroughFloats) {
    std::mt19937 random(1);
    for (const PixelFormat& format : pixelFormats()) {
        // Blocks are left out because packing them loses detail, which the exact comparison below
        // would not forgive.
        if (format.uses & depth || format.block) continue;
        const Image image(format, 61, 5);
        for (uint64_t i = 0; i < image.size(); ++i) image.bytes[i] = static_cast<uint8_t>(random());
        if (format.layout.channels[0].real) {
            // Not every pattern is a number that stays as it is.
            for (uint64_t i = 1; i < image.size(); i += 2) image.bytes[i] = 0x3C + i % 8;
        }
        const PixelFormat& floats = *findPixelFormat(D3DFMT_A32B32G32R32F);
        const Image colors = converted(image, floats);
        // Floats are compared with floats, not bytes with the original bytes: the random values in
        // unused bits, such as the X of X8R8G8B8, mean nothing and need not survive.
        const Image back = converted(converted(colors, format), floats);
        EXPECT_EQ(std::memcmp(back.bytes.get(), colors.bytes.get(), colors.size()), 0) << format.name;
    }
}

TEST(Convert, WhatAFormatCannotHoldBecomesTheNearest) {
    struct Case {
        Color color;
        D3DFORMAT format;
        std::vector<uint8_t> bytes;
    };
    const float nan = std::bit_cast<float>(0x7FC00000);
    // Values are limited to the range first and then rounded: 2 becomes 255, -1 and NaN become 0,
    // and 0.5 is 127.5, which rounds up to 0x80. Halves stop at their largest finite number,
    // 0x7BFF or 0xFBFF, instead of turning into infinity. The unused bit of X1R5G5B5 is set even
    // where alpha is 0.
    const Case cases[] = {
        {{2, -1, nan, 0.5f}, D3DFMT_A8R8G8B8, {0, 0, 0xFF, 0x80}},
        {{1, 1, 1, 0}, D3DFMT_L8, {0xFF}},
        {{0, 1, 0, 0}, D3DFMT_L8, {182}},  // green is the brightest
        {{1, 1, 1, 0.25f}, D3DFMT_A8, {64}},
        {{1e6f, -1e6f, 1e-9f, nan}, D3DFMT_A16B16G16R16F, {0xFF, 0x7B, 0xFF, 0xFB, 0, 0, 0, 0}},
        {{1, 0, 0, 0}, D3DFMT_X1R5G5B5, {0, 0xFC}},
    };
    for (const Case& c : cases) {
        const Image color(*findPixelFormat(D3DFMT_A32B32G32R32F), 1, 1);
        std::memcpy(color.bytes.get(), c.color.data(), sizeof(c.color));
        const Image result = converted(color, *findPixelFormat(c.format));
        EXPECT_EQ(std::vector(result.bytes.get(), result.bytes.get() + result.size()), c.bytes)
            << findPixelFormat(c.format)->name;
    }
}

// Odd sizes end in blocks that are only partly used.
TEST(Convert, PacksAndUnpacksBlocks) {
    const PixelFormat& plain = *findPixelFormat(D3DFMT_A8R8G8B8);
    const Image picture(plain, 13, 6);
    for (uint32_t y = 0; y < 6; ++y) {
        for (uint32_t x = 0; x < 13; ++x) {
            // Four neighbouring columns lie evenly spaced on a line through the colors, just as
            // the two ends of a block and their two mixtures do. What remains is mainly the
            // rounding of the ends to five or six bits.
            const uint8_t bytes[] = {static_cast<uint8_t>(x * 16), static_cast<uint8_t>(x * 12), 80, 0xFF};
            std::memcpy(picture.bytes.get() + (y * 13 + x) * 4, bytes, 4);
        }
    }
    for (const D3DFORMAT format : {D3DFMT_DXT1, D3DFMT_DXT3, D3DFMT_DXT5}) {
        const Image blocks = converted(picture, *findPixelFormat(format));
        // 13 x 6 pixels round up to 4 x 2 blocks, which makes 64 bytes for DXT1 and 128 for the
        // others.
        EXPECT_EQ(blocks.size(), (format == D3DFMT_DXT1 ? 8u : 16u) * 4 * 2);
        const Image back = converted(blocks, plain);
        int worst = 0;
        for (uint64_t i = 0; i < back.size(); ++i) worst = std::max(worst, std::abs(back.bytes[i] - picture.bytes[i]));
        EXPECT_LE(worst, 8) << findPixelFormat(format)->name;
    }
}

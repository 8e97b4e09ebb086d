#pragma once

#include <d3d9.h>

#include <cstdint>
#include <span>
#include <string_view>

// All that is known about the formats of texels and depth values. Devices create, upload and sample by this table, and
// conversions read and write by it.
namespace image {

// Where a channel lies in a texel, counted from the lowest bit. Without bits it is not stored.
struct Channel {
    uint8_t shift = 0;
    uint8_t bits = 0;
    bool real = false;  // a floating-point number, where others run from 0 to 1
};

// Written as "b8g8r8x8": channels from the lowest bit up, with their size; "r16f" is a floating-point one, 'x' is not
// used. The names are those that OpenGL gives the channels, whatever Direct3D calls them: an L8 texel is "r8".
struct Layout {
    constexpr Layout() = default;
    consteval Layout(const char* definition) {
        const std::string_view text = definition;
        uint8_t shift = 0;
        for (size_t at = 0; at < text.size();) {
            const char name = text[at++];
            uint8_t bits = 0;
            while (at < text.size() && text[at] >= '0' && text[at] <= '9') bits = bits * 10 + (text[at++] - '0');
            const bool real = at < text.size() && text[at] == 'f';
            if (real) ++at;
            const size_t index = std::string_view("rgba").find(name);
            if (index < 4) channels[index] = {shift, bits, real};
            shift += bits;
        }
    }

    Channel channels[4];  // red, green, blue, alpha
};

// What the device can do with a format. Whatever can be drawn to can also be blended.
enum Uses : uint8_t { sampled = 1, drawn = 2, depth = 4, stencil = 8 };

struct PixelFormat {
    D3DFORMAT format;
    std::string_view name;
    uint8_t bytes;            // per texel, or per block of 4 x 4 where `block`
    bool block;               // DXT
    uint32_t storage;         // OpenGL's sized internal format
    uint32_t transferFormat;  // how OpenGL takes the texels; 0 for blocks
    uint32_t transferType;
    // Where red, green, blue and alpha come from when a shader reads: a stored channel, '0' or '1'. Direct3D fills
    // missing channels with ones, OpenGL with zeros; the swizzle makes up for it.
    std::string_view reads;
    Layout layout;  // empty for blocks and depth
    uint8_t uses;
};

std::span<const PixelFormat> pixelFormats();

// Null for a format that nothing here can create.
const PixelFormat* findPixelFormat(D3DFORMAT format);

// Bytes from one row of texels (or blocks) to the next, without padding.
constexpr uint32_t rowPitch(const PixelFormat& format, uint32_t width) {
    return format.bytes * (format.block ? width / 4 + (width % 4 != 0) : width);
}

// Rows of texels or blocks.
constexpr uint32_t rowCount(const PixelFormat& format, uint32_t height) {
    return format.block ? height / 4 + (height % 4 != 0) : height;
}

constexpr uint64_t levelSize(const PixelFormat& format, uint32_t width, uint32_t height) {
    return uint64_t{rowPitch(format, width)} * rowCount(format, height);
}

// The edge of a mip level, given that of the top level.
constexpr uint32_t levelEdge(uint32_t edge, uint32_t level) {
    return level < 32 && edge >> level > 0 ? edge >> level : 1;
}

// Levels of a mip chain that ends with a single texel.
constexpr uint32_t fullLevelCount(uint32_t width, uint32_t height) {
    uint32_t levels = 1;
    for (uint32_t edge = width > height ? width : height; edge > 1; edge /= 2) ++levels;
    return levels;
}

}  // namespace image

#pragma once

#include "image/pixelformat.h"

#include <memory>

namespace image {

// Texels somewhere in memory: a level of an image, or a locked surface. The pitch leads from one row to the next, for
// DXT from one row of blocks to the next.
struct Texels {
    const PixelFormat* format;
    uint32_t width, height;
    size_t pitch;
    uint8_t* bytes;
};

// Bytes of faces with their mip levels, without padding.
uint64_t imageSize(const PixelFormat& format, uint32_t width, uint32_t height, uint32_t levels, uint32_t faces);

// A picture or a whole texture in main memory. Faces follow one another, each from its largest level down, without
// padding, as DDS files hold them: so the memory of a file can become that of a texture. Cube textures have six faces,
// in Direct3D's order. Copies share the memory.
struct Image {
    Image() = default;
    // All bytes are 0.
    Image(const PixelFormat& format, uint32_t width, uint32_t height, uint32_t levels = 1, uint32_t faces = 1);

    Texels texels(uint32_t face, uint32_t level) const;
    uint64_t size() const { return format ? imageSize(*format, width, height, levels, faces) : 0; }

    const PixelFormat* format = nullptr;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t levels = 0;
    uint32_t faces = 0;
    std::shared_ptr<uint8_t[]> bytes;
};

}  // namespace image

/*
 * Works out where each face and level lies in one unpadded block of memory, and allocates that
 * block zeroed.
 */
#include "image/image.h"

namespace image {

uint64_t imageSize(const PixelFormat& format, uint32_t width, uint32_t height, uint32_t levels, uint32_t faces) {
    uint64_t size = 0;
    for (uint32_t level = 0; level < levels; ++level) {
        size += levelSize(format, levelEdge(width, level), levelEdge(height, level));
    }
    return faces * size;
}

// size() reads the other members, so `bytes` has to stay declared after them.
Image::Image(const PixelFormat& format, uint32_t width, uint32_t height, uint32_t levels, uint32_t faces)
    : format(&format),
      width(width),
      height(height),
      levels(levels),
      faces(faces),
      bytes(std::make_shared<uint8_t[]>(size())) {}

Texels Image::texels(uint32_t face, uint32_t level) const {
    // Skips the whole faces before this one, then the larger levels of this face.
    const uint64_t offset =
        imageSize(*format, width, height, levels, face) + imageSize(*format, width, height, level, 1);
    const uint32_t levelWidth = levelEdge(width, level);
    return {format, levelWidth, levelEdge(height, level), rowPitch(*format, levelWidth), bytes.get() + offset};
}

}  // namespace image

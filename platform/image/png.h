#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace image {

// Red, green, blue and alpha in 8 bits each; rows from the top, without padding.
struct Picture {
    uint32_t width = 0;
    uint32_t height = 0;
    std::vector<uint8_t> rgba;
};

// Both throw std::runtime_error with the library's reason.
Picture readPng(std::span<const uint8_t> file);
std::vector<uint8_t> writePng(const Picture& picture);

}  // namespace image

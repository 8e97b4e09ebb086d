#include "figure.h"

#include <squish.h>
#include <system.h>

#include <cmath>
#include <cstdint>
#include <stdexcept>
#include <vector>

namespace {

constexpr uint32_t edge = 2048;

// Soft stripes under fine grain, as photographs have them: blue, green, red and alpha in 8 bits each.
std::vector<uint8_t> makePicture() {
    std::vector<uint8_t> picture(size_t{edge} * edge * 4);
    uint32_t grain = 1;
    for (uint32_t y = 0; y < edge; ++y) {
        for (uint32_t x = 0; x < edge; ++x) {
            uint8_t* pixel = &picture[(size_t{y} * edge + x) * 4];
            for (int c = 0; c < 3; ++c) {
                grain = grain * 1664525 + 1013904223;
                const double wave = std::sin(x * 0.01 * (c + 1) + y * 0.017);
                pixel[c] = static_cast<uint8_t>(120 + 100 * wave + (grain >> 24) / 10.0);
            }
            pixel[3] = 255;
        }
    }
    return picture;
}

}  // namespace

// The texture builder's way to DXT, through a program of its own, against the library in this process.
FIGURE("texture.compress", 1.2) {
    const std::vector<uint8_t> picture = makePicture();
    std::vector<uint8_t> blocks(picture.size() / 8);
    const auto withTool = [&] {
        platform::ChildProcess tool(platform::findProgramFile("Tools\\Brenmoc.exe"), {}, {}, true);
        const uint32_t head[] = {0, edge, edge};
        uint32_t size = 0;
        if (tool.write(head, sizeof(head)) != sizeof(head) ||
            tool.write(picture.data(), picture.size()) != picture.size() || tool.read(&size, 4) != 4 ||
            size != blocks.size() || tool.read(blocks.data(), size) != size || tool.wait() != 0) {
            throw std::runtime_error("the tool failed");
        }
    };
    const auto withLibrary = [&] { squish::CompressImage(picture.data(), edge, edge, blocks.data(), squish::kDxt1); };
    return bench::ratio(withTool, withLibrary, 3);
}

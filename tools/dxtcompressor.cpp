// Compresses one picture to DXT. The texture builder starts it with pipes as standard input and output. All numbers
// have 32 bits, little-endian:
//
//     in:  mode, width, rows, then the pixels: blue, green, red and alpha of each
//     out: number of bytes, then the blocks, row after row
//
// The caller writes everything before it reads anything, so the answer waits until the input is complete. An input that
// ends early, or makes no sense, gets no answer, and the exit code is 1.

#include <omp.h>
#include <squish.h>

#include <cstdint>
#include <cstdio>
#include <exception>
#include <memory>
#include <stdexcept>
#include <vector>

namespace {

enum Mode : uint32_t {
    opaque = 0,     // DXT1
    cutOut = 1,     // DXT1, where less than half an alpha is a hole
    coarse = 2,     // DXT3
    smooth = 3,     // DXT5
    normalMap = 4,  // DXT5 with x in alpha, where precision is best, and y in green; shaders compute z from them
    modes
};

constexpr int formats[modes] = {squish::kDxt1, squish::kDxt1, squish::kDxt3, squish::kDxt5, squish::kDxt5};

constexpr uint32_t longestEdge = 16384;  // as textures; the library counts bytes in 31 bits

void read(void* data, size_t size) {
    if (std::fread(data, 1, size, stdin) != size) throw std::runtime_error("the input ends early");
}

void write(const void* data, size_t size) {
    if (std::fwrite(data, 1, size, stdout) != size) throw std::runtime_error("nobody takes the output");
}

// Brings the pixels into the library's order: red, green, blue, alpha. Opaque ones hold anything in place of an alpha.
void prepare(uint8_t* pixels, size_t size, uint32_t mode) {
    for (uint8_t* pixel = pixels; pixel != pixels + size; pixel += 4) {
        const uint8_t red = pixel[2], blue = pixel[0];
        pixel[0] = mode == normalMap ? 0 : red;
        pixel[2] = mode == normalMap ? 0 : blue;
        if (mode == opaque) pixel[3] = 255;
        if (mode == normalMap) pixel[3] = red;
    }
}

void compress() {
    uint32_t head[3];
    read(head, sizeof(head));
    const auto [mode, width, rows] = head;
    if (mode >= modes || width > longestEdge || rows > longestEdge) throw std::runtime_error("the input is invalid");

    // Left as it is: memory that no input arrives for is never really taken.
    const size_t size = size_t{width} * rows * 4;
    const auto pixels = std::make_unique_for_overwrite<uint8_t[]>(size);
    read(pixels.get(), size);
    prepare(pixels.get(), size, mode);

    // Starting threads takes longer than compressing a small level with one.
    constexpr size_t worthThreads = 128 * 128 * 4;
    if (size < worthThreads) omp_set_num_threads(1);

    const int format = formats[mode];
    const int columns = static_cast<int>(width), lines = static_cast<int>(rows);
    std::vector<uint8_t> blocks(static_cast<size_t>(squish::GetStorageRequirements(columns, lines, format)));
    squish::CompressImage(pixels.get(), columns, lines, blocks.data(), format);

    const auto blockBytes = static_cast<uint32_t>(blocks.size());
    write(&blockBytes, sizeof(blockBytes));
    write(blocks.data(), blocks.size());
    if (std::fflush(stdout) != 0) throw std::runtime_error("nobody takes the output");
}

}  // namespace

int main() {
    try {
        compress();
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}

#pragma once

#include <system.h>

#include <chrono>
#include <string>

namespace renderer {

// Compressed textures are made by a program of its own beside the host's. It may be missing, fail or hang: the caller
// hears of it by an exception.

// Its modes.
enum class DxtMode : uint32_t {
    dxt1 = 0,
    dxt3 = 2,
    dxt5 = 3,
    normalMap = 4,  // DXT5 with x in alpha and y in green
};

struct DxtTool {
    std::filesystem::path program = platform::findProgramFile("Tools\\Brenmoc.exe");
    // How long a picture may take: some twenty times what is usual.
    std::chrono::microseconds perPicture = std::chrono::seconds(60);
    std::chrono::microseconds perPixel{40};
};

// The blocks of a picture of 32 bits a pixel, alpha in the highest byte, row after row without gaps. `pitch` is the
// bytes from one row of pixels to the next, 0 for none between them.
//
// Throws std::runtime_error for a tool that does not start, write_error and read_error for one that fails.
std::string compressDXTWithTool(DxtMode mode, const void* pixels, uint32_t width, uint32_t rows, uint32_t pitch = 0,
                                const DxtTool& tool = {});

// Bytes of one row of blocks.
uint32_t dxtRowSize(DxtMode mode, uint32_t width);

}  // namespace renderer

/*
 * Has a child process compress a picture: mode, width, rows and pixels go out in this order, then
 * the size and the blocks come back.
 */
#include "textures/dxtcompression.h"

#include "foundation/binarystreams.h"
#include "foundation/errors.h"
#include "foundation/streams.h"

namespace renderer {

// Part blocks count as whole ones: a width of 5 gives 2 blocks, 16 bytes in DXT1 and 32 in the
// other modes.
uint32_t dxtRowSize(DxtMode mode, uint32_t width) {
    return (width + 3) / 4 * (mode == DxtMode::dxt1 ? 8 : 16);
}

std::string compressDXTWithTool(DxtMode mode, const void* pixels, uint32_t width, uint32_t rows, uint32_t pitch,
                                const DxtTool& tool) {
    platform::ChildProcess process(tool.program, {}, {}, true);
    process.limitTime(
        std::chrono::ceil<std::chrono::milliseconds>(tool.perPicture + tool.perPixel * size_t{width} * rows));
    CProcessStream stream(process);

    CSStreamWriter writer(stream);
    writer.writeValue<uint32_t>(static_cast<uint32_t>(mode));
    writer.writeValue<uint32_t>(width);
    writer.writeValue<uint32_t>(rows);
    const size_t rowSize = size_t{width} * 4;
    for (size_t row = 0; row < rows; ++row)
        writer.writeBlock(static_cast<const char*>(pixels) + row * (pitch ? pitch : rowSize), rowSize);

    CStreamReader reader(stream);
    std::string blocks(size_t{dxtRowSize(mode, width)} * ((rows + 3) / 4), 0);
    // The tool states the size first. Any size but the one computed here stops the reading before
    // the buffer is filled.
    if (reader.readValue<uint32_t>() != blocks.size()) throw read_error();
    reader.readBlock(blocks.data(), blocks.size());
    process.wait();
    return blocks;
}

}  // namespace renderer

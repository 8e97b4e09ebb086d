#include "image/convert.h"

#include <gtest/gtest.h>
#include <system.h>

#include <algorithm>
#include <cstring>
#include <vector>

// The program that the texture builder starts.

namespace {

struct Answer {
    std::vector<uint8_t> blocks;
    int exitCode;
};

Answer compress(uint32_t mode, uint32_t width, uint32_t rows, const std::vector<uint32_t>& pixels) {
    platform::ChildProcess tool(platform::findProgramFile("Tools\\Brenmoc.exe"), {}, {}, true);
    const uint32_t head[] = {mode, width, rows};
    tool.write(head, sizeof(head));
    tool.write(pixels.data(), pixels.size() * 4);
    // The module never closes this end before it has the answer; only a tool that waits for more has to see it closed.
    if (pixels.size() < size_t{width} * rows) tool.closeInput();
    uint32_t size = 0;
    Answer answer;
    if (tool.read(&size, sizeof(size)) == sizeof(size)) {
        answer.blocks.resize(size);
        answer.blocks.resize(tool.read(answer.blocks.data(), size));
    }
    answer.exitCode = tool.wait();
    return answer;
}

}  // namespace

TEST(DxtCompressor, PacksEachKindOfPicture) {
    struct Case {
        uint32_t mode;
        D3DFORMAT format;
        uint32_t pixel, result;
    };
    const Case cases[] = {
        {0, D3DFMT_DXT1, 0x00FF0000, 0xFFFF0000},  // without an alpha, whatever stands there
        {1, D3DFMT_DXT1, 0x00FF0000, 0x00000000},
        {2, D3DFMT_DXT3, 0x8800FF00, 0x8800FF00},
        {3, D3DFMT_DXT5, 0x8A0000FF, 0x8A0000FF},
        {4, D3DFMT_DXT5, 0xFF37FFEE, 0x3700FF00},  // x moves to alpha, y stays in green
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.mode);
        const Answer answer = compress(c.mode, 6, 5, std::vector(30, c.pixel));
        EXPECT_EQ(answer.exitCode, 0);
        const image::Image blocks(*image::findPixelFormat(c.format), 6, 5);
        ASSERT_EQ(answer.blocks.size(), blocks.size());
        std::copy(answer.blocks.begin(), answer.blocks.end(), blocks.bytes.get());
        const image::Image picture = image::converted(blocks, *image::findPixelFormat(D3DFMT_A8R8G8B8));
        uint32_t last;
        std::memcpy(&last, picture.bytes.get() + picture.size() - 4, 4);
        EXPECT_EQ(last, c.result);
    }
}

TEST(DxtCompressor, RefusesWhatItCannotPack) {
    EXPECT_EQ(compress(0, 6, 5, std::vector(29, 0u)).exitCode, 1);
    EXPECT_EQ(compress(9, 1, 1, {0}).exitCode, 1);
    EXPECT_EQ(compress(0, 0xFFFFFFFF, 0xFFFFFFFF, {}).exitCode, 1);
}

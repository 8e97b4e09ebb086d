/*
 * Runs the compression tool on small pictures, and scripts in its place that misbehave, to see
 * that each failure surfaces as the right exception. The pixels go out through a pipe and the
 * blocks come back: write_error tells that sending failed, read_error that the answer was late or
 * wrong.
 */
#include "textures/dxtcompression.h"
#include "foundation/errors.h"
#include "scratch.h"

#include <fstream>

using namespace renderer;

namespace {

// A tool that does what a script says. Its input begins with 12 bytes before the pixels.
DxtTool scriptedTool(const std::string& script) {
    const std::filesystem::path program = scratchFolder() / "tool";
    // The temporary stream closes at the end of this statement; a script still open for writing
    // could not be run.
    std::ofstream(program) << "#!/bin/sh\n" << script;
    std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    return {program};
}

constexpr uint32_t edge = 256;  // more than any pipe takes at once
const std::vector<uint32_t> pixels(size_t{edge} * edge, 0xFF102030);

std::string compress(const DxtTool& tool) {
    return compressDXTWithTool(DxtMode::dxt1, pixels.data(), edge, edge, 0, tool);
}

}  // namespace

TEST(DxtTool, GetsThePictureAndGivesTheBlocks) {
    // Only the left half is asked for, and has one colour.
    std::vector<uint32_t> halves(16 * 8, 0xFFFFFFFF);
    for (size_t i = 0; i < halves.size(); ++i)
        if (i % 16 < 8) halves[i] = 0xFF102030;
    // Rows are 16 * 4 bytes apart, twice the width asked for. Were that ignored, white would get
    // into the blocks and they would differ.
    const std::string blocks = compressDXTWithTool(DxtMode::dxt1, halves.data(), 8, 8, 16 * 4);
    ASSERT_EQ(blocks.size(), 32u);
    for (size_t block = 1; block < 4; ++block) EXPECT_EQ(blocks.substr(block * 8, 8), blocks.substr(0, 8));
    // 6x5 is rounded up to 2x2 blocks of 16 bytes.
    EXPECT_EQ(compressDXTWithTool(DxtMode::normalMap, halves.data(), 6, 5).size(), 64u);
}

TEST(DxtTool, MayFailInAnyWay) {
    const std::string input = std::to_string(12 + pixels.size() * 4);
    EXPECT_THROW(compress({.program = "no such tool"}), std::runtime_error);
    EXPECT_THROW(compress({.program = {}}), std::runtime_error);
    EXPECT_THROW(compress(scriptedTool("exit 1")), write_error);
    EXPECT_THROW(compress(scriptedTool("head -c 1000 >/dev/null; kill -9 $$")), write_error);

    // Taking the whole input moves the failure to the answer, which starts with its size, lowest
    // byte first: \0\200\0\0 is 32768, or 64 * 64 blocks of 8 bytes. The endless answer must be
    // refused by its size.
    const std::string takesAll = "head -c " + input + " >/dev/null; ";
    EXPECT_THROW(compress(scriptedTool(takesAll + "exit 0")), read_error);
    EXPECT_THROW(compress(scriptedTool(takesAll + "printf '\\0\\200\\0\\0too short'")), read_error);
    EXPECT_THROW(compress(scriptedTool(takesAll + "printf '\\377\\377\\377\\377'; cat /dev/zero")), read_error);
    EXPECT_EQ(compress(scriptedTool(takesAll + "printf '\\0\\200\\0\\0'; head -c 32768 /dev/zero")),
              std::string(32768, 0));
}

TEST(DxtTool, IsNotWaitedForWithoutEnd) {
    DxtTool stuck = scriptedTool("exec sleep 1000");
    stuck.perPicture = std::chrono::milliseconds(20);
    stuck.perPixel = {};
    // The large picture doesn't fit into the pipe and times out while being sent; 4x4 pixels fit,
    // so there the wait for the answer ends.
    EXPECT_THROW(compress(stuck), write_error);
    EXPECT_THROW(compressDXTWithTool(DxtMode::dxt1, pixels.data(), 4, 4, 0, stuck), read_error);
}

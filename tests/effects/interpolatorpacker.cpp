/*
 * Checks how interpolators of different widths are laid into shader registers. Counts go into a
 * packer, pack chooses the places for a shader model or returns false, and the packer then gives
 * the texts that declare, write and read each interpolator. Callers keep using kind and index,
 * whatever the place. If unread interpolators are to be dropped, a pixel shader must be compiled
 * first and pack comes after.
 */
#include "effects/interpolatorpacker.h"

#include "shaders/shadercompiler.h"
#include "testdevice.h"
#include "testfolderhost.h"

#include <gtest/gtest.h>

using namespace renderer;

namespace {

using enum Interpolator;
using Mode = CInterpolatorPacker::Mode;

// What stands for all interpolators, a word each, in the order of their kinds.
std::string readAll(const CInterpolatorPacker& packer, const InterpolatorCounts& counts) {
    // Goes through the counts that were asked for, kind by kind, so a word's position in the text
    // tells its interpolator.
    std::string text;
    for (size_t kind = 0; kind < counts.size(); ++kind)
        for (uint32_t i = 0; i < counts[kind]; ++i)
            text += (text.empty() ? "" : " ") + packer.readExpression(static_cast<Interpolator>(kind), i);
    return text;
}

}  // namespace

TEST(InterpolatorPacker, SharesRegisters) {
    // Wide vectors are placed first and narrow ones fill what they leave: with one triple and two
    // singles, the triple takes xyz of register 0, the first single its w, and the second opens
    // register 1. A third colour goes to an ordinary register. Three pairs stay apart in model 2,
    // but five share.
    const struct {
        InterpolatorCounts counts;  // colours, then by width
        Mode mode;
        const char* expected;
    } cases[] = {
        {{3, 0, 0, 0, 1}, Mode::model2, "inp.Color0.xyz inp.Color1.xyz inp.Interp1.xyz inp.Interp0.xyzw"},
        {{0, 0, 3, 0, 0}, Mode::model2, "inp.Interp0.xy inp.Interp1.xy inp.Interp2.xy"},
        {{0, 0, 3, 0, 0}, Mode::model3, "inp.Interp0.xy inp.Interp0.wz inp.Interp1.xy"},
        {{0, 0, 5, 0, 0}, Mode::model2, "inp.Interp0.xy inp.Interp0.wz inp.Interp1.xy inp.Interp1.wz inp.Interp2.xy"},
        {{0, 2, 0, 0, 0}, Mode::model2, "inp.Interp0.x inp.Interp0.w"},
        {{0, 2, 0, 1, 0}, Mode::model2, "inp.Interp0.w inp.Interp1.x inp.Interp0.xyz"},
        {{0, 2, 1, 0, 0}, Mode::model3, "inp.Interp0.z inp.Interp0.w inp.Interp0.xy"},
    };
    for (const auto& test : cases) {
        CInterpolatorPacker packer(test.counts);
        EXPECT_TRUE(packer.pack(test.mode));
        EXPECT_EQ(readAll(packer, test.counts), test.expected);
    }
}

// Whoever packs worse than this puts lights into passes of their own that fit into one.
TEST(InterpolatorPacker, SpreadsVectorsWhenRegistersRunOut) {
    // Two vectors of four and six triples occupy all 8 registers. Only the w of each triple is
    // free, so the pair is split over two of them.
    const InterpolatorCounts pair = {0, 0, 1, 6, 2};
    CInterpolatorPacker packer(pair);
    EXPECT_TRUE(packer.pack(Mode::model2));
    EXPECT_EQ(packer.readExpression(two, 0), "half2(inp.Interp2.w, inp.Interp3.w)");
    EXPECT_EQ(packer.writeStatements(two, 0), "result.Interp2.w = (val).x;\nresult.Interp3.w = (val).y;\n");

    // The first vector gives its register away, and all behind it move up.
    const InterpolatorCounts vectors = {1, 0, 0, 8, 2};
    packer = CInterpolatorPacker(vectors);
    EXPECT_TRUE(packer.pack(Mode::model2));
    EXPECT_EQ(readAll(packer, vectors),
              "inp.Color0.xyz half3(inp.Interp2.w, inp.Interp3.w, inp.Interp4.w) inp.Interp2.xyz inp.Interp3.xyz "
              "inp.Interp4.xyz half3(inp.Interp5.w, inp.Interp6.w, inp.Interp7.w) "
              "inp.Interp5.xyz inp.Interp6.xyz inp.Interp7.xyz inp.Interp0.xyzw inp.Interp1.xyzw");
}

TEST(InterpolatorPacker, TellsWhatDoesNotFit) {
    // Model 2 has room for 8 * 4 = 32 numbers beside the colours, model 3 for 40. Twelve triples
    // make 36 and fit only the latter; fourteen make 42.
    const struct {
        InterpolatorCounts counts;
        bool model2, model3;
    } cases[] = {
        {{2, 0, 0, 0, 8}, true, true},  {{0, 0, 0, 0, 9}, false, true},  {{0, 0, 0, 0, 11}, false, false},
        {{0, 0, 0, 10, 0}, true, true}, {{0, 0, 0, 12, 0}, false, true}, {{0, 0, 0, 14, 0}, false, false},
        {{2, 0, 0, 10, 0}, true, true},
    };
    for (const auto& test : cases) {
        CInterpolatorPacker packer(test.counts);
        // One packer is packed twice, so a failed attempt must not spoil the next.
        EXPECT_EQ(packer.pack(Mode::model2), test.model2) << test.counts[3] << ", " << test.counts[4];
        EXPECT_EQ(packer.pack(Mode::model3), test.model3) << test.counts[3] << ", " << test.counts[4];
    }
}

TEST(InterpolatorPacker, LeavesOutWhatNoPixelReads) {
    TestFolderHost host;
    TestDevice device;
    CShaderCompiler compiler(device, host.vfs);
    // Eighteen pairs alone would need nine registers, one more than model 2 has.
    const InterpolatorCounts counts = {2, 1, 18, 1, 0};
    CInterpolatorPacker packer(counts);
    const std::string read = packer.readExpression(color, 1) + ", " + packer.readExpression(two, 17) + ".x";
    ASSERT_TRUE(compiler.compileForMaxPixelProfile("struct PS_INPUT {\n" + packer.writeMembers() +
                                                       "};\nhalf4 main(const PS_INPUT inp): COLOR { return half4(" +
                                                       read + "); }",
                                                   true));
    packer.dropUnread(compiler);
    EXPECT_TRUE(packer.pack(Mode::model2));
    EXPECT_EQ(packer.writeMembers(), "half3 Color0: COLOR0;\nhalf2 Interp0: TEXCOORD0;\n");
    // The second colour moves into the first register but is still asked for by its old index.
    EXPECT_EQ(packer.readExpression(color, 1), "inp.Color0.xyz");
    EXPECT_EQ(packer.readExpression(two, 17), "inp.Interp0.xy");
    // What was dropped gives empty texts, so generated code can still mention it.
    EXPECT_EQ(packer.readExpression(color, 0) + packer.readExpression(three, 0), "");
    EXPECT_EQ(packer.writeStatements(color, 0), "");
}

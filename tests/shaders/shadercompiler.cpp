/*
 * Compiles small HLSL texts and checks what the compiler reports about them: where constants live,
 * which inputs are read, which profile was chosen and how errors read. One compiler serves a whole
 * test, and it keeps the code and constants of its last success as well as the macros added so
 * far. The order of calls within a test therefore matters. Included files come from a test folder
 * that stands in for the host's files.
 */
#include "shaders/shadercompiler.h"

#include "core/profile.h"
#include "testdevice.h"
#include "testfolderhost.h"

#include <gtest/gtest.h>

using namespace renderer;

namespace {

struct ShaderCompiler : testing::Test {
    TestFolderHost host;
    TestDevice device;
    // Built from the device and the host's files, so it has to be declared after both.
    CShaderCompiler compiler{device, host.vfs};
};

const CProfile& profile(std::string_view name) {
    // The name must be one of the known profiles, since the result of the search is used without a
    // check.
    return *std::ranges::find(getAllProfiles(), name, &CProfile::name);
}

// Fits into as many instructions as there are steps, and some more.
std::string longPixelShader(int steps) {
    std::string text = "float4 a, b; float4 main(float4 t : TEXCOORD0) : COLOR { float4 x = t;\n";
    // Each step needs the result of the one before, so the compiler can't leave any out or do them
    // together.
    for (int i = 0; i < steps; ++i) text += "x = frac(x * a + b);\n";
    return text + "return x; }";
}

}  // namespace

TEST_F(ShaderCompiler, TellsWhereConstantsLive) {
    compiler.compileOrThrow(R"(
        float4x3 World; float4x4 Projection; float4 Unused;
        float4 main(float4 position : POSITION, float3 normal : NORMAL, float2 uv : TEXCOORD1) : POSITION {
            float3 moved = mul(position, World) + normal;
            return mul(float4(moved, 1), Projection);
        })",
                            "vs_3_0");
    // The result is a list because a constant can live in more than one register set. A float4x3
    // is stored by columns and takes three registers.
    const auto world = compiler.findConstant("World");
    ASSERT_EQ(world.size(), 1u);
    EXPECT_EQ(world[0].registerSet, D3DXRS_FLOAT4);
    EXPECT_EQ(world[0].type, D3DXPT_FLOAT);
    EXPECT_EQ(world[0].registerCount, 3u);
    EXPECT_EQ(compiler.findConstant("Projection")[0].registerCount, 4u);
    EXPECT_TRUE(compiler.findConstant("Unused").empty());
    // The start of a name must not be enough to find a constant.
    EXPECT_TRUE(compiler.findConstant("Wor").empty());
    EXPECT_TRUE(compiler.hasInputSemantic(D3DDECLUSAGE_NORMAL, 0));
    EXPECT_FALSE(compiler.hasInputSemantic(D3DDECLUSAGE_TEXCOORD, 1)) << "declared, but not read";

    compiler.compileOrThrow(R"(
        sampler Cube; sampler Plane;
        float4 main(float3 t : TEXCOORD0) : COLOR { return texCUBE(Cube, t) * tex2D(Plane, t.xy); })",
                            "ps_2_0");
    EXPECT_TRUE(compiler.findConstant("World").empty()) << "of the shader before";
    EXPECT_TRUE(compiler.findConstant("Cube")[0].isVolumeOrCubeSampler());
    EXPECT_FALSE(compiler.findConstant("Plane")[0].isVolumeOrCubeSampler());
    // The first token is the version. D3DX puts its table of constants right after it as a
    // comment, whose token has 0xFFFE in the low word, so that comment must be gone from the code.
    EXPECT_NE(compiler.code()[1] & 0xFFFF, 0xFFFEu) << "the table of constants is stored with each shader";
}

TEST_F(ShaderCompiler, TakesTheWeakestProfileThatWillDo) {
    // A step is a multiplication with an addition and a frac. Forty steps need about 80 arithmetic
    // instructions, more than the 64 of ps_2_0, while four fit easily.
    const std::string small = longPixelShader(4), large = longPixelShader(40);
    const struct {
        const std::string& text;
        const char* profile;
        unsigned skip;
        const char* chosen;  // null when there is none
        int level;
    } pixelCases[] = {
        {small, "fx_2_0", 0, "ps_2_0", 0},
        {small, "fx_2_a", 0, "ps_2_a", 0},
        {small, "fx_2_b", 0, "ps_2_b", 0},
        {small, "fx_3_0", 0, "ps_2_0", 0},
        {small, "fx_3_0", CShaderCompiler::skipPS2x, "ps_3_0", 1},
        {small, "fx_2_0", CShaderCompiler::skipPS2x, nullptr, 0},
        {large, "fx_2_0", 0, nullptr, 0},
        {large, "fx_2_b", 0, "ps_2_b", 0},
        {large, "fx_3_0", 0, "ps_3_0", 1},
        {large, "fx_3_0", CShaderCompiler::skipPS30, nullptr, 0},
    };
    for (const auto& test : pixelCases) {
        const auto chosen = compiler.choosePixelProfile(test.text, profile(test.profile), test.skip);
        // Stops the test on a mismatch, as the lines below use the result or the expected name
        // without asking again.
        ASSERT_EQ(chosen.has_value(), test.chosen != nullptr) << test.profile << " " << test.skip;
        if (!chosen) continue;
        EXPECT_STREQ(chosen->name, test.chosen);
        EXPECT_EQ(chosen->level, test.level);
    }

    // Model 1 has 96 constants.
    const std::string bones = R"(row_major float2x4 Bones[100];
        float4 main(float4 position : POSITION, int4 bone : BLENDINDICES) : POSITION {
            return position + Bones[bone.x][0] + Bones[bone.x][1];
        })";
    const std::string rigid = "float4 main(float4 position : POSITION) : POSITION { return position; }";
    EXPECT_STREQ(compiler.chooseVertexProfile(rigid, profile("fx_3_0"))->name, "vs_1_1");
    // The version token of vs_1_1: choosing a profile also leaves the compiled code behind.
    EXPECT_EQ(compiler.code()[0], 0xFFFE0101u);
    EXPECT_STREQ(compiler.chooseVertexProfile(bones, profile("fx_2_0"))->name, "vs_2_0");
    EXPECT_STREQ(compiler.chooseVertexProfile(bones, profile("fx_2_a"))->name, "vs_2_a");
    // With these two flags only vs_3_0 is left, so a profile below fx_3_0 has nothing to choose
    // from.
    const unsigned only30 = CShaderCompiler::skipVS11 | CShaderCompiler::skipVS2x;
    EXPECT_EQ(compiler.chooseVertexProfile(bones, profile("fx_3_0"), only30)->level, 2);
    EXPECT_FALSE(compiler.chooseVertexProfile(bones, profile("fx_2_a"), only30));
}

TEST_F(ShaderCompiler, KnowsMacrosAndIncludedFiles) {
    // Two files deep, so an include within an included file has to be found as well.
    host.write("effects/color.h", "#include \"half.h\"\n#define COLOR_VALUE float4(HALF, 0, 0, 1)");
    host.write("effects/half.h", "#define HALF 0.5");
    // Includes itself without end; the compiler has to give up with an error.
    host.write("effects/itself.h", "#include \"itself.h\"");
    // Unless the whole condition holds, no main is left and compiling fails. That makes success a
    // test of all the macros at once, including those which the compiler defines from the name of
    // the profile.
    const std::string text = R"(
        #include "color.h"
        #if defined(profile_ps) && defined(profile_ps_2_0) && hdr_enabled == 1 && profile_ps_2_0 == 1
        float4 main() : COLOR { return COLOR_VALUE; }
        #endif)";
    EXPECT_FALSE(compiler.tryCompile(text, "ps_2_0"));
    compiler.addMacro("hdr_enabled", "1");
    EXPECT_TRUE(compiler.tryCompile(text, "ps_2_0"));
    // For ps_3_0 the macro profile_ps_2_0 is not defined, so the text is empty.
    EXPECT_FALSE(compiler.tryCompile(text, "ps_3_0"));
    EXPECT_FALSE(compiler.tryCompile("#include \"missing.h\"\n" + text, "ps_2_0"));
    EXPECT_FALSE(compiler.tryCompile("#include \"itself.h\"\n" + text, "ps_2_0"));
}

TEST_F(ShaderCompiler, ShowsTheTextThatFailed) {
    const std::string good = "float4 Color; float4 main() : COLOR { return Color; }";
    const std::string bad = "float4 main() : COLOR { return nothing; }";
    compiler.compileOrThrow(good, "ps_2_a");
    try {
        compiler.compileOrThrow(bad, "ps_2_a");
        FAIL();
    } catch (const CShaderCompiler::CompileError& error) {
        const std::string text = error.what();
        EXPECT_NE(text.find("nothing"), std::string::npos);
        EXPECT_TRUE(text.ends_with("\n\nShader body (ps_2_a):\n" + bad)) << text;
    }
    // The failure above must not have replaced the constants of the good shader.
    EXPECT_EQ(compiler.findConstant("Color").size(), 1u) << "what the last success left";

    // Too long for any hardware, but right.
    const std::string endless = longPixelShader(600);
    EXPECT_FALSE(compiler.tryCompile(endless, "ps_3_0"));
    EXPECT_TRUE(compiler.compileForMaxPixelProfile(endless, false));
    // The flag decides how an error shows: as false, or as an exception.
    EXPECT_FALSE(compiler.compileForMaxPixelProfile(bad, false));
    EXPECT_THROW(compiler.compileForMaxPixelProfile(bad, true), CShaderCompiler::CompileError);
}

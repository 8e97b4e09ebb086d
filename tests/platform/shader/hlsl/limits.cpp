/*
 * Builds shader texts of a chosen size and checks that a profile accepts the one just inside a
 * limit and refuses the one beyond it with a fitting message. Small generators write the texts,
 * each stretching one resource while staying within the others, and a table pairs their results
 * with profiles. Further tests show that limits are not applied when validation is skipped, that
 * unused code costs nothing, and that different vertex shaders compute identical positions.
 */
#include <gtest/gtest.h>

#include <random>

#include "shaderrunner.h"

// What a profile refuses shapes the picture: the renderer then splits a pass or takes the next profile.
namespace {

// Puts the number of the turn, from 0, in place of every #: two times "float4 c#;" gives "float4
// c0;float4 c1;". Zero times gives an empty string, which inputs(9, 0) relies on.
std::string repeat(int times, const std::string& text) {
    std::string result;
    for (int i = 0; i < times; ++i) {
        std::string line = text;
        for (size_t at; (at = line.find('#')) != line.npos;) line.replace(at, 1, std::to_string(i));
        result += line;
    }
    return result;
}

// Each step needs the one before, and a constant that no other step shares.
std::string arithmetic(int steps) {
    // A step is a multiplication and a max, and each needs the result before it, so none can be
    // merged. 31 steps make 62 instructions and 33 make 66, on both sides of the 64 that ps_2_0
    // has for arithmetic.
    return "float4 c; float4 main(float4 t : TEXCOORD0) : COLOR { float4 r = t;" +
           repeat(steps, "r = max(r * c, r.yzxw);") + "return r; }";
}
std::string vertexArithmetic(int steps) {
    return "float4 c; float4 main(float4 t : POSITION) : POSITION { float4 r = t;" +
           repeat(steps, "r = max(r, c) * r.yzxw;") + "return r; }";
}
// No two reads are alike up to 48, because the coordinates change after every 16 samplers: t, then
// u, then t.yx. Equal reads could be merged and would not count. The 33rd reads s0 with t.yx, so
// the number of samplers stays at 16.
std::string reads(int count) {
    std::string sum;
    for (int i = 0; i < count; ++i) {
        sum += "r += tex2D(s" + std::to_string(i % 16) + (i < 16 ? ", t);" : i < 32 ? ", u);" : ", t.yx);");
    }
    return repeat(16, "sampler s#;") +
           "float4 main(float2 t : TEXCOORD0, float2 u : TEXCOORD1) : COLOR { float4 r = 0;" + sum + "return r; }";
}
// The first read uses the input, each later one the result before it. So 5 reads contain 4
// dependent ones and 6 contain 5. At least one read is expected.
std::string chain(int reads) {
    return "sampler s; float4 main(float2 t : TEXCOORD0) : COLOR { float4 r = tex2D(s, t);" +
           repeat(reads - 1, "r = tex2D(s, r.xy);") + "return r; }";
}
// The result may bring in a literal, which needs a register of its own: 31 constants with "r *
// 0.3" fill the 32 of ps_2_0, while 32 with it are one too many.
std::string constants(int count, const std::string& result = "r") {
    return repeat(count, "float4 c#;") + "float4 main(float4 t : TEXCOORD0) : COLOR { float4 r = t;" +
           repeat(count, "r += c#;") + "return " + result + "; }";
}
// The index is known only when the shader runs, so the whole array has to be kept, not just the
// elements used.
std::string vertexConstants(int count) {
    return "float4 c[" + std::to_string(count) + "]; float4 main(int4 i : BLENDINDICES) : POSITION { return c[i.x]; }";
}
// Each sampler is read, or it would be dropped before counting. Even 17 reads are within the 32 of
// ps_2_0, so only the samplers can be the reason for refusal.
std::string samplers(int count) {
    return repeat(count, "sampler s#;") + "float4 main(float2 t : TEXCOORD0) : COLOR { float4 r = 0;" +
           repeat(count, "r += tex2D(s#, t);") + "return r; }";
}
// Adds up every input so that none is dropped. Both kinds count together in ps_3_0, where 8 and 2
// fit but 8 and 3 do not; ps_2_a refuses even 1 and 3, for its third color.
std::string inputs(int count, int colors) {
    return "struct In {" + repeat(count, "float4 t# : TEXCOORD#;") + repeat(colors, "float4 c# : COLOR#;") +
           "}; float4 main(In i) : COLOR { float4 r = 0;" + repeat(count, "r += i.t#;") + repeat(colors, "r += i.c#;") +
           "return r; }";
}
// The position comes on top of count, so 11 means 12 outputs. Each output gets another multiple of
// p and cannot share a value.
std::string outputs(int count) {
    return "struct Out { float4 p : POSITION;" + repeat(count, "float4 t# : TEXCOORD#;") +
           "}; Out main(float4 p : POSITION) { Out o; o.p = p;" + repeat(count, "o.t# = p * #;") + "return o; }";
}
// All values are there before the first of them is used up.
std::string temporaries(int count) {
    // Every r# is needed again after m, which depends on all of them, so they must be held at
    // once, with m beside them. The factors start at 2 and differ, which keeps the reads from
    // being merged.
    return "sampler s; float4 main(float2 t : TEXCOORD0) : COLOR { float4 m = 1;" +
           repeat(count, "float4 r# = tex2D(s, t * (# + 2)); m = min(m, r#);") + "float4 sum = 0;" +
           repeat(count, "sum += r# * m.x;") + "return sum; }";
}

// Each turn builds on the one before, so the loop cannot be replaced by a single step.
std::string turns(int count) {
    return "float4 main(float4 t : TEXCOORD0) : COLOR { float4 r = t; for (int i = 0; i < " + std::to_string(count) +
           "; ++i) r = max(r * t, r.yzxw); return r; }";
}

struct Limit {
    const char* profile;
    std::string fits;
    // Usually the same generator with a larger count, so that the limit in question is the only
    // thing that changes.
    std::string exceeds;
    // A part of the message expected for exceeds; fits must compile without error.
    const char* message;
};

// The texts are built when the program starts, before any test runs. Most counts lie directly at
// the limit; where helper values or moves take a share, one count in between is left out.
const Limit limits[] = {
    {"vs_1_1", vertexArithmetic(63), vertexArithmetic(65), "instructions"},
    {"vs_2_0", vertexArithmetic(127), vertexArithmetic(129), "instructions"},
    {"vs_3_0", vertexArithmetic(255), vertexArithmetic(257), "instructions"},
    {"ps_2_0", arithmetic(31), arithmetic(33), "instructions"},
    {"ps_2_a", arithmetic(255), arithmetic(257), "instructions"},
    {"ps_2_b", arithmetic(255), arithmetic(257), "instructions"},
    {"ps_3_0", arithmetic(255), arithmetic(257), "instructions"},
    {"ps_2_0", reads(32), reads(33), "texture reads"},
    {"ps_2_0", chain(5), chain(6), "dependent"},
    {"ps_2_b", chain(5), chain(6), "dependent"},
    {"ps_2_0", constants(32), constants(33), "constants"},
    {"ps_2_0", constants(31, "r * 0.3"), constants(32, "r * 0.3"), "constants"},
    {"ps_3_0", constants(224), constants(225), "constants"},
    {"vs_1_1", vertexConstants(96), vertexConstants(97), "constants"},
    {"vs_2_0", vertexConstants(256), vertexConstants(257), "constants"},
    {"ps_2_0", samplers(16), samplers(17), "samplers"},
    {"ps_2_0", inputs(8, 2), inputs(9, 0), "inputs"},
    {"ps_2_a", inputs(8, 2), inputs(1, 3), "inputs"},
    {"ps_3_0", inputs(8, 2), inputs(8, 3), "inputs"},
    {"ps_3_0", "float4 main(float4 t : TEXCOORD15) : COLOR { return t; }",
     "float4 main(float4 t : TEXCOORD16) : COLOR { return t; }", "0 to 15"},
    {"vs_2_0", outputs(8), outputs(9), "semantic"},
    {"vs_3_0", outputs(11), outputs(12), "outputs"},
    {"ps_2_0", temporaries(11), temporaries(13), "temporary registers"},
    {"ps_2_a", temporaries(21), temporaries(23), "temporary registers"},
    {"ps_3_0", turns(4096), turns(65536), "turns more than 4096 times"},
};

}  // namespace

TEST(HlslLimits, AreThoseOfTheProfile) {
    for (const Limit& limit : limits) {
        const ShaderRunner fits(limit.fits, limit.profile);
        EXPECT_TRUE(fits.compiled()) << limit.profile << ' ' << limit.message << ": " << fits.messages();
        const ShaderRunner exceeds(limit.exceeds, limit.profile);
        EXPECT_FALSE(exceeds.compiled()) << limit.profile << ' ' << limit.message;
        // Without this a mistake in the generated text would pass for a limit that works.
        EXPECT_NE(exceeds.messages().find(limit.message), std::string::npos)
            << limit.profile << ' ' << exceeds.messages();
    }
}

// One compilation asks only whether the text is right, and what it reads.
TEST(HlslLimits, DoNotCountWithoutValidation) {
    // 600 steps, 230 constants and 34 inputs are each more than ps_3_0 gets through with
    // validation, as the table above shows.
    for (const std::string& text : {arithmetic(600), samplers(16), constants(230), inputs(16, 18), chain(20)}) {
        const ShaderRunner shader(text, "ps_3_0", D3DXSHADER_SKIPVALIDATION);
        EXPECT_TRUE(shader.compiled()) << shader.messages();
    }
    // Skipping validation lifts the limits only; an unknown name is still an error.
    EXPECT_FALSE(ShaderRunner("float4 main() : COLOR { return x; }", "ps_3_0", D3DXSHADER_SKIPVALIDATION).compiled());
    const ShaderRunner many(inputs(16, 18), "ps_3_0", D3DXSHADER_SKIPVALIDATION);
    // The D3DX function is not told the size of the array and expects room for this many.
    D3DXSEMANTIC semantics[MAXD3DXSEMANTICS];
    UINT count = 0;
    ASSERT_EQ(D3DXGetShaderInputSemantics(many.tokens().data(), semantics, &count), D3D_OK);
    ASSERT_EQ(count, 34u);
    // Texture coordinates take entries 0 to 15 and the 18 colors 16 to 33, so the last is COLOR17.
    // The count is asserted first because entries beyond it are never filled.
    EXPECT_EQ(semantics[33].UsageIndex, 17u);
}

// What nobody reads is gone before anything is counted.
TEST(HlslLimits, CountOnlyWhatIsUsed) {
    // 40 samplers and constants are declared and 16 of each used in the text, but only r3 and r5
    // reach the result. Two reads, a multiplication, a multiplication with addition and a move
    // make the 5 instructions allowed below.
    const std::string text = repeat(40, "sampler s#; float4 c#;") +
                             "struct In { half2 t[16] : TEXCOORD0; }; float4 used(In i) { float4 r = 0;" +
                             repeat(16, "float4 r# = tex2D(s#, i.t[#]) * c#;") +
                             "return r3 + r5; } float4 main(In i) : COLOR { return used(i); }";
    const ShaderRunner shader(text, "ps_2_0");
    ASSERT_TRUE(shader.compiled()) << shader.messages();
    EXPECT_LE(shader.instructions(), 5);
    EXPECT_EQ(shader.constant("s4"), nullptr);
    // Registers are given out without gaps to what remains, so s3 and s5 move down to 0 and 1.
    EXPECT_EQ(shader.constant("s3")->registerIndex, 0);
    EXPECT_EQ(shader.constant("s5")->registerIndex, 1);
}

// Passes of one object meet at the same depth only when each of them computes the position alike, to the last bit.
TEST(HlslPosition, IsTheSameInAllShaders) {
    // The first entry of each list is the reference for the others, so only texts that should
    // agree belong together.
    const std::vector<std::pair<const char*, const char*>> rigid = {
        {"position.vs", "vs_1_1"}, {"depth.vs", "vs_1_1"},   {"depth.vs", "vs_3_0"},
        {"diffuse.vs", "vs_2_0"},  {"diffuse.vs", "vs_3_0"}, {"shadow_receiver.vs", "vs_2_a"},
    };
    const std::vector<std::pair<const char*, const char*>> skinned = {
        {"position_skinned.vs", "vs_2_0"}, {"depth_skinned.vs", "vs_2_a"},   {"depth_skinned.vs", "vs_3_0"},
        {"diffuse_skinned.vs", "vs_2_0"},  {"diffuse_skinned.vs", "vs_3_0"},
    };
    std::mt19937 random(7);
    std::uniform_real_distribution<float> number(-3, 3);
    const auto four = [&] {
        return ShaderRunner::Float4{number(random), number(random), number(random), number(random)};
    };
    for (const auto& family : {rigid, skinned}) {
        std::vector<ShaderRunner> shaders;
        for (const auto& [file, profile] : family) {
            shaders.emplace_back(readShader(std::string("generated/") + file), profile);
            ASSERT_TRUE(shaders.back().compiled()) << file << ' ' << shaders.back().messages();
        }
        for (int round = 0; round < 20; ++round) {
            // Drawn once per round, outside the loop over the shaders, so that all of them compute
            // from exactly the same numbers.
            const std::vector<ShaderRunner::Float4> transform = {four(), four(), four(), four()}, scale = {four()};
            std::vector<ShaderRunner::Float4> bones;
            for (int i = 0; i < 8; ++i) bones.push_back(four());
            const ShaderRunner::Float4 position = four(), weights = {0.4f, 0.3f, 0.2f, 0.1f};
            for (ShaderRunner& shader : shaders) {
                shader.set("FullTransform", transform);
                shader.set("TransformProviderScaleMI", scale);
                shader.set("TransformProviderBones", bones);
                shader.setInput(D3DDECLUSAGE_POSITION, 0, position);
                shader.setInput(D3DDECLUSAGE_BLENDWEIGHT, 0, weights);
                shader.setInput(D3DDECLUSAGE_BLENDINDICES, 0, {3, 0, 2, 1});
            }
            const auto expected = shaders[0].run(D3DDECLUSAGE_POSITION);
            for (size_t i = 1; i < shaders.size(); ++i) {
                // Compared without tolerance: multiplying and adding in another order could
                // already change the last bit.
                EXPECT_EQ(shaders[i].run(D3DDECLUSAGE_POSITION), expected)
                    << family[i].first << ' ' << family[i].second;
            }
        }
    }
}

/*
 * Compiles HLSL shaders, runs them in ShaderRunner and compares their outputs with given numbers.
 * The table of effects drives the first test: a row is compiled, held against its instruction
 * limit, given its default constants and then its own constants, inputs and texture, and run for
 * one output. Textures are functions of sampler and place, which lets many of the expected values
 * be worked out by hand. The tests after it cover matrices stored in rows, sums over many texels,
 * the swizzles in the generated instructions and the numbering of inputs in structs and arrays.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <set>

#include "shaderrunner.h"

// Shaders as people write them for games, each for the profile that it was written for.
namespace {

using Float4 = ShaderRunner::Float4;

// It equals its transpose, so it serves whether a shader keeps its matrices in rows or in columns.
const std::vector<Float4> identity = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

struct Effect {
    const char* file;
    const char* profile;
    int instructions;  // the most that it may take
    // Called after useDefaults, so what it sets replaces the shader's own initial values, and
    // constants that it leaves alone keep them.
    void (*prepare)(ShaderRunner&);
    Float4 value;
    // The output to compare. Pixel shaders and lit.vs give a colour; the other vertex shaders name
    // D3DDECLUSAGE_POSITION at the end of their row.
    uint8_t usage = D3DDECLUSAGE_COLOR;
};

// Texture coordinates, the first one at least.
void at(ShaderRunner& shader, float x, float y) {
    shader.setInput(D3DDECLUSAGE_TEXCOORD, 0, {x, y, 0, 1});
}

const Effect effects[] = {
    {"bloom_bright.ps",
     "ps_2_0",
     8,
     [](ShaderRunner& shader) {
         shader.setTexture([](unsigned, const Float4&) { return Float4{0.8f, 0.8f, 0.8f, 1}; });
     },
     {0.48f, 0.48f, 0.48f, 1}},
    // A slope stays what it is; the weights sum up to a little less than 1.
    {"blur_gauss.ps",
     "ps_2_0",
     39,
     [](ShaderRunner& shader) {
         // Blue is 1 everywhere, so the blue that comes out is the sum of the weights, 0.998975.
         // Red and green are the place itself: 0.5 and 0.25 times that sum give 0.4994875 and
         // 0.2497437, which holds only if the samples lie evenly around the place.
         shader.setTexture([](unsigned, const Float4& place) { return Float4{place[0], place[1], 1, 0}; });
         shader.set("PixelSize", {{0.01f, 0.02f, 0, 0}});
         at(shader, 0.5f, 0.25f);
     },
     {0.4994875f, 0.2497437f, 0.998975f, 0}},
    {"old_film.ps",
     "ps_2_0",
     33,
     [](ShaderRunner& shader) {
         // The expected colour is 0.362 times 1.2, 1 and 0.8. 0.362 is the brightness of this
         // texel with the usual weights: 0.3 * 0.2 + 0.59 * 0.4 + 0.11 * 0.6. Alpha comes through
         // unchanged.
         shader.setTexture([](unsigned, const Float4&) { return Float4{0.2f, 0.4f, 0.6f, 0.8f}; });
         shader.set("c0", {{1, 0, 0, 0}});
         shader.setInput(D3DDECLUSAGE_COLOR, 0, {1, 1, 1, 1});
         at(shader, 0.5f, 0.5f);
     },
     {0.4344f, 0.362f, 0.2896f, 0.8f}},
    // Twice the place as brightness: the difference over two steps, eight times.
    {"edges.ps",
     "ps_2_0",
     43,
     [](ShaderRunner& shader) {
         shader.setTexture([](unsigned, const Float4& place) {
             return Float4{place[0] * 2, place[0] * 2, place[0] * 2, 1};
         });
         shader.set("Step", {{0.01f, 0.01f, 0, 0}});
         at(shader, 0.25f, 0.5f);
     },
     {0.42f, 0.42f, 0.42f, 1}},
    {"sun_rays.ps",
     "ps_3_0",
     26,
     [](ShaderRunner& shader) {
         // With one colour everywhere, the outcome is that colour times a single factor, about
         // 2.283 in each channel: 0.5 becomes 1.1415 and 0.25 becomes 0.5708. The green of 0 must
         // stay 0.
         shader.setTexture([](unsigned, const Float4&) { return Float4{0.5f, 0, 1, 0.25f}; });
         at(shader, 0.25f, 0.5f);
     },
     {1.1415141f, 0, 2.2830283f, 0.5707571f}},
    // Far from the focus only what is far as well comes in: the neighbours on the left.
    {"depth_blur.ps",
     "ps_2_a",
     94,
     [](ShaderRunner& shader) {
         // Sampler 0 holds the scene and the other one the depth. The left half, with the centre
         // at 0.5 included, is far and has a red of 0.75; the right half is near and has a red of
         // 9. A single neighbour from the right with some weight would lift the result well above
         // 0.75.
         shader.setTexture([](unsigned sampler, const Float4& place) {
             const bool left = place[0] <= 0.5f;
             return sampler ? Float4{left ? 1.0f : 0.0f, 0, 0, 0} : Float4{left ? 0.75f : 9.0f, 1, 0, 1};
         });
         shader.set("FocusAndSize", {{0, 0.5f, 0.01f, 0.01f}});
         at(shader, 0.5f, 0.5f);
     },
     {0.75f, 1, 0, 1}},
    {"hue.ps",
     "ps_2_0",
     32,
     [](ShaderRunner& shader) {
         // Grey has no hue, so a turn by any amount must give it back; this catches a rotation
         // that changes brightness.
         shader.setTexture([](unsigned, const Float4&) { return Float4{0.5f, 0.5f, 0.5f, 1}; });
         shader.set("Turn", {{0.3f, 0, 0, 0}});
     },
     {0.5f, 0.5f, 0.5f, 1}},
    {"hue.ps",
     "ps_2_0",
     32,
     [](ShaderRunner& shader) {
         shader.setTexture([](unsigned, const Float4&) { return Float4{0.75f, 0.25f, 0.25f, 0}; });
         // A third of a turn takes red to green: 0.75 moves from the first channel to the second
         // and the two channels of 0.25 fill the rest. The alpha of 0 stays.
         shader.set("Turn", {{1 / 3.0f, 0, 0, 0}});
     },
     {0.25f, 0.75f, 0.25f, 0}},
    {"bumped.ps",
     "ps_2_0",
     31,
     [](ShaderRunner& shader) {
         // Sampler 1 gives (0.5, 0.5, 1), which in the usual packing of normals, doubled less 1,
         // is (0, 0, 1), a flat surface. Sampler 2 answers with the very coordinates that it is
         // asked for, so the direction of the lookup enters the colour.
         shader.setTexture([](unsigned sampler, const Float4& place) {
             return sampler == 0   ? Float4{0.2f, 0.4f, 0.6f, 0.5f}
                    : sampler == 1 ? Float4{0.5f, 0.5f, 1, 0}
                                   : Float4{place[0], place[1], place[2], 0};
         });
         shader.setInput(D3DDECLUSAGE_TEXCOORD, 1, {0, 0, 2, 0});
         shader.setInput(D3DDECLUSAGE_TEXCOORD, 2, {0, 0, 3, 0});
     },
     {0.7f, 0.9f, 1.35f, 1}},
    {"relief.ps",
     "ps_3_0",
     33,
     [](ShaderRunner& shader) {
         shader.setTexture([](unsigned, const Float4&) { return Float4{0.5f, 0, 0, 0}; });
         shader.setInput(D3DDECLUSAGE_TEXCOORD, 1, {1, 0, 1, 0});
         at(shader, 0.25f, 0.5f);
     },
     {0.3f, 0.5f, 0.5f, 16}},
    // A material with a refracted scene, a mirrored sky and highlights, as the renderer writes it.
    {"generated/water.ps",
     "ps_3_0",
     65,
     [](ShaderRunner& shader) {
         // The texel depends on the sampler (blue) and on both coordinates (green and alpha), so
         // mixing up two samplers or swapping x and y changes the outcome.
         shader.setTexture([](unsigned sampler, const Float4& place) {
             return Float4{0.5f, 0.25f + place[0] * 0.25f, static_cast<float>(sampler) * 0.125f,
                           0.5f + place[1] * 0.25f};
         });
         // Nine interpolators with different y and w, so that reading a neighbouring one gives
         // another value.
         for (uint8_t i = 0; i < 9; ++i) {
             shader.setInput(D3DDECLUSAGE_TEXCOORD, i, {0.5f, i * 0.1f, 0.25f, 0.2f + i * 0.1f});
         }
         shader.setInput(D3DDECLUSAGE_COLOR, 0, {0.9f, 0.8f, 0.7f, 1});
         shader.set("FloatValue1", {{0.5f, 0, 0, 0}});
         shader.set("FloatValue2", {{4, 0, 0, 0}});
         shader.set("FogColor", {{0.5f, 0.6f, 0.7f, 0.5f}});
     },
     {0.2501625f, 0.1191849f, 0.1465129f, 0.5f}},
    {"lit.vs",
     "vs_2_0",
     70,
     [](ShaderRunner& shader) {
         // Each lamp takes three rows: place or direction, with w 0 for the sun and 1 for a lamp;
         // colour; and range in x. At a range of 10, the lamp at distance 10 adds nothing and the
         // one at distance 5 adds half of its blue, 0.25. With the sun's (0.5, 0.25, 0) that is
         // (0.5, 0.25, 0.25), and the expected colour lies 0.1 above it in each channel.
         for (const char* matrix : {"World", "View", "Projection", "NormalMatrix"}) shader.set(matrix, identity);
         // The sun from the front, a lamp at the edge of its range, and one at half of it.
         shader.set("Lamps", {{0, 0, 1, 0},
                              {0.5f, 0.25f, 0, 0},
                              {1, 0, 0, 0},
                              {0, 0, 10, 1},
                              {1, 1, 1, 0},
                              {10, 0, 0, 0},
                              {0, 0, 5, 1},
                              {0, 0, 0.5f, 0},
                              {10, 0, 0, 0}});
         shader.setInput(D3DDECLUSAGE_NORMAL, 0, {0, 0, 3, 0});
     },
     {0.6f, 0.35f, 0.35f, 1}},
    {"world_normal.ps",
     "ps_2_0",
     8,
     [](ShaderRunner& shader) {
         // The three vectors below are the axes in another order, so the components of the texel
         // only change places: 0.9 goes along (0, 1, 0) to green, 0.4 along (0, 0, 1) to blue and
         // 0.75 along (1, 0, 0) to red.
         shader.setTexture([](unsigned, const Float4&) { return Float4{0.9f, 0.4f, 0.75f, 1}; });
         shader.setInput(D3DDECLUSAGE_TEXCOORD, 1, {0, 1, 0, 0});
         shader.setInput(D3DDECLUSAGE_TEXCOORD, 2, {0, 0, 1, 0});
         shader.setInput(D3DDECLUSAGE_TEXCOORD, 3, {1, 0, 0, 0});
     },
     {0.75f, 0.9f, 0.4f, 1}},
    // Half of the weight on a bone that moves by 2, half on one that does nothing.
    {"blended_bones.vs",
     "vs_2_0",
     22,
     [](ShaderRunner& shader) {
         shader.set("ViewProjection", identity);
         // Three rows for each bone, with the translation in w. The second bone moves x by 2, and
         // as the last two of the four equal weights point to it, x becomes 1 + 0.5 * 2 = 2.
         shader.set("Bones", {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {1, 0, 0, 2}, {0, 1, 0, 0}, {0, 0, 1, 0}});
         shader.setInput(D3DDECLUSAGE_POSITION, 0, {1, 2, 3, 1});
         shader.setInput(D3DDECLUSAGE_BLENDWEIGHT, 0, {0.25f, 0.25f, 0.25f, 0.25f});
         shader.setInput(D3DDECLUSAGE_BLENDINDICES, 0, {0, 0, 1, 1});
     },
     {2, 2, 3, 1},
     D3DDECLUSAGE_POSITION},
    // The same, with a matrix for each bone.
    {"skinned.vs",
     "vs_2_0",
     49,
     [](ShaderRunner& shader) {
         shader.set("ViewProjection", identity);
         shader.set("Bones", {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {1, 0, 0, 2}, {0, 1, 0, 0}, {0, 0, 1, 0}});
         shader.setInput(D3DDECLUSAGE_POSITION, 0, {1, 2, 3, 1});
         // The fourth weight is given as 0, but the expected x of 2 needs half of the weight on
         // the second bone. The shader therefore has to take the last weight as what the others
         // leave: 1 - 0.75 = 0.25.
         shader.setInput(D3DDECLUSAGE_BLENDWEIGHT, 0, {0.25f, 0.25f, 0.25f, 0});
         // Indices arrive here as a colour would, as bytes divided by 255, so the shader has to
         // scale them back before it picks a bone.
         shader.setInput(D3DDECLUSAGE_BLENDINDICES, 0, {0, 0, 1 / 255.0f, 1 / 255.0f});
     },
     {2, 2, 3, 1},
     D3DDECLUSAGE_POSITION},
    // A quarter of the weight on a bone that moves by 2.
    {"effect_file.vs",
     "vs_1_1",
     35,
     [](ShaderRunner& shader) {
         shader.set("ViewProjection", identity);
         shader.set("Bones", {{1, 0, 0, 2}, {0, 1, 0, 0}, {0, 0, 1, 0}, {1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}});
         shader.setInput(D3DDECLUSAGE_POSITION, 0, {1, 2, 3, 1});
         shader.setInput(D3DDECLUSAGE_NORMAL, 0, {0, 0, 5, 0});
         // The 0.75 that is left belongs to the second bone, which does nothing: x is 1 + 0.25 * 2
         // = 1.5. If that rest were lost, y and z would shrink to a quarter as well.
         shader.setInput(D3DDECLUSAGE_BLENDWEIGHT, 0, {0.25f, 0, 0, 0});
         shader.setInput(D3DDECLUSAGE_BLENDINDICES, 0, {0, 1 / 255.0f, 0, 0});
     },
     {1.5f, 2, 3, 1},
     D3DDECLUSAGE_POSITION},
    // Moved by 2, doubled, and x and y change places.
    {"three_matrices.vs",
     "vs_1_1",
     43,
     [](ShaderRunner& shader) {
         // The point goes from (1, 2, 3) to (3, 2, 3), then to (6, 4, 6), and ends as (4, 6, 6).
         // Any other order of the three matrices gives a different point.
         shader.set("World", {{1, 0, 0, 2}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}});
         shader.set("View", {{2, 0, 0, 0}, {0, 2, 0, 0}, {0, 0, 2, 0}, {0, 0, 0, 1}});
         shader.set("Projection", {{0, 1, 0, 0}, {1, 0, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}});
         shader.setInput(D3DDECLUSAGE_POSITION, 0, {1, 2, 3, 1});
     },
     {4, 6, 6, 1},
     D3DDECLUSAGE_POSITION},
    {"waves.vs",
     "vs_2_0",
     62,
     [](ShaderRunner& shader) {
         shader.set("worldViewProj", identity);
         shader.set("waveSpeed", {{1, 1, 3, 0}});
         shader.set("waveHeight", {{1, 2, 4, 8}});
         shader.set("time", {{1.5707963f, 0, 0, 0}});
         shader.setInput(D3DDECLUSAGE_POSITION, 0, {1, 2, 3, 1});
     },
     {1, 1, 3, 1},
     D3DDECLUSAGE_POSITION},
    {"grass.vs",
     "vs_1_1",
     31,
     [](ShaderRunner& shader) {
         shader.set("mViewProj", identity);
         shader.set("vRight", {{1, 0, 0, 0}});
         shader.set("vUp", {{0, 1, 0, 0}});
         // An x of half pi, where the sine is 1 and the cosine 0.
         shader.setInput(D3DDECLUSAGE_POSITION, 0, {1.5707963f, 0, 0, 1});
         at(shader, 1, 0);
     },
     {2.5707963f, 1, 0, 1},
     D3DDECLUSAGE_POSITION},
};

}  // namespace

TEST(HlslEffects, FitTheirProfileAndGiveTheirValues) {
    for (const Effect& effect : effects) {
        ShaderRunner shader(readShader(effect.file), effect.profile);
        // A failed compile ends the whole test, as there is no program to run; a limit that is
        // exceeded or a value that is off is noted and the loop goes on.
        ASSERT_TRUE(shader.compiled()) << effect.file << '\n' << shader.messages();
        EXPECT_LE(shader.instructions(), effect.instructions) << effect.file;
        shader.useDefaults();
        effect.prepare(shader);
        const Float4 value = shader.run(effect.usage);
        for (size_t i = 0; i < 4; ++i)
            EXPECT_NEAR(value[i], effect.value[i], 0.0005f) << effect.file << " [" << i << ']';
    }
}

TEST(HlslEffects, MultiplyMatricesThatLieInRowsAsQuickly) {
    ShaderRunner shader("#pragma pack_matrix(row_major)\n" + readShader("three_matrices.vs"), "vs_1_1");
    ASSERT_TRUE(shader.compiled()) << shader.messages();
    EXPECT_LE(shader.instructions(), 44);
    // Now the constants hold rows instead of columns, so the same World as in the table is written
    // transposed, with its 2 in the last row. View and Projection equal their transposes and stay
    // as they were, and the result must be the same point.
    shader.set("World", {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {2, 0, 0, 1}});
    shader.set("View", {{2, 0, 0, 0}, {0, 2, 0, 0}, {0, 0, 2, 0}, {0, 0, 0, 1}});
    shader.set("Projection", {{0, 1, 0, 0}, {1, 0, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}});
    shader.setInput(D3DDECLUSAGE_POSITION, 0, {1, 2, 3, 1});
    EXPECT_EQ(shader.run(D3DDECLUSAGE_POSITION), (Float4{4, 6, 6, 1}));
}

// A sum over 1024 texels is more than can be unrolled; one over 32 is exactly what the oldest profile reads.
TEST(HlslEffects, SumsOverManyTexels) {
    ShaderRunner sum(readShader("skylight_sum.ps"), "ps_3_0");
    ASSERT_TRUE(sum.compiled()) << sum.messages();
    // Red counts the fetches, and green and blue add up the places. With 32 steps of 1/32 from 0
    // to 31/32 the mean is 15.5/32, and 1024 times that is 496. Samples at texel centres would
    // give 512.
    sum.setTexture([](unsigned, const Float4& place) { return Float4{1, place[0], place[1], 0}; });
    sum.set("Texel", {{1 / 32.0f, 1 / 32.0f, 0, 0}});
    const Float4 total = sum.run();
    EXPECT_FLOAT_EQ(total[0], 1024);
    EXPECT_FLOAT_EQ(total[1], 496);
    EXPECT_FLOAT_EQ(total[2], 496);

    ShaderRunner blocks(readShader("skylight_blocks.ps"), "ps_2_0");
    ASSERT_TRUE(blocks.compiled()) << blocks.messages();
    // The numbers agree with a grid of 4 by 4 places in which each texel of sampler 0 is
    // multiplied by the 2 of the other one. Red is 16 * 1 * 2 = 32; x has a mean of 0.375, so 16 *
    // 0.375 * 2 = 12; y, with steps twice as large, gives 24.
    blocks.setTexture([](unsigned sampler, const Float4& place) {
        return sampler ? Float4{2, 0, 0, 0} : Float4{1, place[0], place[1], 0};
    });
    blocks.set("Texel", {{0.25f, 0.5f, 0, 0}});
    const Float4 block = blocks.run();
    EXPECT_FLOAT_EQ(block[0], 32);
    EXPECT_FLOAT_EQ(block[1], 12);
    EXPECT_FLOAT_EQ(block[2], 24);
}

// Other readers of the format insist on it.
TEST(HlslInstructions, NameTheOneComponentThatTheyRead) {
    for (const char* profile : {"vs_1_1", "vs_2_0", "ps_2_0", "ps_3_0"}) {
        const std::string result = profile[0] == 'v' ? "POSITION" : "COLOR";
        const ShaderRunner shader("float4 main(float4 t : TEXCOORD0) : " + result +
                                      "{ return rsqrt(t) + exp2(t) * log2(t) + sin(t.x) / t.y; }",
                                  profile);
        ASSERT_TRUE(shader.compiled()) << shader.messages();
        int found = 0;
        for (const shader::Instruction& instruction : shader.program().instructions) {
            using enum shader::Opcode;
            const shader::Opcode opcode = instruction.opcode;
            // These opcodes compute from one scalar, so all four places of the swizzle have to
            // name the same component.
            if (opcode != rcp && opcode != rsq && opcode != exp && opcode != log && opcode != sincos) continue;
            ++found;
            const uint8_t swizzle = instruction.sources[0].swizzle;
            for (int i = 1; i < 4; ++i) EXPECT_EQ(shader::swizzled(swizzle, i), shader::swizzled(swizzle, 0));
        }
        // Reciprocal root, power and logarithm of four components take 12 instructions and the
        // division one more. The sine may add another, but vs_1_1 has no sincos, so 13 is what can
        // be asked of all profiles.
        EXPECT_GE(found, 13) << profile;
    }
}

// What had to go aside, for an instruction reads two constants, is read again by a neighbour.
TEST(HlslInstructions, ReadInTheOrdersThatTheProfileHas) {
    const ShaderRunner shader("float4 a, b; float4 main() : COLOR { return a.x * b.xzxz + float4(1, 1, 3, 3); }",
                              "ps_2_0");
    ASSERT_TRUE(shader.compiled()) << shader.messages();
    using shader::makeSwizzle;
    // The swizzles that ps_2_0 allows on a source: none, one component repeated, yzxw, zxyw and
    // wzyx. The b.xzxz of the shader is not among them, so the compiler has to put it together
    // from several instructions.
    const std::set<uint8_t> known = {makeSwizzle(0, 1, 2, 3), makeSwizzle(0, 0, 0, 0), makeSwizzle(1, 1, 1, 1),
                                     makeSwizzle(2, 2, 2, 2), makeSwizzle(3, 3, 3, 3), makeSwizzle(1, 2, 0, 3),
                                     makeSwizzle(2, 0, 1, 3), makeSwizzle(3, 2, 1, 0)};
    for (const shader::Instruction& instruction : shader.program().instructions) {
        for (const shader::Source& source : instruction.sources) EXPECT_TRUE(known.contains(source.swizzle));
    }
}

TEST(HlslInputs, CountOnThroughStructsAndArrays) {
    ShaderRunner shader(
        "struct Pair { float2 a, b; }; float4 main(Pair p : TEXCOORD1, float2x2 m[2] : TEXCOORD3) : COLOR"
        "{ return float4(p.a.x, p.b.x, m[0][1].x, m[1][0].x); }",
        "ps_2_0");
    ASSERT_TRUE(shader.compiled()) << shader.messages();
    // Each coordinate carries its own number in x. The struct takes 1 and 2, and the matrices take
    // one index for each row, 3 and 4, then 5 and 6. So m[0][1] reads 4 and m[1][0] reads 5.
    for (uint8_t i = 0; i < 8; ++i) shader.setInput(D3DDECLUSAGE_TEXCOORD, i, {i * 1.0f, 0, 0, 0});
    EXPECT_EQ(shader.run(), (Float4{1, 2, 4, 5}));
}

/*
 * Checks the translation of Direct3D shader assembly to GLSL by drawing with the result. Program
 * text goes through assemble and a translate function, and OpenGlRunner::run then draws with the
 * pair of shaders and hands back the pixels to compare. Vertices, texels and constants travel in a
 * Draw, so the tests share no state. Where the two stages might not fit, the vertex shader is made
 * from the pixel shader's interpolator mask or is told which interpolators it has to add. The last
 * two tests look at error texts and at whether OpenGL compiles the samples.
 */
#include "shader/glsl.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>

#include "openglrunner.h"
#include "samples.h"
#include "shader/assembly.h"

using namespace shader;

using Float4 = OpenGlRunner::Float4;

namespace {

// Two triangles over the whole target, in pixels, and texture coordinates from 0 to 1 over them.
constexpr std::array<Float4, 6> cover(float width, float height) {
    // Direct3D 9 puts pixel centres on whole numbers, so the edges of the target lie half a pixel
    // before them. A width of 2 gives corners at -0.5 and 1.5, with the centres 0 and 1 between
    // them; corners at 0 and 2 would shift the texture by half a texel.
    const Float4 a{-0.5, -0.5, 0, 1}, b{-0.5, height - 0.5f, 0, 1}, c{width - 0.5f, height - 0.5f, 0, 1},
        d{width - 0.5f, -0.5, 0, 1};
    return {a, b, c, a, c, d};
}
constexpr std::array<Float4, 6> unitSquare = {Float4{0, 0, 0, 1}, {0, 1, 0, 1}, {1, 1, 0, 1},
                                              {0, 0, 0, 1},       {1, 1, 0, 1}, {1, 0, 0, 1}};

}  // namespace

TEST(GlslTranslation, DrawsATextureOneToOneFromPixelCoordinates) {
    const auto pixel = translatePixelShader(*assemble("ps_1_1\ntex t0\nmov r0, t0"));
    ASSERT_TRUE(pixel);
    const GlslShader vertex = makePassThroughVertexShader(pixel->interpolators, ~0u);
    OpenGlRunner::Draw draw{.width = 2, .height = 2, .attributes = {{0, cover(2, 2)}, {1, unitSquare}}};
    draw.texels = {Float4{1, 2, 3, 4}, {5, 6, 7, 8}, {11, 12, 13, 14}, {21, 22, 23, 24}};
    // The four texels differ in each channel, so a flipped axis or an offset of one texel shows up
    // as a wrong order of pixels.
    EXPECT_EQ(OpenGlRunner().run(vertex, *pixel, draw), std::vector(draw.texels.begin(), draw.texels.end()));
}

// The renderer's own shaders, of three models, in the pairs that it draws with.
TEST(GlslTranslation, DrawsWithVertexAndPixelShadersOfDifferentModels) {
    constexpr std::string_view transform =
        "vs_1_1\ndcl_position v0\ndcl_texcoord v1\ndcl_normal v2\n"
        "dp4 oPos.x, v0, c0\ndp4 oPos.y, v0, c1\ndp4 oPos.z, v0, c2\n"
        "dp4 oPos.w, v0, c3\n";
    // With the constants set below, the normal (0, 0, 1) against -c6 gives 0.5, and 0.5 * (1, 2,
    // 3) + (1, 1, 1) is (1.5, 2, 2.5). Only xyz of oT0 is written, yet the pixel shader reads all
    // of it: the case expects 1 in w.
    constexpr std::string_view light =
        "def c7, 0, 0, 0, 0\ndp3 r0.x, v2, -c6\nmax r0.x, r0.x, c7.x\nmov r1, c4\n"
        "mad oT0.xyz, r0.x, c5, r1";
    const struct {
        std::string_view vertex, pixel;
        Float4 color;
    } cases[] = {
        {"", "ps_2_0\nmov r0, c0\nmov oC0, r0", {0.5, 2, 4, 1}},
        {light, "ps_2_0\ndcl t0\nmov r0, t0\nmov oC0, r0", {1.5, 2, 2.5, 1}},
        {"mov oT0, v1", "ps_1_1\ntex t0\nmov r0, t0", {1, 2, 3, 4}},
        {"mov oT0, v1", "ps_1_1\ntex t0\nmul r0, t0, c0", {0.5, 4, 12, 4}},
        {"mov oT0, v1",
         "ps_2_0\ndcl t0.xy\ndcl_2d s0\ntexld r0, t0, s0\nmul_pp r0, r0, c0\nmov oC0, r0",
         {0.5, 4, 12, 4}},
        {"mov oT0, v1", "ps_3_0\ndcl_texcoord v3\nmov oC0, v3", {0.5, 0.25, 0, 1}},
        {"mov oD0, c5", "ps_3_0\ndcl_color v0\nmov oC0, v0", {1, 1, 1, 0}},  // clamped on the way
    };
    OpenGlRunner::Draw draw;
    // A triangle that reaches from -2 to 6 covers the whole clip space from -1 to 1, since its
    // long side runs along x + y = 4. The three vertices that are left out are zero and make a
    // triangle without area.
    draw.attributes = {{0, {Float4{-2, -2, 0, 1}, {-2, 6, 0, 1}, {6, -2, 0, 1}}}, {1, {}}, {2, {}}};
    draw.attributes[1].second.fill({0.5, 0.25, 0, 1});
    draw.attributes[2].second.fill({0, 0, 1, 1});
    draw.texels.fill({1, 2, 3, 4});
    // An identity matrix in c0 to c3, so that the four dp4 of the shared transform leave the
    // position as it is.
    for (int i = 0; i < 4; ++i) draw.vertexConstants.floats[i][i] = 1;
    std::ranges::copy(Float4{1, 1, 1, 1}, draw.vertexConstants.floats[4]);
    std::ranges::copy(Float4{1, 2, 3, 0}, draw.vertexConstants.floats[5]);
    std::ranges::copy(Float4{0, 0, -0.5, 0}, draw.vertexConstants.floats[6]);
    std::ranges::copy(Float4{0.5, 2, 4, 1}, draw.pixelConstants.floats[0]);
    for (const auto& [vertexText, pixelText, color] : cases) {
        const auto vertex = translateVertexShader(*assemble(std::string(transform) + std::string(vertexText)));
        const auto pixel = translatePixelShader(*assemble(pixelText));
        ASSERT_TRUE(vertex && pixel);
        EXPECT_EQ(OpenGlRunner().run(*vertex, *pixel, draw), std::vector{color}) << vertexText << "\n" << pixelText;
    }
}

TEST(GlslTranslation, GivesAValueToWhatTheVertexShaderLeavesOut) {
    const Program vertexProgram = *assemble("vs_2_0\ndcl_position v0\nmov oPos, v0\nmov oT0.x, v0");
    const auto pixel = translatePixelShader(
        *assemble("ps_3_0\ndcl_texcoord v0\ndcl_color v1\ndcl_texcoord7 v2\nadd r0, v0, v1\nadd oC0, r0, v2"));
    const auto alone = translateVertexShader(vertexProgram);
    ASSERT_TRUE(alone && pixel);
    // The vertex shader writes oT0 alone, while the pixel shader also reads a colour and
    // texcoord7. Those two bits remain, and the second translation has to give them values.
    const uint32_t missing = pixel->interpolators & ~alone->interpolators;
    EXPECT_EQ(std::popcount(missing), 2);
    const auto vertex = translateVertexShader(vertexProgram, missing);
    OpenGlRunner::Draw draw;
    draw.attributes = {{0, {Float4{-2, -2, 0, 1}, {-2, 6, 0, 1}, {6, -2, 0, 1}}}};
    const auto pixels = OpenGlRunner().run(*vertex, *pixel, draw);
    EXPECT_EQ(pixels[0][1], 1) << "(x, 0, 0, 1) + white + (0, 0, 0, 1)";
    EXPECT_EQ(pixels[0][3], 3);
}

TEST(GlslTranslation, TestsAlphaWithEveryFunction) {
    const auto pixel = translatePixelShader(*assemble("ps_2_0\nmov oC0, c0"), {.alphaTest = true});
    const GlslShader vertex = makePassThroughVertexShader(pixel->interpolators, 0);
    for (uint32_t function = D3DCMP_NEVER; function <= D3DCMP_ALWAYS; ++function) {
        for (const int alpha : {99, 100, 101}) {
            // In the order of the D3DCMP values, which start at 1 for D3DCMP_NEVER; hence the
            // index function - 1 below. The alphas lie just below, at and just above the reference
            // of 100.
            const bool passes[] = {false, alpha<100, alpha == 100, alpha <= 100, alpha> 100, alpha != 100, alpha >= 100,
                                   true};
            OpenGlRunner::Draw draw{.attributes = {{0, cover(1, 1)}}};
            draw.pixelConstants.floats[0][3] = static_cast<float>(alpha) / 255;
            draw.pixelConstants.alphaReference = 100;
            draw.pixelConstants.alphaPasses = function - 1;
            // The shader writes c0, whose red is 0, so a red of 0 means that the pixel passed.
            // This relies on the runner clearing the target to another red.
            const bool drawn = OpenGlRunner().run(vertex, *pixel, draw)[0][0] == 0;
            EXPECT_EQ(drawn, passes[function - 1]) << function << " of " << alpha;
        }
    }
}

TEST(GlslTranslation, RefusesWhatNoDeviceCouldRun) {
    const struct {
        std::string_view program, error;
    } cases[] = {
        {"ps_2_0\nmov r12, c0\nmov oC0, r12", "there is no r12"},
        {"ps_2_0\ndcl t0\ntexld r0, t0, s3\nmov oC0, r0", "s3 is not declared"},
        {"ps_1_1\ntex t0\ntexbem t1, t0\nmov r0, t1", "texbem"},
        {"vs_1_1\ndcl_position v0\nmov oPos, v0", "it is for another stage"},
    };
    // The assembler has to accept these programs, as its result is dereferenced at once; it is the
    // translator that must refuse them, and with exactly this text.
    for (const auto& [program, error] : cases) {
        std::string message;
        EXPECT_FALSE(translatePixelShader(*assemble(program), {}, &message));
        EXPECT_EQ(message, error);
    }
}

TEST(GlslTranslation, GivesShadersThatOpenGlAccepts) {
    OpenGlRunner runner;
    for (const std::string_view sample : samplePrograms) {
        std::string messages;
        const auto program = assemble(sample, &messages);
        ASSERT_TRUE(program) << messages;
        const Stage stage = describe(program->model).stage;
        // Texture shaders belong to neither the vertex nor the pixel stage, so there is no
        // translation to try.
        if (stage == Stage::texture) continue;
        const auto shader = stage == Stage::vertex ? translateVertexShader(*program, 0, &messages)
                                                   : translatePixelShader(*program, {.alphaTest = true}, &messages);
        ASSERT_TRUE(shader) << messages << sample;
        EXPECT_TRUE(runner.compiles(*shader, stage)) << sample;
    }
}

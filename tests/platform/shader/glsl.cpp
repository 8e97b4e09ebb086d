#include "shader/glsl.h"

#include <gtest/gtest.h>

#include "openglrunner.h"
#include "samples.h"
#include "shader/assembly.h"

using namespace shader;

using Float4 = OpenGlRunner::Float4;

namespace {

// Two triangles over the whole target, in pixels, and texture coordinates from 0 to 1 over them.
constexpr std::array<Float4, 6> cover(float width, float height) {
    const Float4 a{-0.5, -0.5, 0, 1}, b{-0.5, height - 0.5f, 0, 1}, c{width - 0.5f, height - 0.5f, 0, 1},
        d{width - 0.5f, -0.5, 0, 1};
    return {a, b, c, a, c, d};
}
constexpr std::array<Float4, 6> unitSquare = {Float4{0, 0, 0, 1}, {0, 1, 0, 1}, {1, 1, 0, 1},
                                              {0, 0, 0, 1},       {1, 1, 0, 1}, {1, 0, 0, 1}};

}  // namespace

TEST(GlslTranslation, DrawsATextureOneToOneFromPixelCoordinates) {
    const uint32_t texTokens[] = {0xFFFF0101, 0x42, 0xB00F0000, 0x1, 0x800F0000, 0xB0E40000, 0xFFFF};
    const auto pixel = translatePixelShader(*decode(texTokens));
    ASSERT_TRUE(pixel);
    const GlslShader vertex = makePassThroughVertexShader(pixel->interpolators, ~0u);
    OpenGlRunner::Draw draw{.width = 2, .height = 2, .attributes = {{0, cover(2, 2)}, {1, unitSquare}}};
    draw.texels = {Float4{1, 2, 3, 4}, {5, 6, 7, 8}, {11, 12, 13, 14}, {21, 22, 23, 24}};
    EXPECT_EQ(OpenGlRunner().run(vertex, *pixel, draw), std::vector(draw.texels.begin(), draw.texels.end()));
}

TEST(GlslTranslation, GivesShadersThatOpenGlAccepts) {
    OpenGlRunner runner;
    for (const std::string_view sample : samplePrograms) {
        std::string messages;
        const auto program = assemble(sample, &messages);
        ASSERT_TRUE(program) << messages;
        const Stage stage = describe(program->model).stage;
        if (stage == Stage::texture) continue;
        const auto shader = stage == Stage::vertex ? translateVertexShader(*program, 0, &messages)
                                                   : translatePixelShader(*program, {.alphaTest = true}, &messages);
        ASSERT_TRUE(shader) << messages << sample;
        EXPECT_TRUE(runner.compiles(*shader, stage)) << sample;
    }
}

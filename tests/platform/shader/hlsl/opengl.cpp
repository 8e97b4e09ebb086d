/*
 * Compiles each sample shader for two profiles, translates the result to GLSL and holds OpenGL
 * against the CPU interpreter. Vertex shaders only have to compile there; pixel shaders are drawn
 * to a single pixel and compared with ShaderRunner::run(). Both machines must get the same inputs,
 * constants and texels, so the loop fills `draw` and `shader` side by side.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <random>

#include "../openglrunner.h"
#include "folders.h"
#include "shaderrunner.h"

using namespace shader;

// From the text to the pixel: what the samples draw on OpenGL is what they compute on the CPU.
TEST(HlslOnOpenGl, DrawsWhatTheTextsSay) {
    std::vector<std::string> names;
    const std::filesystem::path folder(std::string(testDataFolder) + "/shaders");
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        if (entry.is_regular_file()) names.push_back(entry.path().lexically_relative(folder).string());
    }
    // The order of a directory is unspecified, and all samples draw from one random sequence with
    // a fixed seed. Unsorted, a sample could get other numbers on another machine.
    std::ranges::sort(names);
    std::mt19937 random(3);
    std::uniform_real_distribution<float> number(0.1f, 1);
    const auto four = [&] { return Float4{number(random), number(random), number(random), number(random)}; };
    static constexpr Float4 texel{0.3f, 0.7f, 0.6f, 0.4f};
    OpenGlRunner openGl;
    int drawn = 0;
    for (const std::string& name : names) {
        const bool pixelShader = name.ends_with(".ps");
        for (const char* profile : {pixelShader ? "ps_2_0" : "vs_2_0", pixelShader ? "ps_3_0" : "vs_3_0"}) {
            ShaderRunner shader(readShader(name), profile);
            if (!shader.compiled()) continue;  // written for a newer one
            std::string error;
            if (!pixelShader) {
                const auto vertex = translateVertexShader(shader.program(), 0, &error);
                ASSERT_TRUE(vertex) << name << ' ' << profile << ": " << error;
                EXPECT_TRUE(openGl.compiles(*vertex, Stage::vertex)) << name << ' ' << profile;
                continue;
            }
            const auto pixel = translatePixelShader(shader.program(), {}, &error);
            ASSERT_TRUE(pixel) << name << ' ' << profile << ": " << error;
            const GlslShader vertex = makePassThroughVertexShader(pixel->interpolators, ~0u);
            OpenGlRunner::Draw draw;
            draw.texels.fill(texel);
            for (const VertexInput& input : vertex.inputs) {
                std::array<Float4, 6> values;
                // The same value at all six vertices comes through interpolation unchanged, so
                // values[0] is what the pixel sees.
                values.fill(four());
                if (input.location == 0) values = {Float4{-9, -9, 0, 1}, {9, -9, 0, 1}, {0, 9, 0, 1}};
                draw.attributes.emplace_back(input.location, values);
                shader.setInput(input.usage, input.usageIndex, values[0]);
            }
            for (const Constant& constant : shader.constants()) {
                if (constant.set != D3DXRS_FLOAT4) continue;
                std::vector<Float4> values(constant.registerCount);
                std::ranges::generate(values, four);
                // An int constant has to hold a whole number, which the random fractions are not.
                if (constant.type.type == D3DXPT_INT) values[0].fill(5);
                shader.set(constant.name, values);
                for (size_t i = 0; i < values.size(); ++i) {
                    std::ranges::copy(values[i], draw.pixelConstants.floats[constant.registerIndex + i]);
                }
            }
            shader.setTexture([](unsigned, const Float4&) { return texel; });
            const auto result = openGl.run(vertex, *pixel, draw);
            ASSERT_EQ(result.size(), 1u) << name << ' ' << profile;
            // A discarded pixel is expected to show 9 in each component, so this is settled before
            // run() is asked.
            const Float4 expected = shader.discards() ? Float4{9, 9, 9, 9} : shader.run();
            for (size_t i = 0; i < 4; ++i) {
                // The absolute and the relative part add up: an expected 2 allows 0.003.
                EXPECT_NEAR(result[0][i], expected[i], 0.001f + std::fabs(expected[i]) * 0.001f)
                    << name << ' ' << profile << " [" << i << ']';
            }
            ++drawn;
        }
    }
    // Samples that don't compile are skipped above; this keeps the test from passing with hardly
    // anything drawn.
    EXPECT_GT(drawn, 30);
}

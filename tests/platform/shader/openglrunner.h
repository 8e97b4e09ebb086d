#pragma once

#include "shader/glsl.h"

#include <array>
#include <vector>

// Runs translated shaders on OpenGL as a device would, but for one pair at a time.
class OpenGlRunner {
public:
    using Float4 = std::array<float, 4>;

    struct Draw {
        uint32_t width = 1;
        uint32_t height = 1;
        // Six vertices, two triangles: for each attribute location its values.
        std::vector<std::pair<uint8_t, std::array<Float4, 6>>> attributes{};
        shader::VertexConstants vertexConstants{};
        shader::PixelConstants pixelConstants{};
        // What all samplers read: a plane or cube texture of 2 x 2 texels, row after row.
        std::array<Float4, 4> texels{};
    };

    OpenGlRunner();

    // Fails the test with the compiler's words if not.
    bool compiles(const shader::GlslShader& shader, shader::Stage stage);

    // The pixels of a float target that began with (9, 9, 9, 9), the top row first. Fails the test, and gives none,
    // when the shaders do not compile or link.
    std::vector<Float4> run(const shader::GlslShader& vertex, const shader::GlslShader& pixel, const Draw& draw);
};

#pragma once

#include "shader/tokens.h"

// Shader programs as GLSL 4.5, one separable OpenGL program a stage.
namespace shader {

// The constants of a stage are one uniform block in this layout (std140), at binding 0 for vertex and 1 for pixel
// shaders. What nobody has set must be zero. A program's block ends with the last float register that it can read, and
// so may the buffer's range.
struct VertexConstants {
    float viewport[4];  // x, y, width, height in pixels
    int32_t integers[16][4];
    int32_t booleans[16];
    float floats[256][4];
};

struct PixelConstants {
    float alphaReference;  // 0 to 255
    uint32_t alphaPasses;  // D3DCMPFUNC less 1: bit 0 lets pass what is below the reference, 1 what equals it, 2 above
    float padding[2];
    int32_t integers[16][4];
    int32_t booleans[16];
    float floats[224][4];
};

constexpr unsigned vertexConstantsBinding = 0;
constexpr unsigned pixelConstantsBinding = 1;

// Where a value travels from the vertex shader to the pixel shader: they meet by semantic, whatever registers they use.
// -1 for a semantic that cannot travel.
int findInterpolator(uint8_t usage, uint8_t usageIndex);
constexpr int interpolatorCount = 30;

struct VertexInput {
    uint8_t usage;  // D3DDECLUSAGE
    uint8_t usageIndex;
    uint8_t location;  // of the OpenGL attribute; where vertices have no such element, its value must be (0, 0, 0, 1)
};

// The samplers of vertex shaders come after those of pixel shaders.
constexpr uint8_t firstVertexSampler = 16;

struct SamplerUse {
    uint8_t index;  // the OpenGL texture unit: the register's number, from firstVertexSampler on in vertex shaders
    TextureKind kind;
};

struct GlslShader {
    std::string text;
    std::vector<VertexInput> inputs;  // of a vertex shader: those that the code reads
    std::vector<SamplerUse> samplers;
    uint32_t interpolators = 0;  // one bit each: written by a vertex shader, read by a pixel shader
    // How many registers from the first on it can read: what lies beyond need not be uploaded for it. Constants that
    // the shader defines itself are part of its text.
    uint16_t floats = 0;
    uint16_t integers = 0;
    uint16_t booleans = 0;
    bool pointSize = false;  // a vertex shader that writes gl_PointSize
};

// None for a program that no device can run: registers beyond the model's, instructions that need states which do not
// exist here. `error` then says why.
//
// OpenGL leaves undefined what a pixel shader reads and its vertex shader does not write. For such a pair the vertex
// shader is translated again, with `more` as the interpolators that it lacks: they read as white for colours, else
// (0, 0, 0, 1).
std::optional<GlslShader> translateVertexShader(const Program& program, uint32_t more = 0,
                                                std::string* error = nullptr);

struct PixelVariant {
    // Discards what fails the alpha test. Only while the test is on: it costs early depth tests.
    bool alphaTest = false;
    // One bit a sampler: what ps_1_x reads there is a cube texture. Later models declare it.
    uint16_t cubeSamplers = 0;

    bool operator==(const PixelVariant&) const = default;
};

std::optional<GlslShader> translatePixelShader(const Program& program, const PixelVariant& variant = {},
                                               std::string* error = nullptr);

// The vertex stage for vertices that are already in pixels (POSITIONT): passes on what the pixel shader reads, bits as
// in GlslShader::interpolators, from the elements that the vertices have. The rest is as with `more` above.
GlslShader makePassThroughVertexShader(uint32_t read, uint32_t given);

}  // namespace shader

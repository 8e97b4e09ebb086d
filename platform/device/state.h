#pragma once

#include "device/buffer.h"
#include "device/declaration.h"
#include "device/image.h"
#include "device/shader.h"
#include "shader/glsl.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>
#include <type_traits>

namespace device {

constexpr UINT samplerCount = 16;
constexpr UINT streamCount = 16;
constexpr DWORD renderStateCount = 210;
constexpr DWORD samplerStateCount = 14;

// The parts of the state that a driver puts in force together. A draw visits only those that changed since the last.
enum Change : uint32_t {
    nothing = 0,
    blending = 1 << 0,
    colorMask = 1 << 1,
    depthTest = 1 << 2,
    stencilTest = 1 << 3,
    rasterizing = 1 << 4,
    alphaTest = 1 << 5,
    scissoring = 1 << 6,
    viewport = 1 << 7,
    targets = 1 << 8,
    shaders = 1 << 9,
    vertexLayout = 1 << 10,  // declaration or streams
    declaration = 1 << 11,
    indices = 1 << 12,
    textures = 1 << 13,
    samplers = 1 << 14,
    everything = (1 << 15) - 1,
};

struct RenderStateInfo {
    D3DRENDERSTATETYPE state;
    std::string_view name;
    DWORD initial;
    Change change;
};

// Null for a number that is no render state.
const RenderStateInfo* findRenderState(DWORD state);
std::string_view samplerStateName(DWORD state);  // empty likewise

// The constant registers of one shader stage as its programs read them, and which of them the driver has yet to send.
template <typename Registers>
struct Constants {
    static constexpr UINT floatCount = std::extent_v<decltype(Registers::floats)>;
    static constexpr UINT otherCount = std::extent_v<decltype(Registers::integers)>;

    alignas(16) Registers registers{};
    UINT firstChanged = 0;
    UINT endChanged = floatCount;
    bool othersChanged = true;

    bool setFloats(UINT first, const float* values, UINT count) {
        if (!values || first > floatCount || count > floatCount - first) return false;
        const size_t size = count * sizeof(registers.floats[0]);
        // Programs set all constants for each draw, though few differ from the last one's.
        if (std::memcmp(registers.floats[first], values, size) == 0) return true;
        std::memcpy(registers.floats[first], values, size);
        firstChanged = std::min(firstChanged, first);
        endChanged = std::max(endChanged, first + count);
        return true;
    }
    bool setIntegers(UINT first, const int32_t* values, UINT count) {
        if (!values || first > otherCount || count > otherCount - first) return false;
        std::memcpy(registers.integers[first], values, count * sizeof(registers.integers[0]));
        othersChanged = true;
        return true;
    }
    bool setBooleans(UINT first, const BOOL* values, UINT count) {
        if (!values || first > otherCount || count > otherCount - first) return false;
        std::transform(values, values + count, registers.booleans + first, [](BOOL value) { return value != 0; });
        othersChanged = true;
        return true;
    }
    // All before `end`.
    void markSent(UINT end) {
        firstChanged = end;
        if (end < endChanged) return;
        firstChanged = floatCount;
        endChanged = 0;
    }
};

struct Stream {
    Held<VertexBuffer> buffer;
    UINT offset = 0;
    UINT stride = 0;
};

// All that a draw depends on, as the caller set it. The device writes it, its driver reads it and clears the marks.
struct State {
    State();

    std::array<DWORD, renderStateCount> render;
    std::array<std::array<DWORD, samplerStateCount>, samplerCount> samplers;
    std::array<Held<TextureImages>, samplerCount> textures;
    std::array<Stream, streamCount> streams;
    Held<IndexBuffer> indices;
    Held<VertexDeclaration> declaration;
    Held<Shader> vertexShader;
    Held<Shader> pixelShader;
    Constants<shader::VertexConstants> vertexConstants;
    Constants<shader::PixelConstants> pixelConstants;

    Held<Surface> target;
    Held<Surface> depthStencil;
    D3DVIEWPORT9 viewport{};
    RECT scissor{};

    uint32_t changes = everything;
    uint16_t changedTextures = 0xFFFF;  // a bit a sampler
    uint16_t changedSamplers = 0xFFFF;

    void setRender(DWORD state, DWORD value, Change change) {
        if (render[state] == value) return;
        render[state] = value;
        changes |= change;
    }
    void setSampler(DWORD sampler, DWORD state, DWORD value) {
        if (samplers[sampler][state] == value) return;
        samplers[sampler][state] = value;
        changes |= Change::samplers;
        changedSamplers |= 1 << sampler;
    }
    void setDeclaration(VertexDeclaration* value) {
        if (declaration.get() == value) return;
        declaration = Held(value);
        changes |= Change::declaration | vertexLayout | shaders;
    }
};

}  // namespace device

#pragma once

#include "core/rendererdevice.h"
#include "effects/shadowreceivers.h"

class CByteBuffer;

namespace renderer {

class CShaderCompiler;
class RegisterListReader;

// What the shaders of receivers contain to compute shadows, and the constants that they need for it.

// A pass has room for some shadows only: these, of one batch in the order of the receiver's key.
struct ShadowRun {
    uint32_t batch;
    uint32_t first, count;
    bool operator==(const ShadowRun&) const = default;
};
using ShadowPass = std::vector<ShadowRun>;

std::vector<ShadowPass> divideShadows(std::span<const uint32_t> shadowsOfBatches, uint32_t shadowsPerPass);

struct ShadowReceiverCode {
    std::string interpolators;  // members of VSSG_OUTPUT and of PS_INPUT
    std::string vertex;         // void SetSGCoords(float4 Pos, out VSSG_OUTPUT result)
    std::string pixel;          // half CalculateShadow(PS_INPUT inp)
};
// The interpolators begin with TEXCOORD`firstTexcoord`.
ShadowReceiverCode writeShadowReceiverCode(const ShadowPass& pass, uint32_t firstTexcoord);

// The pass in a render program: written when its shaders are compiled, read before each draw. The matrix is that of the
// object.
void writeShadowProgram(CByteBuffer& program, const ShadowPass& pass, const CShaderCompiler& vertexShader,
                        const CShaderCompiler& pixelShader);
void setShadowConstants(IDirect3DDevice9& device, RegisterListReader& program, CShadowReceiverGroup& shadows,
                        const CMatrix& world);

// Reads the maps of a receiver smoothly, for one scope: they are the first textures of its pixel shaders.
class ScopedShadowFilters {
public:
    ScopedShadowFilters(RendererDevice& device, CShadowReceiverGroup& shadows);
    ~ScopedShadowFilters();
    ScopedShadowFilters(const ScopedShadowFilters&) = delete;
    ScopedShadowFilters& operator=(const ScopedShadowFilters&) = delete;

private:
    void setFilters(DWORD minification, DWORD magnification);

    RendererDevice& device_;
    DWORD samplerCount_;
};

}  // namespace renderer

#pragma once

#include "core/core.h"

// How the particles of an emitter are drawn, as an artist writes it:
//
//     #param Corner@2:TEXCOORD0          what the vertex shader reads: a parameter, its size, and its semantic
//     #param sin_angle@1:TEXCOORD1       the sine of one; "cos_" is the cosine
//     #aux half2 UV: TEXCOORD0           what it hands to the pixel shader
//     VS_OUTPUT main(const VS_INPUT inp) { ... }
//     #
//     half4 calcColor(const PS_INPUT inp) { ... }
//
// The vertex shader has the centre of the particle as `inp.Position`, and of the view `FullTransform`, `CameraPos`,
// `DirVector`, `RightVector` and `UpVector`. All other constants are parameters of the emitter.

namespace renderer {

class CPSysShader {
public:
    enum class Function : uint8_t { copy, sine, cosine };

    struct Input {
        std::string name;
        Function function;
        uint8_t offset;  // in the vertex, in floats; the position comes first
        uint8_t size;    // floats
    };
    struct Constant {
        std::string name;
        Function function;
        uint16_t offset;  // in its block, in floats
        uint8_t registerCount;
    };
    struct ConstantBlock {
        uint32_t firstRegister = 0, registerCount = 0;
        std::vector<Constant> constants;
    };
    struct Sampler {
        std::string name;
        uint8_t stage;
    };

    // Throws ParticleError with what is wrong in the text.
    CPSysShader(Core& core, std::string_view description);

    std::span<const Input> inputs() const { return inputs_; }
    std::span<const Sampler> samplers() const { return samplers_; }  // of the pixel shader
    const ConstantBlock& vertexConstants() const { return vertexConstants_; }
    const ConstantBlock& pixelConstants() const { return pixelConstants_; }
    uint32_t vertexSize() const { return vertexSize_; }  // bytes
    bool isLit() const;

    IDirect3DVertexDeclaration9* declaration() const { return declaration_.get(); }
    IDirect3DVertexShader9* vertexShader() const { return vertexShader_.get(); }
    IDirect3DPixelShader9* pixelShader() const { return pixelShader_.get(); }

private:
    std::vector<Input> inputs_;
    std::vector<Sampler> samplers_;
    ConstantBlock vertexConstants_, pixelConstants_;
    uint32_t vertexSize_ = 0;
    VDeclManager::Reference declaration_;
    ComPtr<IDirect3DVertexShader9> vertexShader_;
    ComPtr<IDirect3DPixelShader9> pixelShader_;
};

}  // namespace renderer

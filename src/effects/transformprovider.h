#pragma once

#include "effects/effectparameters.h"

class CByteBuffer;

namespace renderer {

class CShaderCompiler;
class RegisterListReader;

// How the positions and directions of a mesh become those of its object: what each generated vertex shader contains for
// it, and the constants that this needs.
class CTransformProvider {
public:
    // Pieces of HLSL around an input that is called `inp`.
    struct Texts {
        std::string_view inputMembers;  // behind "float4 Position"
        std::string_view position;      // returns it, as a float4
        std::string_view normal;        // returns inp.Normal
        std::string_view vector;        // returns `val`, which is packed like a normal
        std::string_view declarations;  // in front of all functions
        std::string_view setUp;         // runs before all of these
    };

    explicit CTransformProvider(const Texts& texts) : texts(texts) {}
    virtual ~CTransformProvider() = default;

    // Its part of a render program: written when the shader is compiled, read before each draw.
    virtual void writeProgram(CByteBuffer& program, const CShaderCompiler& vertexShader) const = 0;
    virtual void setConstants(IDirect3DDevice9& device, RegisterListReader& program, IBones* bones,
                              CEffectRenderData& object) const = 0;
    virtual void skipProgram(RegisterListReader& program) const = 0;

    const Texts texts;
};

// Meshes that keep their form.
class CTransformProviderSimple final : public CTransformProvider {
public:
    CTransformProviderSimple();

    void writeProgram(CByteBuffer&, const CShaderCompiler&) const override {}
    void setConstants(IDirect3DDevice9&, RegisterListReader&, IBones*, CEffectRenderData&) const override {}
    void skipProgram(RegisterListReader&) const override {}
};

// Skinned ones. Each vertex follows up to four bones, of at most a hundred in a draw.
class CTransformProviderBones final : public CTransformProvider {
public:
    CTransformProviderBones();

    void writeProgram(CByteBuffer& program, const CShaderCompiler& vertexShader) const override;
    void setConstants(IDirect3DDevice9& device, RegisterListReader& program, IBones* bones,
                      CEffectRenderData& object) const override;
    void skipProgram(RegisterListReader& program) const override;
};

}  // namespace renderer

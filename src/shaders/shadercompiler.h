#pragma once

#include "core/rendererdevice.h"

#include <d3dx9.h>
#include <map>
#include <span>
#include <string_view>

class CByteBuffer;

namespace renderer {

// The byte code that a D3DX function has made.
std::span<const DWORD> tokensOf(ID3DXBuffer& code);

// The assembly text of a shader, as HTML with colours if wanted. Nothing for what is no shader.
std::optional<std::string> disassembleShader(std::span<const DWORD> code, bool colorCode);

// Turns generated HLSL texts into byte code, and keeps with it what is needed to feed the shader: where its constants
// live and what it reads of a vertex. All compile the function "main" of a text, which can test for its profile:
// "profile_ps_3_0" and "profile_ps" are defined then. What the last success left stays until the next one.
class CShaderCompiler {
public:
    // The messages, and the text that they are about.
    struct CompileError : std::runtime_error {
        using runtime_error::runtime_error;
    };

    // One constant in one set of registers.
    struct Constant {
        D3DXREGISTER_SET registerSet;
        D3DXPARAMETER_TYPE type;
        uint32_t registerIndex;
        uint32_t registerCount;

        bool isVolumeOrCubeSampler() const { return type > D3DXPT_SAMPLER2D; }
    };

    // `level` says which database the shader belongs to: Shaders::vertexShaders and pixelShaders.
    struct ChosenProfile {
        const char* name;
        uint8_t level;
    };

    // Which profiles a choice leaves out.
    enum PixelSkip : unsigned { skipPS2x = 1, skipPS30 = 2 };
    enum VertexSkip : unsigned { skipVS11 = 1, skipVS2x = 2, skipVS30 = 4 };

    // Included files are looked up in "effects/".
    CShaderCompiler(const RendererDevice& device, IVfs& vfs) : device_(&device), vfs_(&vfs) {}

    // For all compilations from now on.
    void addMacro(std::string name, std::string value) { macros_.emplace_back(std::move(name), std::move(value)); }

    void compileOrThrow(std::string_view text, const char* profile);
    bool tryCompile(std::string_view text, const char* profile);
    // Whether the text is right at all, whatever hardware it would need. What comes out may be too long for any.
    bool compileForMaxPixelProfile(std::string_view text, bool throwOnError);

    // Compiles for the weakest of the profiles that an effects profile allows and the text fits into.
    std::optional<ChosenProfile> choosePixelProfile(std::string_view text, const CProfile& profile, unsigned skip = 0);
    std::optional<ChosenProfile> chooseVertexProfile(std::string_view text, const CProfile& profile, unsigned skip = 0);

    std::span<const DWORD> code() const;
    // Empty for a constant that the code does not use.
    std::span<const Constant> findConstant(std::string_view name) const;
    // All that the code uses, by their names.
    const std::map<std::string, std::vector<Constant>, std::less<>>& constants() const { return constants_; }
    bool hasInputSemantic(D3DDECLUSAGE usage, uint32_t index) const;

private:
    struct Flags {
        bool optimize;
        DWORD extra;
    };

    bool compile(std::string_view text, std::string_view profile, Flags flags, std::string& messages);

    const RendererDevice* device_;
    IVfs* vfs_;
    std::vector<std::pair<std::string, std::string>> macros_;
    ComPtr<ID3DXBuffer> code_;
    std::map<std::string, std::vector<Constant>, std::less<>> constants_;
    std::vector<D3DXSEMANTIC> semantics_;
};

// Write where `findConstant` found something, as the lists that `setConstant` and `setTextureOnSamplers` read. What the
// code does not use gives an empty list. Matrices have a form of their own.
void writeRegisterList(CByteBuffer& program, std::span<const CShaderCompiler::Constant> constant);
void writeMatrixRegisterList(CByteBuffer& program, std::span<const CShaderCompiler::Constant> matrix);
void writeSamplerList(CByteBuffer& program, std::span<const CShaderCompiler::Constant> samplers);
// For `forEachTextureSampler`.
void writeTextureSamplerList(CByteBuffer& program, std::span<const CShaderCompiler::Constant> samplers);

}  // namespace renderer

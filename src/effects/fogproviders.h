#pragma once

#include "norvane/fog.h"

#include <memory>
#include <string>

struct IDirect3DDevice9;
class CByteBuffer;

namespace renderer {

class CShaderCompiler;
class CShaderGenContext;
class RegisterListReader;

// The fog of a scene, as the host sets it through its interface. Each type uses some of the values.
class CFogParametersImpl {
public:
    explicit CFogParametersImpl(FogType fogType) : type(fogType) {}
    virtual ~CFogParametersImpl() = default;

    virtual IFogParameters& getParameters() = 0;

    const FogType type;
    ColorRGB color;
    float begin = 50;
    float end = 100;
    float density = 0.01f;
    CVector3 anisotropy = {1, 1, 1};
    bool relative = true;
};

// What one type of fog adds to the shaders of effects. Their function `calcFog` mixes the colour of a surface with the
// fog's, by a value that comes from the vertices.
class CFogProvider {
public:
    struct Code {
        std::string vertexDeclarations, vertex, pixelDeclarations;
        std::string calcFog;  // what stands between its braces
    };
    // Of shaders that have no interpolators to share: the value has a member of its own.
    struct TexcoordCode : Code {
        std::string vertexMember, pixelMember;
    };

    explicit CFogProvider(FogType type) : type_(type) {}

    std::string getName() const;
    std::unique_ptr<CFogParametersImpl> createParameters() const;  // null without fog

    Code writeShaderCode(CShaderGenContext& context) const;
    TexcoordCode writeShaderCodeTexcoord() const;

    // Where the compiled shaders have the constants, for a render program, and their values when it is run. Passes
    // behind the first one are added: their fog is black.
    void writePixelProgram(CByteBuffer& program, const CShaderCompiler& shader) const;
    void writeVertexProgram(CByteBuffer& program, const CShaderCompiler& shader) const;
    void uploadPixel(IDirect3DDevice9& device, RegisterListReader& program, const CFogParametersImpl* fog,
                     bool isFirstPass) const;
    void uploadVertex(IDirect3DDevice9& device, RegisterListReader& program, const CFogParametersImpl* fog) const;
    // How many lists these read.
    uint32_t countPixelConstants() const;
    uint32_t countVertexConstants() const;

private:
    FogType type_;
};

}  // namespace renderer

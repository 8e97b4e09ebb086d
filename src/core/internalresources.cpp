#include "core/internalresources.h"

#include <iterator>

namespace renderer {

namespace {

// clang-format off
// mov r0, c0; mov oC0, r0
constexpr DWORD simpleColor[] = {
    0xFFFF0200, 0x02000001, 0x800F0000, 0xA0E40000, 0x02000001, 0x800F0800, 0x80E40000, 0x0000FFFF,
};
// dcl t0; mov r0, t0; mov oC0, r0
constexpr DWORD diffuseColor[] = {
    0xFFFF0200, 0x0200001F, 0x80000000, 0xB00F0000, 0x02000001, 0x800F0000, 0xB0E40000, 0x02000001,
    0x800F0800, 0x80E40000, 0x0000FFFF,
};
// tex t0; mov r0, t0
constexpr DWORD textureColor[] = {
    0xFFFF0101, 0x00000042, 0xB00F0000, 0x00000001, 0x800F0000, 0xB0E40000, 0x0000FFFF,
};
// tex t0; mul r0, t0, c0
constexpr DWORD textureColorModulate[] = {
    0xFFFF0101, 0x00000042, 0xB00F0000, 0x00000005, 0x800F0000, 0xB0E40000, 0xA0E40000, 0x0000FFFF,
};
// dcl t0.xy; dcl_2d s0; texld r0, t0, s0; mov oC0, r0
constexpr DWORD textureFpColor[] = {
    0xFFFF0200, 0x0200001F, 0x80000000, 0xB0030000, 0x0200001F, 0x90000000, 0xA00F0800, 0x03000042,
    0x800F0000, 0xB0E40000, 0xA0E40800, 0x02000001, 0x800F0800, 0x80E40000, 0x0000FFFF,
};
// dcl t0.xy; dcl_2d s0; texld r0, t0, s0; mul_pp r0, r0, c0; mov oC0, r0
constexpr DWORD textureFpColorModulate[] = {
    0xFFFF0200, 0x0200001F, 0x80000000, 0xB0030000, 0x0200001F, 0x90000000, 0xA00F0800, 0x03000042,
    0x800F0000, 0xB0E40000, 0xA0E40800, 0x03000005, 0x802F0000, 0x80E40000, 0xA0E40000, 0x02000001,
    0x800F0800, 0x80E40000, 0x0000FFFF,
};
// dcl_position v0; dp4 oPos.x, v0, c0; ... dp4 oPos.w, v0, c3
constexpr DWORD simpleTransform[] = {
    0xFFFE0101, 0x0000001F, 0x80000000, 0x900F0000, 0x00000009, 0xC0010000, 0x90E40000, 0xA0E40000,
    0x00000009, 0xC0020000, 0x90E40000, 0xA0E40001, 0x00000009, 0xC0040000, 0x90E40000, 0xA0E40002,
    0x00000009, 0xC0080000, 0x90E40000, 0xA0E40003, 0x0000FFFF,
};
// the same with dcl_texcoord v1; mov oT0, v1
constexpr DWORD simpleTransformTexture[] = {
    0xFFFE0101, 0x0000001F, 0x80000000, 0x900F0000, 0x0000001F, 0x80000005, 0x900F0001, 0x00000009,
    0xC0010000, 0x90E40000, 0xA0E40000, 0x00000009, 0xC0020000, 0x90E40000, 0xA0E40001, 0x00000009,
    0xC0040000, 0x90E40000, 0xA0E40002, 0x00000009, 0xC0080000, 0x90E40000, 0xA0E40003, 0x00000001,
    0xE00F0000, 0x90E40001, 0x0000FFFF,
};
// the same with dcl_normal v1; def c7, 0, 0, 0, 0; dp3 r0.x, v1, -c6; max r0.x, r0.x, c7.x;
// mov r1, c4; mad oT0.xyz, c5, r0.x, r1
constexpr DWORD litDirectional[] = {
    0xFFFE0101, 0x00000051, 0xA00F0007, 0x00000000, 0x00000000, 0x00000000, 0x00000000, 0x0000001F,
    0x80000000, 0x900F0000, 0x0000001F, 0x80000003, 0x900F0001, 0x00000009, 0xC0010000, 0x90E40000,
    0xA0E40000, 0x00000009, 0xC0020000, 0x90E40000, 0xA0E40001, 0x00000009, 0xC0040000, 0x90E40000,
    0xA0E40002, 0x00000009, 0xC0080000, 0x90E40000, 0xA0E40003, 0x00000008, 0x80010000, 0x90E40001,
    0xA1E40006, 0x0000000B, 0x80010000, 0x80000000, 0xA0000007, 0x00000001, 0x800F0001, 0xA0E40004,
    0x00000004, 0xE0070000, 0xA0E40005, 0x80000000, 0x80E40001, 0x0000FFFF,
};

struct Shader {
    const char* name;  // as failures report it
    const DWORD* tokens;
};

constexpr Shader pixelShaders[] = {
    {"simple color",                simpleColor},
    {"diffuse color",               diffuseColor},
    {"texture color",               textureColor},
    {"texture color modulate",      textureColorModulate},
    {"texture fp-color",            textureFpColor},
    {"texture fp-color modulate",   textureFpColorModulate},
};

constexpr Shader vertexShaders[] = {
    {"simple transform",            simpleTransform},
    {"simple T&C",                  simpleTransformTexture},
    {"lit-dir",                     litDirectional},
};

struct PlainTexture {
    const char* name;
    D3DFORMAT format;
    D3DCOLOR color;
};

constexpr PlainTexture plainTextures[] = {
    {"black",       D3DFMT_X8R8G8B8, 0x00000000},
    {"white",       D3DFMT_X8R8G8B8, 0xFFFFFFFF},
    {"grey",        D3DFMT_A8R8G8B8, 0x007F7F7F},  // no light, where that has a sign: alpha is its exponent
    {"transparent", D3DFMT_A8R8G8B8, 0x00000000},
};
// clang-format on

void check(HRESULT result, const char* name, const char* kind) {
    if (FAILED(result)) throw RendererDevice::InitError("error creating '" + std::string(name) + "' " + kind, result);
}

// Start-up may run out of video memory like everything else.
constexpr auto recovery = RendererDevice::Recovery::retry;
constexpr CreationSite site = {"renderer", 700};

}  // namespace

InternalResources::InternalResources(RendererDevice& owner) {
    IDirect3DDevice9& device = *owner.device();
    for (size_t i = 0; i < std::size(pixelShaders); ++i) {
        const auto& [name, tokens] = pixelShaders[i];
        check(owner.createWithRecovery(recovery, site,
                                       [&] { return device.CreatePixelShader(tokens, pixelShaders_[i].put()); }),
              name, "shader");
    }
    for (size_t i = 0; i < std::size(vertexShaders); ++i) {
        const auto& [name, tokens] = vertexShaders[i];
        check(owner.createWithRecovery(recovery, site,
                                       [&] { return device.CreateVertexShader(tokens, vertexShaders_[i].put()); }),
              name, "shader");
    }
    for (size_t i = 0; i < std::size(plainTextures); ++i) {
        const auto& [name, format, color] = plainTextures[i];
        ComPtr<IDirect3DTexture9>& texture = textures_[i];
        check(owner.createTexture(recovery, site, {2, 2, format}, texture), name, "texture");
        D3DLOCKED_RECT locked;
        check(texture->LockRect(0, &locked, nullptr, 0), name, "texture");
        for (int row = 0; row < 2; ++row) {
            auto* texels = reinterpret_cast<D3DCOLOR*>(static_cast<char*>(locked.pBits) + row * locked.Pitch);
            texels[0] = texels[1] = color;
        }
        texture->UnlockRect(0);
    }
}

void setVertexShaderMatrix(IDirect3DDevice9& device, const CMatrix4& matrix) {
    float columns[4][4];
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 4; ++column) columns[column][row] = matrix.m[row][column];
    device.SetVertexShaderConstantF(0, columns[0], 4);
}

void setLitDirConstants(IDirect3DDevice9& device, const ColorRGB& ambient, const ColorRGB& color,
                        const CVector3& direction) {
    const CVector4 constants[] = {{ambient.r, ambient.g, ambient.b, 1},
                                  {color.r, color.g, color.b, 1},
                                  {direction.x, direction.y, direction.z, 0}};
    device.SetVertexShaderConstantF(4, &constants[0].x, 3);
}

}  // namespace renderer

/*
 * Draws one triangle with the shaders of a generated pass into a target of 4 by 4 pixels and gives
 * back the colour of one of them. Constants are set by name in whichever stage has them, then
 * states, shaders and texture are bound. These stay on the device afterwards, so a caller that
 * goes on drawing has to set its own. The function opens a scene itself and can't be called within
 * another.
 */
#pragma once

#include "effects/shadergenerator.h"
#include "picture.h"

#include <comptr.h>

#include <algorithm>
#include <map>
#include <string>
#include <vector>

// The colour of a triangle all over the target, whose normal shows to the viewer. Both stages get the constants that
// they have, and all textures of the material are `texture`.
inline D3DCOLOR drawPass(IDirect3DDevice9& device, const renderer::GeneratedPass& pass,
                         std::map<std::string, std::vector<CVector4>> constants = {},
                         IDirect3DBaseTexture9* texture = nullptr) {
    struct Vertex {
        CVector3 position;
        CVector4 normal;
        CVector4 texcoord;  // all of them
    };
    // Offsets follow Vertex: 12 bytes of position and 16 of normal put the texcoord at 28, where
    // both sets read it.
    constexpr D3DVERTEXELEMENT9 elements[] = {
        {0, 0, D3DDECLTYPE_FLOAT3, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_POSITION, 0},
        {0, 12, D3DDECLTYPE_FLOAT4, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_NORMAL, 0},
        {0, 28, D3DDECLTYPE_FLOAT4, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_TEXCOORD, 0},
        {0, 28, D3DDECLTYPE_FLOAT4, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_TEXCOORD, 1},
        D3DDECL_END()};
    constexpr CVector4 normal = {0.5f, 0.5f, 0, 0};
    constexpr CVector4 texcoord = {0.125f, 0.125f, 0.125f, 0};
    // In clip space the long side runs through the corner (1, 1), so the triangle covers the whole
    // square from -1 to 1.
    constexpr Vertex vertices[] = {
        {{-1, 3, 0}, normal, texcoord}, {{3, -1, 0}, normal, texcoord}, {{-1, -1, 0}, normal, texcoord}};
    // These replace what the caller gives under the same two names. The identity leaves the
    // corners above where they are.
    constants["FullTransform"] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
    constants["WorldTransform"] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}};

    ComPtr<IDirect3DVertexShader9> vertexShader;
    ComPtr<IDirect3DPixelShader9> pixelShader;
    ComPtr<IDirect3DVertexDeclaration9> declaration;
    ComPtr<IDirect3DSurface9> target;
    device.CreateVertexShader(pass.vertexShader.code().data(), vertexShader.put());
    device.CreatePixelShader(pass.pixelShader.code().data(), pixelShader.put());
    device.CreateVertexDeclaration(elements, declaration.put());
    device.CreateRenderTarget(4, 4, D3DFMT_A8R8G8B8, D3DMULTISAMPLE_NONE, 0, FALSE, target.put(), nullptr);
    for (const auto& [name, values] : constants) {
        // The smaller count keeps each call within both the given values and the shader's
        // registers. A list must not be empty, since its first value is addressed.
        const auto count = static_cast<UINT>(values.size());
        for (const auto& place : pass.vertexShader.findConstant(name))
            device.SetVertexShaderConstantF(place.registerIndex, &values[0].x, std::min(count, place.registerCount));
        for (const auto& place : pass.pixelShader.findConstant(name))
            device.SetPixelShaderConstantF(place.registerIndex, &values[0].x, std::min(count, place.registerCount));
    }
    device.SetRenderTarget(0, target.get());
    device.SetDepthStencilSurface(nullptr);
    device.SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    device.SetVertexDeclaration(declaration.get());
    device.SetVertexShader(vertexShader.get());
    device.SetPixelShader(pixelShader.get());
    for (const auto& sampler : pass.pixelShader.findConstant("Texture0"))
        device.SetTexture(sampler.registerIndex, texture);
    device.BeginScene();
    device.DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, vertices, sizeof(Vertex));
    device.EndScene();
    return colorAt(takePicture(target.get()), 1, 1);
}

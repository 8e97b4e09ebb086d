#pragma once

#include "picture.h"
#include "platform/device/fixture.h"

#include <d3dx9.h>

#include <string_view>
#include <vector>

// Tests of what a device draws. Most of them cover a target with one pre-transformed rectangle and look at every pixel.
class DeviceDrawing : public testing::Test {
protected:
    ComPtr<IDirect3DPixelShader9> pixelShader(std::string_view assembly);
    ComPtr<IDirect3DVertexShader9> vertexShader(std::string_view assembly);

    ComPtr<IDirect3DTexture9> makeTarget(UINT width, UINT height, D3DFORMAT format = D3DFMT_A8R8G8B8);
    // A managed texture with the picture that `color` computes.
    ComPtr<IDirect3DTexture9> makeTexture(UINT width, UINT height, const std::function<D3DCOLOR(int x, int y)>& color);
    ComPtr<IDirect3DSurface9> topLevel(const ComPtr<IDirect3DTexture9>& texture);
    void drawInto(const ComPtr<IDirect3DTexture9>& target) { device->SetRenderTarget(0, topLevel(target).get()); }

    // A rectangle in pixels with a texture over all of it, at the given depth.
    void drawRectangle(float left, float top, float right, float bottom, float z = 0, D3DCOLOR color = 0xFFFFFFFF);
    // The whole target in the same way.
    void cover(D3DCOLOR color = 0xFFFFFFFF, float z = 0);

    Picture targetPicture();

    HookGuard guard;
    ComPtr<IDirect3DDevice9> device = makeDevice(D3DDEVTYPE_HAL);
};

// A different colour for each pixel, in no order.
D3DCOLOR noise(int x, int y);

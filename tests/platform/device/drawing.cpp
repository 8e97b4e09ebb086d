/*
 * Gives device tests their shaders, textures, targets and rectangles, and reads back what was
 * drawn. Drawing uses whatever shaders, textures and render states the test has set; only the
 * vertex format is set here. Results come from render target 0 through takePicture, so its limits
 * on formats hold here too.
 */
#include "platform/device/drawing.h"

namespace {

ComPtr<ID3DXBuffer> assemble(std::string_view text) {
    ComPtr<ID3DXBuffer> tokens, messages;
    D3DXAssembleShader(text.data(), static_cast<UINT>(text.size()), nullptr, nullptr, 0, tokens.put(), messages.put());
    // The assembler's message, if there is one, and the source text both go into the test's
    // failure.
    EXPECT_TRUE(tokens) << (messages ? static_cast<char*>(messages->GetBufferPointer()) : "") << text;
    return tokens;
}

// The order must be that of the vertex format in drawRectangle: position with rhw, colour, texture
// coordinates. That makes 28 bytes, which is also the stride.
struct PixelVertex {
    float x, y, z, rhw;
    D3DCOLOR color;
    float u, v;
};

}  // namespace

ComPtr<IDirect3DPixelShader9> DeviceDrawing::pixelShader(std::string_view assembly) {
    ComPtr<IDirect3DPixelShader9> shader;
    const auto tokens = assemble(assembly);
    EXPECT_EQ(device->CreatePixelShader(static_cast<DWORD*>(tokens->GetBufferPointer()), shader.put()), D3D_OK);
    return shader;
}

ComPtr<IDirect3DVertexShader9> DeviceDrawing::vertexShader(std::string_view assembly) {
    ComPtr<IDirect3DVertexShader9> shader;
    const auto tokens = assemble(assembly);
    EXPECT_EQ(device->CreateVertexShader(static_cast<DWORD*>(tokens->GetBufferPointer()), shader.put()), D3D_OK);
    return shader;
}

ComPtr<IDirect3DTexture9> DeviceDrawing::makeTarget(UINT width, UINT height, D3DFORMAT format) {
    ComPtr<IDirect3DTexture9> texture;
    EXPECT_EQ(
        device->CreateTexture(width, height, 1, D3DUSAGE_RENDERTARGET, format, D3DPOOL_DEFAULT, texture.put(), nullptr),
        D3D_OK);
    return texture;
}

ComPtr<IDirect3DTexture9> DeviceDrawing::makeTexture(UINT width, UINT height,
                                                     const std::function<D3DCOLOR(int x, int y)>& color) {
    ComPtr<IDirect3DTexture9> texture;
    device->CreateTexture(width, height, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, texture.put(), nullptr);
    D3DLOCKED_RECT locked;
    EXPECT_EQ(texture->LockRect(0, &locked, nullptr, 0), D3D_OK);
    for (UINT y = 0; y < height; ++y) {
        // Pitch counts bytes, so the row is found with a char pointer before it is used as
        // colours.
        auto* row = reinterpret_cast<D3DCOLOR*>(static_cast<char*>(locked.pBits) + y * locked.Pitch);
        for (UINT x = 0; x < width; ++x) row[x] = color(static_cast<int>(x), static_cast<int>(y));
    }
    texture->UnlockRect(0);
    return texture;
}

ComPtr<IDirect3DSurface9> DeviceDrawing::topLevel(const ComPtr<IDirect3DTexture9>& texture) {
    ComPtr<IDirect3DSurface9> surface;
    texture->GetSurfaceLevel(0, surface.put());
    return surface;
}

void DeviceDrawing::drawRectangle(float left, float top, float right, float bottom, float z, D3DCOLOR color) {
    // Pixel centres lie at whole numbers, so that a rectangle of whole pixels begins half a pixel before.
    const float l = left - 0.5f, t = top - 0.5f, r = right - 0.5f, b = bottom - 0.5f;
    // The strip runs clockwise when left < right and top < bottom; swapping left and right shows
    // the back face. With 13 to 50 the edges lie at 12.5 and 49.5, which covers pixels 13 to 49.
    // The first of these samples at 0.5 / 37, the centre of the first of 37 texels.
    const PixelVertex vertices[] = {
        {l, t, z, 1, color, 0, 0}, {r, t, z, 1, color, 1, 0}, {l, b, z, 1, color, 0, 1}, {r, b, z, 1, color, 1, 1}};
    device->SetFVF(D3DFVF_XYZRHW | D3DFVF_DIFFUSE | D3DFVF_TEX1);
    EXPECT_EQ(device->DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, vertices, sizeof(PixelVertex)), D3D_OK);
}

void DeviceDrawing::cover(D3DCOLOR color, float z) {
    ComPtr<IDirect3DSurface9> target;
    device->GetRenderTarget(0, target.put());
    // The size comes from the target and not from the viewport, so a smaller viewport clips the
    // rectangle.
    D3DSURFACE_DESC desc;
    target->GetDesc(&desc);
    drawRectangle(0, 0, static_cast<float>(desc.Width), static_cast<float>(desc.Height), z, color);
}

Picture DeviceDrawing::targetPicture() {
    ComPtr<IDirect3DSurface9> target;
    device->GetRenderTarget(0, target.put());
    return takePicture(target.get());
}

D3DCOLOR noise(int x, int y) {
    // Unsigned, so that the products wrap. Both factors are odd, so no two pixels of one row or
    // one column give the same value here.
    uint32_t value = static_cast<uint32_t>(x) * 0x9E3779B9u ^ static_cast<uint32_t>(y) * 0x85EBCA6Bu;
    value = (value ^ value >> 15) * 0x2C1B3C6Du;
    // This step and the one before can be undone, so they never make different values equal. The
    // pixel at 0, 0 gives 0.
    return (value ^ value >> 12) * 0x297A2D39u;
}

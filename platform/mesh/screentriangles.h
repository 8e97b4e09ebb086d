#pragma once

#include <comptr.h>
#include <d3d9.h>

#include <span>

namespace mesh {

// A corner in pixels. Pixel centres have whole coordinates: an area of whole pixels starts half a pixel before the
// first.
struct ScreenVertex {
    float x, y;
    float z = 0, reciprocalW = 1;
    D3DCOLOR color;
    float u = 0, v = 0;
};

// Draws triangles over what is there, whatever state the device is in, and leaves that state as it was.
class ScreenTriangles {
public:
    explicit ScreenTriangles(IDirect3DDevice9* device) : device_(device) {}

    // Three vertices a triangle. The texture's alpha, where there is one, thins the colours; its texels are not
    // smoothed.
    HRESULT draw(std::span<const ScreenVertex> vertices, IDirect3DTexture9* coverage = nullptr);

    IDirect3DDevice9* device() const { return device_.get(); }

private:
    HRESULT createShaders();

    ComPtr<IDirect3DDevice9> device_;
    ComPtr<IDirect3DPixelShader9> plain_;
    ComPtr<IDirect3DPixelShader9> covered_;
};

}  // namespace mesh

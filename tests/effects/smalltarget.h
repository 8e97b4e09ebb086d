#pragma once

#include <comptr.h>
#include <d3d9.h>

// Directs all drawing to 64 x 48 pixels without depth, where both sides of a triangle are seen.
inline ComPtr<IDirect3DSurface9> setSmallTarget(IDirect3DDevice9& device) {
    ComPtr<IDirect3DTexture9> target;
    ComPtr<IDirect3DSurface9> surface;
    device.CreateTexture(64, 48, 1, D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT, target.put(), nullptr);
    target->GetSurfaceLevel(0, surface.put());
    device.SetRenderTarget(0, surface.get());
    device.SetDepthStencilSurface(nullptr);
    device.SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    device.SetRenderState(D3DRS_ZENABLE, FALSE);
    return surface;
}

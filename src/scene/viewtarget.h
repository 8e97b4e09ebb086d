#pragma once

#include "core/rendererdevice.h"

namespace renderer {

// A picture of a view's size that passes draw and others read.
struct ViewTarget {
    ComPtr<IDirect3DTexture9> texture;
    ComPtr<IDirect3DSurface9> multisampled;  // drawn into instead, where the view has samples

    // What the device refuses stays null.
    void create(RendererDevice& device, CreationSite site, const D3DSURFACE_DESC& view, D3DFORMAT format,
                bool withMipmaps = false);
    void reset() { *this = {}; }

    ComPtr<IDirect3DSurface9> surface() const;     // to draw into
    void resolve(IDirect3DDevice9& device) const;  // afterwards, for those who read the texture
};

// One sample a pixel.
ComPtr<IDirect3DTexture9> createTargetTexture(RendererDevice& device, CreationSite site, uint32_t width,
                                              uint32_t height, D3DFORMAT format);
ComPtr<IDirect3DSurface9> createDepthSurface(RendererDevice& device, CreationSite site, const D3DSURFACE_DESC& view);

// What the device draws into at the moment.
void copyTarget(IDirect3DDevice9& device, IDirect3DTexture9& copy);

}  // namespace renderer

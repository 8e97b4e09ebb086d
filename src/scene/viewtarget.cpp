/*
 * Creates the textures and surfaces that passes draw into, and copies between them. In a view with
 * samples, a ViewTarget is drawn through a separate multisampled surface, and resolve() must run
 * before its texture is read; in a view without, surface() is the texture's own top level and
 * resolve() has nothing to do. Creation goes through the device's recovery with a retry, and a
 * failure shows as a null pointer.
 */
#include "scene/viewtarget.h"

namespace renderer {

namespace {

constexpr auto retry = RendererDevice::Recovery::retry;

ComPtr<IDirect3DTexture9> createTexture(RendererDevice& device, CreationSite site, const TextureForm& form) {
    ComPtr<IDirect3DTexture9> texture;
    device.createTexture(retry, site, form, texture);
    return texture;
}

}  // namespace

ComPtr<IDirect3DTexture9> createTargetTexture(RendererDevice& device, CreationSite site, uint32_t width,
                                              uint32_t height, D3DFORMAT format) {
    return createTexture(device, site, {width, height, format, D3DUSAGE_RENDERTARGET, D3DPOOL_DEFAULT});
}

ComPtr<IDirect3DSurface9> createDepthSurface(RendererDevice& device, CreationSite site, const D3DSURFACE_DESC& view) {
    ComPtr<IDirect3DSurface9> surface;
    device.createWithRecovery(retry, site, [&] {
        // The samples must match those of the color target it is bound with. Discarding is off, so
        // the depth outlives being unbound and can be copied.
        return device.device()->CreateDepthStencilSurface(view.Width, view.Height, D3DFMT_D24S8, view.MultiSampleType,
                                                          view.MultiSampleQuality, FALSE, surface.put(), nullptr);
    });
    return surface;
}

void copyTarget(IDirect3DDevice9& device, IDirect3DTexture9& copy) {
    ComPtr<IDirect3DSurface9> target, level;
    device.GetRenderTarget(0, target.put());
    copy.GetSurfaceLevel(0, level.put());
    // From a multisampled target this also resolves the samples.
    device.StretchRect(target.get(), nullptr, level.get(), nullptr, D3DTEXF_NONE);
}

void ViewTarget::create(RendererDevice& device, CreationSite site, const D3DSURFACE_DESC& view, D3DFORMAT format,
                        bool withMipmaps) {
    // With mipmaps the level count is 0, which asks for the full chain, and the driver fills the
    // smaller levels; otherwise there is one level.
    const DWORD usage = D3DUSAGE_RENDERTARGET | (withMipmaps ? D3DUSAGE_AUTOGENMIPMAP : 0);
    texture =
        createTexture(device, site, {view.Width, view.Height, format, usage, D3DPOOL_DEFAULT, withMipmaps ? 0u : 1u});
    // The member `multisampled` is not touched on this way, so a target that is made anew for
    // another view needs a reset() first.
    if (view.MultiSampleType == D3DMULTISAMPLE_NONE) return;
    device.createWithRecovery(retry, site, [&] {
        return device.device()->CreateRenderTarget(view.Width, view.Height, format, view.MultiSampleType,
                                                   view.MultiSampleQuality, FALSE, multisampled.put(), nullptr);
    });
}

ComPtr<IDirect3DSurface9> ViewTarget::surface() const {
    ComPtr<IDirect3DSurface9> level = multisampled;
    // Null when neither exists.
    if (!level && texture) texture->GetSurfaceLevel(0, level.put());
    return level;
}

void ViewTarget::resolve(IDirect3DDevice9& device) const {
    if (!multisampled || !texture) return;
    ComPtr<IDirect3DSurface9> level;
    texture->GetSurfaceLevel(0, level.put());
    device.StretchRect(multisampled.get(), nullptr, level.get(), nullptr, D3DTEXF_NONE);
}

}  // namespace renderer

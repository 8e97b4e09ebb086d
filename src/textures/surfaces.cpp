/*
 * Gives the CPU access to single texture levels: a surface is taken out of a texture, converted if
 * need be into a scratch copy, and locked for as long as a LockedSurface lives. Each Direct3D call
 * made here passes its HRESULT through one check that turns a failure into an exception, so
 * callers never see a half-made result.
 */
#include "textures/surfaces.h"

#include "textures/texelinfo.h"

#include <d3dx9.h>
#include <stdexcept>

namespace renderer {

namespace {

void check(HRESULT result) {
    if (FAILED(result)) throw std::runtime_error("can't read texture");
}

}  // namespace

ComPtr<IDirect3DSurface9> surfaceOf(IDirect3DBaseTexture9& texture, uint32_t side, uint32_t level) {
    ComPtr<IDirect3DSurface9> surface;
    check(isCubeTexture(&texture) ? static_cast<IDirect3DCubeTexture9&>(texture).GetCubeMapSurface(
                                        static_cast<D3DCUBEMAP_FACES>(side), level, surface.put())
                                  : static_cast<IDirect3DTexture9&>(texture).GetSurfaceLevel(level, surface.put()));
    return surface;
}

D3DSURFACE_DESC describe(IDirect3DSurface9& surface) {
    D3DSURFACE_DESC desc;
    check(surface.GetDesc(&desc));
    return desc;
}

void copyTexels(IDirect3DSurface9& source, IDirect3DSurface9& destination) {
    check(D3DXLoadSurfaceFromSurface(&destination, nullptr, nullptr, &source, nullptr, nullptr, D3DX_FILTER_NONE, 0));
}

ComPtr<IDirect3DSurface9> convertedCopy(IDirect3DSurface9& surface, D3DFORMAT format) {
    const D3DSURFACE_DESC desc = describe(surface);
    ComPtr<IDirect3DDevice9> device;
    ComPtr<IDirect3DSurface9> copy;
    check(surface.GetDevice(device.put()));
    // The scratch pool takes formats that the device itself can't use, and its surfaces can be
    // locked.
    check(device->CreateOffscreenPlainSurface(desc.Width, desc.Height, format, D3DPOOL_SCRATCH, copy.put(), nullptr));
    copyTexels(surface, *copy);
    return copy;
}

LockedSurface::LockedSurface(ComPtr<IDirect3DSurface9> surface, DWORD flags)
    : surface_(std::move(surface)), desc_(describe(*surface_)) {
    // If the lock fails, the constructor throws and the destructor doesn't run, so a surface that
    // isn't locked is not unlocked.
    check(surface_->LockRect(&locked_, nullptr, flags));
}

}  // namespace renderer

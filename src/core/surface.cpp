/*
 * Clears, copies, reads back, saves and presents Direct3D 9 surfaces. The shared template works on
 * a colour surface and an optional depth surface, which a CTargetSurface creates or is handed and
 * a CPrimarySurface takes from the device. Reading and saving go through resolved() first, because
 * samples must be merged before pixels can be fetched; reading then ends in copySurfaceToARGB().
 * Without a colour surface, as after a device loss, the shared methods report zeros, do nothing or
 * return false.
 */
#include "core/surface.h"

#include "core/formatinfo.h"
#include "core/rendertargetstate.h"
#include "foundation/colors.h"

#include <d3dx9.h>
#include <system.h>
#include <algorithm>
#include <cstring>

namespace renderer {

namespace {

RECT toRect(const Rect& rect) {
    return {rect.left, rect.top, rect.right, rect.bottom};
}

Rect intersection(const Rect& a, const Rect& b) {
    // Rectangles that do not overlap give crossed edges, which isEmpty() recognises: 0 to 10 and
    // 20 to 30 give left 20, right 10.
    return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
}

bool isEmpty(const Rect& rect) {
    return rect.left >= rect.right || rect.top >= rect.bottom;
}

}  // namespace

// The caller provides room for width times height values. The surface has to be a render target
// with one sample a pixel, since GetRenderTargetData refuses others.
bool copySurfaceToARGB(IDirect3DSurface9& surface, uint32_t* pixels) {
    D3DSURFACE_DESC desc;
    ComPtr<IDirect3DDevice9> device;
    ComPtr<IDirect3DSurface9> copy, converted;
    if (FAILED(surface.GetDesc(&desc)) || FAILED(surface.GetDevice(device.put()))) return false;
    // GetRenderTargetData demands a system memory surface of the same size and format, so any
    // change of format has to be a second step.
    if (FAILED(device->CreateOffscreenPlainSurface(desc.Width, desc.Height, desc.Format, D3DPOOL_SYSTEMMEM, copy.put(),
                                                   nullptr)) ||
        FAILED(device->GetRenderTargetData(&surface, copy.get())))
        return false;
    // Both surfaces have the same size, so without a filter each pixel is converted in its place.
    if (desc.Format != D3DFMT_A8R8G8B8) {
        if (FAILED(device->CreateOffscreenPlainSurface(desc.Width, desc.Height, D3DFMT_A8R8G8B8, D3DPOOL_SCRATCH,
                                                       converted.put(), nullptr)) ||
            FAILED(D3DXLoadSurfaceFromSurface(converted.get(), nullptr, nullptr, copy.get(), nullptr, nullptr,
                                              D3DX_FILTER_NONE, 0)))
            return false;
        copy = converted;
    }
    D3DLOCKED_RECT locked;
    if (FAILED(copy->LockRect(&locked, nullptr, D3DLOCK_READONLY))) return false;
    // The pitch may exceed the length of a row, so rows are copied singly: with a width of 100 and
    // a pitch of 512, 400 bytes are taken and 112 skipped.
    for (UINT row = 0; row < desc.Height; ++row)
        std::memcpy(pixels + size_t{row} * desc.Width,
                    static_cast<const char*>(locked.pBits) + size_t{row} * locked.Pitch,
                    size_t{desc.Width} * sizeof(uint32_t));
    copy->UnlockRect();
    return true;
}

// All surfaces

template <typename Interface>
D3DSURFACE_DESC SurfaceBase<Interface>::description() const {
    D3DSURFACE_DESC desc = {};
    if (color_) color_->GetDesc(&desc);
    return desc;
}

template <typename Interface>
ComPtr<IDirect3DSurface9> SurfaceBase<Interface>::resolved() const {
    const D3DSURFACE_DESC desc = description();
    // Also the way out without a surface: the type in the zeroed description equals
    // D3DMULTISAMPLE_NONE, and color_ is null.
    if (desc.MultiSampleType == D3DMULTISAMPLE_NONE) return color_;
    ComPtr<IDirect3DSurface9> copy;
    IDirect3DDevice9& device = *device_.device();
    device_.createWithRecovery(RendererDevice::Recovery::retry, {"targetsurface", 40}, [&] {
        return device.CreateRenderTarget(desc.Width, desc.Height, desc.Format, D3DMULTISAMPLE_NONE, 0, FALSE,
                                         copy.put(), nullptr);
    });
    // StretchRect merges the samples. If it fails, the copy holds undefined pixels and is dropped,
    // so that callers see null instead.
    if (copy && FAILED(device.StretchRect(color_.get(), nullptr, copy.get(), nullptr, D3DTEXF_NONE))) copy.reset();
    return copy;
}

template <typename Interface>
void SurfaceBase<Interface>::getSize(uint32_t* width, uint32_t* height) {
    const D3DSURFACE_DESC desc = description();
    *width = desc.Width;
    *height = desc.Height;
}

template <typename Interface>
float SurfaceBase<Interface>::getAspectRatio() {
    const D3DSURFACE_DESC desc = description();
    // Without a surface the height is 0; the ratio is then 1 instead of a division by zero.
    return desc.Height ? static_cast<float>(desc.Width) / static_cast<float>(desc.Height) : 1;
}

// Also the depth: what is drawn without a scene would else be hidden behind all that was drawn before.
template <typename Interface>
void SurfaceBase<Interface>::clear(const ColorRGBA& color) {
    if (!color_) return;
    IDirect3DDevice9& device = *device_.device();
    device.ColorFill(color_.get(), nullptr, toARGB(color));
    if (!depth_) return;
    const CRenderTargetState current(device);
    // ColorFill needs no bound target, but depth is cleared only through the device's current one.
    // Setting target 0 also resets the viewport to the full surface; Clear would otherwise stop at
    // the old viewport's edges.
    device.SetRenderTarget(0, color_.get());
    device.SetDepthStencilSurface(depth_.get());
    device.Clear(0, nullptr, D3DCLEAR_ZBUFFER, 0, 1, 0);
}

template <typename Interface>
void SurfaceBase<Interface>::clearRect(const ColorRGBA& color, const Rect& rect) {
    const RECT filled = toRect(rect);
    if (color_) device_.device()->ColorFill(color_.get(), &filled, toARGB(color));
}

template <typename Interface>
bool SurfaceBase<Interface>::copyTo(IBase* destination, const Rect* source, const Rect* destinationRect) {
    ID3DSurface* target = queryInterface<ID3DSurface>(destination);
    if (!color_ || !target || !target->getSurface()) return false;
    // A null rectangle stands for the whole surface. The empty RECT is only a filler, as
    // StretchRect then gets a null pointer.
    const RECT from = source ? toRect(*source) : RECT{};
    const RECT to = destinationRect ? toRect(*destinationRect) : RECT{};
    return SUCCEEDED(device_.device()->StretchRect(color_.get(), source ? &from : nullptr, target->getSurface(),
                                                   destinationRect ? &to : nullptr, D3DTEXF_NONE));
}

template <typename Interface>
bool SurfaceBase<Interface>::readPixels(uint32_t* pixels) {
    const ComPtr<IDirect3DSurface9> surface = resolved();
    return surface && copySurfaceToARGB(*surface, pixels);
}

template <typename Interface>
bool SurfaceBase<Interface>::saveToFile(const WChar* nativePath) {
    const ComPtr<IDirect3DSurface9> surface = resolved();
    return surface && SUCCEEDED(D3DXSaveSurfaceToFileW(nativePath, D3DXIFF_DDS, surface.get(), nullptr, nullptr));
}

// The template's methods are defined in this source file, so each further interface needs its own
// instantiation here, or its users will not link.
template class SurfaceBase<ITargetSurface>;
template class SurfaceBase<IPresentableSurface>;

// Offscreen targets

CTargetSurface::CTargetSurface(RendererDevice& device, IRenderer* renderer, uint32_t width, uint32_t height,
                               uint8_t quality)
    : SurfaceBase(device, renderer), quality_(quality) {
    const D3DFORMAT format = device.presentParameters().BackBufferFormat;
    // Quality 0 means no multisampling; any other value goes to the device unchanged as the
    // quality level of the nonmaskable type.
    const D3DMULTISAMPLE_TYPE type = quality ? D3DMULTISAMPLE_NONMASKABLE : D3DMULTISAMPLE_NONE;
    HRESULT result = device.createWithRecovery(RendererDevice::Recovery::final, {"targetsurface", 17}, [&] {
        return device.device()->CreateRenderTarget(width, height, format, type, quality, FALSE, color_.put(), nullptr);
    });
    if (FAILED(result)) throw std::runtime_error("can't create " + std::string(formatName(format)) + " surface");

    const D3DFORMAT depthFormat = device.findDepthFormat(format, true);
    // Depth and colour surfaces must agree in multisample type and quality to be used together,
    // hence the same two values as above.
    result = device.createWithRecovery(RendererDevice::Recovery::final, {"targetsurface", 24}, [&] {
        return device.device()->CreateDepthStencilSurface(width, height, depthFormat, type, quality, FALSE,
                                                          depth_.put(), nullptr);
    });
    if (FAILED(result)) throw std::runtime_error("can't create depth surface");
}

void* CTargetSurface::query(uint32_t wanted) {
    // The interfaces lie at different addresses within the object. Since the result is a void
    // pointer, it must be cast to exactly the one asked for.
    if (wanted == ITargetSurface::id) return static_cast<ITargetSurface*>(this);
    if (wanted == ID3DSurface::id) return static_cast<ID3DSurface*>(this);
    return nullptr;
}

void CTargetSurface::release() {
    // A target still locked is only marked; the unlock() that brings the count to 0 then deletes
    // it.
    if (lockCount_)
        releasePending_ = true;
    else
        delete this;
}

void CTargetSurface::unlock() {
    // Each call must match an earlier lock(), as the count is unsigned. The object may be gone
    // afterwards, so nothing may touch it here after the delete.
    if (--lockCount_ == 0 && releasePending_) delete this;
}

// The back buffer

CPrimarySurface::CPrimarySurface(RendererDevice& device, IRenderer* renderer)
    : SurfaceBase(device, renderer), registration_(device, this) {
    // Takes whatever target is bound at this moment, so the object must be made while the back
    // buffer is still the device's target.
    restore();
}

void* CPrimarySurface::query(uint32_t wanted) {
    if (wanted == IPresentableSurface::id) return static_cast<IPresentableSurface*>(this);
    if (wanted == ITargetSurface::id) return static_cast<ITargetSurface*>(this);
    if (wanted == ID3DSurface::id) return static_cast<ID3DSurface*>(this);
    if (wanted == IDiscardable::id) return static_cast<IDiscardable*>(this);
    return nullptr;
}

// Only a lost device takes the back buffer away. When it is video memory that is looked for, the device may be drawing
// to another target, and would give that one for the back buffer.
void CPrimarySurface::discard() {
    if (SUCCEEDED(device_.device()->TestCooperativeLevel())) return;
    // The device cannot be reset while references to its back buffer are held.
    color_.reset();
    depth_.reset();
}

void CPrimarySurface::restore() {
    // Surfaces that discard() kept are still right, and another target may be bound by now.
    if (color_) return;
    device_.device()->GetRenderTarget(0, color_.put());
    device_.device()->GetDepthStencilSurface(depth_.put());
}

bool CPrimarySurface::present(const Rect* source, uint32_t window) {
    RECT from, to;
    if (source) {
        const D3DSURFACE_DESC desc = description();
        const Rect clipped =
            intersection(*source, {0, 0, static_cast<int32_t>(desc.Width), static_cast<int32_t>(desc.Height)});
        // Nothing of the source lies on the back buffer, which counts as success.
        if (isEmpty(clipped)) return true;
        from = to = toRect(clipped);
        if (const auto size = window ? platform::windowSize(window) : std::nullopt)
            // What was clipped away is missing in the window too.
            to = {clipped.left - source->left, clipped.top - source->top,
                  static_cast<LONG>(size->width) + clipped.right - source->right,
                  static_cast<LONG>(size->height) + clipped.bottom - source->bottom};
    }
    const HRESULT result = device_.device()->Present(source ? &from : nullptr, source ? &to : nullptr, window, nullptr);
    // A lost device is no failure to the caller: the frame is missing, and the device objects are
    // given up.
    if (result == D3DERR_DEVICELOST) device_.discardDeviceObjects();
    return SUCCEEDED(result) || result == D3DERR_DEVICELOST;
}

}  // namespace renderer

/*
 * Moves pixels from surface to surface: back from a target or the front buffer into memory,
 * stretched or filled within the default pool, and up from system memory. The calls that reach the
 * driver check their arguments before they look at loss_, so a wrong call is refused on a lost
 * device too. On a lost device the two read-backs answer D3DERR_DEVICELOST, because their caller
 * would have no pixels to look at, while the calls that write to the default pool do nothing and
 * answer D3D_OK.
 */
#include "device/device.h"
#include "image/pixelformat.h"

#include <cstring>

// Copies between surfaces.
namespace device {

namespace {

bool sameSize(const Surface& a, const Surface& b) {
    return a.shape().width == b.shape().width && a.shape().height == b.shape().height;
}

bool isWhole(const RECT& rect, const Surface& surface) {
    // RECT is four LONGs without padding, so comparing the bytes compares the edges. A caller's
    // null rectangle has become area() by then and passes.
    const RECT area = surface.area();
    return std::memcmp(&rect, &area, sizeof(rect)) == 0;
}

}  // namespace

HRESULT Device::GetBackBuffer(UINT swapChain, UINT index, D3DBACKBUFFER_TYPE /*type*/, IDirect3DSurface9** surface) {
    return swapChain == 0 && index == 0 ? give(backBuffer_.get(), surface) : D3DERR_INVALIDCALL;
}

HRESULT Device::GetRenderTargetData(IDirect3DSurface9* from, IDirect3DSurface9* to) {
    if (!from || !to) return D3DERR_INVALIDCALL;
    Surface& target = static_cast<Surface&>(*from);
    Surface& memory = static_cast<Surface&>(*to);
    // The read takes no rectangle, so both sizes have to be equal. Formats are compared by the
    // address of their description, not by its content.
    if (isForeign(&target) || !(target.shape().usage & D3DUSAGE_RENDERTARGET) || target.isMultisampled() ||
        memory.shape().pool != D3DPOOL_SYSTEMMEM || &target.format() != &memory.format() || !sameSize(target, memory)) {
        return D3DERR_INVALIDCALL;
    }
    if (loss_ != Loss::none) return D3DERR_DEVICELOST;
    driver_->read(target, memory.texels());
    return D3D_OK;
}

HRESULT Device::GetFrontBufferData(UINT swapChain, IDirect3DSurface9* destination) {
    if (swapChain != 0 || !destination || !frontBuffer_) return D3DERR_INVALIDCALL;
    Surface& memory = static_cast<Surface&>(*destination);
    const D3DPOOL pool = memory.shape().pool;
    if (memory.format().format != D3DFMT_A8R8G8B8 || !sameSize(memory, *frontBuffer_) ||
        (pool != D3DPOOL_SYSTEMMEM && pool != D3DPOOL_SCRATCH)) {
        return D3DERR_INVALIDCALL;
    }
    if (loss_ != Loss::none) return D3DERR_DEVICELOST;
    driver_->read(*frontBuffer_, memory.texels());
    return D3D_OK;
}

HRESULT Device::StretchRect(IDirect3DSurface9* from, const RECT* fromRect, IDirect3DSurface9* to, const RECT* toRect,
                            D3DTEXTUREFILTERTYPE filter) {
    // Refusing a copy onto itself also rules out overlapping rectangles. Of the filters, none,
    // point and linear pass.
    if (!from || !to || from == to || filter > D3DTEXF_LINEAR) return D3DERR_INVALIDCALL;
    Surface& source = static_cast<Surface&>(*from);
    Surface& destination = static_cast<Surface&>(*to);
    if (isForeign(&source) || isForeign(&destination)) return D3DERR_INVALIDCALL;
    const RECT sourceRect = fromRect ? *fromRect : source.area();
    const RECT destinationRect = toRect ? *toRect : destination.area();
    if (source.shape().pool != D3DPOOL_DEFAULT || destination.shape().pool != D3DPOOL_DEFAULT ||
        !isPart(sourceRect, source) || !isPart(destinationRect, destination)) {
        return D3DERR_INVALIDCALL;
    }
    const bool depth = source.format().uses & image::depth;
    if (depth) {
        // Depth is only ever copied as a whole.
        if (&source.format() != &destination.format() || !sameSize(source, destination) ||
            source.shape().quality != destination.shape().quality || !isWhole(sourceRect, source) ||
            !isWhole(destinationRect, destination)) {
            return D3DERR_INVALIDCALL;
        }
    } else if (!(destination.format().uses & image::drawn) || source.format().block) {
        // Colours may change format and size on the way, but the destination has to be drawable
        // and the source must not be in a block format.
        return D3DERR_INVALIDCALL;
    }
    if (loss_ != Loss::none) return D3D_OK;
    // An exception for lack of memory must not leave the interface call; here it becomes a result
    // code.
    return withinMemory([&] {
        const bool smooth = filter == D3DTEXF_LINEAR && !depth;
        driver_->copy(source, sourceRect, destination, destinationRect, smooth);
        return D3D_OK;
    });
}

HRESULT Device::ColorFill(IDirect3DSurface9* surface, const RECT* rect, D3DCOLOR color) {
    if (!surface) return D3DERR_INVALIDCALL;
    Surface& target = static_cast<Surface&>(*surface);
    const RECT area = rect ? *rect : target.area();
    if (isForeign(&target) || target.shape().pool != D3DPOOL_DEFAULT || !(target.format().uses & image::drawn) ||
        !isPart(area, target)) {
        return D3DERR_INVALIDCALL;
    }
    if (loss_ == Loss::none) driver_->fill(target, area, color);
    return D3D_OK;
}

HRESULT Device::UpdateSurface(IDirect3DSurface9* from, const RECT* fromRect, IDirect3DSurface9* to,
                              const POINT* position) {
    if (!from || !to) return D3DERR_INVALIDCALL;
    Surface& source = static_cast<Surface&>(*from);
    Surface& destination = static_cast<Surface&>(*to);
    const RECT rect = fromRect ? *fromRect : source.area();
    const POINT corner = position ? *position : POINT{0, 0};
    // The copy keeps its size: a source of {10, 20, 42, 36} put at {100, 50} gives {100, 50, 132,
    // 66}.
    const RECT target{corner.x, corner.y, corner.x + rect.right - rect.left, corner.y + rect.bottom - rect.top};
    if (isForeign(&destination) || source.shape().pool != D3DPOOL_SYSTEMMEM ||
        destination.shape().pool != D3DPOOL_DEFAULT || &source.format() != &destination.format() ||
        destination.isMultisampled() || !isPart(rect, source) || !isPart(target, destination)) {
        return D3DERR_INVALIDCALL;
    }
    if (loss_ == Loss::none) {
        // The pointer starts at the first texel of the rectangle, but the pitch is that of the
        // whole source, so that each step leads to the same column one row down.
        driver_->write(destination, target, texelAt(source.texels(), rect.left, rect.top), source.texels().pitch);
    }
    return D3D_OK;
}

}  // namespace device

#include "effects/scissor.h"

#include "foundation/math.h"

#include <d3d9.h>
#include <algorithm>

namespace renderer {

namespace {

// The part of a target's edge that lies in the rectangle, rounded outwards.
struct PixelRange {
    PixelRange(float min, float max, uint32_t size)
        : first(toPixel(std::floor((min + 1) * 0.5f * static_cast<float>(size)), size)),
          end(toPixel(std::ceil((max + 1) * 0.5f * static_cast<float>(size)), size)) {}

    static LONG toPixel(float place, uint32_t size) { return std::clamp<LONG>(truncToInt(place), 0, size); }

    LONG first, end;
};

}  // namespace

std::optional<ScreenRect> findSeenRectangle(const CObb3D& box, const CViewRenderInfo& view) {
    // What lies behind the plane of a mirror may still lie behind the eye.
    const std::optional<ScreenRect> rectangle = projectObbScreenRect(view.openViewProjection, box);
    const bool isSeen =
        rectangle && rectangle->min.x < 1 && rectangle->max.x > -1 && rectangle->min.y < 1 && rectangle->max.y > -1;
    return isSeen ? rectangle : std::nullopt;
}

void setScissor(IDirect3DDevice9& device, const ScreenRect& rectangle, const CViewRenderInfo& view) {
    const PixelRange x(rectangle.min.x, rectangle.max.x, view.width);
    const PixelRange y(-rectangle.max.y, -rectangle.min.y, view.height);  // rows go down
    const RECT pixels = {x.first, y.first, x.end, y.end};
    device.SetScissorRect(&pixels);
    device.SetRenderState(D3DRS_SCISSORTESTENABLE, TRUE);
}

}  // namespace renderer

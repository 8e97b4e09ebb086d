/*
 * Clips rectangles in screen coordinates from -1 to 1 and turns them into pixel rectangles, whose
 * y axis points down.
 */
#include "scene/screenarea.h"

namespace renderer {

std::optional<ScreenRect> clipToScreen(const ScreenRect& area) {
    const ScreenRect clipped = {maximum(area.min, wholeScreen.min), minimum(area.max, wholeScreen.max)};
    if (clipped.min.x > clipped.max.x || clipped.min.y > clipped.max.y) return {};
    return clipped;
}

RECT toPixels(const ScreenRect& area, uint32_t width, uint32_t height) {
    const auto first = [](float place, uint32_t size) {
        return std::clamp(truncToInt(std::floor(static_cast<float>(size) * place)), 0, static_cast<int32_t>(size));
    };
    const auto end = [](float place, uint32_t size) {
        return std::clamp(truncToInt(std::ceil(static_cast<float>(size) * place)), 0, static_cast<int32_t>(size));
    };
    // On a target 100 wide, x from -0.5 to 0.25 gives 25 and 62.5, which is rounded up to 63, one
    // past the last pixel touched. The largest y becomes the top.
    return {first((area.min.x + 1) / 2, width), first((1 - area.max.y) / 2, height), end((area.max.x + 1) / 2, width),
            end((1 - area.min.y) / 2, height)};
}

}  // namespace renderer

#pragma once

#include "geomath/viewfrustum.h"

#include <d3d9.h>

namespace renderer {

inline constexpr ScreenRect wholeScreen = {{-1, -1}, {1, 1}};

// The part of it that shows, or nothing.
std::optional<ScreenRect> clipToScreen(const ScreenRect& area);

// All pixels that it touches, on a target of that size.
RECT toPixels(const ScreenRect& area, uint32_t width, uint32_t height);

}  // namespace renderer

#pragma once

#include "effects/viewrenderinfo.h"
#include "geomath/viewfrustum.h"

struct IDirect3DDevice9;

namespace renderer {

// Where a box can be seen. Nothing when that is nowhere.
std::optional<ScreenRect> findSeenRectangle(const CObb3D& box, const CViewRenderInfo& view);

// Switches the scissor test on: nothing is drawn outside of the rectangle. A new target puts an end to that.
void setScissor(IDirect3DDevice9& device, const ScreenRect& rectangle, const CViewRenderInfo& view);

}  // namespace renderer

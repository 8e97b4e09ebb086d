#pragma once

#include "lighting/lightmaptype.h"

// What smooths lightmaps and fills the gaps between their charts, so that textures that are read between texels never
// show what lies beside a chart. Coverage is a byte for each texel, set where it holds light.

namespace renderer {

using CoverageMask = std::vector<uint8_t>;

// A direction as a colour. Grey stands for none, and for what is left of opposite ones.
ColorRGB encodeDirection(const CVector3& direction);

// For two texels around what is covered.
void fillUncoveredTexels(ColorGrid& grid, std::span<const uint8_t> covered);

// A page with its smaller versions, all filled for `passes` texels. Colours are smoothed first; directions stay as they
// are.
LightmapLevels finishLightmapLevels(const LightmapType& type, ColorGrid page, CoverageMask covered, uint32_t passes);

}  // namespace renderer

#pragma once

#include "norvane/base.h"

#include <array>
#include <span>
#include <vector>

// Colours of light, row by row.
struct ColorGrid {
    uint32_t width = 0, height = 0;
    std::vector<ColorRGB> texels;
};

// Draws a triangle of one image into a triangle of another, smoothly. Corners are in texels, which stand at whole
// numbers. `covered` holds a byte for each texel of the target: what is set there stays as it is, the rest of the
// triangle is drawn and then set.
void rasterizeTriangleLightmapSet(ColorGrid& target, std::span<uint8_t> covered, const std::array<CVector2, 3>& corners,
                                  const ColorGrid& source, const std::array<CVector2, 3>& sourceCorners);
// The same for the texels that its edges are read from. A narrow triangle passes between the others.
void rasterizeLightmapEdges(ColorGrid& target, std::span<uint8_t> covered, const std::array<CVector2, 3>& corners,
                            const ColorGrid& source, const std::array<CVector2, 3>& sourceCorners);

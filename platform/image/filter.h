#pragma once

#include "image/image.h"

#include <span>

namespace image {

enum class Filter {
    none,      // texel for texel from the upper left corner; what the source does not reach becomes 0
    point,     // the nearest texel
    linear,    // between the nearest two in each direction
    triangle,  // every texel of the source counts alike, its weight falling off over two texels of the result
    box,       // the mean of what a texel of the result covers
};

// What lies beyond the edges: the picture again, as on a tiled surface, or its mirror image.
enum class Edges { wrap, mirror };

// Scales from any size and format to any other.
void resample(const Texels& source, const Texels& destination, Filter filter, Edges edges = Edges::wrap);

// Fills each level from the one before it, starting with the second.
void fillLevels(std::span<const Texels> levels, Filter filter, Edges edges = Edges::wrap);

// Normals of a surface whose heights are the brightness of `heights`. Red leans with growing u, to the right, and green
// with growing v, down the picture: the tangent frame that goes with it has its binormal along growing v. Heights count
// in texels, times the amplitude; the picture repeats beyond its edges.
void computeNormals(const Texels& heights, const Texels& normals, float amplitude);

}  // namespace image

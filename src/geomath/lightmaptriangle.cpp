/*
 * Copies light from a triangle of one image into a triangle of another. Both entry points turn a
 * target texel into weights of the three corners, blend the source corners with them and hand the
 * resulting source position to `cover`. That checks the bounds and the `covered` bytes before
 * `sample` blends up to four texels around the position. Whoever covers a texel first keeps it, so
 * the order of calls decides what is seen where triangles and edges meet.
 */
#include "geomath/lightmaptriangle.h"

#include "foundation/math.h"
#include "geomath/barycentric.h"
#include "geomath/rasterizetriangle.h"

namespace {

// The two texels of a row or column that a position lies between.
struct Neighbours {
    uint32_t first, second;
    float weight;  // of the second; negative before the first texel, so that the colours go on as they began

    Neighbours(float position, uint32_t size) {
        // In a row of 4 texels, position 2.25 gives texels 2 and 3 with weight 0.25. From 3 on
        // both are texel 3 and the weight is 0, so nothing is read past the end.
        first = std::min(truncToInt<uint32_t>(position), size - 1);
        second = std::min(first + 1, size - 1);
        weight = first == second ? 0 : std::fmod(position, 1.0f);
    }
};

ColorRGB sample(const ColorGrid& image, const CVector2& position) {
    const Neighbours x(position.x, image.width), y(position.y, image.height);
    const auto row = [&](uint32_t index) {
        const ColorRGB* texels = &image.texels[size_t{index} * image.width];
        return texels[x.first] * (1 - x.weight) + texels[x.second] * x.weight;
    };
    return row(y.first) * (1 - y.weight) + row(y.second) * y.weight;
}

// What is covered stays as it is.
void cover(ColorGrid& target, std::span<uint8_t> covered, int32_t x, int32_t y, const ColorGrid& source,
           const CVector2& position) {
    if (x < 0 || y < 0 || uint32_t(x) >= target.width || uint32_t(y) >= target.height) return;
    const size_t texel = size_t(y) * target.width + x;
    if (covered[texel]) return;
    covered[texel] = 1;
    target.texels[texel] = sample(source, position);
}

}  // namespace

void rasterizeTriangleLightmapSet(ColorGrid& target, std::span<uint8_t> covered, const std::array<CVector2, 3>& corners,
                                  const ColorGrid& source, const std::array<CVector2, 3>& sourceCorners) {
    const auto& [p0, p1, p2] = corners;
    rasterizeTriangle(p0, p1, p2, [&](int32_t x, int32_t y) {
        const auto [w0, w1] = barycentric2D({static_cast<float>(x), static_cast<float>(y)}, p2, p0, p1);
        // Only snapping gave the triangle an area.
        if (!std::isfinite(w0) || !std::isfinite(w1)) return false;
        // The weights refer to the corners before they snap, so at the rim one may be slightly
        // negative and the source position a little outside its triangle.
        cover(target, covered, x, y, source,
              sourceCorners[0] * w0 + sourceCorners[1] * w1 + sourceCorners[2] * (1 - (w0 + w1)));
        return false;
    });
}

void rasterizeLightmapEdges(ColorGrid& target, std::span<uint8_t> covered, const std::array<CVector2, 3>& corners,
                            const ColorGrid& source, const std::array<CVector2, 3>& sourceCorners) {
    // Positions may repeat or lie outside the target; `cover` drops both.
    forEachTexelAtEdges(corners, [&](int32_t x, int32_t y, const CVector3& weights) {
        cover(target, covered, x, y, source,
              sourceCorners[0] * weights.x + sourceCorners[1] * weights.y + sourceCorners[2] * weights.z);
    });
}

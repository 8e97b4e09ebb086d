/*
 * Lays a triangle flat in a small raster and keeps a record for each texel that is asked for. The
 * constructor checks the edges, turns the triangle so that one edge lies at x = 0, stretches it
 * and sizes the raster to fit. That size stays fixed, and getTexel relies on it to find a record's
 * place.
 */
#include "lighting/facelighting.h"

#include "foundation/errors.h"
#include "foundation/math.h"

namespace renderer {

namespace {

constexpr float shortestEdge = 1e-6f;

float length(const CVector2& v) {
    return std::sqrt(dot(v, v));
}

// The largest coordinate is the whole size only because the constructor puts no corner below 0.
float extent(const std::array<CVector2, 3>& corners, float CVector2::*axis) {
    return std::max({corners[0].*axis, corners[1].*axis, corners[2].*axis});
}

// A corner at 0 stays there.
void stretch(std::array<CVector2, 3>& corners, float CVector2::*axis, float minSize) {
    const float size = extent(corners, axis);
    if (minSize <= size) return;
    // A size of 0 makes the factor infinite and 0 times that no number, which the constructor's
    // isfinite test refuses.
    for (CVector2& corner : corners) corner.*axis *= minSize / size;
}

}  // namespace

// The first edge lies along y, the third corner to its right.
CFaceLighting::CFaceLighting(const std::array<CVector2, 3>& corners, float minSize) {
    const auto& [a, b, c] = corners;
    const CVector2 toSecond = b - a, toThird = c - a;
    const float edge = length(toSecond);
    const auto refuse = [] { throw gen_exception("too thin triangle"); };
    for (const float size : {edge, length(toThird), length(b - c)}) {
        if (!(size >= shortestEdge)) refuse();  // one that is no number, too
    }

    const CVector2 along = toSecond / edge;
    const float ahead = dot(toThird, along), across = std::abs(toThird.x * along.y - toThird.y * along.x);
    if (ahead >= 0)
        corners_ = {{{0, 0}, {0, edge}, {across, ahead}}};
    else
        corners_ = {{{0, edge}, {0, 0}, {across, -ahead}}};

    stretch(corners_, &CVector2::y, minSize);
    stretch(corners_, &CVector2::x, minSize);
    const float right = extent(corners_, &CVector2::x), bottom = extent(corners_, &CVector2::y);
    // Corners on one line: no stretching gives them a width.
    if (!std::isfinite(right) || !std::isfinite(bottom)) refuse();

    // One more than the rounded size, so that the far corner has a texel too: 4.2 gives 6 columns,
    // 4 gives 5.
    width_ = truncToInt<uint32_t>(std::ceil(right)) + 1;
    height_ = truncToInt<uint32_t>(std::ceil(bottom)) + 1;
    texels_.resize(size_t{width_} * height_);
    coverage_.resize(texels_.size());
}

TexelLighting& CFaceLighting::getTexel(uint32_t row, uint32_t column) {
    std::unique_ptr<TexelLighting>& texel = texels_[size_t{row} * width_ + column];
    if (!texel) texel = std::make_unique<TexelLighting>();
    return *texel;
}

}  // namespace renderer

/*
 * Turns a baked page into four finished levels, each half as wide and high as the one before.
 * Averages are taken over covered texels alone, so the emptiness between charts never darkens
 * their edges. The smaller levels are shrunk from the untouched page first; then each level is
 * smoothed, if it holds colours, and its covered area is grown outwards. Directions pass through
 * the same averaging, but get their unit length back afterwards.
 */
#include "lighting/lightmaplevels.h"

#include "foundation/math.h"
#include "foundation/mathtables.h"

namespace renderer {

namespace {

struct CoveredGrid {
    ColorGrid grid;
    CoverageMask covered;
};

// The sum of covered texels, each with its weight.
struct TexelSum {
    ColorRGB color;
    float weight = 0;

    void add(const ColorRGB& texel, float texelWeight) {
        color += texel * texelWeight;
        weight += texelWeight;
    }
};

// Calls visit(texel, x, y) for what is covered between two corners, the second one not included. They may lie outside.
template <typename Visit>
void forEachCovered(const ColorGrid& grid, std::span<const uint8_t> covered, int64_t left, int64_t top, int64_t right,
                    int64_t bottom, Visit&& visit) {
    // Clipping here lets callers pass windows that hang over the page's edge. The coordinates are
    // signed, since x - 2 at the left edge is below zero.
    right = std::min<int64_t>(right, grid.width);
    bottom = std::min<int64_t>(bottom, grid.height);
    for (int64_t y = std::max<int64_t>(top, 0); y < bottom; ++y) {
        for (int64_t x = std::max<int64_t>(left, 0); x < right; ++x) {
            const size_t texel = y * grid.width + x;
            if (covered[texel]) visit(grid.texels[texel], x, y);
        }
    }
}

// What becomes of an average: colours stay, directions get their length back.
using FinishAverage = ColorRGB (*)(const ColorRGB&);

ColorRGB keepColor(const ColorRGB& average) {
    return average;
}

// Undoes the encoding, from 0..1 back to -1..1, and encodes the result anew at unit length.
// Opposite directions average to grey, which decodes to zero and stays grey.
ColorRGB renewDirection(const ColorRGB& average) {
    return encodeDirection(CVector3{average.r, average.g, average.b} * 2 - CVector3{1, 1, 1});
}

CoveredGrid shrink(const ColorGrid& page, const CoverageMask& covered, uint32_t level, FinishAverage finish) {
    CoveredGrid result;
    // Sizes round down, so an odd last column has no block: a page 5 wide gives 2 texels at level
    // 1, and column 4 is left out. A page narrower than 8 has no texels at level 3.
    result.grid = {page.width >> level, page.height >> level, {}};
    const int64_t block = int64_t{1} << level;
    for (int64_t y = 0; y < result.grid.height; ++y) {
        for (int64_t x = 0; x < result.grid.width; ++x) {
            TexelSum sum;
            forEachCovered(page, covered, x * block, y * block, (x + 1) * block, (y + 1) * block,
                           [&](const ColorRGB& texel, int64_t, int64_t) { sum.add(texel, 1); });
            // One covered texel in a block is enough to cover the smaller one, and it then sets
            // the value alone.
            result.covered.push_back(sum.weight > 0);
            result.grid.texels.push_back(sum.weight > 0 ? finish(sum.color / sum.weight) : ColorRGB());
        }
    }
    return result;
}

// Texels beside a chart get a value too, and what is not covered counts nowhere.
void smooth(ColorGrid& grid, const CoverageMask& covered) {
    static const std::array<float, 25> weights = buildGaussianWeights();
    // Results go to a copy, as later texels still have to read their neighbours unsmoothed.
    std::vector<ColorRGB> smoothed = grid.texels;
    for (int64_t y = 0; y < grid.height; ++y) {
        for (int64_t x = 0; x < grid.width; ++x) {
            TexelSum sum;
            forEachCovered(grid, covered, x - 2, y - 2, x + 3, y + 3,
                           [&](const ColorRGB& texel, int64_t atX, int64_t atY) {
                               // Picks from a 5 by 5 table, row by row: the neighbour one to the
                               // right and one above is at (-1 + 2) * 5 + 1 + 2 = 8.
                               sum.add(texel, weights[(atY - y + 2) * 5 + atX - x + 2]);
                           });
            if (sum.weight > 0) smoothed[y * grid.width + x] = sum.color / sum.weight;
        }
    }
    grid.texels = std::move(smoothed);
}

// Each pass covers the texels that touch what was covered before it.
void dilate(ColorGrid& grid, CoverageMask covered, uint32_t passes, FinishAverage finish) {
    for (; passes > 0; --passes) {
        // Texels filled in this pass are marked in the copy alone. If they counted at once, values
        // would run along the scan direction, and one pass would reach further than one texel.
        CoverageMask next = covered;
        for (int64_t y = 0; y < grid.height; ++y) {
            for (int64_t x = 0; x < grid.width; ++x) {
                const size_t texel = y * grid.width + x;
                if (covered[texel]) continue;
                TexelSum sum;
                forEachCovered(grid, covered, x - 1, y - 1, x + 2, y + 2,
                               [&](const ColorRGB& neighbour, int64_t, int64_t) { sum.add(neighbour, 1); });
                if (sum.weight == 0) continue;
                grid.texels[texel] = finish(sum.color / sum.weight);
                next[texel] = 1;
            }
        }
        // Nothing was left to fill, so further passes would change nothing.
        if (next == covered) return;
        covered = std::move(next);
    }
}

}  // namespace

ColorRGB encodeDirection(const CVector3& direction) {
    const float size = length(direction);
    // Very short vectors become zero instead of being blown up to unit length, and so encode as
    // grey. A direction of (0, 0, 1) becomes (0.5, 0.5, 1).
    const CVector3 unit = size > 1e-6f ? direction / size : CVector3();
    return ColorRGB{unit.x + 1, unit.y + 1, unit.z + 1} * 0.5f;
}

void fillUncoveredTexels(ColorGrid& grid, std::span<const uint8_t> covered) {
    dilate(grid, CoverageMask(covered.begin(), covered.end()), 2, keepColor);
}

LightmapLevels finishLightmapLevels(const LightmapType& type, ColorGrid page, CoverageMask covered, uint32_t passes) {
    const FinishAverage finish = type.isDirection() ? renewDirection : keepColor;
    std::array<CoveredGrid, 4> levels;
    // Has to come before the page is moved into level 0, and reads it before smoothing, so that no
    // level is smoothed twice.
    for (uint32_t level = 1; level < levels.size(); ++level) levels[level] = shrink(page, covered, level, finish);
    levels[0] = {std::move(page), std::move(covered)};

    LightmapLevels finished;
    for (uint32_t level = 0; level < levels.size(); ++level) {
        ColorGrid& grid = levels[level].grid;
        if (!type.isDirection()) smooth(grid, levels[level].covered);
        // Coverage is still that from before smoothing, so the values that smoothing put beside
        // charts are replaced as far as the passes reach.
        dilate(grid, std::move(levels[level].covered), passes, finish);
        finished[level] = std::move(grid);
    }
    return finished;
}

}  // namespace renderer

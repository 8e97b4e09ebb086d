/*
 * Turns a lighting grid into colours for points in a box. cover() has to come first: it picks the
 * cells around the box and fills them with leaf numbers and group colours, or takes one average
 * when there are too many. colorAt() then blends neighbouring cells, and completeColor() adds a
 * cell's leaf colour and lights when it is first asked for. That step reads the grid again, so
 * clear() must be called when the grid or its lights change.
 */
#include "particles/lightcells.h"

#include "foundation/packedvalues.h"
#include "scene/lightregistry.h"

#include <bit>
#include <cmath>
#include <functional>

namespace renderer {

namespace {

ColorRGB unpack(uint32_t rgbe) {
    return rgbeToColor(std::bit_cast<RgbePixel>(rgbe));
}

bool contains(const CellRange& range, const CellRange& part) {
    for (size_t axis = 0; axis < 3; ++axis)
        if (part.first[axis] < range.first[axis] || part.last[axis] > range.last[axis]) return false;
    return true;
}

// Multiplied in 64 bits, since 3000 cells along each axis are 27 billion, more than 32 bits hold.
uint64_t countCells(const CellRange& range) {
    uint64_t count = 1;
    for (size_t axis = 0; axis < 3; ++axis) count *= range.last[axis] - range.first[axis] + 1;
    return count;
}

// Also for what is no number.
float clampTo(float value, float last) {
    // fmin returns its other operand for a NaN, so a NaN becomes `last` and the callers' casts to
    // uint32_t stay defined.
    return std::fmax(std::fmin(value, last), 0.0f);
}

}  // namespace

// A grid's file may name channels that there are not.
bool CLightCells::isActive(uint32_t channel) const {
    // The bound is tested first, because shifting a 32-bit mask by 32 or more is undefined.
    return channel < 32 && (lights_.activeMask() >> channel & 1);
}

// Whole numbers are the middles of cells.
CVector3 CLightCells::toCells(const CVector3& point) const {
    // Needs a grid. A point 2.5 cell sizes from the origin becomes 2, the middle of cell 2.
    const CLightingGrid& grid = *lights_.grid();
    return eachComponent(std::divides(), point - grid.origin(), grid.cellSize()) - CVector3{0.5f, 0.5f, 0.5f};
}

// At least two cells along each axis: light is blended between them.
CellRange CLightCells::findRange(const CBounds3D& box) const {
    const CVector3 min = toCells(box.min), max = toCells(box.max);
    CellRange range;
    for (size_t axis = 0; axis < 3; ++axis) {
        const auto last = static_cast<float>(lights_.grid()->cellCounts()[axis] - 1);
        range.first[axis] = static_cast<uint32_t>(clampTo(std::floor(min[axis]), last));
        range.last[axis] = static_cast<uint32_t>(clampTo(std::ceil(max[axis]), last));
        // A box from 2 to 2 gives first = last = 2, which is widened to 1 and 2. Only at cell 0
        // does the range grow upwards instead. colorAt() relies on this, as it takes one step off
        // the range's length.
        if (range.first[axis] < range.last[axis]) continue;
        if (range.first[axis] > 0)
            --range.first[axis];
        else
            ++range.last[axis];
    }
    return range;
}

void CLightCells::cover(const CBounds3D& box) {
    constexpr uint64_t mostCells = 1'000'000;
    if (!lights_.grid()) return clear();
    const CellRange range = findRange(box);
    const bool isTooFine = countCells(range) > mostCells;
    // clear() leaves range_ as it was, so the range counts only while there are cells or an
    // average to go with it. Which of the two is needed depends on the new box, and a change from
    // one to the other starts over.
    if ((isTooFine ? average_.has_value() : !cells_.empty()) && contains(range_, range)) return;
    clear();
    range_ = range;
    if (isTooFine)
        average_ = averageOver(box);
    else
        fill();
}

void CLightCells::clear() {
    cells_.clear();
    average_.reset();
}

void CLightCells::fill() {
    cells_.assign(countCells(range_), {});

    const CLightingGrid& grid = *lights_.grid();
    grid.forEachLeaf(range_, [&](uint32_t leaf, const CellRange& part) {
        // The leaf is only noted here; its lights are costly and wait for completeColor().
        forEachCell(part, [&](Cell& cell) { cell.leaf = leaf; });
    });
    for (const CLightingGrid::Group& group : grid.groups()) {
        if (!isActive(group.channel)) continue;
        CLightingGrid::forEachLeaf(group, range_, [&](uint32_t leaf, const CellRange& part) {
            const ColorRGB color = unpack(group.colors[leaf]) * lights_.channelColor(group.channel);
            forEachCell(part, [&](Cell& cell) { cell.color += color; });
        });
    }
}

ColorRGB CLightCells::averageOver(const CBounds3D& box) const {
    const CObb3D place = obbFromAabb(aabbFromBounds(box));
    ColorRGB color;
    std::vector<CDynamicLightReceiver::Light> lights;
    lights_.addGridLight(place, color, lights);
    // The lights are taken at the centre of the box alone, whatever its size.
    for (const auto& [light, weight] : lights) color += light->illuminate(place.center) * weight;
    return color;
}

template <typename Visit>
void CLightCells::forEachCell(const CellRange& part, Visit&& visit) {
    for (uint32_t z = part.first[2]; z <= part.last[2]; ++z)
        for (uint32_t y = part.first[1]; y <= part.last[1]; ++y)
            for (uint32_t x = part.first[0]; x <= part.last[0]; ++x) visit(cellAt({x, y, z}));
}

CLightCells::Cell& CLightCells::cellAt(const Position& position) {
    size_t index = 0;
    // Runs from z down to x, so that x varies fastest. In a range of 4 by 3 by 2 cells, the
    // offsets (1, 2, 1) give 1, then 1 * 3 + 2 = 5, then 5 * 4 + 1 = 21. The position counts from
    // the grid's beginning and must lie in range_.
    for (size_t axis = 3; axis-- > 0;)
        index = index * (range_.last[axis] - range_.first[axis] + 1) + (position[axis] - range_.first[axis]);
    return cells_[index];
}

const ColorRGB& CLightCells::completeColor(const Position& position) {
    Cell& cell = cellAt(position);
    if (cell.isComplete) return cell.color;
    const CLightingGrid& grid = *lights_.grid();
    const auto [x, y, z] = position;
    const CVector3 middle =
        CVector3{static_cast<float>(x), static_cast<float>(y), static_cast<float>(z)} + CVector3{0.5f, 0.5f, 0.5f};
    const CVector3 point = grid.origin() + eachComponent(std::multiplies(), middle, grid.cellSize());
    const CLightingGrid::Leaf& leaf = grid.leaf(cell.leaf);
    cell.color += unpack(leaf.color);
    uint32_t next = 0;  // lists are in order, but older grids may name all lights once more
    grid.forEachLight(leaf, [&](const CLightingGrid::LeafLight& reached) {
        // In a list 2, 5, 2, 5, `next` is 6 after the first two, so the repeated ones are skipped
        // and not added twice. It moves on before the other tests, so lights that add nothing
        // count as seen too.
        if (reached.light < next) return;
        next = reached.light + 1;
        const CLightImpl* const light = lights_.gridLights()[reached.light];
        const bool isHidden = reached.shadowMask == 255;  // a list of such lights alone has no shares
        if (light && !isHidden && isActive(light->channel()))
            cell.color += light->illuminate(point) * lights_.channelColor(light->channel()) * reached.share;
    });
    cell.isComplete = true;
    return cell.color;
}

ColorRGB CLightCells::colorAt(const CVector3& point) {
    if (average_) return *average_;
    if (cells_.empty()) return {};
    const CVector3 place = toCells(point);
    Position first;
    CVector3 share;  // of the next cell along each axis
    for (size_t axis = 0; axis < 3; ++axis) {
        const uint32_t steps = range_.last[axis] - range_.first[axis];
        // A point outside the range gets the light of its edge.
        const float along = clampTo(place[axis] - static_cast<float>(range_.first[axis]), static_cast<float>(steps));
        // Stops one short of the end so that the next cell exists. In a range from 3 to 6, a point
        // at 6 has step 2 and share 1: it starts from cell 5 and takes all its light from cell 6.
        const uint32_t step = std::min(static_cast<uint32_t>(along), steps - 1);
        first[axis] = range_.first[axis] + step;
        share[axis] = along - static_cast<float>(step);
    }
    ColorRGB color;
    for (uint32_t corner = 0; corner < 8; ++corner) {
        Position position = first;
        float weight = 1;
        for (size_t axis = 0; axis < 3; ++axis) {
            // Bit 0 of the corner stands for x, bit 1 for y and bit 2 for z. Corner 5 is thus the
            // next cell along x and z, and the eight weights add up to 1.
            const bool isNext = corner >> axis & 1;
            position[axis] += isNext;
            weight *= isNext ? share[axis] : 1 - share[axis];
        }
        // Corners without weight are left out, which spares completing cells that would add
        // nothing.
        if (weight > 0) color += completeColor(position) * weight;
    }
    return color;
}

}  // namespace renderer

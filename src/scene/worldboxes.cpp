/*
 * Tells on which side of a set of planes boxes lie, many at once or one alone. The boxes sit in
 * blocks of sixteen slots, filled in order, with count_ as the number in use. Adding, changing and
 * reading touch a single slot, while classify runs through whole blocks.
 */
#include "scene/worldboxes.h"

#include <algorithm>

namespace renderer {

namespace {

// The highest answer of the planes wins, so -1 remains only when each plane has given it, or when
// there are no planes.
template <typename Classify>
int classifyAll(std::span<const CPlane3D> planes, const Classify& classify) {
    int side = -1;
    for (const CPlane3D& plane : planes) {
        side = std::max(side, classify(plane));
        // No later plane can change the answer any more.
        if (side > 0) break;
    }
    return side;
}

}  // namespace

void WorldBoxes::push_back(const CAabb3D& box) {
    if (count_ % blockSize == 0) blocks_.push_back({});
    set(count_++, box);
}

// Needs at least one box. When the count falls to a multiple of sixteen, as from 17 to 16, the
// last block held only this box and goes.
void WorldBoxes::pop_back() {
    if (--count_ % blockSize == 0) blocks_.pop_back();
}

void WorldBoxes::set(size_t index, const CAabb3D& box) {
    Block& block = blocks_[index / blockSize];
    for (size_t axis = 0; axis < 3; ++axis) {
        block.center[axis][index % blockSize] = box.center[axis];
        block.extents[axis][index % blockSize] = box.extents[axis];
    }
}

CAabb3D WorldBoxes::operator[](size_t index) const {
    const Block& block = blocks_[index / blockSize];
    const size_t i = index % blockSize;
    return {{block.center[0][i], block.center[1][i], block.center[2][i]},
            {block.extents[0][i], block.extents[1][i], block.extents[2][i]}};
}

// Loops over a whole block are what compilers turn into instructions for several numbers.
void WorldBoxes::classify(std::span<const CPlane3D> planes, std::vector<int8_t>& sides) const {
    // Unused slots of the last block get an answer too: 17 boxes give 32 entries, and readers must
    // ignore those from 17 on.
    sides.resize(blocks_.size() * blockSize);
    int8_t* side = sides.data();
    for (const Block& block : blocks_) {
        float nearest[blockSize], farthest[blockSize];  // of the box's ends, before the plane that it passes farthest
        std::ranges::fill(nearest, -std::numeric_limits<float>::infinity());
        std::ranges::fill(farthest, -std::numeric_limits<float>::infinity());
        for (const auto& [normal, d] : planes) {
            const CVector3 reach = absolute(normal);
            for (size_t i = 0; i < blockSize; ++i) {
                const float center =
                    normal.x * block.center[0][i] + normal.y * block.center[1][i] + normal.z * block.center[2][i] + d;
                const float radius =
                    reach.x * block.extents[0][i] + reach.y * block.extents[1][i] + reach.z * block.extents[2][i];
                nearest[i] = std::max(nearest[i], center - radius);
                farthest[i] = std::max(farthest[i], center + radius);
            }
        }
        constexpr float tolerance = 1e-6f;  // as for single boxes
        // With center distances 3 and -5 and radius 1, nearest is 2 and the answer 1. With -3 and
        // -5, farthest is -2 and the answer -1.
        for (size_t i = 0; i < blockSize; ++i) {
            *side++ = static_cast<int8_t>((nearest[i] > tolerance) - (farthest[i] < -tolerance));
        }
    }
}

int classifyAabb(const CAabb3D& box, std::span<const CPlane3D> planes) {
    return classifyAll(planes, [&](const CPlane3D& plane) { return classifyAabbPlane(box, plane); });
}

int classifyObb(const CObb3D& box, std::span<const CPlane3D> planes) {
    return classifyAll(planes, [&](const CPlane3D& plane) { return classifyObbPlane(box, plane); });
}

}  // namespace renderer

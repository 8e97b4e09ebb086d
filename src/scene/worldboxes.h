#pragma once

#include "geomath/boxes.h"

#include <cstdint>
#include <vector>

namespace renderer {

// Many boxes that are tested together. An array for each coordinate lets the processor take several boxes at a time,
// and read nothing else.
class WorldBoxes {
public:
    void push_back(const CAabb3D& box);
    void pop_back();
    void set(size_t index, const CAabb3D& box);
    CAabb3D operator[](size_t index) const;

    // For each box: -1 where it lies behind all planes, 1 in front of one, 0 else.
    void classify(std::span<const CPlane3D> planes, std::vector<int8_t>& sides) const;

private:
    static constexpr size_t blockSize = 16;
    struct Block {
        float center[3][blockSize];
        float extents[3][blockSize];
    };

    std::vector<Block> blocks_;
    size_t count_ = 0;
};

// The same for a single one.
int classifyAabb(const CAabb3D& box, std::span<const CPlane3D> planes);
int classifyObb(const CObb3D& box, std::span<const CPlane3D> planes);

}  // namespace renderer

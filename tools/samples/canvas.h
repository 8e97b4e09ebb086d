#pragma once

#include "surfaces.h"

#include <cstdint>
#include <functional>
#include <vector>

// A square picture of a surface, before it becomes bytes.
class Canvas {
public:
    // Each texel is the mean of several places, so that nothing flickers.
    Canvas(uint32_t edge, const std::function<Texel(const CVector2& at)>& surface);

    // Light does not reach what lies lower than its surroundings.
    void darkenHollows(float strength);

    // 32 bits a texel, alpha in the highest byte.
    std::vector<uint32_t> colors() const;
    // `relief` is the difference between the lowest and the highest place, in texels.
    std::vector<uint32_t> normals(float relief) const;

private:
    // The picture repeats: beyond each side it goes on with the opposite one.
    const Texel& at(uint32_t x, uint32_t y) const { return texels_[size_t{y % edge_} * edge_ + x % edge_]; }

    uint32_t edge_;
    std::vector<Texel> texels_;
};

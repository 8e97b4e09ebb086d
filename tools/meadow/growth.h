#pragma once

#include "plant.h"
#include "samples/surfaces.h"

#include <array>

// A plant as it grew, seen from the side. Each name grows a plant of its own, always the same.
class Growth {
public:
    explicit Growth(const Plant& plant);

    // In metres. Its foot is in the middle of the lower side.
    const CVector2& size() const { return size_; }
    // How far it reaches to each side, from its foot up: outside of the lines between these is only air, which costs
    // time to draw.
    std::vector<float> outline(uint32_t pieces) const;
    // Places run from 0 to 1, to the right and down. What is free has the colour of the nearest shoot, so that smaller
    // pictures have no dark edges.
    Texel at(const CVector2& place) const;

private:
    // A shoot, in metres: to the right of the middle, and up.
    struct Ribbon {
        static constexpr int pieces = 12;

        CVector2 pointAt(float along) const;
        float angleAt(float along) const { return angle + bend * along; }

        std::array<CVector2, pieces + 1> points;
        float angle, bend;  // radians, from upright to the right
        float length, width, widest;
        bool isPointed;
        ColorRGB root, tip;
        CVector2 low, high;  // around all of it
    };
    struct Hit {
        float outside;  // how far away its edge is; negative inside
        ColorRGB color;
    };

    float next();  // random, 0 to 1
    float next(const Range& range) { return range.at(next()); }
    void grow(const Shoot& shoot, const Ribbon* parent, float light);
    void growOne(const Shoot& shoot, float share, bool isOtherSide, const Ribbon* parent, float light);
    static Hit look(const Ribbon& ribbon, const CVector2& place);

    CVector2 size_;
    const float shade_;
    int32_t drawn_ = 0;  // random numbers
    uint32_t seed_;
    std::vector<Ribbon> ribbons_;  // the nearest one last
};

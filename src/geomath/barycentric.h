#pragma once

#include "norvane/base.h"

// A point of a triangle is a + b * (pb - pa) + c * (pc - pa): the weights of the second and the third corner.
struct Barycentric {
    float b, c;
};

// Not finite in a triangle without area.
constexpr Barycentric barycentric2D(const CVector2& p, const CVector2& pa, const CVector2& pb, const CVector2& pc) {
    const CVector2 way = {p.x - pa.x, p.y - pa.y}, sideB = {pb.x - pa.x, pb.y - pa.y},
                   sideC = {pc.x - pa.x, pc.y - pa.y};
    const float area = sideB.x * sideC.y - sideC.x * sideB.y;
    return {(way.x * sideC.y - sideC.x * way.y) / area, (way.y * sideB.x - way.x * sideB.y) / area};
}

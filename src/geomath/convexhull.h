#pragma once

#include "norvane/base.h"

#include <array>
#include <cstdint>
#include <span>
#include <vector>

// Convex hulls. Points are first moved to a grid that has 2^20 steps along each side of their box, and everything after
// that is exact, so flat and thin sets of points are safe. Points that are not finite count for nothing.

struct CConvexHull3D {
    enum Kind : int32_t { none, point, segment, polygon, solid };

    Kind kind = none;
    // Numbers of points. Those of a solid face outwards; a segment is (a, b, a), a point (a, a, a).
    std::vector<std::array<uint32_t, 3>> triangles;
};
CConvexHull3D buildConvexHull3D(std::span<const CVector3> points);
std::vector<uint32_t> collectHullVertexIndices(const CConvexHull3D& hull);  // ascending, each once

// The corners in counter-clockwise order: two for points on a line, one when all lie in one place.
std::vector<uint32_t> convexHull2DOfPoints(std::span<const CVector2> points);

struct PreciseVector2 {
    double x, y;
};
std::vector<uint32_t> convexHull2DOfPoints(std::span<const PreciseVector2> points);

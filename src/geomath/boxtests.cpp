/*
 * Tests boxes against boxes and points by measuring offsets along box axes. The yes-or-no tests
 * share overlap, which wants everything in the boxes' own coordinates; findObbObbSeparation
 * projects onto the axes in space instead, since it has to return a plane. Distances to points
 * come from what an offset has beyond the extents. Apart from the projections, the axes are taken
 * to be unit vectors at right angles.
 */
#include "geomath/boxtests.h"

#include "geomath/rotation.h"

#include <limits>

namespace {

// Offset (5, 1, 0) with extents (2, 2, 2) exceeds them by (3, 0, 0), which gives 9. Negative parts
// are cut to 0, so a point inside gets 0.
float squaredExcess(const CVector3& offset, const CVector3& extents) {
    const CVector3 excess = maximum(absolute(offset) - extents, {});
    return dot(excess, excess);
}

// Boxes lie apart if they do along an axis of one of them, or along a line perpendicular to an axis of each. The way
// between their centres is measured along the axes of either, and the axes of b along those of a.
bool overlap(const CVector3& extentsA, const CVector3& extentsB, const CVector3& wayInA, const CVector3& wayInB,
             const CVector3 (&axes)[3]) {
    // reach[j][i] is the absolute cosine between axis j of b and axis i of a.
    const CVector3 reach[] = {absolute(axes[0]), absolute(axes[1]), absolute(axes[2])};
    for (int j = 0; j < 3; ++j) {
        if (std::abs(wayInB[j]) > extentsB[j] + dot(extentsA, reach[j])) return false;
    }
    const CVector3 around = reach[0] * extentsB.x + reach[1] * extentsB.y + reach[2] * extentsB.z;
    for (int i = 0; i < 3; ++i) {
        if (std::abs(wayInA[i]) > extentsA[i] + around[i]) return false;
    }

    // Lines perpendicular to two axes that are nearly one have no direction to rely on.
    constexpr float parallel = 0.999999f;
    // Comes after the six face axes, which decide alone in this case.
    for (const CVector3& axis : reach) {
        if (std::max({axis.x, axis.y, axis.z}) > parallel) return true;
    }
    for (int j = 0; j < 3; ++j) {
        const int j1 = (j + 1) % 3, j2 = (j + 2) % 3;
        for (int i = 0; i < 3; ++i) {
            const int i1 = (i + 1) % 3, i2 = (i + 2) % 3;
            // The way between the centres along the cross product of axis i of a and axis j of b,
            // written out with the products already at hand. The line is not normalized: both
            // sides of the comparison carry the same factor, its length.
            const float distance = std::abs(axes[j2][i] * wayInB[j1] - axes[j1][i] * wayInB[j2]);
            if (distance > extentsA[i1] * reach[j][i2] + extentsA[i2] * reach[j][i1] + extentsB[j1] * reach[j2][i] +
                               extentsB[j2] * reach[j1][i]) {
                return false;
            }
        }
    }
    return true;
}

}  // namespace

bool testObbObb(const CObb3D& a, const CObb3D& b) {
    const CVector3 way = b.center - a.center;
    return overlap(a.extents, b.extents, alongAxes(a, way), alongAxes(b, way),
                   {alongAxes(a, b.axes[0]), alongAxes(a, b.axes[1]), alongAxes(a, b.axes[2])});
}

bool testAabbObb(const CAabb3D& a, const CObb3D& b) {
    const CVector3 way = b.center - a.center;
    // The axes of a are those of space, so the way and the axes of b need no conversion.
    return overlap(a.extents, b.extents, way, alongAxes(b, way), b.axes);
}

// Keeps the axis with the least overlap and stops at the first one that shows a gap. That gap need
// not be the widest.
BoxSeparation findObbObbSeparation(const CObb3D& a, const CObb3D& b) {
    BoxSeparation best = {std::numeric_limits<float>::infinity(), {}};
    const auto liesApartAlong = [&](const CVector3& axis) {
        const auto [centerA, radiusA] = projectObbOnAxis(a, axis);
        const auto [centerB, radiusB] = projectObbOnAxis(b, axis);
        const float depth = radiusA + radiusB - std::abs(centerB - centerA);
        if (depth >= best.depth) return false;
        // Puts the plane midway between the sides that face each other. With centres 0 and 3 and
        // radii 1 and 0.5, those sides are at 1 and 2.5; (0 + 3 + 0.5) / 2 = 1.75, and d is -1.75.
        const float difference = centerA > centerB ? radiusB - radiusA : radiusA - radiusB;
        best = {std::max(depth, 0.0f), {axis, (centerA + centerB + difference) * -0.5f}};
        return depth <= 0;
    };
    for (const CObb3D* box : {&b, &a}) {
        for (const CVector3& axis : box->axes) {
            if (liesApartAlong(axis)) return best;
        }
    }
    for (const CVector3& axisB : b.axes) {
        for (const CVector3& axisA : a.axes) {
            const CVector3 across = cross(axisB, axisA);
            // Nearly parallel axes give no usable direction. The others are normalized, as depths
            // along different axes are compared.
            if (length(across) > 1e-6f && liesApartAlong(normalizeVector3(across))) return best;
        }
    }
    return best;
}

CVector3 findMinWidthAxis(const CObb3D& box, const CVector3& direction) {
    CVector3 thinnest = buildOrthonormalBasis(direction).u;  // for a box without width
    float least = std::numeric_limits<float>::infinity();
    // The corners are taken about the origin, so each cross product is perpendicular to both the
    // direction and the line from the centre to a corner.
    for (const CVector3& corner : getObbCorners({{}, box.extents, {box.axes[0], box.axes[1], box.axes[2]}})) {
        const CVector3 across = cross(direction, corner);
        const float size = length(across);
        if (size <= 1e-6f) continue;
        // The projection grew with the length of the axis, so it is divided out. This is half the
        // width, which is enough to compare.
        const float width = projectObbOnAxis(box, across).radius / size;
        if (width >= least) continue;
        least = width;
        thinnest = across / size;
    }
    return thinnest;
}

bool isObbInsideAabb(const CObb3D& inner, const CAabb3D& outer) {
    const CAabb3D around = aabbFromObb(inner);
    // The farthest the inner box gets from the outer centre on each axis.
    const CVector3 reach = absolute(outer.center - around.center) + around.extents;
    return reach.x <= outer.extents.x && reach.y <= outer.extents.y && reach.z <= outer.extents.z;
}

float sqDistPointObb(const CObb3D& box, const CVector3& point) {
    // Measured along its own axes, the turned box is an upright one.
    return squaredExcess(alongAxes(box, point - box.center), box.extents);
}

float sqDistPointAabb(const CVector3& point, const CAabb3D& box) {
    return squaredExcess(point - box.center, box.extents);
}

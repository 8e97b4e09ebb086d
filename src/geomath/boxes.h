#pragma once

#include "foundation/math.h"

#include <array>
#include <span>

// Boxes, planes, and how they go over into each other. Nothing here checks for degenerate input: it yields values that
// are not finite.

// The points with normal . p + d = 0. In front of it are those where the sum is positive.
struct alignas(16) CPlane3D {
    CVector3 normal;
    float d = 0;
    bool operator==(const CPlane3D&) const = default;
};

// The points center + s * direction with |s| <= halfLength; the direction is a unit vector.
struct CSegment3D {
    CVector3 center, direction;
    float halfLength = 0;
};

struct CSphere3D {
    CVector3 center;
    float radius = 0;
    bool operator==(const CSphere3D&) const = default;
};

// A rectangle of any direction: the points center + t0 * axes[0] + t1 * axes[1] with |ti| no more than the extent.
struct CObb2D {
    CVector2 center, extents;
    CVector2 axes[2] = {{1, 0}, {0, 1}};
    bool operator==(const CObb2D&) const = default;
};

CObb3D obbFromAabb(const CAabb3D& box);
CAabb3D aabbFromObb(const CObb3D& box);  // the smallest around it

// The axes take on the scale of the matrix; the extents stay.
CObb3D transformAabbToObb(const CMatrix& matrix, const CAabb3D& box);
CObb3D transformObb(const CMatrix& matrix, const CObb3D& box);
// Scales the box about the origin before it moves.
CObb3D transformObbScaled(const CMatrix& matrix, float scale, const CObb3D& box);

// Corner 0 lies on the positive side of every axis; bit 2 of a corner's number turns it to the negative side of axis 0,
// bit 1 of axis 1, bit 0 of axis 2.
std::array<CVector3, 8> getObbCorners(const CObb3D& box);

// A direction, measured along the axes of the box.
constexpr CVector3 alongAxes(const CObb3D& box, const CVector3& direction) {
    return {dot(direction, box.axes[0]), dot(direction, box.axes[1]), dot(direction, box.axes[2])};
}

struct AxisExtent {
    float center, radius;
};
AxisExtent projectObbOnAxis(const CObb3D& box, const CVector3& axis);

CBounds3D boundsFromPoints(std::span<const CVector3> points);  // at least one
CVector3 boundsCenter(const CBounds3D& bounds);

// The normal is (p1 - p0) x (p2 - p0).
CPlane3D planeFromPoints(const CVector3& p0, const CVector3& p1, const CVector3& p2);
// The plane through the images of the plane's points; its normal takes on the inverse scale of the matrix.
CPlane3D transformPlane(const CMatrix& matrix, const CPlane3D& plane);
// The same for those who have the inverse of that matrix.
CPlane3D transformPlaneByInverse(const CMatrix& inverse, const CPlane3D& plane);

// -1 for a box behind the plane, 0 for one that it cuts or touches, 1 for one in front.
int classifyObbPlane(const CObb3D& box, const CPlane3D& plane);
int classifyAabbPlane(const CAabb3D& box, const CPlane3D& plane);

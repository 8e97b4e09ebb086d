/*
 * Converts boxes and planes, moves them by matrices and tells on which side of a plane a box lies.
 * Vectors are rows multiplied from the left, so the first three rows of a matrix are the images of
 * the axes and the fourth is the origin's. Most of the box functions rest on one sum: the reach of
 * a box along a direction is the sum of its extents, each weighted by the absolute share of its
 * axis.
 */
#include "geomath/boxes.h"

namespace {

// Takes the signed distance of the centre and the reach towards the plane. Distance -0.5 with
// reach 0.5 ends at 0 and counts as touching; distance 2 with reach 0.5 starts at 1.5 and lies in
// front.
int classify(float center, float radius) {
    constexpr float tolerance = 1e-6f;
    if (center + radius < -tolerance) return -1;
    return center - radius <= tolerance ? 0 : 1;
}

}  // namespace

CObb3D obbFromAabb(const CAabb3D& box) {
    return {box.center, box.extents};
}

CAabb3D aabbFromObb(const CObb3D& box) {
    // A box with extents of 1, turned by 45 degrees about z, reaches 0.707 + 0.707 = 1.414 along
    // x.
    return {box.center, absolute(box.axes[0]) * box.extents.x + absolute(box.axes[1]) * box.extents.y +
                            absolute(box.axes[2]) * box.extents.z};
}

CObb3D transformAabbToObb(const CMatrix& matrix, const CAabb3D& box) {
    return {transformPoint(box.center, matrix), box.extents, {matrix.rows[0], matrix.rows[1], matrix.rows[2]}};
}

CObb3D transformObb(const CMatrix& matrix, const CObb3D& box) {
    return transformObbScaled(matrix, 1, box);
}

CObb3D transformObbScaled(const CMatrix& matrix, float scale, const CObb3D& box) {
    // Centre and extents carry the scale; the axes must not, or it would count twice.
    return {transformPoint(box.center * scale, matrix),
            box.extents * scale,
            {transformDirection(box.axes[0], matrix), transformDirection(box.axes[1], matrix),
             transformDirection(box.axes[2], matrix)}};
}

std::array<CVector3, 8> getObbCorners(const CObb3D& box) {
    const CVector3 sides[] = {box.axes[0] * box.extents.x, box.axes[1] * box.extents.y, box.axes[2] * box.extents.z};
    std::array<CVector3, 8> corners;
    for (unsigned i = 0; i < 8; ++i) {
        // Corner 5 has bits 2 and 0 set: negative along axes 0 and 2, positive along axis 1.
        corners[i] = box.center + (i & 4 ? -sides[0] : sides[0]) + (i & 2 ? -sides[1] : sides[1]) +
                     (i & 1 ? -sides[2] : sides[2]);
    }
    return corners;
}

// The axis need not be a unit vector, but both results grow with its length.
AxisExtent projectObbOnAxis(const CObb3D& box, const CVector3& axis) {
    return {dot(axis, box.center), std::abs(dot(axis, box.axes[0])) * box.extents.x +
                                       std::abs(dot(axis, box.axes[1])) * box.extents.y +
                                       std::abs(dot(axis, box.axes[2])) * box.extents.z};
}

CBounds3D boundsFromPoints(std::span<const CVector3> points) {
    CBounds3D bounds = {points.front(), points.front()};
    for (const CVector3& point : points.subspan(1)) {
        bounds = {minimum(bounds.min, point), maximum(bounds.max, point)};
    }
    return bounds;
}

CVector3 boundsCenter(const CBounds3D& bounds) {
    return (bounds.min + bounds.max) * 0.5f;
}

CPlane3D planeFromPoints(const CVector3& p0, const CVector3& p1, const CVector3& p2) {
    const CVector3 normal = normalizeVector3(cross(p1 - p0, p2 - p0));
    return {normal, -dot(normal, p0)};
}

CPlane3D transformPlane(const CMatrix& matrix, const CPlane3D& plane) {
    return transformPlaneByInverse(invertAffineMatrix(matrix), plane);
}

CPlane3D transformPlaneByInverse(const CMatrix& inverse, const CPlane3D& plane) {
    const auto& [x, y, z, origin] = inverse.rows;
    // A moved point lies on the new plane if the inverse takes it back onto the old one; sorting
    // that equation by the moved point gives these terms. For a move by 5 along z, the inverse has
    // origin (0, 0, -5), and the plane z = 0 gets d = -5, which is z = 5.
    return {{dot(x, plane.normal), dot(y, plane.normal), dot(z, plane.normal)}, dot(origin, plane.normal) + plane.d};
}

int classifyObbPlane(const CObb3D& box, const CPlane3D& plane) {
    const AxisExtent extent = projectObbOnAxis(box, plane.normal);
    return classify(extent.center + plane.d, extent.radius);
}

int classifyAabbPlane(const CAabb3D& box, const CPlane3D& plane) {
    return classify(dot(plane.normal, box.center) + plane.d, dot(absolute(plane.normal), box.extents));
}

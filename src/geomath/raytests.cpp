/*
 * Tests rays against planes, triangles, boxes and segments. Distances count in lengths of the
 * ray's direction, which need not be 1 except in `sqDistRaySegment`; a miss leaves the caller's
 * result untouched. Both box tests bring the ray into the axes of the box and share `testRayBox`.
 * `intersectRayMeshFirst` either hits the triangle's face or, for edges, measures how near the ray
 * passes to each side.
 */
#include "geomath/raytests.h"

namespace {

constexpr float tolerance = 1e-6f;

// The direction and the way from the box's centre to the ray's origin, both along the axes of the box. Nobody can
// predict how it ends, so it does not branch.
bool testRayBox(const CVector3& direction, const CVector3& offset, const CVector3& extents) {
    // Beyond a face and not coming back. A direction of 0 counts too, since such a ray stays
    // outside.
    const auto leaves = [](float direction, float offset, float extent) {
        return (std::abs(offset) > extent) & (offset * direction >= 0);
    };
    const CVector3 across = absolute(cross(direction, offset)), d = absolute(direction);
    // The first three terms look along the axes of the box, the others across the ray and one
    // axis. With extents of 1, offset (-3, 0, 0) and direction (1, 1, 0), only the last term finds
    // the miss: 3 > 1 + 1.
    const bool missed = leaves(direction.x, offset.x, extents.x) | leaves(direction.y, offset.y, extents.y) |
                        leaves(direction.z, offset.z, extents.z) | (across.x > extents.y * d.z + extents.z * d.y) |
                        (across.y > extents.x * d.z + extents.z * d.x) | (across.z > extents.x * d.y + extents.y * d.x);
    return !missed;
}

}  // namespace

bool intersectRayPlane(const CPlane3D& plane, const CRay3D& ray, float& distance) {
    const float approach = dot(plane.normal, ray.direction);
    const float height = dot(plane.normal, ray.origin) + plane.d;
    // A parallel ray hits only if it lies in the plane, and then at once.
    if (std::abs(approach) <= tolerance) {
        if (std::abs(height) > tolerance) return false;
        distance = 0;
        return true;
    }
    const float reached = -height / approach;
    if (!(reached >= 0)) return false;
    distance = reached;
    return true;
}

// Each comparison asks for what makes a hit, so that corners that are not finite make none.
bool intersectRayTriangle(const CRay3D& ray, const CVector3& p0, const CVector3& p1, const CVector3& p2,
                          TriangleHit& hit) {
    const CVector3 edge1 = p1 - p0, edge2 = p2 - p0, offset = ray.origin - p0;
    const CVector3 across = cross(ray.direction, edge2);
    const float approach = dot(edge1, across);  // how fast the ray comes towards the front
    if (!(approach > tolerance)) return false;
    // u, v and height stay multiplied by `approach` until a hit is certain, so the sum is compared
    // with `approach` instead of 1. For corners (0, 0, 0), (4, 0, 0), (0, 4, 0) and a ray from (1,
    // 1, 2) along (0, 0, -1), they are 4, 4 and 32 with an approach of 16: distance 2, u and v
    // 0.25.
    const float u = dot(offset, across);
    if (!(u >= 0)) return false;
    const CVector3 around = cross(offset, edge1);
    const float v = dot(ray.direction, around);
    if (!(v >= 0 && u + v <= approach)) return false;
    const float height = dot(edge2, around);
    if (!(height >= 0)) return false;
    const float scale = 1 / approach;
    hit = {height * scale, u * scale, v * scale};
    return true;
}

bool intersectRayTriangleDist(const CRay3D& ray, const CVector3 triangle[3], float& distance) {
    TriangleHit hit;
    if (!intersectRayTriangle(ray, triangle[0], triangle[1], triangle[2], hit)) return false;
    distance = hit.distance;
    return true;
}

bool testRayObb(const CRay3D& ray, const CObb3D& box) {
    return testRayBox(alongAxes(box, ray.direction), alongAxes(box, ray.origin - box.center), box.extents);
}

bool testRayAabb(const CRay3D& ray, const CAabb3D& box) {
    return testRayBox(ray.direction, ray.origin - box.center, box.extents);
}

// Both directions must have length 1, or the determinant, the squared sine of the angle between
// them, is wrong. s0 runs along the ray from its origin, s1 along the segment from its centre.
float sqDistRaySegment(const CRay3D& ray, const CSegment3D& segment, float* rayDistance) {
    const CVector3 offset = ray.origin - segment.center;
    const float extent = segment.halfLength;
    const float a01 = -dot(ray.direction, segment.direction);
    const float b0 = dot(offset, ray.direction), b1 = -dot(offset, segment.direction), c = dot(offset, offset);
    const float determinant = std::abs(1 - a01 * a01);

    float s0 = 0, squared = 0;
    // Nearest to the ray's origin is this point of the segment, at that squared distance.
    const auto fromOrigin = [&](float s1) { return s1 * (s1 + 2 * b1) + c; };
    const auto endAt = [&](float s1) {
        // With s1 fixed, this s0 is nearest, but never behind the origin.
        s0 = std::max(-(a01 * s1 + b0), 0.0f);
        squared = fromOrigin(s1) - s0 * s0;
    };
    const auto startAtOrigin = [&] {
        s0 = 0;
        squared = fromOrigin(std::clamp(-b1, -extent, extent));
    };

    if (determinant <= tolerance) {
        // All points of a parallel segment are equally far from the ray's line, so the end
        // farthest ahead is taken: if even that is behind the origin, it is the nearest.
        endAt(a01 > 0 ? -extent : extent);
    } else {
        // Both are still multiplied by the determinant, as is `reach`, so nothing is divided until
        // the point is known to lie within the segment.
        const float rayPart = a01 * b1 - b0, segmentPart = a01 * b0 - b1, reach = extent * determinant;
        const float end = segmentPart > reach ? extent : -extent;
        const bool beyondEnd = segmentPart > reach || segmentPart < -reach;
        if (rayPart >= 0 && !beyondEnd) {
            s0 = rayPart / determinant;
            const float s1 = segmentPart / determinant;
            squared = s0 * (s0 + a01 * s1 + 2 * b0) + s1 * (a01 * s0 + s1 + 2 * b1) + c;
        } else if (rayPart >= 0) {
            endAt(end);
        } else {
            // Behind the ray's origin; only an end of the segment can still lie ahead of it.
            if (beyondEnd) endAt(end);
            if (!beyondEnd || s0 <= 0) startAtOrigin();
        }
    }
    if (rayDistance) *rayDistance = s0;
    // Rounding can bring a distance near 0 slightly below it.
    return std::abs(squared);
}

bool intersectRayMeshFirst(const CRay3D& ray, const CVector3 triangle[3], bool edges, float& distance) {
    if (!edges) return intersectRayTriangleDist(ray, triangle, distance);
    // Triangles seen from behind have no edges to hit; those seen exactly from the side do.
    if (dot(ray.direction, cross(triangle[1] - triangle[0], triangle[2] - triangle[0])) > 0) return false;

    constexpr float reach = 0.007f;  // beside the edge, for each unit of distance
    const float unit = length(ray.direction);
    const CRay3D unitRay = {ray.origin, ray.direction / unit};
    float nearest = std::numeric_limits<float>::infinity();
    for (int i = 0; i < 3; ++i) {
        const CVector3 &from = triangle[i], edge = triangle[(i + 1) % 3] - from;
        const float size = length(edge);
        float along = 0;
        const float squared = sqDistRaySegment(unitRay, {from + edge * 0.5f, edge / size, size / 2}, &along);
        // The reach widens with distance: 0.7 at 100. At `along` 0 nothing is less than it, so
        // edges nearest to the origin itself do not count.
        if (squared < reach * reach * along * along) nearest = std::min(nearest, along);
    }
    if (nearest == std::numeric_limits<float>::infinity()) return false;
    // Back to lengths of the given direction: 10 units along a direction of length 2 are 5.
    distance = nearest / unit;
    return true;
}

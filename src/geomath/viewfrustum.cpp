/*
 * Builds perspective projections, reads a camera's frustum back out of them, and derives planes
 * and screen rectangles from the result. Matrices multiply row vectors, so the third column of a
 * projection yields depth and the last row holds the offsets. setupViewFrustum takes near, far and
 * the view's size from the projection's entries, and the plane builders work from that frustum.
 * projectObbScreenRect needs the combined matrix alone.
 */
#include "geomath/viewfrustum.h"

#include "geomath/raytests.h"

namespace {

// Clip w is the view's z, and depth is depthScale * (z - near) / z. That is 0 at `near`, and with
// far / (far - near) as the scale it is 1 at `far`.
CMatrix4 perspective(float fieldOfView, float aspect, float depthScale, float near) {
    const float cotangent = std::cos(fieldOfView / 2) / std::sin(fieldOfView / 2);
    return {
        {{cotangent / aspect, 0, 0, 0}, {0, cotangent, 0, 0}, {0, 0, depthScale, 1}, {0, 0, -depthScale * near, 0}}};
}

}  // namespace

CMatrix4 setPerspectiveFov(float fieldOfView, float aspect, float near, float far) {
    return perspective(fieldOfView, aspect, far / (far - near), near);
}

CMatrix4 setPerspectiveInfinite(float fieldOfView, float aspect, float near) {
    // Depth climbs towards 0.999 with growing distance and stays below 1.
    return perspective(fieldOfView, aspect, 0.999f, near);
}

void applyObliqueClipPlane(CMatrix4& projection, const CPlane3D& viewPlane) {
    auto& m = projection.m;
    const auto& [normal, d] = viewPlane;
    const auto sign = [](float value) { return static_cast<float>((value > 0) - (value < 0)); };
    // The corner of the view that lies farthest in front of the plane keeps depth 1, so that none is cut off.
    const CVector4 corner = {sign(normal.x) / m[0][0], sign(normal.y) / m[1][1], 1, (1 - m[2][2]) / m[3][2]};
    // Makes the corner's depth 1, while points on the plane get 0. With normal (0, 0, 1), d = -2
    // and far 10, the corner yields 0.8 and the scale is 1.25; z = 10 then has depth (12.5 - 2.5)
    // / 10 = 1. Afterwards the column no longer holds the near and far that setupViewFrustum looks
    // for.
    const float scale = 1 / dot({normal.x, normal.y, normal.z, d}, corner);
    for (int row = 0; row < 3; ++row) m[row][2] = scale * normal[row];
    m[3][2] = scale * d;
}

// Some kilometres from the origin, the places of a thing and of the camera almost cancel each other out. With the
// digits of floats, what lies a centimetre before a wall would be behind it.
CMatrix4 findWorldViewProjection(const CMatrix& world, const CMatrix4& viewProjection) {
    CMatrix4 result = multiplyMatrix4(expandAffineMatrix(world), viewProjection);
    const auto& [x, y, z] = world.rows[3];
    const auto& m = viewProjection.m;
    // The product of two floats is exact in a double, so rounding to float comes after the large
    // terms have cancelled.
    for (int c = 0; c < 4; ++c)
        result.m[3][c] = static_cast<float>(double{x} * m[0][c] + double{y} * m[1][c] + double{z} * m[2][c] + m[3][c]);
    return result;
}

CViewFrustum setupViewFrustum(const CMatrix& view, const CMatrix4& projection) {
    const auto& m = projection.m;
    // Inverting the view gives the camera's own placement, with its axes in the first three rows
    // and the eye in the last. The view must be free of scaling.
    const CMatrix camera = invertRigidMatrix(view);
    CViewFrustum frustum = {};
    frustum.eye = camera.rows[3];
    frustum.right = camera.rows[0];
    frustum.up = camera.rows[1];
    frustum.forward = camera.rows[2];
    // Makes right x up point against `forward`, whatever the view's handedness. The side planes
    // below take their outward direction from this.
    if (dot(frustum.forward, cross(frustum.right, frustum.up)) >= 0) frustum.right = -frustum.right;
    // Solves setPerspectiveFov's depth for 0 and, below, for 1. Near 1 and far 5 give the entries
    // 1.25 and -1.25, hence 1.25 / 1.25 = 1 and -1.25 / -0.25 = 5.
    frustum.near = -m[3][2] / m[2][2];
    frustum.far = m[3][2] / (1 - m[2][2]);
    frustum.halfWidth = frustum.near / m[0][0];
    frustum.halfHeight = frustum.near / m[1][1];
    frustum.invFar = 1 / frustum.far;
    frustum.farOverNear = frustum.far / frustum.near;
    frustum.depthScaleX = frustum.halfWidth * frustum.far * -2;
    frustum.depthScaleY = frustum.halfHeight * frustum.far * -2;
    return frustum;
}

std::array<CPlane3D, 6> buildFrustumPlanes(const CViewFrustum& frustum) {
    return buildFrustumPlanesForRect(frustum, {{-1, -1}, {1, 1}});
}

std::array<CPlane3D, 6> buildFrustumPlanesForRect(const CViewFrustum& frustum, const ScreenRect& rect) {
    const auto& [min, max] = rect;
    const float depth = dot(frustum.forward, frustum.eye);
    const auto corner = [&](float x, float y) {
        return frustum.right * (x * frustum.halfWidth) + frustum.up * (y * frustum.halfHeight) +
               frustum.forward * frustum.near;
    };
    // Offsets from the eye, in the order that turns the cross products of neighbours outwards. A
    // rectangle with min and max swapped on one axis would turn the planes inwards.
    const CVector3 corners[] = {corner(max.x, max.y), corner(min.x, max.y), corner(min.x, min.y), corner(max.x, min.y)};
    std::array<CPlane3D, 6> planes = {
        {{-frustum.forward, frustum.near + depth}, {frustum.forward, -frustum.far - depth}}};
    for (int i = 0; i < 4; ++i) {
        const CVector3 normal = normalizeVector3(cross(corners[i], corners[(i + 1) % 4]));
        planes[2 + i] = {normal, -dot(normal, frustum.eye)};
    }
    return planes;
}

std::optional<CPlane3D> planeThroughEye(const CVector3& eye, const CVector3& from, const CVector3& to) {
    const CVector3 across = cross(from - eye, to - eye);
    const float size = length(across);
    // The length is twice the area of the triangle of eye and edge. Near 0 there is no direction
    // to normalize.
    if (size <= 1e-6f) return {};
    const CVector3 normal = across / size;
    return CPlane3D{normal, -dot(normal, eye)};
}

std::optional<ScreenRect> projectObbScreenRect(const CMatrix4& viewProjection, const CObb3D& box) {
    const auto& m = viewProjection.m;
    const CVector3 depth = {m[0][2], m[1][2], m[2][2]};
    // Points in front of this plane have a positive clip z. Its unit normal comes from the depth
    // column, and d is divided by the same length to match.
    const CPlane3D near = {depth / length(depth), m[3][2] / length(depth)};

    std::optional<ScreenRect> rect;
    const auto cover = [&](const CVector3& point) {
        const CVector4 clip = transformVector4({point.x, point.y, point.z, 1}, viewProjection);
        const CVector2 place = CVector2{clip.x, clip.y} / clip.w;
        rect = rect ? ScreenRect{minimum(rect->min, place), maximum(rect->max, place)} : ScreenRect{place, place};
    };
    const std::array<CVector3, 8> corners = getObbCorners(box);
    for (const CVector3& corner : corners) {
        // Corners behind the near plane are left out, since dividing by their w could throw them
        // to the wrong side of the screen.
        if (dot(near.normal, corner) + near.d > 0) cover(corner);
    }
    if (!rect) return {};

    // Where an edge passes through the near plane, the box ends for the viewer.
    constexpr uint8_t edges[][2] = {{0, 1}, {1, 5}, {5, 4}, {4, 0}, {2, 3}, {3, 7},
                                    {7, 6}, {6, 2}, {0, 2}, {1, 3}, {5, 7}, {4, 6}};
    // The pairs differ in one bit of the corner's number, so they rely on the order in which
    // getObbCorners lists the corners.
    for (const auto& [from, to] : edges) {
        const CVector3 edge = corners[to] - corners[from];
        const float size = length(edge);
        const CRay3D ray = {corners[from], edge / size};
        float distance;
        // The direction has unit length, so the distance compares with the edge's size. A greater
        // one lies past the edge's end.
        if (intersectRayPlane(near, ray, distance) && distance <= size) {
            cover(ray.origin + ray.direction * distance);
        }
    }
    return rect;
}

#pragma once

#include "geomath/boxes.h"

#include <optional>

// Cameras look along +z. Depth runs from 0 at the near to 1 at the far distance; the field of view is the vertical one,
// in radians, and the aspect is width over height.

CMatrix4 setPerspectiveFov(float fieldOfView, float aspect, float near, float far);
// With a far distance that nothing reaches.
CMatrix4 setPerspectiveInfinite(float fieldOfView, float aspect, float near);

// Moves the near plane of a perspective: nothing behind `viewPlane`, a plane as the camera sees it, is drawn. For
// mirrors and water, where the camera stands behind the plane.
void applyObliqueClipPlane(CMatrix4& projection, const CPlane3D& viewPlane);

// From a thing's own space to the screen. All that draws the thing takes this one: no other has equal depths.
CMatrix4 findWorldViewProjection(const CMatrix& world, const CMatrix4& viewProjection);

CViewFrustum setupViewFrustum(const CMatrix& view, const CMatrix4& projection);

// From -1 to 1 across the view, and beyond it.
struct ScreenRect {
    CVector2 min, max;
    bool operator==(const ScreenRect&) const = default;
};

// Near, far, and the four sides. They look outwards: what is seen lies behind all of them.
std::array<CPlane3D, 6> buildFrustumPlanes(const CViewFrustum& frustum);
// Of what is seen through a part of the view. Its x runs along `frustum.right`.
std::array<CPlane3D, 6> buildFrustumPlanesForRect(const CViewFrustum& frustum, const ScreenRect& rect);

// The plane through the eye and an edge. Whoever sees the edge run clockwise around something finds that behind it.
// Nothing for an eye on the edge's own line.
std::optional<CPlane3D> planeThroughEye(const CVector3& eye, const CVector3& from, const CVector3& to);

// What a box may cover on the screen, or nothing if all of it is nearer than the near plane.
std::optional<ScreenRect> projectObbScreenRect(const CMatrix4& viewProjection, const CObb3D& box);

#pragma once

#include "foundation/math.h"

// Cameras look along +z. Depth runs from 0 at the near to 1 at the far distance; the field of view is the vertical one,
// in radians, and the aspect is width over height.

// The inverse of a rotation with a translation.
CMatrix invertRigidMatrix(const CMatrix& matrix);

CMatrix4 setPerspectiveFov(float fieldOfView, float aspect, float near, float far);
// With a far distance that nothing reaches.
CMatrix4 setPerspectiveInfinite(float fieldOfView, float aspect, float near);

CViewFrustum setupViewFrustum(const CMatrix& view, const CMatrix4& projection);

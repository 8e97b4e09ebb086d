#pragma once

#include "foundation/math.h"

// The rotation of a matrix as a unit quaternion, for any angle; quatToMatrix3 leads back.
CQuat matrixToQuat(const CMatrix3& rotation);

// A rotation with a translation after it, as skinning blends them.
struct DualQuat {
    CQuat real, dual;
};
DualQuat dualQuatFromRotationTranslation(const CQuat& rotation, const CVector3& translation);

// Two unit vectors, perpendicular to `axis` and to each other. The second is a unit vector if `axis` is one.
struct Perpendiculars {
    CVector3 u, v;
};
Perpendiculars buildOrthonormalBasis(const CVector3& axis);

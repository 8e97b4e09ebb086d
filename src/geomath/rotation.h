#pragma once

#include "foundation/math.h"

// The rotation of a matrix as a unit quaternion, for any angle; quatToMatrix3 leads back.
CQuat matrixToQuat(const CMatrix3& rotation);

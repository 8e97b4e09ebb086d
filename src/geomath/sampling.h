#pragma once

#include "foundation/math.h"
#include "foundation/random.h"

// Every point is as likely as any other.
CVector3 randomPointInTriangle(RandomGenerator& random, const CVector3& p0, const CVector3& p1, const CVector3& p2);

// A unit vector, any as likely as the others; and one that does not point away from `normal`.
CVector3 randomDirection(RandomGenerator& random);
CVector3 randomDirectionAbove(RandomGenerator& random, const CVector3& normal);

// A unit vector no farther than `halfAngle` (radians) from the unit vector `axis`, chosen by two numbers from 0 to 1.
// All angles from the axis are equally likely, so that directions crowd around it.
CVector3 randomDirectionInCone(const CVector3& axis, float u, float v, float halfAngle);

/*
 * Picks points in triangles and directions, drawing from the caller's generator; the cone takes
 * its two numbers ready-made instead.
 */
#include "geomath/sampling.h"

#include "geomath/rotation.h"

#include <numbers>

CVector3 randomPointInTriangle(RandomGenerator& random, const CVector3& p0, const CVector3& p1, const CVector3& p2) {
    float s = randomUnitFloat(random), t = randomUnitFloat(random);
    if (s + t > 1) {  // in the other half of the parallelogram
        // Mirrored back into the triangle: 0.8 and 0.7 become 0.2 and 0.3, which leaves p2 a
        // weight of 0.5.
        s = 1 - s;
        t = 1 - t;
    }
    return p0 * s + p1 * t + p2 * (1 - s - t);
}

CVector3 randomDirection(RandomGenerator& random) {
    for (;;) {
        const float x = randomFloatRange(random, -1, 1), y = randomFloatRange(random, -1, 1);
        const CVector3 point = {x, y, randomFloatRange(random, -1, 1)};
        const float squared = dot(point, point);
        // Points outside the unit ball are drawn again, or the corners of the cube would favour
        // diagonals. Very short ones would lose precision in the division.
        if (squared > 1e-6f && squared <= 1) return point / std::sqrt(squared);
    }
}

CVector3 randomDirectionAbove(RandomGenerator& random, const CVector3& normal) {
    const CVector3 direction = randomDirection(random);
    return dot(direction, normal) < 0 ? -direction : direction;
}

CVector3 randomDirectionInCone(const CVector3& axis, float u, float v, float halfAngle) {
    const auto [across, up] = buildOrthonormalBasis(axis);
    // The slope runs from -halfAngle to halfAngle, and u = 0.5 gives the axis itself.
    const float slope = (2 * u - 1) * halfAngle, turn = v * 2 * std::numbers::pi_v<float>;
    return axis * std::cos(slope) + (across * std::cos(turn) + up * std::sin(turn)) * std::sin(slope);
}

/*
 * Converts rotations into quaternions and dual quaternions and finds two perpendiculars to an
 * axis, from the arguments alone.
 */
#include "geomath/rotation.h"

CQuat matrixToQuat(const CMatrix3& rotation) {
    const auto& [x, y, z] = rotation.rows;
    const float trace = x.x + y.y + z.z;
    if (trace >= 0) {
        // Half the root is w, here at least 0.5, so the divisor is not small. The identity has
        // trace 3, root 2 and w 1.
        const float root = std::sqrt(trace + 1), scale = 0.5f / root;
        return {(z.y - y.z) * scale, (x.z - z.x) * scale, (y.x - x.y) * scale, root / 2};
    }
    // Around the largest component, where nothing cancels out.
    if (x.x >= y.y && x.x >= z.z) {
        // A half turn about x has the diagonal 1, -1, -1, which gives root 2 and x 1.
        const float root = std::sqrt(x.x - (y.y + z.z) + 1), scale = 0.5f / root;
        return {root / 2, (y.x + x.y) * scale, (z.x + x.z) * scale, (z.y - y.z) * scale};
    }
    if (y.y >= z.z) {
        const float root = std::sqrt(y.y - (x.x + z.z) + 1), scale = 0.5f / root;
        return {(y.x + x.y) * scale, root / 2, (z.y + y.z) * scale, (x.z - z.x) * scale};
    }
    const float root = std::sqrt(z.z - (x.x + y.y) + 1), scale = 0.5f / root;
    return {(z.x + x.z) * scale, (z.y + y.z) * scale, root / 2, (y.x - x.y) * scale};
}

DualQuat dualQuatFromRotationTranslation(const CQuat& rotation, const CVector3& translation) {
    const CVector3 half = translation * 0.5f;
    return {rotation, multiplyQuat({half.x, half.y, half.z, 0}, rotation)};
}

Perpendiculars buildOrthonormalBasis(const CVector3& axis) {
    // Leaving out the smaller of x and y keeps at least 0.7 of the axis's length, so there is
    // something to normalize: (0, 0, 1) gives (-1, 0, 0).
    const CVector3 u = normalizeVector3(std::abs(axis.x) >= std::abs(axis.y) ? CVector3{-axis.z, 0, axis.x}
                                                                             : CVector3{0, axis.z, -axis.y});
    return {u, cross(axis, u)};
}

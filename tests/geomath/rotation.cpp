/*
 * Takes rotations through quaternions, matrices and dual quaternions and checks that they still do
 * the same. Quaternions are stored as x, y, z, w, so {0, 0, 0, 1} is no rotation. They are
 * compared up to sign or by where they move a point.
 */
#include "geomath/rotation.h"

#include <gtest/gtest.h>

TEST(Rotation, GoesToAQuaternionAndBack) {
    const float half = std::sqrt(0.5f);
    // Each of the four components is the largest in some case, and the half turns have w = 0, so a
    // conversion that divides by w would fail.
    const CQuat cases[] = {{0, 0, 0, 1},
                           {1, 0, 0, 0},
                           {0, 1, 0, 0},
                           {0, 0, 1, 0},
                           {half, 0, 0, half},
                           {0, half, half, 0},
                           {0.1f, 0.2f, 0.9f, 0.3f},
                           {0.9f, 0.1f, -0.2f, 0.3f},
                           {-0.2f, 0.9f, 0.1f, 0.1f}};
    for (const CQuat& given : cases) {
        const CQuat expected = normalizeQuat(given), found = matrixToQuat(quatToMatrix3(expected));
        // A quaternion and its opposite are the same rotation.
        const float agreement =
            expected.x * found.x + expected.y * found.y + expected.z * found.z + expected.w * found.w;
        EXPECT_NEAR(std::abs(agreement), 1, 1e-5f) << given.x << " " << given.y << " " << given.z << " " << given.w;
    }
}

TEST(Rotation, JoinsATranslationInADualQuaternion) {
    const DualQuat shift = dualQuatFromRotationTranslation({0, 0, 0, 1}, {2, 0, 0});
    // The dual part is half the translation times the rotation, here 2 / 2 = 1 in x.
    EXPECT_EQ(shift.dual, (CQuat{1, 0, 0, 0}));

    // It moves points as the matrix of the same rotation and translation does.
    const CQuat rotation = normalizeQuat({0.1f, -0.5f, 0.3f, 0.7f});
    const CVector3 translation = {3, -2, 5}, point = {0.5f, 4, -1};
    const auto [real, dual] = dualQuatFromRotationTranslation(rotation, translation);
    // For a unit quaternion this is the inverse: real * point * back turns the point, and 2 * dual
    // * back leaves just the translation.
    const CQuat back = {-real.x, -real.y, -real.z, real.w};
    const CQuat turned = multiplyQuat(multiplyQuat(real, {point.x, point.y, point.z, 0}), back);
    const CQuat moved = multiplyQuat(dual, back);
    const CVector3 expected = transformPoint(point, matrixFromQuatTranslation(rotation, translation));
    EXPECT_NEAR(turned.x + 2 * moved.x, expected.x, 1e-5f);
    EXPECT_NEAR(turned.y + 2 * moved.y, expected.y, 1e-5f);
    EXPECT_NEAR(turned.z + 2 * moved.z, expected.z, 1e-5f);
}

TEST(Rotation, FindsTwoPerpendicularsOfAnyAxis) {
    const auto [u, v] = buildOrthonormalBasis({0, 0, 1});
    EXPECT_EQ(u, CVector3(-1, 0, 0));
    EXPECT_EQ(v, CVector3(0, -1, 0));
    for (const CVector3& given : {CVector3{1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0.1f, -0.2f, 0.9f}, {3, 2, 0}}) {
        const CVector3 axis = normalizeVector3(given);
        const auto basis = buildOrthonormalBasis(axis);
        EXPECT_NEAR(length(basis.u), 1, 1e-6f);
        EXPECT_NEAR(dot(basis.u, axis), 0, 1e-6f);
        // The order is fixed too: v is axis x u, as (0, 0, 1) x (-1, 0, 0) = (0, -1, 0) above.
        EXPECT_LT(length(cross(axis, basis.u) - basis.v), 1e-6f);
    }
}

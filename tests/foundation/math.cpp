/*
 * Checks vectors, matrices and quaternions largely against each other: a result reached in one
 * step must match the one reached by a longer way. Points are rows and the fourth row of a CMatrix
 * is its translation, so matrix products read from left to right. Rotations are built from an axis
 * and an angle, and matrices are compared element by element with a little room for rounding.
 */
#include "foundation/math.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {

CQuat rotationAbout(const CVector3& axis, float degrees) {
    // A quaternion holds half the angle, hence 360 and not 180: 90 degrees give the sine and
    // cosine of 45. The axis must have length 1, or the result is no unit quaternion.
    const float half = degrees * std::numbers::pi_v<float> / 360;
    return {axis.x * std::sin(half), axis.y * std::sin(half), axis.z * std::sin(half), std::cos(half)};
}

void expectNear(const CMatrix3& actual, const CMatrix3& expected) {
    for (int row = 0; row < 3; ++row) {
        for (int column = 0; column < 3; ++column) {
            EXPECT_NEAR(actual.rows[row][column], expected.rows[row][column], 1e-5f) << row << ", " << column;
        }
    }
}

// The linear part has determinant -2, so it can be inverted, but its rows are neither of length 1
// nor at right angles. A shortcut meant for rotations would fail on it.
const CMatrix skewed{{{1, 2, 0}, {0, 3, -1}, {4, 0, 2}, {5, 6, 7}}};

}  // namespace

TEST(Math, VectorsAndColoursCombineByComponent) {
    const CVector3 v{1, 2, 3};
    EXPECT_EQ(2 * v - CVector3({1, 1, 1}) / 2, (CVector3{1.5f, 3.5f, 5.5f}));
    EXPECT_EQ(minimum(v, {2, 1, 3}), (CVector3{1, 1, 3}));
    EXPECT_EQ(cross(CVector3{1, 0, 0}, CVector3{0, 1, 0}), (CVector3{0, 0, 1}));
    EXPECT_EQ((ColorRGB{1, 0.5f, 0} * ColorRGB{0.5f, 0.5f, 1}), (ColorRGB{0.5f, 0.25f, 0}));
    EXPECT_EQ(normalizeVector3({0, 3, 4}), (CVector3{0, 0.6f, 0.8f}));
    EXPECT_EQ(wrapUV({-0.25f, 1.5f}), (CVector2{0.75f, 0.5f}));
    EXPECT_EQ(boundsFromAabb(aabbFromBounds({{-1, 0, 2}, {3, 1, 4}})), (CBounds3D{{-1, 0, 2}, {3, 1, 4}}));
}

TEST(Math, LeftFactorOfAProductActsFirst) {
    const CMatrix turned = matrixFromQuatTranslation(rotationAbout({0, 0, 1}, 90), {10, 20, 30});
    const CVector3 p{1, -2, 3};
    // skewed takes p to (18, 2, 15) before turned acts; the other order ends at a different point.
    const CVector3 stepwise = transformPoint(transformPoint(p, skewed), turned);
    const CVector3 atOnce = transformPoint(p, multiplyAffineMatrix(skewed, turned));
    const CVector4 expanded =
        transformVector4({p.x, p.y, p.z, 1}, multiplyMatrix4(expandAffineMatrix(skewed), expandAffineMatrix(turned)));
    for (int axis = 0; axis < 3; ++axis) EXPECT_NEAR(atOnce[axis], stepwise[axis], 1e-4f);
    EXPECT_NEAR(length(CVector3{expanded.x, expanded.y, expanded.z} - stepwise), 0, 1e-4f);
    EXPECT_EQ(expanded.w, 1);
}

TEST(Math, InverseUndoesAMatrix) {
    // A default matrix is the identity, which a matrix times its inverse must give.
    expectNear(transformVectors3(linearPart(skewed), invertMatrix3(linearPart(skewed))), {});
    const CMatrix turned = matrixFromQuatTranslation(rotationAbout({0, 0, 1}, 90), {1, 2, 3});
    // turned only rotates and shifts, as the rigid inverse needs; skewed takes the general one.
    for (const CMatrix& product : {multiplyAffineMatrix(skewed, invertAffineMatrix(skewed)),
                                   multiplyAffineMatrix(turned, invertRigidMatrix(turned))}) {
        expectNear(linearPart(product), {});
        EXPECT_NEAR(length(product.rows[3]), 0, 1e-4f);
    }
}

TEST(Math, QuaternionsKeepTheirDirectionOfRotation) {
    const CQuat a = rotationAbout({0, 0, 1}, 90), b = rotationAbout({1, 0, 0}, 30);
    expectNear(quatToMatrix3(a), {{{0, -1, 0}, {1, 0, 0}, {0, 0, 1}}});
    // Quaternion products run the other way: multiplyQuat(a, b) turns by b first and then by a.
    expectNear(quatToMatrix3(multiplyQuat(a, b)), transformVectors3(quatToMatrix3(b), quatToMatrix3(a)));
    EXPECT_EQ(multiplyQuat(a, {}), a);
    EXPECT_EQ(normalizeQuat({0, 0, 0, 2}), (CQuat{0, 0, 0, 1}));
}

TEST(Math, FloatsThatNoIntegerHoldsAreClamped) {
    EXPECT_EQ(truncToInt(-2.7f), -2);
    // A plain cast of a float outside the integer's range is undefined in C++, so the nearest
    // limit is expected instead, and 0 for NAN.
    EXPECT_EQ(truncToInt(3e9f), 2147483647);
    EXPECT_EQ(truncToInt(-INFINITY), -2147483648);
    EXPECT_EQ(truncToInt(NAN), 0);
    EXPECT_EQ(truncToInt<uint32_t>(3e9f), 3000000000u);
    EXPECT_EQ(truncToInt<uint32_t>(-1.0f), 0u);
}

#include "geomath/viewfrustum.h"

#include <gtest/gtest.h>

#include <numbers>

constexpr float quarterTurn = std::numbers::pi_v<float> / 2;

TEST(ViewFrustum, ProjectsFromZeroToOne) {
    const CMatrix4 projection = setPerspectiveFov(quarterTurn, 2, 1, 11);
    EXPECT_FLOAT_EQ(projection.m[0][0], 0.5f);
    EXPECT_FLOAT_EQ(projection.m[1][1], 1);
    for (const auto& [z, depth] : {std::pair(1.0f, 0.0f), std::pair(11.0f, 1.0f)}) {
        const CVector4 clip = transformVector4({0, 0, z, 1}, projection);
        EXPECT_NEAR(clip.z / clip.w, depth, 1e-6f);
    }
    const CVector4 distant = transformVector4({0, 0, 1e9f, 1}, setPerspectiveInfinite(quarterTurn, 1, 1));
    EXPECT_NEAR(distant.z / distant.w, 0.999f, 1e-6f);
}

TEST(ViewFrustum, DescribesTheCamera) {
    const CMatrix view = invertRigidMatrix({{{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}, {1, 2, 3}}});
    const CViewFrustum frustum = setupViewFrustum(view, setPerspectiveFov(quarterTurn, 2, 1, 11));
    EXPECT_EQ(frustum.eye, CVector3(1, 2, 3));
    EXPECT_EQ(frustum.forward, CVector3(0, 0, 1));
    EXPECT_LT(dot(frustum.forward, cross(frustum.right, frustum.up)), 0);
    EXPECT_NEAR(frustum.near, 1, 1e-5f);
    EXPECT_NEAR(frustum.far, 11, 1e-4f);
    EXPECT_NEAR(frustum.halfWidth, 2, 1e-5f);
    EXPECT_NEAR(frustum.halfHeight, 1, 1e-5f);
    EXPECT_NEAR(frustum.depthScaleX, -44, 1e-3f);
}

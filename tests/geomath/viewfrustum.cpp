/*
 * Checks a camera's projection, frustum, planes, oblique clipping and screen rectangles against
 * each other. Vectors are rows, so a point goes through the view first and then the projection.
 * Two tests take random points and compare what a plane says of them with their clip coordinates.
 * They also count the points inside, since agreement on points that are all outside would prove
 * little.
 */
#include "geomath/viewfrustum.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numbers>
#include <random>

namespace {

constexpr float quarterTurn = std::numbers::pi_v<float> / 2;
// At depth 1 this sees 1 up and down and 2 to either side; depths go from 1 to 11.
const CMatrix4 projection = setPerspectiveFov(quarterTurn, 2, 1, 11);
// The inner matrix places the camera: three rows for its axes, the last for its position (1, 2,
// 3). Its inverse takes the world to the camera.
const CMatrix view = invertRigidMatrix({{{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}, {1, 2, 3}}});

}  // namespace

TEST(ViewFrustum, ProjectsFromZeroToOne) {
    EXPECT_FLOAT_EQ(projection.m[0][0], 0.5f);
    EXPECT_FLOAT_EQ(projection.m[1][1], 1);
    for (const auto& [z, depth] : {std::pair(1.0f, 0.0f), std::pair(11.0f, 1.0f)}) {
        const CVector4 clip = transformVector4({0, 0, z, 1}, projection);
        EXPECT_NEAR(clip.z / clip.w, depth, 1e-6f);
    }
    const CVector4 distant = transformVector4({0, 0, 1e9f, 1}, setPerspectiveInfinite(quarterTurn, 1, 1));
    // Depth approaches 0.999 here, not 1, however far away the point is.
    EXPECT_NEAR(distant.z / distant.w, 0.999f, 1e-6f);
}

TEST(ViewFrustum, DescribesTheCamera) {
    const CViewFrustum frustum = setupViewFrustum(view, projection);
    EXPECT_EQ(frustum.eye, CVector3(1, 2, 3));
    EXPECT_EQ(frustum.forward, CVector3(0, 0, 1));
    EXPECT_LT(dot(frustum.forward, cross(frustum.right, frustum.up)), 0);
    EXPECT_NEAR(frustum.near, 1, 1e-5f);
    EXPECT_NEAR(frustum.far, 11, 1e-4f);
    EXPECT_NEAR(frustum.halfWidth, 2, 1e-5f);
    EXPECT_NEAR(frustum.halfHeight, 1, 1e-5f);
    EXPECT_NEAR(frustum.depthScaleX, -44, 1e-3f);
}

// What the planes hold is what the projection puts on the screen.
TEST(ViewFrustum, IsBoundedByPlanes) {
    const CMatrix4 viewProjection = multiplyMatrix4(expandAffineMatrix(view), projection);
    const CViewFrustum frustum = setupViewFrustum(view, projection);
    // Not symmetric in x, so planes built for the mirrored side would show.
    const ScreenRect part = {{-0.25f, 0.125f}, {0.75f, 0.5f}};
    const auto whole = buildFrustumPlanes(frustum), narrow = buildFrustumPlanesForRect(frustum, part);
    // Positive is outside a plane, and the eye is outside the first one by the near distance.
    EXPECT_NEAR(dot(whole[0].normal, frustum.eye) + whole[0].d, frustum.near, 1e-5f);

    // `right` is the opposite of the screen's, because the three axes of a camera turn the other way.
    const float side = dot(frustum.right, invertRigidMatrix(view).rows[0]);
    EXPECT_EQ(side, -1);
    std::mt19937 random(1);
    std::uniform_real_distribution<float> place(-15, 15);
    int seen = 0, seenThroughPart = 0;
    for (int round = 0; round < 20000; ++round) {
        const CVector3 point = {place(random), place(random), place(random)};
        const auto isBehind = [&](const CPlane3D& plane) { return dot(plane.normal, point) + plane.d <= 0; };
        const auto [x, y, z, w] = transformVector4({point.x, point.y, point.z, 1}, viewProjection);
        // x is flipped to run along frustum.right, as the rectangle does. Comparing with multiples
        // of w avoids a division, and 0 <= z <= w comes first to rule out a negative w, which
        // would turn the other comparisons round.
        const auto isWithin = [&, x = x * side, y = y, z = z, w = w](const ScreenRect& rect) {
            return 0 <= z && z <= w && rect.min.x * w <= x && x <= rect.max.x * w && rect.min.y * w <= y &&
                   y <= rect.max.y * w;
        };
        const bool visible = isWithin({{-1, -1}, {1, 1}}), visibleThroughPart = isWithin(part);
        EXPECT_EQ(std::ranges::all_of(whole, isBehind), visible) << round;
        EXPECT_EQ(std::ranges::all_of(narrow, isBehind), visibleThroughPart) << round;
        seen += visible;
        seenThroughPart += visibleThroughPart;
    }
    EXPECT_GT(seen, 500);
    EXPECT_GT(seenThroughPart, 50);
}

// A mirror below the camera, which looks at it from behind and sees only what is above it.
TEST(ViewFrustum, CutsAtAnyPlane) {
    const CVector3 normal = normalizeVector3({0.1f, 0.9f, 0.3f});
    // The d of -2 puts the camera, which is at the origin of this space, 2 behind the plane.
    const CPlane3D mirror = {normal, -2};
    CMatrix4 cut = projection;
    applyObliqueClipPlane(cut, mirror);
    std::mt19937 random(1);
    std::uniform_real_distribution<float> screen(-1, 1), distance(1, 11);
    int kept = 0;
    for (int round = 0; round < 1000; ++round) {
        const float z = distance(random);
        // Stays within the frustum, which at depth z reaches 2 * z to either side and z up and
        // down.
        const CVector3 point = {screen(random) * 2 * z, screen(random) * z, z};
        const CVector4 before = transformVector4({point.x, point.y, point.z, 1}, projection);
        const CVector4 after = transformVector4({point.x, point.y, point.z, 1}, cut);
        // Only depth may change. With x and w untouched, points keep their place across the
        // screen.
        EXPECT_EQ(after.x, before.x);
        EXPECT_EQ(after.w, before.w);
        const float height = dot(mirror.normal, point) + mirror.d;
        EXPECT_EQ(after.z > 0, height > 0) << round;
        EXPECT_LE(after.z / after.w, 1.00001f) << round;
        kept += height > 0;
    }
    EXPECT_GT(kept, 100);
    // The corner that is farthest in front of the mirror comes out at the end of the depths.
    const CVector4 corner = transformVector4({2 * 11, 11, 11, 1}, cut);
    EXPECT_NEAR(corner.z / corner.w, 1, 1e-5f);
}

TEST(ViewFrustum, FindsWhatABoxCovers) {
    const CMatrix4 ahead = setPerspectiveFov(quarterTurn, 1, 1, 11);
    // With this projection a screen position is x / z or y / z. The first box begins at z = 2,
    // giving 1 / 2 and 2 / 2. The second spans x from 3 to 5 and z from 2 to 4, giving 3 / 4 to 5
    // / 2, which is not clamped. The third is cut at the near depth 1, giving 0.5 / 1. The last
    // ends at z = 0.75, before that depth, so it covers nothing.
    const struct {
        CObb3D box;
        std::optional<ScreenRect> expected;
    } cases[] = {
        {{{0, 0, 3}, {1, 2, 1}}, ScreenRect{{-0.5f, -1}, {0.5f, 1}}},
        {{{4, 1, 3}, {1, 0, 1}}, ScreenRect{{0.75f, 0.25f}, {2.5f, 0.5f}}},           // beyond the border
        {{{0, 0, 1}, {0.5f, 0.25f, 1}}, ScreenRect{{-0.5f, -0.25f}, {0.5f, 0.25f}}},  // reaches behind the camera
        {{{0, 0, -3}, {1, 1, 1}}, std::nullopt},
        {{{0, 0, 0.5f}, {1, 1, 0.25f}}, std::nullopt},
    };
    for (const auto& [box, expected] : cases) {
        const auto found = projectObbScreenRect(ahead, box);
        ASSERT_EQ(found.has_value(), expected.has_value()) << box.center.z;
        if (!expected) continue;
        EXPECT_NEAR(found->min.x, expected->min.x, 1e-5f) << box.center.z;
        EXPECT_NEAR(found->min.y, expected->min.y, 1e-5f);
        EXPECT_NEAR(found->max.x, expected->max.x, 1e-5f);
        EXPECT_NEAR(found->max.y, expected->max.y, 1e-5f);
    }
}

/*
 * Checks the camera with known positions: how it transforms points, the rays it sends through the
 * picture, what it holds for visible and which matrices depend on the near and far distances.
 */
#include "scene/testcamera.h"

#include <gtest/gtest.h>

#include <numbers>

namespace {

// At (1, 2, 3), looking along +x.
void placeCamera(renderer::ICamera& camera) {
    // A quarter turn about y, as sin 45° = cos 45° = 0.7071. The second vector is the turned and
    // negated place: (1, 2, 3) becomes (-3, 2, 1) in view axes, hence (3, -2, -1).
    const float half = std::sqrt(0.5f);
    camera.setOrientation({0, half, 0, half}, {3, -2, -1});
}

void expectNear(const CVector3& a, const CVector3& b) {
    EXPECT_LT(length(a - b), 1e-5f) << a.x << " " << a.y << " " << a.z;
}

}  // namespace

TEST(Camera, LooksWhereItWasTurned) {
    TestCamera camera(2);
    placeCamera(camera);
    EXPECT_EQ(camera.changes, 1);
    CVector3 seen;
    camera.transformToView(&seen, {6, 2, 3});
    expectNear(seen, {0, 0, 5});

    CRay3D ray;
    camera.getRay(&ray, 0, 0);
    expectNear(ray.origin, {1, 2, 3});
    expectNear(ray.direction, {1, 0, 0});
    // Half of 90° has the tangent 1, so one unit ahead the top edge is 1 up and, with the aspect
    // 2, the right edge 2 to the side, which is -z here.
    camera.setFov(std::numbers::pi_v<float> / 2);
    camera.getRay(&ray, 1, -1);  // the top right corner, twice as far to the side as up
    expectNear(ray.direction, normalizeVector3({1, 1, -2}));
}

TEST(Camera, TellsWhatIsVisible) {
    TestCamera camera(1);
    camera.setFov(std::numbers::pi_v<float> / 2);
    placeCamera(camera);
    // With 90° and the aspect 1 the limit to the side equals the depth: at 5 ahead, 4.9 is inside
    // and 5.1 outside. At 0.05 ahead only the direction is visible, since the point is too near.
    const struct {
        CVector3 offset;  // from the camera
        bool point, direction;
    } cases[] = {
        {{1, 0, 0}, true, true},       {{0.05f, 0, 0}, false, true},   {{5, 4.9f, 0}, true, true},
        {{5, 5.1f, 0}, false, false},  {{5, 0, 5.1f}, false, false},   {{-5, 0, 0}, false, false},
        {{0, 1, 0}, false, false},     {{5000, 0, -4000}, true, true},  // behind the far distance
        {{-5000, 0, 0}, false, false},
    };
    for (const auto& [offset, point, direction] : cases) {
        EXPECT_EQ(camera.isPointVisible(CVector3{1, 2, 3} + offset), point) << offset.x << " " << offset.y;
        EXPECT_EQ(camera.isDirectionVisible(offset), direction) << offset.x << " " << offset.y;
    }
}

TEST(Camera, FarDistanceDoesNotChangeWhatIsDrawn) {
    TestCamera camera;
    const CMatrix4 drawn = camera.viewProjection(), looked = camera.finiteProjection();
    camera.setFar(50);
    EXPECT_EQ(camera.viewProjection(), drawn);
    EXPECT_NE(camera.finiteProjection(), looked);
    camera.setNear(1);
    EXPECT_NE(camera.viewProjection(), drawn);
}

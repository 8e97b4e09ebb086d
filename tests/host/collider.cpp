#include "host/collider.h"

#include "foundation/math.h"

#include <gtest/gtest.h>

// Ground at a height of 1, a cube of 2 on it, and a bar that lies across at an angle of 45 degrees.
TEST(HostCollider, FindsTheNearestSurfaceFromOutside) {
    const float diagonal = std::sqrt(0.5f);
    host::Collider solids;
    solids.ground = 1;
    solids.boxes = {{{0, 2, 0}, {1, 1, 1}},
                    {{10, 5, 0}, {4, 1, 1}, {{diagonal, 0, diagonal}, {0, 1, 0}, {-diagonal, 0, diagonal}}}};
    constexpr CVector3 down = {0, -1, 0}, up = {0, 1, 0};
    const struct {
        CVector3 origin, direction;
        float farthest;
        float distance;  // 0: nothing there
        CVector3 normal;
    } cases[] = {
        {{5, 4, 0}, down, 9, 3, up},
        {{5, 4, 0}, down, 2.9f, 0, {}},
        {{5, 4, 0}, up, 9, 0, {}},
        {{5, 0, 0}, down, 9, 0, {}},   // under the ground
        {{0, 7, 0}, down, 9, 4, up},   // the cube, not the ground below it
        {{0.5f, 2, 0}, up, 9, 0, {}},  // out of the cube
        {{-3, 2, 0}, {1, 0, 0}, 9, 2, {-1, 0, 0}},
        {{-3, 2, 1.5f}, {1, 0, 0}, 9, 0, {}},  // past it
        {{-3, 2, 0}, {-1, 0, 0}, 9, 0, {}},
        {{10, 5, -4}, {0, 0, 1}, 9, 4 - std::sqrt(2.0f), {diagonal, 0, -diagonal}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        float distance = 0;
        CVector3 normal;
        EXPECT_EQ(solids.findNearest({test.origin, test.direction}, test.farthest, &distance, &normal),
                  test.distance > 0);
        EXPECT_NEAR(distance, test.distance, 1e-5f);
        EXPECT_LT(length(normal - test.normal), 1e-5f) << normal.x << " " << normal.y << " " << normal.z;
    }
}

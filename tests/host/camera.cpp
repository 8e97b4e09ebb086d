#include "host/camera.h"

#include "foundation/math.h"

#include <gtest/gtest.h>

// Where a point shows: to the right, up, and how far away.
TEST(HostCamera, LooksFromItsPlaceToItsTarget) {
    const struct {
        CVector3 place, target, up;
        CVector3 point, seen;
    } cases[] = {
        {{0, 0, -5}, {0, 0, 0}, {0, 1, 0}, {1, 2, 0}, {1, 2, 5}},
        {{1, 2, 3}, {9, 2, 3}, {0, 1, 0}, {6, 4, 2}, {1, 2, 5}},
        {{0, 7, 0}, {0, 0, 0}, {0, 0, 1}, {1, 0, 2}, {1, 2, 7}},
        {{0, 7, 0}, {0, 0, 0}, {0, 1, 0}, {1, 0, 2}, {1, 2, 7}},  // straight down, without saying where up is
        {{0, 0, 0}, {0, 0, 3}, {0, 0, 2}, {0, 0, 4}, {0, 0, 4}},
    };
    for (const auto& test : cases) {
        host::Camera camera(1);
        camera.lookAt(test.place, test.target, test.up);
        CVector3 seen;
        camera.transformToView(&seen, test.point);
        EXPECT_LT(length(seen - test.seen), 1e-5f) << seen.x << " " << seen.y << " " << seen.z;
        EXPECT_TRUE(camera.isPointVisible(test.target));
    }
}

#include "geomath/rotation.h"

#include <gtest/gtest.h>

TEST(Rotation, GoesToAQuaternionAndBack) {
    const float half = std::sqrt(0.5f);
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

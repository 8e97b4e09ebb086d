/*
 * Checks where sampled points and directions fall. The triangle test draws random points and turns
 * them into corner weights with barycentric2D, which is itself tested at the end. The cone test
 * leaves nothing to chance, as it passes u and v itself.
 */
#include "geomath/sampling.h"

#include "geomath/barycentric.h"

#include <gtest/gtest.h>

TEST(Sampling, SpreadsPointsOverATriangle) {
    RandomGenerator random({1, 2, 3, 4});
    constexpr int count = 8000;
    // In each of the four triangles that the middles of the sides make.
    int inPart[4] = {};
    for (int i = 0; i < count; ++i) {
        const CVector3 p = randomPointInTriangle(random, {1, 2, 5}, {5, 2, 5}, {1, 4, 5});
        const auto [b, c] = barycentric2D({p.x, p.y}, {1, 2}, {5, 2}, {1, 4});
        const float a = 1 - b - c;
        ASSERT_GE(std::min({a, b, c}), -1e-5f);
        ASSERT_FLOAT_EQ(p.z, 5);
        // At most one weight can exceed 0.5, and it names the corner's part. The parts have equal
        // areas, so each expects 2000 of the 8000 points, give or take 200.
        ++inPart[a > 0.5f ? 0 : b > 0.5f ? 1 : c > 0.5f ? 2 : 3];
    }
    for (const int part : inPart) EXPECT_NEAR(part, count / 4, count / 40);
}

TEST(Sampling, TurnsDirectionsWithinACone) {
    const CVector3 axis = normalizeVector3({1, -2, 0.5f});
    const struct {
        // The angle is |2u - 1| * 0.8, so 0.75 gives 0.4.
        float u, angle;  // of 0.8 at most
    } cases[] = {{0.5f, 0}, {0, 0.8f}, {1, 0.8f}, {0.75f, 0.4f}};
    for (const auto& [u, angle] : cases) {
        CVector3 sum;
        for (const float v : {0.1f, 0.35f, 0.6f, 0.85f}) {
            const CVector3 direction = randomDirectionInCone(axis, u, v, 0.8f);
            EXPECT_NEAR(length(direction), 1, 1e-6f);
            EXPECT_NEAR(dot(direction, axis), std::cos(angle), 1e-6f) << u << " " << v;
            sum += direction;
        }
        // Steps of 0.25 in v are quarter turns, so the sideways parts cancel.
        EXPECT_LT(length(sum - axis * (4 * std::cos(angle))), 1e-5f) << "they go around the axis";
    }
}

TEST(Sampling, WeighsTheCornersOfATriangle) {
    const CVector2 a = {1, 1}, b = {4, 2}, c = {2, 5};
    const struct {
        CVector2 point;
        float b, c;
    } cases[] = {{a, 0, 0}, {b, 1, 0}, {c, 0, 1}, {{3, 3.5f}, 0.5f, 0.5f}, {{7, 3}, 2, 0}};
    for (const auto& expected : cases) {
        const auto found = barycentric2D(expected.point, a, b, c);
        EXPECT_NEAR(found.b, expected.b, 1e-6f);
        EXPECT_NEAR(found.c, expected.c, 1e-6f);
    }
}

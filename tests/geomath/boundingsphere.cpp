/*
 * Checks computeMinimalBoundingSphere in two ways. Small point sets with known spheres come first,
 * among them empty, repeated, collinear, non-finite and very large ones. Then seeded random meshes
 * are scaled, turned and moved; the sphere found must hold each point and be no larger than the
 * one nearlyLeastRadius approaches step by step.
 */
#include "geomath/boundingsphere.h"

#include <gtest/gtest.h>

#include <limits>
#include <random>
#include <vector>

namespace {

// Of a sphere around the points that is hardly larger than the smallest: its centre moves towards the farthest point,
// by less and less.
float nearlyLeastRadius(const std::vector<CVector3>& points) {
    // The set must not be empty, since the first point is the start. With points at 1 and 3 on a
    // line, the first step goes half the way, to 2.
    CVector3 center = points[0];
    const auto isNearer = [&](const CVector3& a, const CVector3& b) { return length(a - center) < length(b - center); };
    for (float step = 2; step < 700; ++step) center += (*std::ranges::max_element(points, isNearer) - center) / step;
    // A sphere that reaches the farthest point holds all of them, wherever its centre is. So this
    // is an upper limit for the least radius, rounding aside.
    return length(*std::ranges::max_element(points, isNearer) - center);
}

}  // namespace

TEST(BoundingSphere, SuitsFewPoints) {
    constexpr float nan = std::numeric_limits<float>::quiet_NaN();
    // Height of a triangle with sides of 1. Its centre lies a third of the way up, at 0.2887, and
    // its corners are two thirds of the height away, 0.5774.
    const float height = std::sqrt(0.75f);
    const struct {
        std::vector<CVector3> points;
        CSphere3D expected;
    } cases[] = {
        {{}, {}},
        {{{1, 2, 3}}, {{1, 2, 3}, 0}},
        {{{1, 0, 0}, {1, 0, 0}, {1, 0, 0}}, {{1, 0, 0}, 0}},
        {{{1, 0, 0}, {3, 0, 0}}, {{2, 0, 0}, 1}},
        {{{0, 0, 0}, {1, 1, 1}, {3, 3, 3}, {2, 2, 2}, {4, 4, 4}}, {{2, 2, 2}, std::sqrt(12.0f)}},  // on a line
        {{{0, 0, 0}, {1, 0, 0}, {0.5f, height, 0}}, {{0.5f, height / 3, 0}, 0.57735027f}},
        {{{0, 0, 0}, {0.1f, 0, 0}, {0.05f, height / 10, 0}}, {{0.05f, height / 30, 0}, 0.057735027f}},
        {{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {{0.5f, 0.5f, 0}, std::sqrt(0.5f)}},
        {{{0, 0, 0}, {0.5f, 0.1f, 0}, {1, 0, 0}}, {{0.5f, 0, 0}, 0.5f}},  // the middle one is well inside
        {{{0, 0, 0}, {nan, 0, 0}, {2, 0, 0}, {0, -std::numeric_limits<float>::infinity(), 0}}, {{1, 0, 0}, 1}},
        {{{1e30f, 0, 0}, {-1e30f, 0, 0}, {0, 1e30f, 0}}, {{0, 0, 0}, 1e30f}},
    };
    for (const auto& [points, expected] : cases) {
        const CSphere3D found = computeMinimalBoundingSphere(points);
        EXPECT_FLOAT_EQ(found.radius, expected.radius);
        EXPECT_LE(length(found.center - expected.center), expected.radius * 1e-6f) << expected.radius;
    }
}

// Points on one plane, circle or sphere leave the choice of those that matter to rounding.
TEST(BoundingSphere, IsTheSmallestAroundAMesh) {
    std::mt19937 random(1);
    std::uniform_real_distribution<float> number(-1, 1);
    for (int round = 0; round < 60; ++round) {
        std::vector<CVector3> points;
        for (int i = 0; i < 400; ++i) {
            const auto x = static_cast<float>(i % 20), y = static_cast<float>(i / 20);
            const CVector3 any = {number(random), number(random), number(random)};
            // Four shapes and nine scales, from 1/64 to 4, have no common factor, so any 36 rounds
            // in a row meet every pair.
            const CVector3 shapes[] = {{x, y, 0}, {x, y, any.z / 10}, normalizeVector3(any), any};
            points.push_back(shapes[round % 4]);
        }
        const CQuat rotation = normalizeQuat({number(random), number(random), number(random), number(random)});
        const CMatrix placement = matrixFromQuatTranslation(rotation, {100 * number(random), 0, 0});
        for (CVector3& point : points)
            point = transformPoint(point * std::exp2(static_cast<float>(round % 9 - 6)), placement);

        const auto [center, radius] = computeMinimalBoundingSphere(points);
        // Up to 100 from the origin, neighbouring floats are as much as 7.6e-6 apart, which the
        // relative slack alone would not cover for a small mesh.
        for (const CVector3& point : points) ASSERT_LE(length(point - center), radius * 1.00001f + 1e-5f) << round;
        EXPECT_LE(radius, nearlyLeastRadius(points) * 1.00001f) << round;
    }
}

/*
 * Casts rays at planes, triangles, boxes and segments and compares the answers with known ones.
 * Hit distances count in lengths of the ray's direction, so a direction twice as long halves them.
 * Box cases run a second time through the oriented test after a quarter turn, and distances to
 * segments are compared with a search over many points.
 */
#include "geomath/raytests.h"

#include <gtest/gtest.h>

#include <limits>
#include <random>

TEST(RayTests, MeetPlanesAhead) {
    // The plane is where dot(normal, p) + d is 0, here z = 2.
    const CPlane3D plane = {{0, 0, 1}, -2};
    const struct {
        CRay3D ray;
        bool hit;
        float distance;
    } cases[] = {
        {{{0, 0, 0}, {0, 0, 1}}, true, 2}, {{{0, 0, 0}, {0, 0, 2}}, true, 1},   {{{0, 0, 0}, {0, 0, -1}}, false, -7},
        {{{5, 5, 2}, {1, 0, 0}}, true, 0}, {{{5, 5, 3}, {1, 0, 0}}, false, -7},
    };
    for (const auto& [ray, hit, distance] : cases) {
        // A miss has to leave this value as it was.
        float found = -7;
        EXPECT_EQ(intersectRayPlane(plane, ray, found), hit);
        EXPECT_FLOAT_EQ(found, distance);
    }
}

TEST(RayTests, MeetTrianglesFromTheirFront) {
    const CVector3 triangle[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};  // looks to +z
    // u and v are the weights of the second and third corner, so (0.25, 0.5) gives just these
    // numbers. At (0.6, 0.6) they would add up to 1.2, more than 1, and the ray misses.
    const struct {
        CRay3D ray;
        bool hit;
        float distance, u, v;
    } cases[] = {
        {{{0.25f, 0.5f, 3}, {0, 0, -1}}, true, 3, 0.25f, 0.5f},
        {{{0.25f, 0.5f, 3}, {0, 0, -2}}, true, 1.5f, 0.25f, 0.5f},
        {{{1, 0, 3}, {0, 0, -1}}, true, 3, 1, 0},  // its corner
        {{{0.6f, 0.6f, 3}, {0, 0, -1}}, false, 0, 0, 0},
        {{{0.25f, 0.5f, -3}, {0, 0, 1}}, false, 0, 0, 0},   // from behind
        {{{0.25f, 0.5f, -3}, {0, 0, -1}}, false, 0, 0, 0},  // already past it
        {{{-1, 0.5f, 0}, {1, 0, 0}}, false, 0, 0, 0},       // along it
    };
    for (const auto& [ray, expected, distance, u, v] : cases) {
        TriangleHit hit = {};
        EXPECT_EQ(intersectRayTriangle(ray, triangle[0], triangle[1], triangle[2], hit), expected);
        EXPECT_FLOAT_EQ(hit.distance, distance);
        EXPECT_FLOAT_EQ(hit.u, u);
        EXPECT_FLOAT_EQ(hit.v, v);
        float along = 0;
        // The shorter variant must agree with the full one, and a miss leaves its distance at 0.
        EXPECT_EQ(intersectRayTriangleDist(ray, triangle, along), expected);
        EXPECT_FLOAT_EQ(along, distance);
    }
}

TEST(RayTests, MissTrianglesThatAreNotFinite) {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    for (const float odd : {std::numeric_limits<float>::quiet_NaN(), infinity, -infinity, 1e30f}) {
        for (int i = 0; i < 9; ++i) {
            CVector3 triangle[] = {{-1, -1, 0}, {1, -1, 0}, {0, 1, 0}};
            // Replaces each of the nine coordinates in turn: i / 3 is the corner, i % 3 the axis.
            triangle[i / 3][i % 3] = odd;
            float distance = 7;
            // A hit is not forbidden, since 1e30 is finite, but its square overflows a float, and
            // no such result may come out as a distance.
            if (intersectRayTriangleDist({{0, 0, 3}, {0, 0, -1}}, triangle, distance)) {
                EXPECT_TRUE(std::isfinite(distance)) << odd << " " << i;
            }
        }
    }
}

TEST(RayTests, MeetBoxes) {
    const CAabb3D box = {{0, 0, 0}, {1, 2, 3}};
    // From (-5, -7) the ray is within the box in x from 4 to 6 steps and in y from 5 to 9, which
    // overlap. From y = -8.5 the second range begins at 6.5, too late.
    const struct {
        CRay3D ray;
        bool hit;
    } cases[] = {
        {{{0, 0, 0}, {1, 1, 1}}, true},      {{{-5, 0, 0}, {1, 0, 0}}, true},     {{{5, 0, 0}, {1, 0, 0}}, false},
        {{{-5, 2.1f, 0}, {1, 0, 0}}, false}, {{{-5, 2, 0}, {1, 0, 0}}, true},  // grazes it
        {{{-5, -3, 0}, {1, 1, 0}}, true},    {{{-5, -7, 0}, {1, 1, 0}}, true},    {{{-5, -8.5f, 0}, {1, 1, 0}}, false},
        {{{0, 0, 9}, {0.1f, 0, -1}}, true},  {{{0, 0, 9}, {0.3f, 0, -1}}, false},
    };
    for (const auto& [ray, hit] : cases) {
        EXPECT_EQ(testRayAabb(ray, box), hit) << ray.origin.x << " " << ray.origin.y;
        // The same, with the box and the ray turned by a quarter.
        const auto turn = [](const CVector3& v) { return CVector3{-v.y, v.x, v.z}; };
        // The center is the origin, so it needs no turn.
        const CObb3D turned = {box.center, box.extents, {turn({1, 0, 0}), turn({0, 1, 0}), {0, 0, 1}}};
        EXPECT_EQ(testRayObb({turn(ray.origin), turn(ray.direction)}, turned), hit);
    }
}

// Against the nearest of many points along both.
TEST(RayTests, MeasureTheDistanceToSegments) {
    std::mt19937 random(1);
    std::uniform_real_distribution<float> place(-3, 3);
    const auto anywhere = [&] { return CVector3{place(random), place(random), place(random)}; };
    for (int round = 0; round < 300; ++round) {
        CRay3D ray = {anywhere(), normalizeVector3(anywhere())};
        CSegment3D segment = {anywhere(), normalizeVector3(anywhere()), std::abs(place(random))};
        // One round in ten is parallel and another one in ten opposite, where many points can be
        // equally near.
        if (round % 10 == 0) segment.direction = ray.direction;
        if (round % 10 == 5) segment.direction = -ray.direction;
        float expected = 1e9f;
        // Points on the segment are at most 3 / 200 = 0.015 apart, which the tolerance of 0.02
        // covers. For each, the nearest point of the ray is computed directly, never before its
        // origin.
        for (int i = -200; i <= 200; ++i) {
            const CVector3 point =
                segment.center + segment.direction * (segment.halfLength * static_cast<float>(i) / 200);
            const float along = std::max(dot(point - ray.origin, ray.direction), 0.0f);
            expected = std::min(expected, length(point - (ray.origin + ray.direction * along)));
        }
        float along = -1;
        const float found = std::sqrt(sqDistRaySegment(ray, segment, &along));
        EXPECT_NEAR(found, expected, 0.02f) << "round " << round;
        // The point that was named is as near as that.
        const CVector3 nearest = ray.origin + ray.direction * along;
        const float reach =
            std::clamp(dot(nearest - segment.center, segment.direction), -segment.halfLength, segment.halfLength);
        EXPECT_NEAR(length(nearest - (segment.center + segment.direction * reach)), found, 0.01f) << "round " << round;
    }
}

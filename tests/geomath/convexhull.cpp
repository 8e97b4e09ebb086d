/*
 * Checks the convex hulls of points in space and in the plane. Tables give the exact indices
 * expected for flat, thin, repeated, huge and non-finite input. Larger random sets have no known
 * answer, so they are checked by what holds for any hull: no point lies outside a side, and in
 * space the numbers of triangles and corners fit a closed surface.
 */
#include "geomath/convexhull.h"

#include "foundation/math.h"

#include <gtest/gtest.h>

#include <random>

namespace {

using Indices = std::vector<uint32_t>;

const std::vector<CVector3> cube = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0},
                                    {0, 0, 1}, {1, 0, 1}, {0, 1, 1}, {1, 1, 1}};

std::vector<CVector3> with(std::vector<CVector3> points, std::initializer_list<CVector3> more) {
    points.insert(points.end(), more);
    return points;
}

std::vector<CVector3> randomPoints(size_t count, bool onSphere) {
    std::mt19937 random(1);
    const auto coordinate = [&] { return static_cast<float>(random()) * 0x1p-31f - 1; };
    std::vector<CVector3> points;
    while (points.size() < count) {
        const CVector3 point = {coordinate(), coordinate(), coordinate()};
        // Points outside the unit ball are thrown away, so that the directions are spread evenly
        // once the rest are pushed out onto the sphere. Both kinds start from the same seed.
        if (length(point) <= 1) points.push_back(onSphere ? normalizeVector3(point) : point);
    }
    return points;
}

}  // namespace

TEST(ConvexHull, HoldsTheCornersOfAnySetOfPoints) {
    const float none = std::numeric_limits<float>::quiet_NaN(), endless = std::numeric_limits<float>::infinity();
    const struct {
        const char* name;
        std::vector<CVector3> points;
        CConvexHull3D::Kind kind;
        size_t triangles;
        // In ascending order. Of equal points the first one counts, so the second {0, 0, 0} of the
        // cube, index 10, does not show up.
        Indices corners;
    } cases[] = {
        {"a cube with points inside and on it",
         with(cube, {{0.5f, 0.5f, 0.5f}, {0.5f, 0.5f, 1}, {0, 0, 0}}),
         CConvexHull3D::solid,
         12,
         {0, 1, 2, 3, 4, 5, 6, 7}},
        {"a square", {{0, 0, 5}, {1, 0, 5}, {1, 1, 5}, {0, 1, 5}}, CConvexHull3D::polygon, 2, {0, 1, 2, 3}},
        {"a line", {{0, 0, 0}, {1, 2, 3}, {-1, -2, -3}}, CConvexHull3D::segment, 1, {1, 2}},
        {"a tiny line",
         {{0x2p-14f, 0x4p-14f, 0x2p-14f}, {0, 0, 0}, {0x3p-14f, 0x6p-14f, 0x3p-14f}, {0x1p-14f, 0x2p-14f, 0x1p-14f}},
         CConvexHull3D::segment,
         1,
         {1, 2}},
        {"one place", {{4, 5, 6}, {4, 5, 6}, {4, 5, 6}}, CConvexHull3D::point, 1, {0}},
        {"thinner than the grid",
         {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1e-11f}},
         CConvexHull3D::polygon,
         1,
         {0, 1, 2}},
        {"thin", {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1e-7f}}, CConvexHull3D::solid, 4, {0, 1, 2, 3}},
        {"huge", {{0, 0, 0}, {3e38f, 0, 0}, {0, 3e38f, 0}, {-3e38f, 0, 3e38f}}, CConvexHull3D::solid, 4, {0, 1, 2, 3}},
        {"not finite", {{none, 0, 0}, {1, 2, 3}, {0, endless, 0}}, CConvexHull3D::point, 1, {1}},
        {"nothing finite", {{none, 0, 0}}, CConvexHull3D::none, 0, {}},
    };
    for (const auto& [name, points, kind, triangles, corners] : cases) {
        const CConvexHull3D hull = buildConvexHull3D(points);
        EXPECT_EQ(hull.kind, kind) << name;
        EXPECT_EQ(hull.triangles.size(), triangles) << name;
        EXPECT_EQ(collectHullVertexIndices(hull), corners) << name;
    }
}

TEST(ConvexHull, IsClosedAndFacesOutwards) {
    for (const bool onSphere : {false, true}) {
        const std::vector<CVector3> points = randomPoints(2000, onSphere);
        const CConvexHull3D hull = buildConvexHull3D(points);
        const size_t corners = collectHullVertexIndices(hull).size();
        // Every edge of a closed surface of triangles belongs to two of them, so Euler's formula
        // gives 2 * corners - 4 triangles. A cube has 8 corners and 12 triangles.
        EXPECT_EQ(hull.triangles.size(), 2 * corners - 4);
        if (onSphere) {
            // No point on a sphere lies within the hull of the others, so each must be a corner.
            EXPECT_EQ(corners, points.size());
        }
        for (const auto& [a, b, c] : hull.triangles) {
            const CVector3 normal = normalizeVector3(cross(points[b] - points[a], points[c] - points[a]));
            // The normal has unit length, so this is how far a point stands out beyond the side.
            for (const CVector3& point : points) ASSERT_LT(dot(normal, point - points[a]), 1e-5f);
        }
    }
}

TEST(ConvexHull, GoesAroundPointsInThePlane) {
    const struct {
        std::vector<CVector2> points;
        // Runs counterclockwise, and the test fixes the starting point too. Points in the middle
        // of a side, such as {0.5, 0}, are left out; points on one line leave just the two ends.
        Indices outline;
    } cases[] = {
        {{{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0.5f, 0.5f}, {0.5f, 0}}, {2, 3, 0, 1}},
        {{{1, 1}, {0, 0}, {3, 3}, {2, 2}}, {1, 2}},
        {{{2, 5}, {2, 1}, {2, 3}}, {1, 0}},
        {{{7, 7}, {7, 7}}, {0}},
        {{{0, 0}, {0, 0}, {1, 0}, {1, 0}, {0, 1}}, {0, 2, 4}},
        {{{std::nanf(""), 0}, {1, 1}}, {1}},
    };
    for (const auto& [points, outline] : cases) EXPECT_EQ(convexHull2DOfPoints(points), outline);

    std::vector<CVector2> disc;
    // Dropping z turns the sphere into a filled disc with many points close to its rim.
    for (const CVector3& point : randomPoints(5000, true)) disc.push_back({point.x, point.y});
    const Indices outline = convexHull2DOfPoints(disc);
    ASSERT_GT(outline.size(), 20u);
    for (size_t i = 0; i < outline.size(); ++i) {
        const CVector2 from = disc[outline[i]], side = disc[outline[(i + 1) % outline.size()]] - from;
        for (const CVector2& point : disc) {
            // Positive to the left of the side. As the outline runs counterclockwise, no point may
            // be to the right of one, apart from rounding.
            ASSERT_GT(side.x * (point.y - from.y) - side.y * (point.x - from.x), -1e-6f);
        }
    }
}

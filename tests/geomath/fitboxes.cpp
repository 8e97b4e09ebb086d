/*
 * Fits boxes and rectangles to points whose best fit is known beforehand and compares centers,
 * extents and axes. Many inputs are the corners of a known box, which the fit has to give back,
 * apart from the sign or order of axes where several answers are equally good. eigenSymmetric3 is
 * tested on its own, by putting its results back into the equation they solve.
 */
#include "geomath/fitboxes.h"

#include "geomath/eigensymmetric3.h"

#include <gtest/gtest.h>

#include <random>

namespace {

std::vector<CVector3> boxCorners(const CObb3D& box) {
    const auto corners = getObbCorners(box);
    return {corners.begin(), corners.end()};
}

// A NaN in either vector fails too, as no comparison with it is true.
void expectNear(const CVector3& a, const CVector3& b, float tolerance = 1e-5f) {
    EXPECT_LE(length(a - b), tolerance) << a.x << " " << a.y << " " << a.z;
}

// Around the y axis, then shifted away from the origin.
const CObb3D tilted = {{100, -20, 3}, {4, 2, 1}, {{0.8f, 0, 0.6f}, {0, 1, 0}, {-0.6f, 0, 0.8f}}};

}  // namespace

TEST(FitBoxes, FindTheBoxWhoseCornersTheyGet) {
    const CObb3D flat = {{1, 2, 3}, {2, 1, 0.5f}}, cube = {{0.1f, 0.2f, 0.3f}, {1, 1, 1}};
    EXPECT_EQ(fitObbToPoints(boxCorners(flat)), flat);
    expectNear(fitObbToPoints(boxCorners(cube)).extents, cube.extents);  // along any axes it would fit worse

    std::vector<CVector3> points = boxCorners(tilted);
    std::mt19937 random(1);
    // These points lie inside the box on one half of its longest axis and pull the mean off the
    // center by roughly half a unit. A center taken from the mean would fail below.
    for (int i = 0; i < 100; ++i) points.push_back(tilted.center + tilted.axes[0] * (random() * 0x1p-32f));
    const CObb3D box = fitObbToPoints(points);
    expectNear(box.center, tilted.center);
    expectNear(box.extents, tilted.extents);
    // An axis may point either way, but the order has to match, longest first.
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(std::abs(dot(box.axes[i], tilted.axes[i])), 1, 1e-5f);
    expectNear(cross(box.axes[0], box.axes[1]), box.axes[2]);
}

TEST(FitBoxes, HoldFlatLongAndHugeThings) {
    const CVector3 point = {1, 2, 3}, along = {1, 1, 1};
    EXPECT_EQ(fitObbToPoints({&point, 1}), (CObb3D{point, {0, 0, 0}}));

    // The ends are 3 * sqrt(3) = sqrt(27) apart. Their middle is 1.5 steps along, while the mean
    // of the points is at 4/3.
    const CObb3D line = fitObbToPoints(std::vector{point, point + along, point + along * 3});
    expectNear(line.extents, {std::sqrt(27.0f) / 2, 0, 0});
    expectNear(line.center, point + along * 1.5f);

    const CObb3D square = fitObbToPoints(std::vector<CVector3>{{0, 5, 0}, {3, 5, 0}, {3, 5, 1}, {0, 5, 1}});
    expectNear(square.extents, {1.5f, 0.5f, 0});

    // The full width of 6e38 is beyond the largest float, about 3.4e38, and so are the squares.
    // Scaling the result by 1e-38 brings it to a size that suits the tolerance.
    const CObb3D huge = {{0, 0, 0}, {3e38f, 2e38f, 1e38f}};
    expectNear(fitObbToPoints(boxCorners(huge)).extents * 1e-38f, {3, 2, 1});
}

TEST(FitBoxes, EigenvectorsAreARotation) {
    const CMatrix3 diagonal = {{{3, 0, 0}, {0, 2, 0}, {0, 0, 1}}};
    EXPECT_EQ(eigenSymmetric3(diagonal).vectors, CMatrix3{});
    EXPECT_EQ(eigenSymmetric3(diagonal).values, CVector3(3, 2, 1));

    std::mt19937 random(1);
    const auto number = [&] { return static_cast<float>(random()) * 0x1p-31f - 1; };
    for (int i = 0; i < 200; ++i) {
        const float xy = number(), xz = i % 4 ? number() : 0, yz = number();
        const CMatrix3 matrix = {{{number(), xy, xz}, {xy, number(), yz}, {xz, yz, number()}}};
        const auto [values, vectors] = eigenSymmetric3(matrix);
        EXPECT_TRUE(values.x >= values.y && values.y >= values.z);
        for (int k = 0; k < 3; ++k) {
            // A row times the matrix must equal that row times its eigenvalue. As the matrix is
            // symmetric, rows serve as well as columns.
            expectNear(transformDirection(vectors.rows[k], matrix), vectors.rows[k] * values[k]);
        }
        expectNear(cross(vectors.rows[0], vectors.rows[1]), vectors.rows[2]);
    }
}

TEST(FitBoxes, FindTheSmallestRectangle) {
    EXPECT_EQ(fitOrientedRect2D(std::vector<CVector2>{{1, 1}, {5, 1}, {5, 3}, {1, 3}, {2, 2}}),
              (CObb2D{{3, 2}, {2, 1}}));
    EXPECT_EQ(fitOrientedRect2D(std::vector<CVector2>{{2, 3}, {2, 3}}), (CObb2D{{2, 3}, {0, 0}}));
    // The second axis is (1, 0) here, not the quarter turn (-1, 0) that the rectangles below would
    // get.
    const CObb2D line = {{0, 2}, {2, 0}, {{0, 1}, {1, 0}}};
    EXPECT_EQ(fitOrientedRect2D(std::vector<CVector2>{{0, 0}, {0, 3}, {0, 4}, {0, 1}}), line);

    const CVector2 along = {std::sqrt(0.75f), 0.5f}, up = {-along.y, along.x}, center = {1, 2};
    for (const CVector2& extents : {CVector2{1, 1}, CVector2{3, 0.5f}, CVector2{0.5f, 7}}) {
        const CVector2 x = along * extents.x, y = up * extents.y;
        const CObb2D box =
            fitOrientedRect2D(std::vector{center - x - y, center + x + y, center - x + y, center + x - y});
        EXPECT_NEAR(box.center.x, center.x, 1e-5f);
        EXPECT_NEAR(box.center.y, center.y, 1e-5f);
        // Either side may become the first axis, so the product of the extents is compared, and
        // the first axis only has to be at right angles to along or up.
        EXPECT_NEAR(box.extents.x * box.extents.y, extents.x * extents.y, 1e-5f);
        EXPECT_NEAR(std::abs(dot(box.axes[0], along) * dot(box.axes[0], up)), 0, 1e-5f);
        EXPECT_EQ(box.axes[1], (CVector2{-box.axes[0].y, box.axes[0].x}));
    }

    // The best side of a triangle is the longest.
    const CObb2D triangle = fitOrientedRect2D(std::vector<CVector2>{{0, 0}, {4, 3}, {1, 7}});
    // Sides of 5, 5 and sqrt(50) make a right triangle of area 12.5, and a rectangle on any of
    // them has twice that, 25. The factor 4 turns two half extents into whole sides.
    EXPECT_NEAR(triangle.extents.x * triangle.extents.y * 4, 25, 1e-4f);
}

// Sides that turn by less than a float can tell from none.
TEST(FitBoxes, FindTheSmallestRectangleAroundLongSmoothOutlines) {
    for (const float width : {1000.0f, 300.0f, 5.0f, 0.1f}) {
        const CVector2 along = {0.6f, 0.8f}, up = {-0.8f, 0.6f}, center = {50, -20};
        std::vector<CVector2> outline;
        // 5000 steps of about 2 pi / 5000 go once around an ellipse, which is a circle at width
        // 1000.
        for (int i = 0; i < 5000; ++i) {
            const float angle = static_cast<float>(i) * 0.00125664f;
            outline.push_back(center + along * (1000 * std::cos(angle)) + up * (width * std::sin(angle)));
        }
        const CObb2D box = fitOrientedRect2D(outline);
        EXPECT_NEAR(std::max(box.extents.x, box.extents.y), 1000, 0.01f);
        EXPECT_NEAR(std::min(box.extents.x, box.extents.y), width, 0.01f);
        for (const CVector2& point : outline) {
            ASSERT_LE(std::abs(dot(point - box.center, box.axes[0])), box.extents.x + 0.01f) << width;
            ASSERT_LE(std::abs(dot(point - box.center, box.axes[1])), box.extents.y + 0.01f) << width;
        }
    }
}

/*
 * Checks that side() tells points on, above and below a plane apart by one unit even when other
 * coordinates reach 2^120. A plane is built from three points, then single points are tested
 * against it. Afterwards one plane cuts an edge and a second cuts a piece of it, and the new
 * points must give a side of exactly 0.
 */
#include "geomath/exactspace.h"

#include <gtest/gtest.h>

#include <array>

namespace {

int sign(double side) {
    return side > 0 ? 1 : side < 0 ? -1 : 0;
}

}  // namespace

// Distances of one step, next to coordinates that leave doubles no digit for them.
TEST(ExactSpace, KnowsThePointsOnAPlane) {
    for (const double size : {1e3, 0x1p24, 0x1p60, 0x1p120}) {
        ExactSpace space;
        const std::array corners = {space.addPoint(size, 0, 1), space.addPoint(size, size, 3),
                                    space.addPoint(0, size, 1)};
        const uint32_t slope = space.addPlane(corners).value();
        // The slope is z = 2 * (x + y) / size - 1, so it passes through z = -1 at the origin and z
        // = 5 at (2 * size, size). Higher points are on the positive side.
        const struct {
            double x, y, z;
            int side;
        } cases[] = {{0, 0, -1, 0}, {0, 0, 0, 1}, {0, 0, -2, -1}, {2 * size, size, 5, 0}, {2 * size, size, 4, -1}};
        for (const auto& [x, y, z, side] : cases) {
            EXPECT_EQ(sign(space.side(slope, space.addPoint(x, y, z))), side) << size << ": " << x << " " << z;
        }

        // Where an edge is cut twice, the point stays on all planes that meet there.
        const uint32_t a = space.addPoint(size, 7, 100), b = space.addPoint(3, size, -100);
        const std::array edge = {a, b, space.addPoint(0, 0, 5)};
        const uint32_t face = space.addPlane(edge).value();
        const uint32_t first = space.addCrossing(slope, a, b);
        const std::array upright = {corners[0], corners[1], space.addPoint(0, 1, -9)};
        const uint32_t other = space.addPlane(upright).value();
        EXPECT_EQ(space.side(slope, first), 0);
        EXPECT_EQ(space.side(face, first), 0);
        // A cut needs ends on opposite sides. If a is on the same side as the first cut, only the
        // piece toward b can cross.
        const uint32_t end = sign(space.side(other, first)) == sign(space.side(other, a)) ? b : a;
        ASSERT_NE(sign(space.side(other, first)), sign(space.side(other, end)));
        const uint32_t second = space.addCrossing(other, first, end);
        EXPECT_EQ(space.side(other, second), 0);
        EXPECT_EQ(space.side(face, second), 0);
    }
}

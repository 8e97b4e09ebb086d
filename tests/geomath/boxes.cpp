/*
 * Checks the box and plane helpers against values worked out by hand. Boxes change between their
 * two forms, are turned and scaled, and are classified against a plane; planes are then carried
 * through matrices. The rows of a matrix are where the x, y and z axes go, and the last one is the
 * translation.
 */
#include "geomath/boxes.h"

#include <gtest/gtest.h>

namespace {

const float half = std::sqrt(0.5f);
const CMatrix turned = {{{half, half, 0}, {-half, half, 0}, {0, 0, 1}, {10, 0, 0}}};  // 45 degrees about z

void expectNear(const CVector3& a, const CVector3& b) {
    EXPECT_LT(length(a - b), 1e-5f) << a.x << " " << a.y << " " << a.z;
}

}  // namespace

TEST(Boxes, GoOverIntoEachOther) {
    const CAabb3D box = {{1, 0, 0}, {1, 1, 1}};
    const CObb3D moved = transformAabbToObb(turned, box);
    expectNear(moved.center, {10 + half, half, 0});
    const CAabb3D around = aabbFromObb(moved);
    expectNear(around.center, moved.center);
    // The turned x and y axes each reach 0.7071 along x and along y, together 1.414.
    expectNear(around.extents, {2 * half, 2 * half, 1});
    EXPECT_EQ(transformObb(turned, obbFromAabb(box)), moved);

    const CMatrix doubled = {{{2, 0, 0}, {0, 2, 0}, {0, 0, 2}, {0, 0, 0}}};
    // The scale of a matrix ends up in the axes and leaves the extents alone, whereas
    // transformObbScaled puts its factor into the extents.
    EXPECT_EQ(transformAabbToObb(doubled, box).axes[0], CVector3(2, 0, 0));
    EXPECT_EQ(transformAabbToObb(doubled, box).extents, box.extents);
    const CObb3D scaled = transformObbScaled(turned, 2, obbFromAabb(box));
    expectNear(scaled.center, {10 + 2 * half, 2 * half, 0});
    expectNear(scaled.extents, {2, 2, 2});

    const auto corners = getObbCorners({{0, 0, 0}, {1, 2, 3}});
    // In a corner's number, bit 2 takes the negative side of x, bit 1 that of y and bit 0 that of
    // z.
    EXPECT_EQ(corners[0], CVector3(1, 2, 3));
    EXPECT_EQ(corners[1], CVector3(1, 2, -3));
    EXPECT_EQ(corners[4], CVector3(-1, 2, 3));
    EXPECT_EQ(corners[7], CVector3(-1, -2, -3));

    const CVector3 points[] = {{1, 5, 0}, {-2, 6, 3}, {0, 7, 1}};
    EXPECT_EQ(boundsFromPoints(points), (CBounds3D{{-2, 5, 0}, {1, 7, 3}}));
    EXPECT_EQ(boundsFromPoints(std::span(points).first(1)), (CBounds3D{points[0], points[0]}));
}

TEST(Boxes, LieOnOneSideOfAPlaneOrOnBoth) {
    const CPlane3D ground = planeFromPoints({0, 0, 0}, {1, 0, 0}, {0, 1, 0});
    EXPECT_EQ(ground, (CPlane3D{{0, 0, 1}, 0}));
    const struct {
        // A gap of 5e-7 still counts as touching, one of 2e-6 does not. At -2 the upper side is on
        // the plane, so the same tolerance shows there from below.
        float height;
        int expected;
    } cases[] = {{5e-7f, 0}, {2e-6f, 1}, {-1, 0}, {-2 - 5e-7f, 0}, {-2.00001f, -1}};  // of the box's lower side
    for (const auto& [height, expected] : cases) {
        const CAabb3D box = {{0, 0, 1 + height}, {1, 1, 1}};
        EXPECT_EQ(classifyAabbPlane(box, {{0, 0, 1}, 0}), expected) << height;
        const CObb3D turnedBox = {box.center, box.extents, {turned.rows[0], turned.rows[1], turned.rows[2]}};
        EXPECT_EQ(classifyObbPlane(turnedBox, {{0, 0, 1}, 0}), expected) << height;
    }
}

TEST(Boxes, TakePlanesAlong) {
    const CPlane3D plane = planeFromPoints({0, 0, 1}, {1, 0, 2}, {0, 1, 3});
    const CMatrix stretched = {{{2, 0, 0}, {0.5f, 1, 0}, {0, 0, -3}, {10, 20, 30}}};
    for (const CMatrix& matrix : {turned, stretched}) {
        const CPlane3D moved = transformPlane(matrix, plane);
        // The first three points are on the plane, the fourth is off it. Together they fix the
        // plane's equation, so its value must survive even the stretching matrix, which rules out
        // making the moved normal unit length again.
        for (const CVector3& point : {CVector3{0, 0, 1}, {1, 0, 2}, {0, 1, 3}, {4, -3, 2}}) {
            const float before = dot(plane.normal, point) + plane.d;
            EXPECT_NEAR(dot(moved.normal, transformPoint(point, matrix)) + moved.d, before, 1e-5f);
        }
    }
}

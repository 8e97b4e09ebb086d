/*
 * Checks overlap, separation, containment and distance of boxes, by hand-made cases and by random
 * pairs. For the pairs, distanceBetween finds the gap by a slow method that shares no axis tests
 * with its caller, and the answers of testObbObb, findObbObbSeparation, classifyObbPlane and
 * testAabbObb must agree with it and with each other. Pairs too close to touching to be judged by
 * rounded numbers are passed over.
 */
#include "geomath/boxtests.h"

#include <gtest/gtest.h>

#include <random>

namespace {

const CObb3D unitBox = {{0, 0, 0}, {1, 1, 1}};

void expectNear(const CVector3& found, const CVector3& expected) {
    EXPECT_LT(length(found - expected), 1e-5f) << found.x << " " << found.y << " " << found.z;
}

// Clamps the point's coordinates along the box's axes to the extents. Going back by adding up the
// axes needs them to be of unit length and at right angles.
CVector3 nearestInside(const CObb3D& box, const CVector3& point) {
    const CVector3 local = alongAxes(box, point - box.center);
    CVector3 nearest = box.center;
    for (int i = 0; i < 3; ++i) nearest += box.axes[i] * std::clamp(local[i], -box.extents[i], box.extents[i]);
    return nearest;
}

// Goes back and forth between the boxes, each time to the nearest point: that leads to where they come closest.
float distanceBetween(const CObb3D& a, const CObb3D& b) {
    // Both points stay within their boxes, so the result is not less than the true distance,
    // rounding aside. It starts from the centre of a, which is why inB has to be found first.
    CVector3 inA = a.center, inB = b.center;
    for (int step = 0; step < 500; ++step) {
        inB = nearestInside(b, inA);
        inA = nearestInside(a, inB);
    }
    return length(inA - inB);
}

}  // namespace

TEST(BoxTests, TellWhetherBoxesOverlap) {
    EXPECT_TRUE(testObbObb(unitBox, {{2, 0, 0}, {1, 1, 1}}));  // they touch
    EXPECT_FALSE(testObbObb(unitBox, {{2.001f, 0, 0}, {1, 1, 1}}));

    std::mt19937 random(1);
    std::uniform_real_distribution<float> number(-1, 1);
    const auto anyBox = [&](float reach) {
        const CQuat rotation = normalizeQuat({number(random), number(random), number(random), number(random)});
        const auto [x, y, z] = quatToMatrix3(rotation).rows;
        return CObb3D{{reach * number(random), reach * number(random), reach * number(random)},
                      {std::abs(number(random)), std::abs(number(random)), std::abs(number(random))},
                      {x, y, z}};
    };
    int apart = 0, together = 0;
    for (int round = 0; round < 2000; ++round) {
        CObb3D a = anyBox(0.2f);
        const CObb3D b = anyBox(1.5f);
        // Every other round drops the axes of a, so that the same box can also be given to
        // testAabbObb.
        if (round % 2) a = {a.center, a.extents};
        const float distance = distanceBetween(a, b);
        const auto [depth, plane] = findObbObbSeparation(a, b);
        // Between the two limits neither branch applies: a distance that small may be a gap or
        // just slow convergence. Boxes that share hardly any depth are left out too.
        if (distance > 0.02f) {
            ++apart;
            EXPECT_FALSE(testObbObb(a, b)) << round << " " << distance;
            EXPECT_EQ(depth, 0) << round;
            // The plane must have one box wholly in front and the other wholly behind, and 1 * -1
            // is -1. Either order will do.
            EXPECT_EQ(classifyObbPlane(a, plane) * classifyObbPlane(b, plane), -1) << round;
        } else if (distance < 1e-6f && depth > 1e-3f) {
            ++together;
            EXPECT_TRUE(testObbObb(a, b)) << round;
        }
        if (round % 2) {
            EXPECT_EQ(testAabbObb({a.center, a.extents}, b), testObbObb(a, b)) << round;
        }
    }
    // Without these counts the test could pass with one of the branches hardly ever taken.
    EXPECT_GT(apart, 300);
    EXPECT_GT(together, 300);
}

TEST(BoxTests, PutAPlaneBetweenBoxes) {
    const struct {
        // At x = 1.5 the boxes share 0.5 to 1, so the plane is at 0.75. At 3 the gap runs from 1
        // to 2 and the plane is at 1.5. At -3 the normal still points along +x; only d changes its
        // sign.
        float x, depth;
        CPlane3D plane;
    } cases[] = {{1.5f, 0.5f, {{1, 0, 0}, -0.75f}}, {3, 0, {{1, 0, 0}, -1.5f}}, {-3, 0, {{1, 0, 0}, 1.5f}}};
    for (const auto& [x, depth, plane] : cases) {
        const BoxSeparation found = findObbObbSeparation(unitBox, {{x, 0, 0}, {1, 1, 1}});
        EXPECT_FLOAT_EQ(found.depth, depth);
        EXPECT_EQ(found.plane, plane) << x;
    }
    // The larger box reaches farther towards the other: the plane goes through the middle of what they share.
    const BoxSeparation uneven = findObbObbSeparation({{0, 0, 0}, {2, 9, 9}}, {{2.5f, 0, 0}, {1, 9, 9}});
    // The boxes share 1.5 to 2 along x, with the middle at 1.75. Extents of 9 keep the overlap
    // along y and z far larger, so x is the axis chosen.
    EXPECT_FLOAT_EQ(uneven.depth, 0.5f);
    EXPECT_FLOAT_EQ(uneven.plane.d, -1.75f);
}

TEST(BoxTests, FindWhereABoxIsThinnest) {
    const float root = std::sqrt(5.0f);
    // The axis is at right angles to the direction and to the diagonal (1, 2) across it: -2 * 1 +
    // 1 * 2 = 0. The centre has no part in it.
    expectNear(findMinWidthAxis({{7, 8, 9}, {1, 2, 3}}, {0, 0, 1}), {-2 / root, 1 / root, 0});
    // A pole along the direction has no width; any axis across it will do.
    const CVector3 axis = findMinWidthAxis({{0, 0, 0}, {0, 0, 3}}, {0, 0, 1});
    EXPECT_FLOAT_EQ(length(axis), 1);
    EXPECT_EQ(axis.z, 0);
}

TEST(BoxTests, TellWhetherOneHoldsAnother) {
    const CAabb3D outer = {{0, 0, 0}, {1, 2, 3}};
    const float half = std::sqrt(0.5f);
    const struct {
        // A box equal to the outer one counts as inside. Turned by 45 degrees, extents of 0.7
        // reach 0.99 along x, within the limit of 1, but 0.8 reaches 1.13.
        CObb3D inner;
        bool inside;
    } cases[] = {
        {obbFromAabb(outer), true},
        {{{0.1f, 0, 0}, {1, 1, 1}}, false},
        {{{0, 0, 0}, {0.7f, 0.7f, 1}, {{half, half, 0}, {-half, half, 0}, {0, 0, 1}}}, true},
        {{{0, 0, 0}, {0.8f, 0.8f, 1}, {{half, half, 0}, {-half, half, 0}, {0, 0, 1}}}, false},
    };
    for (const auto& [inner, inside] : cases) EXPECT_EQ(isObbInsideAabb(inner, outer), inside) << inner.extents.x;
}

TEST(BoxTests, MeasureTheDistanceOfPoints) {
    const struct {
        CVector3 point;
        float squared;
    } cases[] = {{{0.5f, 0, -1}, 0}, {{3, 0, 0}, 4}, {{0, -3, 0.5f}, 4}, {{2, 2, 2}, 3}, {{-2, 2, -2}, 3}};
    // These axes are the coordinate axes in another order. With equal extents the box is the same
    // cube, only moved, so the distances stay the same.
    const CObb3D turned = {{5, 0, 0}, {1, 1, 1}, {{0, 1, 0}, {0, 0, 1}, {1, 0, 0}}};
    for (const auto& [point, squared] : cases) {
        EXPECT_FLOAT_EQ(sqDistPointAabb(point, {{0, 0, 0}, {1, 1, 1}}), squared);
        EXPECT_FLOAT_EQ(sqDistPointObb(unitBox, point), squared);
        EXPECT_FLOAT_EQ(sqDistPointObb(turned, point + turned.center), squared);
    }
}

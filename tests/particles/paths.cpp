/*
 * Tests where particles are born and how they travel: moving a cursor along a polyline, choosing
 * among weighted points and lines, and emitters whose particles follow a trajectory. The polyline
 * tests come first because the trajectory tests use the same class to work out the places they
 * expect. Custom shapes and paths are changed through the emitter's state, while the simulation
 * goes on using them.
 */
#include "foundation/math.h"
#include "runningemitter.h"

#include <gtest/gtest.h>

#include <map>

using namespace renderer;

namespace {

constexpr CVector3 corner[] = {{0, 0, 0}, {3, 0, 0}, {3, 4, 0}};  // 3 and 4 long

// One particle on the corner, which it travels once a second, unless told otherwise.
struct Fireflies : CPSBEmmiterTrajectory {
    Fireflies() {
        // Each birth is 9 seconds after the last and a life takes 10, so a test that runs for less
        // than 9 seconds has a single particle to look at.
        setPeriod("9000");
        setLifetime("10000");
        setSpeed("1");
        setSpeedRelativeToLife(false);
        addTrajectory(3, corner);
    }
};

void expectNear(const CVector3& a, const CVector3& b) {
    EXPECT_NEAR(length(a - b), 0, 1e-4f) << a.x << ", " << a.y << " and not " << b.x << ", " << b.y;
}

}  // namespace

TEST(PathPolyline, CursorsMoveByDistances) {
    const PathPolyline path({corner, corner + 3});
    EXPECT_FLOAT_EQ(path.length(), 7);
    // A cursor is a segment and an offset in it, and advance() returns the distance it could not
    // go, with its sign. From (1, 2) by -4, two units lead back to the corner and two more into
    // the first segment, which is 3 long: (0, 1). A corner reached forwards counts as the start of
    // the next segment, and the end of the path as (2, 0), one past the last.
    const struct {
        PathCursor from;
        float distance;
        PathCursor to;
        float left;
        CVector3 point;
    } cases[] = {
        {{0, 0}, 5, {1, 2}, 0, {3, 2, 0}},   {{0, 0}, 10, {2, 0}, 3, {3, 4, 0}}, {{1, 2}, -4, {0, 1}, 0, {1, 0, 0}},
        {{1, 2}, -6, {0, 0}, -1, {0, 0, 0}}, {{0, 0}, 3, {1, 0}, 0, {3, 0, 0}},  {{2, 0}, 1, {2, 0}, 1, {3, 4, 0}},
        {{2, 0}, -1, {1, 3}, 0, {3, 3, 0}},  {{0, 1}, 0, {0, 1}, 0, {1, 0, 0}},
    };
    for (const auto& [from, distance, to, left, point] : cases) {
        PathCursor cursor = from;
        EXPECT_FLOAT_EQ(path.advance(cursor, distance), left) << distance;
        EXPECT_EQ(cursor.segment, to.segment) << distance;
        EXPECT_FLOAT_EQ(cursor.offset, to.offset) << distance;
        expectNear(path.pointAt(cursor), point);
    }
    EXPECT_FLOAT_EQ(path.distanceOf({1, 2}), 5);
    EXPECT_FLOAT_EQ(path.distanceOf({2, 0}), 7);
    // No segment begins at the end, so the direction there is that of the last one.
    EXPECT_EQ(path.directionAt({2, 0}), (CVector3{0, 1, 0}));
}

TEST(PathPolyline, NeedsNoLength) {
    // The first segment has no length and so no direction; a cursor passes through it without
    // using up any distance.
    const PathPolyline doubled({{1, 0, 0}, {1, 0, 0}, {2, 0, 0}});
    EXPECT_EQ(doubled.directionAt({0, 0}), CVector3());
    PathCursor cursor;
    EXPECT_FLOAT_EQ(doubled.advance(cursor, 0.5f), 0);
    expectNear(doubled.pointAt(cursor), {1.5f, 0, 0});
    const PathPolyline point({{1, 2, 3}});
    cursor = {};
    EXPECT_FLOAT_EQ(point.advance(cursor, -2), -2);
    expectNear(point.pointAt(cursor), {1, 2, 3});
    EXPECT_EQ(point.directionAt(cursor), CVector3());
}

TEST(CustomShapes, AreChosenByTheirWeights) {
    CParticlesCustomShapes shapes;
    shapes.addPoint({1, 0, 0}, 1);
    shapes.addPoint({2, 0, 0}, 3);
    // A line without points is not added. The count is of lines, so the two single points do not
    // show in it.
    shapes.add(0, nullptr);
    EXPECT_EQ(shapes.getCount(), 0u);
    constexpr CVector3 line[] = {{3, 0, 0}, {3, 1, 0}};
    shapes.add(2, line);
    // Weights are now 1, 3 and 4, so 8000 births should split into about 1000, 3000 and 4000. The
    // x of a birth tells its source, since the whole line has x = 3.
    shapes.setWeight(0, 4);
    shapes.set(0, 0, nullptr);  // stays

    RandomGenerator random({1, 2, 3, 4});
    std::map<float, int> births;
    for (int i = 0; i < 8000; ++i) ++births[shapes.randomPoint(random).x];
    EXPECT_NEAR(births[1], 1000, 150);
    EXPECT_NEAR(births[2], 3000, 200);
    EXPECT_NEAR(births[3], 4000, 200);

    shapes.removePoint(0);
    // Removes lines but keeps single points. With the first point gone, only the one at 2 can be
    // chosen.
    shapes.clear();
    EXPECT_EQ(shapes.randomPoint(random), (CVector3{2, 0, 0}));
    shapes.clearPoints();
    EXPECT_TRUE(shapes.empty());
}

TEST(CustomShapes, BearBesideTheSourcesOfTheDescription) {
    CPSBEmmiterSimple emitter;
    emitter.setPeriod("1");
    emitter.setLifetime("9000");
    emitter.setSpeed("0 0 0");
    emitter.addOBBSource({{10, 0, 0}, {0.5f, 0.5f, 0.5f}});
    const auto simulation = createSimulation(emitter, false);
    const auto state = simulation->createState();
    // The box of the description weighs 1, so 3 of 4 births go to this point: about 3000 of the
    // 4000 in four seconds. Births in the box have an x of at least 9.5 and cannot be mistaken for
    // it.
    state->getCustomShapes()->addPoint({0, 0, 0}, 3);
    simulation->update(*state, 4'000'000);
    int custom = 0;
    for (uint32_t i = 0; i < state->count(); ++i) custom += state->worldPosition(i).x == 0;
    EXPECT_NEAR(custom, 3000, 150);
}

TEST(Trajectories, EndAsTheirEmitterSays) {
    using Emitter = IPSBEmmiterTrajectory;
    const struct {
        Emitter::EndMode mode;
        float speed;
        const char* start;
        float distance;  // from the beginning, after a second
    } cases[] = {
        {Emitter::stop, 5, "", 5},       {Emitter::stop, 9, "", 7},
        {Emitter::loop, 9, "", 2},       {Emitter::loop, -1, "", 6},
        {Emitter::loop, 0, "1.5", 3.5f}, {Emitter::loop, 0, "-0.5", 3.5f},
        {Emitter::pingPong, 9, "", 5},   {Emitter::pingPong, 15, "", 1},
        {Emitter::pingPong, -2, "", 2},  {Emitter::pingPong, -9, "0.5", 5.5f},
    };
    const PathPolyline path({corner, corner + 3});
    for (const auto& [mode, speed, start, distance] : cases) {
        Fireflies emitter;
        emitter.setEndMode(mode);
        // The emitter counts in paths per second, the cases in units, hence the division by the
        // length.
        emitter.setSpeed(std::to_string(speed / path.length()).c_str());
        emitter.setTrajectoryPosition(start);
        RunningEmitter run(emitter);
        run.advance(1'000'000);
        PathCursor cursor;
        path.advance(cursor, distance);
        SCOPED_TRACE(std::to_string(speed) + " from " + start);
        expectNear(run.position(), path.pointAt(cursor));
    }
}

TEST(Trajectories, MayCountSpeedInLives) {
    Fireflies emitter;
    emitter.setSpeedRelativeToLife(true);
    emitter.setSpeed("1");
    RunningEmitter run(emitter);
    run.advance(5'000'000);
    // Half of a 10 second life is half of the path, 3.5: the first segment of 3 and 0.5 of the
    // second.
    expectNear(run.position(), {3, 0.5f, 0});
    EXPECT_EQ(run.heading(), (CVector3{0, 1, 0}));
    EXPECT_FALSE(run.state->getCustomShapes());
}

TEST(Trajectories, ChangeUnderTheirParticles) {
    Fireflies emitter;
    emitter.setSpeed("0");
    emitter.setTrajectoryPosition("0.5");
    RunningEmitter run(emitter);
    run.advance(0);
    expectNear(run.position(), {3, 0.5f, 0});

    IParticlesSpline& paths = *run.state->getSpline();
    constexpr CVector3 longer[] = {{0, 0, 0}, {14, 0, 0}};
    paths.set(0, 2, longer);
    // The particle keeps its share of the path, not its distance: half of 7 was 3.5, half of 14 is
    // 7.
    expectNear(run.position(), {7, 0, 0});
    // Without points the path is gone, and the particles on it go too.
    paths.set(0, 0, nullptr);
    EXPECT_EQ(run.state->count(), 0u);
    run.advance(9'000'000);
    EXPECT_EQ(run.state->count(), 0u);  // nothing is born where there is no line

    paths.set(0, 2, longer);
    // One period, so exactly one birth falls due in each of these steps.
    run.advance(9'000'000);
    EXPECT_EQ(run.state->count(), 1u);
    paths.clear();
    EXPECT_EQ(run.state->count(), 0u);
    paths.add(2, longer);
    // A path of no weight is never chosen, so the birth that falls due does not take place.
    paths.setWeight(0, 0);
    run.advance(9'000'000);
    EXPECT_EQ(run.state->count(), 0u);
}

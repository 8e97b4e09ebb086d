/*
 * Runs single emitters without drawing them and checks what becomes of their particles: births,
 * deaths, flight, collisions and the curves of their values. A test fills in a description,
 * `RunningEmitter` gives it a simulation and a state, and `advance` moves the state on by
 * microseconds, whereas the description's texts give periods and lives in milliseconds. Between
 * two steps a test may change the state's place, ages or emitter values, and the next step goes on
 * from there. Long periods such as 9000 keep a single particle in play, so that the expected
 * numbers can be worked out by hand.
 */
#include "foundation/math.h"
#include "runningemitter.h"

#include <gtest/gtest.h>

#include <numbers>

using namespace renderer;

namespace {

constexpr float pi = std::numbers::pi_v<float>;

// Flies upwards from the origin, 1 a second, unless told otherwise.
struct Fountain : CPSBEmmiterSimple {
    Fountain() {
        setPeriod("50");
        setLifetime("1000");
        setSpeed("0 1 0");
    }
};

// A level plane that is hit from above alone. `distance` counts lengths of the ray's direction:
// from height 1 with direction (1, -2, 0), a floor at 0 is (0 - 1) / -2 = 0.5 away. Both outputs
// are written before the range is checked, so they mean a hit only if the result is true.
struct Floor final : IParticleCollider {
    void* query(uint32_t) override { return nullptr; }
    bool findNearest(const CRay3D& ray, float farthest, float* distance, CVector3* normal) override {
        // Also keeps a level ray from dividing by zero.
        if (ray.direction.y >= 0) return false;
        *distance = (height - ray.origin.y) / ray.direction.y;
        *normal = {0, 1, 0};
        // A ray that starts below the floor gets a negative distance and so misses.
        return *distance >= 0 && *distance <= farthest;
    }

    float height = 0;
};

void expectNear(const CVector3& a, const CVector3& b, float tolerance) {
    EXPECT_NEAR(a.x, b.x, tolerance);
    EXPECT_NEAR(a.y, b.y, tolerance);
    EXPECT_NEAR(a.z, b.z, tolerance);
}

// The texts are parsed when the simulation is made, so their faults come out without a single
// step. An empty string means that nothing was thrown.
std::string messageOf(const CPSBEmmiterSimple& description) {
    try {
        createSimulation(description, false);
    } catch (const ParticleError& error) {
        return error.what();
    }
    return {};
}

}  // namespace

TEST(Particles, AreBornOnceAPeriod) {
    RunningEmitter run{Fountain()};
    run.advance(120'000);
    ASSERT_EQ(run.state->count(), 3u);
    // Births fall at 0, 50 and 100 ms, and the oldest comes first. The next is due at 150 ms, 30
    // after the end of the step. At a speed of 1 a second, the height is the age in seconds.
    const uint32_t ages[] = {120'000, 70'000, 20'000};
    for (uint32_t i = 0; i < 3; ++i) {
        EXPECT_EQ(run.state->particles()[i].lived, ages[i]);
        EXPECT_NEAR(run.state->worldPosition(i).y, static_cast<float>(ages[i]) * 1e-6f, 1e-5f);
    }
    EXPECT_EQ(run.state->untilBirth, 30'000u);
    // A restart puts back the whole period and not the 30 ms that were left.
    run.simulation->restart(*run.state);
    EXPECT_EQ(run.state->untilBirth, 50'000u);
}

TEST(Particles, DieWithTheNearestMillisecond) {
    // 1499 microseconds round to 1 ms, short of the life of 2, while 1500 round to 2 and end it.
    for (const auto& [microseconds, count] : {std::pair(1499, 1u), std::pair(1500, 0u)}) {
        Fountain emitter;
        emitter.setLifetime("2");
        RunningEmitter run(emitter);
        // Even a step of no length brings the first particle, whose birth is due at once.
        run.advance(0);
        ASSERT_EQ(run.state->count(), 1u);
        run.advance(static_cast<uint32_t>(microseconds));
        EXPECT_EQ(run.state->count(), count) << microseconds;
    }
}

TEST(Particles, OddPeriodsAndLivesDoNoHarm) {
    // Births at 0, 1 and 2 seconds make 3. A period of 0.001 is one microsecond, which would make
    // 2.5 million births, but the count stops at 100'000. The `switch` would give 1 if its random
    // number reached 2; it can't, so the period is 1000.
    const struct {
        const char* period;
        const char* lifetime;
        uint32_t count;  // after 2.5 seconds
    } cases[] = {
        {"1000", "9000", 3},
        {"0", "9000", 3},   // once a second
        {"-5", "9000", 3},  // as 0
        {"1e30", "9000", 1},
        {"1000", "0.9", 0},
        {"1000", "-1", 0},
        {"1000", "1e30", 3},
        {"0.001", "9000", 100'000},  // and no more
        {"switch (rand 0 1) 2 1 1000", "9000", 3},
    };
    for (const auto& [period, lifetime, count] : cases) {
        Fountain emitter;
        emitter.setPeriod(period);
        emitter.setLifetime(lifetime);
        RunningEmitter run(emitter);
        run.advance(2'500'000);
        EXPECT_EQ(run.state->count(), count) << period << ", " << lifetime;
    }
}

TEST(Particles, AreNotTriedForEverWhereNoneCanLive) {
    Fountain emitter;
    // A million births fall due in this second and none of them leaves a living particle, so a
    // limit on the living alone would never end the step. A countdown of 0 shows that it ended
    // with births still due.
    emitter.setPeriod("0.001");
    emitter.setLifetime("0");
    RunningEmitter run(emitter);
    run.advance(1'000'000);
    EXPECT_EQ(run.state->untilBirth, 0u) << "the next step goes on with them";
}

TEST(Particles, OfManyValuesAreFewer) {
    Fountain emitter;
    emitter.setPeriod("0.01");
    // 332 vectors make 996 floats, and the 4 that a particle has anyway bring it to 1000. The step
    // has 20'000 births due, but with so many values the count stops at 10'000 and not at the
    // 100'000 of a plain fountain.
    for (int i = 0; i < 332; ++i)
        emitter.addParticleParameter(("p" + std::to_string(i)).c_str(), ParticleValueType::vector3);
    RunningEmitter run(emitter);
    ASSERT_EQ(run.state->valueCount(), 1000u);
    run.advance(200'000);
    EXPECT_EQ(run.state->count(), 10'000u);
}

TEST(Particles, TheLastOneTakesTheNumberOfADeadOne) {
    RunningEmitter run{Fountain()};
    run.advance(120'000);
    // Leaves it 1 ms to live, so the next step ends it. The particle at index 2, 20 ms old, then
    // moves to index 0 and ages to 21 ms. An index may therefore mean another particle after a
    // step.
    run.state->particles()[0].lived = 999'000;
    run.advance(1'000);
    ASSERT_EQ(run.state->count(), 2u);
    EXPECT_EQ(run.state->particles()[0].lived, 21'000u);
}

// Lives that no frame divides, many of them, and a curve.
TEST(Particles, ASecondIsASecondInAnyNumberOfSteps) {
    struct Result {
        uint32_t count;
        CVector3 sum;
        float size;
    };
    const auto simulate = [](uint32_t steps) {
        Fountain emitter;
        emitter.setPeriod("7");
        emitter.setLifetime("613");
        emitter.addParticleParameter("size", ParticleValueType::number)->addAction(0, "linear 1 3 1");
        RunningEmitter run(emitter);
        constexpr uint64_t second = 1'000'000;
        // Rounds the running total and not each step, so that the steps add up to exactly a
        // second: 700 steps of 1428 microseconds would fall 400 short. With 5000 steps the product
        // reaches 5'000'000'000, which needs the 64 bits.
        for (uint32_t i = 0; i < steps; ++i)
            run.advance(static_cast<uint32_t>(second * (i + 1) / steps - second * i / steps));
        Result result{run.state->count(), {}, 0};
        for (uint32_t i = 0; i < result.count; ++i) {
            result.sum += run.state->worldPosition(i);
            // Four values come ahead of the first declared parameter.
            result.size += run.state->valuesOf(i)[4];
        }
        return result;
    };
    const Result once = simulate(1);
    // Births fall at multiples of 7 ms up to 994. The one at 385 is 615 ms old by the end and past
    // its 613, the one at 392 is 608 and lives. From 56 * 7 to 142 * 7 there are 87.
    EXPECT_EQ(once.count, 87u);
    for (const uint32_t steps : {60u, 700u, 5000u}) {
        const Result result = simulate(steps);
        EXPECT_EQ(result.count, once.count) << steps;
        EXPECT_NEAR(result.sum.y, once.sum.y, 0.01f) << steps;
        EXPECT_NEAR(result.size, once.size, 0.05f) << steps;
    }
}

// The emitter stands at (10, 0, 0), turned by a quarter: its x is the world's -z or z, whatever the matrix says. Then
// it turns back and moves on, which particles of its own space follow, and those of the world do not.
TEST(Particles, FlyInTheSpaceThatTheirEmitterSays) {
    // A quaternion holds half the angle, so pi/4 here turns by a quarter.
    const CMatrix turned = matrixFromQuatTranslation({0, std::sin(pi / 4), 0, std::cos(pi / 4)}, {10, 0, 0});
    const CMatrix moved = matrixFromQuatTranslation({}, {0, 5, 0});
    // The eight values run through each mix of the three settings.
    for (int flags = 0; flags < 8; ++flags) {
        const bool local = flags & 1, velocityOfEmitter = flags & 2, speedOfEmitter = flags & 4;
        Fountain emitter;
        emitter.setSpeed("2 0 0");
        emitter.setLocalSpace(local);
        emitter.setEmitterSpaceVelocity(velocityOfEmitter);
        emitter.setEmitterSpaceSpeed(speedOfEmitter);
        emitter.setPeriod("5000");
        RunningEmitter run(emitter);
        run.state->getCustomShapes()->addPoint({1, 0, 0}, 1);
        run.state->setPlace(turned);
        run.advance(500'000);
        SCOPED_TRACE(flags);

        const CVector3 speed{2, 0, 0};
        // A speed in the emitter's space is turned at birth. The point of birth is turned and
        // moved under either setting.
        const CVector3 atFirst = speedOfEmitter ? transformDirection(speed, turned) : speed;
        const CVector3 there = transformPoint({1, 0, 0}, turned) + 0.5f * atFirst;
        expectNear(run.position(), there, 1e-4f);
        expectNear(run.heading(), atFirst, 1e-4f);

        run.state->setPlace(moved);
        // Takes a world point back into the emitter's old space and out again through its new
        // place.
        const auto follow = [&](const CVector3& point) {
            return transformPoint(transformPoint(point, invertAffineMatrix(turned)), moved);
        };
        const CVector3 carried = local ? follow(there) : there;
        expectNear(run.position(), carried, 1e-4f);
        run.advance(250'000);
        // `moved` doesn't turn, so a velocity kept in the emitter's space shows up with the
        // quarter taken back. This holds whether or not the position is kept in that space too.
        const CVector3 later = velocityOfEmitter ? transformDirection(atFirst, invertAffineMatrix(turned)) : atFirst;
        expectNear(run.position(), carried + 0.25f * later, 1e-4f);
        // With one particle the box is centred on it, and the 1 handed in becomes its extent to
        // each side.
        const std::optional<CAabb3D> bounds = run.state->getBounds(1);
        ASSERT_TRUE(bounds);
        expectNear(bounds->center, run.position(), 1e-4f);
        expectNear(bounds->extents, {1, 1, 1}, 1e-4f);
    }
}

TEST(Particles, BounceOrDieWhereTheyHit) {
    Floor floor;
    for (const bool local : {false, true}) {
        Fountain emitter;
        emitter.setSpeed("1 -2 0");
        emitter.setPeriod("9000");
        emitter.setLocalSpace(local);
        // With both settings off, the velocity is (1, -2, 0) in the world although the emitter is
        // turned, and `local` must make no difference.
        emitter.setEmitterSpaceVelocity(false);
        emitter.setEmitterSpaceSpeed(false);
        emitter.collisions.mode = IPSBCollisions::bounce;
        emitter.collisions.restitution = 0.5f;
        emitter.collisions.gravity = 10;
        RunningEmitter run(emitter);
        run.state->collider = &floor;
        run.state->setPlace(matrixFromQuatTranslation({0, std::sin(pi / 4), 0, std::cos(pi / 4)}, {0, 1, 0}));
        // From height 1, at 2 a second, the floor is 0.5 s away, so at 0.4 s nothing has been hit.
        // This also shows that gravity waits for the first bounce: acting from the start, it would
        // have made the fall 0.8 + 0.8 = 1.6 by now.
        run.advance(400'000);
        EXPECT_FALSE(run.particle().hasBounced);
        run.advance(200'000);
        ASSERT_TRUE(run.particle().hasBounced);
        // The mirrored velocity (1, 2, 0) is halved as a whole, the part along the floor included.
        // The particle stays where it hit, 0.5 along x, for the rest of the step: flying on for
        // 0.1 s would put it 0.1 too high.
        expectNear(run.heading(), {0.5f, 1, 0}, 1e-4f);
        expectNear(run.position(), {0.5f, 0, 0}, 0.01f);
        run.advance(100'000);
        // Gravity of 10 takes 1 off in 0.1 s, which is all of the upward speed.
        expectNear(run.heading(), {0.5f, 0, 0}, 1e-4f);

        emitter.collisions.mode = IPSBCollisions::die;
        RunningEmitter mortal(emitter);
        mortal.state->collider = &floor;
        mortal.state->setPlace(matrixFromQuatTranslation({}, {0, 1, 0}));
        mortal.advance(400'000);
        EXPECT_EQ(mortal.state->count(), 1u);
        mortal.advance(200'000);
        EXPECT_EQ(mortal.state->count(), 0u);
    }
}

// A particle that touches the floor already stays where it was, and its time runs slower from then on.
TEST(Particles, StayOnTheFloorWithTheirOwnTime) {
    Floor floor;
    Fountain emitter;
    emitter.setSpeed("0 -1 0");
    emitter.setPeriod("9000");
    emitter.collisions.mode = IPSBCollisions::bounce;
    emitter.collisions.timeFactor = 0.5f;
    RunningEmitter run(emitter);
    run.state->collider = &floor;
    // A height of 0.004 counts as touching, so the first step bounces without moving the particle.
    run.state->setPlace(matrixFromQuatTranslation({}, {0, 0.004f, 0}));
    run.advance(100'000);
    ASSERT_TRUE(run.particle().hasBounced);
    EXPECT_FLOAT_EQ(run.position().y, 0.004f);
    run.advance(100'000);
    // The first step counts in full and the second by half: 100'000 + 50'000.
    EXPECT_EQ(run.particle().lived, 150'000u);
}

// In short steps they fall by less than a millionth at a time.
TEST(Particles, RestOnTheFloorHoweverOftenTheyAreUpdated) {
    for (const uint32_t updates : {50u, 5'000u, 50'000u}) {  // a second
        Floor floor;
        Fountain emitter;
        emitter.setSpeed("0 -1 0");
        emitter.setPeriod("9000");
        // The 1000 from `Fountain` would end the particle before the three seconds are over.
        emitter.setLifetime("9000");
        emitter.collisions.mode = IPSBCollisions::bounce;
        emitter.collisions.restitution = 0;
        emitter.collisions.gravity = 10;
        RunningEmitter run(emitter);
        run.state->collider = &floor;
        run.state->setPlace(matrixFromQuatTranslation({}, {0, 0.1f, 0}));
        for (uint32_t i = 0; i < 3 * updates; ++i) run.advance(1'000'000 / updates);
        // Accepts 0 to 0.01: the particle may rest a hair above the floor but not sink into it.
        EXPECT_NEAR(run.position().y, 0.005f, 0.005f) << updates;
    }
}

TEST(ParticleActions, DriveValuesOverALife) {
    // A life is 1000 ms, and the values are read at 250 and 750. The last number of `linear` is
    // its duration in seconds, counted from the time of the action: started at 500 with a duration
    // of 0.5, it is halfway at 750. It runs on past its end, and without a duration it gives the
    // end value at once. `set` doesn't end a running curve, `stop` does. Of two actions at the
    // same time the one added later wins, and an empty text does nothing.
    const struct {
        std::vector<std::pair<uint32_t, const char*>> actions;
        float atQuarter, atThreeQuarters;
    } cases[] = {
        {{}, 7, 7},
        {{{500'000, "set 2"}}, 7, 2},
        {{{0, "linear 0 1 1"}}, 0.25f, 0.75f},
        {{{500'000, "linear 0 1 0.5"}}, 7, 0.5f},
        {{{0, "linear 0 1 0.5"}}, 0.5f, 1.5f},  // and on
        {{{0, "linear 0 5 0"}}, 5, 5},
        {{{0, "quad 1 0 0"}}, 0.0625f, 0.5625f},
        {{{0, "linear 0 1 1"}, {500'000, "stop"}}, 0.25f, 0.5f},
        {{{0, "linear 0 1 1"}, {500'000, "set 9"}}, 0.25f, 0.75f},  // the curve goes on
        {{{0, "linear 0 1 1"}, {500'000, "linear 4 5 1"}}, 0.25f, 4.25f},
        {{{500'000, "set 2"}, {500'000, "set 3"}, {100'000, ""}}, 7, 3},
        {{{0, "noise 0 5 3"}}, 0, 0},  // stands still where noise is 0
    };
    for (const auto& [actions, atQuarter, atThreeQuarters] : cases) {
        Fountain emitter;
        emitter.setPeriod("9000");
        IPSBPParameter* const size = emitter.addParticleParameter("size", ParticleValueType::number);
        size->setInitialValue("7");
        for (const auto& [time, text] : actions) size->addAction(time, text);
        RunningEmitter run(emitter, true);
        run.advance(250'000);
        const char* const name = actions.empty() ? "none" : actions.back().second;
        // Index 3 is the first declared parameter.
        EXPECT_NEAR(run.parameter(3), atQuarter, 1e-5f) << name;
        run.advance(500'000);
        EXPECT_NEAR(run.parameter(3), atThreeQuarters, 1e-5f) << name;
    }
}

TEST(ParticleActions, VectorsHaveACurveForEachOfTheirFloats) {
    Fountain emitter;
    emitter.setPeriod("9000");
    IPSBPParameter* const tint = emitter.addParticleParameter("tint", ParticleValueType::vector3);
    tint->addAction(0, "linear (0 0 0) (1 2 3) 1");
    // Replaces the first curve at 100 ms, so at 200 it has run for 0.1 s and the first float is
    // 0.1 * 2 = 0.2. The stop at 600 holds the third at 0.5 * 6 = 3, which is what is read at 800.
    tint->addAction(100'000, "linear (0 0 0) (2 4 6) 1");
    tint->addAction(600'000, "stop");
    RunningEmitter run(emitter);
    run.advance(200'000);
    for (uint32_t i = 0; i < 3; ++i) EXPECT_NEAR(run.parameter(3 + i), 0.2f * static_cast<float>(i + 1), 1e-5f);
    run.advance(600'000);
    EXPECT_NEAR(run.parameter(5), 3, 1e-4f);
}

TEST(ParticleActions, NoiseStaysInItsBoundsAtAnyFrequency) {
    for (const char* const text : {"noise 5 2 1", "noise -9000 2 300", "noise 1e9 2 -5", "noise 1e38 2 0"}) {
        Fountain emitter;
        emitter.setPeriod("9000");
        emitter.addParticleParameter("size", ParticleValueType::number)->addAction(0, text);
        RunningEmitter run(emitter);
        // 90 steps of 10'001 microseconds make 0.9 s, so the particle lives through them all.
        for (int i = 0; i < 90; ++i) {
            run.advance(10'001);
            EXPECT_LE(std::abs(run.parameter(3)), 2) << text;
        }
    }
}

TEST(ParticleActions, WhatCannotBeUnderstoodIsNamed) {
    // The first row passes because an action may name a parameter declared later. An initial value
    // may not: in the third row `other` has no value yet when size gets its own.
    const struct {
        ParticleValueType type;
        const char* initialValue;
        const char* action;
        const char* message;
    } cases[] = {
        {ParticleValueType::number, "velX", "set other", ""},
        {ParticleValueType::number, "1 2", "",
         "invalid particle parameter \"size\" initial value \"1 2\" (invalid floating point value in \"size\")"},
        {ParticleValueType::number, "other", "",
         "invalid particle parameter \"size\" initial value \"other\" (particle parameter 'other' is used before it is "
         "initialized)"},
        {ParticleValueType::number, "0", "set", "invalid action \"set\" at 500"},
        {ParticleValueType::number, "0", "stop now", "invalid action \"stop now\" at 500"},
        {ParticleValueType::number, "0", "grow 1 2 3", "invalid action \"grow 1 2 3\" at 500"},
        {ParticleValueType::number, "0", "set x", "invalid floating point value in \"size\""},
        {ParticleValueType::vector2, "0 0", "linear 0 1 1", "invalid action \"linear 0 1 1\" at 500"},
        {ParticleValueType::vector3, "0 0 0", "quad 0 1 1", "invalid action \"quad 0 1 1\" at 500"},
    };
    for (const auto& [type, initialValue, action, message] : cases) {
        Fountain emitter;
        IPSBPParameter* const size = emitter.addParticleParameter("size", type);
        size->setInitialValue(initialValue);
        size->addAction(500, action);
        emitter.addParticleParameter("other", ParticleValueType::number);
        EXPECT_EQ(messageOf(emitter), message);
    }
    Fountain emitter;
    // A period belongs to the emitter, so a particle's `lifetime` and `velX` mean nothing in it.
    // The last check passes because the emitter then has a parameter called velX itself.
    emitter.setPeriod("lifetime");
    EXPECT_EQ(messageOf(emitter), "invalid floating point value in \"Period\"");
    emitter.setPeriod("velX");
    EXPECT_EQ(messageOf(emitter), "invalid floating point value in \"Period\"");
    emitter.getParameters()->add("velX", ParticleValueType::number);
    EXPECT_EQ(messageOf(emitter), "");
}

TEST(EmitterValues, FollowTheHost) {
    Fountain emitter;
    emitter.setPeriod("9000");
    emitter.getParameters()->add("strength", ParticleValueType::number);
    emitter.getParameters()->setValue(0, "3");
    emitter.addParticleParameter("size", ParticleValueType::number)->setInitialValue("strength");
    RunningEmitter run(emitter);
    run.advance(0);
    EXPECT_FLOAT_EQ(run.parameter(3), 3);
    // The living particle took its size at birth. Nine seconds later it is long dead, and the one
    // born at that moment reads the new value.
    run.state->emitterValues[0] = 5;
    run.advance(9'000'000);
    EXPECT_FLOAT_EQ(run.parameter(3), 5);
}

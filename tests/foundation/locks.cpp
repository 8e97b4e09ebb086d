/*
 * Small fakes record what a scoped lock and a partial progress report do to the object behind
 * them.
 */
#include "foundation/locks.h"

#include "foundation/progress.h"

#include <gtest/gtest.h>

TEST(Locks, ALockThatCannotBeTakenIsNotGivenBack) {
    struct Refusing : ISyncPrimitive {
        bool unlocked = false;
        void* query(uint32_t) override { return nullptr; }
        bool lock() override { return false; }
        bool unlock() override { return unlocked = true; }
    } refusing;
    // A constructor that throws leaves no object, so no destructor runs and unlock has to stay
    // uncalled.
    EXPECT_THROW(CSyncLock lock(refusing), std::runtime_error);
    EXPECT_FALSE(refusing.unlocked);
}

TEST(Progress, StepsReportWithinTheirPart) {
    struct Parent : IProgressCallback {
        float last = 0;
        void* query(uint32_t) override { return nullptr; }
        void report(float fraction) override { last = fraction; }
        uint32_t notify(uint32_t value) override { return value + 1; }
    } parent;
    CProgressPart part(&parent, 0.25f, 0.25f);
    part.report(0.5f);
    // The part starts at 0.25 and is 0.25 long: 0.25 + 0.5 * 0.25 = 0.375.
    EXPECT_EQ(parent.last, 0.375f);
    EXPECT_EQ(part.notify(3), 4u);
}

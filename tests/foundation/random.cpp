/*
 * Compares drawn numbers with the reference sequence of the Mersenne Twister and checks that one
 * shared seed repeats a whole run.
 */
#include "foundation/random.h"

#include <gtest/gtest.h>

TEST(Random, FollowsThePublishedGenerator) {
    RandomGenerator generator({0x123, 0x234, 0x345, 0x456});
    for (const uint32_t expected : {1067595299u, 955945823u, 477289528u, 4107218783u, 4228976476u}) {
        EXPECT_EQ(generator(), expected);
    }
    generator.seed({1, 1, 1, 1});
    EXPECT_EQ(generator(), 2640761159u);
}

TEST(Random, SeedingAllMakesARunRepeatable) {
    // This generator exists before the common seed is set and the other two come after it; the
    // seed must reach all three.
    RandomGenerator older;
    const auto draw = [&older] {
        seedAllGenerators(42);
        RandomGenerator first, second;
        return std::array{older(), first(), second()};
    };
    const auto run = draw();
    EXPECT_EQ(draw(), run);
    EXPECT_NE(run[0], run[1]);
    EXPECT_NE(run[1], run[2]);
}

/*
 * Compares sortByDistance with std::ranges::sort on random distances, for a few entries and for
 * thousands.
 */
#include "effects/distanceorder.h"

#include "foundation/random.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace renderer;

// Thousands are sorted in another way than a few.
TEST(DistanceOrder, PutsTheNearestFirst) {
    RandomGenerator random({1, 2, 3, 4});
    // The ranges go from one single distance, where only the index tells entries apart, over very
    // narrow ones to huge ones on both sides of zero.
    constexpr struct {
        float from, to;
    } ranges[] = {{5, 5}, {16, 16.001f}, {20, 30}, {15, 17}, {0, 1e6f}, {-1, 1}, {-1e30f, 1e30f}};
    for (const size_t count : {10, 3'000}) {
        for (const auto& [from, to] : ranges) {
            std::vector<DistanceEntry> entries, scratch;
            for (uint32_t i = 0; i < count; ++i)
                entries.push_back(distanceEntry(randomFloatRange(random, from, to), i));
            std::vector<DistanceEntry> expected = entries;
            std::ranges::sort(expected);
            sortByDistance(entries, scratch);
            EXPECT_EQ(entries, expected) << count << " from " << from << " to " << to;
        }
    }
}

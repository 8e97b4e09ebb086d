#include "geomath/rasterizetriangle.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <limits>
#include <utility>
#include <vector>

namespace {

using Triangle = std::array<CVector2, 3>;
using Positions = std::vector<std::pair<int, int>>;

Positions positionsIn(const Triangle& triangle) {
    Positions positions;
    EXPECT_FALSE(rasterizeTriangle(triangle[0], triangle[1], triangle[2], [&](int x, int y) {
        positions.emplace_back(x, y);
        return false;
    }));
    return positions;
}

}  // namespace

TEST(RasterizeTriangle, VisitsPositionsRowByRow) {
    const struct {
        Triangle triangle;
        Positions expected;
    } cases[] = {
        // Edges belong to it, its last column and row do not.
        {{{{0, 0}, {4, 0}, {0, 4}}},
         {{0, 0}, {1, 0}, {2, 0}, {3, 0}, {0, 1}, {1, 1}, {2, 1}, {3, 1}, {0, 2}, {1, 2}, {2, 2}, {0, 3}, {1, 3}}},
        {{{{0.5f, 0.5f}, {3.5f, 0.5f}, {0.5f, 3.5f}}}, {{1, 1}, {2, 1}, {3, 1}, {1, 2}, {2, 2}, {1, 3}}},
        {{{{-2.5f, -1.5f}, {-0.5f, -1.5f}, {-2.5f, 0.5f}}}, {{-2, -1}, {-1, -1}, {-2, 0}}},
        // So thin that only an edge's tolerance lets it hold anything.
        {{{{0.9375f, 1.9375f}, {0.3125f, 0.25f}, {1.5625f, 3.4375f}}}, {{1, 2}}},
        // Corners snap to the nearest sixteenth: only the second reaches past row 0.
        {{{{0, -0.5f}, {2, -0.5f}, {0, 0.03f}}}, {}},
        {{{{0, -0.5f}, {2, -0.5f}, {0, 0.04f}}}, {{0, 0}}},
    };
    for (const auto& [triangle, expected] : cases) {
        EXPECT_EQ(positionsIn(triangle), expected) << triangle[0].x << " " << triangle[0].y;
        EXPECT_EQ(positionsIn({triangle[0], triangle[2], triangle[1]}), expected) << "the other way round";
    }
}

// Light would move along an edge that is read elsewhere than right beside a position.
TEST(RasterizeTriangle, ReadsEdgesWhereTheyAreNearest) {
    const Triangle narrow = {{{0.25f, 0.5f}, {7.75f, 0.5f}, {4, 0.5f}}};
    forEachTexelAtEdges(narrow, [&](int x, int, const CVector3& weights) {
        const float place = narrow[0].x * weights.x + narrow[1].x * weights.y + narrow[2].x * weights.z;
        EXPECT_LE(std::abs(place - static_cast<float>(x)), 0.251f) << x;
    });
}

TEST(RasterizeTriangle, StopsWhenItsVisitorHasEnough) {
    int calls = 0;
    EXPECT_TRUE(rasterizeTriangle({0, 0}, {4, 0}, {0, 4}, [&](int, int) { return ++calls == 2; }));
    EXPECT_EQ(calls, 2);
}

TEST(RasterizeTriangle, FindsNothingInWhatHasNoArea) {
    constexpr float nan = std::numeric_limits<float>::quiet_NaN(), infinity = std::numeric_limits<float>::infinity();
    const Triangle cases[] = {
        {{{0, 0}, {2, 2}, {4, 4}}},       {{{0, 0}, {2, 2.02f}, {4, 4}}},    {{{1, 1}, {1, 1}, {1, 1}}},
        {{{nan, 0}, {4, 0}, {0, 4}}},     {{{0, 0}, {infinity, 0}, {0, 4}}}, {{{0, 0}, {1e30f, 0}, {0, 4}}},
        {{{0, 0}, {1e8f, 0}, {0, 1e8f}}},  // would never end
    };
    for (const Triangle& triangle : cases) EXPECT_EQ(positionsIn(triangle), Positions{}) << triangle[1].x;
    EXPECT_EQ(positionsIn({{{1e7f, 0}, {1e7f + 2, 0}, {1e7f, 2}}}).size(), 4);  // small and far away is fine
}

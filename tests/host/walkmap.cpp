#include "host/walkmap.h"

#include "foundation/errors.h"
#include "foundation/streams.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

namespace {

using host::WalkMap;

void addQuad(std::vector<CVector3>& triangles, const CVector3& a, const CVector3& b, const CVector3& c,
             const CVector3& d) {
    triangles.insert(triangles.end(), {a, b, c, a, c, d});
}

// Ten metres of floor, with a wall across that has a door, and behind it a step up. A shelf hangs over the near corner.
std::vector<CVector3> makeRoom() {
    std::vector<CVector3> triangles;
    const auto addFloor = [&](const CVector3& low, const CVector3& high) {
        addQuad(triangles, low, {low.x, high.y, high.z}, high, {high.x, low.y, low.z});
    };
    const auto addWall = [&](float x, float from, float to, float foot) {
        addQuad(triangles, {x, foot, from}, {x, 3, from}, {x, 3, to}, {x, foot, to});
    };
    addFloor({0, 0, 0}, {7, 0, 6});
    addFloor({7, 0.3f, 0}, {10, 0.3f, 6});
    addFloor({0, 1.2f, 0}, {1, 1.2f, 1});
    addWall(5, 0, 2, 0);
    addWall(5, 3.2f, 6, 0);
    addWall(5, 2, 3.2f, 2.2f);  // above the door
    return triangles;
}

const WalkMap& map() {
    static const WalkMap map(makeRoom(), {.from = {-2, -1, -2}, .to = {12, 5, 8}, .start = {2, 0, 3}});
    return map;
}

}  // namespace

TEST(WalkMap, LeadsThroughDoorsAndNotThroughWalls) {
    const struct {
        CVector3 from, way, to;
    } cases[] = {
        {{2, 0, 2.6f}, {6, 0, 0}, {8, 0.3f, 2.6f}},   // through the door, and up the step
        {{2, 0, 5}, {6, 0, 0}, {4.6f, 0, 5}},         // against the wall
        {{4, 0, 5}, {4, 0, -1}, {4.6f, 0, 4}},        // and along it
        {{2, 0, 5}, {0, 0, 9}, {2, 0, 5.6f}},         // not over the edge of the floor
        {{3, 0, 0.5f}, {-3, 0, 0}, {1.4f, 0, 0.5f}},  // not into the shelf
    };
    for (const auto& [from, way, to] : cases) {
        const CVector3 end = map().walk(from, way);
        EXPECT_NEAR(end.x, to.x, 0.25f) << from.x << ", " << from.z;
        EXPECT_NEAR(end.y, to.y, 0.02f) << from.x << ", " << from.z;
        EXPECT_NEAR(end.z, to.z, 0.25f) << from.x << ", " << from.z;
    }
    EXPECT_NEAR(map().findFloor({20, 1, 3}).x, 9.6f, 0.25f);
}

// A terrace that a narrow stair without walls leads up to.
TEST(WalkMap, LeadsUpStairsAndNotOffTerraces) {
    std::vector<CVector3> triangles;
    const auto addBlock = [&](float left, float near, float right, float far, float top) {
        addQuad(triangles, {left, top, near}, {left, top, far}, {right, top, far}, {right, top, near});
        addQuad(triangles, {left, 0, near}, {left, top, near}, {right, top, near}, {right, 0, near});
        addQuad(triangles, {left, 0, far}, {left, top, far}, {left, top, near}, {left, 0, near});
        addQuad(triangles, {right, 0, near}, {right, top, near}, {right, top, far}, {right, 0, far});
    };
    constexpr float rise = 0.27f, top = 5 * rise;
    addBlock(-5, -5, 5, 5, 0);
    addBlock(-5, 2.1f, 5, 5, top);
    for (int i = 1; i < 5; ++i) addBlock(0.05f, 0.3f * i + 0.6f, 0.75f, 2.1f, rise * i);
    const WalkMap map(triangles, {.from = {-5, -1, -5}, .to = {5, 5, 5}, .start = {0, 0, -3}});
    const struct {
        CVector3 from, way;
        float height;
    } cases[] = {
        {{0.4f, 0, 0}, {0, 0, 4}, top},               // up the stair
        {{0.4f, top, 4}, {0, 0, -5}, 0},              // and down
        {{3, top, 4}, {0, 0, -5}, top},               // to the edge
        {{3, 0, 0}, {0, 0, 4}, 0},                    // against the wall below it
        {{0.4f, 0.54f, 1.3f}, {-2, 0, 0}, 2 * rise},  // not off the stair
    };
    for (const auto& [from, way, height] : cases)
        EXPECT_NEAR(map.walk(from, way).y, height, 0.02f) << from.x << ", " << from.z;
}

TEST(WalkMap, NeedsAPlaceToStartFrom) {
    for (const CVector3& start : {CVector3{2, 2, 3}, {-1, 0, 3}, {50, 0, 3}})
        EXPECT_THROW(WalkMap(makeRoom(), {.from = {-2, -1, -2}, .to = {12, 5, 8}, .start = start}), std::runtime_error);
}

TEST(WalkMap, IsTheSameFromAFile) {
    CMemoryWriteStream saved;
    map().save(saved);
    CMemoryReadStream whole(saved.bytes), part(std::string_view(saved.bytes).substr(0, saved.bytes.size() - 1));
    const WalkMap loaded(whole);
    EXPECT_EQ(loaded.walk({2, 0, 2.6f}, {6, 0, 0.1f}), map().walk({2, 0, 2.6f}, {6, 0, 0.1f}));
    EXPECT_THROW(WalkMap{part}, read_error);
}

// A step would take minutes on squares that nobody can see, and lead nowhere on others.
TEST(WalkMap, HasSquaresThatPeopleCanWalkOn) {
    CMemoryWriteStream saved;
    map().save(saved);
    constexpr size_t corner = 0, square = 12;
    const struct {
        size_t place;
        float value;
    } cases[] = {{square, 1e-30f}, {square, 0.009f}, {square, -1}, {square, INFINITY}, {square, NAN}, {corner, NAN}};
    for (const auto& [place, value] : cases) {
        std::string bytes = saved.bytes;
        std::memcpy(&bytes[place], &value, sizeof value);
        CMemoryReadStream stream(bytes);
        EXPECT_THROW(WalkMap{stream}, read_error) << place << ": " << value;
    }
}

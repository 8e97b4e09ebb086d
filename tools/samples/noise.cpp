/*
 * Turns whole grid coordinates into repeatable numbers and builds smooth noise and scattered
 * points on them. hash is the root: noise takes the slopes at a cell's corners from it, and
 * pebbles the position and id of the point in a cell. Coordinates are wrapped before they are
 * hashed, which lets the results join at the picture's edges.
 */
#include "noise.h"

#include <numbers>

namespace {

// The % operator keeps the sign of value: -1 % 5 is -1 and needs 5 added to become 4. size must be
// above 0.
int32_t wrap(int32_t value, int32_t size) {
    const int32_t rest = value % size;
    return rest < 0 ? rest + size : rest;
}

// Slope and curvature are 0 at both ends, so no crease shows where cells meet.
float fade(float t) {
    return t * t * t * (t * (t * 6 - 15) + 10);
}

// The height at an offset from a grid point that has a slope of its own.
float slope(uint32_t point, float x, float y, float z) {
    // The directions from the middle of a cube to its edges, some of them twice.
    const float u = (point & 15) < 8 ? x : y, v = (point & 15) < 4 ? y : (point & 13) == 12 ? x : z;
    return (point & 1 ? -u : u) + (point & 2 ? -v : v);
}

}  // namespace

uint32_t hash(int32_t x, int32_t y, int32_t z, uint32_t seed) {
    uint32_t value = seed * 0x9E3779B9u;
    for (const int32_t part : {x, y, z}) {
        value = (value ^ static_cast<uint32_t>(part)) * 0x85EBCA6Bu;
        value ^= value >> 15;
    }
    value *= 0xC2B2AE35u;
    // Brings high bits down, since callers use low bits too, as in id % 4, while random reads the
    // upper 24.
    return value ^ value >> 16;
}

float noise(const CVector3& at, const Cells& cells, uint32_t seed) {
    const float place[] = {at.x * static_cast<float>(cells.x), at.y * static_cast<float>(cells.y),
                           at.z * static_cast<float>(cells.z)};
    const int32_t sizes[] = {cells.x, cells.y, cells.z};
    int32_t low[3], high[3];
    float offset[3], share[3];
    for (int i = 0; i < 3; ++i) {
        const float whole = std::floor(place[i]);
        // With 4 cells, a place of 3.25 has its low point at 3, its high point at 0 and an offset
        // of 0.25.
        low[i] = wrap(static_cast<int32_t>(whole), sizes[i]);
        high[i] = wrap(low[i] + 1, sizes[i]);
        offset[i] = place[i] - whole;
        share[i] = fade(offset[i]);
    }
    const auto along = [&](int32_t y, int32_t z, float dy, float dz) {
        return std::lerp(slope(hash(low[0], y, z, seed), offset[0], dy, dz),
                         slope(hash(high[0], y, z, seed), offset[0] - 1, dy, dz), share[0]);
    };
    const auto plane = [&](int32_t z, float dz) {
        return std::lerp(along(low[1], z, offset[1], dz), along(high[1], z, offset[1] - 1, dz), share[1]);
    };
    return std::lerp(plane(low[2], offset[2]), plane(high[2], offset[2] - 1), share[2]);
}

float layers(const CVector2& at, Cells cells, int count, uint32_t seed) {
    float sum = 0, height = 1;
    for (int i = 0; i < count; ++i) {
        // Layer i takes the seed plus i, so a count of 4 uses four seeds in a row.
        sum += height * noise({at.x, at.y, 0}, cells, seed + static_cast<uint32_t>(i));
        cells.x *= 2;
        cells.y *= 2;
        height /= 2;
    }
    return sum;
}

Pebble pebbles(const CVector2& at, int cells, uint32_t seed, float time) {
    constexpr float turn = 2 * std::numbers::pi_v<float>;
    const CVector2 place = at * static_cast<float>(cells);
    const auto column = static_cast<int32_t>(std::floor(place.x)), row = static_cast<int32_t>(std::floor(place.y));
    // Each point circles in its cell.
    const auto pointIn = [&](int32_t x, int32_t y) {
        const int32_t wrappedX = wrap(x, cells), wrappedY = wrap(y, cells);
        const float angle = turn * (time + random(wrappedX, wrappedY, seed + 3));
        // The circle's middle lies between 0.2 and 0.8 and its radius is 0.2, so the point stays
        // in its cell.
        return CVector2{static_cast<float>(x) + 0.2f + 0.6f * random(wrappedX, wrappedY, seed) + 0.2f * std::cos(angle),
                        static_cast<float>(y) + 0.2f + 0.6f * random(wrappedX, wrappedY, seed + 1) +
                            0.2f * std::sin(angle)} -
               place;
    };

    Pebble nearest = {1e9f, 0, 0};
    CVector2 center;
    for (int32_t y = row - 1; y <= row + 1; ++y) {
        for (int32_t x = column - 1; x <= column + 1; ++x) {
            const CVector2 point = pointIn(x, y);
            const float distance = std::sqrt(dot(point, point));
            if (distance >= nearest.distance) continue;
            nearest.distance = distance;
            nearest.id = hash(wrap(x, cells), wrap(y, cells), 0, seed + 2);
            center = point;
        }
    }
    // The smallest distance to a border, but with round corners where borders meet.
    constexpr float sharpness = 14;
    float closeness = 0;
    // The nearest point may lie in a neighbouring cell, so two rings are needed to reach all cells
    // around it.
    for (int32_t y = row - 2; y <= row + 2; ++y) {
        for (int32_t x = column - 2; x <= column + 2; ++x) {
            const CVector2 point = pointIn(x, y), apart = point - center;
            const float length = std::sqrt(dot(apart, apart));
            // The nearest point itself would divide by 0 and is left out. Others add exp(-14 d), d
            // being the distance to the line halfway between; the logarithm turns the sum back
            // into roughly the least d. Two borders at 0 give -0.05, hence the max below.
            if (length > 1e-5f) closeness += std::exp(-sharpness * dot(point + center, apart) / (2 * length));
        }
    }
    nearest.border = std::max(-std::log(closeness) / sharpness, 0.0f);
    return nearest;
}

#pragma once

#include "foundation/math.h"

#include <cstdint>

// What irregular surfaces are made of. A picture's places run from 0 to 1, and everything here repeats after that, so
// that pictures tile. The same place always gives the same values, on every machine.

uint32_t hash(int32_t x, int32_t y, int32_t z, uint32_t seed);
// From 0 to 1.
inline float random(int32_t x, int32_t y, uint32_t seed) {
    return static_cast<float>(hash(x, y, 0, seed) >> 8) * 0x1p-24f;
}

inline float saturate(float value) {
    return std::clamp(value, 0.0f, 1.0f);
}
inline float smoothstep(float from, float to, float value) {
    const float share = saturate((value - from) / (to - from));
    return share * share * (3 - 2 * share);
}
template <typename T>
T mix(const T& a, const T& b, float share) {
    return a * (1 - share) + b * share;
}

// Smooth hills and valleys between -1 and 1, one for each cell.
struct Cells {
    int x, y;
    int z = 1;
};
float noise(const CVector3& at, const Cells& cells, uint32_t seed);

// The same with finer and finer hills on top, each layer twice as fine and half as high as the one before.
float layers(const CVector2& at, Cells cells, int count, uint32_t seed);

// Stones, cracks and bubbles: the nearest of the points that lie one in each cell. Lengths are in cells.
struct Pebble {
    float distance;  // to the point
    float border;    // to where another point is as near
    uint32_t id;
};
Pebble pebbles(const CVector2& at, int cells, uint32_t seed, float time = 0);  // a point returns after a time of 1

// A number's whole part and the rest of it.
struct Split {
    int32_t whole;
    float rest;
};
inline Split split(float value) {
    const float whole = std::floor(value);
    return {static_cast<int32_t>(whole), value - whole};
}

// Another random number for each purpose, all of one thing.
inline float trait(uint32_t id, uint32_t purpose) {
    return random(static_cast<int32_t>(id), static_cast<int32_t>(purpose), 99);
}

// The distance to the edge of a box with round corners, from inside; negative outside.
inline float insideBox(const CVector2& fromCenter, const CVector2& halfSize, float radius) {
    const CVector2 q = {std::abs(fromCenter.x) - halfSize.x + radius, std::abs(fromCenter.y) - halfSize.y + radius};
    const CVector2 outside = maximum(q, CVector2{});
    return radius - std::sqrt(dot(outside, outside)) - std::min(std::max(q.x, q.y), 0.0f);
}

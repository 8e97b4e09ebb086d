/*
 * Draws floats between two ends, both of which can come up, from a std::mt19937, whose numbers the
 * C++ standard fixes for each seed.
 */
#pragma once

#include <cstdint>
#include <random>

// Disorder that is the same each time.
class Random {
public:
    explicit Random(uint32_t seed) : engine_(seed) {}

    float between(float from, float to) {
        return from + (to - from) * static_cast<float>(engine_()) / static_cast<float>(std::mt19937::max());
    }
    float stray(float most) { return between(-most, most); }

private:
    std::mt19937 engine_;
};

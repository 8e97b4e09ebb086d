#pragma once

#include <array>
#include <cstdint>
#include <random>

// Random numbers (MT19937). A generator starts differently in every run of the program, unless `seedAllGenerators` was
// called or it is given a key. One thread at a time uses a generator.
class RandomGenerator {
public:
    using Key = std::array<uint32_t, 4>;

    RandomGenerator();
    explicit RandomGenerator(const Key& key) { seed(key); }
    ~RandomGenerator();
    RandomGenerator(const RandomGenerator&) = delete;
    RandomGenerator& operator=(const RandomGenerator&) = delete;

    uint32_t operator()() { return static_cast<uint32_t>(engine_()); }
    void seed(const Key& key);

private:
    std::mt19937 engine_;
};

// From 0 to 1; the largest outputs round to 1.
inline float randomUnitFloat(RandomGenerator& generator) {
    return static_cast<float>(generator() * 0x1p-32);
}

inline float randomFloatRange(RandomGenerator& generator, float from, float to) {
    return static_cast<float>(from + (static_cast<double>(to) - from) * (generator() * 0x1p-32));
}

// Makes tests and pictures repeatable: every generator without a key starts anew from this value, and those that are
// created later start from it and their number. No other thread may be using one.
void seedAllGenerators(uint32_t value);

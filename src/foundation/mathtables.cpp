/*
 * Fills its tables once, during static initialisation, so initialisers of globals in other files
 * cannot count on them yet. A sine and cosine come from one coarse and one fine entry, joined by
 * the addition theorems. Noise finds a slope for each end of a cell through the shuffled
 * permutation and blends the two lines. The bell curve uses no table and is computed on each call.
 */
#include "foundation/mathtables.h"

#include <numbers>
#include <numeric>
#include <utility>

namespace {

// Angles are counted in 2^-20 of a turn: the upper ten bits choose the coarse angle, the lower ten what is left of it.
struct CircleTables {
    std::array<SinCos, 1024> coarse, fine;

    CircleTables() {
        constexpr double turn = 2 * std::numbers::pi;
        for (int i = 0; i < 1024; ++i) {
            coarse[i] = entry(i * turn / 1024);
            fine[i] = entry(i * turn / (1 << 20));
        }
    }

    static SinCos entry(double angle) {
        return {static_cast<float>(std::sin(angle)), static_cast<float>(std::cos(angle))};
    }
};

struct NoiseTables {
    std::array<uint32_t, 256> permutation;
    std::array<float, 256> gradients;

    // Saved effects rely on this very noise, so the generator is part of it.
    NoiseTables() {
        uint32_t state = 0;
        const auto random = [&state] {
            state = state * 214013 + 2531011;
            return state >> 16 & 0x7fff;
        };
        // Slopes run from -1 to 255/256. They are drawn before the shuffle from the same state, so
        // swapping the two loops would change both tables.
        for (float& gradient : gradients) {
            gradient = (static_cast<float>(random() % 512) - 256) / 256;
            for (int unused = 0; unused < 5; ++unused) random();  // gradients of noise in two and three dimensions
        }
        std::iota(permutation.begin(), permutation.end(), 0);
        // Each draw picks among all 256 entries, not just those up to i; a narrower range would
        // give another noise. Swapping keeps every value present exactly once.
        for (size_t i = 255; i > 0; --i) std::swap(permutation[i], permutation[random() % 256]);
    }
};

const CircleTables circle;
const NoiseTables noise;

}  // namespace

SinCos sinCosFromTable(float angle) {
    // Negative angles wrap to unsigned: -1 step becomes 0xFFFFFFFF, and the masks then choose
    // entry 1023 of both tables, one step short of a full turn.
    const uint32_t steps = static_cast<uint32_t>(truncToInt(angle * ((1 << 20) / (2 * std::numbers::pi_v<float>))));
    const SinCos& a = circle.coarse[steps >> 10 & 1023];
    const SinCos& b = circle.fine[steps & 1023];
    return {a.sin * b.cos + a.cos * b.sin, a.cos * b.cos - a.sin * b.sin};
}

float gradientNoise(float x) {
    const uint32_t cell = truncToInt<uint32_t>(x);
    const float t = x - static_cast<float>(cell);
    const float left = noise.gradients[noisePermutation(cell)] * t;
    const float right = noise.gradients[noisePermutation(cell + 1)] * (t - 1);
    // The weight is 0 at t = 0 and 1 at t = 1, where left and right are 0 in turn. With slopes 0.5
    // and -0.5, both are 0.25 at t = 0.5, and so is the result.
    return left + (3 - 2 * t) * t * t * (right - left);
}

uint32_t noisePermutation(uint32_t index) {
    return noise.permutation[index & 255];
}

std::array<float, 25> buildGaussianWeights() {
    std::array<float, 25> weights;
    for (int i = 0; i < 25; ++i) {
        // Offsets from the centre at i = 12; i = 7 gives x = 0, y = -1.
        const int x = i % 5 - 2, y = i / 5 - 2;
        weights[i] = std::exp(-0.5f * static_cast<float>(x * x + y * y));
    }
    const float sum = std::accumulate(weights.begin(), weights.end(), 0.0f);
    for (float& weight : weights) weight /= sum;
    return weights;
}

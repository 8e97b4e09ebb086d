#pragma once

#include "foundation/math.h"

#include <array>

// Functions that are called by the million and read from tables what the standard library would compute.

struct SinCos {
    float sin, cos;
};

// Of an angle in radians; exact to the millionth part of a turn.
SinCos sinCosFromTable(float angle);

// Smooth noise between -1 and 1 along a line; it is 0 at whole numbers and repeats after 256. `x` is not negative.
float gradientNoise(float x);

// A fixed shuffling of 0 to 255, repeated for every `index`: where to start in the noise so that curves differ.
uint32_t noisePermutation(uint32_t index);

// A 5 by 5 bell curve, row by row, whose weights sum to 1.
std::array<float, 25> buildGaussianWeights();

#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

// Direct3D's arithmetic knows no infinity: where others divide by zero, it gives the largest finite number, so that a
// vector without length stays zero when it is normalised.
namespace shader {

constexpr float largestNumber = std::numeric_limits<float>::max();

inline float reciprocal(float x) {
    return std::clamp(1.0f / x, -largestNumber, largestNumber);
}
inline float reciprocalRoot(float x) {
    return std::min(1.0f / std::sqrt(std::abs(x)), largestNumber);
}
inline float exponential(float x) {
    return std::min(std::exp2(x), largestNumber);
}
inline float logarithm(float x) {
    return std::max(std::log2(std::abs(x)), -largestNumber);
}
inline float power(float x, float y) {
    return exponential(y * logarithm(x));
}

}  // namespace shader

#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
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

// Without the fraction; what is too large becomes the largest there is.
inline int64_t wholeNumber(double x) {
    constexpr double beyond = 0x1p63;
    if (x >= beyond) return std::numeric_limits<int64_t>::max();
    return x > -beyond ? static_cast<int64_t>(x) : std::numeric_limits<int64_t>::min();
}

}  // namespace shader

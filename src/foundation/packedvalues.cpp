/*
 * Packs floats, colours and directions into a few bytes and unpacks them again. Packing computes
 * its values directly and cuts them to bytes through truncToByte, so fractions are dropped rather
 * than rounded. Unpacking a direction only reads sines and cosines from tables filled at static
 * initialisation, whose steps must match those of the packing.
 */
#include "foundation/packedvalues.h"

#include <array>
#include <bit>
#include <numbers>

namespace {

constexpr float pi = std::numbers::pi_v<float>;

// Out of range values stop at 0 or 255 instead of wrapping, and NaN becomes 0.
uint8_t truncToByte(float value) {
    return static_cast<uint8_t>(std::clamp(truncToInt(value), 0, 255));
}

struct DirectionTables {
    std::array<float, 256> elevationSin, elevationCos, azimuthSin, azimuthCos;

    DirectionTables() {
        for (int i = 0; i < 256; ++i) {
            const float part = static_cast<float>(i) / 255;
            elevationSin[i] = std::sin(part * pi);
            elevationCos[i] = std::cos(part * pi);
            // Azimuth bytes run from -pi to pi, so 0 and 255 mean the same direction.
            azimuthSin[i] = std::sin((part - 0.5f) * 2 * pi);
            azimuthCos[i] = std::cos((part - 0.5f) * 2 * pi);
        }
    }
};

const DirectionTables directions;

}  // namespace

float decodeHalfFloat(uint16_t half) {
    const uint32_t exponent = half >> 10 & 31;
    if (exponent == 0) return 0;
    const uint32_t sign = half >> 15, mantissa = half & 1023;
    // Replaces the exponent's bias of 15 by 127: 0x3C00 has exponent 15, which becomes 127 and
    // gives 1.0. Exponent 31 is an ordinary one here, starting at 65536.
    return std::bit_cast<float>(sign << 31 | (exponent + 127 - 15) << 23 | mantissa << 13);
}

RgbePixel colorToRgbe(const ColorRGB& color) {
    const float brightest = std::max({color.r, color.g, color.b});
    if (brightest < 1e-32f) return {};
    int exponent;
    // The scale is a power of two that brings the brightest channel to between 128 and 256. For
    // (1, 0.5, 0.25) frexp gives 0.5 and exponent 1, so the scale is 128 and the pixel 128, 64,
    // 32, 129.
    const float scale = std::frexp(brightest, &exponent) * 256 / brightest;
    return {truncToByte(color.r * scale), truncToByte(color.g * scale), truncToByte(color.b * scale),
            static_cast<uint8_t>(std::clamp(exponent + 128, 0, 255))};
}

ColorRGB rgbeToColor(const RgbePixel& pixel) {
    if (pixel.exponent == 0) return {};
    // 136 is the bias of 128 plus the 8 bits of the mantissa: exponent 129 gives 1/128, which
    // turns 128 back into 1.
    const float scale = std::ldexp(1.0f, pixel.exponent - 136);
    return ColorRGB{static_cast<float>(pixel.r), static_cast<float>(pixel.g), static_cast<float>(pixel.b)} * scale;
}

uint16_t packDirectionAngles(const CVector3& v) {
    // Rounding can leave z slightly beyond 1, where acos would give NaN.
    const float elevation = std::acos(std::clamp(v.z, -1.0f, 1.0f));
    const float azimuth = std::atan2(v.y, v.x) / (2 * pi) + 0.5f;
    return static_cast<uint16_t>(truncToByte(elevation * (255 / pi)) | truncToByte(azimuth * 255) << 8);
}

CVector3 unpackDirectionAngles(uint16_t angles) {
    const int elevation = angles & 255, azimuth = angles >> 8;
    const float sin = directions.elevationSin[elevation];
    return {directions.azimuthCos[azimuth] * sin, directions.azimuthSin[azimuth] * sin,
            directions.elevationCos[elevation]};
}

#pragma once

#include "foundation/math.h"

// Floats, colours and directions in few bytes, as files and textures keep them.

// A half-precision float: sign, 5 bits of exponent, 10 of mantissa. There are no infinities, and what is smaller than
// 2^-14 is 0.
float decodeHalfFloat(uint16_t half);

// Three mantissas with one exponent, for colours of any brightness.
struct RgbePixel {
    uint8_t r = 0, g = 0, b = 0, exponent = 0;
    bool operator==(const RgbePixel&) const = default;
};
static_assert(sizeof(RgbePixel) == 4);

RgbePixel colorToRgbe(const ColorRGB& color);
ColorRGB rgbeToColor(const RgbePixel& pixel);

// A unit vector as two angles of a byte each: in the low byte the one from the z axis, in the high byte the one around
// it. Unpacking gives a direction up to a step and a half away.
uint16_t packDirectionAngles(const CVector3& direction);
CVector3 unpackDirectionAngles(uint16_t angles);

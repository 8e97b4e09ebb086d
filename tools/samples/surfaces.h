#pragma once

#include "norvane/base.h"

// The surfaces of the sample textures, each a function of the place. Places run from 0 to 1, to the right and down.

struct Texel {
    ColorRGB color;
    float height = 0;  // 0 to 1
    float alpha = 1;
};

Texel brick(const CVector2& at);
Texel cobbles(const CVector2& at);
Texel planks(const CVector2& at);
Texel marble(const CVector2& at);
Texel treadPlate(const CVector2& at);
Texel peelingPaint(const CVector2& at);
Texel grass(const CVector2& at);
Texel tartan(const CVector2& at);
Texel sand(const CVector2& at);
Texel fence(const CVector2& at);
Texel leaves(const CVector2& at);
Texel window(const CVector2& at);  // the glass has alpha 1

Texel ashlar(const CVector2& at);
Texel limestone(const CVector2& at);
Texel plaster(const CVector2& at);
Texel flagstones(const CVector2& at);
Texel slates(const CVector2& at);
Texel oak(const CVector2& at);
Texel gravel(const CVector2& at);

Texel iron(const CVector2& at);
Texel bronze(const CVector2& at);
Texel clay(const CVector2& at);
Texel wool(const CVector2& at);
Texel books(const CVector2& at);
Texel script(const CVector2& at);
Texel banner(const CVector2& at);
Texel twigs(const CVector2& at);

// Light on the floor of a pool, and what is seen from above. Both repeat after a time of 1.
Texel water(const CVector2& at, float time);
Texel ripples(const CVector2& at, float time);  // heights as grey

ColorRGB sky(const CVector3& direction);
ColorRGB dusk(const CVector3& direction);

// What lenses make of a bright light, on black: a glow with rays, a ring, a disc and a spot.
constexpr int coronaCount = 4;
ColorRGB corona(int number, const CVector2& at);

// Mountains in the evening, without their sky.
Texel ridge(const CVector2& at);

// How hot air bends what is behind it: 0.5 in red and green is straight on.
Texel shimmer(const CVector2& at);

// Smoke, flames and all that drifts: how dense it is in alpha, which way that changes in red and green, with 0.5 for
// not at all, and another pattern in blue.
Texel wisps(const CVector2& at);

#pragma once

#include "norvane/base.h"

// Lights of a scene. The host owns each light and ends it with `release`, which takes it out of its scene.
//
// Static lights stand for light that was baked: each belongs to one of 32 lighting channels, and a channel shines while
// one of its lights is enabled. They also light what moves, as far as the scene's lighting grid says that they reach
// it. Dynamic lights are computed for each object, and need no baking. They throw no shadows, and lamps among them
// light no plants. An object takes light from 16 of those lamps that are in view, the ones that reached it first: make
// a long road with much traffic of several objects.

namespace renderer {

enum class LightKind : uint32_t {
    directional = 0,
    point = 1,
    dynamicDirectional = 2,
    dynamicPoint = 3,
    generic = 4,
    fake = 5,
};

struct ILight : IGeneric {
    static constexpr uint32_t id = 0xe34abfcc;

    virtual LightKind getKind() = 0;
    virtual uint32_t getIdentifier() = 0;
    virtual void setIdentifier(uint32_t identifier) = 0;
    virtual void setEnabled(bool enabled) = 0;
    virtual bool isEnabled() = 0;
};

struct ILightStatic : ILight {
    static constexpr uint32_t id = 0x50798de3;

    virtual uint32_t getLightIndex() = 0;  // the channel: the lowest five bits count
    virtual void setLightIndex(uint32_t index) = 0;
};

// The direction is that in which the light travels, of length 1.
struct ILightDirectional : ILightStatic {
    static constexpr uint32_t id = 0x18fc9ecd;

    virtual void setDirection(const CVector3& direction) = 0;
    virtual void getDirection(CVector3* direction) = 0;
    virtual void setColor(const ColorRGB& color) = 0;
    virtual void getColor(ColorRGB* color) = 0;
};

// It has the identifier of a directional light: `getKind` tells which of the two a light is, and `queryInterface` does
// not. What it lights is not told of changes: they show when something else changes the lights.
struct ILightPoint : ILightStatic {
    static constexpr uint32_t id = 0x18fc9ecd;

    virtual void setPosition(const CVector3& position) = 0;
    virtual void getPosition(CVector3* position) = 0;
    virtual void setColor(const ColorRGB& color) = 0;
    virtual void getColor(ColorRGB* color) = 0;
    virtual void setRange(float range) = 0;  // where half of the light is left
    virtual float getRange() = 0;
};

// A channel without a place.
struct ILightGeneric : ILightStatic {
    static constexpr uint32_t id = 0xad328cba;
};

// Lights nothing: what moves within its range throws its shadow away from it, as long as its channel shines. Channel 0
// always does. For a sun it belongs ten kilometres away or more, or shadows that meet have a gap of light between them:
// each thing has a direction of its own. Some light always seems to come from above: with a colour below {10, 10, 10},
// shadows are shorter than those of the sun.
struct ILightFake : ILightStatic {
    static constexpr uint32_t id = 0x5e008db0;

    virtual void setPosition(const CVector3& position) = 0;
    virtual void getPosition(CVector3* position) = 0;
    virtual void setColor(const ColorRGB& color) = 0;
    virtual void getColor(ColorRGB* color) = 0;
    virtual void setRange(float range) = 0;
    virtual float getRange() = 0;
};

struct ILightDynamic : ILight {
    static constexpr uint32_t id = 0xbac7b003;
};

struct ILightDynamicDir : ILightDynamic {
    static constexpr uint32_t id = 0x7c6dae6d;

    virtual void setDirection(const CVector3& direction) = 0;
    virtual void getDirection(CVector3* direction) = 0;
    virtual void setColor(const ColorRGB& color) = 0;
    virtual void getColor(ColorRGB* color) = 0;
};

struct ILightDynamicPoint : ILightDynamic {
    static constexpr uint32_t id = 0xc637beba;

    virtual void setPosition(const CVector3& position) = 0;
    virtual void getPosition(CVector3* position) = 0;
    virtual void setColor(const ColorRGB& color) = 0;
    virtual void getColor(ColorRGB* color) = 0;
    virtual void setRange(float range) = 0;  // nothing is lit beyond it
    virtual float getRange() = 0;
};

}  // namespace renderer

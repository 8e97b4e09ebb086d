#pragma once

#include "norvane/host.h"

// The distance fog of a scene: `IScene::setFogType` chooses its kind, `IScene::getFogParameters` gives its values, and
// each change of the kind begins with new ones. Views take what is set when they are rendered: a map seen from high
// above can do without.

namespace renderer {

enum class FogType : uint32_t {
    none = 0,
    linear = 1,             // grows with the distance from the camera, from `begin` to `end`
    exponential = 2,        // from `begin` on, ever more slowly
    heightLinear = 3,       // grows with the height; lies on the ground when `end` is below `begin`
    heightExponential = 4,  // the ground's, with a negative density
};

struct IFogParameters : IBase {
    static constexpr uint32_t id = 0x894d8d6a;

    virtual void getColor(ColorRGB* color) = 0;
    virtual void setColor(const ColorRGB& color) = 0;
    virtual bool isRanged() = 0;  // of the distance, not the height
    // Whether heights count from the camera. Always true for fog of the distance.
    virtual bool isRelative() = 0;
    virtual void setRelative(bool relative) = 0;
    // As attributes of the node.
    virtual void save(IXmlWriterNode* node) = 0;
    virtual bool load(IXmlReaderNode* node, IErrorSink* sink) = 0;  // missing ones get their defaults
    virtual float getBegin() = 0;
    virtual void setBegin(float begin) = 0;
};

// The two have one identifier: the type of the fog tells which of them it has.
struct IFogParametersLinear : IFogParameters {
    static constexpr uint32_t id = 0xfb7693ea;

    virtual float getEnd() = 0;
    virtual void setEnd(float end) = 0;
};

struct IFogParametersExp : IFogParameters {
    static constexpr uint32_t id = 0xfb7693ea;

    virtual float getDensity() = 0;
    virtual void setDensity(float density) = 0;
};

// Fog of the distance can be denser along one axis of the world: each part of the way counts so many times.
struct IFogAnisotropy : IBase {
    static constexpr uint32_t id = 0x5d42920a;

    virtual void getAnisotropy(CVector3* factors) = 0;
    virtual void setAnisotropy(const CVector3& factors) = 0;
};

}  // namespace renderer

// The six kinds of lights, as hosts make them: each is a CLightImpl with the interface of its kind.

#include "foundation/colors.h"
#include "foundation/math.h"
#include "scene/scene.h"
#include "scene/scenes.h"

#include <concepts>
#include <limits>

namespace renderer {

namespace {

// What all kinds have in common.
template <typename Interface, typename Impl, typename Family>
class HostLight : public Impl, public Interface {
public:
    using Impl::Impl;

    // Each base may sit at its own place in the object, so the void pointer must be made from the
    // very type that was asked for. Anything else gets null.
    void* query(uint32_t wanted) override {
        if (wanted == CLightImpl::id) return static_cast<CLightImpl*>(this);
        if (wanted == ILight::id) return static_cast<ILight*>(this);
        if (wanted == Family::id) return static_cast<Family*>(this);
        return wanted == Interface::id ? static_cast<Interface*>(this) : nullptr;
    }
    // The scene's registry holds a plain pointer, so the light leaves the scene before it ends.
    // Nobody may use the light after this.
    void release() override {
        if (this->scene_) this->scene_->removeLight(this);
        delete this;
    }
    LightKind getKind() override { return this->kind_; }
    uint32_t getIdentifier() override { return this->identifier_; }
    void setIdentifier(uint32_t identifier) override { this->identifier_ = identifier; }
    void setEnabled(bool enabled) override { store(this->enabled_, enabled); }
    bool isEnabled() override { return this->enabled_; }

protected:
    static constexpr bool isDynamic = std::same_as<Family, ILightDynamic>;

    template <typename Value>
    void store(Value& place, const Value& value) {
        // Setting the same value again tells nobody. The new value is in place before the call of
        // changed, since a dynamic light's receivers are called back at once and may read it.
        if (place == value) return;
        place = value;
        this->changed();
    }
};

template <typename Interface>
using DynamicLight = HostLight<Interface, CLightImplDynamic, ILightDynamic>;

template <typename Interface>
class StaticLight : public HostLight<Interface, CLightImpl, ILightStatic> {
public:
    using HostLight<Interface, CLightImpl, ILightStatic>::HostLight;

    uint32_t getLightIndex() override { return this->lightIndex_; }
    // The low five bits are the channel: index 37 belongs to channel 5.
    void setLightIndex(uint32_t index) override { this->store(this->lightIndex_, index); }
};

// A light that comes from far away.
template <typename Kind>
class DirectedLight : public Kind, public IEffectLightData {
public:
    DirectedLight(LightKind kind, const CVector3& direction, const ColorRGB& color, uint32_t identifier)
        : Kind(kind, identifier), direction_(direction), toldDirection_(direction), color_(color) {}

    void setDirection(const CVector3& direction) override {
        direction_ = direction;
        // Measured against the direction last told, not the last one set, so that small turns add
        // up. For unit vectors the limit is about 0.08 degrees: of two turns by 0.05 the same way,
        // the first is silent and the second is told. A static light tells every change.
        if (Kind::isDynamic ? dot(direction_, toldDirection_) >= 0.999999f : direction_ == toldDirection_) return;
        toldDirection_ = direction;
        this->changed();
    }
    void getDirection(CVector3* direction) override { *direction = direction_; }
    void setColor(const ColorRGB& color) override { this->store(color_, color); }
    void getColor(ColorRGB* color) override { *color = color_; }

    ColorRGB illuminate(const CVector3&) const override { return color_; }
    const IEffectLightData* effectData() const override { return this; }
    // Points toward the light, with w = 0 for a direction; CLightPoint puts 1 there for a place.
    // Light that travels along (0, -1, 0) gives (0, 1, 0, 0).
    CVector4 getPosition4() const override { return {-direction_.x, -direction_.y, -direction_.z, 0}; }
    CVector4 getColor4() const override { return {color_.r, color_.g, color_.b, 0}; }

protected:
    CVector3 direction_;
    CVector3 toldDirection_;  // a dynamic light may turn in steps that are too small to tell
    ColorRGB color_;
};

// Hosts may give a lamp a range without an end. It must have a square all the same, and a box around it.
float finiteRange(float range) {
    // An infinite range would make inverseSquare 0, which stands for a black light. The square of
    // 1e9 is 1e18, which fits a float and leaves 1e-18.
    constexpr float farthest = 1e9f;
    return std::min(range, farthest);
}

// One that stands somewhere.
struct Lamp {
    EffectPointLight light_;
};

template <typename Kind>
class PositionedLight : public Kind, public Lamp {
public:
    PositionedLight(LightKind kind, const EffectPointLight& light, uint32_t identifier)
        : Kind(kind, identifier),
          Lamp{{light.position, light.color, finiteRange(light.range)}},
          toldPosition_(light.position),
          range_(light.range) {}

    void setPosition(const CVector3& position) override {
        // As a square, 0.0001 is a step of 0.01, again from the place last told: of two steps of
        // 0.006 the same way, only the second is told. For static lights the limit is the smallest
        // normal float, so in effect only standing still is silent.
        constexpr float smallestStep = Kind::isDynamic ? 0.0001f : std::numeric_limits<float>::min();  // squared
        light_.position = position;
        const CVector3 step = position - toldPosition_;
        if (dot(step, step) < smallestStep) return;
        toldPosition_ = position;
        this->changed();
    }
    void getPosition(CVector3* position) override { *position = light_.position; }
    void setColor(const ColorRGB& color) override { this->store(light_.color, color); }
    void getColor(ColorRGB* color) override { *color = light_.color; }
    void setRange(float range) override {
        range_ = range;
        // The host's value is kept for getRange, while the change is judged by the finite one:
        // going from 2e9 to 3e9 tells nobody, as both are 1e9 here.
        this->store(light_.range, finiteRange(range));
    }
    float getRange() override { return range_; }

protected:
    // Nothing at the very place of the light, where it comes from everywhere.
    bool getIncidenceFrom(const CVector3& point, float distance, float factor, CLightImpl::Incidence* incidence) const {
        // Written as a negation so that NaN fails as well. It also keeps the division by distance
        // from meeting zero.
        if (!(distance > 0 && factor > 0)) return false;
        *incidence = {(point - light_.position) / distance, factor};
        return true;
    }
    float distanceTo(const CVector3& point) const { return length(point - light_.position); }

    CVector3 toldPosition_;  // a dynamic light may move in steps that are too small to tell
    float range_;            // as the host has it
};

// 1 / range^2, or 0 for a light that reaches nowhere and is black.
float inverseSquare(float range) {
    // Range 10 gives 0.01; range 0 gives infinity, which becomes 0. Callers take 0 as the sign of
    // a black light.
    const float result = 1 / (range * range);
    return std::isfinite(result) ? result : 0;
}

// Of a lamp, for shadows: it counts for less from farther away.
float lampFactor(float distance) {
    // At distance 4 it counts 0.25; within 1 it stays at 1 instead of growing without end.
    return 1 / std::max(distance, 1.0f);
}

class CLightDirectional final : public DirectedLight<StaticLight<ILightDirectional>> {
public:
    using DirectedLight::DirectedLight;

    // Counts the same everywhere, as much as a lamp at distance 2.
    bool getIncidence(const CVector3&, Incidence* incidence) const override {
        *incidence = {direction_, 0.5f};
        return true;
    }
    bool isBaked() const override { return true; }
};

class CLightPoint final : public PositionedLight<StaticLight<ILightPoint>>, public IEffectLightData {
public:
    using PositionedLight::PositionedLight;

    // Shaders read the new values at once; whatever is lit hears of them with the next change of another light.
    void setPosition(const CVector3& position) override { light_.position = position; }
    void setColor(const ColorRGB& color) override { light_.color = color; }
    void setRange(float range) override {
        range_ = range;
        light_.range = finiteRange(range);
    }

    bool getIncidence(const CVector3& point, Incidence* incidence) const override {
        const float distance = distanceTo(point);
        return getIncidenceFrom(point, distance, lampFactor(distance), incidence);
    }
    bool isBaked() const override { return true; }
    ColorRGB illuminate(const CVector3& point) const override {
        // Half the color is left at a distance of one range, a fifth at two. It does not end at
        // the range, unlike that of a dynamic point light.
        const float falloff = inverseSquare(light_.range), distance = distanceTo(point);
        return falloff == 0 ? ColorRGB{} : light_.color / (1 + distance * distance * falloff);
    }
    const IEffectLightData* effectData() const override { return this; }
    CVector4 getPosition4() const override { return {light_.position.x, light_.position.y, light_.position.z, 1}; }
    CVector4 getColor4() const override {
        // The fourth component carries 1 / range^2, and all four are 0 for a light that reaches
        // nowhere.
        const float falloff = inverseSquare(light_.range);
        return falloff == 0 ? CVector4{} : CVector4{light_.color.r, light_.color.g, light_.color.b, falloff};
    }
};

class CLightDynamicDir final : public DirectedLight<DynamicLight<ILightDynamicDir>> {
public:
    using DirectedLight::DirectedLight;

    bool getIncidence(const CVector3&, Incidence*) const override { return false; }
    bool isBaked() const override { return false; }
    // Reaches all receivers alike unless red, green and blue all come to 0; the mask leaves out
    // alpha. Turning black thus takes the light off every receiver's list at the next refresh.
    bool reaches(const CLightReceiverRecord&) const override { return (toARGB(color_) & 0xFFFFFF) != 0; }
};

class CLightDynamicPoint final : public PositionedLight<DynamicLight<ILightDynamicPoint>> {
public:
    using PositionedLight::PositionedLight;

    bool getIncidence(const CVector3& point, Incidence* incidence) const override {
        const float distance = distanceTo(point);
        return getIncidenceFrom(point, distance, lampFactor(distance), incidence);
    }
    bool isBaked() const override { return false; }
    ColorRGB illuminate(const CVector3& point) const override {
        const float falloff = inverseSquare(light_.range), distance = distanceTo(point);
        // At half the range 0.75 of the color is left, at the range nothing; beyond it the
        // difference is negative and is cut to 0. The sphere in reaches can therefore end at the
        // range.
        return falloff == 0 ? ColorRGB{} : light_.color * std::max(1 - distance * distance * falloff, 0.0f);
    }
    bool reaches(const CLightReceiverRecord& receiver) const override {
        return inverseSquare(light_.range) != 0 && receiver.intersectsSphere(light_.position, light_.range);
    }
    const EffectPointLight* pointData() const override { return &light_; }
};

// Gives no light by itself and throws no shadows, yet counts as baked: while enabled it makes its
// channel active, and the grid may name it.
class CLightGeneric final : public StaticLight<ILightGeneric> {
public:
    using StaticLight::StaticLight;

    bool getIncidence(const CVector3&, Incidence*) const override { return false; }
    bool isBaked() const override { return true; }
    ColorRGB illuminate(const CVector3&) const override { return {}; }
};

class CLightFake final : public PositionedLight<StaticLight<ILightFake>> {
public:
    using PositionedLight::PositionedLight;

    bool getIncidence(const CVector3& point, Incidence* incidence) const override {
        const float distance = distanceTo(point);
        // Falls off in a line: range 10 and distance 4 give 0.6. From the range on, the factor is
        // 0 or less and getIncidenceFrom refuses it.
        return getIncidenceFrom(point, distance, 1 - distance / light_.range, incidence);
    }
    // It makes no channel active, so the registry uses it only on channel 0 or on one that a baked
    // light has made active.
    bool isBaked() const override { return false; }
    ColorRGB illuminate(const CVector3&) const override { return {}; }
};

}  // namespace

std::optional<PlacedLight> placedLight(const CLightImpl& light) {
    // Lamp is no template, so one cast finds it in every kind that has a place. The range handed
    // out is the finite one, not what getRange gives.
    const auto* const lamp = dynamic_cast<const Lamp*>(&light);
    if (!lamp) return {};
    return PlacedLight{lamp->light_.position, lamp->light_.color, lamp->light_.range};
}

// Here as for the other kinds, the caller ends the light with release. Until a scene takes it, its
// changes are told to nobody.
ILightDirectional* Scenes::createLightDirectional(const CVector3& direction, const ColorRGB& color,
                                                  uint32_t identifier) {
    return new CLightDirectional(LightKind::directional, direction, color, identifier);
}

ILightPoint* Scenes::createLightPoint(const CVector3& position, const ColorRGB& color, float range,
                                      uint32_t identifier) {
    return new CLightPoint(LightKind::point, {position, color, range}, identifier);
}

ILightDynamicDir* Scenes::createLightDynamicDir(const CVector3& direction, const ColorRGB& color, uint32_t identifier) {
    return new CLightDynamicDir(LightKind::dynamicDirectional, direction, color, identifier);
}

ILightDynamicPoint* Scenes::createLightDynamicPoint(const CVector3& position, const ColorRGB& color, float range,
                                                    uint32_t identifier) {
    return new CLightDynamicPoint(LightKind::dynamicPoint, {position, color, range}, identifier);
}

ILightGeneric* Scenes::createLightGeneric(uint32_t identifier) {
    return new CLightGeneric(LightKind::generic, identifier);
}

ILightFake* Scenes::createLightFake(const CVector3& position, const ColorRGB& color, float range, uint32_t identifier) {
    // findUniformLights picks lights by this kind and counts on their being lamps.
    return new CLightFake(LightKind::fake, {position, color, range}, identifier);
}

}  // namespace renderer

#pragma once

#include "effects/effectparameters.h"
#include "norvane/lights.h"

#include <optional>

namespace renderer {

class CLightReceiverRecord;
class CScene;

// Every light, as the scene sees it: any interface of a light leads here by a query.
class CLightImpl {
public:
    static constexpr uint32_t id = 0x1a009770;

    struct Incidence {
        CVector3 direction;  // in which the light travels
        float factor;
    };

    CLightImpl(LightKind kind, uint32_t identifier);  // 0 takes a new identifier
    virtual ~CLightImpl() = default;
    CLightImpl(const CLightImpl&) = delete;
    CLightImpl& operator=(const CLightImpl&) = delete;

    LightKind kind() const { return kind_; }
    uint32_t identifier() const { return identifier_; }
    bool isEnabled() const { return enabled_; }
    uint32_t channel() const { return lightIndex_ & 31; }  // of baked light

    // Which way it throws shadows at a point, and how much it counts there; false for nothing.
    virtual bool getIncidence(const CVector3& point, Incidence* incidence) const = 0;
    virtual bool isBaked() const = 0;
    virtual ColorRGB illuminate(const CVector3& point) const = 0;
    // For shaders: null for kinds that are not drawn that way.
    virtual const IEffectLightData* effectData() const { return nullptr; }

protected:
    // Tells the scene, if it is in one.
    virtual void changed();

    LightKind kind_;
    uint32_t identifier_;
    uint32_t lightIndex_ = 0;
    bool enabled_ = true;
    CScene* scene_ = nullptr;

private:
    friend class CScene;
};

class CLightImplDynamic : public CLightImpl {
public:
    using CLightImpl::CLightImpl;

    virtual bool reaches(const CLightReceiverRecord& receiver) const = 0;
    virtual const EffectPointLight* pointData() const { return nullptr; }  // of a point light

protected:
    void changed() override;
};

// A light that stands somewhere, for those who weigh it.
struct PlacedLight {
    CVector3 position;
    ColorRGB color;
    float range;
};
// Nothing for one that comes from afar or from everywhere.
std::optional<PlacedLight> placedLight(const CLightImpl& light);

}  // namespace renderer

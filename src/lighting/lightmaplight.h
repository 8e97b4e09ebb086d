#pragma once

#include "lighting/tarvix.h"

#include <optional>
#include <string>

namespace renderer {

class CPhotonMap;

// A light of a bake scene. It sends shadow rays to what it lights; the light arrives with the flush of the tracer.
class CLightmapLight : public ILightmapLight {
public:
    struct Description {
        std::string name = {};
        ColorRGB color;
        float photonPower = 0;
        uint32_t userValue = 0, group = 0;
    };
    // The point that is lit, and the face that it lies on, which casts no shadow on it.
    struct Receiver {
        CVector3 position;
        const CLightmapObject* object = nullptr;
        uint32_t face = tarvix::ITarvix::none;
    };
    struct ILitAllCallback {
        virtual void onRayDone() = 0;

    protected:
        ~ILitAllCallback() = default;
    };

    explicit CLightmapLight(Description description) : description_(std::move(description)) {}

    // Adds the light to `target`. Without a shading normal it counts in full, from wherever it comes; with one that
    // leans away from the light it is negative.
    void lit(ColorRGB& target, CTarvix& tarvix, const Receiver& receiver, const CVector3& faceNormal,
             const CVector3* shadingNormal) const;
    // Adds it to all that the texel records of the side where it arrives. False when it doesn't arrive on one that is
    // wanted; otherwise the callback, which may be null, hears when it is there.
    bool litAll(TexelLighting& texel, CTarvix& tarvix, const Receiver& receiver, bool front, bool reverse,
                ILitAllCallback* callback) const;

    // Shoots `count` photons into a scene of that size.
    virtual void shootPhotons(CPhotonMap& map, uint32_t count, const CAabb3D& bounds,
                              IProgressCallback* progress) const = 0;

    // ILightmapLight
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void getName(ISafeString* name) override { name->assign(description_.name.c_str()); }
    uint32_t getGroup() override { return description_.group; }
    void setAffectsLightmaps(bool affects) override { affectsLightmaps_ = affects; }
    void setAffectsGrid(bool affects) override { affectsGrid_ = affects; }
    void setBounceWeight(float weight) override { bounceWeight_ = weight; }
    void getMasks(ILightmapObject::Masks* masks) override { *masks = masks_; }
    void setMasks(const ILightmapObject::Masks& masks) override { masks_ = masks; }

    const Description& description() const { return description_; }
    bool affectsLightmaps() const { return affectsLightmaps_; }
    bool affectsGrid() const { return affectsGrid_; }
    float bounceWeight() const { return bounceWeight_; }
    const ILightmapObject::Masks& masks() const { return masks_; }

protected:
    // How light gets to a point, if nothing is in its way.
    struct Arrival {
        CVector3 direction;  // in which it travels
        ColorRGB color;
        CRay3D shadowRay;
        float distance;
        tarvix::ITarvix::Mode mode;
    };
    virtual std::optional<Arrival> arriveAt(const CVector3& position) const = 0;

private:
    Description description_;
    bool affectsLightmaps_ = true, affectsGrid_ = true;
    float bounceWeight_ = 1;
    ILightmapObject::Masks masks_ = {0xffffffff, 0xffffffff};
};

// At the distance `radius` half of its light is left.
class CLightmapLightPoint final : public CLightmapLight {
public:
    CLightmapLightPoint(Description description, const CVector3& position, float radius)
        : CLightmapLight(std::move(description)), position_(position), radius_(radius) {}
    void shootPhotons(CPhotonMap& map, uint32_t count, const CAabb3D& bounds,
                      IProgressCallback* progress) const override;

private:
    std::optional<Arrival> arriveAt(const CVector3& position) const override;

    CVector3 position_;
    float radius_;
};

class CLightmapLightDir final : public CLightmapLight {
public:
    CLightmapLightDir(Description description, const CVector3& direction)
        : CLightmapLight(std::move(description)), direction_(direction) {}
    void shootPhotons(CPhotonMap& map, uint32_t count, const CAabb3D& bounds,
                      IProgressCallback* progress) const override;

private:
    std::optional<Arrival> arriveAt(const CVector3& position) const override;

    CVector3 direction_;
};

}  // namespace renderer

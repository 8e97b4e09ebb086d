#pragma once

#include "lighting/tarvix.h"

#include <optional>
#include <string>

namespace renderer {

class CLightingGridBuilder;
class CPhotonMap;
class CTextureDataCube;
struct IDisplayedLight;

// Nobody sees a light whose colours are darker on average.
constexpr float weakestLight = 1.0f / 85;
constexpr float averageColor(const ColorRGB& color) {
    return (color.r + color.g + color.b) / 3;
}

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

    // How many photons it shoots where one with a power of 1 shoots `perPower`.
    uint32_t getPhotonCount(uint32_t perPower) const;
    // Shoots `count` photons into a scene of that size.
    virtual void shootPhotons(CPhotonMap& map, uint32_t count, const CAabb3D& bounds,
                              IProgressCallback* progress) const = 0;
    // `index` is its place among the lights of the bake. `progress` may be null.
    virtual void addToLightingGrid(CLightingGridBuilder& grid, uint16_t index, IProgressCallback* progress) const = 0;
    // What the light of the sky sees of it, or null.
    virtual const IDisplayedLight* displayed() const { return nullptr; }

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
class CLightmapLightPoint : public CLightmapLight {
public:
    CLightmapLightPoint(Description description, const CVector3& position, float radius)
        : CLightmapLight(std::move(description)), position_(position), radius_(radius) {}

    // Of the light that leaves it in that direction, a unit vector.
    virtual ColorRGB colorTowards(const CVector3&) const { return description().color; }
    const CVector3& position() const { return position_; }
    float radius() const { return radius_; }

    void shootPhotons(CPhotonMap& map, uint32_t count, const CAabb3D& bounds,
                      IProgressCallback* progress) const override;
    void addToLightingGrid(CLightingGridBuilder& grid, uint16_t index, IProgressCallback* progress) const override;

private:
    std::optional<Arrival> arriveAt(const CVector3& position) const override;

    CVector3 position_;
    float radius_;
};

// A lamp behind coloured glass: a cube texture around it says what gets through on each side.
class CLightmapLightCubemap final : public CLightmapLightPoint {
public:
    // The placement turns and moves. Without a cube everything gets through.
    CLightmapLightCubemap(Description description, const CMatrix& placement, float radius,
                          std::shared_ptr<const CTextureDataCube> cube);

    ColorRGB colorTowards(const CVector3& direction) const override;

private:
    CMatrix toLight_;
    std::shared_ptr<const CTextureDataCube> cube_;
};

class CLightmapLightDir final : public CLightmapLight {
public:
    CLightmapLightDir(Description description, const CVector3& direction)
        : CLightmapLight(std::move(description)), direction_(direction) {}
    void shootPhotons(CPhotonMap& map, uint32_t count, const CAabb3D& bounds,
                      IProgressCallback* progress) const override;
    void addToLightingGrid(CLightingGridBuilder& grid, uint16_t index, IProgressCallback* progress) const override;

private:
    std::optional<Arrival> arriveAt(const CVector3& position) const override;

    CVector3 direction_;
};

}  // namespace renderer

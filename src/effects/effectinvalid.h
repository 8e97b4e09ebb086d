/*
 * Declares an effect that needs nothing from its material: it names no streams, lights or
 * lightmaps and reports itself as opaque only, which fits the bucket its instances use.
 */
#pragma once

#include "effects/effect.h"
#include "foundation/random.h"

namespace renderer {

class Effects;

// The effect of materials whose own one is missing: it cannot be overlooked, for its colour is another one at each
// draw.
class CEffectInvalid final : public CEffectImpl {
public:
    explicit CEffectInvalid(Effects& effects) : effects_(effects) {}

    uint64_t getID() const override { return 0; }
    std::string_view name() const override { return "Invalid"; }
    IEffectBase* getInterface() override { return nullptr; }
    // Resets the values to their defaults, so nothing is left over from another effect.
    void initParameterValues(CEffectStatParameters& values, CEffectImpl*, Textures&) const override { values = {}; }
    std::unique_ptr<CEffectInstance> createInstance(CEffectParameters& material, CEffectRenderData& object) override;
    std::unique_ptr<CEffectSampler> createSampler(const CEffectParameters& material) override;
    std::span<const uint32_t> getOutputStreams() const override { return {}; }
    std::span<const uint32_t> getStreams() const override { return {}; }
    RenderKinds getRenderKinds() const override { return {.opaque = true, .blended = false}; }
    std::span<const LightInput> getLightInputs() const override { return {}; }
    std::span<const LightmapType> getLightInputKeys() const override { return {}; }
    uint32_t getProjectionUsage(uint32_t) const override { return 0; }

private:
    Effects& effects_;
    // Handed to the instances by reference, so this effect has to outlive them. As they share one
    // sequence, each draw moves it on for the next.
    RandomGenerator random_;
};

}  // namespace renderer

#pragma once

#include "effects/effectpregen.h"
#include "effects/effectsummary.h"

#include <optional>

namespace renderer {

class Effects;

// A material that is written as a graph of nodes. It never changes: what an editor makes of it is another effect.
class CEffectCustomBase : public CEffectImpl, public IEffectBase {
public:
    Effects& effects() const { return effects_; }
    const EffectGraph& graph() const { return graph_; }
    const EffectValues& values() const { return values_; }
    const EffectSummary& summary() const { return summary_; }  // on the renderer's profile
    virtual PregenOptions pregenOptions() const = 0;
    // Begins the names of all its shaders in the caches.
    uint32_t shortIdentifier() const;

    // CEffectImpl
    uint64_t getID() const override { return identifier_; }
    IEffectBase* getInterface() override { return this; }
    void initParameterValues(CEffectStatParameters& values, const CEffectImpl* previous,
                             const Textures& textures) const override;
    std::unique_ptr<CEffectInstance> createInstance(CEffectParameters& material, CEffectRenderData& object) override;
    std::unique_ptr<CEffectSampler> createSampler(const CEffectParameters& material) override;
    std::span<const uint32_t> getOutputStreams() const override { return summary_.streams; }
    std::span<const uint32_t> getStreams() const override { return streams_; }
    RenderKinds getRenderKinds() const override;
    std::span<const LightInput> getLightInputs() const override { return summary_.lightInputs; }
    std::span<const LightmapType> getLightInputKeys() const override { return lightmapTypes_; }
    uint32_t getProjectionUsage(uint32_t entry) const override;

protected:
    // Throws EffectError.
    CEffectCustomBase(Effects& effects, uint64_t identifier, EffectGraph graph);

private:
    Effects& effects_;
    uint64_t identifier_;
    EffectGraph graph_;
    EffectValues values_;
    EffectSummary summary_;
    std::vector<uint32_t> streams_;
    std::vector<LightmapType> lightmapTypes_;
    mutable std::optional<uint32_t> shortIdentifier_;
};

}  // namespace renderer

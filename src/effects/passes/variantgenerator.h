#pragma once

#include "effects/graphshaders.h"
#include "effects/passes/passrecord.h"
#include "effects/passes/passvariant.h"

namespace renderer {

class Effects;

constexpr uint32_t maxPasses = 8;

// In this order passes take them.
constexpr uint32_t LightCounts::*lightKinds[] = {&LightCounts::lights, &LightCounts::pointLights,
                                                 &LightCounts::lightmaps, &LightCounts::vertexLightmaps};

// Makes the passes of a variant: spreads its lights over as many as they take, and has the shaders of each written.
class VariantGenerator {
public:
    // The second record is for mirrored views, where the variant has one.
    struct Pass {
        EffectRecord record;
        std::optional<EffectRecord> mirrored;
    };

    explicit VariantGenerator(const PassVariant& variant);

    // Adds passes until all lights are taken. False when there would be too many; throws when a light fits into none.
    bool run();

    std::vector<Pass> passes;

private:
    // Gives it as many of the lights as fit. Throws when none does.
    GeneratedPass generateLargest(CPassDesc& pass, const LightCounts& wanted);
    std::optional<GeneratedPass> tryCounts(CPassDesc& pass, const LightCounts& counts);
    std::optional<GeneratedPass> generate(const CPassDesc& pass, bool throwErrors);
    Pass makePass(GeneratedPass generated, const CPassDesc& pass);

    const PassVariant& variant_;
    Effects& effects_;
    const GraphShaders nodes_;
    const CShaderGenContext::Inputs inputs_;
    const ShaderInputs shaders_;
    const ShaderOutput output_;
    std::vector<LightCounts> tooMany_;  // neither these fit into a pass, nor more
};

}  // namespace renderer

/*
 * Runs through the combinations of profile, code-choosing values, transform provider, fog and
 * lights, and calls findRecords for each, whose result is not used here. SwitchCombinations counts
 * through the values in place, while the variant refers to them and sees each change. The generate
 * functions take the variant by value, so what one of them sets does not reach its caller.
 */
#include "effects/passes/pregeneration.h"

#include "effects/effectcustom.h"
#include "effects/effects.h"
#include "effects/fogproviders.h"
#include "effects/passes/passcache.h"

#include <algorithm>

namespace renderer {

namespace {

constexpr uint32_t fogTypeCount = 5, transformProviderCount = 2, skinned = 1;

// Goes through all values that choose code of an effect.
class SwitchCombinations {
public:
    explicit SwitchCombinations(CEffectCustomBase& effect);

    bool isEndless() const { return isEndless_; }  // a number has no limits
    const CEffectStatParameters& values() const { return values_; }
    bool advance();  // false behind the last one

private:
    // Refers to an element of `values_`, so counting here changes what `values()` shows.
    template <typename T>
    struct Switch {
        T& value;
        T min, max;
    };

    CEffectStatParameters values_;
    std::vector<Switch<uint8_t>> bools_;
    std::vector<Switch<int32_t>> longs_;
    bool isEndless_ = false;
};

// The vectors get their full size before references to their elements are taken; resizing them
// later would leave those dangling. Values that choose no code stay 0.
SwitchCombinations::SwitchCombinations(CEffectCustomBase& effect) {
    const EffectValues& values = effect.values();
    values_.bools.resize(values.bools.list.size());
    values_.longs.resize(values.longs.list.size());
    for (size_t i = 0; i < values_.bools.size(); ++i)
        if (values.bools.list[i].selectsCode) bools_.push_back({values_.bools[i], 0, 1});
    for (uint32_t i = 0; i < values_.longs.size(); ++i) {
        if (!values.longs.list[i].selectsCode) continue;
        IEffectIntParamInfo* const limits = effect.getIntParamInfo(i);
        isEndless_ |= !limits;
        if (!limits) continue;
        values_.longs[i] = limits->getMin();
        longs_.push_back({values_.longs[i], limits->getMin(), limits->getMax()});
    }
}

// Counts like an odometer: any_of stops at the first entry that did not wrap, which is the carry.
// Two bools go FF, TF, FT, TT. The step behind the last one puts all entries back to their
// minimum, so the next profile starts from the beginning again. Without any switches it returns
// false at once, and the caller's loop runs once.
bool SwitchCombinations::advance() {
    const auto count = [](auto& entry) {
        // Comparing before adding keeps a maximum of INT32_MAX from overflowing.
        const bool wraps = entry.value >= entry.max;
        entry.value = wraps ? entry.min : entry.value + 1;
        return !wraps;
    };
    return std::ranges::any_of(bools_, count) || std::ranges::any_of(longs_, count);
}

// The lights that the options expect to reach an object, as far as its passes
// differ.
void addLightings(IEffectPregen& options, bool isSkinned, std::vector<LightCounts>& result) {
    constexpr uint32_t most = 0xFF;
    // Each count is cut before the addition, so the sum cannot wrap: 200 and 100 give 255. Both
    // kinds count as `lights`, so 2 and 1 give passes with 1, 2 and 3 of them.
    const uint32_t lights =
        std::min(std::min(options.getDirLights(), most) + std::min(options.getPointLights(), most), most);
    const uint32_t lightmaps = isSkinned ? 0 : std::min(options.getLightmaps(), most);
    // A moving light gets a pass of its own, whatever the options say.
    result.push_back({.pointLights = 1});
    for (uint32_t i = 1; i <= lights; ++i) result.push_back({.lights = i});
    for (uint32_t i = 1; i <= lightmaps; ++i) {
        if (options.getPerTexel()) result.push_back({.lightmaps = i});
        if (options.getPerVertex()) result.push_back({.vertexLightmaps = i});
    }
}

void generateSides(PassVariant variant) {
    // An effect may have no such output; -1 must not become an index.
    if (variant.output() < 0) return;
    const CEffectNodeInstance& output = *variant.effect.graph().nodes[variant.output()].instance;
    // forEachSide works on its own copy of the request, so the variant's may be overwritten
    // meanwhile.
    forEachSide(getSides(output, variant.profile), variant.request, [&](const PassRequest& request) {
        variant.request = request;
        findRecords(variant);
    });
}

void generateSinglePasses(PassVariant variant) {
    variant.singlePass = SinglePass::rBuffer;
    generateSides(variant);
    variant.singlePass = SinglePass::alphaOnly;
    if (variant.summary.color.alpha != AlphaMode::blended) generateSides(variant);
}

// For each light and fog that the options allow.
void generateLitPasses(PassVariant variant, IEffectPregen& options) {
    // Depends on isPlanar, which the caller has set, and on nothing that the loops below change.
    const EffectSummary::ColorOutput& output = variant.colorOutput();
    std::vector<LightCounts> lightings = {{}};
    if (output.usesLighting) addLightings(options, variant.transformProvider == skinned, lightings);
    for (uint32_t fogType = 0; fogType < (options.getFog() ? fogTypeCount : 1); ++fogType)
        for (const LightCounts& lights : lightings) {
            variant.request.fogType = fogType;
            variant.lights = lights;
            // What a moving light gives is added to the lit surface, so the ambient light must not
            // come in twice.
            variant.hasAmbient = lights.pointLights == 0;
            for (const bool hasDistancePlane : {false, true}) {
                variant.request.hasDistancePlane = hasDistancePlane;
                // Alpha can carry the distance only where the output does not need it itself.
                if (!hasDistancePlane || (variant.request.isPlanar && output.alpha == AlphaMode::opaque))
                    generateSides(variant);
            }
        }
}

}  // namespace

bool pregenerateShaders(CEffectCustomBase& effect) {
    SwitchCombinations switches(effect);
    if (switches.isEndless()) {
        effect.effects().core().log("can't pregenerate effect \"" + std::string(effect.graph().name.c_str()) +
                                        "\" because of unbounded parameters",
                                    LogLevel::error);
        return false;
    }
    CEffectPregen options(effect.pregenOptions(), [] {});
    for (const CProfile& profile : getAllProfiles()) {
        // Variants keep a reference to the summary, and a view of the text below, so both must
        // live until the passes are generated.
        const EffectSummary summary(effect.graph(), profile);
        do {
            const std::string text = describeSwitches(effect.values(), switches.values(), nullptr);
            for (uint32_t provider = 0; provider < transformProviderCount; ++provider) {
                PassVariant variant = {.effect = effect,
                                       .profile = profile,
                                       .summary = summary,
                                       .request = {},
                                       .transformProvider = provider,
                                       .material = switches.values(),
                                       .switches = text};
                // Single passes ignore isPlanar when they choose their output, so once for each
                // provider is enough.
                generateSinglePasses(variant);
                for (const bool isPlanar : {false, true}) {
                    variant.request.isPlanar = isPlanar;
                    generateLitPasses(variant, options);
                }
            }
        } while (switches.advance());
    }
    return true;
}

}  // namespace renderer

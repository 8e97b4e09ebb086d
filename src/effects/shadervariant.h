#pragma once

#include "effects/effectvariants.h"
#include "shaders/effectscache.h"

namespace renderer {

// One way to draw an effect. What does not fit into one pass is spread over several, up to eight: each takes as many of
// the lights as it has room for, and adds them to those before it.
struct EffectVariant {
    const CEffectCustomBase& effect;
    const CProfile& profile;
    const EffectSummary& summary;  // of the effect on the profile
    PassRequest request;
    uint32_t transformProvider = 0;
    std::optional<SinglePass> singlePass = {};  // one that takes no lights
    LightCounts lights = {};
    bool hasAmbient = true;  // else all passes are added to what is there
    // The values that choose code, and what names them.
    const CEffectStatParameters& material;
    const CEffectRenderData::ParamRemap* object = nullptr;
    std::string_view switches = {};

    const EffectSummary::ColorOutput& colorOutput() const;
    int32_t output() const;  // the node that it draws; -1 when the effect has none
    uint32_t fogType() const { return singlePass ? 0 : request.fogType; }
    ProgramShape shapeOf(size_t pass) const;
};

// The passes of a variant as the caches have them. What they don't have, or what is damaged there, is generated. None
// when that fails: the log then says why, once.
std::vector<std::shared_ptr<const DBEffectData>> findRecords(const EffectVariant& variant);

}  // namespace renderer

#pragma once

#include "effects/effectparameters.h"
#include "effects/passes/renderprogram.h"

#include <optional>

namespace renderer {

class CEffectCustomBase;

struct PassRequest {
    bool isPlanar = false;          // for mirrors and water, which see another output of the graph
    bool hasDistancePlane = false;  // alpha is the distance from a plane
    bool isBackSide = false;        // one of two draws of a surface with two sides
    bool isTwoSided = false;        // both sides in one draw
    bool isMirrored = false;        // triangles turn the other way round
    uint32_t fogType = 0;

    bool operator==(const PassRequest&) const = default;
};

// The draws that a surface takes: two when it has two sides, and its shader does not know which one it draws. The back
// comes first, for it may be seen through the front.
template <typename Use>
void forEachSide(Sides sides, PassRequest request, Use&& use) {
    if (sides == Sides::twoPasses) {
        request.isBackSide = true;
        use(request);
        request.isBackSide = false;
    }
    request.isTwoSided = sides == Sides::onePass;
    use(request);
}

// Draws that take one pass and no light.
enum class SinglePass : uint8_t { rBuffer = 0, alphaOnly = 1 };

// The text for `DrawnMaterial::switches`. It is another one when a value chooses other code.
std::string describeSwitches(const EffectValues& effect, const CEffectStatParameters& material,
                             const CEffectRenderData::ParamRemap* object);

// One way to draw an effect. What does not fit into one pass is spread over several, up to eight: each takes as many of
// the lights as it has room for, and adds them to those before it.
struct PassVariant {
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
    // Surfaces with one side leave it to the view which faces are drawn. All others have records of their own for
    // mirrored views.
    bool choosesFaces() const { return request.isBackSide || request.isTwoSided; }
};

}  // namespace renderer

#pragma once

#include "effects/effectpass.h"

#include <optional>
#include <vector>

// Finds the passes of a material for a draw. What the caches don't have is generated on the way, and a material that
// cannot be generated has no passes: the log says why, once.

namespace renderer {

struct PassRequest {
    bool isPlanar = false;          // for mirrors and water, which see another output of the graph
    bool hasDistancePlane = false;  // alpha is the distance from a plane
    bool isBackSide = false;        // the second of two draws of a surface with two sides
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

// What a frame reads of an object lies together: nearly all have one pass, few textures and few lights.
using PassList = boost::container::small_vector<CEffectPass, 1>;

struct MaterialPasses {
    PassList passes;  // all but what moving point lights add; none when the material has no picture
    std::unique_ptr<CEffectPass> pointPass;  // drawn once for each of them
};

MaterialPasses findPasses(const DrawnMaterial& material, const PassRequest& request);

// Draws that take one pass and no light.
enum class SinglePass : uint8_t { rBuffer = 0, alphaOnly = 1 };
std::optional<CEffectPass> findSinglePass(const DrawnMaterial& material, SinglePass kind, const PassRequest& request);

// The text for `DrawnMaterial::switches`. It is another one when a value chooses other code.
std::string describeSwitches(const EffectValues& effect, const CEffectStatParameters& material,
                             const CEffectRenderData::ParamRemap* object);

// Generates ahead what the effect's options ask for, on all profiles. False for an effect whose code depends on a
// number without limits.
bool pregenerateShaders(CEffectCustomBase& effect);

}  // namespace renderer

#pragma once

#include "effects/passes/effectpass.h"
#include "effects/passes/passvariant.h"

#include <vector>

// Finds the passes of a material for a draw. What the caches don't have is generated on the way, and a material that
// cannot be generated has no passes: the log says why, once.

namespace renderer {

// What a frame reads of an object lies together: nearly all have one pass, few textures and few lights.
using PassList = boost::container::small_vector<CEffectPass, 1>;

struct MaterialPasses {
    PassList passes;  // all but what moving point lights add; none when the material has no picture
    std::unique_ptr<CEffectPass> pointPass;  // drawn once for each of them
};

MaterialPasses findPasses(const DrawnMaterial& material, const PassRequest& request);

std::optional<CEffectPass> findSinglePass(const DrawnMaterial& material, SinglePass kind, const PassRequest& request);

}  // namespace renderer

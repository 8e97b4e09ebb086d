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
};

struct MaterialPasses {
    std::vector<CEffectPass> passes;  // all but what moving point lights add; none when the material has no picture
    std::optional<CEffectPass> pointPass;  // drawn once for each of them
};

MaterialPasses findPasses(const DrawnMaterial& material, const PassRequest& request);

// Draws that take one pass and no light.
enum class SinglePass : uint8_t { rBuffer = 0, alphaOnly = 1 };
std::optional<CEffectPass> findSinglePass(const DrawnMaterial& material, SinglePass kind, const PassRequest& request);

// Generates all that the effect's options ask for, on the renderer's profile. False when something failed.
bool pregenerateShaders(const CEffectCustomBase& effect);

}  // namespace renderer

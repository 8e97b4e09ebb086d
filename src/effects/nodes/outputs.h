#pragma once

#include "core/profile.h"
#include "effects/nodes/nodeinstance.h"

#include <optional>

// What the output nodes of a graph decide.

namespace renderer {

// How well a node gives what is asked for on a profile; nothing when it does not. The best one of a graph is taken, and
// of equal ones the first.
std::optional<int32_t> rateOutput(const CEffectNodeInstance& node, RenderKind wanted, const CProfile& profile);

enum class AlphaMode : uint8_t { opaque = 0, tested = 1, blended = 2 };
AlphaMode getAlphaMode(const CEffectNodeInstance& output);
bool isPremultiplied(const CEffectNodeInstance& output);

// With two sides, the shader chooses between them where it knows which one it draws.
enum class Sides : uint8_t { one = 0, twoPasses = 1, onePass = 2 };
Sides getSides(const CEffectNodeInstance& output, const CProfile& profile);

}  // namespace renderer

#pragma once

namespace renderer {

class CEffectCustomBase;

// Generates ahead what the effect's options ask for, on all profiles. False for an effect whose code depends on a
// number without limits.
bool pregenerateShaders(CEffectCustomBase& effect);

}  // namespace renderer

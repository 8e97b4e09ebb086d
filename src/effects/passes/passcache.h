#pragma once

#include "effects/passes/passvariant.h"
#include "shaders/effectscache.h"

namespace renderer {

// The passes of a variant as the caches have them. What they don't have, or what is damaged there, is generated. None
// when that fails: the log then says why, once.
std::vector<std::shared_ptr<const DBEffectData>> findRecords(const PassVariant& variant);

}  // namespace renderer

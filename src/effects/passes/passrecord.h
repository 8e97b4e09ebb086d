#pragma once

#include "effects/passes/renderprogram.h"
#include "effects/shadergenerator.h"
#include "shaders/effectscache.h"

namespace renderer {

class Shaders;

// Makes of a generated pass what the caches keep of it and a draw needs: its shaders are stored, and what feeds them is
// written down. The kind of blending and the render states are the caller's. Throws std::runtime_error for shaders that
// nobody can feed.
EffectRecord makePassRecord(Shaders& shaders, const GeneratedPass& generated, const ProgramShape& shape,
                            const CPassDesc& pass, bool isPlanar);

}  // namespace renderer

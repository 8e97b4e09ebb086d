#pragma once

#include "norvane/lighting.h"

namespace renderer {

// The light that was computed for a level beforehand.
class Lighting {
public:
    // As in IRenderer. Throws read_error.
    ILightingGrid* loadLightingGrid(IReadStream& stream);
};

}  // namespace renderer

#pragma once

#include "norvane/lighting.h"

namespace renderer {

class Shaders;
class Textures;

// The light of a level that is computed beforehand, and how that is done.
class Lighting {
public:
    Lighting(Shaders& shaders, Textures& textures) : shaders_(shaders), textures_(textures) {}

    // As in IRenderer. Throws read_error.
    ILightingGrid* loadLightingGrid(IReadStream& stream);
    ILightmapBuilder* createLightmapBuilder();

private:
    Shaders& shaders_;
    Textures& textures_;
};

}  // namespace renderer

/*
 * Makes new grids from a stream and new lightmap builders, and keeps no pointer to what it hands
 * out.
 */
#include "lighting/lighting.h"

#include "lighting/lightinggrid.h"
#include "lighting/lightmapbuilder.h"

namespace renderer {

ILightingGrid* Lighting::loadLightingGrid(IReadStream& stream) {
    return new CLightingGrid(stream);
}

ILightmapBuilder* Lighting::createLightmapBuilder() {
    return new CLightmapBuilder(shaders_, textures_);
}

}  // namespace renderer

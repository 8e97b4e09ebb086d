#include "lighting/lighting.h"

#include "lighting/lightinggrid.h"

namespace renderer {

ILightingGrid* Lighting::loadLightingGrid(IReadStream& stream) {
    return new CLightingGrid(stream);
}

}  // namespace renderer

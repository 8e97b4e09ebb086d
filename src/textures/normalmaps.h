#pragma once

#include "foundation/colors.h"
#include "foundation/math.h"
#include "textures/imagestorage.h"

namespace renderer {

// How normal maps store a direction: each component from -1 to 1 as a colour from 0 to 1.
inline uint32_t normalToARGB(const CVector3& normal) {
    return toARGB(ColorRGB{(normal.x + 1) / 2, (normal.y + 1) / 2, (normal.z + 1) / 2});
}
inline CVector3 normalFromARGB(uint32_t texel) {
    const ColorRGBA color = colorFromARGB(texel);
    return {color.r * 2 - 1, color.g * 2 - 1, color.b * 2 - 1};
}

// From the brightness as a height. Both surfaces have the same size.
void computeNormals(IDirect3DSurface9& heights, IDirect3DSurface9& normals, float amplitude);

// See ITBImage::remapNormalMap. The surface has 32 bits a texel.
void remapNormals(const LockedSurface& surface, uint32_t triangleCount, const float* coordinates, const float* frames);

}  // namespace renderer

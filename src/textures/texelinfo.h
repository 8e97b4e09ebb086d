#pragma once

#include <d3d9.h>

namespace renderer {

// What can be asked of any texture of the device. A null texture is none: no bytes, no cube.
uint32_t getTextureMemorySize(IDirect3DBaseTexture9* texture);  // bytes of all levels and sides
bool isCubeTexture(IDirect3DBaseTexture9* texture);
D3DFORMAT getTextureFormat(IDirect3DBaseTexture9* texture);

// Bytes of one side with these levels; 0 levels count as one.
uint32_t getMipChainSize(D3DFORMAT format, uint32_t width, uint32_t height, uint32_t levels);

// The sum of the first channel over all texels of the top level. Throws std::runtime_error for a texture that is not
// flat or has a format that nobody sums.
float sumTextureFirstChannel(IDirect3DBaseTexture9* texture);

}  // namespace renderer

/*
 * Answers questions about a texture from the description of its top level: its kind, its format,
 * the memory it takes and the sum of its first channel. The size is worked out from format,
 * lengths and level count without touching texels, while the sum reads them back through a float
 * copy of the top surface.
 */
#include "textures/texelinfo.h"

#include "core/formatinfo.h"
#include "textures/surfaces.h"
#include "textures/texturedata.h"

#include <algorithm>
#include <bit>
#include <stdexcept>

namespace renderer {

namespace {

// For a volume texture the description stays zeroed, so its format reads as D3DFMT_UNKNOWN.
D3DSURFACE_DESC describeTopLevel(IDirect3DBaseTexture9& texture) {
    D3DSURFACE_DESC desc = {};
    if (isCubeTexture(&texture))
        static_cast<IDirect3DCubeTexture9&>(texture).GetLevelDesc(0, &desc);
    else if (texture.GetType() == D3DRTYPE_TEXTURE)
        static_cast<IDirect3DTexture9&>(texture).GetLevelDesc(0, &desc);
    return desc;
}

}  // namespace

bool isCubeTexture(IDirect3DBaseTexture9* texture) {
    return texture && texture->GetType() == D3DRTYPE_CUBETEXTURE;
}

D3DFORMAT getTextureFormat(IDirect3DBaseTexture9* texture) {
    return texture ? describeTopLevel(*texture).Format : D3DFMT_UNKNOWN;
}

// Lengths count as rounded up to powers of two: that is what drivers take.
uint32_t getMipChainSize(D3DFORMAT format, uint32_t width, uint32_t height, uint32_t levels) {
    uint64_t columns = std::bit_ceil(uint64_t{width}), rows = std::bit_ceil(uint64_t{height});
    uint64_t bytes = 0;
    for (uint32_t level = std::max(levels, 1u); level-- > 0;) {
        // Bits become bytes last, so that formats with 4 bits per texel aren't rounded away. At 32
        // bits, 100 x 50 with 2 levels counts as 128 x 64 and 64 x 32: 32768 + 8192 = 40960 bytes.
        bytes += bitsPerTexel(format) * columns * rows / 8;
        // A length that has come down to 1 stays there while the other goes on halving.
        columns = std::max<uint64_t>(columns / 2, 1);
        rows = std::max<uint64_t>(rows / 2, 1);
    }
    return static_cast<uint32_t>(bytes);
}

uint32_t getTextureMemorySize(IDirect3DBaseTexture9* texture) {
    if (!texture) return 0;
    const D3DSURFACE_DESC desc = describeTopLevel(*texture);
    const uint32_t side = getMipChainSize(desc.Format, desc.Width, desc.Height, texture->GetLevelCount());
    return isCubeTexture(texture) ? 6 * side : side;
}

float sumTextureFirstChannel(IDirect3DBaseTexture9* texture) {
    if (!texture || texture->GetType() != D3DRTYPE_TEXTURE) throw std::runtime_error("unsupported texture type");
    static constexpr D3DFORMAT summed[] = {D3DFMT_A8R8G8B8, D3DFMT_X8R8G8B8, D3DFMT_A8,
                                           D3DFMT_G16R16,   D3DFMT_L8,       D3DFMT_A8L8,
                                           D3DFMT_G16R16F,  D3DFMT_R32F,     D3DFMT_A32B32G32R32F};
    const D3DSURFACE_DESC desc = describeTopLevel(*texture);
    if (std::ranges::find(summed, desc.Format) == std::end(summed))
        throw std::runtime_error("unsupported texture format");

    const CTextureData data(*surfaceOf(*texture, 0, 0));
    float sum = 0;
    for (const ColorRGBA& texel : data.texels()) sum += texel.r;
    return sum;
}

}  // namespace renderer

/*
 * Carries out the changes that tools ask of a picture: other formats, compression, gamma, alpha
 * and normal maps. Most operations convert the storage to a format with 32 bits a texel, work
 * through its surfaces one by one and put the result in place of the old storage. Compression
 * takes such a result as its input and runs each surface through the external tool. The shared
 * state is `storage_`, which is assigned only as the last step, so an exception on the way leaves
 * the picture alone.
 */
#include "textures/builderimage.h"

#include "foundation/colors.h"
#include "foundation/math.h"
#include "textures/dxtcompression.h"
#include "textures/normalmaps.h"

#include <d3dx9.h>
#include <algorithm>

// Every operation makes a new storage and takes it over when it is complete. So a picture that cannot be changed stays
// as it was.

namespace renderer {

namespace {

// The same surfaces, compressed one by one. `source` has 32 bits a texel.
StoragePtr compressTextureLevels(CTBImageStorage& source, D3DFORMAT format, DxtMode mode) {
    // False, because the blocks are written below; the calls with true go on to use the converted
    // texels.
    StoragePtr result = source.convert(format, false);
    for (uint32_t i = 0; i < source.getSurfaceCount(); ++i) {
        const LockedSurface texels(source.getSurface(i), D3DLOCK_READONLY), blocks(result->getSurface(i));
        const std::string compressed =
            compressDXTWithTool(mode, texels.row(0), texels.width(), texels.height(), texels.pitch());
        // One row here is a row of blocks, four texels high. A 16 by 16 surface in DXT1 has 4
        // blocks of 8 bytes a row, so 128 bytes make 4 rows of 32. They are copied singly because
        // the surface has its own pitch.
        const uint32_t rowSize = dxtRowSize(mode, texels.width());
        for (uint32_t row = 0; row * rowSize < compressed.size(); ++row)
            compressed.copy(blocks.row(row), rowSize, size_t{row} * rowSize);
    }
    return result;
}

// As 0xAARRGGBB, whatever its alpha.
bool isBlack(uint32_t texel) {
    // The mask drops alpha: 0xFF000000 is black, 0xFF000001 is not.
    return (texel & 0xFFFFFF) == 0;
}

}  // namespace

// Goes by way of plain texels even for compressed formats, since the tool is fed with 32 bits a
// texel.
void CTBImage::convert(uint32_t format) {
    struct Conversion {
        D3DFORMAT texels;
        D3DFORMAT compressed;  // D3DFMT_UNKNOWN: not at all
        DxtMode mode;
    };
    // Looked up with `format - 1`, so the order must follow the numbers of the formats, which
    // start at 1.
    static constexpr Conversion conversions[] = {
        {D3DFMT_X8R8G8B8, D3DFMT_UNKNOWN, {}},
        {D3DFMT_A8R8G8B8, D3DFMT_UNKNOWN, {}},
        {D3DFMT_A8, D3DFMT_UNKNOWN, {}},
        {D3DFMT_X8R8G8B8, D3DFMT_DXT1, DxtMode::dxt1},
        {D3DFMT_A8R8G8B8, D3DFMT_DXT3, DxtMode::dxt3},
        {D3DFMT_A8R8G8B8, D3DFMT_DXT5, DxtMode::dxt5},
    };
    // Has to be settled before the range check and the lookup, as `automatic` has no row in the
    // table.
    if (format == automatic) format = hasAlpha() ? dxt5 : dxt1;
    if (format > std::size(conversions)) throw std::invalid_argument("no such image format");
    const Conversion& wanted = conversions[format - 1];
    StoragePtr result = storage_->convert(wanted.texels, true);
    if (wanted.compressed != D3DFMT_UNKNOWN) result = compressTextureLevels(*result, wanted.compressed, wanted.mode);
    storage_ = std::move(result);
}

void CTBImage::convertToNormalMapDXT() {
    storage_ = compressTextureLevels(*storage_->convert(D3DFMT_X8R8G8B8, true), D3DFMT_DXT5, DxtMode::normalMap);
}

// A little less than opaque still counts as opaque: compressing alpha doubles the size.
bool CTBImage::hasAlpha() {
    // An alpha of 229 anywhere makes the picture transparent, 230 does not. All surfaces are
    // searched, the smaller levels too.
    constexpr uint8_t nearlyOpaque = 230;
    const StoragePtr alphas = storage_->convert(D3DFMT_A8, true);
    for (uint32_t i = 0; i < alphas->getSurfaceCount(); ++i) {
        const LockedSurface surface(alphas->getSurface(i), D3DLOCK_READONLY);
        for (uint32_t y = 0; y < surface.height(); ++y) {
            const auto* row = surface.row<uint8_t>(y);
            if (std::any_of(row, row + surface.width(), [](uint8_t alpha) { return alpha < nearlyOpaque; }))
                return true;
        }
    }
    return false;
}

// Texels with 32 bits, as 0xAARRGGBB.
template <typename Change>
void CTBImage::changeTexels(D3DFORMAT format, Change change) {
    StoragePtr result = storage_->convert(format, true);
    for (uint32_t i = 0; i < result->getSurfaceCount(); ++i) {
        const LockedSurface surface(result->getSurface(i));
        for (uint32_t y = 0; y < surface.height(); ++y) {
            auto* row = surface.row<uint32_t>(y);
            std::transform(row, row + surface.width(), row, change);
        }
    }
    storage_ = std::move(result);
}

void CTBImage::setAlphaFromColour() {
    changeTexels(D3DFMT_A8R8G8B8, [](uint32_t texel) {
        ColorRGBA color = colorFromARGB(texel);
        // The plain mean, not weighted by brightness: red 1, green 0.5 and blue 0 give alpha 0.5.
        color.a = (color.r + color.g + color.b) * (1 / 3.0f);
        return toARGB(color);
    });
}

// The curve is worked out once for the 256 levels rather than per texel. 0 and 255 stay as they
// are; with gamma 2, level 64 rises to about half, as the root of 0.25 is 0.5. `gamma` must be
// above zero.
void CTBImage::applyGamma(float gamma) {
    uint32_t brighter[256];
    for (uint32_t level = 0; level < std::size(brighter); ++level) {
        const float value = std::pow(static_cast<float>(level) / 255, 1 / gamma);
        // Packs the value as blue and cuts out that byte, so it is rounded as `toARGB` does it.
        brighter[level] = toARGB(ColorRGB{0, 0, value}) & 0xFF;
    }
    changeTexels(hasAlpha() ? D3DFMT_A8R8G8B8 : D3DFMT_X8R8G8B8, [&](uint32_t texel) {
        if (isBlack(texel)) return texel;
        // Alpha is carried over unchanged; only the three colours go through the table.
        return (texel & 0xFF000000) | brighter[texel >> 16 & 0xFF] << 16 | brighter[texel >> 8 & 0xFF] << 8 |
               brighter[texel & 0xFF];
    });
}

void CTBImage::scaleNormalMap(float factor) {
    changeTexels(D3DFMT_X8R8G8B8, [factor](uint32_t texel) {
        if (isBlack(texel)) return texel;  // no normal
        CVector3 normal = normalFromARGB(texel);
        // Dividing z tilts the normal: with factor 2, (0.6, 0, 0.8) becomes (0.6, 0, 0.4) and,
        // normalised, about (0.83, 0, 0.55). Above 1 the relief gets steeper, below 1 flatter. The
        // factor must not be zero.
        normal.z /= factor;
        return normalToARGB(normalizeVector3(normal));
    });
}

void CTBImage::computeNormalMap(float amplitude) {
    // Only the target is needed here: the heights are read from the old storage, in its own
    // format, so that must live until the loop ends.
    StoragePtr result = storage_->convert(D3DFMT_X8R8G8B8, false);
    for (uint32_t i = 0; i < result->getSurfaceCount(); ++i)
        computeNormals(*storage_->getSurface(i), *result->getSurface(i), amplitude);
    storage_ = std::move(result);
}

void CTBImage::remapNormalMap(uint32_t triangleCount, const float* coordinates, const float* frames) {
    // True this time, because the normals are changed in place.
    StoragePtr result = storage_->convert(D3DFMT_X8R8G8B8, true);
    for (uint32_t i = 0; i < result->getSurfaceCount(); ++i)
        remapNormals(LockedSurface(result->getSurface(i)), triangleCount, coordinates, frames);
    storage_ = std::move(result);
}

}  // namespace renderer

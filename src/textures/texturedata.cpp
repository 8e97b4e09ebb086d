/*
 * Holds a surface as a dense array of float colours and samples it bilinearly, in the plane or
 * over the six faces of a cube. The constructor converts and copies the texels, so sampling needs
 * neither lock nor surface. A cube lookup turns a direction into a face and a position on it, and
 * leaves the rest to the flat sample.
 */
#include "textures/texturedata.h"

#include "textures/surfaces.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace renderer {

namespace {

// A coordinate between two neighbouring texels: the first, the second, and the share of the second.
struct Neighbours {
    // Position 0.3 on 4 texels gives 1.2: texels 1 and 2, share 0.2. Position 1 gives 4, which is
    // clamped to texel 3 twice with share 0.
    Neighbours(float position, uint32_t size) {
        const float texel = position * static_cast<float>(size);
        const uint32_t last = size - 1;
        if (!(texel > 0)) return;  // also what is no number
        first = texel < static_cast<float>(last) ? static_cast<uint32_t>(texel) : last;
        second = std::min(first + 1, last);
        if (second != first) share = texel - std::floor(texel);
    }

    uint32_t first = 0, second = 0;
    float share = 0;
};

ColorRGBA mix(const ColorRGBA& a, const ColorRGBA& b, float share) {
    const float rest = 1 - share;
    return {a.r * rest + b.r * share, a.g * rest + b.g * share, a.b * rest + b.b * share, a.a * rest + b.a * share};
}

}  // namespace

CTextureData::CTextureData(IDirect3DSurface9& surface) {
    const LockedSurface floats(convertedCopy(surface, D3DFMT_A32B32G32R32F), D3DLOCK_READONLY);
    width_ = floats.width();
    height_ = floats.height();
    texels_.reserve(size_t{width_} * height_);
    // Row by row, to leave out padding that the pitch may add; sample counts on rows of exactly
    // width_ texels.
    for (uint32_t y = 0; y < height_; ++y)
        texels_.insert(texels_.end(), floats.row<ColorRGBA>(y), floats.row<ColorRGBA>(y) + width_);
}

ColorRGBA CTextureData::sample(const CVector2& position) const {
    const Neighbours x(position.x, width_), y(position.y, height_);
    const ColorRGBA* top = &texels_[size_t{y.first} * width_];
    const ColorRGBA* bottom = &texels_[size_t{y.second} * width_];
    return mix(mix(top[x.first], top[x.second], x.share), mix(bottom[x.first], bottom[x.second], x.share), y.share);
}

CTextureDataCube::CTextureDataCube(const Faces& faces) {
    faces_.reserve(std::size(faces));
    for (const ComPtr<IDirect3DSurface9>& face : faces) {
        const CTextureData& data = faces_.emplace_back(*face);
        if (data.width() != data.height()) throw std::runtime_error("width and height of surface must be equal");
        if (data.width() != faces_[0].width()) throw std::runtime_error("dimensions of all surfaces must be equal");
    }
}

ColorRGBA sampleCube(const std::vector<CTextureData>& faces, const CVector3& direction) {
    const auto [x, y, z] = direction;
    const float along[] = {std::abs(z), std::abs(x), std::abs(y)};
    // The longest axis; of equal ones y comes first, then x.
    const unsigned axis = along[0] > std::max(along[1], along[2]) ? 0 : along[1] > along[2] ? 1 : 2;
    const bool negative = !((axis == 0 ? z : axis == 1 ? x : y) > 0);
    const CVector2 seen[] = {{x, -y}, {-x, -y}, {-z, -y}, {z, -y}, {x, z}, {x, -z}};
    // Faces must come in the order +z, -z, +x, -x, +y, -y. Direction (2, 1, -4) is longest along z
    // and negative there, so it takes face 1 and (-2, -1) / 4, which maps to (0.25, 0.375).
    const unsigned face = 2 * axis + negative;
    // For the zero vector this divides 0 by 0; Neighbours turns the NaN into texel 0.
    return faces[face].sample({(seen[face].x / along[axis] + 1) / 2, (seen[face].y / along[axis] + 1) / 2});
}

}  // namespace renderer

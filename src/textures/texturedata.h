#pragma once

#include "norvane/base.h"

#include <comptr.h>
#include <d3d9.h>
#include <vector>

namespace renderer {

// A picture in main memory, for whoever needs its colours on the CPU: the bakers, for one.
class CTextureData {
public:
    // The colours of a surface, in whatever format it has them. Throws std::runtime_error when it cannot be read.
    explicit CTextureData(IDirect3DSurface9& surface);

    uint32_t width() const { return width_; }
    uint32_t height() const { return height_; }
    const std::vector<ColorRGBA>& texels() const { return texels_; }  // row by row, without padding

    // Blended from the nearest four texels. The picture reaches from 0 to 1, its first row at the top; outside, its
    // border goes on.
    ColorRGBA sample(const CVector2& position) const;

private:
    uint32_t width_, height_;
    std::vector<ColorRGBA> texels_;
};

// What is seen in that direction, whatever its length, from the middle of a cube with the sides +Z, -Z, +X, -X, +Y, -Y.
ColorRGBA sampleCube(const std::vector<CTextureData>& faces, const CVector3& direction);

// The six sides of a cube texture.
class CTextureDataCube {
public:
    // In the order of `sampleCube`. Throws std::runtime_error unless all are squares of one size.
    using Faces = ComPtr<IDirect3DSurface9>[6];
    explicit CTextureDataCube(const Faces& faces);

    ColorRGBA sample(const CVector3& direction) const { return sampleCube(faces_, direction); }

    const std::vector<CTextureData>& faces() const { return faces_; }

private:
    std::vector<CTextureData> faces_;
};

}  // namespace renderer

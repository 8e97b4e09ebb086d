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

// The six sides of a cube.
class CTextureDataCube {
public:
    // The sides +Z, -Z, +X, -X, +Y, -Y. Throws std::runtime_error unless all are squares of one size.
    using Faces = ComPtr<IDirect3DSurface9>[6];
    explicit CTextureDataCube(const Faces& faces);

    // What is seen from the middle in that direction, whatever its length.
    ColorRGBA sample(const CVector3& direction) const;

    const std::vector<CTextureData>& faces() const { return faces_; }

private:
    std::vector<CTextureData> faces_;
};

}  // namespace renderer

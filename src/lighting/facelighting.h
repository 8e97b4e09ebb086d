#pragma once

#include "lighting/lightmaptype.h"

#include <memory>
#include <vector>

namespace renderer {

// The texels of one face while its light is baked. The face lies flat in a raster of its own.
class CFaceLighting {
public:
    // The corners are in texels on the plane of the face. It is stretched to `minSize` texels each way. Throws "too
    // thin triangle" for one that has no shape.
    CFaceLighting(const std::array<CVector2, 3>& corners, float minSize);

    const std::array<CVector2, 3>& corners() const { return corners_; }
    uint32_t width() const { return width_; }
    uint32_t height() const { return height_; }
    // A byte for each texel, row by row: set once the texel is lit.
    std::span<uint8_t> coverage() { return coverage_; }
    // Made when it is first asked for.
    TexelLighting& getTexel(uint32_t row, uint32_t column);

private:
    std::array<CVector2, 3> corners_;
    uint32_t width_ = 0, height_ = 0;
    std::vector<std::unique_ptr<TexelLighting>> texels_;
    std::vector<uint8_t> coverage_;
};

}  // namespace renderer

#include "effects/renderchunks.h"

#include <numbers>

namespace renderer {

CObb3D CGeomClipperSphere::getBox(const CMatrix& matrix) const {
    // Its axes stay those of the space, so that it is large enough for any rotation.
    const float extent = radius_ * std::numbers::sqrt3_v<float>;
    return {transformPoint(center_, matrix), {extent, extent, extent}};
}

}  // namespace renderer

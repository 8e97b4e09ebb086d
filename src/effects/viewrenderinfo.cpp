/*
 * Sets up a view, inverting its matrix once so that the eye and the axes can be read from rows.
 */
#include "effects/viewrenderinfo.h"

#include "foundation/math.h"

namespace renderer {

// Both sizes become floats before the division; as integers, 1920 by 1080 would give 1.
CViewRenderInfo::CViewRenderInfo(const IRenderedScene& scene, const CMatrix& view, const CMatrix4& viewProjection,
                                 const Lens& lens, uint32_t width, uint32_t height)
    : scene(scene),
      view(view),
      inverseView(invertAffineMatrix(view)),
      viewProjection(viewProjection),
      openViewProjection(viewProjection),
      lens(lens),
      width(width),
      height(height),
      aspect(static_cast<float>(width) / static_cast<float>(height)) {}

}  // namespace renderer

#pragma once

#include "norvane/geometry.h"
#include "scene/geometryview.h"

namespace renderer {

// The part of a geometry that makes it see-through as a whole: its surfaces are drawn by themselves, then laid over the
// picture.
class CGeomTransparency : public IGeomTransparency, IRenderNormalCallback {
public:
    float getTransparency() final { return transparency_; }
    void setTransparency(float transparency) final;
    float getOpacity() const { return 1 - transparency_; }
    bool isOpaque() const { return transparency_ < 0.001f; }

    // For the geometry's views, unless it is opaque: queues it as one entry of what is seen through.
    void submit(CGeometryView& geometryView, IRenderChunkView& chunk, CScenePassQueue& queue);

protected:
    // Queues them as if they were opaque.
    virtual void submitOpaque(CGeometryView& geometryView, CScenePassQueue& queue, CViewRenderInfo& view) = 0;
    virtual CObb3D getBox() = 0;  // in the world

private:
    void draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void* data, SCENE_RENDER_STAT* statistics) override;

    float transparency_ = 0;
};

}  // namespace renderer

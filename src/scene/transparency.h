#pragma once

#include "norvane/geometry.h"
#include "scene/geometryview.h"

namespace renderer {

// The part of a geometry that makes it see-through as a whole: it is drawn by itself, then laid over the picture.
class CGeomTransparency : public IGeomTransparency, IRenderNormalCallback {
public:
    float getTransparency() final { return transparency_; }
    void setTransparency(float transparency) final;
    bool isOpaque() const { return transparency_ == 0; }

    // For the geometry's views: queues it as it is, or as one entry of what is seen through.
    void submit(CGeometryView& geometryView, IRenderChunkView& chunk, CScenePassQueue& queue, CViewRenderInfo& view);

protected:
    // Queues the materials.
    virtual void submitOpaque(CGeometryView& geometryView, CScenePassQueue& queue, CViewRenderInfo& view) = 0;
    virtual CObb3D getBox() = 0;  // in the world

private:
    void draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void* data, SCENE_RENDER_STAT* statistics) override;

    float transparency_ = 0;
};

}  // namespace renderer

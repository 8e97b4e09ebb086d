#pragma once

#include "core/internalresources.h"
#include "scene/geometrybase.h"
#include "scene/scene.h"
#include "scene/scenes.h"
#include "scene/sceneview.h"
#include "scene/transparency.h"
#include "scene/visibilityobjects.h"

#include <vector>

// Boxes of plain colours, which a scene draws as one geometry. They need no materials.
class BoxGeometry final : public renderer::CGeometryBase<renderer::IGeometry>, public renderer::CGeomTransparency {
public:
    using CGeometryImpl::id;

    struct Box {
        CAabb3D place;
        ColorRGBA color;
    };

    BoxGeometry(renderer::Scenes& scenes, std::vector<Box> boxes);

    std::vector<Box> boxes;
    int passes = 1;      // further ones add the same light
    bool bends = false;  // it stands in the R-buffer alone
    renderer::Scenes& scenes;

    void* query(uint32_t wanted) override;
    std::unique_ptr<renderer::CGeometryView> createView(renderer::CSceneView& view) override;
    bool supportsForeground() const override { return true; }
    bool supportsBackground() const override { return true; }
    void sceneChanged(renderer::CScene* previous) override;

private:
    class View;

    void submitOpaque(renderer::CGeometryView& geometryView, renderer::CScenePassQueue& queue,
                      renderer::CViewRenderInfo& view) override;
    CObb3D getBox() override;

    // In the normal layer, where it is drawn only while it is in view.
    std::unique_ptr<renderer::CGeomEntity> entity_;
    std::unique_ptr<renderer::CVisObjBox> visibility_;
};

#pragma once

#include "boxgeometry.h"
#include "scenekit.h"

// With boxes in the scene. At first the camera stands at the origin and looks along +z.
struct FrameKit : SceneKit {
    using SceneKit::SceneKit;

    BoxGeometry& add(std::vector<BoxGeometry::Box> boxes, renderer::IScene::Layer layer = renderer::IScene::normal) {
        auto* const geometry = new BoxGeometry(scenes, std::move(boxes));  // ends with the scene
        EXPECT_TRUE(scene->addGeometry(static_cast<renderer::IGeometry*>(geometry), layer));
        return *geometry;
    }
};

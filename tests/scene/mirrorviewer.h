#pragma once

#include "norvane/scene.h"
#include "scene/sceneview.h"

// Somebody who shows the picture of a scene render all over the screen, while it is visible.
struct MirrorViewer : renderer::ISceneRenderUser {
    bool isVisible() override { return visible; }
    CObb3D getWorldBox() override { return box; }
    uint32_t getLayer() override { return layer; }
    bool visible = true;
    CObb3D box = {{0, 0, 10}, {50, 50, 1}};
    uint32_t layer = renderer::IScene::normal;
};

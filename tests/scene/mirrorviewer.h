#pragma once

#include "scene/sceneview.h"

// Somebody who shows the picture of a scene render all over the screen, while it is visible.
struct MirrorViewer : renderer::ISceneRenderUser {
    bool isVisible() override { return visible; }
    CObb3D getWorldBox() override { return {{0, 0, 10}, {50, 50, 1}}; }
    bool visible = true;
};

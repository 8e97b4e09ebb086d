#pragma once

#include "effects/renderqueue.h"
#include "norvane/scene.h"
#include "shaders/shaders.h"

namespace renderer {

class CRootSceneView;
struct SceneFrame;

// Bends the finished picture where materials, particles or the host say so, by the pattern of the scene.
class CRBufferPass {
public:
    explicit CRBufferPass(Shaders& shaders);

    // Before anything is drawn: whether there will be something to bend it by.
    void prepare(const CRootSceneView& view);
    void render(const CRootSceneView& view, SceneFrame& frame, ISceneView::IRenderCallback* callback);
    void releaseTargets() { picture_.reset(); }

private:
    void drawLayer(const CRootSceneView& view, IScene::Layer layer, CViewRenderInfo& camera,
                   SCENE_RENDER_STAT* statistics);
    void drawBuffer(const CRootSceneView& view, SceneFrame& frame, ISceneView::IRenderCallback* callback);

    Core& core_;
    std::shared_ptr<const CStaticPixelShader> shader_;  // null when the content has none: there is no such pass then
    ComPtr<IDirect3DTexture9> picture_;                 // what is bent; null without a pattern
    CRenderQueueSimple queue_;
};

}  // namespace renderer

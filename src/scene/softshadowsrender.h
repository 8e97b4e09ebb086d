#pragma once

#include "effects/scenepassqueue.h"
#include "shaders/shaders.h"

namespace renderer {

class CRootSceneView;
struct SceneFrame;

// What gives their depth to the normal layer and to the foreground, by IScene::Layer.
using LayerQueues = std::array<CScenePassQueue, 2>;

// Softens the finished picture of a view's shadows: blurs it, but never across the edge of an object. For that it draws
// the depth of everything once more, as a texture.
class CSoftShadowsRender {
public:
    explicit CSoftShadowsRender(Shaders& shaders);

    // False when there are none: the shadows stay sharp.
    bool prepare(const D3DSURFACE_DESC& view);
    // With the view's depth on the device. Nothing outside of the area is in shadow.
    void render(const CRootSceneView& view, SceneFrame& frame, const RECT& area, LayerQueues& depths);
    void releaseTargets();

private:
    struct Step {
        std::shared_ptr<const CStaticPixelShader> shader;
        IDirect3DTexture9* source;
        IDirect3DTexture9* target;
        RECT area;
    };

    void drawDepth(const CRootSceneView& view, SceneFrame& frame, const RECT& area, LayerQueues& depths);
    void blur(const Step& step);

    Core& core_;
    std::shared_ptr<const CStaticPixelShader> blurX_, blurY_;
    CRenderQueueSimple2 queue_;
    ComPtr<IDirect3DTexture9> depth_;    // along the view, in the world
    ComPtr<IDirect3DTexture9> blurred_;  // along x
    ComPtr<IDirect3DSurface9> zBuffer_;  // without samples; null where the view's own has none
};

}  // namespace renderer

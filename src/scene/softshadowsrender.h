#pragma once

#include "effects/scenepassqueue.h"
#include "shaders/shaders.h"

namespace renderer {

class CRootSceneView;
struct SceneFrame;

// Softens the finished picture of a view's shadows: blurs it, but never across the edge of an object. For that it draws
// the depth of everything once more, as a texture.
class CSoftShadowsRender {
public:
    explicit CSoftShadowsRender(Shaders& shaders);

    // False when there are none: the shadows stay sharp.
    bool prepare(const D3DSURFACE_DESC& view);
    // With the view's depth on the device. Nothing outside of the area is in shadow.
    void render(const CRootSceneView& view, SceneFrame& frame, const RECT& area);
    void releaseTargets();

private:
    struct Step {
        std::shared_ptr<const CStaticPixelShader> shader;
        IDirect3DTexture9* source;
        IDirect3DTexture9* target;
        RECT area;
    };

    void drawDepth(const CRootSceneView& view, SceneFrame& frame, const RECT& area);
    void blur(const Step& step);

    Core& core_;
    std::shared_ptr<const CStaticPixelShader> blurX_, blurY_;
    CRenderQueueSimple2 queue_;
    CScenePassQueue seen_;               // things with holes
    ComPtr<IDirect3DTexture9> depth_;    // along the view, in the world
    ComPtr<IDirect3DTexture9> blurred_;  // along x
    ComPtr<IDirect3DSurface9> zBuffer_;  // without samples; null where the view's own has none
};

}  // namespace renderer

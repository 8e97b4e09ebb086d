#pragma once

#include "effects/scenepassqueue.h"
#include "geomath/viewfrustum.h"
#include "scene/scenerender.h"
#include "scene/sceneview.h"

namespace renderer {

class CRootSceneView;
struct SceneFrame;

// What a mirror, a surface of water or a window shows: the scene from another side, drawn in a simpler way.
class CSRView final : public CSceneView {
public:
    // What materials do with the picture.
    struct Use {
        bool isBent;       // they read beside the place: the picture shows a little more than the view
        bool isRefracted;  // it is seen through the plane, not thrown back by it
    };

    CSRView(CRootSceneView& parent, const Use& use);
    ~CSRView() override;

    // `area` is where the picture shows on the view's screen.
    void render(SceneFrame& frame, const CSceneRender& sceneRender, const CSceneRender::Targets& targets,
                const ScreenRect& area);

    // Further mirrors, shadows and fogs are not seen in a mirror.
    ISceneRenderInst* getSceneRenderInst(uint32_t identifier, uint32_t uses, ISceneRenderUser& user) override;
    IDirect3DBaseTexture9* getShadowBufferTexture() override;
    bool mayHaveShadows(const CObb3D&) const override { return false; }
    FogDepthTarget getFogDepthTarget() override { return {}; }
    void renderFogVolume(const FogVolume&, CRenderQueueSimple&, CViewRenderInfo&) override {}
    IDirect3DPixelShader9* getFogShader() override { return nullptr; }

private:
    CViewRenderInfo aim(const CSceneRender& sceneRender, const D3DSURFACE_DESC& target);
    void look(const CViewRenderInfo& info, const CSceneRender& sceneRender, const std::optional<ScreenRect>& area);
    void draw(CViewRenderInfo& info, SCENE_RENDER_STAT* statistics);

    CRootSceneView& parent_;
    Core& core_;
    Use use_;
    CMatrix4 projection_;  // without the near plane that cuts off what is behind the mirror
    CScenePassQueue queue_;
};

}  // namespace renderer

#pragma once

#include "core/surface.h"
#include "scene/camera.h"
#include "scene/hdrrender.h"
#include "scene/planarviews.h"
#include "scene/postprocess.h"
#include "scene/rbufferpass.h"
#include "scene/scene.h"
#include "scene/sceneview.h"
#include "scene/shadowpass.h"

namespace renderer {

// One frame, as all its passes see it.
struct SceneFrame {
    CViewRenderInfo main, foreground;
    ColorRGB clearColor;
    SCENE_RENDER_STAT* statistics;  // may be null
    bool hasForeground = false, hasBackground = false;
};

class ViewCamera final : public CCamera {
    using CCamera::CCamera;
    void onChanged() override {}  // each frame reads all of it
};

// What a host looks at: one camera, one target, and everything that a frame needs between them. Each pass of the frame
// is a file of its own, and an object here where it keeps something from frame to frame.
class CRootSceneView final : public CSceneView, public ISceneView, private IDiscardable {
public:
    struct Targets {              // all of the surface's size
        ViewTarget screenBuffer;  // shadows in alpha; then what bends the picture
        ViewTarget layer;         // what is drawn by itself, before it is laid over the picture
        ComPtr<IDirect3DSurface9> layerDepth;
        ComPtr<IDirect3DSurface9> foregroundDepth;
    };

    // Throws std::runtime_error when a shader is missing.
    CRootSceneView(CScene& scene, ITargetSurface& surface, const HdrSettings* hdr);
    ~CRootSceneView() override;

    ITargetSurface& surface() const { return surface_; }
    // Of the surface's colours; nothing while the device is lost.
    D3DSURFACE_DESC describeSurface() const;
    CCamera& camera() { return camera_; }
    const Targets& targets() const { return targets_; }
    // For what is drawn by itself.
    CScenePassQueue& layerQueue() { return layerQueue_; }

    template <typename Visit>
    void forEachGeometry(IScene::Layer layer, Visit&& visit) const {
        for (const Shown& shown : shown_)
            if (shown.layer == layer) visit(*shown.geometry);
    }

    // What happens to the scene.
    void addGeometry(CGeometryImpl& geometry) override;
    void removeGeometry(uint32_t index) override;
    CPlanarViews& planarViews() { return planarViews_; }
    void leaveScene();  // the scene ends before the view

    // CSceneView
    ISceneRenderInst* getSceneRenderInst(uint32_t identifier, uint32_t uses, ISceneRenderUser& user) override;
    IDirect3DBaseTexture9* getShadowBufferTexture() override;
    bool mayHaveShadows(const CObb3D& box) const override { return shadows_.mayReach(box); }

    // IEffectSceneView
    FogDepthTarget getFogDepthTarget() override;
    void renderFogVolume(const FogVolume& fog, CRenderQueueSimple& queue, CViewRenderInfo& view) override;
    IDirect3DPixelShader9* getFogShader() override;

    // ISceneView
    void* query(uint32_t wanted) override;
    void release() override;
    IScene* getScene() override { return scene_; }
    ICamera* getCamera() override { return &camera_; }
    ICamera* getForegroundCamera() override { return &foregroundCamera_; }
    ITargetSurface* getSurface() override { return &surface_; }
    bool render(const ColorRGB& clearColor, IImage* background, bool wireframe, SCENE_RENDER_STAT* statistics,
                IRenderCallback* callback) override;
    ShadowMode getShadowMode() override { return shadowMode_; }
    void setShadowMode(ShadowMode mode) override { shadowMode_ = mode; }
    void setPostProcess(IImageComposer* composer) override { postProcess_.setComposer(composer); }
    void setPostProcessParameters(const IC_PARAMS& values) override { postProcess_.setParameters(values); }
    IShaderConstants* getHDRConstants(uint32_t step) override { return hdr_ ? hdr_->constants(step) : nullptr; }

private:
    void discard() override;
    void restore() override;

    CViewRenderInfo describeView(CCamera& camera) const;

    // The passes of a frame that keep nothing
    void prepare(SceneFrame& frame);
    void drawBackdrop(const SceneFrame& frame, IImage* background);
    void drawLayers(SceneFrame& frame, IRenderCallback* callback);
    void drawLayer(IScene::Layer layer, CViewRenderInfo& camera, SCENE_RENDER_STAT* statistics,
                   const std::function<void()>& host = nullptr);

    Core& core_;
    ITargetSurface& surface_;
    ViewCamera camera_, foregroundCamera_;
    std::unique_ptr<CHDRRender> hdr_;  // null without
    Targets targets_;
    std::shared_ptr<const CStaticPixelShader> fogShader_;
    ShadowMode shadowMode_ = ShadowMode::sharp;
    bool isDrawing_ = false;
    std::array<CScenePassQueue, 3> layers_;  // by IScene::Layer
    CScenePassQueue layerQueue_;
    CShadowPass shadows_;
    CPlanarViews planarViews_;
    CRBufferPass rBuffer_;
    CPostProcess postProcess_;
    DiscardableRegistration registration_;
};

}  // namespace renderer

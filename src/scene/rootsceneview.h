#pragma once

#include "core/surface.h"
#include "scene/camera.h"
#include "scene/scene.h"
#include "scene/sceneview.h"

namespace renderer {

// What a host looks at: one camera, one target, and everything that a frame needs between them. Each pass of the frame
// is a file of its own, and an object here where it keeps something from frame to frame.
class CRootSceneView final : public CSceneView, public ISceneView, private IDiscardable {
public:
    struct Targets {                                   // all of the surface's size
        ComPtr<IDirect3DTexture9> screenBuffer;        // shadows in alpha; then what bends the picture
        ComPtr<IDirect3DSurface9> multisampledBuffer;  // drawn into instead, where the view has samples
        ComPtr<IDirect3DSurface9> foregroundDepth;
    };

    CRootSceneView(CScene& scene, ITargetSurface& surface, const HdrSettings* hdr);
    ~CRootSceneView() override;

    ID3DSurface& surface() const { return surface_; }
    CCamera& camera() { return *camera_; }
    const Targets& targets() const { return targets_; }

    // CSceneView
    ISceneRenderInst* getSceneRenderInst(uint32_t identifier, uint32_t uses, ISceneRenderUser& user) override;
    IDirect3DBaseTexture9* getShadowBufferTexture() override;

    // ISceneView
    void* query(uint32_t wanted) override;
    IScene* getScene() override { return &scene_; }
    ICamera* getCamera() override { return camera_.get(); }
    ICamera* getForegroundCamera() override { return foregroundCamera_.get(); }
    ITargetSurface* getSurface() override;
    bool render(const ColorRGB& clearColor, IImage* background, bool wireframe, SCENE_RENDER_STAT* statistics,
                IRenderCallback* callback) override;
    ShadowMode getShadowMode() override { return shadowMode_; }
    void setShadowMode(ShadowMode mode) override { shadowMode_ = mode; }
    void setPostProcess(IImageComposer* composer) override;
    void setPostProcessParameters(const IC_PARAMS& values) override;
    IShaderConstants* getHDRConstants(uint32_t step) override;

private:
    void discard() override;
    void restore() override;

    ID3DSurface& surface_;
    std::unique_ptr<CCamera> camera_, foregroundCamera_;
    Targets targets_;
    ShadowMode shadowMode_ = ShadowMode::sharp;
};

}  // namespace renderer

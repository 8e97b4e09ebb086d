#pragma once

#include "effects/renderchunks.h"
#include "scene/geometryview.h"

#include <memory>
#include <vector>

namespace renderer {

class CScene;
class CVisibilitySystem;
struct ILightReceiverView;

// Who shows a picture of the scene on a surface of its own: the scene renders it only while somebody is seen.
struct ISceneRenderUser {
    virtual bool isVisible() = 0;
    virtual CObb3D getWorldBox() = 0;

protected:
    ~ISceneRenderUser() = default;
};

// The pictures that a view has of one scene render.
struct ISceneRenderInst : IGeneric {
    virtual IDirect3DTexture9* getTexture(uint32_t use) = 0;  // 1, 2 or 4; null without one
};

// A picture of a scene in the making: what the host sees, or what a mirror in it shows.
class CSceneView : public IEffectSceneView {
public:
    virtual ~CSceneView();

    CScene& scene() const { return scene_; }
    const CVisibilitySystem& visibility() const { return *visibility_; }

    // `uses` are joined bits of `ISceneRenderInst::getTexture`. The caller releases it, before the view ends.
    virtual ISceneRenderInst* getSceneRenderInst(uint32_t identifier, uint32_t uses, ISceneRenderUser& user) = 0;
    // Shadows on the screen, in alpha. Never null.
    virtual IDirect3DBaseTexture9* getShadowBufferTexture() = 0;

protected:
    CSceneView(CScene& scene, std::unique_ptr<CVisibilitySystem> visibility);

    CScene& scene_;
    std::unique_ptr<CVisibilitySystem> visibility_;
    std::vector<std::unique_ptr<CGeometryView>> geometryViews_;  // in the order of the scene's geometries
};

}  // namespace renderer

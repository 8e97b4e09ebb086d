#pragma once

#include "effects/renderchunks.h"
#include "scene/geometryview.h"

#include <memory>
#include <vector>

namespace renderer {

class CGeometryImpl;
class CScene;
class CVisibilitySystem;
struct ILightReceiverView;

// Whoever shows a picture of the scene on a surface of its own: the scene renders it only while somebody is seen.
struct ISceneRenderUser {
    virtual bool isVisible() = 0;
    virtual CObb3D getWorldBox() = 0;
    virtual uint32_t getLayer() = 0;  // an IScene::Layer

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
    CSceneView(const CSceneView&) = delete;
    CSceneView& operator=(const CSceneView&) = delete;

    CScene& scene() const { return *scene_; }
    const CVisibilitySystem& visibility() const { return *visibility_; }

    // `uses` are joined bits of `ISceneRenderInst::getTexture`. The caller releases it, before the view ends.
    virtual ISceneRenderInst* getSceneRenderInst(uint32_t identifier, uint32_t uses, ISceneRenderUser& user) = 0;
    // Shadows on the screen, in alpha. Never null.
    virtual IDirect3DBaseTexture9* getShadowBufferTexture() = 0;
    virtual bool mayHaveShadows(const CObb3D& box) const = 0;  // of these, on something in this box

    // The scene's list of geometries has a new one at its end, or one less.
    virtual void addGeometry(CGeometryImpl& geometry);
    virtual void removeGeometry(uint32_t index);

protected:
    CSceneView(CScene& scene, std::unique_ptr<CVisibilitySystem> visibility);

    // Geometries may ask the whole view for something as soon as they have a part in it, and until that ends. So each
    // leaf of this class calls these last when it begins, and first when it ends.
    void addAllGeometries();
    void removeAllGeometries() { geometryViews_.clear(); }

    // What is hidden is not touched again in this frame.
    struct Shown {
        CGeometryView* geometry;
        uint32_t layer;
    };
    void findShown();

    CScene* scene_;  // null when it has ended before its view
    std::unique_ptr<CVisibilitySystem> visibility_;
    std::vector<std::unique_ptr<CGeometryView>> geometryViews_;  // in the order of the scene's geometries
    std::vector<Shown> shown_;                                   // in the same order
};

// Adds what was drawn to the statistics, if there are any.
void countDraws(const CViewRenderInfo& view, SCENE_RENDER_STAT* statistics);

}  // namespace renderer

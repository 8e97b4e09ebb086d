#pragma once

#include "core/instancearray.h"
#include "effects/effect.h"
#include "scene/geometryview.h"
#include "scene/sceneobjects.h"
#include "scene/sceneview.h"
#include "scene/transparency.h"

namespace renderer {

// A geometry on which light and shadows fall, in one view of its scene. The geometry keeps a list of its views, which
// they enter and leave by themselves.
class CLitGeometryView : public CGeometryView, public ILightReceiverView {
public:
    using List = std::vector<CLitGeometryView*>;

    CLitGeometryView(CSceneView& sceneView, List& list);
    ~CLitGeometryView() override;

    // The one that belongs to a view of the scene, or null.
    static CLitGeometryView* find(const List& list, const CSceneView& sceneView);

    bool isInForeground() final;

private:
    List& list_;
};

// One that the effects of its materials draw. Each kind of geometry says which materials have something to show; what
// is done with them in the passes of a frame is the same for all.
//
// Only these views are given to materials.
class CMaterialGeometryView : public CLitGeometryView, public IMaterialRenderChunkView {
public:
    // A material on the geometry, with the box around its faces in the world.
    struct Part {
        CEffectInstance& effect;
        CObb3D box;
    };

    using CLitGeometryView::CLitGeometryView;

    void submitOpaque(CScenePassQueue& queue, CViewRenderInfo& view);
    // For entry `entry` of the geometry's scene-render list; null without one.
    virtual IDirect3DBaseTexture9* getSceneRenderTexture(uint32_t /*entry*/, uint32_t /*use*/) { return nullptr; }

    // CGeometryView
    bool isShown() final { return isReceiving(); }
    void setCamera(CViewRenderInfo& view) final;
    void render(CScenePassQueue& queue, CViewRenderInfo& view) final;
    void renderDepth(CScenePassQueue& queue, CViewRenderInfo& view) final;
    void renderFogVolume(const FogVolume& fog, CRenderQueueSimple& queue, CViewRenderInfo& view) final;
    void renderShadowReceiver(CRenderQueueSimple2& queue, CViewRenderInfo& view) final;
    void renderRBuffer(CRenderQueueSimple& queue, CViewRenderInfo& view) final;

    // IMaterialRenderChunkView
    IEffectSceneView& getSceneView() final;
    bool getWorldMatrix(CMatrix* matrix) final;
    const CMatrix4& getWorldViewProjection() final { return worldViewProjection_; }
    ColorRGB getLightingColor() final { return lightingColor_; }
    IDirect3DBaseTexture9* getSceneImage() final;
    bool mayHaveShadows(const CObb3D& part) final;
    Fog getFog() final;

    // ILightReceiverView
    bool isReceiving() final;
    bool stopsShadows() final;
    void setShadowed(bool shadowed) final { shadowed_ = shadowed; }
    void drawSecondDepth(CViewRenderInfo& view, const ShadowMapRecord& map) final;
    void drawShadow(CViewRenderInfo& view, CShadowReceiverGroup& shadows, bool adds) final;

protected:
    // What is seen; the same with materials that the host hides; and all but these, also where nobody sees it.
    enum class Faces : uint8_t { visible, withHidden, all };

    virtual CMatrix getWorld() const = 0;
    // Whether the scene's view sees anything of the geometry, provided that it is not switched off.
    virtual bool isInSight() const = 0;
    // What the lighting grid gives it in this frame.
    virtual ColorRGB findLightingColor() const { return {}; }
    virtual void collectParts(Faces faces, std::vector<Part>& parts) = 0;
    // Null for a geometry that is never seen through.
    virtual CGeomTransparency* getTransparency() = 0;
    virtual bool receivesFogVolumes() const { return true; }

private:
    bool isShownIn(const CViewRenderInfo& view);
    float getOpacity() { return getTransparency() ? getTransparency()->getOpacity() : 1; }
    bool isOpaque() { return !getTransparency() || getTransparency()->isOpaque(); }
    const std::vector<Part>& partsToDraw(Faces faces = Faces::visible);

    CMatrix4 worldViewProjection_;
    ColorRGB lightingColor_;
    bool shadowed_ = false;
    std::vector<Part> parts_;  // kept for its memory
};

// One of a geometry that can show scene renders: a mirror, water, a screen on the wall.
class CSceneRenderGeometryView : public CMaterialGeometryView, private ISceneRenderUser {
public:
    using CMaterialGeometryView::CMaterialGeometryView;

    // When the view is made, and after changes of the list or of what effects show of it.
    void updateSceneRenders(ISceneRenderList& list);
    IDirect3DBaseTexture9* getSceneRenderTexture(uint32_t entry, uint32_t use) final;

private:
    bool isVisible() final { return isReceiving(); }
    uint32_t getLayer() final;

    InstanceArray<ISceneRenderInst> sceneRenders_;
};

// The transparency of a geometry with such views.
class CMaterialTransparency : public CGeomTransparency {
protected:
    void submitOpaque(CGeometryView& geometryView, CScenePassQueue& queue, CViewRenderInfo& view) final {
        static_cast<CMaterialGeometryView&>(geometryView).submitOpaque(queue, view);
    }
};

}  // namespace renderer

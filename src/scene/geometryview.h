#pragma once

#include "effects/scenepassqueue.h"

namespace renderer {

class CGeometryImpl;
class CSceneView;

// A geometry in one view of its scene. In each frame, if it is shown there, it hears of the camera first, then it is
// asked for each pass, and queues what it has to show there.
class CGeometryView {
public:
    explicit CGeometryView(CSceneView& sceneView) : sceneView_(sceneView) {}
    virtual ~CGeometryView() = default;
    CGeometryView(const CGeometryView&) = delete;
    CGeometryView& operator=(const CGeometryView&) = delete;

    virtual CGeometryImpl& getGeometry() = 0;
    // Asked when the view knows what it sees.
    virtual bool isShown() { return true; }
    virtual void setCamera(CViewRenderInfo&) {}
    virtual void render(CScenePassQueue&, CViewRenderInfo&) {}
    virtual void renderDepth(CScenePassQueue&, CViewRenderInfo&) {}  // for shadows; nothing that is seen through
    virtual void renderFogVolume(const FogVolume&, CRenderQueueSimple&, CViewRenderInfo&) {}
    virtual void renderShadowReceiver(CRenderQueueSimple2&, CViewRenderInfo&) {}  // the depth that soft shadows keep to
    virtual void renderRBuffer(CRenderQueueSimple&, CViewRenderInfo&) {}

    CSceneView& sceneView() const { return sceneView_; }

private:
    CSceneView& sceneView_;
};

}  // namespace renderer

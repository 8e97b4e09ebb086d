/*
 * Draws the layers of a scene from back to front: background, normal, foreground. For each, the
 * geometries of the layer first fill its queue, which is then rendered. Depth is kept apart
 * between layers, so that a later layer covers an earlier one whatever the distances in them.
 */
#include "core/rendertargetstate.h"
#include "core/scopedrenderstate.h"
#include "effects/scopedqueue.h"
#include "scene/rootsceneview.h"

namespace renderer {

void CRootSceneView::drawLayer(IScene::Layer layer, CViewRenderInfo& camera, SCENE_RENDER_STAT* statistics,
                               const std::function<void()>& host) {
    CScenePassQueue& queue = layers_[layer];
    const ScopedQueue scope(queue);
    forEachGeometry(layer, [&](CGeometryView& geometry) { geometry.render(queue, camera); });
    const ScopedDepthBias bias(core_);
    queue.render(camera, statistics, host);
}

void CRootSceneView::drawLayers(SceneFrame& frame, IRenderCallback* callback) {
    constexpr DWORD depthAndStencil = D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL;
    IDirect3DDevice9& device = *core_.device();
    const bool wireframe = frame.main.isWireframe;

    if (frame.hasBackground) {
        drawLayer(IScene::background, frame.main, frame.statistics);
        device.Clear(0, nullptr, depthAndStencil, 0, 1, 0);  // everything else lies before it
    }
    // Set after the background is drawn, so wireframe does not reach that layer.
    const ScopedRenderState lines(device, D3DRS_FILLMODE, D3DFILL_WIREFRAME, D3DFILL_SOLID, wireframe);
    const auto drawHost = [&] {
        // The host draws while the normal layer is being rendered, so lines are switched off
        // around its call.
        const ScopedRenderState solid(device, D3DRS_FILLMODE, D3DFILL_SOLID, D3DFILL_WIREFRAME, wireframe);
        callback->drawNormal();
    };
    drawLayer(IScene::normal, frame.main, frame.statistics, callback ? std::function<void()>(drawHost) : nullptr);
    if (frame.hasForeground) {
        const CRenderTargetState depth(device);
        // A depth buffer of its own: clearing it leaves the depth of the normal layer as it was.
        device.SetDepthStencilSurface(targets_.foregroundDepth.get());
        device.Clear(0, nullptr, depthAndStencil, 0, 1, 0);
        drawLayer(IScene::foreground, frame.foreground, frame.statistics);
    }
}

}  // namespace renderer

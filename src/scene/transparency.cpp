/*
 * Draws a geometry that is see-through as a whole. submit() puts it into the sorted queue as a
 * single entry with this object as callback; when the entry is drawn, draw() copies the picture
 * into the view's layer, draws the surfaces there as if opaque, and blends the layer back with one
 * opacity. The surfaces hide each other by depth, so the geometry's inner faces don't shine
 * through its outer ones.
 */
#include "scene/transparency.h"

#include "core/rendertargetstate.h"
#include "core/scopedrenderstate.h"
#include "effects/scopedqueue.h"
#include "foundation/colors.h"
#include "scene/rootsceneview.h"
#include "scene/scenes.h"
#include "scene/screenarea.h"

#include <algorithm>

namespace renderer {

namespace {

// The geometry is drawn over a copy of the picture: where it is not, or only partly, the two are the same. It needs the
// depth of what is around it, too.
void startLayer(IDirect3DDevice9& device, const CRootSceneView::Targets& targets, const RECT& area) {
    ComPtr<IDirect3DSurface9> picture, depth;
    device.GetRenderTarget(0, picture.put());
    device.GetDepthStencilSurface(depth.put());
    const ComPtr<IDirect3DSurface9> layer = targets.layer.surface();
    device.SetRenderTarget(0, layer.get());
    // Neither depth surface is bound while the depth is copied; the layer's own is set once it is
    // filled.
    device.SetDepthStencilSurface(nullptr);
    device.EndScene();  // depth can be copied only between scenes
    device.StretchRect(picture.get(), &area, layer.get(), &area, D3DTEXF_NONE);
    // Color is copied only within the area, but Direct3D 9 copies depth only as a whole surface,
    // so there is no rectangle here.
    device.StretchRect(depth.get(), nullptr, targets.layerDepth.get(), nullptr, D3DTEXF_NONE);
    device.BeginScene();
    device.SetDepthStencilSurface(targets.layerDepth.get());
}

// Over the picture. The states afterwards are those of all that is seen through.
void blendLayer(Core& core, IDirect3DTexture9& layer, const RECT& area, const CViewRenderInfo& view, float opacity) {
    IDirect3DDevice9& device = *core.device();
    const RectF rect(Rect{area.left, area.top, area.right, area.bottom});
    // Leaves before any state is touched.
    if (!core.quads().fillScreenQuad({rect, rect, {view.width, view.height}})) return;
    core.stateBlocks().apply(StateGroup::transparencyBlend);
    const ScopedRenderState side(device, D3DRS_CULLMODE, D3DCULL_NONE, D3DCULL_CCW);
    const ScopedRenderState depth(device, D3DRS_ZENABLE, FALSE, TRUE);
    // Even in a wireframe view the quad has to be filled, or only its outline would bring the
    // layer back.
    const ScopedRenderState solid(device, D3DRS_FILLMODE, D3DFILL_SOLID, D3DFILL_WIREFRAME, view.isWireframe);
    const ScopedRenderState source(device, D3DRS_SRCBLEND, D3DBLEND_BLENDFACTOR, D3DBLEND_SRCALPHA);
    const ScopedRenderState behind(device, D3DRS_DESTBLEND, D3DBLEND_INVBLENDFACTOR, D3DBLEND_INVSRCALPHA);
    // The result is layer * opacity + picture * (1 - opacity). With an opacity of 0.25, a layer of
    // 0.8 over 0.4 gives 0.2 + 0.3 = 0.5; where nothing was drawn, both are equal and the picture
    // stays as it is.
    device.SetRenderState(D3DRS_BLENDFACTOR, toARGB(ColorRGBA{opacity, opacity, opacity, opacity}));
    device.SetPixelShader(core.internals().textureFpColor());
    device.SetTexture(0, &layer);
    core.quads().draw();
}

}  // namespace

void CGeomTransparency::setTransparency(float transparency) {
    // Keeps the opacity, which becomes the blend factor, between 0 and 1.
    transparency_ = std::clamp(transparency, 0.0f, 1.0f);
}

void CGeomTransparency::submit(CGeometryView& geometryView, IRenderChunkView& chunk, CScenePassQueue& queue) {
    // The entry carries a bare pointer to the geometry view, which must live until the queue has
    // been drawn.
    queue.sorted().addEntry(getBox(), chunk, *this, &geometryView);
}

void CGeomTransparency::draw(IRenderChunkView&, CViewRenderInfo& view, const void* data,
                             SCENE_RENDER_STAT* statistics) {
    auto& geometryView = *static_cast<CGeometryView*>(const_cast<void*>(data));
    auto& sceneView = static_cast<CRootSceneView&>(geometryView.sceneView());  // others never queue it
    const CRootSceneView::Targets& targets = sceneView.targets();
    const auto shown = projectObbScreenRect(view.viewProjection, getBox());
    const auto clipped = shown ? clipToScreen(*shown) : std::nullopt;
    // Without a place on the screen, or without a layer because the device refused it, the
    // geometry is left out.
    if (!clipped || !targets.layer.texture) return;
    const RECT area = toPixels(*clipped, view.width, view.height);

    // A queue apart from the sorted one, which is being drawn while this one is filled.
    CScenePassQueue& queue = sceneView.layerQueue();
    const ScopedQueue scope(queue);
    submitOpaque(geometryView, queue, view);
    // Saves both copies when there is nothing to draw.
    if (queue.isEmpty()) return;

    Core& core = sceneView.scene().scenes().core();
    IDirect3DDevice9& device = *core.device();
    {
        const CRenderTargetState picture(device);
        startLayer(device, targets, area);
        core.stateBlocks().apply(StateGroup::transparencyBegin);
        queue.render(view, statistics);
        // The blend reads the texture, so the samples have to be in it by then. The block ends
        // before the blend, which must draw into the picture again.
        targets.layer.resolve(device);
    }
    blendLayer(core, *targets.layer.texture, area, view, getOpacity());
}

}  // namespace renderer

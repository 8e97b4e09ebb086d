/*
 * Collects what geometries and the host draw into the screen buffer, then redraws the whole target
 * with a shader that reads this buffer, a copy of the picture and the scene's pattern. prepare
 * runs before the frame and leaves picture_ null when there is to be no pass; render runs when the
 * picture is finished and leaves it untouched if anything it needs is missing.
 */
#include "scene/rbufferpass.h"

#include "core/rendertargetstate.h"
#include "effects/scopedqueue.h"
#include "scene/rootsceneview.h"

namespace renderer {

CRBufferPass::CRBufferPass(Shaders& shaders)
    : core_(shaders.core()), shader_(shaders.staticShaders().createPixelShader("RBuffer")), queue_(core_) {}

void CRBufferPass::prepare(const CRootSceneView& view) {
    if (!shader_ || !view.scene().rBufferTexture()) return picture_.reset();
    if (picture_) return;
    const D3DSURFACE_DESC size = view.describeSurface();
    picture_ = createTargetTexture(core_, {"rbufferpass", 1}, size.Width, size.Height, D3DFMT_A8R8G8B8);
}

void CRBufferPass::drawLayer(const CRootSceneView& view, IScene::Layer layer, CViewRenderInfo& camera,
                             SCENE_RENDER_STAT* statistics) {
    const ScopedQueue queue(queue_);
    view.forEachGeometry(layer, [&](CGeometryView& geometry) { geometry.renderRBuffer(queue_, camera); });
    const ScopedDepthBias bias(core_);
    queue_.render(camera, statistics);
}

void CRBufferPass::drawBuffer(const CRootSceneView& view, SceneFrame& frame, ISceneView::IRenderCallback* callback) {
    IDirect3DDevice9& device = *core_.device();
    const CRenderTargetState target(device);
    const ViewTarget& buffer = view.targets().screenBuffer;
    device.SetRenderTarget(0, buffer.surface().get());
    // Only colour is cleared. The depth surface stays bound with its contents.
    device.Clear(0, nullptr, D3DCLEAR_TARGET, 0, 1, 0);
    {
        const ScopedStateGroup states(core_.stateBlocks(), StateGroup::blendMax);
        drawLayer(view, IScene::normal, frame.main, frame.statistics);
        if (frame.hasForeground) {
            // Foreground has a depth surface of its own; the main one is back before the host's
            // callback draws.
            const CRenderTargetState depth(device);
            device.SetDepthStencilSurface(view.targets().foregroundDepth.get());
            drawLayer(view, IScene::foreground, frame.foreground, frame.statistics);
        }
    }
    if (callback) callback->drawRBuffer();
    buffer.resolve(device);
}

void CRBufferPass::render(const CRootSceneView& view, SceneFrame& frame, ISceneView::IRenderCallback* callback) {
    const TextureSourcePtr& pattern = view.scene().rBufferTexture();  // the host may have taken it away meanwhile
    if (!picture_ || !pattern || !view.targets().screenBuffer.texture) return;
    pattern->prepare(TextureKind::flat);
    // Held by a reference of its own through drawBuffer. pattern refers to the scene's own
    // pointer, which the callback may change, so it is not used after this.
    const ComPtr patternTexture(pattern->getD3DTexture(TextureKind::flat));  // or do so in its callback
    if (!patternTexture) return;
    drawBuffer(view, frame, callback);

    IDirect3DDevice9& device = *core_.device();
    // Direct3D 9 cannot sample the target it draws into, so the shader reads the picture from this
    // copy.
    copyTarget(device, *picture_);
    const ScopedStateGroup states(core_.stateBlocks(), StateGroup::rBuffer);
    device.SetPixelShader(shader_->shader.get());
    device.SetTexture(0, view.targets().screenBuffer.texture.get());
    device.SetTexture(1, picture_.get());
    device.SetTexture(2, patternTexture.get());
    const TextureSize size = {frame.main.width, frame.main.height};
    core_.quads().fillFullTargetQuad(size, size);
    core_.quads().draw();
}

}  // namespace renderer

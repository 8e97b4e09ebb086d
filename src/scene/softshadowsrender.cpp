/*
 * Blurs the shadows of the screen buffer, guided by a texture with the depth of what is seen.
 * `prepare` must have succeeded before `render`, as it makes the targets that are used without
 * further tests. `render` draws the depth, then blurs along x into `blurred_` and along y back
 * into the screen buffer's texture. Each step covers the pixels that the next one reads.
 */
#include "scene/softshadowsrender.h"

#include "core/rendertargetstate.h"
#include "core/scopedrenderstate.h"
#include "effects/scopedqueue.h"
#include "scene/rootsceneview.h"

namespace renderer {

namespace {

constexpr LONG blurReach = 15;  // pixels, of the shaders

// The area with all around it that a blur brings in.
RECT grown(const RECT& area, LONG x, LONG y, const D3DSURFACE_DESC& size) {
    // Cut to the surface: with left at 10 and x at 15, the result starts at 0, not at -5.
    return {std::max(area.left - x, 0), std::max(area.top - y, 0),
            std::min(area.right + x, static_cast<LONG>(size.Width)),
            std::min(area.bottom + y, static_cast<LONG>(size.Height))};
}

void setTarget(IDirect3DDevice9& device, IDirect3DTexture9& texture) {
    ComPtr<IDirect3DSurface9> level;
    texture.GetSurfaceLevel(0, level.put());
    device.SetRenderTarget(0, level.get());
}

}  // namespace

CSoftShadowsRender::CSoftShadowsRender(Shaders& shaders) : core_(shaders.core()), queue_(core_) {
    // Without support the shaders stay null, and by that `prepare` turns down each call.
    if (!core_.isSoftShadowSupported()) return;
    blurX_ = shaders.staticShaders().createPixelShader("ShadowsBlurX");
    blurY_ = shaders.staticShaders().createPixelShader("ShadowsBlurY");
}

bool CSoftShadowsRender::prepare(const D3DSURFACE_DESC& view) {
    if (!blurX_ || !blurY_) return false;
    if (!depth_)
        depth_ = createTargetTexture(core_, {"rootsceneview", 1079}, view.Width, view.Height,
                                     core_.capabilities().softShadowFormat);
    if (!blurred_)
        blurred_ = createTargetTexture(core_, {"softshadowsrender", 84}, view.Width, view.Height, D3DFMT_A8R8G8B8);
    // The depth texture has one sample a pixel, and a depth buffer must match its target. So a
    // multisampled view needs a plain one here, while otherwise the buffer already bound will do.
    if (!zBuffer_ && view.MultiSampleType != D3DMULTISAMPLE_NONE) {
        D3DSURFACE_DESC plain = view;
        plain.MultiSampleType = D3DMULTISAMPLE_NONE;
        plain.MultiSampleQuality = 0;
        zBuffer_ = createDepthSurface(core_, {"softshadowsrender", 85}, plain);
        if (!zBuffer_) return false;
    }
    return depth_ && blurred_;
}

void CSoftShadowsRender::releaseTargets() {
    depth_.reset();
    blurred_.reset();
    zBuffer_.reset();
}

void CSoftShadowsRender::drawDepth(const CRootSceneView& view, SceneFrame& frame, const RECT& area,
                                   LayerQueues& depths) {
    constexpr float farAway = 10000;
    constexpr DWORD allChannels = 15;
    IDirect3DDevice9& device = *core_.device();
    setTarget(device, *depth_);
    const ScopedScissor scissor(device, area);
    // Drawn as a quad, since the colour of a Clear cannot go above 1. Pixels that no receiver
    // covers keep this distance.
    core_.quads().fillRects({}, {farAway, 0, 0, 0});
    if (zBuffer_) device.SetDepthStencilSurface(zBuffer_.get());
    for (const IScene::Layer layer : {IScene::normal, IScene::foreground}) {
        // Cleared for each layer, so the foreground covers what was drawn before, however near
        // that is. This takes the place of the split depth range.
        device.Clear(0, nullptr, D3DCLEAR_ZBUFFER, 0, 1, 0);
        const ScopedQueue scope(queue_);
        view.forEachGeometry(layer,
                             [&](CGeometryView& geometry) { geometry.renderShadowReceiver(queue_, frame.main); });
        queue_.main().render(frame.main, frame.statistics);
        if (queue_.alphaTested().isEmpty()) continue;
        // What has holes: first where one sees it, then how far away that is.
        {
            const ScopedAlphaTest test(device);
            const ScopedRenderState noColors(device, D3DRS_COLORWRITEENABLE, 0, allChannels);
            // This queue was filled by the shadow pass and must still be full. It writes depth
            // where the texture has no holes, so that the draw below can find the visible
            // surfaces.
            depths[layer].bucket(CScenePassQueue::alphaTested).render(frame.main, frame.statistics);
        }
        queue_.alphaTested().render(frame.main, frame.statistics);
    }
}

void CSoftShadowsRender::blur(const Step& step) {
    IDirect3DDevice9& device = *core_.device();
    setTarget(device, *step.target);
    const ScopedScissor scissor(device, step.area);
    device.SetTexture(0, step.source);
    device.SetPixelShader(step.shader->shader.get());
    core_.quads().draw();
}

void CSoftShadowsRender::render(const CRootSceneView& view, SceneFrame& frame, const RECT& area, LayerQueues& depths) {
    IDirect3DDevice9& device = *core_.device();
    const CRenderTargetState target(device);
    const D3DSURFACE_DESC size = view.describeSurface();
    drawDepth(view, frame, grown(area, 2 * blurReach, 2 * blurReach, size), depths);

    device.SetDepthStencilSurface(nullptr);
    const TextureSize pixels = {size.Width, size.Height};
    // Filled after `drawDepth`, which uses the same quads. Both blurs draw this one quad, and
    // their scissors choose the part. On failure the shadows stay unblurred.
    if (!core_.quads().fillFullTargetQuad(pixels, pixels)) return;
    const ScopedStateGroup states(core_.stateBlocks(), StateGroup::softShadowsBlur);
    const CVector4 texel = {1 / static_cast<float>(size.Width), 1 / static_cast<float>(size.Height)};
    device.SetPixelShaderConstantF(0, &texel.x, 1);
    device.SetTexture(1, depth_.get());
    IDirect3DTexture9* const shadows = view.targets().screenBuffer.texture.get();
    // Two textures take turns, as none can be read while it is the target. For rows 100 to 200,
    // the last step writes 85 to 215 and reads 15 further, so this one must write 70 to 230.
    // Sideways, 15 is enough here.
    blur({blurX_, shadows, blurred_.get(), grown(area, blurReach, 2 * blurReach, size)});
    blur({blurY_, blurred_.get(), shadows, grown(area, blurReach, blurReach, size)});
}

}  // namespace renderer

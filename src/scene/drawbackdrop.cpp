/*
 * Fills a view with what lies behind its scene: the clear colour, then an optional image stretched
 * over the whole view, then the sky box. Later steps paint over earlier ones, so their order
 * matters. Without a background the image step is skipped.
 */
#include "core/scopedrenderstate.h"
#include "foundation/colors.h"
#include "scene/rootsceneview.h"
#include "textures/renderimage.h"

namespace renderer {

namespace {

// Its colours have been multiplied by its alpha.
void drawImage(Core& core, CRImageImpl& image, bool hasAlpha, const CViewRenderInfo& view) {
    image.prepare();
    const ComPtr<IDirect3DTexture9> texture = image.getD3DTexture();
    if (!texture) return;
    D3DSURFACE_DESC size;
    texture->GetLevelDesc(0, &size);
    // The view's rectangle takes the whole of level 0, whatever the proportions of either.
    if (!core.quads().fillScreenQuad({{view.width, view.height}, {size.Width, size.Height}, {size.Width, size.Height}}))
        return;
    IDirect3DDevice9& device = *core.device();
    const ScopedStateGroup states(core.stateBlocks(), StateGroup::skyBox);
    const ScopedRenderState blend(device, D3DRS_ALPHABLENDENABLE, TRUE, FALSE, hasAlpha);
    // At an alpha of 0.25 three quarters of what is behind remain.
    const ScopedRenderState behind(device, D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA, D3DBLEND_ONE, hasAlpha);
    device.SetPixelShader(core.internals().textureColor());
    device.SetTexture(0, texture.get());
    core.quads().draw();
}

}  // namespace

void CRootSceneView::drawBackdrop(const SceneFrame& frame, IImage* background) {
    core_.device()->Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, toARGB(frame.clearColor),
                          1, 0);
    if (background) drawImage(core_, *queryInterface<CRImageImpl>(background), background->hasAlpha(), frame.main);
    scene_->skyBox().render(camera_.viewMatrix(), camera_.infiniteProjection(), camera_.getNear(), false);
}

}  // namespace renderer

/*
 * Queues the one pass that writes how a surface bends the picture. At full opacity the pass draws
 * itself; a fading surface is queued with this instance as callback, and draw then weakens it by a
 * blend factor.
 */
#include "effects/effectinstrbuffer.h"

#include "core/core.h"
#include "core/scopedrenderstate.h"
#include "effects/effectcustom.h"
#include "effects/effects.h"
#include "foundation/colors.h"
#include "foundation/values.h"

namespace renderer {

void CEffectCustomInstRBuffer::submit(const CObb3D& box, IMaterialRenderChunkView& chunk, float opacity,
                                      CRenderQueueSimple& queue) {
    const Core& core = drawn_.effect.effects().core();
    // Tried once until forgetPasses, even if it fails, so the error is not logged again for each
    // frame.
    if (!isFound_) {
        pass_ = findSinglePass(drawn_, SinglePass::rBuffer, {});
        isFound_ = true;
        if (!pass_)
            core.log("Error generating RBuffer pass for effect '" + uint64ToBase36(drawn_.effect.getID()) + "'",
                     LogLevel::error);
    }
    if (!pass_) return;
    // No shadow falls on what only bends.
    IDirect3DBaseTexture9* const noShadow = core.internals().transparent();
    if (opacity == 1) return pass_->submit(box.center, chunk, noShadow, queue);
    // Kept for draw, so a later submit before the queue is drawn changes this item too.
    opacity_ = opacity;
    pass_->prepareTextures();
    queue.addItem(pass_->renderKey(noShadow), box.center, chunk, *this);
}

// Where things lie before each other, the strongest bends the picture. That maximum knows no factors, so what is weaker
// than it was made is added.
void CEffectCustomInstRBuffer::draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void*, SCENE_RENDER_STAT*) {
    IRenderChunkNormal* const faces = drawn_.object.getNormalChunk();
    if (!faces) return;
    IDirect3DDevice9& device = *drawn_.effect.effects().core().device();
    const ScopedForeignState adds(device, D3DRS_BLENDOP, D3DBLENDOP_ADD);
    const ScopedForeignState weaker(device, D3DRS_SRCBLEND, D3DBLEND_BLENDFACTOR);
    const ScopedForeignState others(device, D3DRS_DESTBLEND, D3DBLEND_ONE);
    // The source is multiplied by opacity, and the target stays whole: at 0.5, a bend of 0.4 adds
    // 0.2 to what is there.
    device.SetRenderState(D3DRS_BLENDFACTOR, toARGB(ColorRGBA{opacity_, opacity_, opacity_, opacity_}));
    auto& surface = static_cast<IMaterialRenderChunkView&>(chunk);
    pass_->upload(surface, view, {});
    faces->draw(surface, view, nullptr);
}

}  // namespace renderer

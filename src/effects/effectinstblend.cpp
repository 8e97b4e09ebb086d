#include "effects/effectinstblend.h"

#include "core/scopedrenderstate.h"
#include "shaders/effectscache.h"

#include <ranges>

namespace renderer {

void CEffectCustomInstBlend::submit(const CViewRenderInfo& view, const CObb3D& box, IMaterialRenderChunkView& chunk,
                                    CScenePassQueue& queue) {
    const EffectSummary::ColorOutput& output = drawn_.effect.summary().colorFor(view);
    const auto find = [this](const PassRequest& request) { return findPasses(drawn_, request); };
    forEachSide(output.sides, requestFor(output, view, chunk.getFog().type), [&](const PassRequest& request) {
        const MaterialPasses& found = passes_.get(request, find);
        if (found.passes.empty()) return;
        for (const CEffectPass& pass : found.passes) pass.prepareTextures();
        if (found.pointPass) found.pointPass->prepareTextures();
        queue.sorted().addSortedEntry(box, chunk, *this, &found);
    });
}

void CEffectCustomInstBlend::enumFaces(IRenderChunkView& chunk, IFacesCallback& callback) {
    if (IRenderChunkSorted* const faces = drawn_.object.getSortedChunk())
        faces->enumFaces(static_cast<IMaterialRenderChunkView&>(chunk), callback);
}

// The shadows on the screen are those of what lies there. A decal has them, too; what stands before it has not. Nobody
// knows in advance which of the two a surface is, and it may be both: marks tell for each pixel.
void CEffectCustomInstBlend::draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void* data, uint32_t firstIndex,
                                  uint32_t triangleCount) {
    IRenderChunkSorted* const faces = drawn_.object.getSortedChunk();
    if (!faces) return;
    Core& core = drawn_.effect.effects().core();
    IDirect3DDevice9& device = *core.device();
    auto& surface = static_cast<IMaterialRenderChunkView&>(chunk);
    const auto& [passes, pointPass] = *static_cast<const MaterialPasses*>(data);
    PassProgram::Draw draw = {.isSeenThrough = true, .sceneImage = core.internals().transparent()};
    const auto drawFaces = [&] { faces->drawFaces(surface, view, firstIndex, triangleCount); };
    const auto drawPass = [&](const CEffectPass& pass) {
        const ScopedEffectStates states(&pass.record());
        pass.upload(surface, view, draw);
        drawFaces();
    };
    // The first pass covers what stands behind it, all others add their light to it.
    const auto drawPasses = [&] {
        const bool isPremultiplied = drawn_.effect.summary().colorFor(view).isPremultiplied;
        const ScopedRenderState source(device, D3DRS_SRCBLEND, D3DBLEND_ONE, D3DBLEND_SRCALPHA, isPremultiplied);
        drawPass(passes.front());
        const ScopedRenderState destination(device, D3DRS_DESTBLEND, D3DBLEND_ONE, D3DBLEND_INVSRCALPHA);
        for (const CEffectPass& pass : passes | std::views::drop(1)) drawPass(pass);
        if (!pointPass || drawn_.lights.points.empty()) return;
        const ScopedEffectStates states(&pointPass->record());
        drawForPointLights(drawn_, *pointPass, surface, view, draw, [&](const CGeomClipper&) { drawFaces(); });
    };
    if (surface.getSceneImage() == draw.sceneImage || !passes.front().takesShadows()) return drawPasses();

    constexpr float decalHeight = 0.01f;  // of its distance
    const ScopedRenderState marks(device, D3DRS_STENCILENABLE, TRUE, FALSE);
    const ScopedRenderState mark(device, D3DRS_STENCILREF, 1, 0);
    {
        const ScopedDepthRange farther(device, decalHeight, 1);
        const ScopedRenderState free(device, D3DRS_STENCILPASS, D3DSTENCILOP_REPLACE, D3DSTENCILOP_KEEP);
        const ScopedRenderState others(device, D3DRS_STENCILZFAIL, D3DSTENCILOP_ZERO, D3DSTENCILOP_KEEP);
        const ScopedForeignState noColors(device, D3DRS_COLORWRITEENABLE, 0), least(device, D3DRS_ALPHAREF, 1);
        const ScopedAlphaTest visible(device);
        drawPass(passes.front());
    }
    for (const bool isFree : {false, true}) {
        const ScopedRenderState there(device, D3DRS_STENCILFUNC, isFree ? D3DCMP_EQUAL : D3DCMP_NOTEQUAL,
                                      D3DCMP_ALWAYS);
        draw.sceneImage = isFree ? core.internals().transparent() : surface.getSceneImage();
        drawPasses();
    }
}

}  // namespace renderer

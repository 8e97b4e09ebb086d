#include "effects/effectinstblend.h"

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

// The first pass covers what stands behind it, all others add their light to it.
void CEffectCustomInstBlend::draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void* data, uint32_t firstIndex,
                                  uint32_t triangleCount) {
    IRenderChunkSorted* const faces = drawn_.object.getSortedChunk();
    if (!faces) return;
    IDirect3DDevice9& device = *drawn_.effect.effects().core().device();
    auto& surface = static_cast<IMaterialRenderChunkView&>(chunk);
    const auto& [passes, pointPass] = *static_cast<const MaterialPasses*>(data);
    const auto drawFaces = [&] { faces->drawFaces(surface, view, firstIndex, triangleCount); };
    const auto drawPass = [&](const CEffectPass& pass) {
        const ScopedEffectStates states(&pass.record());
        pass.upload(surface, view, {.isSeenThrough = true});
        drawFaces();
    };

    const bool isPremultiplied = drawn_.effect.summary().colorFor(view).isPremultiplied;
    const ScopedRenderState source(device, D3DRS_SRCBLEND, D3DBLEND_ONE, D3DBLEND_SRCALPHA, isPremultiplied);
    drawPass(passes.front());
    const ScopedRenderState destination(device, D3DRS_DESTBLEND, D3DBLEND_ONE, D3DBLEND_INVSRCALPHA);
    for (const CEffectPass& pass : passes | std::views::drop(1)) drawPass(pass);
    if (!pointPass || drawn_.lights.points.empty()) return;
    const ScopedEffectStates states(&pointPass->record());
    drawForPointLights(drawn_, *pointPass, surface, view, true, [&](const CGeomClipper&) { drawFaces(); });
}

}  // namespace renderer

#include "effects/effectinstblend.h"

#include "core/scopedrenderstate.h"
#include "geomath/boxes.h"
#include "shaders/effectscache.h"

#include <functional>
#include <ranges>

namespace renderer {

namespace {

// How high above the ground a decal may lie, as part of the eye's height above it. It is little for the decal's size,
// too: or the foot of a curtain is one to those who look down from a tower. But the mark of a bullet lies no lower than
// a carpet. Far away, depths are not that exact.
float findDecalHeight(const CObb3D& box, const CVector3& eye) {
    constexpr float least = 0.002f, most = 0.05f, ofSize = 0.12f;
    constexpr float ofSmallest = 0.035f;  // in the world: three centimetres, and room for rounding
    const auto [x, y, z] = 2 * box.extents;
    const CVector3 sides = {y * z, z * x, x * y};
    const float largest = std::max({sides.x, sides.y, sides.z});
    // Above the plane of what is flat, from the middle of what is round
    const CVector3 way = alongAxes(box, eye - box.center);
    const float eyeHeight = length(eachComponent(std::multiplies(), sides / largest, way));
    return std::max(least, std::min(most, std::max(ofSmallest, ofSize * std::sqrt(largest)) / eyeHeight));
}

}  // namespace

void CEffectCustomInstBlend::submit(const CViewRenderInfo& view, const CObb3D& box, IMaterialRenderChunkView& chunk,
                                    CScenePassQueue& queue) {
    box_ = box;
    const EffectSummary::ColorOutput& output = drawn_.effect.summary().colorFor(view);
    const auto find = [this](const PassRequest& request) { return findPasses(drawn_, request); };
    forEachSide(output.sides, requestFor(output, view, chunk.getFog().type), [&](const PassRequest& request) {
        const MaterialPasses& found = passes_.get(request, find);
        if (found.passes.empty()) return;
        for (const CEffectPass& pass : found.passes) pass.prepareTextures();
        if (found.pointPass) found.pointPass->prepareTextures();
        if (found.passes.front().takesShadows() && chunk.mayHaveShadows(box))
            queue.sorted().addSortedEntry(box, chunk, amongShadows_, &found);
        else
            queue.sorted().addSortedEntry(box, chunk, lit_, &found);
    });
}

void CEffectCustomInstBlend::drawLit(const Faces& faces) {
    drawPasses(faces, drawn_.effect.effects().core().internals().transparent());
}

// The shadows on the screen are those of what lies there. A decal has them, too; what stands before it has not. Nobody
// knows in advance which of the two a surface is, and it may be both: marks tell for each pixel.
void CEffectCustomInstBlend::drawAmongShadows(const Faces& faces) {
    IDirect3DDevice9& device = *drawn_.effect.effects().core().device();
    const ScopedRenderState marks(device, D3DRS_STENCILENABLE, TRUE, FALSE);
    const ScopedRenderState mark(device, D3DRS_STENCILREF, 1, 0);
    markWhatStandsFree(faces);
    {
        const ScopedRenderState marked(device, D3DRS_STENCILFUNC, D3DCMP_EQUAL, D3DCMP_ALWAYS);
        drawLit(faces);
    }
    const ScopedRenderState others(device, D3DRS_STENCILFUNC, D3DCMP_NOTEQUAL, D3DCMP_ALWAYS);
    drawPasses(faces, faces.chunk.getSceneImage());
}

// That is what would still be seen if it were a little farther away. On its way to the ground, the eye meets a decal
// earlier by the same part of the way everywhere, so this little is a part of the distance. Of faces behind each other,
// the nearest one decides. Each of their pixels gets the mark or loses it, whoever has used the stencil buffer before.
void CEffectCustomInstBlend::markWhatStandsFree(const Faces& faces) {
    Effects& effects = drawn_.effect.effects();
    IDirect3DDevice9& device = *effects.core().device();
    const FixedShaders::Pair& shaders =
        effects.fixedShaders().get(FixedPass::plain, drawn_.material.getTransformProvider().provider);
    const ScopedEffectStates sides(&faces.passes.passes.front().record());
    const ScopedRenderState seen(device, D3DRS_STENCILPASS, D3DSTENCILOP_REPLACE, D3DSTENCILOP_KEEP);
    const ScopedRenderState hidden(device, D3DRS_STENCILZFAIL, D3DSTENCILOP_ZERO, D3DSTENCILOP_KEEP);
    const ScopedForeignState noColors(device, D3DRS_COLORWRITEENABLE, 0);
    device.SetVertexShader(shaders.vertexShader.get());
    device.SetPixelShader(shaders.pixelShader.get());
    CMatrix4 farther = faces.chunk.getWorldViewProjection();  // on the same pixels
    farther.m[3][2] += findDecalHeight(box_, faces.view.eye()) * faces.view.lens.near;
    setVertexShaderMatrix(device, farther);
    effects.fixedShaders().setVertices(shaders, drawn_.material, drawn_.object);
    drawFaces(faces);
}

// The first pass covers what stands behind it, all others add their light to it.
void CEffectCustomInstBlend::drawPasses(const Faces& faces, IDirect3DBaseTexture9* shadows) {
    IDirect3DDevice9& device = *drawn_.effect.effects().core().device();
    const auto& [chunk, view, found, firstIndex, triangleCount] = faces;
    const auto& [passes, pointPass] = found;
    const PassProgram::Draw draw = {.isSeenThrough = true, .sceneImage = shadows};
    const auto drawPass = [&](const CEffectPass& pass) {
        const ScopedEffectStates states(&pass.record());
        pass.upload(chunk, view, draw);
        drawFaces(faces);
    };

    const bool isPremultiplied = drawn_.effect.summary().colorFor(view).isPremultiplied;
    const ScopedRenderState source(device, D3DRS_SRCBLEND, D3DBLEND_ONE, D3DBLEND_SRCALPHA, isPremultiplied);
    drawPass(passes.front());
    const ScopedRenderState destination(device, D3DRS_DESTBLEND, D3DBLEND_ONE, D3DBLEND_INVSRCALPHA);
    for (const CEffectPass& pass : passes | std::views::drop(1)) drawPass(pass);
    if (!pointPass || drawn_.lights.points.empty()) return;
    const ScopedEffectStates states(&pointPass->record());
    drawForPointLights(drawn_, *pointPass, chunk, view, draw, [&](const CGeomClipper&) { drawFaces(faces); });
}

void CEffectCustomInstBlend::drawFaces(const Faces& faces) {
    if (IRenderChunkSorted* const sorted = drawn_.object.getSortedChunk())
        sorted->drawFaces(faces.chunk, faces.view, faces.firstIndex, faces.triangleCount);
}

}  // namespace renderer

/*
 * Sorts the passes of one material on one object into queues, and draws the faces when the queues
 * call back. Colour, alpha, depth and fog depth are queued, while shadow maps and shadow receivers
 * are drawn at once. Passes for colour and alpha are kept by request, and queued items point into
 * them. The fixed passes for depths and shadows take culling and holes from the summary of the
 * effect for the view. Surfaces with holes are drawn there by comparing with depths already in the
 * depth buffer, so these have to be written first.
 */
#include "effects/effectinstnormal.h"

#include "core/core.h"
#include "core/scopedrenderstate.h"
#include "effects/effectcustom.h"
#include "effects/effects.h"
#include "effects/shadowreceivershader.h"
#include "foundation/math.h"
#include "shaders/registerlist.h"

namespace renderer {

// Not to be called while a queue still holds items from submit: those for point lights carry the
// address of a pass kept here.
void CEffectCustomInstNormal::forgetPasses() {
    passes_.clear();
    alphaPasses_.clear();
}

void CEffectCustomInstNormal::submit(const CViewRenderInfo& view, const CObb3D& box, IMaterialRenderChunkView& chunk,
                                     CScenePassQueue& queue) {
    // The summary depends on the view, so the same surface can be tested in one view and opaque in
    // another.
    const EffectSummary::ColorOutput& output = drawn_.effect.summary().colorFor(view);
    const bool isTested = output.alpha == AlphaMode::tested;
    CRenderQueueSimple& first = queue.bucket(isTested ? CScenePassQueue::alphaTested : CScenePassQueue::opaque);
    CRenderQueueSimple& further = queue.bucket(isTested ? CScenePassQueue::blended : CScenePassQueue::added);
    IDirect3DBaseTexture9* const sceneImage = chunk.getSceneImage();
    const auto find = [this](const PassRequest& request) { return findPasses(drawn_, request); };

    forEachSide(output.sides, requestFor(output, view, chunk.getFog().type), [&](const PassRequest& request) {
        auto& [passes, pointPass] = passes_.get(request, find);
        for (CEffectPass& pass : passes) {
            // Only the first pass goes with the opaque or tested surfaces. Further ones add to its
            // picture, so they go to a bucket of their own: with three passes, one lands in first
            // and two in further.
            CRenderQueueSimple& bucket = &pass == &passes.front() ? first : further;
            pass.submit(box.center, chunk, sceneImage, bucket);
        }
        // Leaves the lambda, not submit: another side still gets its turn.
        if (!pointPass || drawn_.lights.points.empty()) return;
        pointPass->prepareTextures();
        // The pass travels as the item's data and comes back to drawPointLights as a bare pointer.
        further.addItem(pointPass->renderKey(sceneImage), box.center, chunk, pointLights_, &*pointPass);
    });
}

void CEffectCustomInstNormal::submitAlphaOnly(const CViewRenderInfo& view, const CObb3D& box,
                                              IMaterialRenderChunkView& chunk, CScenePassQueue& queue) {
    const EffectSummary::ColorOutput& output = drawn_.effect.summary().colorFor(view);
    const bool isTested = output.alpha == AlphaMode::tested;
    const auto find = [this](const PassRequest& request) {
        // If no pass can be made, the result is empty, and the loop below submits nothing for that
        // side.
        MaterialPasses found;
        if (auto pass = findSinglePass(drawn_, SinglePass::alphaOnly, request))
            found.passes.push_back(std::move(*pass));
        return found;
    };
    // Neither fog nor scene image matters to alpha, so the request has fog type 0 and the passes
    // get no image.
    forEachSide(output.sides, requestFor(output, view, 0), [&](const PassRequest& request) {
        for (CEffectPass& pass : alphaPasses_.get(request, find).passes)
            pass.submit(box.center, chunk, nullptr,
                        queue.bucket(isTested ? CScenePassQueue::alphaTested : CScenePassQueue::opaque));
    });
}

void CEffectCustomInstNormal::drawPointLights(IMaterialRenderChunkView& chunk, CViewRenderInfo& view,
                                              const void* pass) {
    // The faces are drawn through the callback, each time with the clipper it is handed. Without
    // faces, nothing is set up either.
    if (IRenderChunkNormal* const faces = drawn_.object.getNormalChunk())
        drawForPointLights(drawn_, *static_cast<const CEffectPass*>(pass), chunk, view, {},
                           [&](const CGeomClipper& clipper) { faces->draw(chunk, view, &clipper); });
}

void CEffectCustomInstNormal::drawFaces(IMaterialRenderChunkView& chunk, CViewRenderInfo& view) {
    if (IRenderChunkNormal* const faces = drawn_.object.getNormalChunk()) faces->draw(chunk, view, nullptr);
}

// The passes for depths and shadows know nothing of a material. What it has to say about its faces are these states.

bool CEffectCustomInstNormal::hasHoles(const CViewRenderInfo& view) const {
    return drawn_.effect.summary().colorFor(view).alpha == AlphaMode::tested;
}

ScopedForeignState CEffectCustomInstNormal::showSides(const CViewRenderInfo& view) const {
    const bool hasTwo = drawn_.effect.summary().colorFor(view).sides != Sides::one;
    return {*drawn_.effect.effects().core().device(), D3DRS_CULLMODE, D3DCULL_NONE, hasTwo};
}

// In the holes, the depth buffer holds something else.
ScopedForeignState CEffectCustomInstNormal::leaveOutHoles(const CViewRenderInfo& view) const {
    // Equality needs the very same depths, so these faces must already be in the depth buffer,
    // from a pass that left out the holes and moved the corners in the same way.
    return {*drawn_.effect.effects().core().device(), D3DRS_ZFUNC, D3DCMP_EQUAL, hasHoles(view)};
}

void CEffectCustomInstNormal::drawWhereSeen(IMaterialRenderChunkView& chunk, CViewRenderInfo& view) {
    const ScopedForeignState sides = showSides(view), holes = leaveOutHoles(view);
    drawFaces(chunk, view);
}

// Depths

const FixedShaders::Pair& CEffectCustomInstNormal::fixedShaders(FixedPass pass) const {
    return drawn_.effect.effects().fixedShaders().get(pass, drawn_.material.getTransformProvider().provider);
}

// Surfaces with holes are kept apart because drawDepth compares them for equality: their depth has
// to be in the depth buffer before that part of the queue is drawn.
void CEffectCustomInstNormal::submitDepth(const CViewRenderInfo& view, const CObb3D& box,
                                          IMaterialRenderChunkView& chunk, CRenderQueueSimple2& queue) {
    const bool isTested = drawn_.effect.summary().colorFor(view).alpha == AlphaMode::tested;
    (isTested ? queue.alphaTested() : queue.main())
        .addItem(fixedShaders(FixedPass::depth).key, box.center, chunk, depth_);
}

// The item holds only the address of the fog, which must therefore live until the queue has been
// rendered.
void CEffectCustomInstNormal::submitFogDepth(const FogVolume& fog, const CObb3D& box, IMaterialRenderChunkView& chunk,
                                             CRenderQueueSimple& queue) {
    queue.addItem(fixedShaders(FixedPass::fogDepth).key, box.center, chunk, fogDepth_, &fog);
}

// Sets constants and vertices but no shaders: the item was queued under the key of the same pair.
void CEffectCustomInstNormal::drawDepth(IMaterialRenderChunkView& chunk, CViewRenderInfo& view, const void*) {
    Effects& effects = drawn_.effect.effects();
    setDepthConstants(*effects.core().device(), chunk, view);
    effects.fixedShaders().setVertices(fixedShaders(FixedPass::depth), drawn_.material, drawn_.object);
    drawWhereSeen(chunk, view);
}

void CEffectCustomInstNormal::drawFogDepth(IMaterialRenderChunkView& chunk, CViewRenderInfo& view, const void* fog) {
    Effects& effects = drawn_.effect.effects();
    setFogDepthConstants(*effects.core().device(), chunk, view, *static_cast<const FogVolume*>(fog));
    effects.fixedShaders().setVertices(fixedShaders(FixedPass::fogDepth), drawn_.material, drawn_.object);
    drawWhereSeen(chunk, view);
}

// Shadows

void CEffectCustomInstNormal::submitShadowDepth(CViewRenderInfo& view, const ShadowMapRecord& map,
                                                const CMatrix& world) {
    drawIntoShadowMap(view, map, world, FixedPass::shadowDepth);
}

void CEffectCustomInstNormal::submitSecondDepth(CViewRenderInfo& view, const ShadowMapRecord& map,
                                                const CMatrix& world) {
    if (hasHoles(view)) return;  // a shadow goes on behind it
    IDirect3DDevice9& device = *drawn_.effect.effects().core().device();
    const auto& [left, top, right, bottom] = map.region;
    // Scale and offset from clip space to the map's region. For left 0.5, top 0, right 1, bottom
    // 0.5 this is 0.25, -0.25, 0.75, 0.25: x from -1 to 1 becomes 0.5 to 1, and y = 1 becomes 0,
    // the top.
    const CVector4 toTexture = CVector4{right - left, top - bottom, right + left, top + bottom} * 0.5f;
    // An axis of length 0.01 and a maxDistance of 50 give 1 / 0.5 = 2. Neither may be zero.
    const float depthScale = 1 / (length(map.frame.depthAxis) * map.maxDistance);
    const CVector4 constants[] = {toTexture, {depthScale, 0, 0, 1}};
    // Registers 3 and 4, since drawIntoShadowMap fills 0 to 2 with the matrix. Constants outlast
    // its change of shaders.
    device.SetVertexShaderConstantF(3, &constants[0].x, std::size(constants));
    device.SetTexture(0, map.firstDepth);
    drawIntoShadowMap(view, map, world, FixedPass::secondShadowDepth);
}

void CEffectCustomInstNormal::drawIntoShadowMap(CViewRenderInfo& view, const ShadowMapRecord& map, const CMatrix& world,
                                                FixedPass pass) {
    Effects& effects = drawn_.effect.effects();
    IDirect3DDevice9& device = *effects.core().device();
    const FixedShaders::Pair& shaders = fixedShaders(pass);
    device.SetVertexShader(shaders.vertexShader.get());
    device.SetPixelShader(shaders.pixelShader.get());
    // Transposed, each register holds what one output coordinate needs. The matrix is affine, so
    // the fourth would be 0, 0, 0, 1 and three are enough.
    const CMatrix4 columns = transposeMatrix4(expandAffineMatrix(transformToFrame(map.frame, world)));
    device.SetVertexShaderConstantF(0, columns.m[0], 3);
    effects.fixedShaders().setVertices(shaders, drawn_.material, drawn_.object);
    const ScopedForeignState sides = showSides(view);
    drawn_.object.drawShadowFaces(nullptr, view, map.frame.volume);
}

// Draws the surface once for each shadow pass. If adds is false, the first pass replaces what is
// in the target and the others are added to it; if it is true, the first one is added as well.
void CEffectCustomInstNormal::submitShadowReceiver(CViewRenderInfo& view, IMaterialRenderChunkView& chunk,
                                                   CShadowReceiverGroup& shadows, bool adds) {
    Effects& effects = drawn_.effect.effects();
    IDirect3DDevice9& device = *effects.core().device();
    CMatrix world;
    chunk.getWorldMatrix(&world);
    const CObb3D volume = shadows.volume();
    const ScopedShadowFilters filters(effects.core(), shadows);
    const uint32_t provider = drawn_.material.getTransformProvider().provider;
    const ScopedForeignState sides = showSides(view), holes = leaveOutHoles(view);
    const ScopedForeignState unmoved(device, D3DRS_DEPTHBIAS, 0, hasHoles(view));  // as when its depth was drawn
    for (const FixedShaders::Pair& pass : effects.fixedShaders().getShadowPasses(shadows, provider)) {
        const ScopedRenderState blend(device, D3DRS_ALPHABLENDENABLE, TRUE, FALSE, adds);
        device.SetVertexShader(pass.vertexShader.get());
        device.SetPixelShader(pass.pixelShader.get());
        setVertexShaderMatrix(device, chunk.getWorldViewProjection());
        // Has to come before setShadowConstants, which reads on in the list of registers that this
        // returns.
        RegisterListReader program = effects.fixedShaders().setVertices(pass, drawn_.material, drawn_.object);
        setShadowConstants(device, program, shadows, world);
        drawn_.object.drawShadowFaces(&chunk, view, volume);
        // From the second pass on, blending is switched on, or each would wipe out the one before.
        adds = true;
    }
}

}  // namespace renderer

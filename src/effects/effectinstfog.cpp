/*
 * Adds up, in a scratch target, the depths at which rays enter and leave a mesh, then draws a quad
 * that turns these sums into colour. The queue calls draw some time after submit, so box and
 * opacity wait in the instance, and a second submit before that replaces them. The mesh has to be
 * written before the things, because its stencil counts decide where things may write. writeEye
 * then clears these counts and makes its own. Each stage leaves render states that the next one
 * builds on, so their order is fixed.
 */
#include "effects/effectinstfog.h"

#include "core/profile.h"
#include "core/rendertargetstate.h"
#include "core/scopedrenderstate.h"
#include "effects/effectcustom.h"
#include "effects/effects.h"
#include "effects/scissor.h"
#include "effects/scopedqueue.h"
#include "foundation/math.h"

#include <cmath>

namespace renderer {

namespace {

// The scratch target holds the depth where a ray leaves the fog in red and green, and where it enters in blue and
// alpha.
constexpr DWORD entering = 0xC, allChannels = 0xF;

// Measures the box along the view direction, from the eye. With its centre at 50 on that axis, the
// eye at 20 and a radius of 10, near is 20 and far is 40. Once the eye is past the front of the
// box, near falls below zero, which writeEye relies on.
FogVolume findFog(const CObb3D& box, const CViewRenderInfo& view) {
    const AxisExtent depth = projectObbOnAxis(box, view.forward());
    const float middle = depth.center - dot(view.eye(), view.forward());
    return {box, middle - depth.radius, middle + depth.radius};
}

// The state in which depths are added up, for one scope. It begins with a clean stencil buffer.
class ScopedFogStates {
public:
    explicit ScopedFogStates(Core& core) : core_(core) {
        core_.device()->Clear(0, nullptr, D3DCLEAR_STENCIL, 0, 1, 0);
        core_.stateBlocks().apply(StateGroup::fogVolumeBegin);
    }
    ~ScopedFogStates() {
        core_.stateBlocks().apply(StateGroup::fogVolumeStencilEnd);  // also when an exception has left the middle
        core_.stateBlocks().apply(StateGroup::fogVolumeEnd);
    }
    ScopedFogStates(const ScopedFogStates&) = delete;
    ScopedFogStates& operator=(const ScopedFogStates&) = delete;

private:
    Core& core_;
};

}  // namespace

// One draw can serve both sides only if the stencil counts them apart and the pixel shader can
// tell which side it has, which takes ps_3_0. Otherwise writeMesh and writeEye draw the mesh
// twice.
CEffectCustomInstFog::CEffectCustomInstFog(const DrawnMaterial& drawn)
    : drawn_(drawn),
      core_(drawn.effect.effects().core()),
      drawsBothSides_(core_.capabilities().twoSidedStencil && core_.getProfile().allowsPS30()),
      things_(core_) {}

void CEffectCustomInstFog::submit(const CObb3D& box, IMaterialRenderChunkView& chunk, float opacity,
                                  CScenePassQueue& queue) {
    box_ = box;
    opacity_ = opacity;
    queue.sorted().addEntry(box, chunk, *this);
}

void CEffectCustomInstFog::draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void*,
                                SCENE_RENDER_STAT* statistics) {
    IDirect3DPixelShader9* const fogShader = chunk.getSceneView().getFogShader();
    const IEffectSceneView::FogDepthTarget target = chunk.getSceneView().getFogDepthTarget();
    const std::optional<ScreenRect> rectangle = findSeenRectangle(box_, view);
    const Draw draw = {static_cast<IMaterialRenderChunkView&>(chunk), view, findFog(box_, view)};
    // Written as a negation, so that depths that are not numbers count as flat too. It also keeps
    // the divisor in writeEye from being zero.
    const bool isFlat = !(draw.fog.far > draw.fog.near);
    if (!fogShader || !target.texture || !rectangle || isFlat) return;

    // Comes after the checks, so that a fog that draws nothing leaves stencil and states alone. It
    // lasts until the quad below is drawn.
    const ScopedFogStates states(core_);
    writeDepths(draw, target, *rectangle, statistics);

    IDirect3DDevice9& device = *core_.device();
    // writeDepths has changed the target, and in Direct3D 9 that resets the scissor rectangle, so
    // it has to be set once more.
    setScissor(device, *rectangle, view);
    // Each pixel must read its own sums: a filter would mix in those of neighbours beyond an edge.
    device.SetSamplerState(0, D3DSAMP_MINFILTER, D3DTEXF_POINT);
    device.SetSamplerState(0, D3DSAMP_MAGFILTER, D3DTEXF_POINT);
    device.SetTexture(0, target.texture);
    drawQuad(view, *fogShader, colorConstant(draw.fog));
    device.SetTexture(0, nullptr);  // it is the target of the next fog
}

void CEffectCustomInstFog::writeDepths(const Draw& draw, const IEffectSceneView::FogDepthTarget& target,
                                       const ScreenRect& rectangle, SCENE_RENDER_STAT* statistics) {
    IDirect3DDevice9& device = *core_.device();
    const CRenderTargetState before(device);
    // SetRenderTarget widens the viewport to the whole new target. The old one is put back, so
    // that the mesh covers the same pixels as in the frame.
    D3DVIEWPORT9 viewport;
    device.GetViewport(&viewport);
    ComPtr<IDirect3DSurface9> level;
    target.texture->GetSurfaceLevel(0, level.put());
    device.SetRenderTarget(0, target.surface ? target.surface : level.get());
    device.SetViewport(&viewport);
    // All of it: where pixels have samples, drivers may reach a row and a column beyond the rectangle.
    device.Clear(0, nullptr, D3DCLEAR_TARGET, 0, 1, 0);
    setScissor(device, rectangle, draw.view);

    writeMesh(draw);
    writeThings(draw, statistics);
    writeEye(draw);
    // draw samples the texture, so depths that went to a separate surface have to be copied there.
    // Without such a surface they were written to the texture directly.
    if (target.surface) device.StretchRect(target.surface, nullptr, level.get(), nullptr, D3DTEXF_NONE);
}

// Also counts its sides that things hide: they are not in equal number where a thing stands in the fog.
void CEffectCustomInstFog::writeMesh(const Draw& draw) {
    IDirect3DDevice9& device = *core_.device();
    StateBlocks& blocks = core_.stateBlocks();
    device.SetRenderState(D3DRS_STENCILREF, 1);
    device.SetRenderState(D3DRS_STENCILZFAIL, D3DSTENCILOP_INCR);
    if (drawsBothSides_) {
        device.SetRenderState(D3DRS_COLORWRITEENABLE, allChannels);
        blocks.apply(StateGroup::fogVolumeOutside);
        drawMesh(draw);
        blocks.apply(StateGroup::fogVolumeFront);
    } else {
        // Without the two-sided way, the first draw may touch only blue and alpha, for where rays
        // enter. The second is for the other side.
        device.SetRenderState(D3DRS_COLORWRITEENABLE, entering);
        drawMesh(draw);
        blocks.apply(StateGroup::fogVolumeBack);
        drawMesh(draw);
        device.SetRenderState(D3DRS_CULLMODE, D3DCULL_CCW);
        // Hidden parts of the things that are drawn next must not change the counts.
        device.SetRenderState(D3DRS_STENCILZFAIL, D3DSTENCILOP_KEEP);
    }
}

// Where a thing hides the back, rays end at the thing: once, also where surfaces meet.
void CEffectCustomInstFog::writeThings(const Draw& draw, SCENE_RENDER_STAT* statistics) {
    IDirect3DDevice9& device = *core_.device();
    const ScopedQueue scope(things_);
    // The things may keep the address of draw.fog until they are rendered, so it has to outlive
    // this call.
    draw.chunk.getSceneView().renderFogVolume(draw.fog, things_, draw.view);
    // Where the back is hidden but the front is not, the count is 1 and the test passes. The first
    // surface drawn there sets it to 0, so a second one fails and its depth is not added again.
    device.SetRenderState(D3DRS_STENCILREF, 0);
    device.SetRenderState(D3DRS_STENCILFUNC, D3DCMP_NOTEQUAL);
    const ScopedRenderState once(device, D3DRS_STENCILPASS, D3DSTENCILOP_ZERO, D3DSTENCILOP_KEEP);
    things_.render(draw.view, statistics);
}

// Where one sees more backs than fronts, the eye is in the fog, and rays begin there.
void CEffectCustomInstFog::writeEye(const Draw& draw) {
    IDirect3DDevice9& device = *core_.device();
    StateBlocks& blocks = core_.stateBlocks();
    // A new count, now of all sides, hidden or not: hence no depth test. The depth buffer itself
    // stays as it is.
    device.Clear(0, nullptr, D3DCLEAR_STENCIL, 0, 1, 0);
    device.SetRenderState(D3DRS_ZENABLE, FALSE);
    blocks.apply(StateGroup::fogVolumeCount);
    if (drawsBothSides_) {
        blocks.apply(StateGroup::fogVolumeInside);
        drawMesh(draw);
        device.SetRenderState(D3DRS_CCW_STENCILPASS, D3DSTENCILOP_KEEP);
        device.SetRenderState(D3DRS_TWOSIDEDSTENCILMODE, FALSE);
    } else {
        drawMesh(draw);
        device.SetRenderState(D3DRS_CULLMODE, D3DCULL_CW);
        // Faces of the other winding take away what the first draw counted. From outside, a front
        // and a back cancel out; from inside, the front lies behind the eye and a back is left
        // over.
        device.SetRenderState(D3DRS_STENCILPASS, D3DSTENCILOP_DECR);
        drawMesh(draw);
        device.SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    }
    device.SetRenderState(D3DRS_STENCILPASS, D3DSTENCILOP_KEEP);

    blocks.apply(StateGroup::fogVolumeCover);
    // The eye's place within the fog's extent, as a part of encodedFogDepth. With near -10 and far
    // 30 it is -10 / -40, a quarter of the range; with near 5 and far 15 it is negative and
    // becomes 0.
    const float depth = std::max(0.0f, encodedFogDepth * draw.fog.near / (draw.fog.near - draw.fog.far));
    const float whole = std::floor(depth);
    // Whole steps go to blue and the rest to alpha: 37.5 gives 37 / 256 and 0.5 / 8. Divided by 8,
    // the rests of several layers can be added up before the channel is full.
    drawQuad(draw.view, *core_.internals().simpleColor(), {0, 0, whole / 256, (depth - whole) / 8});
    blocks.apply(StateGroup::fogVolumeStencilEnd);
}

void CEffectCustomInstFog::drawMesh(const Draw& draw) {
    IRenderChunkNormal* const faces = drawn_.object.getNormalChunk();
    if (!faces) return;
    IDirect3DDevice9& device = *core_.device();
    FixedShaders& fixedShaders = drawn_.effect.effects().fixedShaders();
    const FixedShaders::Pair& shaders =
        fixedShaders.get(drawsBothSides_ ? FixedPass::fogDepthBySide : FixedPass::fogDepth,
                         drawn_.material.getTransformProvider().provider);
    // Set at each call, because the things and the quads bring shaders of their own.
    device.SetVertexShader(shaders.vertexShader.get());
    device.SetPixelShader(shaders.pixelShader.get());
    setFogDepthConstants(device, draw.chunk, draw.view, draw.fog);
    fixedShaders.setVertices(shaders, drawn_.material, drawn_.object);
    faces->draw(draw.chunk, draw.view, nullptr);
}

// The shader gets its constant in register 0. Blending, stencil and scissor are left as the caller
// set them: they make the same quad add the eye's depth in writeEye and the colour in draw.
void CEffectCustomInstFog::drawQuad(const CViewRenderInfo& view, IDirect3DPixelShader9& shader,
                                    const CVector4& constant) {
    IDirect3DDevice9& device = *core_.device();
    const TextureSize size = {view.width, view.height};
    if (!core_.quads().fillFullTargetQuad(size, size)) return;
    const ScopedForeignState solid(device, D3DRS_FILLMODE, D3DFILL_SOLID);  // also in a frame of lines
    device.SetVertexShader(nullptr);
    device.SetPixelShader(&shader);
    device.SetPixelShaderConstantF(0, &constant.x, 1);
    core_.quads().draw();
}

// For "VFog": the colour that a way through all of the fog's extent adds, and 8 times the extent.
CVector4 CEffectCustomInstFog::colorConstant(const FogVolume& fog) const {
    enum Parameter : size_t { multiplier, density, color };
    const CEffectCustomBase& effect = drawn_.effect;
    const int32_t node = effect.summary().fog;
    const CEffectNodeInstance& output = *effect.graph().nodes[node].instance;
    const CEffectRenderData::ParamRemap* const local = drawn_.object.getRemap();
    const auto value = [&](Parameter parameter) -> CVector3 {
        // A binding to the material holds an index, into vectors for the colour and into floats
        // for the others. If the object has a remap, its pointers take the place of the material's
        // values.
        const Binding binding = effect.values().bindings[node][parameter];
        if (!binding.isMaterials()) return output.value(parameter);
        if (parameter == color)
            return local ? *local->vectors[binding.number] : drawn_.material.vectors[binding.number];
        return {local ? *local->floats[binding.number] : drawn_.material.floats[binding.number]};
    };
    // Opacity weakens the colour and leaves the depth alone. An extent of 20 with a multiplier of
    // 0.5 gives 80 as the fourth value.
    const CVector3 tint = value(color) * value(density).x * opacity_;
    return {tint.x, tint.y, tint.z, (fog.far - fog.near) * value(multiplier).x * 8};
}

}  // namespace renderer

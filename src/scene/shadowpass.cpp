/*
 * Finds the casters whose shadows can be seen, draws two depth maps for each, and has the
 * receivers draw the shadows into the screen buffer. `render` sets the order: receivers first,
 * since casters refer to them by number, then casters, hidden things and maps, and the drawing
 * last. Casters go eight at a time: their maps fill `shadows_`, which `drawShadows` uses up before
 * the next eight. The depth that `drawDepth` writes serves the stencil marks, and its queues are
 * handed on to the soft shadows. `casters_` and `eye_` are kept afterwards for `mayReach`.
 */
#include "scene/shadowpass.h"

#include "core/rendertargetstate.h"
#include "core/scopedrenderstate.h"
#include "effects/scopedqueue.h"
#include "geomath/boxtests.h"
#include "scene/rootsceneview.h"
#include "scene/screenarea.h"
#include "scene/shadowcaster.h"

#include <algorithm>

namespace renderer {

namespace {

constexpr size_t castersPerBatch = 8;
constexpr D3DCOLOR farthest = 0xFFFF00FF;  // depth 1 in red, and no green: the receivers' shader tells why

// Boxes that merely touch count as overlapping. This is the cheap test that comes before the exact
// one with turned boxes.
bool overlap(const CBounds3D& a, const CBounds3D& b) {
    return a.min.x <= b.max.x && b.min.x <= a.max.x && a.min.y <= b.max.y && b.min.y <= a.max.y && a.min.z <= b.max.z &&
           b.min.z <= a.max.z;
}

// The upright box around a turned one is at least as large, so `overlap` may let too much through,
// but loses nothing that truly meets.
CBounds3D boundsOf(const CObb3D& box) {
    return boundsFromAabb(aabbFromObb(box));
}

// What is left of a shadow at this distance.
float fade(CScene& scene, float distance) {
    const float start = scene.getShadowFadeStart(), end = scene.getShadowFadeEnd();
    // Past this test and the next, start < distance < end, so the divisor is above 0 even when
    // both settings are equal. With start 20 and end 30, a distance of 25 leaves (30 - 25) / 10 =
    // 0.5.
    if (distance >= end) return 0;
    return distance <= start ? 1 : (end - distance) / (end - start);
}

// Texels across a map, with a border of one at each side.
uint32_t mapSize(float halfSize, float resolution) {
    constexpr float texelsPerUnit = 128;
    constexpr uint32_t border = 1, smallest = 4;
    // A half size of 0.5 at resolution 1 gives 2 * 0.5 * 128 = 128 texels, and 130 with the
    // border. The clamp works on the inner size, so the result lies between 4 and `textureEdge`,
    // border included.
    const auto size = truncToInt<uint32_t>(std::ceil(2 * halfSize * texelsPerUnit * resolution));
    return std::clamp(size, smallest - 2 * border, CRTManager::textureEdge - 2 * border) + 2 * border;
}

// From the centres of the first texels within the border to those of the last.
ShadowRegion regionOf(const CPooledTarget::Layer& map) {
    constexpr float edge = CRTManager::textureEdge;
    const RectF rect(Rect{map.rect.left, map.rect.top, map.rect.right, map.rect.bottom});
    // Direct3D 9 has pixel centres at whole numbers, so the viewport of `beginMap` puts its left
    // end on the centre of texel left + 1 and its right end on that of right - 1. A map from 0 to
    // 130 thus reaches from 1.5 to 129.5, which is 128 texels, the width of the viewport.
    return {(rect.left + 1.5f) / edge, (rect.top + 1.5f) / edge, (rect.right - 0.5f) / edge,
            (rect.bottom - 0.5f) / edge};
}

// The target is set first, for that resets the viewport to the whole surface, and Clear is cut to
// the viewport. So the border gets the farthest depth too, and the smaller viewport set afterwards
// keeps the drawing out of it.
void beginMap(IDirect3DDevice9& device, const CPooledTarget::Layer& map) {
    ComPtr<IDirect3DSurface9> level;
    map.texture.color->GetSurfaceLevel(0, level.put());
    device.SetRenderTarget(0, level.get());
    device.SetDepthStencilSurface(map.texture.depth.get());
    const auto& [left, top, right, bottom] = map.rect;
    const D3DRECT all = {left, top, right, bottom};
    device.Clear(1, &all, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, farthest, 1, 0);
    const D3DVIEWPORT9 withinBorder = {static_cast<DWORD>(left + 1),
                                       static_cast<DWORD>(top + 1),
                                       static_cast<DWORD>(right - left - 2),
                                       static_cast<DWORD>(bottom - top - 2),
                                       0,
                                       1};
    device.SetViewport(&withinBorder);
}

// Where a box is on the screen. What is in the foreground is seen through a lens of its own.
std::optional<ScreenRect> findOnScreen(const CObb3D& box, const SceneFrame& frame) {
    const auto find = [&](const CViewRenderInfo& camera) {
        const auto covered = projectObbScreenRect(camera.viewProjection, box);
        return covered ? clipToScreen(*covered) : std::nullopt;
    };
    const auto area = find(frame.main), foreground = frame.hasForeground ? find(frame.foreground) : std::nullopt;
    // A box seen through both lenses needs the rectangle around both places. Seen through one, it
    // has that one's alone, and through neither, none.
    if (!area || !foreground) return area ? area : foreground;
    return ScreenRect{minimum(area->min, foreground->min), maximum(area->max, foreground->max)};
}

// The part of the depth buffer for one layer: the foreground lies before everything else, however far its things reach.
ScopedDepthRange depthRange(IDirect3DDevice9& device, bool isForeground) {
    // Whatever is compared with this depth later must be drawn with the same split, as
    // `markReceivers` and `drawShadows` do.
    constexpr float foregroundEnd = 0.1f;
    return {device, isForeground ? 0 : foregroundEnd, isForeground ? foregroundEnd : 1};
}

}  // namespace

// A receiver is listed while its group is still empty, so it is listed once however many shadows
// it gets. The test must therefore come before the group is filled.
void CShadowPass::Shadows::add(uint32_t receiver, const ShadowBatch& maps, const ShadowGroup& shadow) {
    if (groups[receiver].isEmpty()) receivers.push_back(receiver);
    groups[receiver].addGroup(maps, shadow);
}

// Goes by the list, as the other groups are empty already. The list itself is emptied last, since
// it tells which groups to clear.
void CShadowPass::Shadows::clear() {
    for (const uint32_t receiver : receivers) groups[receiver].clear();
    receivers.clear();
}

void CShadowPass::releaseTargets() {
    batches_.clear();
    soft_.releaseTargets();
}

void CShadowPass::render(CRootSceneView& view, SceneFrame& frame) {
    // Comes first, so that after each early return below `hasShadows` and `mayReach` say no.
    hasShadows_ = false;
    const bool wantsSoft = view.getShadowMode() == ShadowMode::soft;
    if (view.getShadowMode() == ShadowMode::off || core_.capabilities().shadowFormat == D3DFMT_UNKNOWN)
        return releaseTargets();
    if (!wantsSoft) soft_.releaseTargets();

    findReceivers(view);
    findCasters(view, frame);
    findHidden(view);
    // Without casters the soft targets are not even prepared. If preparing fails, the frame goes
    // on with hard shadows.
    const bool isSoft = wantsSoft && !casters_.empty() && soft_.prepare(view.describeSurface());
    // A soft shadow reaches beyond the objects that it falls on.
    for (const Receiver& receiver : receivers_) receiver.view->setShadowed(isSoft);
    // The flags above are set before this return, so that a receiver shadowed in the last frame
    // loses its mark when no caster is left.
    if (casters_.empty() || !reserveMaps() || !view.targets().screenBuffer.texture) return batches_.clear();

    IDirect3DDevice9& device = *core_.device();
    const CRenderTargetState target(device);
    {
        const ScopedRenderState samples(device, D3DRS_MULTISAMPLEANTIALIAS, FALSE, TRUE);
        // These scopes reach past the call of `soft_.render`, which draws from the same queues
        // once more.
        const ScopedQueue normal(depths_[IScene::normal]), foreground(depths_[IScene::foreground]);
        drawDepth(view, frame);
        for (size_t first = 0; first < casters_.size(); first += castersPerBatch) {
            const size_t end = std::min(first + castersPerBatch, casters_.size());
            const ScopedQueue scope(shadows_);
            {
                // `drawMaps` binds maps as targets. The end of this scope brings back the screen
                // buffer and its depth, which `drawShadows` relies on without setting them.
                const CRenderTargetState screen(device);
                for (size_t i = first; i < end; ++i) drawMaps(casters_[i], frame.main);
            }
            drawShadows(frame, first > 0);
        }
        // The blur reads the texture of the screen buffer and writes its result there, so the
        // shadows must have arrived in it before.
        view.targets().screenBuffer.resolve(device);
        if (isSoft) soft_.render(view, frame, area_, depths_);
    }
    hasShadows_ = true;
}

bool CShadowPass::mayReach(const CObb3D& box) const {
    // Of the distance: what blurs soft shadows carries them so far, and decals lie before the ground.
    constexpr float margin = 0.1f;
    // Must come first: when shadows are off, `casters_` is not renewed and may still point to
    // casters of an earlier frame.
    if (!hasShadows_) return false;
    CObb3D around = box;
    // The distance to the nearest point plus the diagonal is no less than that to the farthest
    // point of the box. At distance 10, with extents of length 1, each side moves out by 0.1 * (10
    // + 2) = 1.2.
    const float reach = margin * (std::sqrt(sqDistPointObb(box, eye_)) + 2 * length(box.extents));
    around.extents += {reach, reach, reach};
    return std::ranges::any_of(casters_,
                               [&](const Caster& caster) { return testObbObb(around, caster.caster->frame().volume); });
}

// What matters in this frame

void CShadowPass::findReceivers(CRootSceneView& view) {
    receivers_.clear();
    for (CLightReceiverRecord* const record : view.scene().lights().receivers()) {
        ILightReceiverView* const seen = record->callback().getReceiverView(view);
        // The place in this list is the receiver's number in `accepted_` and in `shadows_.groups`,
        // so the order must stay as it is until the frame is drawn.
        if (seen && seen->isReceiving()) receivers_.push_back({record, seen, boundsOf(record->entity().box())});
    }
    shadows_.groups.resize(std::max(shadows_.groups.size(), receivers_.size()));
}

void CShadowPass::findCasters(const CRootSceneView& view, const SceneFrame& frame) {
    eye_ = frame.main.eye();
    casters_.clear();
    accepted_.clear();
    // Inside out at first, with min above max, so that the union with the first caster's rectangle
    // is that rectangle.
    ScreenRect shown = {wholeScreen.max, wholeScreen.min};
    for (CShadowCaster* const caster : view.scene().lights().shadowCasters()) {
        if (!caster->isVisible(view)) continue;
        const float distance = std::sqrt(sqDistPointObb(caster->entity().box(), eye_));
        const float intensity = caster->parameters().intensity * fade(view.scene(), distance);
        // Put this way round, the test turns away NaN as well as 0 and less.
        if (!(intensity > 0)) continue;
        const auto seen = findOnScreen(caster->frame().volume, frame);
        if (!seen) continue;

        // Each caster owns one run of `accepted_`. If five numbers are there and this caster adds
        // three, its run starts at 5 and is 3 long. One that adds none is dropped and leaves no
        // gap.
        const auto firstReceiver = static_cast<uint32_t>(accepted_.size());
        findReceiversOf(*caster);
        const auto receiverCount = static_cast<uint32_t>(accepted_.size()) - firstReceiver;
        if (receiverCount == 0) continue;
        casters_.push_back({caster, intensity, firstReceiver, receiverCount});
        shown = {minimum(shown.min, seen->min), maximum(shown.max, seen->max)};
    }
    if (!casters_.empty()) area_ = toPixels(shown, frame.main.width, frame.main.height);
}

void CShadowPass::findReceiversOf(const CShadowCaster& caster) {
    const CObb3D& volume = caster.frame().volume;
    const CBounds3D bounds = boundsOf(volume);
    for (size_t i = 0; i < receivers_.size(); ++i) {
        CLightReceiverRecord& record = *receivers_[i].record;
        // From cheap to exact: upright bounds, then the turned volume. The receiver's own word is
        // asked for last, of the few that remain.
        if (!overlap(bounds, receivers_[i].bounds) || !record.intersectsObb(volume)) continue;
        if (record.callback().receivesShadowFrom(caster)) accepted_.push_back(static_cast<uint32_t>(i));
    }
}

// The shadow of somebody on a bridge ends there, also when only the ground below is in view.
void CShadowPass::findHidden(CRootSceneView& view) {
    hidden_.clear();
    if (casters_.empty()) return;
    CBounds3D space = boundsOf(casters_.front().caster->frame().volume);
    for (const Caster& caster : casters_) {
        const CBounds3D bounds = boundsOf(caster.caster->frame().volume);
        space = {minimum(space.min, bounds.min), maximum(space.max, bounds.max)};
    }
    // One search serves all casters. The space around them may hold things that none of them
    // reaches, so `drawMaps` tests each thing against each volume again.
    for (const CGeomEntity* const entity : view.scene().findEntities(aabbFromBounds(space))) {
        CLightReceiverRecord* const record = entity->lightReceiver();
        ILightReceiverView* const thing = record ? record->callback().getReceiverView(view) : nullptr;
        // Those that are receiving are left to `receivers_`. Taken here as well, they would be
        // drawn into the second maps twice.
        if (thing && !thing->isReceiving() && thing->stopsShadows())
            hidden_.push_back({record, thing, boundsOf(entity->box())});
    }
}

// All before anything is drawn: places move when others are given back. False when video memory runs out.
bool CShadowPass::reserveMaps() {
    // Rounded up: 17 casters need (17 + 7) / 8 = 3 batches, of 8, 8 and 1.
    const size_t batchCount = (casters_.size() + castersPerBatch - 1) / castersPerBatch;
    while (batches_.size() > batchCount) batches_.pop_back();
    while (batches_.size() < batchCount)
        batches_.push_back(std::make_unique<CRTTargetCache>(core_.renderTargets(), core_.capabilities().shadowFormat));
    for (const auto& batch : batches_) batch->resetUse();
    for (size_t i = 0; i < casters_.size(); ++i) {
        const CShadowCaster& caster = *casters_[i].caster;
        const float resolution = caster.parameters().resolution;
        // Casters 0 to 7 take their maps from the first cache, 8 to 15 from the next. `render`
        // draws in the same steps of eight, so maps used together come from one cache.
        casters_[i].maps = batches_[i / castersPerBatch]->acquire(mapSize(caster.mapHalfSize().x, resolution),
                                                                  mapSize(caster.mapHalfSize().y, resolution));
        if (!casters_[i].maps) return false;
    }
    for (const auto& batch : batches_) batch->trim();
    return true;
}

// Drawing

void CShadowPass::drawDepth(const CRootSceneView& view, SceneFrame& frame) {
    constexpr DWORD allChannels = 15;
    IDirect3DDevice9& device = *core_.device();
    device.SetRenderTarget(0, view.targets().screenBuffer.surface().get());
    // Colour is cleared on the whole target, before the scissor is set, so that nothing of the
    // last frame remains outside `area_`. Depth and stencil are cleared within it, and the stencil
    // must be 0 for `markReceivers`.
    device.Clear(0, nullptr, D3DCLEAR_TARGET, 0, 1, 0);
    const ScopedScissor scissor(device, area_);
    device.Clear(0, nullptr, D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, 0, 1, 0);
    const ScopedRenderState noColors(device, D3DRS_COLORWRITEENABLE, 0, allChannels);
    for (const IScene::Layer layer : {IScene::normal, IScene::foreground}) {
        CScenePassQueue& queue = depths_[layer];
        view.forEachGeometry(layer, [&](CGeometryView& geometry) { geometry.renderDepth(queue, frame.main); });
        const ScopedDepthRange depth = depthRange(device, layer == IScene::foreground);
        queue.render(frame.main, frame.statistics, nullptr, true);  // or it would switch the colours on
    }
}

void CShadowPass::drawMaps(const Caster& drawn, CViewRenderInfo& camera) {
    CShadowCaster& caster = *drawn.caster;
    const CPrefabShadowsParam& form = caster.parameters();
    const CPooledTarget::Layer &first = drawn.maps->layers()[0], &second = drawn.maps->layers()[1];
    IDirect3DDevice9& device = *core_.device();

    // Both passes share this record. The region stays that of the first map, since this is the one
    // that the second pass can read.
    ShadowMapRecord map = {caster.frame(), regionOf(first), caster.depthRange(), nullptr};
    beginMap(device, first);
    caster.callback().drawShadowDepth(camera, map);

    // From here on the first map is read, not drawn. `beginMap` replaces it as the target before
    // anything can sample it.
    map.firstDepth = first.texture.color.get();
    beginMap(device, second);
    const ShadowBatch maps = {first.texture.color.get(), second.texture.color.get()};
    const ShadowGroup shadow = {.frame = caster.frame(),
                                .firstRegion = regionOf(first),
                                .secondRegion = regionOf(second),
                                .solidLength = form.solidLength,
                                .fadeLength = form.fadeLength,
                                .intensity = drawn.intensity,
                                .depthBias = form.depthBias};
    // `castsOnto` decides whether a receiver goes into the second map. The shadow itself is added
    // for each receiver that was accepted.
    for (const uint32_t number : receiversOf(drawn)) {
        const Receiver& receiver = receivers_[number];
        if (caster.callback().castsOnto(*receiver.record)) receiver.view->drawSecondDepth(camera, map);
        shadows_.add(number, maps, shadow);
    }
    const CBounds3D bounds = boundsOf(map.frame.volume);
    for (const Receiver& thing : hidden_) {
        // Hidden things go into the second map, where they can end the shadow, but get no entry in
        // `shadows_`, as nothing is drawn on them.
        if (!overlap(bounds, thing.bounds) || !thing.record->intersectsObb(map.frame.volume)) continue;
        if (caster.callback().castsOnto(*thing.record)) thing.view->drawSecondDepth(camera, map);
    }
}

// Those of one batch. Where others were drawn before, they are added.
void CShadowPass::drawShadows(SceneFrame& frame, bool adds) {
    IDirect3DDevice9& device = *core_.device();
    const ScopedScissor scissor(device, area_);
    const ScopedRenderState depth(device, D3DRS_ZWRITEENABLE, FALSE, TRUE);
    // Comes before the state groups below, because it sets render states and shaders of its own
    // and the marks must be complete before a shadow is drawn.
    markReceivers(frame);
    {
        const ScopedStateGroup marked(core_.stateBlocks(), StateGroup::stencilMasked);
        const ScopedDepthBias bias(core_);
        // Sorted by layer, so that the depth range changes twice in all and not with each
        // receiver.
        for (const bool isForeground : {false, true}) {
            const ScopedDepthRange range = depthRange(device, isForeground);
            for (const uint32_t number : shadows_.receivers) {
                ILightReceiverView& receiver = *receivers_[number].view;
                if (receiver.isInForeground() != isForeground) continue;
                receiver.setShadowed(true);
                receiver.drawShadow(isForeground ? frame.foreground : frame.main, shadows_.groups[number], adds);
            }
        }
    }
    // The marks are for the receivers of this batch. The next one must start from 0 again, or
    // shadows could reach into boxes that are not its own.
    device.Clear(0, nullptr, D3DCLEAR_STENCIL, 0, 1, 0);
}

// The stencil buffer is other than 0 at all that is inside the boxes of the receivers. Sides of a box that are hidden
// are counted, those that face the eye against those that face away: what lies before the box hides both, what lies
// in it only the latter. The eye may be inside, too.
void CShadowPass::markReceivers(SceneFrame& frame) {
    // Corners a, b, c, d become the triangles abc and acd, which makes 12 triangles and 36
    // vertices a box. Both must turn the same way round, as culling tells near sides from far
    // ones.
    constexpr uint8_t sides[6][4] = {{0, 1, 3, 2}, {4, 6, 7, 5}, {0, 4, 5, 1},
                                     {2, 3, 7, 6}, {0, 2, 6, 4}, {1, 5, 7, 3}};
    // Surfaces often lie exactly in a side of their box. Made larger, the box has them clearly
    // inside.
    constexpr float margin = 0.05f;
    // Both operations wrap round instead of stopping at 0, so their order does not matter: a
    // surface before a box is back at 0 after both. One inside two boxes is counted twice in the
    // same direction, which is not 0 either.
    const struct {
        DWORD culled, operation;
    } passes[] = {{D3DCULL_CCW, D3DSTENCILOP_INCR}, {D3DCULL_CW, D3DSTENCILOP_DECR}};
    constexpr CVector4 nothing;
    IDirect3DDevice9& device = *core_.device();
    device.SetRenderState(D3DRS_COLORWRITEENABLE, 0);
    device.SetRenderState(D3DRS_STENCILENABLE, TRUE);
    device.SetVertexShader(core_.internals().simpleTransform());
    device.SetPixelShader(core_.internals().simpleColor());
    device.SetPixelShaderConstantF(0, &nothing.x, 1);
    device.SetFVF(D3DFVF_XYZ);
    for (const bool isForeground : {false, true}) {
        boxes_.clear();
        for (const uint32_t number : shadows_.receivers) {
            if (receivers_[number].view->isInForeground() != isForeground) continue;
            CObb3D box = receivers_[number].record->entity().box();
            box.extents += {margin, margin, margin};
            const auto corners = getObbCorners(box);
            for (const auto& [a, b, c, d] : sides)
                for (const uint8_t corner : {a, b, c, a, c, d}) boxes_.push_back(corners[corner]);
        }
        // One layer may have no shadowed receivers, and Direct3D takes no call with 0 triangles.
        if (boxes_.empty()) continue;
        CViewRenderInfo& camera = isForeground ? frame.foreground : frame.main;
        setVertexShaderMatrix(device, camera.viewProjection);
        const ScopedDepthRange range = depthRange(device, isForeground);
        const auto triangleCount = static_cast<uint32_t>(boxes_.size() / 3);
        for (const auto& [culled, operation] : passes) {
            device.SetRenderState(D3DRS_CULLMODE, culled);
            device.SetRenderState(D3DRS_STENCILZFAIL, operation);
            device.DrawPrimitiveUP(D3DPT_TRIANGLELIST, triangleCount, boxes_.data(), sizeof(CVector3));
            ++camera.draws;
            camera.triangles += triangleCount;
        }
    }
    core_.stateBlocks().apply(StateGroup::stencilMaskedEnd);
}

}  // namespace renderer

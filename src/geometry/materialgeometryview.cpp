/*
 * Feeds the passes of a frame with the materials of one geometry, seen in one view of the scene.
 * Each pass method decides whether the geometry takes part, gets its parts from the derived class
 * through `partsToDraw`, and passes the queue to each part's effect with this view as the source
 * of per-object values. Effects read matrices, lighting colour, shadow texture and fog back
 * through the getters, so `setCamera` has to run before the combined matrix or the lighting colour
 * is read. The passes share one buffer of parts.
 */
#include "geometry/materialgeometryview.h"

#include "core/core.h"
#include "geomath/boxtests.h"
#include "geomath/viewfrustum.h"
#include "scene/scene.h"
#include "scene/scenes.h"
#include "scene/sceneview.h"

namespace renderer {

CLitGeometryView::CLitGeometryView(CSceneView& sceneView, List& list) : CGeometryView(sceneView), list_(list) {
    list_.push_back(this);
}

CLitGeometryView::~CLitGeometryView() {
    // The list is held by reference and must outlive the view. Erasing moves later entries
    // forward, so a loop over the list must not destroy views on its way.
    std::erase(list_, this);
}

CLitGeometryView* CLitGeometryView::find(const List& list, const CSceneView& sceneView) {
    // Scene views are compared by address, so two that look alike still count as different.
    const auto found =
        std::ranges::find(list, &sceneView, [](const CLitGeometryView* view) { return &view->sceneView(); });
    return found == list.end() ? nullptr : *found;
}

bool CLitGeometryView::isInForeground() {
    return getGeometry().layer() == IScene::foreground;
}

// Makes no test of planar views or opacity itself; `CMaterialTransparency` forwards to it for
// geometries that `render` has handed to their transparency.
void CMaterialGeometryView::submitOpaque(CScenePassQueue& queue, CViewRenderInfo& view) {
    for (const Part& part : partsToDraw()) part.effect.submitSurface(view, part.box, *this, queue);
}

void CMaterialGeometryView::setCamera(CViewRenderInfo& view) {
    worldViewProjection_ = findWorldViewProjection(getWorld(), view.viewProjection);
    lightingColor_ = findLightingColor();
}

void CMaterialGeometryView::render(CScenePassQueue& queue, CViewRenderInfo& view) {
    if (!isShownIn(view)) return;
    if (isOpaque()) {
        // The parts go straight to the queue here. The other branch leaves the surfaces to the
        // transparency object and adds their fog separately, weighted by opacity; planar views and
        // an opacity of 0 get neither.
        for (const Part& part : partsToDraw()) part.effect.submit(view, part.box, *this, queue);
    } else if (!view.isPlanar && getOpacity() > 0) {
        // `isOpaque` is true for a geometry without a transparency, so the pointer can't be null
        // here.
        getTransparency()->submit(*this, *this, queue);
        for (const Part& part : partsToDraw()) part.effect.submitFog(part.box, *this, getOpacity(), queue);
    }
}

void CMaterialGeometryView::renderDepth(CScenePassQueue& queue, CViewRenderInfo& view) {
    if (!isShownIn(view) || !isOpaque()) return;
    for (const Part& part : partsToDraw()) part.effect.submitAlphaOnly(view, part.box, *this, queue);
}

void CMaterialGeometryView::renderFogVolume(const FogVolume& fog, CRenderQueueSimple& queue, CViewRenderInfo& view) {
    if (!isShownIn(view) || !isOpaque() || !receivesFogVolumes()) return;
    // Parts whose boxes don't touch the fog's box are skipped, which saves a draw for each of
    // them.
    for (const Part& part : partsToDraw())
        if (testObbObb(part.box, fog.box)) part.effect.submitFogDepth(view, fog, part.box, *this, queue);
}

void CMaterialGeometryView::renderShadowReceiver(CRenderQueueSimple2& queue, CViewRenderInfo& view) {
    if (!isShownIn(view) || !isOpaque()) return;
    for (const Part& part : partsToDraw()) part.effect.submitDepth(view, part.box, *this, queue);
}

void CMaterialGeometryView::renderRBuffer(CRenderQueueSimple& queue, CViewRenderInfo& view) {
    const float opacity = getOpacity();
    // Unlike the depth passes, this one takes see-through geometries too, as long as their opacity
    // isn't exactly 0, and it includes materials that the host hides.
    if (!isShownIn(view) || opacity == 0) return;
    for (const Part& part : partsToDraw(Faces::withHidden)) part.effect.submitRBuffer(part.box, *this, opacity, queue);
}

IEffectSceneView& CMaterialGeometryView::getSceneView() {
    return sceneView();
}

bool CMaterialGeometryView::getWorldMatrix(CMatrix* matrix) {
    *matrix = getWorld();
    return true;
}

IDirect3DBaseTexture9* CMaterialGeometryView::getSceneImage() {
    // The condition matches the one in `mayHaveShadows`. In the other cases the effect still gets
    // a texture to bind, the transparent one, instead of null.
    if (shadowed_ && isOpaque()) return sceneView().getShadowBufferTexture();
    return sceneView().scene().scenes().core().internals().transparent();
}

bool CMaterialGeometryView::mayHaveShadows(const CObb3D& part) {
    return shadowed_ && isOpaque() && sceneView().mayHaveShadows(part);
}

IMaterialRenderChunkView::Fog CMaterialGeometryView::getFog() {
    const CScene::Fog& fog = sceneView().scene().fog();
    return {static_cast<uint32_t>(fog.type), fog.values.get()};
}

bool CMaterialGeometryView::isReceiving() {
    return isInSight() && getGeometry().getInterface()->isVisible();
}

// Unlike `isReceiving`, this doesn't ask whether the geometry is in sight: one outside the view
// can still throw a shadow into it.
bool CMaterialGeometryView::stopsShadows() {
    return getGeometry().getInterface()->isVisible();
}

void CMaterialGeometryView::drawSecondDepth(CViewRenderInfo& view, const ShadowMapRecord& map) {
    if (!isOpaque()) return;
    // For the same reason as in `stopsShadows`, faces that the camera can't see are drawn as well.
    // The box test then drops parts outside the volume of this shadow map.
    for (const Part& part : partsToDraw(Faces::all))
        if (testObbObb(part.box, map.frame.volume)) part.effect.submitSecondDepth(view, map, getWorld());
}

void CMaterialGeometryView::drawShadow(CViewRenderInfo& view, CShadowReceiverGroup& shadows, bool adds) {
    if (!isOpaque()) return;
    const CObb3D volume = shadows.volume();
    for (const Part& part : partsToDraw())
        if (testObbObb(part.box, volume)) part.effect.submitShadowReceiver(view, *this, shadows, adds);
}

bool CMaterialGeometryView::isShownIn(const CViewRenderInfo& view) {
    return !view.isPlanar || getGeometry().getInterface()->isVisibleInPlanarViews();
}

// The returned reference is to a member that the next call clears and refills. Don't call this,
// directly or through another pass method, inside a loop over its result.
const std::vector<CMaterialGeometryView::Part>& CMaterialGeometryView::partsToDraw(Faces faces) {
    parts_.clear();
    collectParts(faces, parts_);
    return parts_;
}

void CSceneRenderGeometryView::updateSceneRenders(ISceneRenderList& list) {
    // This view registers itself as the user of each instance, which can then ask it for
    // visibility and layer.
    sceneRenders_.rebuild(list, [this](uint32_t identifier, uint32_t uses) {
        return sceneView().getSceneRenderInst(identifier, uses, *this);
    });
}

uint32_t CSceneRenderGeometryView::getLayer() {
    return getGeometry().layer();
}

IDirect3DBaseTexture9* CSceneRenderGeometryView::getSceneRenderTexture(uint32_t entry, uint32_t use) {
    ISceneRenderInst* const shown = sceneRenders_[entry];
    return shown ? shown->getTexture(use) : nullptr;
}

}  // namespace renderer

/*
 * Renders a scene from one camera into one surface, and owns the targets and passes that this
 * takes. render settles places and visibility first, then draws shadows and planar views, then the
 * backdrop and the layers, and lays HDR, flares, the rBuffer pass and the composer over the
 * result. The passes share the SceneFrame and the targets; discard drops these and restore makes
 * them again, but neither acts during a frame. Changes to the scene's geometry go to the base view
 * and the planar views alike.
 */
#include "scene/rootsceneview.h"

#include "core/profile.h"
#include "core/rendertargetstate.h"
#include "foundation/scopedflag.h"
#include "scene/lensflare.h"
#include "scene/scenes.h"
#include "textures/textures.h"

namespace renderer {

namespace {

// Those of renderers with floating-point targets.
constexpr HdrSettings standardHdr = {"HDRDownsample", "HDRBlurX", "HDRBlurY", "HDRComposite", true};

// Null means a view without HDR. The host's settings come first; without them only the hdrFloat
// variant gets the standard shaders. Settings that require HDR are refused in the plain variant.
// Others are accepted there, but isFloat stays false for them whatever format the device offers.
std::unique_ptr<CHDRRender> createHdr(Shaders& shaders, const HdrSettings* settings) {
    const RendererDevice& device = shaders.core();
    const CProfile::Variant variant = device.getProfile().variant();
    if (!settings && variant == CProfile::hdrFloat) settings = &standardHdr;
    if (!settings || !*settings->composite || (settings->requiresHdr && variant == CProfile::plain)) return nullptr;
    const bool isFloat = settings->requiresHdr && device.capabilities().hdrFormat != D3DFMT_UNKNOWN;
    return std::make_unique<CHDRRender>(shaders, *settings, isFloat);
}

}  // namespace

// registration_ is the last member, so it is made when all that discard and restore touch exists,
// and is destroyed before any of it.
CRootSceneView::CRootSceneView(CScene& scene, ITargetSurface& surface, const HdrSettings* hdr)
    : CSceneView(scene, std::make_unique<CVisibilitySystem>(scene.visibility(), CVisibilitySystem::root)),
      core_(scene.scenes().core()),
      surface_(surface),
      camera_(surface.getAspectRatio()),
      foregroundCamera_(surface.getAspectRatio()),
      hdr_(createHdr(scene.scenes().effects().shaders(), hdr)),
      fogShader_(scene.scenes().effects().shaders().staticShaders().createPixelShader("VFog")),
      layers_{CScenePassQueue(core_), CScenePassQueue(core_), CScenePassQueue(core_)},
      layerQueue_(core_),
      shadows_(scene.scenes().effects().shaders()),
      planarViews_(*this),
      rBuffer_(scene.scenes().effects().shaders()),
      postProcess_(scene.scenes().effects().textures()),
      registration_(core_, this) {
    restore();
    addAllGeometries();
}

// Done here, while planarViews_ still exists: the members are gone by the time the base's
// destructor runs.
CRootSceneView::~CRootSceneView() {
    removeAllGeometries();
}

void* CRootSceneView::query(uint32_t wanted) {
    if (wanted == ISceneView::id) return static_cast<ISceneView*>(this);
    if (wanted == ICamera::id) return static_cast<ICamera*>(&camera_);
    return wanted == IDiscardable::id ? static_cast<IDiscardable*>(this) : nullptr;
}

// The scene forgets the view first, or its list would keep a pointer to a deleted object. After
// leaveScene there is no scene left to tell.
void CRootSceneView::release() {
    if (scene_) scene_->removeView(*this);
    delete this;
}

D3DSURFACE_DESC CRootSceneView::describeSurface() const {
    D3DSURFACE_DESC description = {};
    if (IDirect3DSurface9* surface = queryInterface<ID3DSurface>(&surface_)->getSurface())
        surface->GetDesc(&description);
    return description;
}

// When video memory runs out in the middle of a frame, the frame keeps its targets: it has drawn into them, its passes
// know them, and they would be made again at once.
void CRootSceneView::discard() {
    if (isDrawing_) return;
    targets_ = {};
    if (hdr_) hdr_->releaseTargets();
    shadows_.releaseTargets();
    planarViews_.releaseTargets();
    rBuffer_.releaseTargets();
    postProcess_.releaseTargets();
}

void CRootSceneView::restore() {
    if (isDrawing_) return;
    const D3DSURFACE_DESC size = describeSurface();
    // describeSurface gives a width of 0 when there is no surface to describe. The targets then
    // stay empty until a later restore.
    if (!size.Width) return;
    targets_.screenBuffer.create(core_, {"rootsceneview", 1}, size, D3DFMT_A8R8G8B8);
    targets_.layer.create(core_, {"rootsceneview", 2}, size,
                          hdr_ ? hdr_->floatFormat().value_or(D3DFMT_A8R8G8B8) : D3DFMT_A8R8G8B8);
    targets_.layerDepth = createDepthSurface(core_, {"rootsceneview", 3}, size);
    targets_.foregroundDepth = createDepthSurface(core_, {"rootsceneview", 4}, size);
    if (hdr_) hdr_->createTargets(size);
    // rBuffer_ and postProcess_ are not called here, because their prepare makes missing pictures
    // before each frame.
    planarViews_.restoreTargets();
}

// What happens to the scene

void CRootSceneView::addGeometry(CGeometryImpl& geometry) {
    CSceneView::addGeometry(geometry);
    planarViews_.addGeometry(geometry);
}

// The reverse of addGeometry: the planar views let go first. Both are given the same index, the
// geometry's place in the scene's list.
void CRootSceneView::removeGeometry(uint32_t index) {
    planarViews_.removeGeometry(index);
    CSceneView::removeGeometry(index);
}

// The visibility system was built on the scene's data and must not outlive it. With scene_ null,
// render returns at once and release has no list to leave.
void CRootSceneView::leaveScene() {
    planarViews_.clear();
    visibility_.reset();
    scene_ = nullptr;
}

// What geometries and effects ask for

ISceneRenderInst* CRootSceneView::getSceneRenderInst(uint32_t identifier, uint32_t uses, ISceneRenderUser& user) {
    return planarViews_.createInstance(identifier, uses, user);
}

IDirect3DBaseTexture9* CRootSceneView::getShadowBufferTexture() {
    return shadows_.hasShadows() ? targets_.screenBuffer.texture.get() : core_.internals().transparent();
}

IEffectSceneView::FogDepthTarget CRootSceneView::getFogDepthTarget() {
    return {targets_.layer.texture.get(), targets_.layer.multisampled.get()};
}

void CRootSceneView::renderFogVolume(const FogVolume& fog, CRenderQueueSimple& queue, CViewRenderInfo& view) {
    for (const Shown& shown : shown_) shown.geometry->renderFogVolume(fog, queue, view);
}

IDirect3DPixelShader9* CRootSceneView::getFogShader() {
    return fogShader_ ? fogShader_->shader.get() : nullptr;
}

// The frame

bool CRootSceneView::render(const ColorRGB& clearColor, IImage* background, bool wireframe,
                            SCENE_RENDER_STAT* statistics, IRenderCallback* callback) {
    // This counts as success, and the statistics keep their old values.
    if (!scene_ || core_.isDeviceLost()) return true;
    const ScopedFlag drawing(isDrawing_);
    if (statistics) *statistics = {};
    SceneFrame frame = {describeView(camera_), describeView(foregroundCamera_), clearColor, statistics};
    frame.main.isWireframe = frame.foreground.isWireframe = wireframe;

    prepare(frame);
    // The screen buffer serves twice in a frame. Shadows go into it first, for materials to read
    // while the layers are drawn; rBuffer_ clears it for its own use, so it has to wait until the
    // layers are done.
    shadows_.render(*this, frame);
    planarViews_.render(frame);
    {
        // Whatever target is set inside this block is undone at its end, before hdr_ finishes.
        const CRenderTargetState target(*core_.device());
        if (hdr_) hdr_->begin();
        drawBackdrop(frame, background);
        drawLayers(frame, callback);
    }
    if (hdr_) hdr_->finish();
    drawLensFlares(*scene_, frame.main);
    rBuffer_.render(*this, frame, callback);
    // The last to draw, so that the composer's copies include the flares and the rBuffer pass.
    postProcess_.render();
    countDraws(frame.main, statistics);
    countDraws(frame.foreground, statistics);
    return true;
}

CViewRenderInfo CRootSceneView::describeView(CCamera& camera) const {
    const D3DSURFACE_DESC size = describeSurface();
    return {*scene_,    camera.viewMatrix(), camera.viewProjection(), {camera.getNear(), camera.getFov()},
            size.Width, size.Height};
}

// Everything finds its place, and what is visible is found.
void CRootSceneView::prepare(SceneFrame& frame) {
    // The order counts: geometries update their entities, updateFrame places these in levels, the
    // visibility system works on that placement, and findShown collects the result. Foreground
    // geometry skips the first step. One geometry in a layer is enough to set that layer's flag
    // for the frame.
    for (const auto& [geometry, layer] : scene_->geometries()) {
        if (layer != IScene::foreground) geometry->updateEntity();
        frame.hasForeground |= layer == IScene::foreground;
        frame.hasBackground |= layer == IScene::background;
    }
    scene_->updateFrame();
    // Only the main camera decides what is visible; the foreground camera is merely handed to the
    // shown geometries of its layer.
    visibility_->setCamera(camera_.viewMatrix(), camera_.finiteProjection());
    visibility_->update();
    findShown();
    for (const auto& [geometry, layer] : shown_)
        geometry->setCamera(layer == IScene::foreground ? frame.foreground : frame.main);
    const D3DSURFACE_DESC size = describeSurface();
    rBuffer_.prepare(*this);
    postProcess_.prepare(size);
}

}  // namespace renderer

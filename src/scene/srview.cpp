/*
 * Renders the scene into a texture the way it shows in a plane, thrown back by it or seen through
 * it. render() binds the targets, then aim() builds the matrices, look() hands the same camera to
 * the visibility system, and draw() sends the sky and the shown geometries to the device by way of
 * the view's own queue. aim() has to run first, because it leaves in projection_ the projection
 * that look() and draw() read. The surface's plane is used in two spaces: in the world, and as it
 * lies among things before the surface's transform.
 */
#include "scene/srview.h"

#include "core/rendertargetstate.h"
#include "core/scopedrenderstate.h"
#include "effects/scopedqueue.h"
#include "foundation/colors.h"
#include "scene/rootsceneview.h"
#include "scene/scenes.h"
#include "scene/screenarea.h"

namespace renderer {

namespace {

// How much nearer what lies in the water looks from above, and how much more than the view a bent picture shows, and
// reads around a place.
constexpr float waterSquash = 0.24981242f;
constexpr float bentScale = 0.8333333f;
constexpr float bentMargin = 0.2f;
// So much beyond the plane still belongs to a bent picture, or its border would show.
constexpr float bentOverlap = 0.005f;

// Brings all points nearer to a plane: by 2, a mirror, to the other side.
CMatrix moveToPlane(const CPlane3D& plane, float share) {
    // Points are row vectors: p becomes p - share * (dot(n, p) + d) * n, so a distance h from the
    // plane becomes h * (1 - share). With a share of 2, a point 3 in front lands 3 behind; with
    // waterSquash, 4 becomes about 3. The normal must have length one.
    CMatrix result;
    for (int row = 0; row < 3; ++row) result.rows[row] -= plane.normal * (share * plane.normal[row]);
    result.rows[3] = plane.normal * (-share * plane.d);
    return result;
}

CMatrix squashWater(const CPlane3D& plane) {
    return moveToPlane(plane, waterSquash);
}

// The same plane with its sides exchanged: what was in front is now behind.
CPlane3D operator-(const CPlane3D& plane) {
    return {-plane.normal, -plane.d};
}

CVector4 asVector(const CPlane3D& plane) {
    return {plane.normal.x, plane.normal.y, plane.normal.z, plane.d};
}

// The plane of the surface, as it lies among things before the transform brings them there.
CPlane3D planeAmongThings(const CSceneRender& sceneRender) {
    return transformPlaneByInverse(sceneRender.transform(), sceneRender.plane());
}

// Half a pixel goes with it, for materials that read the picture by places on the screen.
CMatrix4 widenForBending(const D3DSURFACE_DESC& target) {
    // Applied after the projection, so row 3 is a shift on the screen that survives the division
    // by w. The screen is 2 wide: for a target of 1024 pixels one pixel is 2 / 1024, and 1 / 1024
    // is the half.
    CMatrix4 result;
    result.m[0][0] = result.m[1][1] = bentScale;
    result.m[3][0] = -1 / static_cast<float>(target.Width);
    result.m[3][1] = 1 / static_cast<float>(target.Height);
    return result;
}

ScreenRect growForBending(const ScreenRect& area) {
    const CVector2 margin = {bentMargin, bentMargin};
    // The area must already touch the screen. Grown to all sides it still does, so there is a
    // clipped rectangle to read.
    return *clipToScreen({area.min - margin, area.max + margin});
}

// There are no pictures in pictures.
class NoSceneRender final : public ISceneRenderInst {
public:
    void* query(uint32_t) override { return nullptr; }
    // Nothing to free: a single static instance is handed to everyone who asks.
    void release() override {}
    IDirect3DTexture9* getTexture(uint32_t) override { return nullptr; }
};

}  // namespace

// The planar kind of visibility knows neither occluders nor portals: what passes the view's planes
// and the clip plane is shown.
CSRView::CSRView(CRootSceneView& parent, const Use& use)
    : CSceneView(parent.scene(),
                 std::make_unique<CVisibilitySystem>(parent.scene().visibility(), CVisibilitySystem::planar)),
      parent_(parent),
      core_(parent.scene().scenes().core()),
      use_(use),
      queue_(core_) {
    addAllGeometries();
}

CSRView::~CSRView() {
    removeAllGeometries();
}

void CSRView::render(SceneFrame& frame, const CSceneRender& sceneRender, const CSceneRender::Targets& targets,
                     const ScreenRect& area) {
    IDirect3DDevice9& device = *core_.device();
    ComPtr<IDirect3DSurface9> surface;
    targets.color->GetSurfaceLevel(0, surface.put());
    const CPlane3D& plane = sceneRender.plane();
    // The eye is on the back of the surface. The picture becomes transparent black, and the scene
    // is not drawn at all.
    if (dot(plane.normal, frame.main.eye()) + plane.d < 0) {  // seen from behind
        device.ColorFill(surface.get(), nullptr, 0);
        return;
    }

    const CRenderTargetState target(device);
    device.SetRenderTarget(0, surface.get());
    device.SetDepthStencilSurface(targets.depth.get());
    // Comes before the scissor is set, so that what lies outside of the shown area holds the clear
    // color too.
    device.Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, toARGB(frame.clearColor), 1, 0);

    D3DSURFACE_DESC size;
    surface->GetDesc(&size);
    CViewRenderInfo info = aim(sceneRender, size);
    const ScreenRect shown = use_.isBent ? growForBending(area) : area;
    const bool isPart = shown != wholeScreen;
    look(info, sceneRender, isPart ? std::optional(shown) : std::nullopt);
    if (isPart) {
        const RECT scissor = toPixels(shown, size.Width, size.Height);
        device.SetScissorRect(&scissor);
    }
    const ScopedRenderState part(device, D3DRS_SCISSORTESTENABLE, TRUE, FALSE, isPart);
    // A reflection turns the winding of triangles round. Without the other cull mode, the insides
    // of things would be drawn instead of their fronts.
    const ScopedRenderState side(device, D3DRS_CULLMODE, D3DCULL_CW, D3DCULL_CCW, info.isMirrored);
    draw(info, frame.statistics);
}

// Where the eye would have to be to see the picture itself.
CViewRenderInfo CSRView::aim(const CSceneRender& sceneRender, const D3DSURFACE_DESC& target) {
    const CPlane3D& plane = sceneRender.plane();
    const CPlane3D amongThings = planeAmongThings(sceneRender);
    CCamera& camera = parent_.camera();
    // A mirror reflects unless the use is refracted; for a surface that is no mirror it is the
    // other way round.
    const bool isMirrored = sceneRender.isMirror() != use_.isRefracted;

    // The leftmost matrix acts first: things go through the surface's transform, are reflected in
    // the world if need be, and only then come before the camera.
    CMatrix view = sceneRender.transform();
    if (isMirrored) view = multiplyAffineMatrix(view, moveToPlane(plane, 2));
    view = multiplyAffineMatrix(view, camera.viewMatrix());

    projection_ = camera.finiteProjection();
    // The picture shows what ends up on the far side of the surface from the eye, hence the plane
    // is turned over. It is needed in the camera's space.
    CPlane3D cut = transformPlane(camera.viewMatrix(), -plane);
    if (use_.isBent) {
        projection_ = multiplyMatrix4(projection_, widenForBending(target));
        cut.d += bentOverlap;
    }
    // A copy, because the oblique plane replaces the near plane and skews the depth. The sky and
    // the visibility frustum need the projection as it was.
    CMatrix4 cutProjection = projection_;
    applyObliqueClipPlane(cutProjection, cut);

    CMatrix4 toView = expandAffineMatrix(view);
    // The squash happens among things, before everything else. It is not part of info.view, so
    // look() has to give it to the visibility system separately.
    if (use_.isRefracted) toView = multiplyMatrix4(expandAffineMatrix(squashWater(amongThings)), toView);
    CViewRenderInfo info(*scene_, view, multiplyMatrix4(toView, cutProjection), {camera.getNear(), camera.getFov()},
                         target.Width, target.Height);
    info.openViewProjection = multiplyMatrix4(toView, projection_);
    info.isPlanar = true;
    info.isMirrored = isMirrored;
    // Positive on the side that is kept: a reflection shows things in front of the surface, a look
    // through it those behind.
    info.clipPlane = asVector(isMirrored ? amongThings : -amongThings);
    return info;
}

void CSRView::look(const CViewRenderInfo& info, const CSceneRender& sceneRender,
                   const std::optional<ScreenRect>& area) {
    const CPlane3D plane = planeAmongThings(sceneRender);
    visibility_->setCamera(info.view, projection_);
    visibility_->setRectangle(area);
    // Opposite in sign to info.clipPlane, since visibility planes hide what lies in front of them.
    visibility_->setClipPlane(info.isMirrored ? -plane : plane);
    visibility_->setWorldTransform(use_.isRefracted ? std::optional(squashWater(plane)) : std::nullopt);
    visibility_->update();
}

void CSRView::draw(CViewRenderInfo& info, SCENE_RENDER_STAT* statistics) {
    scene_->skyBox().render(info.view, projection_, info.lens.near, info.isMirrored);
    const ScopedQueue queue(queue_);
    // Reads what look() has just decided, so visibility must be up to date here.
    findShown();
    for (const Shown& shown : shown_) {
        shown.geometry->setCamera(info);
        shown.geometry->render(queue_, info);
    }
    queue_.render(info, statistics);
    countDraws(info, statistics);
}

ISceneRenderInst* CSRView::getSceneRenderInst(uint32_t, uint32_t, ISceneRenderUser&) {
    static NoSceneRender none;
    return &none;
}

IDirect3DBaseTexture9* CSRView::getShadowBufferTexture() {
    // Materials that ask for shadows still get a texture to read, the shared transparent one.
    return core_.internals().transparent();
}

}  // namespace renderer

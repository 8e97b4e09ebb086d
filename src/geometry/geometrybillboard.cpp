/*
 * Draws a textured quad that faces the camera, once for each view. The work runs in three steps:
 * setCamera turns position, axis and size into a centre and two edge vectors, render puts one
 * entry into the sorted queue, and draw is called back later to issue the quad. Those vectors stay
 * in the view between the steps, so setCamera has to run before render, and draw uses whatever it
 * left. The quad's corners come from a shared vertex buffer, and the vertex shader places them
 * from constants.
 */
#include "geometry/geometrybillboard.h"

#include "core/core.h"
#include "effects/effects.h"
#include "foundation/math.h"
#include "scene/geometryview.h"
#include "scene/scene.h"
#include "scene/scenes.h"
#include "scene/sceneview.h"
#include "shaders/shaders.h"
#include "textures/textures.h"

#include <array>

namespace renderer {

namespace {

// Half sizes up to this count as nothing to draw.
constexpr float leastSize = 1e-6f;

// For directions that may be none.
CVector3 normalizeOr(const CVector3& direction, const CVector3& otherwise) {
    const float size = length(direction);
    // A zero vector has no direction, and dividing by its length would give no usable numbers.
    return size > 0 ? direction / size : otherwise;
}

// With w = 1 the matrix also translates the vector, as a point needs; with w = 0 it stays a
// direction.
CVector4 withW(const CVector3& v, float w) {
    return {v.x, v.y, v.z, w};
}

}  // namespace

class CGeometryBillboard::View final : public CGeometryView, IRenderChunkView, IRenderSortedCallback {
public:
    View(CSceneView& sceneView, CGeometryBillboard& billboard) : CGeometryView(sceneView), billboard_(billboard) {}

    CGeometryImpl& getGeometry() override { return billboard_; }
    void setCamera(CViewRenderInfo& view) override;
    void render(CScenePassQueue& queue, CViewRenderInfo& view) override;

private:
    // IRenderChunkView
    IEffectSceneView& getSceneView() override { return sceneView(); }
    // Refuses and leaves the matrix untouched, since center_ is in world space already.
    bool getWorldMatrix(CMatrix*) override { return false; }

    // IRenderSortedCallback
    void enumFaces(IRenderChunkView& chunk, IFacesCallback& callback) override;
    void draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void* data, uint32_t firstIndex,
              uint32_t triangleCount) override;

    CGeometryBillboard& billboard_;
    CVector3 center_, right_, up_;  // in the world; the others lead to the edges
    CMatrix4 viewProjection_;
};

void CGeometryBillboard::View::setCamera(CViewRenderInfo& view) {
    const bool isBackground = billboard_.layer() == IScene::background;
    viewProjection_ = isBackground ? view.openViewProjection : view.viewProjection;
    // In the background the position is an offset from the eye, so the picture comes no nearer
    // however far the camera moves.
    center_ = isBackground ? billboard_.position_ + view.eye() : billboard_.position_;
    right_ = view.right();
    up_ = view.up();
    const CVector3 distance = center_ - view.eye();
    if (billboard_.axis_) {
        const CVector3 forward = normalizeOr(distance, view.forward());
        // The axis sets only the roll: the picture still faces the eye. With axis (0, 1, 0) and
        // forward (0, 0, 1), right becomes (1, 0, 0) and up (0, 1, 0). If the axis lies along the
        // line of sight the cross product is zero, and the camera's right takes over.
        right_ = normalizeOr(cross(*billboard_.axis_, forward), view.right());
        up_ = cross(forward, right_);
    }
    // Growing with depth cancels the perspective division. A half size of 0.05 at depth 10 becomes
    // 0.5 in the world and looks as large as 0.05 does at depth 1.
    const float scale = billboard_.screenSized_ ? dot(distance, view.forward()) : 1;
    right_ *= billboard_.size_.x * scale;
    up_ *= billboard_.size_.y * scale;
}

void CGeometryBillboard::View::render(CScenePassQueue& queue, CViewRenderInfo& view) {
    const auto [width, height] = billboard_.size_;
    if (!billboard_.isVisible() || view.isPlanar || width <= leastSize || height <= leastSize) return;
    billboard_.texture_->prepare(TextureKind::flat);
    // Distance from the centre to a corner for a size in world units: half sizes 3 and 4 give 5.
    const float radius = std::hypot(width, height);
    queue.sorted().addSortedEntry({center_, {radius, radius, radius}}, *this, *this);
}

void CGeometryBillboard::View::enumFaces(IRenderChunkView&, IFacesCallback& callback) {
    constexpr uint16_t corners[] = {0, 1, 2, 3};
    // One quad with a single position, its centre; the corners' own places are not worked out on
    // the CPU.
    callback.addQuads(1, corners, &center_);
}

void CGeometryBillboard::View::draw(IRenderChunkView&, CViewRenderInfo& view, const void*, uint32_t firstIndex,
                                    uint32_t triangleCount) {
    Core& core = billboard_.scenes_.core();
    const CVertexBuffer* const corners = core.vertexBuffers().quadCorners();
    if (!billboard_.shader_ || !corners) return;

    IDirect3DDevice9& device = *core.device();
    // After the transposition each register holds a column, so that the shader gets a clip
    // coordinate with one dot product.
    const auto columns = std::bit_cast<std::array<CVector4, 4>>(transposeMatrix4(viewProjection_));
    // Registers 0 to 6: centre, four matrix columns, right, up. The shader depends on this order.
    const CVector4 constants[] = {withW(center_, 1), columns[0],       columns[1],   columns[2],
                                  columns[3],        withW(right_, 0), withW(up_, 0)};
    device.SetVertexShader(billboard_.shader_->shader.get());
    device.SetVertexShaderConstantF(0, &constants[0].x, std::size(constants));
    // The vertices hold one pair of texture coordinates and no position, hence the stride of a
    // CVector2.
    device.SetFVF(D3DFVF_TEX1);
    device.SetStreamSource(0, corners->get(), 0, sizeof(CVector2));
    const ScopedStateGroup states(core.stateBlocks(), StateGroup::billboard, view.isMirrored);
    device.SetPixelShader(core.internals().textureColor());
    device.SetTexture(0, billboard_.texture_->getD3DTexture(TextureKind::flat));
    // The index buffer is not set here, so the caller must have bound the one that firstIndex
    // refers to.
    device.DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, 4, firstIndex, triangleCount);
    ++view.draws;
    view.triangles += triangleCount;
}

CGeometryBillboard::CGeometryBillboard(Scenes& scenes, uint64_t texture)
    : CGeometryBase(0), scenes_(scenes), shader_(scenes.effects().shaders().staticShaders().getBillboardShader()) {
    // Fills texture_, which the other methods use without a null check.
    setTexture(texture);
}

void* CGeometryBillboard::query(uint32_t wanted) {
    return wanted == IGeometryBillboard::id ? static_cast<IGeometryBillboard*>(this) : CGeometryBase::query(wanted);
}

std::unique_ptr<CGeometryView> CGeometryBillboard::createView(CSceneView& view) {
    return std::make_unique<View>(view, *this);
}

void CGeometryBillboard::getSize(float* width, float* height) {
    *width = size_.x;
    *height = size_.y;
}

uint64_t CGeometryBillboard::getTexture() {
    return texture_->getTextureObject()->getLibraryID();
}

void CGeometryBillboard::setTexture(uint64_t texture) {
    texture_ = scenes_.effects().textures().library().getTexture(texture, true)->createInstance();
}

}  // namespace renderer

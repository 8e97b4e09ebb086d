/*
 * Draws a list of coloured boxes as one geometry, with two simple internal shaders and the boxes'
 * own coordinates as world coordinates. A view queues one item for each pass, and draw later goes
 * through the whole list for each item. Opaque, translucent and bending boxes take different ways
 * into the queues. In the normal layer the geometry also keeps a visibility object, which render
 * asks before it queues anything.
 */
#include "boxgeometry.h"

#include "foundation/math.h"

using namespace renderer;

namespace {

// Twelve triangles, clockwise from outside.
std::vector<CVector3> triangulate(const CAabb3D& box) {
    std::vector<CVector3> vertices;
    for (size_t axis = 0; axis < 3; ++axis) {
        const size_t u = (axis + 1) % 3, v = (axis + 2) % 3;
        for (const float side : {-1.0f, 1.0f}) {
            const auto corner = [&](float alongU, float alongV) {
                CVector3 point = box.center;
                point[axis] += side * box.extents[axis];
                // The factor side mirrors u on the negative face, which keeps the triangles
                // clockwise from outside on both faces. For x the corner (1, -1) is at +y on the
                // positive face and at -y on the negative one.
                point[u] += side * alongU * box.extents[u];
                point[v] += alongV * box.extents[v];
                return point;
            };
            for (const CVector3& point :
                 {corner(-1, -1), corner(1, -1), corner(1, 1), corner(-1, -1), corner(1, 1), corner(-1, 1)})
                vertices.push_back(point);
        }
    }
    return vertices;
}

}  // namespace

class BoxGeometry::View final : public CGeometryView, public IRenderChunkView, public renderer::IRenderNormalCallback {
public:
    View(BoxGeometry& geometry, CSceneView& view) : CGeometryView(view), geometry_(geometry) {
        const InternalResources& internals = geometry.scenes.core().internals();
        key_ = geometry.scenes.effects().renderKeys().get(
            {ComPtr(internals.simpleTransform()), ComPtr(internals.simpleColor())});
    }

    void submit(CScenePassQueue& queue) {
        const CVector3 center = geometry_.getBox().center;
        queue.bucket(CScenePassQueue::opaque).addItem(key_, center, *this, *this);
        // The opaque item counts as the first pass, so passes = 2 adds one more item and passes =
        // 1 none.
        for (int pass = 1; pass < geometry_.passes; ++pass)
            queue.bucket(CScenePassQueue::added).addItem(key_, center, *this, *this);
    }

    CGeometryImpl& getGeometry() override { return geometry_; }
    void render(CScenePassQueue& queue, CViewRenderInfo& view) override {
        const bool isVisible = !geometry_.visibility_ || geometry_.visibility_->isVisible(sceneView());
        // Without a visibility object, as outside the normal layer, the boxes count as visible.
        // Bending ones are left to renderRBuffer.
        if (!isVisible || geometry_.bends) return;
        if (geometry_.isOpaque())
            submit(queue);
        else if (!view.isPlanar)
            geometry_.submit(*this, *this, queue);
    }
    void renderRBuffer(CRenderQueueSimple& queue, CViewRenderInfo&) override {
        if (geometry_.bends) queue.addItem(key_, geometry_.getBox().center, *this, *this);
    }

    CSceneView& getSceneView() override { return sceneView(); }
    // No matrix is given because the vertices are in world coordinates already; draw therefore
    // sets the view projection alone.
    bool getWorldMatrix(CMatrix*) override { return false; }

    void draw(IRenderChunkView&, CViewRenderInfo& view, const void*, SCENE_RENDER_STAT*) override {
        IDirect3DDevice9& device = *geometry_.scenes.core().device();
        setVertexShaderMatrix(device, view.viewProjection);
        device.SetFVF(D3DFVF_XYZ);
        for (const Box& box : geometry_.boxes) {
            const std::vector<CVector3> vertices = triangulate(box.place);
            device.SetPixelShaderConstantF(0, &box.color.r, 1);
            device.DrawPrimitiveUP(D3DPT_TRIANGLELIST, 12, vertices.data(), sizeof(CVector3));
            // A box is one draw of 12 triangles, so three boxes count as 3 and 36.
            ++view.draws;
            view.triangles += 12;
        }
    }

private:
    BoxGeometry& geometry_;
    RenderKeyPtr key_;
};

BoxGeometry::BoxGeometry(Scenes& scenes, std::vector<Box> boxes)
    : CGeometryBase(0), boxes(std::move(boxes)), scenes(scenes) {}

void* BoxGeometry::query(uint32_t wanted) {
    // The cast matters: the base lies at its own offset in the object, and a void pointer can't be
    // adjusted later.
    return wanted == IGeomTransparency::id ? static_cast<IGeomTransparency*>(this) : CGeometryBase::query(wanted);
}

std::unique_ptr<CGeometryView> BoxGeometry::createView(CSceneView& view) {
    return std::make_unique<View>(*this, view);
}

void BoxGeometry::sceneChanged(CScene*) {
    // The visibility object was built on the entity, so it goes first. Both stay empty without a
    // scene or in another layer.
    visibility_.reset();
    entity_.reset();
    if (!scene() || layer() != IScene::normal) return;
    entity_ = std::make_unique<CGeomEntity>(*scene(), getBox());
    visibility_ = std::make_unique<CVisObjBox>(*entity_, true);
}

void BoxGeometry::submitOpaque(CGeometryView& geometryView, CScenePassQueue& queue, CViewRenderInfo&) {
    static_cast<View&>(geometryView).submit(queue);
}

CObb3D BoxGeometry::getBox() {
    // Starts from the first box, so the list must not be empty. Boxes reaching from -3 to 3 and
    // from -1 to 1 along x give -3 to 3.
    CBounds3D all = boundsFromAabb(boxes.front().place);
    for (const Box& box : boxes) {
        const CBounds3D bounds = boundsFromAabb(box.place);
        all = {minimum(all.min, bounds.min), maximum(all.max, bounds.max)};
    }
    return obbFromAabb(aabbFromBounds(all));
}

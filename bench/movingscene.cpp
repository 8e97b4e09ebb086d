#include "benchhost.h"
#include "figure.h"
#include "scene/rootsceneview.h"
#include "scene/scenes.h"
#include "tests/scene/litobject.h"

#include <cstring>
#include <random>

using namespace renderer;

namespace {

// A lit box without an area on the screen, drawn by one call with a matrix of its own.
class DrawnObject final : public LitObject {
public:
    DrawnObject(Core& core, const RenderKeyPtr& key, const CVector3& place)
        : LitObject(place), core_(core), key_(key) {}

    void sceneChanged(CScene* previous) override {
        visibility_.reset();
        LitObject::sceneChanged(previous);
        if (scene()) visibility_ = std::make_unique<CVisObjBox>(records->entity, true);
    }
    std::unique_ptr<CGeometryView> createView(CSceneView& view) override { return std::make_unique<View>(view, *this); }

private:
    struct View final : CGeometryView, IRenderChunkView, IRenderNormalCallback {
        View(CSceneView& view, DrawnObject& object) : CGeometryView(view), object(object) {}

        CGeometryImpl& getGeometry() override { return object; }
        void render(CScenePassQueue& queue, CViewRenderInfo&) override {
            if (!object.visibility_->isVisible(sceneView())) return;
            queue.bucket(CScenePassQueue::opaque).addItem(object.key_, object.world.rows[3], *this, *this);
        }
        void draw(IRenderChunkView&, CViewRenderInfo& view, const void*, SCENE_RENDER_STAT*) override {
            IDirect3DDevice9& device = *object.core_.device();
            setVertexShaderMatrix(device, multiplyMatrix4(expandAffineMatrix(object.world), view.viewProjection));
            device.DrawPrimitive(D3DPT_TRIANGLELIST, 0, 12);
        }
        IEffectSceneView& getSceneView() override { return sceneView(); }
        bool getWorldMatrix(CMatrix* matrix) override {
            *matrix = object.world;
            return true;
        }

        DrawnObject& object;
    };

    Core& core_;
    const RenderKeyPtr& key_;
    std::unique_ptr<CVisObjBox> visibility_;
};

// A town of boxes, all in view.
class Town {
public:
    static constexpr size_t objectCount = 5000, movingCount = 50;

    explicit Town(IRenderer& renderer)
        : renderer_(renderer),
          core_(static_cast<CRenderer&>(renderer).core()),
          scene_(renderer.createScene()),
          view_(scene_->createView(renderer.getPrimarySurface(), nullptr, nullptr)) {
        const CVector3 triangles[36] = {};
        vertices_ = core_.vertexBuffers().createStaticOrThrow(sizeof triangles, true);
        std::memcpy(vertices_->lock(), triangles, sizeof triangles);
        vertices_->unlock();
        RenderKeys& keys = static_cast<CScene&>(*scene_).scenes().effects().renderKeys();
        key_ = keys.get({.vertexShader = ComPtr(core_.internals().simpleTransform()),
                         .pixelShader = ComPtr(core_.internals().simpleColor())});
        for (size_t i = 0; i < objectCount; ++i) {
            objects_.push_back(new DrawnObject(core_, key_, somewhere()));  // the scene ends it
            scene_->addGeometry(static_cast<IGeometry*>(objects_.back()));
        }
        for (int i = 0; i < 10; ++i) {
            lamps_.emplace_back(renderer.createLightDynamicPoint(somewhere(), {1, 1, 1}, 10, 0));
            scene_->addLight(lamps_.back().get());
        }
        view_->setShadowMode(ShadowMode::off);
    }

    void moveSome() {
        for (size_t i = 0; i < movingCount; ++i) objects_[i * objectCount / movingCount]->moveTo(somewhere());
    }
    void render() {
        renderer_.beginScene();
        core_.device()->SetFVF(D3DFVF_XYZ);
        core_.device()->SetStreamSource(0, vertices_->get(), 0, sizeof(CVector3));
        view_->render({});
        renderer_.endScene();
        finish(*core_.device());
    }

private:
    CVector3 somewhere() {
        std::uniform_real_distribution<float> place(-30, 30);
        return {place(random_), place(random_), place(random_) + 80};
    }

    IRenderer& renderer_;
    Core& core_;
    std::mt19937 random_{1};
    RenderKeyPtr key_;
    std::shared_ptr<CVertexBuffer> vertices_;
    ReleasePtr<IScene> scene_;
    std::vector<ReleasePtr<ILight>> lamps_;
    ReleasePtr<ISceneView> view_;
    std::vector<DrawnObject*> objects_;
};

}  // namespace

// A frame of many objects that are lit and cast shadows, of which the host moves one in a hundred, against the frame in
// which none moves.
FIGURE("scene.moving", 1.2) {
    BenchHost host;
    const auto renderer = host.open(256, 256);
    Town moving(*renderer), still(*renderer);
    const auto theirs = [&] { still.render(); };
    theirs();
    bench::remark("scene.moving: a frame in which nothing moves takes " + std::to_string(bench::milliseconds(theirs)) +
                  " ms");
    const auto ours = [&] {
        moving.moveSome();
        moving.render();
    };
    ours();
    return bench::ratio(ours, theirs, 51);
}

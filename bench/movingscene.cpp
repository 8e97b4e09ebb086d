/*
 * Measures what it costs a frame when some objects of a scene move. Two towns of the same boxes
 * and lamps stand in one renderer; each frame of the first gives new places to fifty boxes before
 * it renders, while the second renders unchanged. Both run once before they are compared, so what
 * a first frame sets up stays out of the ratio.
 */
#include "benchhost.h"
#include "crates.h"
#include "figure.h"
#include "norvane/lights.h"
#include "norvane/scene.h"

#include <random>

using namespace renderer;

namespace {

// A town of boxes, all in view.
class Town {
public:
    static constexpr size_t objectCount = 5000, movingCount = 50;

    explicit Town(IRenderer& renderer)
        : renderer_(renderer),
          crates_(renderer),
          scene_(renderer.createScene()),
          view_(scene_->createView(renderer.getPrimarySurface(), nullptr, nullptr)) {
        for (size_t i = 0; i < objectCount; ++i) {
            objects_.push_back(crates_.create(somewhere(), i % Crates::materialCount));  // the scene ends it
            objects_.back()->setDynamicReceiver(true);
            scene_->addGeometry(objects_.back());
        }
        for (int i = 0; i < 10; ++i) {
            lamps_.emplace_back(renderer.createLightDynamicPoint(somewhere(), {1, 1, 1}, 10, 0));
            scene_->addLight(lamps_.back().get());
        }
        view_->setShadowMode(ShadowMode::off);
    }

    void moveSome() {
        // Takes every hundredth box: i * 5000 / 50 gives 0, 100, 200 and so on up to 4900, the
        // same boxes in each frame.
        for (size_t i = 0; i < movingCount; ++i)
            objects_[i * objectCount / movingCount]->setWorldMatrix(Crates::worldAt(somewhere()));
    }
    void render() {
        renderer_.beginScene();
        view_->render({});
        finish(*static_cast<CRenderer&>(renderer_).core().device());
        renderer_.endScene();
    }

private:
    CVector3 somewhere() {
        std::uniform_real_distribution<float> place(-30, 30);
        return {place(random_), place(random_), place(random_) + 80};
    }

    IRenderer& renderer_;
    const Crates crates_;
    // The fixed seed gives both towns the same places at the start; moveSome then draws further
    // numbers from the town's own sequence.
    std::mt19937 random_{1};
    // Has to stand before view_, whose initializer calls scene_: members are built in the order of
    // their declaration.
    ReleasePtr<IScene> scene_;
    std::vector<ReleasePtr<ILight>> lamps_;
    ReleasePtr<ISceneView> view_;
    std::vector<IGeometryRigid*> objects_;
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

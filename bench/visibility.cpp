/*
 * Times the update of a visibility system over 20000 boxes, against a plain loop that tests the
 * box of each entity with the planes of the view. Both sides have the same eye and lens. The boxes
 * enter the scene before its frame is updated, and the view is made after that.
 */
#include "benchhost.h"
#include "figure.h"
#include "scene/scene.h"

#include <numbers>
#include <random>

using namespace renderer;

namespace {

// Small boxes around the eye. About one in twenty is in view.
struct Boxes {
    static constexpr size_t count = 20000;

    explicit Boxes(CScene& scene) {
        std::mt19937 random(1);
        std::uniform_real_distribution<float> number(-100, 100), angle(0, std::numbers::pi_v<float>);
        tree.box = {{}, {0.5f, 0.5f, 0.5f}};
        tree.leaves = {{1, tree.box}};
        for (size_t i = 0; i < count; ++i) {
            // Half a turn covers all cases, since a box turned by pi looks the same.
            const float a = angle(random), c = std::cos(a), s = std::sin(a);
            // A turn about the y axis, with the position in the last row.
            const CMatrix place{{{c, 0, -s}, {0, 1, 0}, {s, 0, c}, {number(random), number(random), number(random)}}};
            entities.push_back(std::make_unique<CGeomEntity>(scene, transformAabbToObb(place, tree.box)));
            objects.push_back(std::make_unique<CVisObjGeomTree>(*entities.back(), tree, place));
        }
    }

    // Members are destroyed from the last to the first, so the objects go before the entities and
    // the tree they were made from.
    CABTree tree;
    std::vector<std::unique_ptr<CGeomEntity>> entities;
    std::vector<std::unique_ptr<CVisObjGeomTree>> objects;
};

}  // namespace

// What is seen of many boxes, against a test of each of them, as one writes it down.
FIGURE("scene.visibility", 0.5) {
    BenchHost host;
    const auto renderer = host.open();
    const ReleasePtr<IScene> opened(renderer->createScene());
    CScene& scene = static_cast<CScene&>(*opened);
    const Boxes boxes(scene);
    scene.updateFrame();

    const CMatrix4 lens = setPerspectiveFov(1, 1.3f, 0.1f, 200);
    CVisibilitySystem view(scene.visibility(), CVisibilitySystem::root);
    view.setCamera({}, lens);
    const auto ours = [&] { view.update(); };

    const auto planes = buildFrustumPlanes(setupViewFrustum({}, lens));
    size_t seen = 0;
    const auto theirs = [&] {
        // Begun again in each run, so the remark gives the count of one run and not the sum of
        // 101.
        seen = 0;
        for (const auto& entity : boxes.entities) seen += classifyObb(entity->box(), planes) <= 0;
    };
    const double result = bench::ratio(ours, theirs, 101);
    bench::remark(std::to_string(Boxes::count) + " boxes, " + std::to_string(seen) +
                  " in view: " + std::to_string(bench::milliseconds(ours, 101) * 1000) + " us");
    return result;
}

/*
 * Renders the same place in two worlds, one with a usual device and one whose configuration asks
 * for a null device. For each marked view both cameras are set alike, and the time of the null
 * frame is divided by that of the real one. The figure is the largest of these shares, so a cheap
 * view cannot hide a dear one.
 */
#include "benchhost.h"
#include "figure.h"
#include "foundation/math.h"
#include "host/camera.h"
#include "host/place.h"
#include "norvane/camera.h"

#include <devicehooks.h>

#include <algorithm>

// The place that `./run demo` shows, from its ten views.

namespace {

using namespace renderer;

class World {
public:
    explicit World(std::string_view configuration) : host_(configuration) {
        view_->setShadowMode(ShadowMode::soft);
        view_->getCamera()->setFov(0.95f);
        view_->getCamera()->setFar(400);
    }

    // Points of the first flight that carry a true `view`; one without the attribute counts as
    // false and is dropped.
    std::vector<host::Element> views() const {
        std::vector<host::Element> points = walk_.root().children("Flight").at(0).children("Point");
        std::erase_if(points, [](const host::Element& point) { return !point.get("view", false); });
        return points;
    }

    void look(const host::Element& view) {
        host::lookAt(*view_->getCamera(), view.get<CVector3>("at"), view.get<CVector3>("look"));
    }

    void frame() {
        // A fixed step, not the clock, so what a frame has to advance does not depend on how long
        // the last one took.
        place_.advance(1.0 / 60);
        renderer_->beginScene();
        view_->render({});
        finish(*static_cast<CRenderer&>(*renderer_).core().device());
        renderer_->endScene();
    }

private:
    // The order matters: the renderer is opened by the host, the place is made with the renderer
    // and the view with the place. They are destroyed the other way round.
    BenchHost host_;
    ReleasePtr<IRenderer> renderer_ = host_.open(1280, 720);
    host::Place place_{*renderer_, host_.files};
    ReleasePtr<ISceneView> view_ =
        host::owned(place_.scene().createView(renderer_->getPrimarySurface(), nullptr, nullptr));
    host::Description walk_{host_.files, "world/walk.xml"};
};

}  // namespace

// What the module itself takes of a frame: the same one on a device that does nothing, against the one that people see.
FIGURE("world.module", 0.333) {
    World seen("<renderer><HDR/></renderer>"), computed("<renderer><NullDev/><HDR/></renderer>");
    devicehooks::stopRecording(true);
    double worst = 0;
    for (size_t number = 1; const host::Element& view : seen.views()) {
        seen.look(view);
        computed.look(view);
        const double share = bench::ratio([&] { computed.frame(); }, [&] { seen.frame(); }, 7);
        const double whole = bench::milliseconds([&] { seen.frame(); }, 5);
        bench::remark("world: view " + std::to_string(number++) + " takes " + std::to_string(whole) +
                      " ms, of which the module " + std::to_string(100 * share) + " %");
        worst = std::max(worst, share);
    }
    devicehooks::stopRecording(false);
    return worst;
}

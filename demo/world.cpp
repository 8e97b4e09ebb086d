/*
 * Shows one scene through a camera that follows either a set flight or a walking person, while a
 * monk, a bell and a banner move by the same clock. control chooses who leads; draw then advances
 * the place, the camera and the moving things before it renders the view and writes text over it.
 * The two modes share lastFrame_ and flightBegin_: the flight's own time is the frame's time less
 * flightBegin_, which walking pushes forward.
 */
#include "banner.h"
#include "flight.h"
#include "hostedscene.h"
#include "monk.h"
#include "walker.h"

#include "foundation/math.h"
#include "host/camera.h"
#include "host/place.h"

#include <cmath>
#include <numbers>
#include <stdexcept>

// An abbey by the water, in the last light of a summer's day: all that the renderer shows, in one place.

namespace {

using namespace renderer;

CMatrix placeOf(IGeometryRigid& thing) {
    CMatrix place;
    thing.getWorldMatrix(&place);
    return place;
}

class World final : public HostedScene {
public:
    explicit World(const Display& display);

    void control(const Input& input) override;
    bool wantsPointer() const override { return isWalking_; }
    void draw(double seconds, double frameTime) override;

private:
    host::WalkMap readWalkMap();
    CMatrix hangBanner();
    void swingBell(double seconds);
    void moveCamera(double seconds);
    void drawHints(double frameTime);

    // Members are built in the order written here, and later ones use earlier ones: the view,
    // monk, bell and banner need place_, bellPlace_ needs bell_, and walker_ keeps a reference to
    // floor_.
    host::Place place_{*renderer_, files()};
    ReleasePtr<ISceneView> view_ =
        host::owned(place_.scene().createView(renderer_->getPrimarySurface(), nullptr, nullptr));
    Flight flight_{host::Description(files(), "world/walk.xml").root().child("Flight")};
    Monk monk_{*renderer_, place_, host::Description(files(), "world/walk.xml").root().child("Round")};
    IGeometryRigid& bell_ = place_.thing("bell");
    // The bell at rest, read before its first swing. Each swing starts from here, so the angles do
    // not add up over the frames.
    const CMatrix bellPlace_ = placeOf(bell_);
    Banner banner_{*renderer_, place_.scene(), hangBanner(), {.effect = u"BANNER", .width = 1.5f, .height = 2.4f}};
    host::WalkMap floor_ = readWalkMap();
    Walker walker_{floor_};
    bool isWalking_ = false;
    Input input_;
    double lastFrame_ = 0;
    double flightBegin_;
    ReleasePtr<IFont> title_ = createFont(40, true), label_ = createFont(18, false);
};

World::World(const Display& display)
    : HostedScene(display, "<renderer><HDR/></renderer>"),
      // A picture shows the view itself.
      flightBegin_((display.window ? 0 : pictureMoment) - flight_.whenAt(display.view)) {
    if (!view_) throw std::runtime_error("The scene has no view");
    view_->setShadowMode(ShadowMode::soft);
    view_->getCamera()->setFov(0.95f);
    view_->getCamera()->setFar(400);
}

host::WalkMap World::readWalkMap() {
    const auto file = host::owned(files().openReader(u"level/floor"));
    if (!file) throw std::runtime_error("There is no file level/floor");
    return host::WalkMap(*queryInterface<IReadStream>(file.get()));
}

// From the crossbar of its pole.
CMatrix World::hangBanner() {
    constexpr CMatrix crossbar = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 5, -0.11f}}};
    return multiplyAffineMatrix(crossbar, placeOf(place_.thing("bannerpole")));
}

// Around the beam that it hangs from.
void World::swingBell(double seconds) {
    constexpr double period = 2.4;  // in seconds
    constexpr float widest = 0.7f;
    // The angle is 0 at the start, 0.7 radians after 0.6 seconds and 0 again after 1.2. The sine
    // is taken in double, so a long run does not make the swing coarse.
    const float angle = widest * static_cast<float>(std::sin(2 * std::numbers::pi * seconds / period));
    const float sine = std::sin(angle), cosine = std::cos(angle);
    bell_.setWorldMatrix(multiplyAffineMatrix({{{1, 0, 0}, {0, cosine, sine}, {0, -sine, cosine}, {}}}, bellPlace_));
}

// Any key or movement takes over from the flight.
void World::control(const Input& input) {
    const bool wantsToWalk = input.way != CVector2() || input.turn != CVector2();
    if (!isWalking_ && wantsToWalk) {
        // Asks for the time of the last frame, so the walk begins at the view that was last shown.
        // Once walking, begin must not run again, or it would throw the walker back to the flight.
        const auto [at, look] = flight_.find(lastFrame_ - flightBegin_);
        walker_.begin(at, look);
    }
    // Leaving has the last word: if movement comes in the same input, the flight still goes on.
    isWalking_ = (isWalking_ || wantsToWalk) && !input.leaves;
    input_ = input;
}

void World::moveCamera(double seconds) {
    if (isWalking_) {
        walker_.move(input_, static_cast<float>(seconds - lastFrame_));
        // If the flight is left at its 10th second and the walk lasts 5, flightBegin_ grows by 5
        // and the flight resumes at its 10th second.
        flightBegin_ += seconds - lastFrame_;  // it goes on where it was left
    }
    // Must follow the steps above, which need the time of the frame before; draw reads it for
    // place_.advance even earlier.
    lastFrame_ = seconds;
    const Flight::Moment moment =
        isWalking_ ? Flight::Moment{walker_.eye(), walker_.look()} : flight_.find(seconds - flightBegin_);
    host::lookAt(*view_->getCamera(), moment.at, moment.look);
    place_.lookFrom(moment.at);
}

// For people, not for pictures.
void World::drawHints(double frameTime) {
    const WChar* const keys = isWalking_ ? u"W A S D or arrows: walk    Shift: faster    Esc: fly on"
                                         : u"Move the mouse, or press W, to walk on your own";
    label_->drawText(40, static_cast<int32_t>(display_.height) - 50, keys, nullptr, {paper.r, paper.g, paper.b});
    drawFrameTime(*label_, frameTime, static_cast<int32_t>(display_.width) - 40, 40);
}

void World::draw(double seconds, double frameTime) {
    // lastFrame_ stays as it was, so the next frame drawn covers the whole pause in one step.
    if (renderer_->isDeviceLost() && !renderer_->tryRestoreDevice()) return;
    place_.advance(seconds - lastFrame_);
    moveCamera(seconds);
    monk_.walk(seconds);
    swingBell(seconds);
    banner_.wave(static_cast<float>(seconds));

    renderer_->beginScene();
    view_->render({});
    title_->drawText(40, 30, u"The abbey by the water", nullptr, {paper.r, paper.g, paper.b});
    if (display_.window) drawHints(frameTime);
    renderer_->endScene();
    renderer_->getPrimarySurface()->present(nullptr, 0);
}

}  // namespace

std::unique_ptr<Scene> createWorld(const Display& display) {
    return std::make_unique<World>(display);
}

#include "flight.h"
#include "hostedscene.h"

#include "foundation/math.h"
#include "host/camera.h"
#include "host/place.h"
#include "norvane/geometry.h"
#include "norvane/shaders.h"

#include <cmath>
#include <numbers>
#include <stdexcept>

// What light does in a room, all of it baked: the sun through the windows, half of it through a fence, the red that a
// wall throws on the white one beside it, and the dark below a table. The lighting grid shines on the ball.

namespace {

using namespace renderer;

class BakedRoom final : public HostedScene {
public:
    explicit BakedRoom(const Display& display);

    void draw(double seconds, double frameTime) override;

private:
    void moveCamera(double seconds);
    void rollBall(double seconds);

    host::Place place_{*renderer_, files(), "room"};
    ReleasePtr<ISceneView> view_ =
        host::owned(place_.scene().createView(renderer_->getPrimarySurface(), nullptr, nullptr));
    Flight flight_{host::Description(files(), "world/room/walk.xml").root().children("Flight").at(0)};
    IGeometryRigid& ball_ = place_.thing("ball");
    ReleasePtr<IFont> title_ = createFont(40, true), label_ = createFont(18, false);
};

// Light in a window is much brighter than what is left of it in the corners.
BakedRoom::BakedRoom(const Display& display) : HostedScene(display, "<renderer><HDR/></renderer>") {
    if (!view_) throw std::runtime_error("The scene has no view");
    view_->getCamera()->setFov(0.95f);
    // As eyes do that have got used to the room. Without floating-point targets there is nothing to expose.
    if (IShaderConstants* const picture = view_->getHDRConstants(3)) {
        IShaderConstTable<float>& values = *picture->getFloats();
        values.set(static_cast<uint32_t>(values.find("Exposure")), 1.4f);
    }
}

void BakedRoom::moveCamera(double seconds) {
    const auto [at, look] = flight_.find(seconds);
    host::lookAt(*view_->getCamera(), at, look);
}

// From the sun into the shade and back, slower at both ends.
void BakedRoom::rollBall(double seconds) {
    constexpr float radius = 0.22f;
    constexpr CVector3 sun = {2.2f, radius, 4.1f}, shade = {0.35f, radius, 2.9f};
    constexpr double period = 8;  // in seconds
    const float part = 0.5f - 0.5f * static_cast<float>(std::sin(2 * std::numbers::pi * seconds / period));
    const CVector3 way = shade - sun, ahead = normalizeVector3(way), aside = cross({0, 1, 0}, ahead);
    const float angle = part * length(way) / radius, sine = std::sin(angle), cosine = std::cos(angle);
    const CVector3 up = CVector3{0, 1, 0} * cosine + ahead * sine, forwards = ahead * cosine - CVector3{0, 1, 0} * sine;
    ball_.setWorldMatrix({{aside, up, forwards, sun + way * part}});
}

void BakedRoom::draw(double seconds, double frameTime) {
    if (renderer_->isDeviceLost() && !renderer_->tryRestoreDevice()) return;
    moveCamera(seconds);
    rollBall(seconds);
    renderer_->beginScene();
    view_->render({});
    title_->drawText(40, 30, u"Baked light", nullptr, {paper.r, paper.g, paper.b});
    label_->drawText(40, static_cast<int32_t>(display_.height) - 50,
                     u"All this light was computed beforehand. The ball takes its own from a grid in the air.", nullptr,
                     {paper.r, paper.g, paper.b});
    drawFrameTime(*label_, frameTime, static_cast<int32_t>(display_.width) - 40, 40);
    renderer_->endScene();
    renderer_->getPrimarySurface()->present(nullptr, 0);
}

}  // namespace

std::unique_ptr<Scene> createBakedRoom(const Display& display) {
    return std::make_unique<BakedRoom>(display);
}

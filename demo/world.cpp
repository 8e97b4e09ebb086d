#include "hostedscene.h"

#include "host/camera.h"
#include "norvane/lensflare.h"
#include "norvane/scene.h"
#include "norvane/textures.h"

#include <cmath>
#include <stdexcept>

// A look around in a scene.

namespace {

using namespace renderer;

// In the order of the faces.
constexpr const WChar* skyTextures[] = {u"skybox_south", u"skybox_north", u"skybox_west",
                                        u"skybox_east",  u"skybox_up",    u"skybox_down"};
// Where the sun stands in them.
constexpr CVector3 sun = {0.45f, 0.42f, 0.79f};

// From the sun through the middle of the picture, and beyond.
constexpr ILensFlareConfig::Corona coronas[] = {
    {.index = 0, .position = 1, .scale = 2.6f, .intensity = 0.9f},
    {.index = 1, .position = 1, .scale = 1.3f, .intensity = 0.12f},
    {.index = 3, .position = 0.55f, .scale = 0.16f, .intensity = 0.5f},
    {.index = 2, .position = 0.3f, .scale = 0.3f, .intensity = 0.3f},
    {.index = 3, .position = -0.2f, .scale = 0.1f, .intensity = 0.6f},
    {.index = 2, .position = -0.6f, .scale = 0.5f, .intensity = 0.3f},
    {.index = 1, .position = -1.1f, .scale = 0.9f, .intensity = 0.15f},
};

class World final : public HostedScene {
public:
    explicit World(const Display& display);

    void draw(double seconds, double frameTime) override;

private:
    uint64_t findTexture(const WChar* name);

    ReleasePtr<IScene> scene_ = host::owned(renderer_->createScene());
    ReleasePtr<ISceneView> view_ = host::owned(scene_->createView(renderer_->getPrimarySurface(), nullptr, nullptr));
    ReleasePtr<ILensFlare> flare_ = host::owned(renderer_->createLensFlare({-sun.x, -sun.y, -sun.z}, true));
    host::Camera camera_{1};
    ReleasePtr<IFont> title_ = createFont(40, true), label_ = createFont(18, false);
};

World::World(const Display& display) : HostedScene(display) {
    if (!view_) throw std::runtime_error("The scene has no view");
    for (uint32_t face = 0; face < std::size(skyTextures); ++face)
        scene_->setSkyBoxTexture(face, findTexture(skyTextures[face]));
    flare_->getConfig()->setTexture(findTexture(u"coronas"));
    for (const ILensFlareConfig::Corona& corona : coronas) flare_->getConfig()->addCorona(corona);
    scene_->addLensFlare(flare_.get());
}

uint64_t World::findTexture(const WChar* name) {
    return renderer_->getTextureLibrary()->findTextureID(name);
}

void World::draw(double seconds, double frameTime) {
    if (renderer_->isDeviceLost() && !renderer_->tryRestoreDevice()) return;
    // Slowly around; the sun is in the picture that stands for the scene.
    const float turn = 0.12f * static_cast<float>(seconds - pictureMoment) + 0.3f;
    camera_.lookAt({}, {std::sin(turn), 0.22f, std::cos(turn)});
    CQuat rotation;
    CVector3 translation;
    camera_.getOrientation(&rotation, &translation);
    view_->getCamera()->setOrientation(rotation, translation);

    renderer_->beginScene();
    view_->render({});
    title_->drawText(40, 30, u"A scene", nullptr, {paper.r, paper.g, paper.b});
    drawFrameTime(*label_, frameTime, static_cast<int32_t>(display_.width) - 40, 40);
    renderer_->endScene();
    renderer_->getPrimarySurface()->present(nullptr, 0);
}

}  // namespace

std::unique_ptr<Scene> createWorld(const Display& display) {
    return std::make_unique<World>(display);
}

/*
 * Fills a scene with a level, a billboard, rigid crates, a character and a banner, then moves the
 * camera, the lamp, the banner and the character's head by the time that draw is given. The
 * constructor does the filling once, and it imports a prefab before it creates geometry from it.
 * Everything that moves is set before beginScene, so that a frame shows a single moment. What
 * cannot be loaded throws, and so draw uses its pointers without tests.
 */
#include "banner.h"
#include "hostedscene.h"

#include "foundation/math.h"
#include "foundation/streams.h"
#include "foundation/values.h"
#include "host/camera.h"
#include "host/text.h"
#include "norvane/geometry.h"
#include "norvane/lights.h"
#include "norvane/scene.h"
#include "norvane/textures.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>

// A walk through two rooms under the open sky, with crates and a character that bends, all from the mesh descriptions
// in data/mesh. The door between the rooms has a portal, so that each is drawn only when one can see into it.

namespace {

using namespace renderer;

// The index of a name is the number of the face that gets it, so the order matters.
constexpr const WChar* skyTextures[] = {u"skybox_south", u"skybox_north", u"skybox_west",
                                        u"skybox_east",  u"skybox_up",    u"skybox_down"};

struct Crate {
    CVector3 place;
    // In radians, around the upright axis.
    float turn;
};
constexpr Crate crates[] = {{{-2.6f, 0, 4.6f}, 0.2f},
                            {{-1.4f, 0, 5.1f}, -0.1f},
                            {{-2.1f, 1, 4.8f}, 0.5f},
                            {{2.7f, 0, 3.4f}, 0.7f},
                            {{0.5f, 0, 10.2f}, 0.3f}};

uint64_t readIdentifier(const WChar* text) {
    uint64_t identifier = 0;
    parseBase36(text, identifier);
    return identifier;
}

// A file that can't be opened reads as an empty text and raises no error here.
std::string readMesh(const char* name) {
    std::ifstream file(std::string(SAMPLE_DATA "/mesh/") + name + ".xml", std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

class Geometries final : public HostedScene {
public:
    explicit Geometries(const Display& display);

    void draw(double seconds, double frameTime) override;

private:
    void addRooms();
    void addMountains();
    void addCrates();
    void addDancer();
    void bendDancer(float time);

    ReleasePtr<IScene> scene_ = host::owned(renderer_->createScene());  // owns what is in it
    // Members are built in the order of their declaration: this needs scene_, and scene_ needs the
    // renderer, which the base class has already created.
    ReleasePtr<ISceneView> view_ = host::owned(scene_->createView(renderer_->getPrimarySurface(), nullptr, nullptr));
    ILightDynamicPoint* lamp_ = renderer_->createLightDynamicPoint({}, {0.9f, 0.55f, 0.25f}, 7, 0);
    // Set by addDancer, which throws rather than leave it null. Like lamp_ it is a plain pointer,
    // because the scene owns what it is given.
    IGeometryBAnim* dancer_ = nullptr;
    Banner banner_{*renderer_,
                   *scene_,
                   {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {2.45f, 2.9f, 5.7f}}},
                   {.effect = u"TARTAN", .width = 1.9f, .height = 1.3f, .pictures = {1.5f, 1}}};
    ReleasePtr<IFont> title_ = createFont(40, true), label_ = createFont(18, false);
};

Geometries::Geometries(const Display& display) : HostedScene(display) {
    if (!view_) throw std::runtime_error("The scene has no view");
    for (uint32_t face = 0; face < std::size(skyTextures); ++face)
        scene_->setSkyBoxTexture(face, renderer_->getTextureLibrary()->findTextureID(skyTextures[face]));
    view_->setShadowMode(ShadowMode::soft);
    scene_->setAmbientColor({0.32f, 0.34f, 0.40f});
    // The way the light travels, which is downwards. Multiplied by -10000 it gives a point far off
    // on the sun's side, about 7400 high.
    const CVector3 sunlight = normalizeVector3({0.7f, -0.8f, 0.2f});
    scene_->addLight(renderer_->createLightDynamicDir(sunlight, {0.8f, 0.75f, 0.65f}, 0));
    // Shadows fall away from it. Some light always seems to come from above, so it is much brighter than that.
    scene_->addLight(renderer_->createLightFake(sunlight * -10000, {10, 10, 10}, 20000, 0));
    scene_->addLight(lamp_);

    addRooms();
    addMountains();
    // Writes the file that addCrates then loads as "demo/crate", so the two calls can't change
    // places. The dancer follows the same order.
    importPrefab("crate", readMesh("crate"), false);
    addCrates();
    importPrefab("dancer", readMesh("dancer"), true);
    addDancer();
}

void Geometries::addRooms() {
    const std::string mesh = readMesh("rooms"), polygons = readMesh("rooms_portals");
    CMemoryReadStream source(mesh), portals(polygons);
    host::ErrorSink sink;
    IGeneric* importData = nullptr;
    IGeometryLevel* const level = renderer_->createGeometryLevel(&source, nullptr, &sink, &importData);
    // Taken over before the check below, so that it is released on the exception too. The import
    // of the level fills it, and the import of the portals reads it.
    const auto dataOwner = host::owned(importData);
    // Without a level the portals are not tried. Both imports report to the same sink, whose last
    // text goes into the message.
    if (!level || !level->importPortals(&portals, importData, &sink))
        throw std::runtime_error("Can't import the rooms: " + sink.lastText());
    level->setAllVisible(false);  // as it is when a game loads a level
    scene_->addGeometry(level);
}

// In the background they stay as far away as they are, wherever one goes.
void Geometries::addMountains() {
    IGeometryBillboard* const mountains = renderer_->createGeometryBillboard(readIdentifier(u"RIDGE"));
    mountains->setPosition({1, 2.2f, 10});
    mountains->setAxis({0, 1, 0});
    mountains->setSize(9, 4);
    scene_->addGeometry(mountains, IScene::background);
}

void Geometries::addCrates() {
    for (const Crate& crate : crates) {
        IGeometryRigid* const geometry = renderer_->createGeometryRigidEx(u"demo/crate", nullptr, nullptr);
        if (!geometry) throw std::runtime_error("Can't load the crate");
        const float sine = std::sin(crate.turn), cosine = std::cos(crate.turn);
        // The rows are where the x, y and z axes go, and then the place. A turn of 0.2 takes the x
        // axis to about (0.98, 0, -0.2).
        geometry->setWorldMatrix({{{cosine, 0, -sine}, {0, 1, 0}, {sine, 0, cosine}, crate.place}});
        geometry->setDynamicReceiver(true);
        scene_->addGeometry(geometry);
    }
}

// A character is always part of a composite, which has its place.
void Geometries::addDancer() {
    ICompositeGeometry* const composite = renderer_->createCompositeGeometryEx(0);
    dancer_ = renderer_->createGeometryBAnim(composite, u"demo/dancer", nullptr, nullptr);
    if (!dancer_) throw std::runtime_error("Can't load the dancer");
    composite->setWorldMatrix({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1.3f, 0, 4}}});
    scene_->addGeometry(composite);
}

// The head leans to the sides, around the middle of the body.
void Geometries::bendDancer(float time) {
    // The lean swings between -0.7 and 0.7 radians, about 40 degrees to a side, and repeats after
    // 2 pi / 1.3, about 4.8 seconds.
    const float lean = 0.7f * std::sin(1.3f * time), sine = std::sin(lean), cosine = std::cos(lean);
    // The last row keeps the point (0, 1, 0) where it is: the turn takes it to (-sine, cosine, 0),
    // and adding (sine, 1 - cosine, 0) leads back. Without that row the head would turn around the
    // origin.
    dancer_->setBoneMatrix(dancer_->findBone("Head"),
                           {{{cosine, sine, 0}, {-sine, cosine, 0}, {0, 0, 1}, {sine, 1 - cosine, 0}}});
}

void Geometries::draw(double seconds, double frameTime) {
    // While the device can't be restored the frame is left out, and the next call tries again.
    if (renderer_->isDeviceLost() && !renderer_->tryRestoreDevice()) return;
    const auto time = static_cast<float>(seconds);
    bendDancer(time);
    banner_.wave(time);
    lamp_->setPosition({1.5f * std::sin(0.5f * time), 2, 8.5f});
    // Along a narrow ellipse, through the door and back.
    const float way = 0.2f * time, sine = std::sin(way), cosine = std::cos(way);
    // One round takes 2 pi / 0.2, about 31 seconds. The eye goes from z -2.5 to 8.5 and back, and
    // at most 0.4 to either side.
    const CVector3 eye = {0.4f * sine, 1.8f, 3 - 5.5f * cosine};
    // The target lies along the derivative of the eye's path, a little lowered, so the camera
    // looks where it goes. A quarter of the way round the eye is at (0.4, 1.8, 3) and looks along
    // (0, -0.2, 5.5). Whoever changes the ellipse has to change both lines.
    host::lookAt(*view_->getCamera(), eye, eye + CVector3{0.4f * cosine, -0.2f, 5.5f * sine});
    view_->getCamera()->setFov(0.9f);

    SCENE_RENDER_STAT statistics;
    renderer_->beginScene();
    view_->render({}, nullptr, false, &statistics);
    title_->drawText(40, 30, u"Geometry", nullptr, {paper.r, paper.g, paper.b});
    drawFrameTime(*label_, frameTime, static_cast<int32_t>(display_.width) - 40, 40);
    // The count comes from the view's render, so it can be written only after that, and it leaves
    // out the texts.
    const WText draws = host::toWide(std::to_string(statistics.draws) + " draws");
    label_->drawText(40, 80, draws.c_str(), nullptr, {paper.r, paper.g, paper.b});
    renderer_->endScene();
    renderer_->getPrimarySurface()->present(nullptr, 0);
}

}  // namespace

std::unique_ptr<Scene> createGeometry(const Display& display) {
    return std::make_unique<Geometries>(display);
}

/*
 * Runs five particle systems in a yard built from computed meshes. The constructor turns each mesh
 * into a prefab, shows it, and fills the collider before the particle systems are tied to it. Each
 * frame, draw first brings the simulation up to the current time in short steps, moving the censer
 * and its smoke together, then sets the firelight and the camera, and renders. The table of
 * samples is the shared source of places: the logs, the firelight and the censer's hook are all
 * worked out from it.
 */
#include "hostedscene.h"
#include "mesh.h"

#include "foundation/math.h"
#include "foundation/values.h"
#include "host/camera.h"
#include "host/collider.h"
#include "host/text.h"
#include "norvane/lights.h"
#include "norvane/particles.h"
#include "norvane/prefabs.h"
#include "norvane/scene.h"
#include "norvane/textures.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <stdexcept>
#include <vector>

// The sample particle systems in a yard at dusk, lit by the fire. The smoke comes from a censer that swings.

namespace {

using namespace renderer;

constexpr float pi = std::numbers::pi_v<float>;
constexpr float chainLength = 1.5f;  // of the censer

// Indexes both `samples` and particles_, so the rows of `samples` must keep this order.
// exhibitCount stays last, as it gives their size.
enum Exhibit : size_t { fireflies, smoke, fire, fountain, heat, exhibitCount };

struct Sample {
    const WChar* system;
    CVector3 place;  // where its particles come from
};
constexpr Sample samples[exhibitCount] = {{u"fireflies", {-3.9f, 0.1f, -1}},
                                          {u"smoke", {-2.1f, 1, 0.6f}},
                                          {u"fire", {0, 0.15f, -1.2f}},
                                          {u"fountain", {2.3f, 0.9f, 0.6f}},
                                          {u"heat", {3.9f, 0.65f, -1}}};

// In the order of the faces.
constexpr const WChar* skyTextures[] = {u"dusk_south", u"dusk_north", u"dusk_west",
                                        u"dusk_east",  u"dusk_up",    u"dusk_down"};

struct Lamp {
    CVector3 place;
    ColorRGB color;
    float range;
};
// In the water, and in the coals
constexpr Lamp lamps[] = {{{2.3f, 1.2f, 0.1f}, {0.1f, 0.45f, 0.75f}, 2.6f},
                          {{3.9f, 0.95f, -1}, {2.2f, 0.5f, 0.12f}, 1.4f}};

// What stands in the yard, turned around its upright axis.
struct Solid {
    // Also the name of the prefab, so two solids must not share it.
    const char* name;
    std::vector<CVector2> outline;
    const WChar* effect;  // by its ID in the library's file
    CVector3 place;
    bool isCovered = false;  // its texture lies on it, and does not run around it
};
const Solid solids[] = {
    {"hearth", {{0, 0.1f}, {0.45f, 0.1f}, {0.5f, 0.25f}, {0.62f, 0.25f}, {0.68f, 0}}, u"BRICKS", {0, 0, -1.2f}},
    {"basin",
     {{0, 0.8f}, {0.12f, 0.75f}, {0.12f, 0.3f}, {0.85f, 0.3f}, {0.85f, 0.45f}, {1, 0.45f}, {1.05f, 0}},
     u"SAND",
     {2.3f, 0, 0.6f}},
    {"brazier", {{0.5f, 0.5f}, {0.55f, 0.6f}, {0.6f, 0.6f}, {0.3f, 0.2f}, {0.4f, 0}}, u"TREADPLATE", {3.9f, 0, -1}},
    {"coals", {{0, 0.66f}, {0.2f, 0.64f}, {0.4f, 0.57f}, {0.53f, 0.5f}}, u"COBBLES", {3.9f, 0, -1}, true},
    {"meadow", {{0, 0.22f}, {0.5f, 0.2f}, {0.9f, 0.12f}, {1.3f, 0}}, u"GRASS", {-3.9f, 0, -1}, true},
    {"post", {{0, 2.65f}, {0.05f, 2.6f}, {0.05f, 1.8f}, {0.055f, 0.9f}, {0.06f, 0}}, u"PLANKS", {-3.2f, 0, 0.6f}},
};
// Those that move or lie.
const Solid censer = {"censer",
                      {{0.006f, chainLength},
                       {0.006f, 0.15f},
                       {0.05f, 0.12f},
                       {0.11f, 0.06f},
                       {0.13f, 0},
                       {0.11f, -0.06f},
                       {0.05f, -0.12f},
                       {0, -0.13f}},
                      u"RUST",
                      {}};
// Modelled upright from 0 to 1.3, and laid on its side by addSolids.
const Solid beam = {"beam", {{0, 1.3f}, {0.04f, 1.3f}, {0.04f, 0}}, u"PLANKS", {}};
// The origin is in the middle of the log, which is the point that addFirewood places.
const Solid firewood = {"log", {{0, 0.3f}, {0.05f, 0.3f}, {0.06f, -0.3f}, {0, -0.3f}}, u"PLANKS", {}};

// What sparks and drops bounce off, beside the ground: wall, hearth and water.
const CObb3D obstacles[] = {
    {{0, 0, 3.5f}, {20, 1.1f, 0.5f}}, {{0, 0, -1.2f}, {0.5f, 0.1f, 0.5f}}, {{2.3f, 0, 0.6f}, {0.8f, 0.3f, 0.8f}}};

// No turn, just a move: the last row of a matrix is the position.
CMatrix at(const CVector3& place) {
    return {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, place}};
}

Mesh makeFloor() {
    // Rows go from far to near, z from 4 to -12, so that the triangles of makeGrid face up. The
    // texture repeats every 2 metres both ways: 24 / 12 and 16 / 8.
    return makeGrid(16, 12, [](float x, float y) {
        return Mesh::Vertex{{24 * x - 12, 0, 4 - 16 * y}, {0, 1, 0}, {12 * x, 8 * y}};
    });
}

Mesh makeWall() {
    // Rows go from the top edge down, so that the wall faces the camera at negative z. Here too
    // the texture repeats every 2 metres, as 1.1 / 0.55 is 2.
    return makeGrid(16, 4, [](float x, float y) {
        return Mesh::Vertex{{24 * x - 12, 1.1f * (1 - y), 3}, {0, 0, -1}, {12 * x, 0.55f * y}};
    });
}

Mesh makeSolid(const Solid& solid) {
    constexpr uint16_t sides = 32;
    Mesh mesh = turnOutline(solid.outline, sides);
    if (solid.isCovered)
        for (auto& [position, normal, uv] : mesh.vertices) uv = {position.x, -position.z};
    return mesh;
}

class Particles final : public HostedScene {
public:
    explicit Particles(const Display& display);

    void draw(double seconds, double frameTime) override;

private:
    void makePrefab(const char* name, const Mesh& mesh, const WChar* effect);
    IGeometryRigid* show(const char* name, const CMatrix& place);
    IGeometryRigid* show(const Solid& solid);
    void addSolids();
    void addFirewood();
    void addParticles();
    void swingCenser(float time);
    void flicker(float time);
    void advance(double seconds);
    void drawTexts(double frameTime);

    host::Collider obstacles_;                                          // outlives the particles
    // Members are destroyed from the last to the first: the view goes before the scene, and the
    // scene with its particles before the collider they point to.
    ReleasePtr<IScene> scene_ = host::owned(renderer_->createScene());  // owns what is in it
    ReleasePtr<ISceneView> view_ = host::owned(scene_->createView(renderer_->getPrimarySurface(), nullptr, nullptr));
    // Starts without a place or a colour. flicker sets both before the first frame is rendered.
    ILightDynamicPoint* firelight_ = renderer_->createLightDynamicPoint({}, {}, 9, 0);
    IGeometryRigid* censer_ = nullptr;
    std::array<IGeometryParticles*, exhibitCount> particles_{};
    // How far the simulation has come, in seconds. advance moves it up to the time of the frame.
    double moment_ = 0;
    ReleasePtr<IFont> title_ = createFont(40, true), label_ = createFont(18, false);
};

Particles::Particles(const Display& display) : HostedScene(display) {
    if (!view_) throw std::runtime_error("The scene has no view");
    for (uint32_t face = 0; face < std::size(skyTextures); ++face)
        scene_->setSkyBoxTexture(face, renderer_->getTextureLibrary()->findTextureID(skyTextures[face]));
    scene_->setAmbientColor({0.13f, 0.12f, 0.17f});
    scene_->setRBufferTexture(renderer_->getTextureLibrary()->findTextureID(u"shimmer"));
    scene_->addLight(
        renderer_->createLightDynamicDir(normalizeVector3({0.7f, -0.5f, -0.3f}), {0.26f, 0.18f, 0.15f}, 0));
    scene_->addLight(firelight_);
    for (const auto& [place, color, range] : lamps)
        scene_->addLight(renderer_->createLightDynamicPoint(place, color, range, 0));
    addSolids();
    addParticles();
}

// The renderer keeps it with its effect as long as that is not saved.
void Particles::makePrefab(const char* name, const Mesh& mesh, const WChar* effect) {
    importPrefab(name, describeMesh(mesh), false);
    IGeneric* importData = nullptr;
    const auto example =
        host::owned(renderer_->createGeometryRigidEx((u"demo/" + host::toWide(name)).c_str(), nullptr, &importData));
    const auto dataOwner = host::owned(importData);
    if (!example) throw std::runtime_error(std::string("Can't load the prefab ") + name);
    setEffect(*renderer_, *example->getMaterials(), mesh, effect, importData);
}

// The prefab must have been made under this name before. The scene owns the result, and the
// pointer is for moving it.
IGeometryRigid* Particles::show(const char* name, const CMatrix& place) {
    IGeometryRigid* const geometry =
        renderer_->createGeometryRigidEx((u"demo/" + host::toWide(name)).c_str(), nullptr, nullptr);
    geometry->setWorldMatrix(place);
    scene_->addGeometry(geometry);
    return geometry;
}

IGeometryRigid* Particles::show(const Solid& solid) {
    makePrefab(solid.name, makeSolid(solid), solid.effect);
    return show(solid.name, at(solid.place));
}

void Particles::addSolids() {
    // Has to come before the first makePrefab, which passes the import data of its example on to
    // setEffect.
    renderer_->getPrefabManager()->setKeepInitData(true);
    makePrefab("yard", makeFloor(), u"COBBLES");
    show("yard", {});
    makePrefab("wall", makeWall(), u"BRICKS");
    show("wall", {});
    for (const Solid& solid : solids) show(solid);
    // Replaces the place that show gave it. The beam's upright axis now points along x, so it
    // reaches from -3.3 to -2 at a height of 2.5, over the censer's hook at x = -2.1.
    show(beam)->setWorldMatrix({{{0, -1, 0}, {1, 0, 0}, {0, 0, 1}, {-3.3f, 2.5f, 0.6f}}});
    censer_ = show(censer);
    addFirewood();
    // The particle systems get a pointer to this collider in addParticles, which runs after this.
    obstacles_.ground = 0;
    obstacles_.boxes.assign(std::begin(obstacles), std::end(obstacles));
}

// Logs that lean against each other.
void Particles::addFirewood() {
    constexpr int count = 5;
    // One prefab serves for the five logs, so it is made outside the loop.
    makePrefab(firewood.name, makeSolid(firewood), firewood.effect);
    for (int i = 0; i < count; ++i) {
        const float angle = 2 * pi * static_cast<float>(i) / count, sine = std::sin(angle), cosine = std::cos(angle);
        // Each log leans inwards as it rises. `across` is level and at a right angle to `along`,
        // so with their cross product the three rows turn the log without bending it.
        const CVector3 along = normalizeVector3({-0.7f * sine, 0.6f, -0.7f * cosine}), across = {cosine, 0, -sine};
        // The first log has its middle at (0, 0.3, -1). Half its length is 0.3, so its lower end
        // comes down to about 0.1, the floor of the hearth.
        const CVector3 middle = samples[fire].place + CVector3{0.2f * sine, 0.15f, 0.2f * cosine};
        show(firewood.name, {{across, along, cross(across, along), middle}});
    }
}

void Particles::addParticles() {
    for (size_t i = 0; i < exhibitCount; ++i) {
        // A new sink for each system, so that the message belongs to the one that failed.
        host::ErrorSink sink;
        particles_[i] = renderer_->createGeometryParticlesEx(samples[i].system, 0, &sink);
        if (!particles_[i]) throw std::runtime_error(sink.lastText());
        particles_[i]->setWorldMatrix(at(samples[i].place));
        // Keeps a pointer to the member, which is why obstacles_ must live longer than the
        // particles.
        particles_[i]->setCollider(&obstacles_);
        particles_[i]->advanceByDescriptionTime();
        scene_->addGeometry(particles_[i]);
    }
}

void Particles::swingCenser(float time) {
    // Swings up to 0.45 radians to either side, once in about 3.3 seconds.
    const float angle = 0.45f * std::sin(1.9f * time), sine = std::sin(angle), cosine = std::cos(angle);
    // A chain's length above the smoke's place, so that the censer hangs at that place when the
    // angle is 0.
    const CVector3 hook = samples[smoke].place + CVector3{0, chainLength, 0};
    // Turns the censer around the hook, not around its own middle: the point (0, chainLength, 0)
    // of the mesh lands on the hook at any angle. Smoke and censer get the same matrix, so that
    // they stay together.
    const CMatrix place = {
        {{cosine, sine, 0}, {-sine, cosine, 0}, {0, 0, 1}, hook + CVector3{sine, -cosine, 0} * chainLength}};
    censer_->setWorldMatrix(place);
    particles_[smoke]->setWorldMatrix(place);
}

void Particles::flicker(float time) {
    // Three sines that do not keep time with each other look irregular. Their sum stays within
    // 0.25, so the strength lies between 0.75 and 1.25.
    const float strength =
        1 + 0.12f * std::sin(11 * time) + 0.08f * std::sin(17.3f * time) + 0.05f * std::sin(29 * time);
    firelight_->setPosition(samples[fire].place + CVector3{0.05f * std::sin(7 * time), 0.75f, -0.1f});
    firelight_->setColor(ColorRGB{1.5f, 0.8f, 0.34f} * strength);
}

void Particles::advance(double seconds) {
    // Short steps, in which the smoke leaves the censer all along its way.
    constexpr double longest = 0.02;
    // From 0 to 0.05 seconds takes steps of 0.02, 0.02 and 0.01. After a long gap the loop makes
    // up for the whole of it, and when time has not moved on it does nothing.
    while (moment_ < seconds) {
        const double step = std::min(seconds - moment_, longest);
        moment_ += step;
        // Comes before the systems advance, so that new smoke starts from where the censer is at
        // this step.
        swingCenser(static_cast<float>(moment_));
        for (IGeometryParticles* const system : particles_) system->advance(static_cast<uint32_t>(step * 1e6));
    }
}

void Particles::drawTexts(double frameTime) {
    uint32_t count = 0;
    for (IGeometryParticles* const system : particles_) count += system->getParticleCount();
    title_->drawText(40, 30, u"Particles", nullptr, {paper.r, paper.g, paper.b});
    drawFrameTime(*label_, frameTime, static_cast<int32_t>(display_.width) - 40, 40);
    label_->drawText(42, 76, host::toWide(std::to_string(count) + " live").c_str(), nullptr,
                     {paper.r, paper.g, paper.b});
}

void Particles::draw(double seconds, double frameTime) {
    // Returns before moment_ changes, so the time missed is simulated once the device is back.
    if (renderer_->isDeviceLost() && !renderer_->tryRestoreDevice()) return;
    const auto time = static_cast<float>(seconds);
    advance(seconds);
    flicker(time);
    // The eye drifts up to 1.2 to either side while the target stays fixed, so the yard seems to
    // turn a little.
    host::lookAt(*view_->getCamera(), {1.2f * std::sin(0.2f * (time - 2)), 1.35f, -7.6f}, {0, 1.5f, 0});
    view_->getCamera()->setFov(0.78f);

    renderer_->beginScene();
    view_->render({});
    // The count is taken after advance, so it fits the particles in this picture.
    drawTexts(frameTime);
    renderer_->endScene();
    renderer_->getPrimarySurface()->present(nullptr, 0);
}

}  // namespace

std::unique_ptr<Scene> createParticles(const Display& display) {
    return std::make_unique<Particles>(display);
}

/*
 * Shows a hill with plants, pebbles and a tree under one sun, and moves a camera over it. The
 * constructor loads and bakes in a fixed order: the ground, then the plants, which heightAt asks
 * for the height where the tree stands, and last the light, which needs the import data kept from
 * each load. After that, each frame goes through draw, which sways the plants, places the camera
 * with heightAt and renders. Input changes just the wind flag that draw reads and the fog of the
 * scene.
 */
#include "hostedscene.h"

#include "foundation/math.h"
#include "foundation/streams.h"
#include "foundation/values.h"
#include "host/camera.h"
#include "host/text.h"
#include "norvane/detailedobjects.h"
#include "norvane/fog.h"
#include "norvane/lighting.h"
#include "norvane/lights.h"
#include "norvane/prefabs.h"
#include "norvane/scene.h"
#include "norvane/textures.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <utility>

// A walk through a meadow. data/meadow.png says what grows where.

namespace {

using namespace renderer;

// One row ties a colour of the picture to the prefab that grows there. Both plant objects read the
// same picture, and `sways` decides which of them gets the prefab.
struct Sort {
    uint32_t color;  // in the picture
    const WChar* prefab;
    bool sways = true;
};
constexpr Sort sorts[] = {
    {0xFF5A8F3C, u"grass"},      {0xFF9CC45F, u"turf"},     {0xFFE0C878, u"oatgrass"}, {0xFFD8402C, u"poppy"},
    {0xFFFFFFFF, u"daisy"},      {0xFF1F6B34, u"fern"},     {0xFF2F9E6E, u"dock"},     {0xFF8C8C8C, u"pebble", false},
    {0xFF4A5FD0, u"cornflower"}, {0xFFA184DA, u"lavender"},
};

// The place in the array is the number of the face, so the order matters.
constexpr const WChar* skyTextures[] = {u"skybox_south", u"skybox_north", u"skybox_west",
                                        u"skybox_east",  u"skybox_up",    u"skybox_down"};
// Where the sun stands in them.
constexpr CVector3 sun = {0.45f, 0.42f, 0.79f};
constexpr ColorRGB sunlight = {1.65f, 1.35f, 0.95f};

class Meadow final : public HostedScene {
public:
    explicit Meadow(const Display& display);

    void control(const Input& input) override;
    void draw(double seconds, double frameTime) override;

private:
    void addGround(const std::string& mesh);
    void addPlants(const std::string& mesh);
    void sow(IGeometryDetailedObject& meadow, IGeneric* importData, bool sways);
    void addTree();
    void bakeSun();
    float heightAt(float x, float z) const;
    void blow(float time);
    void moveCamera(float time);

    ReleasePtr<IScene> scene_ = host::owned(renderer_->createScene());  // owns what is in it
    // Made from scene_, so it has to be declared after it, and is then released before it.
    ReleasePtr<ISceneView> view_ = host::owned(scene_->createView(renderer_->getPrimarySurface(), nullptr, nullptr));
    // The sources of their meshes stay for the bake, and to ask where the ground is.
    IGeometryStatic* ground_ = nullptr;
    IGeometryDetailedObjectAnim* plants_ = nullptr;
    IGeometryDetailedObjectStatic* stones_ = nullptr;
    IGeometryRigid* tree_ = nullptr;
    ReleasePtr<IGeneric> groundSource_, plantSource_, stoneSource_, treeSource_;
    bool isWindy_ = true;
    // The time of the last frame that was drawn, from which draw works out how far the plants move
    // on.
    double shown_ = 0;
    ReleasePtr<IFont> title_ = createFont(40, true), label_ = createFont(18, false);
};

Meadow::Meadow(const Display& display) : HostedScene(display) {
    if (!view_) throw std::runtime_error("The scene has no view");
    for (uint32_t face = 0; face < std::size(skyTextures); ++face)
        scene_->setSkyBoxTexture(face, renderer_->getTextureLibrary()->findTextureID(skyTextures[face]));
    scene_->setAmbientColor({0.56f, 0.60f, 0.66f});
    view_->getCamera()->setFov(0.9f);
    // `sun` points towards the sun and light travels the other way, hence the minus. bakeSun
    // passes the same two constants, so live and baked light agree.
    scene_->addLight(renderer_->createLightDirectional(-sun, sunlight, 0));
    scene_->setFogType(static_cast<uint32_t>(FogType::linear));
    auto* const fog = queryInterface<IFogParametersLinear>(scene_->getFogParameters());
    fog->setColor({0.80f, 0.85f, 0.88f});
    // Linear between the two distances: what is 59 away, halfway from 8 to 110, is half hidden.
    fog->setBegin(8);
    fog->setEnd(110);

    std::ifstream file(SAMPLE_DATA "/mesh/hill.xml", std::ios::binary);
    // Read once and given to the ground and to both plant objects, so that they share one hill.
    const std::string mesh(std::istreambuf_iterator<char>(file), {});
    addGround(mesh);
    // Has to come before addTree, because heightAt sends its ray at plants_ and needs
    // plantSource_.
    addPlants(mesh);
    addTree();
    bakeSun();
}

void Meadow::addGround(const std::string& mesh) {
    CMemoryReadStream source(mesh);
    IGeneric* importData = nullptr;
    ground_ = renderer_->createGeometryStatic(&source, nullptr, nullptr, &importData);
    if (!ground_) throw std::runtime_error("Can't import the hill");
    groundSource_.reset(importData);
    uint64_t effect = 0;
    // The library finds an effect by a number, and the ID is that number written in base 36.
    parseBase36(u"MEADOW", effect);
    ground_->getMaterials()->getMaterial(0)->setEffect(renderer_->getEffectLibrary()->getEffect(effect), importData);
    scene_->addGeometry(ground_);
}

void Meadow::addPlants(const std::string& mesh) {
    // Two imports read the same text, each through a stream of its own, so that both begin at the
    // start.
    CMemoryReadStream source(mesh), sourceAgain(mesh);
    IGeneric *importData = nullptr, *stonesData = nullptr;
    plants_ = renderer_->createDetailedObjectAnim(true, &source, nullptr, &importData);
    stones_ = renderer_->createDetailedObjectStatic(true, &sourceAgain, nullptr, &stonesData);
    // Both sources get their owners before the check, so they are released even if one of the
    // imports failed.
    plantSource_.reset(importData);
    stoneSource_.reset(stonesData);
    if (!plants_ || !stones_) throw std::runtime_error("Can't import the hill");
    plants_->setSpeed(0.4f);
    sow(*plants_, importData, true);
    sow(*stones_, stonesData, false);
}

void Meadow::sow(IGeometryDetailedObject& meadow, IGeneric* importData, bool sways) {
    host::ErrorSink sink;
    if (!meadow.generatePlants(host::toWide(SAMPLE_DATA "/meadow.png").c_str(), &sink, importData))
        throw std::runtime_error("There are no plants: " + sink.lastText());
    for (uint32_t type = 0; type < meadow.getPlantTypeCount(); ++type) {
        // For example, 0xFF8C8C8C is the pebble, which does not sway: stones_ gets its prefab and
        // plants_ passes it over. A colour that is not in the table gives the end, which must be
        // ruled out before `sort` is read.
        const auto sort = std::ranges::find(sorts, meadow.getPlantTypeColor(type, importData), &Sort::color);
        if (sort != std::end(sorts) && sort->sways == sways) meadow.setPlantTypePrefab(type, sort->prefab, importData);
    }
    scene_->addGeometry(&meadow);
}

void Meadow::addTree() {
    constexpr float x = 5.5f, z = -5;
    IGeneric* importData = nullptr;
    // Set before the tree is created, because bakeSun works from the tree's import data.
    renderer_->getPrefabManager()->setKeepInitData(true);
    tree_ = renderer_->createGeometryRigidEx(u"oldtree", nullptr, &importData);
    if (!tree_) throw std::runtime_error("Can't load the tree");
    treeSource_.reset(importData);
    // The last row is the position. The tree is not turned, and its origin is set at the height of
    // the hill there.
    tree_->setWorldMatrix({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {x, heightAt(x, z), z}}});
    scene_->addGeometry(tree_);
}

// The tree's shadow lies on the ground, and on each plant that stands in it.
void Meadow::bakeSun() {
    constexpr uint32_t channel = 0;
    constexpr float groundTexels = 3;  // for a metre
    host::ErrorSink sink;
    // Declared before the bake that it creates, so that the bake is released first.
    const ReleasePtr<ILightmapBuilder> builder(renderer_->createLightmapBuilder());
    const ReleasePtr<ILightmapBuilderScene> bake(builder->createScene(0.5f, 0, &sink));
    if (!bake) throw std::runtime_error("Can't bake light: " + sink.lastText());
    // Puts a geometry into the bake at its place in the world and returns the handle by which its
    // light is stored later. The plants do not go in, so they receive the baked shadows of the
    // ground and the tree but add none.
    const auto add = [&](auto& geometry, const ReleasePtr<IGeneric>& source) {
        const ReleasePtr<ISimpleMesh> mesh(geometry.createSimpleMesh(0, nullptr, source.get()));
        CMatrix place;
        geometry.getWorldMatrix(&place);
        return bake->addObject(mesh->getVertexCount(), mesh->getVertices(), mesh->getFaceCount(), mesh->getFaces(),
                               place, geometry.createSampler(source.get()));
    };
    ILightmapObject* const ground = add(*ground_, groundSource_);
    ILightmapObject* const tree = add(*tree_, treeSource_);
    bake->addDirectionalLight("sun", -sun, sunlight, 1, 0, channel);

    // One density for each face of the hill, so the list must be as long as the material's face
    // count.
    const std::vector<float> densities(ground_->getMaterials()->getMaterial(0)->getFaceCount(), groundTexels);
    // Comes after both objects and the light are in the bake. The chain stops at the first step
    // that fails.
    if (!ground_->storeBakedLighting(bake.get(), ground, channel, {.density = densities.data()}, 1, groundSource_.get(),
                                     nullptr, &sink) ||
        !tree_->storeBakedLighting(bake.get(), tree, channel, {}, 1, treeSource_.get(), nullptr, &sink) ||
        !plants_->bakeLight(bake.get(), channel, 0, plantSource_.get(), nullptr) ||
        !stones_->bakeLight(bake.get(), channel, 0, stoneSource_.get(), nullptr))
        throw std::runtime_error("Can't bake light: " + sink.lastText());
}

// Sends a ray straight down from a height of 100, so the ground must lie below that. A hit at a
// depth of 97.5 means a height of 2.5. If the call leaves `depth` alone, the result is 0.
float Meadow::heightAt(float x, float z) const {
    constexpr float sky = 100;
    float depth = sky;
    plants_->intersectRay({{x, sky, z}, {0, -1, 0}}, false, plantSource_.get(), &depth);
    return sky - depth;
}

void Meadow::control(const Input& input) {
    switch (input.number) {
        case 1: isWindy_ = true; break;
        case 2: isWindy_ = false; break;
        case 3: scene_->setFogType(static_cast<uint32_t>(FogType::linear)); break;
        case 4: scene_->setFogType(static_cast<uint32_t>(FogType::none)); break;
        default: break;
    }
}

// A breeze, and now and then a gust that bends everything.
void Meadow::blow(float time) {
    // The sine within the sine makes the gusts irregular. The fourth power keeps them rare:
    // halfway up, 0.5 becomes 0.0625, and the amplitude is about 0.07 against 0.28 at the peak.
    const float gust = std::pow(0.5f + 0.5f * std::sin(0.9f * time + std::sin(0.37f * time)), 4.0f);
    plants_->setAmplitude(isWindy_ ? 0.06f + 0.22f * gust : 0);
}

// Up the path and back, higher on the way.
void Meadow::moveCamera(float time) {
    // Goes from 0 to 1 and back in about 126 seconds, slowing down at both ends. With it, z runs
    // from -20.5 to -5.5 and the eye rises from 1.5 to 5.5 above the ground.
    const float way = 0.5f - 0.5f * std::cos(0.05f * time);
    const float z = -20.5f + 15 * way, x = 0.6f + 2.6f * std::sin(0.17f * z + 1.1f) + 0.04f * (z + 20);
    const CVector3 eye = {x, heightAt(x, z) + 1.5f + 4 * way, z};
    // The target is a point just ahead of the eye, so this is a direction: it turns from right to
    // left and further down as the camera climbs.
    host::lookAt(*view_->getCamera(), eye, eye + CVector3{0.25f - 0.5f * way, -0.08f - 0.25f * way, 1});
}

void Meadow::draw(double seconds, double frameTime) {
    if (renderer_->isDeviceLost() && !renderer_->tryRestoreDevice()) return;
    // update takes microseconds: from 2.000 to 2.016 seconds is about 16000. The maximum keeps a
    // clock that went back from becoming a huge unsigned number. Frames skipped for a lost device
    // leave shown_ as it was, so the next one makes up for them.
    plants_->update(static_cast<uint32_t>(std::max(seconds - std::exchange(shown_, seconds), 0.0) * 1e6));
    blow(static_cast<float>(seconds));
    moveCamera(static_cast<float>(seconds));

    renderer_->beginScene();
    view_->render({});
    title_->drawText(40, 30, u"A meadow", nullptr, {paper.r, paper.g, paper.b});
    label_->drawText(40, static_cast<int32_t>(display_.height) - 50, u"1: wind    2: calm    3: fog    4: clear air",
                     nullptr, {paper.r, paper.g, paper.b});
    drawFrameTime(*label_, frameTime, static_cast<int32_t>(display_.width) - 40, 40);
    renderer_->endScene();
    renderer_->getPrimarySurface()->present(nullptr, 0);
}

}  // namespace

std::unique_ptr<Scene> createMeadow(const Display& display) {
    return std::make_unique<Meadow>(display);
}

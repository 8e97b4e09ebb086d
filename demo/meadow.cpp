#include "hostedscene.h"

#include "foundation/math.h"
#include "foundation/streams.h"
#include "foundation/values.h"
#include "host/camera.h"
#include "host/text.h"
#include "norvane/detailedobjects.h"
#include "norvane/fog.h"
#include "norvane/lights.h"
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

struct Sort {
    uint32_t color;  // in the picture
    const WChar* prefab;
};
constexpr Sort sorts[] = {
    {0xFF5A8F3C, u"grass"},      {0xFF9CC45F, u"turf"},     {0xFFE0C878, u"oatgrass"}, {0xFFD8402C, u"poppy"},
    {0xFFFFFFFF, u"daisy"},      {0xFF1F6B34, u"fern"},     {0xFF2F9E6E, u"dock"},     {0xFF8C8C8C, u"pebble"},
    {0xFF4A5FD0, u"cornflower"}, {0xFFA184DA, u"lavender"},
};

constexpr const WChar* skyTextures[] = {u"skybox_south", u"skybox_north", u"skybox_west",
                                        u"skybox_east",  u"skybox_up",    u"skybox_down"};
// Where the sun stands in them.
constexpr CVector3 sun = {0.45f, 0.42f, 0.79f};

class Meadow final : public HostedScene {
public:
    explicit Meadow(const Display& display);

    void draw(double seconds, double frameTime) override;

private:
    void addGround(const std::string& mesh);
    void addPlants(const std::string& mesh);
    float heightAt(float x, float z) const;

    ReleasePtr<IScene> scene_ = host::owned(renderer_->createScene());  // owns what is in it
    ReleasePtr<ISceneView> view_ = host::owned(scene_->createView(renderer_->getPrimarySurface(), nullptr, nullptr));
    IGeometryDetailedObjectAnim* plants_ = nullptr;
    ReleasePtr<IGeneric> importData_;  // of the plants: it knows the ground
    double shown_ = 0;
    host::Camera camera_{1};
    ReleasePtr<IFont> title_ = createFont(40, true), label_ = createFont(18, false);
};

Meadow::Meadow(const Display& display) : HostedScene(display) {
    if (!view_) throw std::runtime_error("The scene has no view");
    for (uint32_t face = 0; face < std::size(skyTextures); ++face)
        scene_->setSkyBoxTexture(face, renderer_->getTextureLibrary()->findTextureID(skyTextures[face]));
    scene_->setAmbientColor({0.46f, 0.49f, 0.54f});
    scene_->addLight(renderer_->createLightDynamicDir(-sun, {0.72f, 0.62f, 0.46f}, 0));
    scene_->setFogType(static_cast<uint32_t>(FogType::linear));
    auto* const fog = queryInterface<IFogParametersLinear>(scene_->getFogParameters());
    fog->setColor({0.80f, 0.85f, 0.88f});
    fog->setBegin(8);
    fog->setEnd(110);

    std::ifstream file(SAMPLE_DATA "/mesh/hill.xml", std::ios::binary);
    const std::string mesh(std::istreambuf_iterator<char>(file), {});
    addGround(mesh);
    addPlants(mesh);
}

void Meadow::addGround(const std::string& mesh) {
    CMemoryReadStream source(mesh);
    IGeneric* importData = nullptr;
    IGeometryStatic* const ground = renderer_->createGeometryStatic(&source, nullptr, nullptr, &importData);
    if (!ground) throw std::runtime_error("Can't import the hill");
    const ReleasePtr<IGeneric> owner(importData);
    uint64_t effect = 0;
    parseBase36(u"MEADOW", effect);
    ground->getMaterials()->getMaterial(0)->setEffect(renderer_->getEffectLibrary()->getEffect(effect), importData);
    scene_->addGeometry(ground);
}

void Meadow::addPlants(const std::string& mesh) {
    CMemoryReadStream source(mesh);
    IGeneric* importData = nullptr;
    host::ErrorSink sink;
    plants_ = renderer_->createDetailedObjectAnim(true, &source, &sink, &importData);
    importData_.reset(importData);
    if (!plants_ || !plants_->generatePlants(host::toWide(SAMPLE_DATA "/meadow.png").c_str(), &sink, importData))
        throw std::runtime_error("There are no plants: " + sink.lastText());
    for (uint32_t type = 0; type < plants_->getPlantTypeCount(); ++type) {
        const auto sort = std::ranges::find(sorts, plants_->getPlantTypeColor(type, importData), &Sort::color);
        if (sort != std::end(sorts)) plants_->setPlantTypePrefab(type, sort->prefab, importData);
    }
    plants_->setAmplitude(0.12f);
    plants_->setSpeed(0.3f);
    scene_->addGeometry(plants_);
}

float Meadow::heightAt(float x, float z) const {
    constexpr float sky = 100;
    float depth = sky;
    plants_->intersectRay({{x, sky, z}, {0, -1, 0}}, false, importData_.get(), &depth);
    return sky - depth;
}

void Meadow::draw(double seconds, double frameTime) {
    if (renderer_->isDeviceLost() && !renderer_->tryRestoreDevice()) return;
    plants_->update(static_cast<uint32_t>((seconds - std::exchange(shown_, seconds)) * 1e6));

    const auto time = static_cast<float>(seconds);
    const float z = -21 + 0.25f * time, x = 0.5f + 2.6f * std::sin(0.17f * z + 1.1f);
    const CVector3 eye = {x, heightAt(x, z) + 1.5f, z};
    camera_.lookAt(eye, eye + CVector3{0.25f, -0.08f, 1});
    CQuat rotation;
    CVector3 translation;
    camera_.getOrientation(&rotation, &translation);
    view_->getCamera()->setOrientation(rotation, translation);
    view_->getCamera()->setFov(0.9f);

    renderer_->beginScene();
    view_->render({});
    title_->drawText(40, 30, u"A meadow", nullptr, {paper.r, paper.g, paper.b});
    drawFrameTime(*label_, frameTime, static_cast<int32_t>(display_.width) - 40, 40);
    renderer_->endScene();
    renderer_->getPrimarySurface()->present(nullptr, 0);
}

}  // namespace

std::unique_ptr<Scene> createMeadow(const Display& display) {
    return std::make_unique<Meadow>(display);
}

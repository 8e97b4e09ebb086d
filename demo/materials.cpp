#include "hostedscene.h"
#include "mesh.h"

#include "foundation/math.h"
#include "foundation/values.h"
#include "host/camera.h"
#include "norvane/lights.h"
#include "norvane/scene.h"
#include "norvane/textures.h"

#include <cmath>
#include <stdexcept>

// Sample effects on spheres, in the sun and the light of a lamp that goes around them.

namespace {

using namespace renderer;

struct Sample {
    const WChar* effect;  // as the library's file names it
    const WChar* name;
};

// The upper row, then the lower one, through which one sees the wall behind it.
constexpr Sample samples[] = {
    {u"BRICKS", u"bricks"},    {u"COBBLES", u"cobbles"},    {u"PLANKS", u"planks"},
    {u"SAND", u"sand"},        {u"RUST", u"rusty paint"},   {u"TREADPLATE", u"tread plate"},
    {u"MARBLE", u"marble"},    {u"PAINT", u"glossy paint"}, {u"CHROME", u"chrome"},
    {u"WINDOW", u"window"},    {u"TARTAN", u"tartan"},      {u"LEAVES", u"leaves"},
    {u"FENCE", u"wire fence"}, {u"GLASS", u"glass"},        {u"BUBBLE", u"soap bubble"},
    {u"MIST", u"mist"},        {u"HOTAIR", u"hot air"},     {u"MONITOR", u"monitor"},
};
constexpr size_t columns = 9;

constexpr const WChar* skyTextures[] = {u"skybox_south", u"skybox_north", u"skybox_west",
                                        u"skybox_east",  u"skybox_up",    u"skybox_down"};

// A quay, on which the balls lie in two rows, at a pool.
constexpr float shore = -1.4f, waterLevel = -1.35f, bottom = -2.6f, quayLevel = -1;
enum SceneRender : uint32_t { waterPlane = 1, monitorPicture = 2 };

class Materials final : public HostedScene {
public:
    explicit Materials(const Display& display);

    void draw(double seconds, double frameTime) override;

private:
    IGeometryStatic* add(const WChar* effect, const Mesh& mesh, const CVector3& place = {});
    void addGround();
    void addWater();
    void addMonitor(const CVector3& place);
    void show(IGeometryStatic& geometry, SceneRender picture);
    void drawNames();
    static CVector3 placeOf(size_t sample);

    ReleasePtr<ISceneRender> water_ = host::owned(renderer_->createSceneRender(waterPlane)),
                             monitor_ = host::owned(renderer_->createSceneRender(monitorPicture));
    ReleasePtr<IScene> scene_ = host::owned(renderer_->createScene());  // owns what is in it
    ReleasePtr<ISceneView> view_ = host::owned(scene_->createView(renderer_->getPrimarySurface(), nullptr, nullptr));
    ILightDynamicPoint* lamp_ = renderer_->createLightDynamicPoint({}, {0.7f, 0.45f, 0.2f}, 7, 0);
    host::Camera camera_{1};
    ReleasePtr<IFont> title_ = createFont(40, true), label_ = createFont(18, false);
};

Materials::Materials(const Display& display) : HostedScene(display) {
    if (!view_) throw std::runtime_error("The scene has no view");
    ITextureLibrary& textures = *renderer_->getTextureLibrary();
    for (uint32_t face = 0; face < std::size(skyTextures); ++face)
        scene_->setSkyBoxTexture(face, textures.findTextureID(skyTextures[face]));
    scene_->setRBufferTexture(textures.findTextureID(u"shimmer"));
    scene_->setAmbientColor({0.32f, 0.34f, 0.40f});
    scene_->addLight(renderer_->createLightDynamicDir(normalizeVector3({0.5f, -0.8f, 0.5f}), {0.8f, 0.75f, 0.65f}, 0));
    scene_->addLight(lamp_);

    addGround();
    addWater();
    const Mesh ball = makeBall();
    for (size_t i = 0; i + 1 < std::size(samples); ++i) add(samples[i].effect, ball, placeOf(i));
    addMonitor(placeOf(std::size(samples) - 1));
}

CVector3 Materials::placeOf(size_t sample) {
    const auto column = static_cast<float>(sample % columns), row = static_cast<float>(sample / columns);
    const float step = 2.2f;
    return {step * (column - 0.5f * (columns - 1)), step * (1 - row), step * (1 - row)};
}

IGeometryStatic* Materials::add(const WChar* effect, const Mesh& mesh, const CVector3& place) {
    IGeometryStatic* const geometry = createGeometry(*renderer_, mesh, effect);
    geometry->setWorldMatrix({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, place}});
    scene_->addGeometry(geometry);
    return geometry;
}

void Materials::addGround() {
    constexpr float end = 40, width = 2 * end;
    Mesh quay, shelf, grass, sand;
    addPanel(quay, {{-end, quayLevel, 1.2f}, {width, 0, 0}, {0, 0, shore - 1.2f}, 2});
    addPanel(quay, {{-end, quayLevel, shore}, {width, 0, 0}, {0, bottom - quayLevel, 0}, 2});
    addPanel(shelf, {{-11, 1.2f, 3.4f}, {22, 0, 0}, {0, 0, -2.2f}, 2});
    addPanel(shelf, {{-11, 1.2f, 1.2f}, {22, 0, 0}, {0, -2.2f, 0}, 2});
    addPanel(grass, {{-end, quayLevel, end}, {width, 0, 0}, {0, 0, 1.2f - end}, 3});
    addPanel(sand, {{-end, bottom, shore}, {width, 0, 0}, {0, 0, -end}, 3});
    add(u"COBBLES", quay);
    add(u"PLANKS", shelf);
    add(u"GRASS", grass);
    add(u"SAND", sand);
}

void Materials::addWater() {
    constexpr float end = 40;
    water_->setPlane({0, 1, 0, -waterLevel});
    water_->setMirror(true);
    scene_->addSceneRender(water_.get());
    Mesh surface;
    addPanel(surface, {{-end, waterLevel, shore}, {2 * end, 0, 0}, {0, 0, -end}, 4});
    show(*add(u"WATER", surface), waterPlane);
}

// A window to another place: the same quay, much farther away.
void Materials::addMonitor(const CVector3& place) {
    monitor_->setPlane({0, 0, -1, place.z});
    monitor_->setTransform({}, {19, -5.9f, 22}, false);
    scene_->addSceneRender(monitor_.get());
    Mesh screen, casing;
    addPanel(screen, {{-0.9f, 0.6f, 0}, {1.8f, 0, 0}, {0, -1.2f, 0}});
    addPanel(casing, {{-1, 0.7f, 0.05f}, {2, 0, 0}, {0, -1.7f, 0}});
    show(*add(u"MONITOR", screen, place), monitorPicture);
    add(u"TREADPLATE", casing, place);
}

void Materials::show(IGeometryStatic& geometry, SceneRender picture) {
    auto* const shown = queryInterface<ISceneRenderList>(&geometry);
    shown->setSceneRenderCount(1);
    shown->setSceneRender(0, picture);
}

void Materials::drawNames() {
    CMatrix4 toClip;
    view_->getCamera()->getViewProjection(&toClip);
    for (size_t i = 0; i < std::size(samples); ++i) {
        const CVector3 foot = placeOf(i) + CVector3{0, -1.05f, -0.3f};
        const CVector4 clip = transformVector4({foot.x, foot.y, foot.z, 1}, toClip);
        TextSize size;
        label_->getTextExtent(&size, samples[i].name);
        const int32_t x = truncToInt((clip.x / clip.w + 1) / 2 * static_cast<float>(display_.width)) - size.width / 2;
        const int32_t y = truncToInt((1 - clip.y / clip.w) / 2 * static_cast<float>(display_.height)) + 4;
        label_->drawText(x + 1, y + 1, samples[i].name, nullptr, {0, 0, 0});
        label_->drawText(x, y, samples[i].name, nullptr, {paper.r, paper.g, paper.b});
    }
}

void Materials::draw(double seconds, double frameTime) {
    if (renderer_->isDeviceLost() && !renderer_->tryRestoreDevice()) return;
    const auto time = static_cast<float>(seconds);
    lamp_->setPosition({6 * std::sin(0.5f * time), 1.5f, -2.2f + std::cos(0.5f * time)});
    camera_.lookAt({1.5f * std::sin(0.2f * time), 2.6f, -16.5f}, {0, 0.6f, 0});
    CQuat rotation;
    CVector3 translation;
    camera_.getOrientation(&rotation, &translation);
    view_->getCamera()->setOrientation(rotation, translation);
    view_->getCamera()->setFov(0.66f);

    renderer_->beginScene();
    view_->render({});
    drawNames();
    title_->drawText(40, 30, u"Materials", nullptr, {paper.r, paper.g, paper.b});
    drawFrameTime(*label_, frameTime, static_cast<int32_t>(display_.width) - 40, 40);
    renderer_->endScene();
    renderer_->getPrimarySurface()->present(nullptr, 0);
}

}  // namespace

std::unique_ptr<Scene> createMaterials(const Display& display) {
    return std::make_unique<Materials>(display);
}

/*
 * Shows one sample for each effect in two rows and lets keys change the light, the fog and the
 * renderer's profile. Materials keeps the choices and one Gallery, which owns the renderer and the
 * scene. Light and fog are set on the gallery that stands, while a new profile needs a new
 * renderer and so replaces the gallery. Two further renders, for the water and for the monitor,
 * are tied by number to the geometry that shows them.
 */
#include "hostedscene.h"
#include "mesh.h"

#include "foundation/math.h"
#include "foundation/values.h"
#include "host/camera.h"
#include "norvane/fog.h"
#include "norvane/lights.h"
#include "norvane/scene.h"
#include "norvane/textures.h"

#include <algorithm>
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
// The 18 samples fill two rows of nine. The last one gets a flat screen instead of a ball, so the
// monitor has to stay at the end of the list.
constexpr size_t columns = 9;

// The index of a name is the number of the face that gets it.
constexpr const WChar* skyTextures[] = {u"skybox_south", u"skybox_north", u"skybox_west",
                                        u"skybox_east",  u"skybox_up",    u"skybox_down"};

// A quay, on which the balls lie in two rows, at a pool.
constexpr float shore = -1.4f, waterLevel = -1.35f, bottom = -2.6f, quayLevel = -1;
// The number that a render is created with is also the one that show() gives to a geometry, and so
// the two find each other. Each render needs a number of its own.
enum SceneRender : uint32_t { waterPlane = 1, monitorPicture = 2 };

// What people can change, each with a key of its own.
struct Lights {
    const WChar* name;
    bool sun, lamp;
};
constexpr Lights lightings[] = {
    {u"sun and lamp", true, true}, {u"sun", true, false}, {u"lamp", false, true}, {u"none", false, false}};

struct Fog {
    const WChar* name;
    FogType type = FogType::none;
    float begin = 0;
    float reach = 0;  // where it ends, or how dense it is
};
// For the linear types the last number goes to setEnd, so the first of them runs from 10 to 40.
// For the exponential ones it goes to setDensity. The fog on the ground thickens downwards, hence
// an end of -2 below a beginning of 2.5.
constexpr Fog fogs[] = {{u"none"},
                        {u"linear", FogType::linear, 10, 40},
                        {u"exponential", FogType::exponential, 12, 0.08f},
                        {u"on the ground, linear", FogType::heightLinear, 2.5f, -2},
                        {u"on the ground, exponential", FogType::heightExponential, 1, -0.5f}};

// Only a new renderer has another one.
struct Profile {
    const WChar* name;
    const char* configuration;
};
constexpr Profile profiles[] = {{u"the best", "<renderer/>"},
                                {u"fx_2_0", "<renderer><Profile force='fx_2_0'/></renderer>"},
                                {u"fx_2_a", "<renderer><Profile force='fx_2_a'/></renderer>"},
                                {u"fx_2_b", "<renderer><Profile force='fx_2_b'/></renderer>"}};

// Steps through an array and begins again after its end: of four entries, index 3 is followed by
// 0. It refers to the array and does not copy it, so the array has to outlive it.
template <typename T, size_t count>
class Choice {
public:
    explicit Choice(const T (&all)[count]) : all_(all) {}
    const T& current() const { return all_[index_]; }
    void next() { index_ = (index_ + 1) % count; }

private:
    const T (&all_)[count];
    size_t index_ = 0;
};
// Kept outside the gallery, so that the light and the fog stay as chosen when a new profile
// replaces it.
struct Choices {
    Choice<Lights, std::size(lightings)> lights{lightings};
    Choice<Fog, std::size(fogs)> fog{fogs};
    Choice<Profile, std::size(profiles)> profile{profiles};
};

class Gallery final : public HostedScene {
public:
    Gallery(const Display& display, const Choices& choices);

    void choose(const Choices& choices);

    void draw(double seconds, double frameTime) override;

private:
    IGeometryStatic* add(const WChar* effect, const Mesh& mesh, const CVector3& place = {});
    void addGround();
    void addWater();
    void addMonitor(const CVector3& place);
    void show(IGeometryStatic& geometry, SceneRender picture);
    void drawNames();
    static CVector3 placeOf(size_t sample);

    // Declared before scene_ and so released after it, because the scene is given plain pointers
    // to both.
    ReleasePtr<ISceneRender> water_ = host::owned(renderer_->createSceneRender(waterPlane)),
                             monitor_ = host::owned(renderer_->createSceneRender(monitorPicture));
    ReleasePtr<IScene> scene_ = host::owned(renderer_->createScene());  // owns what is in it
    ReleasePtr<ISceneView> view_ = host::owned(scene_->createView(renderer_->getPrimarySurface(), nullptr, nullptr));
    // The scene owns both lights once the constructor has added them. These pointers are kept to
    // switch the lights and to move the lamp.
    ILightDynamicDir* sun_ =
        renderer_->createLightDynamicDir(normalizeVector3({0.5f, -0.8f, 0.5f}), {0.8f, 0.75f, 0.65f}, 0);
    ILightDynamicPoint* lamp_ = renderer_->createLightDynamicPoint({}, {0.7f, 0.45f, 0.2f}, 7, 0);
    IGeometryStatic* surface_ = nullptr;  // of the water
    // The seconds that the last draw was given. It starts at 0 in every new gallery, although the
    // time of the caller runs on.
    double lastFrame_ = 0;
    WText keys_;  // what they do, and what was chosen
    ReleasePtr<IFont> title_ = createFont(40, true), label_ = createFont(18, false);
};

// The configuration goes to the base class, which creates the renderer before the members here ask
// it for their parts.
Gallery::Gallery(const Display& display, const Choices& choices)
    : HostedScene(display, choices.profile.current().configuration) {
    if (!view_) throw std::runtime_error("The scene has no view");
    ITextureLibrary& textures = *renderer_->getTextureLibrary();
    for (uint32_t face = 0; face < std::size(skyTextures); ++face)
        scene_->setSkyBoxTexture(face, textures.findTextureID(skyTextures[face]));
    scene_->setRBufferTexture(textures.findTextureID(u"shimmer"));
    scene_->setAmbientColor({0.32f, 0.34f, 0.40f});
    scene_->addLight(sun_);
    scene_->addLight(lamp_);

    addGround();
    addWater();
    const Mesh ball = makeBall();
    for (size_t i = 0; i + 1 < std::size(samples); ++i) add(samples[i].effect, ball, placeOf(i));
    addMonitor(placeOf(std::size(samples) - 1));
    // Gives a new gallery the state that was chosen earlier, and fills keys_ before the first
    // draw.
    choose(choices);
}

// Sets everything again and not just what changed, so that it serves a new gallery as well as a
// standing one.
void Gallery::choose(const Choices& choices) {
    sun_->setEnabled(choices.lights.current().sun);
    lamp_->setEnabled(choices.lights.current().lamp);

    const auto& [name, type, begin, reach] = choices.fog.current();
    scene_->setFogType(static_cast<uint32_t>(type));
    // Asked for only after the type is set, because the type decides which of the two interfaces
    // below they have. If there are none, nothing is left to set.
    if (IFogParameters* const fog = scene_->getFogParameters()) {
        fog->setColor({0.55f, 0.62f, 0.66f});
        fog->setBegin(begin);
        fog->setRelative(false);
        if (type == FogType::linear || type == FogType::heightLinear)
            queryInterface<IFogParametersLinear>(fog)->setEnd(reach);
        else
            queryInterface<IFogParametersExp>(fog)->setDensity(reach);
    }

    // The first text is made a WText because two plain literals can't be added with +.
    keys_ = WText(u"1  Light: ") + choices.lights.current().name + u"     2  Fog: " + name + u"     3  Profile: " +
            choices.profile.current().name;
}

CVector3 Gallery::placeOf(size_t sample) {
    // Sample 0 gets column 0 and row 0, which is (-8.8, 2.2, 2.2). Sample 17 gets column 8 and row
    // 1, which is (8.8, 0, 0). The upper row is thus also farther from the camera, which stands at
    // a negative z.
    const auto column = static_cast<float>(sample % columns), row = static_cast<float>(sample / columns);
    const float step = 2.2f;
    return {step * (column - 0.5f * (columns - 1)), step * (1 - row), step * (1 - row)};
}

// The pointer it returns stays the scene's, so callers may use it but not release it.
IGeometryStatic* Gallery::add(const WChar* effect, const Mesh& mesh, const CVector3& place) {
    IGeometryStatic* const geometry = createGeometry(*renderer_, mesh, effect);
    geometry->setWorldMatrix({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, place}});
    scene_->addGeometry(geometry);
    return geometry;
}

void Gallery::addGround() {
    constexpr float end = 40, width = 2 * end;
    Mesh quay, shelf, grass, sand;
    // A panel is a corner and two edges that start there. The top of the quay goes from z 1.2 by
    // -2.6 to the shore at -1.4, and its wall from there down by 1.6 to the bottom. Since they
    // share the named levels, they still meet when one of these changes.
    addPanel(quay, {{-end, quayLevel, 1.2f}, {width, 0, 0}, {0, 0, shore - 1.2f}, 2});
    addPanel(quay, {{-end, quayLevel, shore}, {width, 0, 0}, {0, bottom - quayLevel, 0}, 2});
    // Carries the upper row, whose centres are at y 2.2 and z 2.2. Its front goes from 1.2 down by
    // 2.2 and ends at the quay's level, -1.
    addPanel(shelf, {{-11, 1.2f, 3.4f}, {22, 0, 0}, {0, 0, -2.2f}, 2});
    addPanel(shelf, {{-11, 1.2f, 1.2f}, {22, 0, 0}, {0, -2.2f, 0}, 2});
    addPanel(grass, {{-end, quayLevel, end}, {width, 0, 0}, {0, 0, 1.2f - end}, 3});
    addPanel(sand, {{-end, bottom, shore}, {width, 0, 0}, {0, 0, -end}, 3});
    add(u"COBBLES", quay);
    add(u"PLANKS", shelf);
    add(u"GRASS", grass);
    add(u"SAND", sand);
}

void Gallery::addWater() {
    constexpr float end = 40;
    // The plane is where y + 1.35 is 0, which is the water's level. The surface below uses the
    // same constant, as the mirror image fits only if both lie at one height.
    water_->setPlane({0, 1, 0, -waterLevel});
    water_->setMirror(true);
    water_->setFullPrecision(true);  // its alpha says how far ripples may reach at the shore
    scene_->addSceneRender(water_.get());
    Mesh surface;
    addPanel(surface, {{-end, waterLevel, shore}, {2 * end, 0, 0}, {0, 0, -end}, 4});
    // Kept because draw moves its textures on.
    surface_ = add(u"WATER", surface);
    show(*surface_, waterPlane);
}

// A window to another place: the same quay, much farther away.
void Gallery::addMonitor(const CVector3& place) {
    // The plane is where z equals that of the screen, and its normal points to negative z, where
    // the camera is.
    monitor_->setPlane({0, 0, -1, place.z});
    monitor_->setTransform({}, {19, -5.9f, 22}, false);
    scene_->addSceneRender(monitor_.get());
    Mesh screen, casing;
    addPanel(screen, {{-0.9f, 0.6f, 0}, {1.8f, 0, 0}, {0, -1.2f, 0}});
    // Lies 0.05 behind the screen as the camera sees it, since at the same depth the two would
    // flicker. It is 0.1 wider on three sides and reaches down to the quay at -1.
    addPanel(casing, {{-1, 0.7f, 0.05f}, {2, 0, 0}, {0, -1.7f, 0}});
    show(*add(u"MONITOR", screen, place), monitorPicture);
    add(u"TREADPLATE", casing, place);
}

void Gallery::show(IGeometryStatic& geometry, SceneRender picture) {
    auto* const shown = queryInterface<ISceneRenderList>(&geometry);
    // The list gets its length before its only slot is filled.
    shown->setSceneRenderCount(1);
    shown->setSceneRender(0, picture);
}

void Gallery::drawNames() {
    CMatrix4 toClip;
    // Has to be read after draw has placed the camera, or the names would lag a frame behind the
    // samples.
    view_->getCamera()->getViewProjection(&toClip);
    for (size_t i = 0; i < std::size(samples); ++i) {
        const CVector3 foot = placeOf(i) + CVector3{0, -1.05f, -0.3f};
        const CVector4 clip = transformVector4({foot.x, foot.y, foot.z, 1}, toClip);
        TextSize size;
        label_->getTextExtent(&size, samples[i].name);
        // Dividing by w gives -1 to 1 from left to right, which becomes 0 to the width: 0.5 in
        // 1280 pixels is 960. Half of the text's width is taken off to centre it under the sample.
        const int32_t x = truncToInt((clip.x / clip.w + 1) / 2 * static_cast<float>(display_.width)) - size.width / 2;
        // Turned around, because clip space counts upwards and pixels count downwards: 1 becomes
        // 0, the top edge.
        const int32_t y = truncToInt((1 - clip.y / clip.w) / 2 * static_cast<float>(display_.height)) + 4;
        // A dark copy, one pixel off and drawn first, keeps the name readable on a bright ground.
        label_->drawText(x + 1, y + 1, samples[i].name, nullptr, {0, 0, 0});
        label_->drawText(x, y, samples[i].name, nullptr, {paper.r, paper.g, paper.b});
    }
}

void Gallery::draw(double seconds, double frameTime) {
    if (renderer_->isDeviceLost() && !renderer_->tryRestoreDevice()) return;
    const auto time = static_cast<float>(seconds);
    // The step is in nanoseconds. Held to one second it is at most 1e9, which fits in 32 bits, and
    // a step backwards becomes 0. The limit also matters for the first frame after a change of
    // profile, when lastFrame_ is 0 again.
    surface_->advanceTextures(static_cast<uint32_t>(std::clamp(seconds - lastFrame_, 0.0, 1.0) * 1e9));
    lastFrame_ = seconds;
    // The lamp circles in front of the lower row, 6 to either side and between z -3.2 and -1.2,
    // once in about 12.6 seconds.
    lamp_->setPosition({6 * std::sin(0.5f * time), 1.5f, -2.2f + std::cos(0.5f * time)});
    host::lookAt(*view_->getCamera(), {1.5f * std::sin(0.2f * time), 2.6f, -16.5f}, {0, 0.6f, 0});
    view_->getCamera()->setFov(0.66f);

    renderer_->beginScene();
    view_->render({});
    drawNames();
    title_->drawText(40, 30, u"Materials", nullptr, {paper.r, paper.g, paper.b});
    // Without a window no input is read, so the keys would mean nothing in the picture.
    if (display_.window)
        label_->drawText(40, static_cast<int32_t>(display_.height) - 40, keys_.c_str(), nullptr,
                         {paper.r, paper.g, paper.b});
    drawFrameTime(*label_, frameTime, static_cast<int32_t>(display_.width) - 40, 40);
    renderer_->endScene();
    renderer_->getPrimarySurface()->present(nullptr, 0);
}

class Materials final : public Scene {
public:
    explicit Materials(const Display& display) : display_(display) { open(); }

    void control(const Input& input) override {
        switch (input.number) {
            case 1: choices_.lights.next(); break;
            case 2: choices_.fog.next(); break;
            // Returns without choose(), because the constructor of the new gallery has applied the
            // choices already. Other numbers leave everything as it is.
            case 3: choices_.profile.next(); return open();
            default: return;
        }
        gallery_->choose(choices_);
    }
    void draw(double seconds, double frameTime) override { gallery_->draw(seconds, frameTime); }
    void save(const std::filesystem::path& path) override { gallery_->save(path); }

private:
    void open() {
        // Assigning the new gallery alone would not do, because it would be built before the old
        // one is destroyed. If building it throws, gallery_ stays empty and must not be drawn.
        gallery_.reset();  // the window has one renderer at a time
        gallery_ = std::make_unique<Gallery>(display_, choices_);
    }

    const Display display_;
    Choices choices_;
    std::unique_ptr<Gallery> gallery_;
};

}  // namespace

// The first gallery is opened here already, so a renderer that does not start throws from this
// call and not from the first draw.
std::unique_ptr<Scene> createMaterials(const Display& display) {
    return std::make_unique<Materials>(display);
}

#include "hostedscene.h"
#include "mesh.h"

#include "foundation/math.h"
#include "foundation/values.h"
#include "host/camera.h"
#include "norvane/geometry.h"
#include "norvane/lights.h"
#include "norvane/scene.h"
#include "norvane/textures.h"

#include <cmath>
#include <numbers>
#include <stdexcept>

// Sample effects on spheres, in the sun and the light of a lamp that goes around them.

namespace {

using namespace renderer;

constexpr float pi = std::numbers::pi_v<float>;

struct Sample {
    const WChar* effect;  // as the library's file names it
    const WChar* name;
};

// Those that need no tangents, which only imported meshes have.
constexpr Sample samples[] = {
    {u"BRICKS", u"bricks"}, {u"FENCE", u"wire fence"}, {u"MARBLE", u"polished marble"}, {u"PAINT", u"glossy paint"},
    {u"CHROME", u"chrome"}, {u"GLASS", u"glass"},      {u"BUBBLE", u"soap bubble"},     {u"WINDOW", u"window"},
    {u"GRASS", u"grass"},   {u"LEAVES", u"leaves"},    {u"TARTAN", u"tartan"},          {u"MIST", u"mist"},
};
constexpr size_t columns = 6;

constexpr const WChar* skyTextures[] = {u"skybox_south", u"skybox_north", u"skybox_west",
                                        u"skybox_east",  u"skybox_up",    u"skybox_down"};

Mesh makeSphere() {
    return makeGrid(96, 48, [](float x, float y) {
        const float around = 2 * pi * x, down = pi * y;
        const CVector3 normal = {std::sin(down) * std::sin(around), std::cos(down), -std::sin(down) * std::cos(around)};
        return Mesh::Vertex{normal, normal, {-4 * x, 2 * y}};
    });
}

Mesh makeFloor() {
    constexpr float extent = 40;
    return makeGrid(24, 24, [](float x, float y) {
        return Mesh::Vertex{{(2 * x - 1) * extent, 0, (1 - 2 * y) * extent}, {0, 1, 0}, {30 * x, 30 * y}};
    });
}

class Materials final : public HostedScene {
public:
    explicit Materials(const Display& display);

    void draw(double seconds, double frameTime) override;

private:
    void add(const WChar* effect, const Mesh& mesh, const CVector3& place);
    void drawNames();
    static CVector3 placeOf(size_t sample);

    struct Object {
        IMaterialDynamic* material;
        const Mesh* mesh;
    };
    void write(const Object& object);

    const Mesh sphere_ = makeSphere(), floor_ = makeFloor();
    ReleasePtr<IScene> scene_ = host::owned(renderer_->createScene());  // owns what is in it
    ReleasePtr<ISceneView> view_ = host::owned(scene_->createView(renderer_->getPrimarySurface(), nullptr, nullptr));
    ILightDynamicPoint* lamp_ = renderer_->createLightDynamicPoint({}, {0.7f, 0.45f, 0.2f}, 7, 0);
    std::vector<Object> objects_;
    host::Camera camera_{1};
    ReleasePtr<IFont> title_ = createFont(40, true), label_ = createFont(18, false);
};

Materials::Materials(const Display& display) : HostedScene(display) {
    if (!view_) throw std::runtime_error("The scene has no view");
    for (uint32_t face = 0; face < std::size(skyTextures); ++face)
        scene_->setSkyBoxTexture(face, renderer_->getTextureLibrary()->findTextureID(skyTextures[face]));
    scene_->setAmbientColor({0.32f, 0.34f, 0.40f});
    scene_->addLight(renderer_->createLightDynamicDir(normalizeVector3({0.5f, -0.8f, 0.5f}), {0.8f, 0.75f, 0.65f}, 0));
    scene_->addLight(lamp_);

    add(u"GRASS", floor_, {0, -1.1f, 0});
    for (size_t i = 0; i < std::size(samples); ++i) add(samples[i].effect, sphere_, placeOf(i));
}

CVector3 Materials::placeOf(size_t sample) {
    const auto column = static_cast<float>(sample % columns), row = static_cast<float>(sample / columns);
    return {2.5f * (column - 0.5f * (columns - 1)), 2.6f * row, 1.5f * row};
}

void Materials::add(const WChar* effect, const Mesh& mesh, const CVector3& place) {
    uint64_t identifier = 0;
    parseBase36(effect, identifier);
    IGeometryDynamic* const geometry = renderer_->createGeometryDynamicEx();
    geometry->setWorldMatrix({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, place}});
    IMaterialDynamic* const material = geometry->getMaterials()->addMaterial(
        static_cast<uint32_t>(mesh.vertices.size()), static_cast<uint32_t>(mesh.faces.size() / 3));
    constexpr uint8_t coordinateSet = 0;
    material->beginUpdate();
    material->setNormals(true);
    material->setCoordinateSets(1, &coordinateSet);
    material->endUpdate();
    material->setEffect(renderer_->getEffectLibrary()->getEffect(identifier), nullptr);
    objects_.push_back({material, &mesh});
    write(objects_.back());
    scene_->addGeometry(geometry);
}

void Materials::write(const Object& object) {
    const auto& [material, mesh] = object;
    material->clearContentsLost();
    CVector3* const positions = material->lockPositions();
    if (!positions) return;
    CVector3 low = mesh->vertices[0].position, high = low;
    for (size_t i = 0; i < mesh->vertices.size(); ++i) {
        positions[i] = mesh->vertices[i].position;
        low = minimum(low, positions[i]);
        high = maximum(high, positions[i]);
    }
    material->unlockPositions();
    if (CVector3* const normals = material->lockNormals()) {
        for (size_t i = 0; i < mesh->vertices.size(); ++i)
            normals[i] = mesh->vertices[i].normal * 0.5f + CVector3{0.5f, 0.5f, 0.5f};
        material->unlockNormals();
    }
    if (CVector2* const coordinates = material->lockCoordinates(0)) {
        for (size_t i = 0; i < mesh->vertices.size(); ++i) coordinates[i] = mesh->vertices[i].uv;
        material->unlockCoordinates(0);
    }
    if (uint16_t* const indices = material->lockIndices(static_cast<uint32_t>(mesh->faces.size() / 3))) {
        std::ranges::copy(mesh->faces, indices);
        material->unlockIndices();
    }
    material->setBounds({(low + high) * 0.5f, (high - low) * 0.5f});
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
    for (const Object& object : objects_)
        if (object.material->isContentsLost()) write(object);
    const auto time = static_cast<float>(seconds);
    lamp_->setPosition({6 * std::sin(0.5f * time), 1.5f, -2.2f + std::cos(0.5f * time)});
    camera_.lookAt({1.5f * std::sin(0.2f * time), 2.4f, -11.5f}, {0, 1.1f, 0});
    CQuat rotation;
    CVector3 translation;
    camera_.getOrientation(&rotation, &translation);
    view_->getCamera()->setOrientation(rotation, translation);
    view_->getCamera()->setFov(0.72f);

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

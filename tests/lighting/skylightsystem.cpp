/*
 * Measures the light that reaches a point from a sky of six textures and from displayed lights,
 * less what meshes in between hide. The fixture opens the caches, builds the sky system and offers
 * helpers that paint the sky and make meshes. Measurements in the fixture's tests go through one
 * helper, which wraps the evaluation in a device scene. The tests vary occluders, sky faces,
 * rotation and lamps, take the device away and bring it back, and break a shader that the system
 * needs.
 */
#include "lighting/skylightsystem.h"

#include "folders.h"
#include "lighting/lightmaplightvolume.h"
#include "lighting/testmesh.h"
#include "textures/texturekit.h"

#include <numbers>
#include <numeric>

using namespace renderer;

namespace {

// Four corners in the order of a circle.
using Rectangle = std::array<CVector3, 4>;

// Ends the scene in the destructor, so that it is closed even when a measurement throws, as it
// does on a lost device.
struct DeviceScene {
    explicit DeviceScene(IDirect3DDevice9& device) : device(device) { device.BeginScene(); }
    ~DeviceScene() { device.EndScene(); }

    IDirect3DDevice9& device;
};

struct SkyLight : testing::Test {
    // The sky system can be built only once the caches are open, hence the optional that is filled
    // here.
    SkyLight() {
        kit.openCaches();
        sky.emplace(kit.shaders, kit.textures);
        sky->setScale(1.0f / 256);
    }

    TextureSourcePtr texture(const std::string& image) {
        auto content =
            kit.textures.manager().createTextureFromMemory(image.data(), static_cast<uint32_t>(image.size()));
        return TexturePtr(new CTexture(kit.textures.manager().link(), std::move(content)))->createInstance();
    }
    void paintSky(D3DCOLOR color) {
        for (uint32_t face = 0; face < CSkyLightSystem::skyFaceCount; ++face)
            sky->setTexture(face, texture(kit.flatImage(color)));
    }

    // The two triangles share the diagonal from corner 0 to corner 2, so the corners must go
    // around the rectangle, not across it.
    CDrawnMesh mesh(const Rectangle& corners) {
        constexpr uint32_t faces[] = {0, 1, 2, 0, 2, 3};
        return CDrawnMesh(kit.core, 4, corners.data(), 2, faces, {}, nullptr);
    }

    struct Place {
        CVector3 position, normal;
    };
    // The meshes and lights are passed as bare pointers and must stay alive during the call.
    ColorRGB measure(const Place& place, std::vector<const CDrawnMesh*> occluders = {},
                     std::vector<const IDisplayedLight*> lights = {}) {
        const DeviceScene scene(*kit.core.device());
        return sky->evaluate(place.position, place.normal, occluders, lights);
    }

    // Declared before the sky, which uses its shaders and textures, and so destroyed after it.
    TextureKit kit{{.configuration = TestRooms::drawing, .content = sampleDataFolder}};
    std::optional<CSkyLightSystem> sky;
};

constexpr CVector3 up = {0, 1, 0};
constexpr Rectangle ground = {{{-50, 0, -50}, {-50, 0, 50}, {50, 0, 50}, {50, 0, -50}}};

void expectColor(const ColorRGB& color, const ColorRGB& expected, float tolerance, const char* what) {
    EXPECT_NEAR(color.r, expected.r, tolerance) << what;
    EXPECT_NEAR(color.g, expected.g, tolerance) << what;
    EXPECT_NEAR(color.b, expected.b, tolerance) << what;
}

}  // namespace

TEST_F(SkyLight, IsWhatTheSurroundingsLeaveOpen) {
    paintSky(0xFFFF8000);
    const ColorRGB full = {1, 128 / 255.0f, 0};
    const CDrawnMesh plane = mesh(ground);
    const CDrawnMesh wall = mesh({{{0, 0, -500}, {0, 500, -500}, {0, 500, 500}, {0, 0, 500}}});
    const CDrawnMesh roof = mesh({{{-500, 1, -500}, {-500, 1, 500}, {500, 1, 500}, {500, 1, -500}}});
    // Just above the ground and 0.1 from the wall. The wall is so long and high from there that it
    // hides very nearly half of the sky.
    const Place place = {{0.1f, 0.002f, 0.05f}, up};
    const struct {
        const char* what;
        std::vector<const CDrawnMesh*> occluders;
        float open;
    } cases[] = {
        {"nothing around", {}, 1},
        {"an open plane", {&plane}, 1},
        {"beside a long wall", {&plane, &wall}, 0.5f},
        {"under a roof", {&plane, &wall, &roof}, 0},
    };
    for (const auto& test : cases) expectColor(measure(place, test.occluders), full * test.open, 0.01f, test.what);
}

// Indices of 16 bits do not reach its last vertices, and would leave holes.
TEST_F(SkyLight, IsHiddenByMeshesOfManyVertices) {
    constexpr int edge = 120;  // tiles
    std::vector<CVector3> corners;
    for (int x = 0; x < edge; ++x)
        for (int z = 0; z < edge; ++z)
            for (const auto& [right, back] : {std::pair{0, 0}, {0, 1}, {1, 1}, {0, 0}, {1, 1}, {1, 0}})
                corners.push_back(
                    {static_cast<float>(x + right - edge / 2), 0.1f, static_cast<float>(z + back - edge / 2)});
    std::vector<uint32_t> indices(corners.size());
    std::iota(indices.begin(), indices.end(), 0);
    // 120 * 120 tiles with 6 corners of their own make 86400 vertices, more than the 65536 that 16
    // bits can number.
    const auto count = static_cast<uint32_t>(corners.size());
    const CDrawnMesh roof(kit.core, count, corners.data(), count / 3, indices.data(), {}, nullptr);
    paintSky(0xFFFFFFFF);
    EXPECT_NEAR(measure({{}, up}, {&roof}).r, 0, 0.001f);
}

TEST_F(SkyLight, ComesFromWhereTheSkyIsBright) {
    // The direction in which each sky face lies, in the order of the face numbers.
    constexpr CVector3 directions[] = {{0, 0, -1}, {0, 0, 1}, {-1, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, -1, 0}};
    for (uint32_t face = 0; face < CSkyLightSystem::skyFaceCount; ++face) {
        sky->setTexture(face, texture(kit.flatImage(0xFFFFFFFF)));
        EXPECT_GT(measure({{3, 1, 2}, directions[face]}).r, 0.4f) << face;
        EXPECT_NEAR(measure({{3, 1, 2}, -directions[face]}).r, 0, 0.001f) << face;
        // Darkens the face again, so that the next round has a single bright one.
        sky->setTexture(face, nullptr);
    }
    sky->setTexture(1, texture(kit.flatImage(0xFFFFFFFF)));
    // Face 1 lies towards +z. A quarter turn brings it to +x, so a surface facing -x must stay
    // dark.
    sky->setRotation(std::numbers::pi_v<float> / 2);
    EXPECT_NEAR(measure({{}, {-1, 0, 0}}).r, 0, 0.001f);
    EXPECT_GT(measure({{}, {1, 0, 0}}).r, 0.4f) << "seen from above, it turns clockwise";
}

TEST_F(SkyLight, SurvivesTheLossOfTheDevice) {
    paintSky(0xFFFFFFFF);
    const CDrawnMesh wall = mesh({{{0, 0, -500}, {0, 500, -500}, {0, 500, 500}, {0, 0, 500}}});
    const Place place = {{0.1f, 0, 0}, up};
    const float before = measure(place, {&wall}).r;

    devicehooks::loseDevice(kit.core.device());
    EXPECT_THROW(measure(place, {&wall}), std::runtime_error) << "black would be stored as light";
    // Direct3D 9 refuses to reset a device while resources of its default pool exist, so they are
    // let go before the restore.
    kit.core.discardDeviceObjects();
    EXPECT_THROW(measure(place, {&wall}), std::runtime_error);
    ASSERT_TRUE(kit.core.tryRestoreDevice()) << "nothing keeps the device from being reset";
    // The same mesh and sky are used again without being set up anew, and the result must be equal
    // to the last bit.
    EXPECT_EQ(measure(place, {&wall}).r, before);
}

TEST_F(SkyLight, ComesFromDisplayedLightsToo) {
    // Its corners run the other way round than those of the roof in the first test. Both are seen
    // from below and both hide what is above, so the winding of an occluder does not matter.
    const CDrawnMesh board = mesh({{{-500, 0.5f, -500}, {500, 0.5f, -500}, {500, 0.5f, 500}, {-500, 0.5f, 500}}});
    // The last row moves the mesh: a rectangle of 1000 by 1000 that starts at the origin ends up
    // centred above it, at height 1.
    const CMatrix raised = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {-500, 1, -500}}};
    const CVector3 x = {1000, 0, 0}, z = {0, 0, 1000};
    TestMesh downwards, upwards;
    // The normal is right x up: x cross z points down to the measured place, z cross x points away
    // from it.
    downwards.addRectangle({}, x, z);
    upwards.addRectangle({}, z, x);
    const CLightmapLight::Description red = {.color = {2, 0, 0}};
    const CLightmapLightVolume lamp(red, downwards, raised, 0, &kit.core),
        turnedAway(red, upwards, raised, 0, &kit.core);
    EXPECT_EQ(measure({{}, up}), ColorRGB()) << "in the dark";
    expectColor(measure({{}, up}, {}, {&lamp}), {2, 0, 0}, 0.02f, "under a lamp");
    EXPECT_EQ(measure({{}, -up}, {}, {&lamp}), ColorRGB()) << "on the reverse side";
    expectColor(measure({{}, up}, {&board}, {&lamp}), {}, 0.02f, "behind a board");
    EXPECT_EQ(measure({{}, up}, {}, {&turnedAway}), ColorRGB()) << "behind the lamp";
    paintSky(0xFF0000FF);
    // The lamp fills the whole view, yet the blue arrives undiminished: lamps add light without
    // hiding the sky. The red of 2 also shows that results are not cut off at 1.
    expectColor(measure({{}, up}, {}, {&lamp}), {2, 0, 1}, 0.02f, "it adds to the sky");
    EXPECT_EQ(lamp.displayed(), &lamp);
    // Without a device core there is nothing to display, and the result is null.
    EXPECT_FALSE(CLightmapLightVolume(red, downwards, raised, 0, nullptr).displayed());
}

// Does without the fixture, whose constructor would build the system before the shader could be
// replaced by one that does not compile.
TEST(SkyLightSystem, NeedsItsWeights) {
    TestRooms rooms({.content = sampleDataFolder});
    rooms.openCaches();
    rooms.host.write("tex/procedural/skydome3.hlsl", "float4 main() : COLOR { return nothing; }");
    try {
        CSkyLightSystem(rooms.shaders, rooms.textures);
        FAIL();
    } catch (const std::exception& error) {
        EXPECT_STREQ(error.what(), "can't load procedural texture \"skydome3\"");
    }
}

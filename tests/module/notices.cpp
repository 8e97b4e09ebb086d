/*
 * Calls back into the engine from inside its own notices. The fixture is level listener, geometry
 * listener and render callback in one, and passes what it hears to a function that the test has
 * put into act or actEarly. That function releases, adds or replaces the very objects whose change
 * is being told, so the code that sent the notice must still work when it returns.
 */
#include "foundation/streams.h"
#include "norvane/materials.h"
#include "norvane/prefabs.h"
#include "norvane/scene.h"
#include "norvane/textures.h"
#include "testhost.h"

#include <gtest/gtest.h>

#include <fstream>
#include <functional>

using namespace renderer;

namespace {

// A host that ends, adds and changes things while it hears of others. What still points to something that has ended
// shows with the sanitizers.
struct Notices : testing::Test, IScene::ILevelListener, IGeometryRigid::IListener, ISceneView::IRenderCallback {
    void* query(uint32_t) override { return nullptr; }
    void onLevelsChanged() override { act(); }
    void onLightingBoxChanged() override { act(); }
    void drawNormal() override { actEarly(); }
    void drawRBuffer() override { act(); }

    // Gives null on failure. Otherwise the caller must release the level or add it to a scene,
    // which then ends it.
    IGeometryLevel* createLevel() {
        std::ifstream file(std::string(sampleDataFolder) + "/mesh/rooms.xml");
        const std::string rooms{std::istreambuf_iterator(file), {}};
        CMemoryReadStream mesh(rooms);
        return renderer->createGeometryLevel(&mesh, nullptr, &host.sink, nullptr);
    }

    // Declared before the renderer, so that it is destroyed after it.
    TestHost host;
    TestRendererPtr renderer = host.createRenderer();
    // actEarly starts as a copy, so giving act another function later leaves it empty.
    std::function<void()> act = [] {}, actEarly = act;  // in a frame: before what bends the picture
};

}  // namespace

TEST_F(Notices, MayEndTheLevelThatHasComeOrMovedOrGone) {
    IGeometryLevel* level = nullptr;
    // The pointer is cleared before release is called. A further notice that comes out of the
    // release then finds null and does not release twice.
    const auto end = [&] {
        if (level) std::exchange(level, nullptr)->release();
    };
    const struct {
        const char* what;
        void (*change)(IScene& scene, IGeometryLevel& level);
    } changes[] = {
        {"come", [](IScene& scene, IGeometryLevel& level) { scene.addGeometry(&level); }},
        {"moved",
         [](IScene&, IGeometryLevel& level) {
             level.setWorldMatrix({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 0, 0}}});
         }},
        {"gone", [](IScene& scene, IGeometryLevel& level) { scene.removeGeometry(&level); }},
    };
    for (const auto& [what, change] : changes) {
        const auto scene = host::owned(renderer->createScene());
        level = createLevel();
        ASSERT_TRUE(level) << host.failure();
        // A level can be moved or removed only once it is in the scene. It is added before the
        // listener is set, so that the notice comes from the change under test and not from this
        // preparation.
        if (change != changes[0].change) scene->addGeometry(level);
        scene->setLevelListener(this);
        act = end;
        change(*scene, *level);
        // The level is null only if the notice came during the change.
        EXPECT_FALSE(level) << what;
        EXPECT_EQ(scene->getGeometryCount(), 0u) << what;
        // From here on notices do nothing, such as those from the end of the scene at the close of
        // this round.
        act = [] {};
    }
}

TEST_F(Notices, EndWithTheScene) {
    auto scene = host::owned(renderer->createScene());
    // The scene takes the level over: nothing here releases it.
    scene->addGeometry(createLevel());
    scene->setLevelListener(this);
    act = [] { FAIL() << "the level ends with it, and must not be ended twice"; };
    scene.reset();
}

TEST_F(Notices, MayEndTheSceneWithItsLastLevel) {
    auto scene = host::owned(renderer->createScene());
    IGeometryLevel* const level = createLevel();
    ASSERT_TRUE(level) << host.failure();
    scene->addGeometry(level);
    scene->setLevelListener(this);
    // Releasing the level makes the scene tell its listener, and that ends the scene while its own
    // call is still running. The test sees by the empty pointer that this happened.
    act = [&] { scene.reset(); };
    level->release();
    EXPECT_FALSE(scene);
}

TEST_F(Notices, MayPutThingsBesideTheOneWithAnotherBox) {
    std::vector<ReleasePtr<IGeometryRigid>> benches;
    const auto add = [&] { benches.emplace_back(renderer->createGeometryRigidEx(u"bench", &host.sink, nullptr)); };
    add(), add();
    ASSERT_TRUE(benches[0]) << host.failure();
    benches[0]->setListener(this);
    // Grows the list from 2 to 60 benches while the prefab is telling of its new box. Should a
    // second notice come, the size is reached already and nothing is added.
    act = [&] {
        while (benches.size() < 60) add();
    };
    benches[0]->getPrefab()->setLightingBox({{}, {1, 1, 1}});
    EXPECT_EQ(benches.size(), 60u);
}

TEST_F(Notices, MayEndAllThatHaveAPrefabAndSaveIt) {
    renderer->getPrefabManager()->setKeepInitData(true);
    std::vector<ReleasePtr<IGeometryRigid>> benches;
    for (int i = 0; i < 2; ++i) {
        benches.emplace_back(renderer->createGeometryRigidEx(u"bench", &host.sink, nullptr));
        ASSERT_TRUE(benches.back()) << host.failure();
        benches.back()->setListener(this);
    }
    // Both benches have the listener, but the first notice ends them both, so the second must not
    // be told any more. Saving then happens while no bench is left to hold the prefab.
    act = [&] {
        benches.clear();
        EXPECT_TRUE(renderer->getPrefabManager()->savePrefabs(true, &host.sink)) << host.failure();
    };
    benches[0]->getPrefab()->setLightingBox({{}, {1, 1, 1}});
    // With its last bench gone the prefab is unloaded, though it was in the middle of
    // setLightingBox when that happened.
    EXPECT_FALSE(renderer->getPrefabManager()->isPrefabLoaded(u"bench"));
}

TEST_F(Notices, MayChooseAnotherPatternOrNoneInTheFrame) {
    ITextureLibrary& library = *renderer->getTextureLibrary();
    const auto addPattern = [&] {
        const std::vector<uint32_t> pixels(16, 1);
        const auto image =
            host::owned(renderer->getTextureBuilder()->createImageFromPixels(pixels.data(), 4, 4, false));
        return library.addColor(static_cast<uint32_t>(TextureFormat::argb), image.get(), u"mine");
    };
    const auto scene = host::owned(renderer->createScene());
    const auto view = host::owned(scene->createView(renderer->getPrimarySurface(), nullptr, nullptr));
    scene->setRBufferTexture(addPattern());
    // Runs in drawRBuffer, after the frame has begun with the pattern "mine": the scene turns to
    // "water", then a new image is added under the old name.
    act = [&] { scene->setRBufferTexture(library.findTextureID(u"water")), addPattern(); };
    renderer->beginScene();
    view->render({}, nullptr, false, nullptr, this);
    // The second drawing loses its pattern earlier, in drawNormal. act is still set and chooses
    // "water" again if drawRBuffer is called.
    actEarly = [&] { scene->setRBufferTexture(0); };
    view->render({}, nullptr, false, nullptr, this);
    renderer->endScene();
}

/*
 * Checks what a scene does with the things it is given: the order of its geometries, things added
 * twice or held by another scene, numbers out of range, and the end of scene, view and things in
 * different orders. The last test covers a list of scene render identifiers by itself, through
 * editing and a round trip in XML.
 */
#include "scene/scene.h"

#include "framekit.h"
#include "host/xmlwriter.h"
#include "norvane/fog.h"
#include "scene/lensflare.h"
#include "scene/scenerenderlist.h"

using namespace renderer;

namespace {

const std::vector<BoxGeometry::Box> smallBox = {{{{0, 0, 5}, {1, 1, 1}}, {1, 1, 1}}};

}  // namespace

TEST(Scene, KeepsItsGeometriesInOrder) {
    TestRooms rooms;
    const auto scene = rooms.createScene(), other = rooms.createScene();
    ReleasePtr<BoxGeometry> boxes[3];
    for (uint32_t i = 0; i < 3; ++i) {
        boxes[i].reset(new BoxGeometry(rooms.scenes, smallBox));
        // Identifiers 5, 6 and 7 at indices 0, 1 and 2, so that an index cannot pass for an
        // identifier.
        boxes[i]->setId(i + 5);
        EXPECT_TRUE(scene->addGeometry(static_cast<IGeometry*>(boxes[i].get()), IScene::normal));
    }
    EXPECT_FALSE(scene->addGeometry(static_cast<IGeometry*>(boxes[1].get()), IScene::normal)) << "it is there already";
    EXPECT_FALSE(other->addGeometry(static_cast<IGeometry*>(boxes[1].get()), IScene::normal));
    EXPECT_EQ(scene->findGeometry(7), 2);
    // The other scene does not hold this geometry, so the call must leave the first scene's three
    // alone.
    other->removeGeometry(static_cast<IGeometry*>(boxes[0].get()));
    EXPECT_EQ(scene->getGeometryCount(), 3u);
    // Releasing a geometry takes it out of its scene, and those behind it move up by one.
    boxes[0].reset();
    EXPECT_EQ(scene->findGeometry(7), 1);
    EXPECT_EQ(scene->findGeometry(5), -1);
    EXPECT_FALSE(scene->getGeometry(2));
    scene->removeGeometry(static_cast<IGeometry*>(boxes[1].get()));
    EXPECT_TRUE(other->addGeometry(static_cast<IGeometry*>(boxes[1].get()), IScene::normal));
    EXPECT_EQ(scene->getGeometry(0), static_cast<IGeometry*>(boxes[2].get()));
}

// Under the address sanitizer, above all.
TEST(Scene, MayEndBeforeWhatTheHostOwns) {
    FrameKit kit;
    kit.add(smallBox);
    const ReleasePtr<ILensFlare> flare(kit.scenes.createLensFlare({}, false));
    const ReleasePtr<ISceneRender> mirror(kit.scenes.createSceneRender(0));
    ILight* light = kit.scenes.createLightDynamicDir({0, -1, 0}, {1, 1, 1}, 0);  // ends with the scene
    // Adding a thing again must not enter it twice.
    for (int twice = 0; twice < 2; ++twice) {
        kit.scene->addLensFlare(flare.get());
        kit.scene->addSceneRender(mirror.get());
        kit.scene->addLight(light);
    }
    EXPECT_EQ(kit.scene->lensFlares().size(), 1u);
    EXPECT_EQ(kit.scene->sceneRenders().size(), 1u);
    EXPECT_EQ(kit.scene->lights().lights().size(), 1u);
    kit.render();

    const auto next = kit.createScene();
    // A flare moves to the new scene at once, while a geometry is refused until its old scene has
    // let it go.
    next->addLensFlare(flare.get());  // out of the first
    EXPECT_TRUE(kit.scene->lensFlares().empty());
    // The view outlives its scene here: it still renders a frame and has no scene to return.
    kit.scene.reset();
    kit.render();
    EXPECT_FALSE(kit.view->getScene());
    kit.view.reset();
    // The mirror was last in the scene that has ended, and nothing of that may be touched now. The
    // next scene is declared last and so ends before the mirror and the flare it holds.
    next->addSceneRender(mirror.get());
}

TEST(Scene, IgnoresWhatDoesNotExist) {
    TestRooms rooms;
    const auto scene = rooms.createScene();
    scene->setChannelColor(31, {0.5f, 0, 0});
    // Channel 31 is the last one. Setting 32 does nothing, and reading it overwrites the colour
    // with the default.
    scene->setChannelColor(32, {0.5f, 0, 0});
    ColorRGB color = {1, 2, 3};
    scene->getChannelColor(32, &color);
    EXPECT_EQ(color, ColorRGB());
    scene->getChannelColor(31, &color);
    EXPECT_EQ(color, (ColorRGB{0.5f, 0, 0}));
    scene->setSkyBoxTexture(6, 1000);
    scene->setFogType(static_cast<uint32_t>(FogType::heightLinear));
    scene->getFogParameters()->setBegin(3);
    // An unknown type leaves the fog as it is, or the beginning of 3 would be lost. Type 0 removes
    // it.
    scene->setFogType(5);
    scene->setFogType(static_cast<uint32_t>(FogType::heightLinear));
    ASSERT_TRUE(scene->getFogParameters());
    EXPECT_EQ(scene->getFogParameters()->getBegin(), 3) << "the same fog";
    scene->setFogType(0);
    EXPECT_FALSE(scene->getFogParameters());

    host::ErrorSink sink;
    const ReleasePtr<IImageRT> flat(rooms.textures.createImageRT(8, 8, false));
    // A view needs a depth buffer; without one the result is null and the reason goes to the sink.
    EXPECT_FALSE(scene->createView(flat->getTargetSurface(), nullptr, &sink));
    EXPECT_EQ(sink.lastText(), "surface has no depth buffer");
}

TEST(SceneRenderList, KeepsIdentifiers) {
    struct List final : CSceneRenderList {
        void* query(uint32_t) override { return nullptr; }
        uint32_t getUses(uint32_t) override { return 0; }
        void sceneRendersChanged() override { ++changes; }
        std::vector<uint32_t> identifiers() {
            std::vector<uint32_t> result;
            for (uint32_t i = 0; i < getSceneRenderCount(); ++i) result.push_back(getSceneRender(i));
            return result;
        }
        int changes = 0;
    };
    List list;
    CXmlParser parser("<Geometry><srlist><SR>4</SR><SR>x</SR><SR>9 </SR></srlist></Geometry>");
    // Reading skips what is no number, allows a blank behind one, and reports no change.
    list.read(parser.getRoot());
    EXPECT_EQ(list.identifiers(), (std::vector<uint32_t>{4, 9}));
    EXPECT_EQ(list.changes, 0);
    // The list goes from 4, 9 to 4, 9, 0, 0, then 4, 9, 0, 5. Index 4 is past the end and ignored,
    // and the removal leaves 4, 0, 5: three changes in all.
    list.setSceneRenderCount(4);
    list.setSceneRender(3, 5);
    list.setSceneRender(4, 6);
    list.removeSceneRender(1);
    EXPECT_EQ(list.identifiers(), (std::vector<uint32_t>{4, 0, 5}));
    EXPECT_EQ(list.changes, 3);
    host::XmlWriter writer(u"Geometry");
    list.write(*writer.root());
    CXmlParser again(writer.text());
    List copy;
    copy.read(again.getRoot());
    EXPECT_EQ(copy.identifiers(), list.identifiers());
}

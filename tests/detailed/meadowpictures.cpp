#include "foundation/errors.h"
#include "foundation/xmlparser.h"
#include "geometry/prefabkit.h"
#include "host/xmlwriter.h"
#include "meadowkit.h"
#include "scene/scene.h"
#include "scene/scenekit.h"

using namespace renderer;

namespace {

// White walls on a roof, in the light of the scene.
struct PictureKit : SceneKit {
    explicit PictureKit(const std::string& configuration = drawing) : SceneKit(configuration) {
        const std::string texture = uint64ToBase36(addTexture(flatImage(0xFFFFFFFF)));
        host.write("prefab/wall", importPlant(geometry, describeWall(texture + ".tga")));
        scene->setAmbientColor({0.5f, 1, 0.25f});
        createView();
        aim(*view->getCamera(), {0, 5, -8}, {0, 0, 1});

        const std::string roof = describeRoof();
        CMemoryReadStream source(roof);
        IGeneric* data = nullptr;
        meadow.reset(detailed.createDetailedObjectAnim(true, source, &data));
        importData.reset(data);
        const auto color = [](UINT x, UINT y) { return x % 4 == 1 && y % 4 == 1 ? 0xFF123456 : 0xFF000000; };
        EXPECT_TRUE(meadow->generatePlants(paintPicture(core, 16, color).c_str(), &sink, importData.get()));
        meadow->setPlantTypePrefab(0, u"wall", importData.get());
    }

    ReleasePtr<IGeneric> importData;
    ReleasePtr<IGeometryDetailedObjectAnim> meadow;
};

}  // namespace

TEST(MeadowPicture, ShowsPlantsAsTheyAreNow) {
    PictureKit kit;
    const auto render = [&] { return kit.render().rgba; };
    const auto empty = render();
    kit.scene->addGeometry(kit.meadow.get(), IScene::normal);
    const auto still = render();
    EXPECT_NE(still, empty);
    EXPECT_EQ(render(), still);

    kit.core.discardDeviceObjects();
    kit.core.restoreDeviceObjects();
    EXPECT_EQ(render(), still) << "after the device was lost";

    kit.scene->setFogType(static_cast<uint32_t>(FogType::linear));
    queryInterface<IFogParametersLinear>(kit.scene->getFogParameters())->setBegin(1);
    EXPECT_NE(render(), still);
    kit.scene->setFogType(static_cast<uint32_t>(FogType::none));
    EXPECT_EQ(render(), still);

    kit.meadow->setVisible(false);
    EXPECT_EQ(render(), empty);
    kit.meadow->setVisible(true);

    kit.meadow->setAmplitude(1);
    kit.meadow->update(300000);
    const auto swaying = render();
    EXPECT_NE(swaying, still);
    kit.meadow->update(20000);
    EXPECT_EQ(render(), swaying) << "plants move thirty times a second";
    kit.meadow->update(20000);
    EXPECT_NE(render(), swaying);

    const WText black = paintPicture(kit.core, 4, [](UINT, UINT) { return 0xFF000000; });
    EXPECT_TRUE(kit.meadow->generatePlants(black.c_str(), &kit.sink, kit.importData.get()));
    EXPECT_EQ(kit.meadow->getPlantTypeCount(), 0u);
    EXPECT_EQ(render(), empty);
}

TEST(MeadowPicture, IsTheSameAfterSaving) {
    PictureKit kit;
    kit.meadow->setAmplitude(0);
    kit.scene->addGeometry(kit.meadow.get(), IScene::normal);
    const Picture before = kit.render();
    CMemoryWriteStream stream;
    host::XmlWriter description(u"Geometry");
    ASSERT_TRUE(kit.meadow->save(&stream, description.root(), &kit.sink, kit.importData.get()));
    kit.scene->removeGeometry(kit.meadow.get());

    const auto load = [&](const std::string& text) {
        CMemoryReadStream source(stream.bytes);
        CXmlParser parser(text);
        bool prefabsChanged = true;
        ReleasePtr<IGeometryDetailedObjectAnim> loaded(orReport(&kit.sink, [&] {
            return kit.detailed.loadDetailedObjectAnim(source, *parser.getRoot(), 5, &prefabsChanged, nullptr);
        }));
        EXPECT_EQ(prefabsChanged, !loaded);
        return loaded;
    };
    const auto loaded = load(description.text());
    ASSERT_TRUE(loaded);
    kit.scene->addGeometry(loaded.get(), IScene::normal);
    EXPECT_EQ(kit.render().rgba, before.rgba);

    const std::pair<const char*, const char*> mistakes[] = {
        {"<Geometry/>", "invalid detailed-object type"},
        {"<Geometry type='Bent'/>", "unknown detailed-object type"},
        {"<Geometry type='bent' DOSpeed='1'/>", "invalid loop animator parameters"},
    };
    for (const auto& [text, error] : mistakes) {
        EXPECT_FALSE(load(text));
        EXPECT_EQ(kit.sink.lastText(), error);
    }
}

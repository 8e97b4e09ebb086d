/*
 * Draws meadows, which are plants spread over a ground mesh by the colors of a picture, and
 * compares the frames. The kit imports a white wall as the plant, builds a roof as the ground,
 * generates plants from a painted picture and then gives their type its prefab. The ground's
 * import data is a separate object that has to be handed back for baking, saving and ray tests.
 * Most tests compare whole pictures before and after a change; others count lit pixels, triangles
 * or reports.
 */
#include "foundation/errors.h"
#include "foundation/xmlparser.h"
#include "geometry/bakekit.h"
#include "geometry/box.h"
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
        // The file has to be there before setPlantTypePrefab() below asks for it by name.
        host.write("prefab/wall", importPlant(geometry, describeWall(texture + ".tga")));
        scene->setAmbientColor({0.5f, 1, 0.25f});
        createView();
        aim(*view->getCamera(), {0, 5, -8}, {0, 0, 1});

        const std::string roof = describeRoof();
        CMemoryReadStream source(roof);
        IGeneric* data = nullptr;
        meadow.reset(detailed.createDetailedObjectAnim(true, source, &data));
        importData.reset(data);
        // One pixel in sixteen has the color of the plant type; black stands for bare ground.
        const auto color = [](UINT x, UINT y) { return x % 4 == 1 && y % 4 == 1 ? 0xFF123456 : 0xFF000000; };
        EXPECT_TRUE(meadow->generatePlants(paintPicture(core, 16, color).c_str(), &sink, importData.get()));
        meadow->setPlantTypePrefab(0, u"wall", importData.get());
    }

    ReleasePtr<IGeneric> importData;
    // Declared after the import data and so released before it.
    ReleasePtr<IGeometryDetailedObjectAnim> meadow;
};

// How far a point is outside the farthest of the view's sides; negative in the view.
float distanceToView(const CMatrix4& toScreen, const CVector3& point) {
    // Points are row vectors: column 3 of the matrix gives w, columns 0 and 1 give x and y. A
    // point is within a side where w + side * x is not negative. Near and far planes are left out;
    // behind the eye w is negative, and then one of two opposite sides fails anyway.
    const auto& m = toScreen.m;
    float farthest = -std::numeric_limits<float>::max();
    for (const int axis : {0, 1}) {
        for (const float side : {-1.0f, 1.0f}) {
            const CVector3 inwards = {m[0][3] + side * m[0][axis], m[1][3] + side * m[1][axis],
                                      m[2][3] + side * m[2][axis]};
            const float inside = dot(point, inwards) + m[3][3] + side * m[3][axis];
            // Dividing by the length of the normal gives a distance in the scene, and the sign
            // makes outside positive. Past a corner of the view the largest of the four is less
            // than the true distance.
            farthest = std::max(farthest, -inside / length(inwards));
        }
    }
    return farthest;
}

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
    // Taken as microseconds, a step of a thirtieth of a second is 33,333. 300,000 is step 9, and
    // 320,000 is still in it (9.6), so the picture stays; 340,000 is in step 10 (10.2).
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

// A sun that shines on one slope of the roof only.
TEST(MeadowPicture, ShowsTheLightOfTheLastBake) {
    PictureKit kit;
    // Without ambient light, what is not black in these pictures comes from the bake.
    kit.scene->setAmbientColor({});
    kit.scene->addGeometry(kit.meadow.get(), IScene::normal);
    // Looks for a pixel that is not black from column `left` up to, but not including, `right`.
    // The plants' colors are refreshed first, except where a change of the channel color alone has
    // to show.
    const auto isLit = [&](uint32_t left, uint32_t right, bool isBaked = true) {
        if (isBaked) kit.meadow->updatePlantColors();
        const Picture picture = kit.render();
        for (uint32_t x = left; x < right; ++x)
            for (uint32_t y = 0; y < picture.height; ++y)
                if (colorAt(picture, x, y) != 0xFF000000) return true;
        return false;
    };
    EXPECT_FALSE(isLit(0, 64));
    for (const float side : {1.0f, -1.0f}) {
        BakeKit bake(kit);
        // With side = 1 the light goes right and down. It meets the left slope, with the normal
        // (-1, 1, 0), head on and only grazes the right one, with (1, 1, 0), where the product is
        // 0. The checks leave out columns 28 to 35, where the slopes meet.
        bake.scene->addDirectionalLight("sun", normalizeVector3({side, -1, 0}), {1, 1, 1}, 1, 0, 0);
        host::Progress progress;
        EXPECT_TRUE(kit.meadow->bakeLight(bake.scene.get(), 0, 0, kit.importData.get(), &progress));
        EXPECT_EQ(progress.fractions.back(), 1);
        EXPECT_EQ(isLit(0, 28), side > 0);
        EXPECT_EQ(isLit(36, 64), side < 0);
        EXPECT_FALSE(kit.meadow->bakeLight(bake.scene.get(), 0, 0, nullptr, nullptr));
    }
    for (const bool isDimmed : {true, false}) {
        // The channel color scales baked light as it is drawn, so black hides it and white brings
        // it back without another bake.
        kit.scene->setChannelColor(0, isDimmed ? ColorRGB{} : ColorRGB{1, 1, 1});
        EXPECT_EQ(isLit(0, 64, false), !isDimmed);
    }
    kit.meadow->clearLighting();
    EXPECT_FALSE(isLit(0, 64));
}

// Hosts add a meadow to its scene, bake its light, and draw.
TEST(MeadowPicture, ShowsLightThatIsBakedBeforeTheFirstFrame) {
    PictureKit kit;
    kit.scene->setAmbientColor({});
    kit.scene->addGeometry(kit.meadow.get(), IScene::normal);
    BakeKit bake(kit);
    bake.scene->addDirectionalLight("sun", {0, -1, 0}, {1, 1, 1}, 1, 0, 0);
    // Nothing was drawn yet and updatePlantColors() is not called here, so the bake alone has to
    // reach the first picture.
    EXPECT_TRUE(kit.meadow->bakeLight(bake.scene.get(), 0, 0, kit.importData.get(), nullptr));
    const auto countLit = [&] {
        const Picture picture = kit.render();
        int lit = 0;
        for (uint32_t x = 0; x < picture.width; ++x)
            for (uint32_t y = 0; y < picture.height; ++y) lit += colorAt(picture, x, y) != 0xFF000000;
        return lit;
    };
    EXPECT_GT(countLit(), 0);

    kit.meadow->clearLighting();
    kit.scene->setChannelColor(0, {0.5f, 0.5f, 0.5f});
    EXPECT_EQ(countLit(), 0) << "the lights have changed";
}

// Before plants there is the mist that lies before them, however far it goes on behind.
TEST(MeadowPicture, StandsInMist) {
    PictureKit kit;
    kit.meadow->setAmplitude(0);
    kit.scene->addGeometry(kit.meadow.get(), IScene::normal);
    const Picture clear = kit.render();
    const auto renderWith = [&](float length) {
        // Both boxes begin at z = -2, between the eye at -8 and the roof that starts at 0, and end
        // at 12 or 26, behind the roof's end at 8. So the mist before the plants is the same and
        // just the part behind them differs. The box is released once the picture is taken.
        const ReleasePtr<IGeometryStatic> mist(&addBox(kit, u"MIST", {-10, -5, -2}, {10, 15, length - 2}));
        return kit.render();
    };
    const Picture misty = renderWith(14), deeper = renderWith(28);
    int plants = 0, without = 0, others = 0;
    for (size_t i = 0; i < clear.rgba.size(); i += 4) {  // all have some red
        if (clear.rgba[i] == 0) continue;
        ++plants;
        // Mist has to add at least 10 to the red of a plant's pixel, and making it deeper may
        // change that by 3 at most.
        without += misty.rgba[i] < clear.rgba[i] + 10;
        others += std::abs(misty.rgba[i] - deeper.rgba[i]) > 3;
    }
    // The two zeros below would prove nothing if no plants were in the picture.
    EXPECT_GT(plants, 100);
    EXPECT_EQ(without, 0);
    EXPECT_EQ(others, 0);
}

TEST(MeadowPicture, IsTheSameAfterSaving) {
    PictureKit kit;
    // Without swaying, the saved and the loaded meadow look alike whatever time they have reached.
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
        // Starts as true, so a successful load has to write false; after a failed one it must be
        // true.
        bool prefabsChanged = true;
        ReleasePtr<IGeometryDetailedObjectAnim> loaded(orReport(&kit.sink, [&] {
            return kit.detailed.loadDetailedObjectAnim(source, parser.getRoot(), 5, &prefabsChanged, nullptr);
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
    EXPECT_FALSE(kit.meadow->save(&stream, nullptr, &kit.sink, kit.importData.get()));
    EXPECT_EQ(kit.sink.lastText(), "a detailed object needs its description");
    CMemoryReadStream source(stream.bytes);
    EXPECT_THROW(kit.detailed.loadDetailedObjectStatic(source, nullptr, 0, nullptr, nullptr), std::runtime_error);
}

// A field of plants a metre apart. They are drawn in groups of neighbours: all that stand in the view, and none that
// are farther from it than a group reaches.
TEST(MeadowPicture, DrawsOnlyWhatIsInSight) {
    constexpr int edge = 128;
    constexpr float groupSize = 12;
    PictureKit kit;
    const std::string ground = describeSquare(edge);
    CMemoryReadStream source(ground);
    IGeneric* data = nullptr;
    IGeometryDetailedObjectStatic* const field = kit.detailed.createDetailedObjectStatic(false, source, &data);
    const ReleasePtr<IGeneric> owner(data);
    // The picture has one pixel per square metre, so plants stand at the centres, at x + 0.5 and z
    // + 0.5.
    const WText all = paintPicture(kit.core, edge, [](UINT, UINT) { return 0xFFFFFFFF; });
    ASSERT_TRUE(field->generatePlants(all.c_str(), &kit.sink, data));
    field->setPlantTypePrefab(0, u"wall", data);
    kit.scene->addGeometry(field, IScene::normal);  // which ends it

    struct Camera {
        CVector3 eye, forward, up;
    };
    const Camera cameras[] = {
        {{64, 2, -300}, {0, 0, 1}, {0, 1, 0}},          // all of it
        {{64, 2, 64}, {0, 0, 1}, {0, 1, 0}},            // standing in it
        {{20, 30, 90}, {0, -1, 0}, {0, 0, 1}},          // from the air
        {{110, 5, 110}, {-0.8f, 0, -0.6f}, {0, 1, 0}},  // from a corner
    };
    ICamera& camera = *kit.view->getCamera();
    // The farthest row is up to 300 + 128 = 428 in front of the first camera and must not be cut
    // off by the far plane.
    camera.setFar(1000);
    for (const auto& [eye, forward, up] : cameras) {
        SceneKit::aim(camera, eye, forward, up);
        SCENE_RENDER_STAT statistics = {};
        kit.render({.statistics = &statistics});
        // A wall is two triangles, and nothing else is in the scene, so half the triangles is the
        // number of plants.
        const uint32_t drawn = statistics.triangles / 2;

        CMatrix4 toScreen;
        camera.getViewProjection(&toScreen);
        const auto countWithin = [&](float distance) {
            uint32_t count = 0;
            for (int x = 0; x < edge; ++x)
                for (int z = 0; z < edge; ++z) {
                    const CVector3 place = {static_cast<float>(x) + 0.5f, 0, static_cast<float>(z) + 0.5f};
                    // Where two faces meet, there are two plants.
                    if (distanceToView(toScreen, place) <= distance) count += x == z ? 2 : 1;
                }
            return count;
        };
        EXPECT_GE(drawn, countWithin(0)) << eye.x;
        EXPECT_LE(drawn, countWithin(groupSize)) << eye.x;
    }
    // Before the field, which begins at z = 0, and turned away from it.
    SceneKit::aim(camera, {64, 2, -20}, {0, 0, -1});
    SCENE_RENDER_STAT statistics = {};
    kit.render({.statistics = &statistics});
    EXPECT_EQ(statistics.triangles, 0u);
}

TEST(Meadow, NamesThePlantThatIsMissing) {
    const PictureKit kit(TestRooms::recording);
    kit.meadow->setPlantTypePrefab(0, u"трава", kit.importData.get());
    EXPECT_TRUE(kit.logger.contains("Can't load primitive prefab \"трава\", reason: can't open file"));
}

TEST(Meadow, AnswersOnlyForItsOwnImportData) {
    PictureKit kit(TestRooms::recording);
    IGeneric* const own = kit.importData.get();
    host::UsageCollector usage;
    host::Validator validator(u"Hill ");
    kit.meadow->validate(&validator, &usage, own);
    EXPECT_EQ(usage.prefabs, std::vector<WText>{u"wall"});
    ASSERT_EQ(usage.textures.size(), 1u);
    EXPECT_EQ(usage.textures[0].user, u"Hill Plant");
    EXPECT_FLOAT_EQ(usage.textures[0].weight, 4.0f * static_cast<float>(kit.meadow->getPlantCount(0)));
    // Without a prefab the type can be reported by its color alone: 0x123456 from the painted
    // picture is 18, 52, 86.
    kit.meadow->setPlantTypePrefab(0, u"", own);
    kit.meadow->validate(&validator, &usage, own);
    ASSERT_EQ(validator.reports.size(), 1u);
    EXPECT_EQ(validator.reports[0].detail, u"Color: 18, 52, 86");

    float distance = 0;
    // At x = 2 the roof is 2 high, so the ray falls from 10 to 2. Its direction is 2 long, which
    // gives 8 / 2 = 4.
    const CRay3D down = {{2, 10, 4}, {0, -2, 0}};
    EXPECT_TRUE(kit.meadow->intersectRay(down, false, own, &distance));
    EXPECT_FLOAT_EQ(distance, 4) << "in lengths of the direction";

    const std::string roof = describeRoof();
    CMemoryReadStream source(roof);
    IGeneric* data = nullptr;
    const ReleasePtr<IGeometryDetailedObjectStatic> other(
        kit.detailed.createDetailedObjectStatic(false, source, &data));
    const ReleasePtr<IGeneric> foreign(data);
    // The other roof has the same shape and is hit with this data, so the refusal here comes from
    // the data belonging to another object.
    EXPECT_FALSE(kit.meadow->intersectRayAny(down, false, foreign.get()));
    EXPECT_TRUE(other->intersectRayAny(down, false, foreign.get()));
    EXPECT_EQ(kit.meadow->getPlantTypeColor(0, foreign.get()), 0u);
    CMemoryWriteStream stream;
    host::XmlWriter description(u"Geometry");
    EXPECT_FALSE(kit.meadow->save(&stream, description.root(), &kit.sink, foreign.get()));
}

/*
 * Renders crates that share one prefab, then tests single pixels or compares whole pictures.
 * CrateKit writes the prefab to its host, create() makes instances of it, and their import data
 * carries light between baking, resetLightmaps(), saving and loading. Pictures are 64 by 48
 * pixels, and at a distance of ten a unit takes about five of them, so a crate's middle is near
 * column 32 + 5x. Black can mean that nothing is there or that no light falls on it; several tests
 * set the ambient colour to zero to use that.
 */
#include "bakekit.h"
#include "foundation/xmlparser.h"
#include "host/xmlwriter.h"
#include "prefabkit.h"
#include "scene/mirrorviewer.h"
#include "scene/scenekit.h"

using namespace renderer;

namespace {

constexpr CMatrix at(const CVector3& place) {
    return {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, place}};
}

// Crates with one red and one blue half, ten units before the camera: each is nearly ten pixels wide.
struct CrateKit : SceneKit {
    CrateKit() {
        // Both halves are pure colours, so one pixel tells which half it lies on and how much
        // light it gets.
        const uint64_t sides = addTexture(image(64, 64, [](UINT x, UINT) { return x < 32 ? 0xFFFF0000 : 0xFF0000FF; }));
        host.write("prefab/crate", importRigid(geometry, describeWall(uint64ToBase36(sides) + ".tga")));
        geometry.prefabs().setKeepInitData(true);
        scene->setAmbientColor({1, 1, 1});
    }

    // With a composite the place counts from the composite, else from the world. The import data
    // is released on return unless the caller passes a pointer to take it.
    ReleasePtr<IGeometryRigid> create(const CVector3& place, ICompositeGeometry* composite = nullptr,
                                      ReleasePtr<IGeneric>* importData = nullptr) {
        IGeneric* data = nullptr;
        ReleasePtr<IGeometryRigid> crate(geometry.createGeometryRigid(composite, u"crate", &data));
        ReleasePtr<IGeneric> kept(data);
        if (importData) *importData = std::move(kept);
        crate->setWorldMatrix(at(place));
        return crate;
    }
    // Renders anew on each call, so it shows changes made just before. A crate without light is as
    // black as the background and counts as not drawn.
    bool isDrawnAt(int x, int y) { return colorAt(render(), x, y) != 0xFF000000; }
};

// White on the right half and black on the left one, for all that the first material of a crate reads of its light.
void storeHalfLight(CRigidImportData& data, const CMaterialBase& material) {
    for (const LightmapType& type : material.effect()->getLightInputKeys()) {
        LightmapCoords::UVSet set = {
            .type = type, .lightmap = data.pages->addLightmap(halfLitPage(), type), .coords = {}};
        // Across the crate x runs from -1 to 1 and becomes 0 to 1 on the page: -1 gives 0, 0 gives
        // 0.5, 1 gives 1. So the page's halves fall on the crate's halves. One coordinate is
        // stored for each vertex, in the order of the mesh.
        for (const CVector3& position : data.source->materials[0]->mesh().positions)
            set.coords.push_back({(position.x + 1) / 2, 0.5f});
        data.light[0].store(std::move(set));
    }
}

}  // namespace

TEST(RigidPicture, ShowsOnePrefabInManyPlaces) {
    CrateKit kit;
    std::vector<ReleasePtr<IGeometryRigid>> crates;
    std::vector<std::string> files;
    for (const float x : {-4.0f, 0.0f, 4.0f}) {
        ReleasePtr<IGeneric> importData;
        // The places are (-4, -1), (0, 0) and (4, 1), so only the middle crate covers the pixel at
        // 30, 24 that is tested below.
        crates.push_back(kit.create({x, x / 4, 10}, nullptr, &importData));
        kit.scene->addGeometry(crates.back().get(), IScene::normal);
        CMemoryWriteStream file;
        host::XmlWriter description(u"Geometry");
        EXPECT_TRUE(crates.back()->save(&file, description.root(), &kit.sink, importData.get()));
        files.push_back(file.bytes);
    }
    const Picture all = kit.render();
    EXPECT_TRUE(matchesStored(all, "crates", {.difference = 3}));

    crates[1]->setVisible(false);
    EXPECT_FALSE(kit.isDrawnAt(30, 24));
    crates[1]->setVisible(true);
    crates[1]->setWorldMatrix(at({0, -3, 10}));
    EXPECT_FALSE(kit.isDrawnAt(30, 24));
    EXPECT_TRUE(kit.isDrawnAt(30, 38));
    // The crates were not taken out of the scene, yet letting go of them here must end them and
    // their prefab with them. The files below are thus loaded without a prefab left over.
    crates.clear();
    EXPECT_EQ(kit.geometry.prefabs().getPrefabCount(), 0u);
    CXmlParser description("<Geometry/>");
    for (size_t i = 0; i < files.size(); ++i) {
        CMemoryReadStream file(files[i]);
        // Starts as true, so the check fails if loading doesn't write it.
        bool lightingInvalid = true;
        crates.emplace_back(
            kit.geometry.loadGeometryRigid(&file, description.getRoot(), u"crate", 1, &lightingInvalid, nullptr));
        EXPECT_FALSE(lightingInvalid);
        // The cast comes before the subtraction, as 0 - 1 would wrap around in size_t. The three
        // files give -4, 0 and 4, like the places above.
        const float x = 4 * (static_cast<float>(i) - 1);
        crates.back()->setWorldMatrix(at({x, x / 4, 10}));
        kit.scene->addGeometry(crates.back().get(), IScene::normal);
    }
    EXPECT_TRUE(matches(kit.render(), all));
}

TEST(RigidPicture, ShowsTheLightThatWasBakedOnIt) {
    CrateKit kit;
    kit.scene->setAmbientColor({});
    ReleasePtr<IGeneric> importData;
    auto crate = kit.create({0, 0, 10}, nullptr, &importData);
    kit.scene->addGeometry(crate.get(), IScene::normal);
    const Picture dark = kit.render();
    EXPECT_EQ(colorAt(dark, 35, 24), 0xFF000000);

    // The light goes into the import data first; the crate shows it after resetLightmaps().
    auto& data = *queryInterface<CRigidImportData>(importData.get());
    storeHalfLight(data, static_cast<CGeometryPrefabRigid*>(crate->getPrefab())->materials()[0]);
    crate->resetLightmaps(importData.get());
    const Picture lit = kit.render();
    EXPECT_EQ(colorAt(lit, 29, 24), 0xFF000000);
    EXPECT_GT(colorAt(lit, 35, 24) & 0xFF, 200u) << "the right half is blue";
    EXPECT_GT(crate->getMemorySize(importData.get()), 0u);

    CMemoryWriteStream file;
    host::XmlWriter writer(u"Geometry");
    EXPECT_TRUE(crate->save(&file, writer.root(), nullptr, importData.get()));
    CXmlParser description("<Geometry/>");
    // Loaded light has to show whether or not the caller asks for import data.
    for (const bool keepsLight : {false, true}) {
        CMemoryReadStream stream(file.bytes);
        IGeneric* loadedData = nullptr;
        const ReleasePtr<IGeometryRigid> loaded(kit.geometry.loadGeometryRigid(
            &stream, description.getRoot(), u"crate", 1, nullptr, keepsLight ? &loadedData : nullptr));
        const ReleasePtr<IGeneric> kept(loadedData);
        EXPECT_EQ(kept != nullptr, keepsLight);
        kit.scene->removeGeometry(crate.get());
        loaded->setWorldMatrix(at({0, 0, 10}));
        kit.scene->addGeometry(loaded.get(), IScene::normal);
        EXPECT_TRUE(matches(kit.render(), lit)) << keepsLight;
    }

    // Light for another mesh is forgotten, whoever kept it.
    kit.scene->addGeometry(crate.get(), IScene::normal);
    // The first picture below shows that the crate dropped its light. The second shows that the
    // import data did too, since resetLightmaps() finds nothing there to bring back.
    crate->getPrefab()->generateLightmapCoords(0.5f, importData.get());
    EXPECT_TRUE(matches(kit.render(), dark));
    crate->resetLightmaps(importData.get());
    EXPECT_TRUE(matches(kit.render(), dark));
    EXPECT_EQ(crate->getMemorySize(importData.get()), 0u);
}

TEST(RigidPicture, KeepsItsOwnTextureWhenItsPrefabGetsNewVertices) {
    CrateKit kit;
    ReleasePtr<IGeneric> importData;
    const auto crate = kit.create({0, 0, 10}, nullptr, &importData);
    // The reference is taken before the vertices change and read afterwards, so the parameters
    // object itself has to survive, not just its values.
    ILocalEffectParameters& own = *crate->getMaterialParameters(0);
    own.setTextureID(0, SceneKit::firstTexture + 1);
    crate->getPrefab()->generateLightmapCoords(0.2f, importData.get());
    uint64_t texture = 0;
    EXPECT_TRUE(own.getTextureID(0, &texture));
    EXPECT_EQ(texture, SceneKit::firstTexture + 1);
}

TEST(RigidPicture, HasTheLightOfItsPlace) {
    CrateKit kit;
    kit.scene->setAmbientColor({});
    ReleasePtr<IGeneric> importData[2];
    const ReleasePtr<IGeometryRigid> crates[] = {kit.create({-2, 0, 10}, nullptr, &importData[0]),
                                                 kit.create({2, 0, 10}, nullptr, &importData[1])};
    for (const ReleasePtr<IGeometryRigid>& crate : crates) kit.scene->addGeometry(crate.get(), IScene::normal);
    // Each call bakes in a kit of its own and copies the messages out, since that kit ends with
    // the call. The &= doesn't stop early, so the second crate is tried even if the first one
    // fails.
    const auto bakeAll = [&] {
        BakeKit bake(kit);
        bake.addSun();
        bake.addShade({52.03f, 0, 5});
        bool isComplete = true;
        for (const int i : {0, 1})
            isComplete &= bake.store(*crates[i], bake.add(*crates[i], importData[i].get()), importData[i].get(), 16);
        kit.sink = bake.sink;
        return isComplete;
    };
    EXPECT_FALSE(bakeAll());
    EXPECT_EQ(kit.sink.lastText(), "prefab \"crate\" has no lightmap coordinates");

    // Given to the prefab through one crate, the coordinates serve both: the next bake succeeds
    // for each.
    crates[0]->getPrefab()->setLightmapCoords(true, importData[0].get());
    EXPECT_TRUE(bakeAll()) << kit.sink.lastText();
    const Picture lit = kit.render();
    // Red and blue are added so that both halves of a crate count alike. The crates' middles are
    // near columns 22 and 42, so 20 and 26 lie on the two halves of the left one, 38 and 43 on
    // those of the right one.
    const auto brightness = [&](int x) { return (colorAt(lit, x, 24) >> 16 & 0xFF) + (colorAt(lit, x, 24) & 0xFF); };
    for (const int x : {20, 26, 38}) EXPECT_GT(brightness(x), 250u) << x;
    EXPECT_LT(brightness(43), 60u) << "half of the right one lies in the shade";
    EXPECT_TRUE(bakeAll());
    EXPECT_TRUE(matches(kit.render(), lit));
}

TEST(RigidPicture, LeavesTheLightOfItsPlaceWhenItIsPickedUp) {
    CrateKit kit;
    kit.scene->setAmbientColor({});
    const ReleasePtr<ILight> lamp(kit.scenes.createLightDynamicDir({0, 0, 1}, {1, 1, 1}, 1));
    kit.scene->addLight(lamp.get());
    const auto crate = kit.create({0, 0, 10});
    kit.scene->addGeometry(crate.get(), IScene::normal);
    EXPECT_TRUE(kit.isDrawnAt(30, 24));
    kit.scene->removeGeometry(crate.get());
    kit.scene->addGeometry(crate.get(), IScene::foreground);
    // With no ambient light, false stands for a crate that the lamp no longer reaches.
    EXPECT_FALSE(kit.isDrawnAt(30, 24)) << "it would read the lamp when that has ended";
}

TEST(RigidPicture, IsLitByALampWithoutAnEnd) {
    // The square of this number doesn't fit into a float, so a calculation that squares the range
    // would get infinity.
    constexpr float endless = std::numeric_limits<float>::max();
    CrateKit kit;
    kit.scene->setAmbientColor({});
    const ReleasePtr<ILightDynamicPoint> lamp(kit.scenes.createLightDynamicPoint({}, {1, 1, 1}, endless, 1));
    kit.scene->addLight(lamp.get());
    EXPECT_EQ(lamp->getRange(), endless);
    const auto crate = kit.create({0, 0, 10});
    kit.scene->addGeometry(crate.get(), IScene::normal);
    EXPECT_TRUE(kit.isDrawnAt(30, 24));
}

TEST(RigidPicture, IsSeenThroughWindowsWhateverItBelongsTo) {
    constexpr uint32_t number = 7, use = 1;
    CrateKit kit;
    const ReleasePtr<ISceneRender> window(kit.scenes.createSceneRender(number));
    window->setPlane({0, 0, -1, 10});
    window->setMirror(false);
    window->setFullPrecision(true);
    kit.scene->addSceneRender(window.get());
    MirrorViewer viewer;
    kit.createView();
    const ReleasePtr<ISceneRenderInst> shown(kit.view->getSceneRenderInst(number, use, viewer));
    const ReleasePtr<ICompositeGeometry> composite(kit.geometry.createCompositeGeometryEx(0));
    const auto crate = kit.create({0, 0, 15}, composite.get());
    kit.scene->addGeometry(composite.get(), IScene::normal);
    // The flag is set on the crate, although only its composite was added to the scene. Each pass
    // renders the main picture just to renew the window's texture, which is read afterwards.
    for (const bool isShown : {true, false}) {
        crate->setVisibleInPlanarViews(isShown);
        kit.render();
        const D3DCOLOR color = colorAt(::takePicture(shown->getTexture(use)), 30, 24);
        EXPECT_EQ((color & 0xFFFFFF) != 0, isShown);
    }
}

TEST(RigidPicture, MovesWithItsComposite) {
    CrateKit kit;
    const ReleasePtr<ICompositeGeometry> composite(kit.geometry.createCompositeGeometryEx(0));
    const auto crate = kit.create({4, 0, 0}, composite.get());
    composite->setWorldMatrix(at({0, 0, 10}));
    for (const IScene::Layer layer : {IScene::normal, IScene::foreground}) {
        kit.scene->addGeometry(composite.get(), layer);
        EXPECT_TRUE(kit.isDrawnAt(48, 24)) << layer;
        // The crate goes from 0 + 4 = 4, around column 51, to -8 + 4 = -4, around column 13.
        composite->setWorldMatrix(at({-8, 0, 10}));
        EXPECT_FALSE(kit.isDrawnAt(48, 24)) << layer;
        EXPECT_TRUE(kit.isDrawnAt(12, 24)) << layer;
        composite->setWorldMatrix(at({0, 0, 10}));
        kit.scene->removeGeometry(composite.get());
    }
}

/*
 * Tests static geometry from import through drawing, baked light, ray hits, editing and saving.
 * Scenery holds a geometry together with its import data, made either from import text or from the
 * bytes and description that save() returned, so a test can send a geometry through its file and
 * compare. Light comes either from storeHalfLight(), which writes a known page straight into the
 * mesh, or from a real bake through SunnyWall or BakeKit. Light or faces changed in the import
 * data directly reach the screen after rebuildBuffers(). Pictures are checked at single pixels on
 * both sides of the middle, or against an earlier picture.
 */
#include "geometry/geometrystatic.h"

#include "bakekit.h"
#include "damage.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "foundation/values.h"
#include "foundation/xmlparser.h"
#include "host/xmlwriter.h"
#include "import/meshtext.h"
#include "prefabkit.h"
#include "scene/scenekit.h"

#include <devicehooks.h>

#include <fstream>

using namespace renderer;

namespace {

// A wall of 1 x 1 that looks towards -z, with the first texture of the scene's library.
const std::string wall = describeWall(uint64ToBase36(SceneKit::firstTexture) + ".tga", 0);

constexpr D3DCOLOR red = 0xFFFF0000, green = 0xFF00FF00, blue = 0xFF0000FF, white = 0xFFFFFFFF;

struct Saved {
    // The two halves of a saved geometry: the binary stream and the XML that goes with it.
    std::string bytes, description;
};

// A geometry with its import data.
struct Scenery {
    Scenery(Geometry& geometry, const std::string& text) {
        CMemoryReadStream stream(text);
        // The call hands the import data back through a plain pointer, which importData takes over
        // at once so that it is released with the Scenery.
        IGeneric* data = nullptr;
        object.reset(geometry.createGeometryStatic(stream, nullptr, &data));
        importData.reset(data);
    }
    Scenery(Geometry& geometry, const Saved& saved) {
        CMemoryReadStream stream(saved.bytes);
        CXmlParser parser(saved.description);
        IGeneric* data = nullptr;
        // The 5 is the id that the loaded geometry gets; ComesBackFromItsFile checks for it.
        object.reset(geometry.loadGeometryStatic(stream, parser.getRoot(), 5, &data));
        importData.reset(data);
    }

    // Saves twice, with and without a description, and expects the same bytes, so the stream must
    // not depend on whether a description is wanted. If the first save fails, both members of the
    // result are empty.
    Saved save() const {
        CMemoryWriteStream stream;
        host::XmlWriter writer(u"Geometry");
        if (!object->save(&stream, writer.root(), nullptr, importData.get())) return {};
        CMemoryWriteStream alone;
        EXPECT_TRUE(object->save(&alone, nullptr, nullptr, importData.get())) << "hosts need not keep a description";
        EXPECT_EQ(alone.bytes, stream.bytes);
        return {stream.bytes, writer.text()};
    }
    IMaterial& material(uint32_t index) const { return *object->getMaterials()->getMaterial(index); }
    // Reaches the mesh and light of a material in the import data, past the public interfaces.
    // What a test stores here is not drawn until the buffers are rebuilt.
    CGeomMaterialStatic& mesh(uint32_t index) const {
        return static_cast<CGeomMaterialStatic&>(
            *queryInterface<CSceneryImportData>(importData.get())->source->materials[index]);
    }

    ReleasePtr<IGeometryStatic> object;
    ReleasePtr<IGeneric> importData;
};

// On a page whose left half is dark.
void storeHalfLight(const Scenery& scenery) {
    // The wall's corners lie between 0 and 1, so their x and y serve directly as page coordinates
    // and the dark half of the page falls on the left half of the wall. This works only for a mesh
    // of that size.
    LightmapCoords::UVSet set = {.type = {LightmapType::normalColor}, .coords = {}};
    set.lightmap =
        queryInterface<CSceneryImportData>(scenery.importData.get())->pages->addLightmap(halfLitPage(), set.type);
    for (const CVector3& position : scenery.mesh(0).mesh().positions) set.coords.push_back({position.x, position.y});
    scenery.mesh(0).light.store(set);
    // Has to come last: it brings the stored light into the buffers that are drawn.
    scenery.object->rebuildBuffers(scenery.importData.get());
}

}  // namespace

TEST(StaticGeometry, ShowsItsTexture) {
    SceneKit kit;
    // The wall names the library's first texture, so this has to be the first one a test adds.
    // Each quarter has its own color, which would show a mirrored or turned picture.
    kit.addTexture(kit.image(4, 4, [](UINT x, UINT y) { return y < 2 ? x < 2 ? red : green : x < 2 ? blue : white; }));
    kit.scene->setAmbientColor({1, 1, 1});
    Scenery scenery(kit.geometry, wall);
    // Moves the wall's middle onto the camera's axis. The pixels below lie left and right of
    // column 32 and above and below row 24, one in each quarter.
    const CMatrix inFront = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {-0.5f, -0.5f, 1.2f}}};
    scenery.object->setWorldMatrix(inFront);
    kit.scene->addGeometry(scenery.object.get(), IScene::normal);

    const Picture picture = kit.render();
    EXPECT_EQ(colorAt(picture, 20, 12), red);
    EXPECT_EQ(colorAt(picture, 44, 12), green);
    EXPECT_EQ(colorAt(picture, 20, 36), blue);
    EXPECT_EQ(colorAt(picture, 44, 36), white);

    const Saved saved = scenery.save();
    kit.scene->removeGeometry(scenery.object.get());
    // Proves that the first geometry is gone, so that the next picture can only come from the
    // loaded one.
    EXPECT_EQ(colorAt(kit.render(), 20, 12), 0xFF000000);
    const Scenery loaded(kit.geometry, saved);
    kit.scene->addGeometry(loaded.object.get(), IScene::normal);
    loaded.object->setWorldMatrix(inFront);
    EXPECT_TRUE(matches(kit.render(), picture));
}

// Half of the mist, and no frame around it.
TEST(StaticGeometry, FadesWithTheMistInIt) {
    SceneKit kit;
    std::ifstream file(std::string(sampleDataFolder) + "/mesh/crate.xml");
    // The pair of iterators reads the whole file into the string that Scenery expects.
    Scenery crate(kit.geometry, {std::istreambuf_iterator(file), {}});
    uint64_t mist = 0;
    parseBase36(u"MIST", mist);
    crate.material(0).setEffect(kit.effects.findEffect(mist)->getInterface(), crate.importData.get());
    crate.object->setWorldMatrix({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, -0.5f, 4}}});
    kit.scene->addGeometry(crate.object.get(), IScene::normal);
    const auto blueAt = [&](float transparency) {
        queryInterface<IGeomTransparency>(crate.object.get())->setTransparency(transparency);
        // The background is gray and not black, so that a fully transparent crate leaves a color
        // to compare with. Only the lowest byte, blue, is kept.
        return static_cast<int>(colorAt(kit.render({.clearColor = {0.25f, 0.25f, 0.25f}}), 32, 24) & 0xFF);
    };
    const int whole = blueAt(0), none = blueAt(1);
    // The mean below says something only if the two ends are clearly apart.
    EXPECT_GT(whole, none + 10);
    EXPECT_NEAR(blueAt(0.5f), (whole + none) / 2, 2);
}

TEST(StaticGeometry, ShowsItsLightmap) {
    SceneKit kit;
    kit.addTexture(kit.flatImage(white));
    const Scenery scenery(kit.geometry, wall);
    storeHalfLight(scenery);

    // Takes the object out of the scene again, so each picture shows just one of them. There is no
    // ambient light in this test, so what is bright is lit by the page.
    const auto look = [&](IGeometryStatic& object) {
        object.setWorldMatrix({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {-0.5f, -0.5f, 1.2f}}});
        kit.scene->addGeometry(&object, IScene::normal);
        const Picture picture = kit.render();
        kit.scene->removeGeometry(&object);
        return picture;
    };
    const Picture picture = look(*scenery.object);
    EXPECT_EQ(colorAt(picture, 18, 24), 0xFF000000);
    EXPECT_EQ(colorAt(picture, 46, 24), white);
    const Saved saved = scenery.save();
    EXPECT_TRUE(matches(look(*Scenery(kit.geometry, saved).object), picture));
    CMemoryReadStream stream(saved.bytes);
    // Without description and import data, as a program that only shows the geometry would load
    // it: the light has to be in the stream itself.
    const ReleasePtr<IGeometryStatic> withoutData(kit.geometry.loadGeometryStatic(stream, nullptr, 0, nullptr));
    EXPECT_TRUE(matches(look(*withoutData), picture));

    scenery.object->resetLightmaps(scenery.importData.get());
    // The right half, white before, has to turn black once the lightmaps are gone.
    EXPECT_EQ(colorAt(look(*scenery.object), 46, 24), 0xFF000000);
}

// Paint reads three pages, and has one.
TEST(StaticGeometry, LetsTheDeviceComeBackWithoutAllItsLight) {
    SceneKit kit;
    kit.addTexture(kit.flatImage(white));
    const Scenery scenery(kit.geometry, wall);
    uint64_t paint = 0;
    parseBase36(u"PAINT", paint);
    scenery.material(0).setEffect(kit.effects.findEffect(paint)->getInterface(), scenery.importData.get());
    // Makes sure that the effect really asks for more pages than storeHalfLight() provides, which
    // is the case to be tested.
    ASSERT_EQ(kit.effects.findEffect(paint)->getLightInputs().size(), 3u);
    storeHalfLight(scenery);
    scenery.object->setWorldMatrix({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {-0.5f, -0.5f, 1.2f}}});
    kit.scene->addGeometry(scenery.object.get(), IScene::normal);
    const Picture picture = kit.render();
    // Both colors have the same alpha and are gray, so comparing them as whole numbers compares
    // their brightness.
    EXPECT_LT(colorAt(picture, 18, 24), colorAt(picture, 46, 24));

    // Direct3D 9 cannot reset a device while resources of the default pool exist, so the surface
    // and the view go first, then the core's own objects. If the restoring fails, the message
    // gives the objects that are left.
    kit.surface.reset();  // the host's, as the view
    kit.view.reset();
    devicehooks::loseDevice(kit.core.device());
    kit.core.discardDeviceObjects();
    ASSERT_TRUE(kit.core.tryRestoreDevice()) << devicehooks::defaultPoolObjects(kit.core.device());
    // The new surface has the size of the old one, or the pictures could not be compared.
    kit.surface.reset(kit.core.createTargetSurface(64, 48, 0));
    EXPECT_TRUE(matches(kit.render(), picture));
}

// An editor gives a material another effect, which is the first to look at the page.
TEST(StaticGeometry, SaysWhenAPageOfItsLightIsDamaged) {
    SceneKit kit(SceneKit::recording);
    const Scenery scenery(kit.geometry, wall);
    uint64_t glow = 0;  // it needs no light
    parseBase36(u"GLOW", glow);
    scenery.material(0).setEffect(kit.effects.findEffect(glow)->getInterface(), scenery.importData.get());
    storeHalfLight(scenery);
    Saved saved = scenery.save();
    // Spoils each occurrence of these two bytes in the stream. The loop ends because each pass
    // destroys the pair it has found.
    for (size_t page; (page = saved.bytes.find("\x78\xda")) != std::string::npos;) saved.bytes[page] = 0;

    const Scenery loaded(kit.geometry, saved);
    // Loading succeeds without a word, since the effect in use needs no light. The damage is
    // reported only when the next effect asks for the page.
    EXPECT_FALSE(kit.logger.contains("lightmaps"));
    loaded.material(0).setEffect(kit.effects.findEffect(1)->getInterface(), loaded.importData.get());
    EXPECT_TRUE(kit.logger.contains("Can't show lightmaps: read error"));
    kit.scene->addGeometry(loaded.object.get(), IScene::normal);
    // Drawing has to get by without the page.
    kit.render();
}

// A lamp that touches the middle of one of the field's quarters, which are the leaves of its tree.
TEST(StaticGeometry, IsDrawnForALampWhereThatReaches) {
    SceneKit kit(SceneKit::recording);
    const Scenery scenery(kit.geometry, describeField(40, 1));
    kit.scene->addGeometry(scenery.object.get(), IScene::normal);
    // Looks straight down from above the middle of the field, so that all of it is in view and
    // every triangle is counted.
    SceneKit::aim(*kit.createView().getCamera(), {20, 60, 20}, {0, -1, 0}, {0, 0, 1});
    const auto countTriangles = [&] {
        SCENE_RENDER_STAT statistics;
        kit.render({.statistics = &statistics});
        return statistics.triangles;
    };
    const uint32_t all = countTriangles();
    EXPECT_EQ(all, 40 * 40 * 2u);
    // The lamp hangs at a height of 8 with a range of 8, so it just reaches the ground at (10,
    // 10), the middle of the quarter from 0 to 20.
    kit.scene->addLight(kit.scenes.createLightDynamicPoint({10, 8, 10}, {1, 1, 1}, 8, 0));
    // What the lamp adds to the former count is its own pass. That has to be more than nothing,
    // but less than half of the 3200 triangles, or the tree would not have been used to leave out
    // the far leaves.
    const uint32_t forLamp = countTriangles() - all;
    EXPECT_GT(forLamp, 0u);
    EXPECT_LT(forLamp, all / 2);
}

namespace {

// A white wall in the sun, before the camera.
struct SunnyWall : SceneKit {
    // Relies on the order of the members: the texture is added first, since the wall refers to the
    // library's first one, then the wall is made, then the bake scene. Only then can the wall be
    // put into both scenes.
    SunnyWall() {
        scenery.object->setWorldMatrix({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {-0.5f, -0.5f, 1.2f}}});
        scene->addGeometry(scenery.object.get(), IScene::normal);
        object = &bake.add(*scenery.object, scenery.importData.get());
        bake.addSun();
    }
    // With texels above 0 the light goes into pages of that density; with 0 it goes to the
    // vertices.
    bool store(float texels) { return bake.store(*scenery.object, *object, scenery.importData.get(), texels); }

    const uint64_t texture = addTexture(flatImage(white));
    const Scenery scenery{geometry, wall};
    BakeKit bake{*this};
    // Points to what bake.add() returned; nothing here releases it.
    ILightmapObject* object;
};

}  // namespace

// Something stands in front of one half, then of the other.
TEST(StaticGeometry, ShowsTheLightOfTheLastBake) {
    SunnyWall kit;
    const auto look = [&] {
        const Picture picture = kit.render();
        const auto isWhite = [&](int x) { return (colorAt(picture, x, 24) & 0xFF) > 0xF8; };  // pages are compressed
        return std::pair(isWhite(18), isWhite(46));
    };
    std::set<uint32_t> sizes;
    // A shade at -50 darkens the left half and one at 50 the right half, so each bake has to
    // replace the light of the one before.
    for (const float side : {-50.0f, 50.0f, -50.0f}) {
        ILightmapObject& shade = kit.bake.addShade({side, 0, 0.5f});
        ASSERT_TRUE(kit.store(30)) << kit.bake.sink.lastText();
        // The shade is needed only while baking. Taking it out leaves the next bake with its own
        // shade alone, and the last one, for the vertices, with none.
        kit.bake.scene->removeObject(&shade);
        EXPECT_EQ(look(), std::pair(side > 0, side < 0));
        // The set keeps different sizes only, so a single entry means that memory did not grow
        // from bake to bake.
        sizes.insert(kit.scenery.object->getMemorySize(kit.scenery.importData.get()));
    }
    EXPECT_EQ(sizes.size(), 1u) << "the former light is gone";

    ASSERT_TRUE(kit.store(0)) << kit.bake.sink.lastText();
    // The pages still show the last shade, at -50, because light for the vertices is kept beside
    // them. That light was baked without a shade, so switching to it makes both halves white.
    EXPECT_EQ(look(), std::pair(false, true)) << "vertices have light of their own";
    kit.scenery.object->setPerVertexLighting(true);
    EXPECT_EQ(look(), std::pair(true, true));
}

// The shadow ends where the faces of the wall meet: between two texels, not at once.
TEST(StaticGeometry, FadesLightTowardsADarkFace) {
    SunnyWall kit;
    // The triangle covers what is above the diagonal from (-9, -9) to (9, 9), which is also the
    // diagonal of the wall. In row 24, the middle of the picture, the left side is therefore dark
    // and the right side lit.
    const CVector3 corners[] = {{-9, -9, 0.5f}, {-9, 9, 0.5f}, {9, 9, 0.5f}};
    const uint32_t face[] = {0, 1, 2};
    kit.bake.scene->addObject(3, corners, 1, face, {}, nullptr);
    ASSERT_TRUE(kit.store(10)) << kit.bake.sink.lastText();
    const Picture picture = kit.render();
    int between = 0;
    // Counts pixels that are neither dark nor bright. A sharp edge would have hardly any; with
    // only 10 texels per unit the change is spread over several.
    for (int x = 14; x < 50; ++x) {
        const uint32_t light = colorAt(picture, x, 24) & 0xFF;
        between += light > 0x20 && light < 0xE0;
    }
    EXPECT_GT(between, 3);
    EXPECT_EQ(colorAt(picture, 16, 24), 0xFF000000);
    EXPECT_GT(colorAt(picture, 48, 24) & 0xFF, 0xF0u);
}

TEST(StaticGeometry, SaysWhichLightFitsOnNoPage) {
    SceneKit kit(SceneKit::recording);
    const Scenery scenery(kit.geometry, describeField(3, 3));
    BakeKit bake(kit);
    ILightmapObject& object = bake.add(*scenery.object, scenery.importData.get());
    bake.scene->addDirectionalLight("sun", {0, -1, 0}, {1, 1, 1}, 1, 0, 4);
    // Material 0 goes to group 7 and the two others share group 2.
    for (const uint32_t material : {0u, 1u, 2u})
        queryInterface<IMaterialLGroup>(&scenery.material(material))
            ->setAtlasGroup(material == 0 ? 7 : 2, scenery.importData.get());
    EXPECT_TRUE(bake.store(*scenery.object, object, scenery.importData.get(), 4, 4)) << bake.sink.lastText();
    for (const uint32_t material : {0u, 1u, 2u}) {
        ASSERT_EQ(scenery.mesh(material).light.uvSets.size(), 1u);
        // The pages follow the order of the groups, not of the materials: group 2 gets page 0, and
        // group 7, though it belongs to the first material, gets page 1.
        EXPECT_EQ(scenery.mesh(material).light.uvSets[0].lightmap, material == 0 ? 1u : 0u);
    }

    const auto storeWith = [&](uint32_t border, float texels) {
        // One density for each face: a field of 3 by 3 squares has 18 triangles.
        const std::vector<float> densities(18, texels);
        return scenery.object->storeBakedLighting(bake.scene.get(), &object, 4,
                                                  {.density = densities.data(), .border = border}, 1,
                                                  scenery.importData.get(), nullptr, &kit.sink);
    };
    // Two ways to outgrow a page: a border that is too wide for it, or far too many texels for the
    // faces. Both have to name the groups concerned.
    for (const auto& [border, texels] : {std::pair(600, 4.0f), {1, 1e6f}}) {
        kit.sink.texts.clear();
        EXPECT_FALSE(storeWith(border, texels));
        EXPECT_EQ(kit.sink.lastText(), "groups: 2, 7") << texels;
    }
    EXPECT_EQ(scenery.object->getMemorySize(scenery.importData.get()), 0u);

    scenery.object->rebuildBuffers(scenery.importData.get());
    const Scenery other(kit.geometry, wall);
    // The bake object was made from the field, so it does not match the wall and has to be
    // refused.
    EXPECT_FALSE(bake.store(*other.object, object, other.importData.get(), 4));
    EXPECT_EQ(bake.sink.lastText(), "the mesh has changed since it was put into the bake scene");
}

TEST(StaticGeometry, ComesBackFromItsFile) {
    SceneKit kit(SceneKit::recording);
    const Scenery scenery(kit.geometry, describeField(30, 2));
    // Gives the geometry some state that has to survive: a render count, an atlas group, and light
    // for the vertices with one value for each.
    queryInterface<ISceneRenderList>(scenery.object.get())->setSceneRenderCount(2);
    queryInterface<IMaterialLGroup>(&scenery.material(1))->setAtlasGroup(-1, scenery.importData.get());
    scenery.mesh(1).light.store(LightmapCoords::ValueSet{
        .lightingId = 3, .type = {}, .values = std::vector<uint32_t>(scenery.mesh(1).mesh().vertexCount(), 7)});
    const Saved saved = scenery.save();
    const Scenery loaded(kit.geometry, saved);
    EXPECT_EQ(loaded.object->getId(), 5u);
    EXPECT_EQ(queryInterface<ISceneRenderList>(loaded.object.get())->getSceneRenderCount(), 2u);
    // Comparing the bytes of a second save also covers what has no getter in this test.
    EXPECT_EQ(loaded.save().bytes, saved.bytes);

    // Import data belongs to the geometry it came with, and that of another one is refused even if
    // both have the same content.
    EXPECT_FALSE(loaded.object->save(nullptr, nullptr, &kit.sink, scenery.importData.get()));
    EXPECT_EQ(kit.sink.lastText(), "no import data of this geometry");
}

TEST(StaticGeometry, SurvivesDamagedFiles) {
    SceneKit kit(SceneKit::recording);
    const Saved saved = Scenery(kit.geometry, wall).save();
    kit.scene->setAmbientColor({1, 1, 1});
    int loadedCount = 0;
    // Only the stream is damaged; the description stays whole.
    forEachDamagedCopy(saved.bytes, 500, [&](const std::string& damaged) {
        try {
            const Scenery loaded(kit.geometry, Saved{damaged, saved.description});
            kit.scene->addGeometry(loaded.object.get(), IScene::normal);
            // Drawn as well, because wrong data may pass the loading and matter only when it is
            // used.
            kit.render();
            ++loadedCount;
        } catch (const std::exception&) {
        }
    });
    // Some copies have to get through, or the drawing above would never have been tested.
    EXPECT_GT(loadedCount, 0);
}

TEST(StaticGeometry, IsHitWhereItStands) {
    SceneKit kit(SceneKit::recording);
    const Scenery scenery(kit.geometry, wall);
    // Turns the wall so that its x runs along z and its front looks towards +x. It then stands at
    // x = 10, with y and z from 0 to 1.
    scenery.object->setWorldMatrix({{{0, 0, 1}, {0, 1, 0}, {-1, 0, 0}, {10, 0, 0}}});
    // Also checks on each ray that both queries agree on whether there is a hit. On a miss the
    // distance keeps its -1.
    const auto distance = [&](const CRay3D& ray) {
        float found = -1;
        EXPECT_EQ(scenery.object->intersectRay(ray, false, scenery.importData.get(), &found),
                  scenery.object->intersectRayAny(ray, false, scenery.importData.get()));
        return found;
    };
    // Distances count in lengths of the direction: from 14 to 10 are 4 units, and a direction of
    // length 2 makes that 2.
    EXPECT_FLOAT_EQ(distance({{14, 0.4f, 0.5f}, {-2, 0, 0}}), 2);
    EXPECT_EQ(distance({{14, 0.4f, 1.5f}, {-2, 0, 0}}), -1);
    float found;
    // The faces are in the import data, so without it the same ray finds nothing.
    EXPECT_FALSE(scenery.object->intersectRay({{14, 0.4f, 0.5f}, {-2, 0, 0}}, false, nullptr, &found));
}

// Faces come in another order: all that belongs to them has to follow. While they are the same ones, the other
// materials keep their light.
TEST(StaticGeometry, TakesNewStreamsWhileItIsShown) {
    SceneKit kit;
    kit.addTexture(kit.flatImage(white));
    const Scenery scenery(kit.geometry, describeField(40, 2, uint64ToBase36(SceneKit::firstTexture) + ".tga"));
    kit.scene->addGeometry(scenery.object.get(), IScene::normal);
    SceneKit::aim(*kit.createView().getCamera(), {20, 60, 20}, {0, -1, 0}, {0, 0, 1});
    const LightmapType light = {LightmapType::normalColor};
    CLightmapsSet& pages = *queryInterface<CSceneryImportData>(scenery.importData.get())->pages;
    for (const uint32_t material : {0u, 1u}) {
        const uint32_t vertexCount = scenery.mesh(material).mesh().vertexCount();
        // All vertices point to one spot in the bright half of the page, so a material is either
        // white as a whole or has lost its light.
        scenery.mesh(material).light.store(
            LightmapCoords::UVSet{.type = light,
                                  .lightmap = pages.addLightmap(halfLitPage(), light),
                                  .coords = std::vector<CVector2>(vertexCount, {0.75f, 0.5f})});
        scenery.mesh(material).light.store(
            LightmapCoords::ValueSet{.type = {}, .values = std::vector<uint32_t>(vertexCount)});
    }
    scenery.object->rebuildBuffers(scenery.importData.get());
    // The first pixel lies on material 0 and the second on material 1.
    const auto litMaterials = [&] {
        const Picture picture = kit.render();
        return std::pair(colorAt(picture, 32, 30) == white, colorAt(picture, 32, 18) == white);
    };
    EXPECT_EQ(litMaterials(), std::pair(true, true));

    // Lists the same faces from the last to the first. Each corner goes in at the front, so a, c,
    // b ends up as b, c, a: another first corner, but the same way round. Faces (0, 1, 2) and (3,
    // 4, 5) become 4, 5, 3, 1, 2, 0.
    std::vector<uint32_t> positions;
    for (const auto& [a, b, c] : scenery.mesh(0).mesh().faces)
        for (const uint32_t vertex : {a, c, b})  // from the last one on
            positions.insert(positions.begin(), scenery.mesh(0).mesh().positionIds[vertex]);
    const std::vector<CVector3> normals(positions.size(), CVector3{0, 1, 0});
    const uint32_t type = 0;
    const void* const values = normals.data();
    const char* const name = "up";
    IStreamImport::Source source = {.faceCount = static_cast<uint32_t>(positions.size() / 3),
                                    .positionIds = positions.data(),
                                    .streamCount = 1,
                                    .streamTypes = &type,
                                    .streamData = &values,
                                    .streamNames = &name,
                                    .flip = false};
    auto* const import = queryInterface<IStreamImport>(&scenery.material(0));
    // The faces can be changed only together with the import data.
    EXPECT_FALSE(import->importStreams(source, nullptr));
    ASSERT_TRUE(import->importStreams(source, scenery.importData.get()));
    EXPECT_EQ(scenery.mesh(0).mesh().elements.size(), 1u);
    EXPECT_EQ(scenery.mesh(0).getExtraDataSize(), 0u);
    // Material 0 loses its light because that belonged to the old order of faces; material 1 was
    // not touched and its surroundings have the same shape, so it keeps its own.
    EXPECT_EQ(litMaterials(), std::pair(false, true));
    source.flip = true;
    ASSERT_TRUE(import->importStreams(source, scenery.importData.get()));
    EXPECT_TRUE(scenery.mesh(1).light.uvSets.empty()) << "faces that were turned round may cast other shadows";
    // The light of the vertices stays, unlike the pages.
    EXPECT_EQ(scenery.mesh(1).light.valueSets.size(), 1u);
    EXPECT_EQ(scenery.save().bytes, Scenery(kit.geometry, scenery.save()).save().bytes);
    kit.render();

    // The mesh has one face more than the source now offers, so the import has to refuse it.
    --source.faceCount;
    EXPECT_FALSE(import->importStreams(source, scenery.importData.get()));
}

TEST(StaticGeometry, ReportsDuplicatesOfAnAtlasGroup) {
    SceneKit kit(SceneKit::recording);
    const uint64_t texture = kit.addTexture(kit.flatImage(red));
    const Scenery scenery(kit.geometry, describeField(4, 2));
    // The same texture makes the materials equal, which leaves the atlas group as the only
    // difference between the cases.
    for (const uint32_t material : {0u, 1u}) scenery.material(material).getParameters()->setTextureID(0, texture);
    const auto duplicates = [&](int32_t first, int32_t second) {
        queryInterface<IMaterialLGroup>(&scenery.material(0))->setAtlasGroup(first, scenery.importData.get());
        queryInterface<IMaterialLGroup>(&scenery.material(1))->setAtlasGroup(second, scenery.importData.get());
        host::Validator validator;
        host::UsageCollector usage;
        scenery.object->validate(&validator, &usage, scenery.importData.get());
        for (const host::Validator::Report& report : validator.reports)
            if (report.message == u"Duplicated materials") return report.detail;
        // An empty text stands for no such report, which is what different groups have to give.
        return WText();
    };
    EXPECT_EQ(duplicates(2, 2), u"Atlas group: 2, materials: #1, #2");
    EXPECT_EQ(duplicates(2, 3), u"");
}

TEST(StaticGeometry, ShowsItsTreeAsBoxes) {
    SceneKit kit(SceneKit::recording);
    const Scenery scenery(kit.geometry, describeField(40, 1));
    const ReleasePtr<IDrawing> drawing(kit.overlay.createDrawing(*kit.createView().getCamera()));
    const auto countBoxes = [&](uint32_t depth) {
        // Throws away the calls recorded so far, so that only those of the boxes are counted.
        kit.takeCalls();
        scenery.object->drawTreeBoxes(drawing.get(), depth, {1, 0, 0});
        return std::ranges::count_if(kit.takeCalls(),
                                     [](const std::string& call) { return call.starts_with("DrawIndexed"); });
    };
    EXPECT_EQ(countBoxes(0), 1);
    // One level down, the box of the root gives way to those of its two children.
    EXPECT_EQ(countBoxes(1), 2);
    EXPECT_EQ(countBoxes(100), countBoxes(200)) << "there is nothing below the leaves";
    EXPECT_GT(countBoxes(100), 2);
}

TEST(StaticGeometry, RefusesMeshesWithThinFaces) {
    SceneKit kit(SceneKit::recording);
    std::string thin = wall;
    // The corner (0, 1) moves to (2, 2), on the line through (0, 0) and (1, 1), and a face with
    // these three corners has no area.
    thin.replace(thin.find("0,1,0"), 5, "2,2,0");
    try {
        const Scenery scenery(kit.geometry, thin);
        FAIL();
    } catch (const std::exception& error) {
        // Only the beginning is compared, since details of the faces follow it.
        EXPECT_TRUE(std::string_view(error.what()).starts_with("invalid mesh:\n\n")) << error.what();
    }
}

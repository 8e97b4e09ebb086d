/*
 * Loads, shares, changes, saves and damages prefabs that lie in a test host as files. PrefabKit
 * writes good and bad files first; create then makes an instance by name, which keeps its prefab
 * loaded until the instance is released. Changes to a mesh go through import data, so tests that
 * make them call setKeepInitData(true) before the prefab is first loaded. Changed prefabs stay
 * with the manager until savePrefabs writes them back, and a later load shows what the file really
 * holds.
 */
#include "damage.h"
#include "foundation/errors.h"
#include "foundation/text.h"
#include "foundation/xmlparser.h"
#include "geometry/prefabprimitive.h"
#include "host/xmlwriter.h"
#include "import/meshtext.h"
#include "prefabkit.h"
#include "scene/scene.h"
#include "testrooms.h"

using namespace renderer;

namespace {

struct PrefabKit : TestRooms {
    PrefabKit()
        : TestRooms({.files = {{"tex/library.xml", "<Textures><Texture ID='RS' Filename='brick'/></Textures>"}}}) {
        // The good files are made by the real import, so they follow its format. The bad ones fail
        // at different depths: no kind at all, a kind that is refused, and a chunk that ends
        // early.
        host.write("prefab/crate", importRigid(geometry, describeWall("none.tga")));
        host.write("prefab/field", importRigid(geometry, describeField(30, 3)));
        host.write("prefab/empty", "");
        host.write("prefab/plant", "\2 and so on");
        // The first 200 bytes keep the kind readable, so the error comes from the chunk and not
        // from the type.
        host.write("prefab/broken", host.read("prefab/crate").substr(0, 200));
        host.write("prefab/leafless", storeWithoutFaces());
    }

    // Writes a file that is complete in form, but whose mesh and tree have no contents. The order
    // of the values has to follow what the reader of rigid prefabs expects, or the file would be
    // refused for another reason than the one tested.
    static std::string storeWithoutFaces() {
        CMemoryWriteStream stream;
        CChunkWriter writer(stream);
        writer.writeValue<PrefabKind>(PrefabKind::rigid);
        writer.beginChunk(0);
        writer.writeValue<uint64_t>(1);
        CPrefabShadowsParam().write(writer);
        CGeomImportDataRigid().write(writer);
        CABTree().write(writer);
        writer.writeValue<float>(1);
        writer.writeBool(false);
        writer.writeValue<CAabb3D>({});
        // The chunk has to be closed before the bytes are taken.
        writer.endChunk();
        return stream.bytes;
    }

    CPrefabManager& manager() { return geometry.prefabs(); }
    // Import data is asked for only when the caller has a place for it. An old value there is
    // released when the new one is put in, after the new instance exists.
    ReleasePtr<CGeometryRigid> create(const WChar* name, ReleasePtr<IGeneric>* importData = nullptr) {
        IGeneric* data = nullptr;
        // The cast gives access to members such as getPrefab that the tests use on the class
        // itself.
        ReleasePtr<CGeometryRigid> instance(
            static_cast<CGeometryRigid*>(geometry.createGeometryRigid(nullptr, name, importData ? &data : nullptr)));
        if (importData) importData->reset(data);
        return instance;
    }

    host::ErrorSink sink;
};

// Saves twice, with and without a description, and demands equal bytes, so the stream alone holds
// all that the binary part needs.
std::string save(CGeometryRigid& instance, IGeneric* importData) {
    CMemoryWriteStream stream;
    host::XmlWriter description(u"Geometry");
    EXPECT_TRUE(instance.save(&stream, description.root(), nullptr, importData));
    CMemoryWriteStream alone;
    EXPECT_TRUE(instance.save(&alone, nullptr, nullptr, importData)) << "hosts need not keep a description";
    EXPECT_EQ(alone.bytes, stream.bytes);
    return stream.bytes;
}

}  // namespace

TEST(Prefab, SaysWhyItCannotBeLoaded) {
    PrefabKit kit;
    const std::pair<const WChar*, const char*> cases[] = {
        {u"nothing", "can't open file \"prefab/nothing\""},
        {u"empty", "invalid prefab type"},
        {u"plant", "invalid prefab type"},
        {u"broken", "read error"},
        {u"leafless", "read error"},
    };
    for (const auto& [name, error] : cases) {
        EXPECT_EQ(kit.manager().acquireRigidPrefab(name, &kit.sink), nullptr);
        EXPECT_EQ(kit.sink.lastText(), error);
        // A failed load must not leave its name behind, or a later try would find a prefab that
        // does not work.
        EXPECT_FALSE(kit.manager().isPrefabLoaded(name));
    }
    // The instance keeps the name in use as a rigid prefab. Without it the next call would try to
    // load the file instead of meeting the conflict.
    const auto crate = kit.create(u"crate");
    EXPECT_EQ(kit.manager().acquireBAnimPrefab(u"crate", &kit.sink), nullptr);
    EXPECT_EQ(kit.sink.lastText(), "prefab with same name but different type is already loaded");
}

TEST(Prefab, StaysWhileItIsNeeded) {
    PrefabKit kit;
    CPrefabManager& manager = kit.manager();
    IGeometryPrefabRigid* const held = manager.acquireRigidPrefab(u"crate", nullptr);
    // A second request gives the same object and counts as one more use, not as another prefab.
    EXPECT_EQ(manager.acquireRigidPrefab(u"crate", nullptr), held);
    EXPECT_EQ(manager.getPrefabCount(), 1u);
    auto instance = kit.create(u"crate");
    EXPECT_EQ(instance->getPrefab(), held);
    // There are three uses by now: two from the calls above and one from the instance. Callers can
    // give back just their own two, so the third release is refused and the prefab stays.
    EXPECT_TRUE(manager.releasePrefab(held));
    EXPECT_TRUE(manager.releasePrefab(held));
    EXPECT_FALSE(manager.releasePrefab(held)) << "the other use is the instance's";
    EXPECT_TRUE(manager.isPrefabLoaded(u"crate"));
    instance.reset();
    EXPECT_FALSE(manager.isPrefabLoaded(u"crate"));
    // After the last use is gone the manager no longer knows the pointer and answers false.
    EXPECT_FALSE(manager.releasePrefab(held));
}

TEST(Prefab, KeepsChangesUntilTheyAreSaved) {
    PrefabKit kit;
    CPrefabManager& manager = kit.manager();
    const CAabb3D box = {{1, 2, 3}, {4, 5, 6}};
    // Takes and gives back its own use, so afterwards the change is the only thing that keeps the
    // prefab loaded.
    const auto change = [&] {
        IGeometryPrefabRigid* const prefab = manager.acquireRigidPrefab(u"crate", nullptr);
        prefab->setLightingBox(box);
        manager.releasePrefab(prefab);
    };

    // Nobody can save a mesh that was not kept. That must not look like success.
    change();
    EXPECT_TRUE(manager.isAnyPrefabModified());
    EXPECT_FALSE(manager.savePrefabs(true, &kit.sink));
    EXPECT_EQ(kit.sink.lastText(), "error \"No init data was loaded\" while saving prefab \"crate\"");
    // A failed save keeps the mark, so the change can't get lost unnoticed.
    EXPECT_TRUE(manager.isAnyPrefabModified());

    PrefabKit keeping;
    // Has to come before the first load, because init data is kept or dropped while a prefab is
    // read.
    keeping.manager().setKeepInitData(true);
    IGeometryPrefabRigid* const prefab = keeping.manager().acquireRigidPrefab(u"crate", nullptr);
    prefab->setLightingBox(box);
    keeping.manager().releasePrefab(prefab);
    // Nobody uses the prefab any more, yet it stays because its change is not saved.
    EXPECT_EQ(keeping.manager().getPrefabCount(), 1u);
    EXPECT_TRUE(keeping.manager().savePrefabs(true, &keeping.sink));
    // Saving lets go of it, so the create below has to read the file and the box can't come from
    // memory.
    EXPECT_EQ(keeping.manager().getPrefabCount(), 0u);
    const auto crate = keeping.create(u"crate");
    CAabb3D loaded;
    crate->getPrefab()->getLightingBox(&loaded);
    EXPECT_EQ(loaded, box);
}

TEST(Prefab, IsCheckedByItsMesh) {
    PrefabKit kit;
    host::Validator validator;
    host::UsageCollector usage;
    // Without init data there is no mesh to check, and that is reported as a problem rather than
    // passed over.
    kit.manager().validateRigidPrefab(u"crate", &validator, &usage);
    kit.manager().validateRigidPrefab(u"empty", &validator, &usage);
    using Report = host::Validator::Report;
    EXPECT_EQ(validator.reports, (std::vector<Report>{
                                     {2, u"Geometry", u"Can't validate", u"No init data was loaded"},
                                     {2, u"Geometry", u"Can't load prefab", u"invalid prefab type"},
                                 }));
    // The crate was let go after the first check, so it is loaded anew and this time with its init
    // data.
    kit.manager().setKeepInitData(true);
    kit.manager().validateRigidPrefab(u"crate", &validator, &usage);
    // The crate has one material and so names one effect.
    EXPECT_EQ(usage.effects.size(), 1u);
    kit.manager().validateRigidPrefab(u"field", &validator, &usage);
    // The three materials of the field are alike, which gives one report for all of them, at a
    // lower level than a prefab that can't be checked.
    EXPECT_EQ(validator.reports.back(), (Report{1, u"Geometry", u"Duplicated materials", u"Materials: #1, #2, #3"}));
    // Checking gives back each prefab it loads.
    EXPECT_EQ(kit.manager().getPrefabCount(), 0u);
}

TEST(Prefab, RefusesWhatIsNoMesh) {
    PrefabKit kit;
    // Each list is there but has no entries, so the text parses and the mesh itself is what gets
    // refused.
    const std::string empty = "<root><Mesh><Materials/><Vertices/><Normals/><Faces/></Mesh></root>";
    try {
        importRigid(kit.geometry, empty);
        ADD_FAILURE();
    } catch (const std::exception& error) {
        EXPECT_STREQ(error.what(), "invalid mesh:\n\nmesh is empty");
    }
}

TEST(Prefab, ChangesReachAllInstances) {
    PrefabKit kit;
    kit.openCaches();
    kit.manager().setKeepInitData(true);
    const auto scene = kit.createScene();
    // Both instances share one prefab, but each has its own import data. A change made through the
    // first has to show through the second.
    ReleasePtr<IGeneric> importData, otherData;
    const auto first = kit.create(u"field", &importData), second = kit.create(u"field", &otherData);
    for (IGeometry* instance : {first.get(), second.get()}) scene->addGeometry(instance, IScene::normal);
    // Saved before the change, to have light for the old mesh below.
    const std::string saved = save(*second, otherData.get());
    auto* const material = queryInterface<IMaterialStatic>(first->getMaterials()->getMaterial(0));
    const uint32_t vertexCount = material->getVertexCount();

    // Without import data the call leaves the mesh alone, and both streams are still there.
    material->removeStream(0, nullptr);
    EXPECT_EQ(material->getStreamCount(importData.get()), 2u) << "it takes the mesh to change it";
    material->removeStream(0, importData.get());
    EXPECT_EQ(material->getStreamCount(otherData.get()), 1u);
    // With a stream less, vertices that differed only in it can become one, so the count may fall
    // but can't rise.
    EXPECT_LE(material->getVertexCount(), vertexCount);
    EXPECT_TRUE(kit.manager().isAnyPrefabModified());
    // Both instances are in the scene, so this frame runs with the buffers of the changed mesh.
    scene->updateFrame();

    // Light that was saved for the old mesh is left out.
    CXmlParser description("<Geometry/>");
    // The first bytes are from before the change and must be found invalid. The second save runs
    // here, after the change, and must be accepted.
    for (const auto& [bytes, isInvalid] : {std::pair(saved, true), std::pair(save(*second, otherData.get()), false)}) {
        CMemoryReadStream stream(bytes);
        // Starts as the opposite of what is expected, so the test fails if the loader does not set
        // it.
        bool lightingInvalid = !isInvalid;
        ReleasePtr<IGeometryRigid>(
            kit.geometry.loadGeometryRigid(&stream, description.getRoot(), u"field", 5, &lightingInvalid, nullptr));
        EXPECT_EQ(lightingInvalid, isInvalid);
    }
}

TEST(Prefab, SurvivesDamagedFiles) {
    PrefabKit kit;
    kit.manager().setKeepInitData(true);
    ReleasePtr<IGeneric> importData;
    const auto crate = kit.create(u"crate", &importData);
    CXmlParser description("<Geometry/>");
    // No result is checked: a damaged copy may still load or be refused. What counts is that the
    // loader comes back from each one.
    forEachDamagedCopy(save(*crate, importData.get()), 500, [&](const std::string& bytes) {
        CMemoryReadStream stream(bytes);
        orNull([&] {
            return ReleasePtr<IGeometryRigid>(
                kit.geometry.loadGeometryRigid(&stream, description.getRoot(), u"crate", 0, nullptr, nullptr));
        });
    });
    forEachDamagedCopy(kit.host.read("prefab/crate"), 1000, [&](const std::string& bytes) {
        CMemoryReadStream stream(bytes);
        CChunkReader reader(stream);
        orNull([&] {
            // The constructor begins behind the kind, which the caller has to read first.
            reader.readValue<PrefabKind>();
            return std::make_unique<CGeometryPrefabRigid>(kit.scenes, kit.manager(), u"damaged", reader);
        });
    });
}

TEST(RigidGeometry, IsHitWhereItStands) {
    PrefabKit kit;
    kit.manager().setKeepInitData(true);
    ReleasePtr<IGeneric> importData;
    const auto crate = kit.create(u"crate", &importData);
    // The wall is two units wide, so it now stands at z = 10 and reaches from 4 to 6 along x.
    crate->setWorldMatrix({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {5, 0, 10}}});
    float distance = 0;
    EXPECT_TRUE(crate->intersectRay({{5.5f, 0, 0}, {0, 0, 2}}, false, importData.get(), &distance));
    // The distance is counted in lengths of the direction, not in units: 10 units at a direction
    // of length 2 give 5.
    EXPECT_FLOAT_EQ(distance, 5);
    // At x = 0 the ray passes beside the wall, although it would hit the mesh where it was before
    // the move.
    EXPECT_FALSE(crate->intersectRayAny({{0, 0, 0}, {0, 0, 1}}, false, importData.get()));
    // This ray meets the wall, but without import data there are no faces to test, and the answer
    // is no hit.
    EXPECT_FALSE(crate->intersectRayAny({{5, 0, 0}, {0, 0, 1}}, false, nullptr));
}

TEST(Prefab, HasCoordinatesForLightmaps) {
    PrefabKit kit;
    kit.manager().setKeepInitData(true);
    ReleasePtr<IGeneric> importData;
    auto field = kit.create(u"field", &importData);
    // Adds up the sets of all materials. It reads importData at the time of the call, so after a
    // new create it counts what was loaded then.
    const auto countSets = [&] {
        size_t count = 0;
        for (const auto& material : queryInterface<CRigidImportData>(importData.get())->source->materials)
            count += static_cast<CGeomMaterialABTPrefab&>(*material).coordSets.size();
        return count;
    };
    EXPECT_EQ(countSets(), 0u);
    field->getPrefab()->generateLightmapCoords(2, importData.get());
    EXPECT_TRUE(field->getPrefab()->hasLightmapCoords());
    EXPECT_EQ(field->getPrefab()->getLightmapStretch(), 1);
    const size_t count = countSets();
    EXPECT_GT(count, 0u);
    EXPECT_TRUE(kit.manager().savePrefabs(true, &kit.sink));
    // The instance has to go first. Otherwise the prefab would stay loaded and the next create
    // would show the sets in memory instead of those in the file.
    field.reset();
    field = kit.create(u"field", &importData);
    EXPECT_EQ(countSets(), count);
    // With false, the sets of all materials are removed again.
    field->getPrefab()->setLightmapCoords(false, importData.get());
    EXPECT_EQ(countSets(), 0u);
}

// Each side of a cube is a chart that begins at 0, and at each corner three of them meet.
TEST(Prefab, KeepsChartsForLightmapsApart) {
    // x changes fastest, so the corner at (x, y, z) has the number x + 2y + 4z: 5 is (1, 0, 1).
    // The faces below come in pairs, two triangles for each side.
    std::vector<CVector3> corners;
    for (const float z : {0.0f, 1.0f})
        for (const float y : {0.0f, 1.0f})
            for (const float x : {0.0f, 1.0f}) corners.push_back({x, y, z});
    constexpr std::array<int, 3> faces[] = {{0, 2, 3}, {0, 3, 1}, {4, 5, 7}, {4, 7, 6}, {0, 1, 5}, {0, 5, 4},
                                            {2, 6, 7}, {2, 7, 3}, {0, 4, 6}, {0, 6, 2}, {1, 3, 7}, {1, 7, 5}};
    PrefabKit kit;
    kit.manager().setKeepInitData(true);
    kit.host.write("prefab/cube", importRigid(kit.geometry, describeTriangles(corners, faces, "none.tga")));
    ReleasePtr<IGeneric> importData;
    const auto cube = kit.create(u"cube", &importData);
    IMaterial& material = *cube->getMaterials()->getMaterial(0);
    // Without charts the sides share their corners.
    EXPECT_EQ(material.getVertexCount(), 8u);
    cube->getPrefab()->setLightmapCoords(true, importData.get());
    // Each of the 8 corners is now split among the 3 sides that meet there, which is 4 for each of
    // 6 sides. Fewer would mean that corners of different charts were joined because their
    // coordinates are equal.
    EXPECT_EQ(material.getVertexCount(), 24u);
}

TEST(Prefab, CanBeOneSmallMeshForPlants) {
    TestRooms rooms({.files = {{"tex/library.xml", "<Textures><Texture ID='RS' Filename='leaf'/></Textures>"}}});
    constexpr uint64_t leaf = 1000;
    // Errors of the import come out as exceptions, which the loop over the mistakes relies on.
    const auto import = [&](const std::string& description) {
        CMemoryReadStream source(description);
        CMemoryWriteStream prefab;
        rooms.geometry.importPrefabPrimitive(prefab, source);
        return prefab.bytes;
    };
    // The library knows this texture as leaf, so the folder, the extension and the case of the
    // letters must not matter.
    const std::string wall = describeWall("textures/LEAF.tga");
    rooms.host.write("prefab/plant", import(wall));
    const auto plant = rooms.geometry.prefabs().get<CGeometryPrefabPrimitive>(u"plant");
    EXPECT_EQ(plant->getTextureId(), leaf);
    // The two triangles share two corners, so 4 vertices are enough for 6 indices.
    EXPECT_EQ(plant->getVertexCount(), 4u);
    // The wall reaches from -1 to 1 both ways, and 2 * 2 = 4. The box below has center 0 and half
    // sizes 1, 1 and 0 for the same reason.
    EXPECT_FLOAT_EQ(plant->computeSurfaceArea(), 4);
    EXPECT_EQ(plant->box(), (CAabb3D{{0, 0, 0}, {1, 1, 0}}));
    host::ErrorSink sink;
    // `plant` still holds the prefab, so the name is taken by another kind.
    EXPECT_EQ(rooms.geometry.prefabs().acquireRigidPrefab(u"plant", &sink), nullptr);
    EXPECT_EQ(sink.lastText(), "prefab with same name but different type is already loaded");

    const std::string file = rooms.host.read("prefab/plant");
    forEachDamagedCopy(file, 500, [&](const std::string& bytes) {
        CMemoryReadStream stream(bytes);
        CChunkReader reader(stream);
        orNull([&] {
            reader.readValue<PrefabKind>();
            return std::make_unique<CGeometryPrefabPrimitive>(rooms.textures.library(), rooms.geometry.prefabs(),
                                                              u"damaged", reader);
        });
    });

    // Changes the first place where the part occurs. A part that is not in the text makes
    // std::string::replace throw, so a stale pattern can't go unnoticed.
    const auto replace = [&](std::string_view part, std::string_view by) {
        std::string changed = wall;
        return changed.replace(changed.find(part), part.size(), by);
    };
    // Each mistake is one edit of the good wall. The first puts an empty material before its own.
    // The second puts an empty list in front, and that one is read, so no material is found. The
    // brackets around std keep the edit to the content of an element. The last error shows the
    // name that was searched for, without folder and extension.
    const std::pair<std::string, const char*> mistakes[] = {
        {replace("<Materials>", "<Materials><e/>"), "primitive prefab can't have more than one material"},
        {replace("<Materials>", "<Materials/><Materials>"), "no materials found"},
        {replace(">std<", ">glass<"), "invalid object material"},
        {replace("LEAF", "tree"), "diffuse texture \"tree\" not found"},
    };
    for (const auto& [description, error] : mistakes) {
        try {
            import(description);
            // Reached when the import accepts the mistake; the text says which error was missed.
            ADD_FAILURE() << error;
        } catch (const std::exception& failure) {
            EXPECT_STREQ(failure.what(), error);
        }
    }
}

#include "geometry/geometrylevel.h"

#include "damage.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "foundation/values.h"
#include "import/meshtext.h"
#include "scene/scenekit.h"

using namespace renderer;

namespace {

std::string entry(const std::string& content) {
    return "<e>" + content + "</e>";
}

// Two squares of one material that look towards -z: a near one on the left, and one further away on the right.
std::string describeSquares() {
    const std::string name = uint64ToBase36(SceneKit::firstTexture);
    std::string vertices, faces, coords;
    for (const CVector3& center : {CVector3{-1.5f, 0, 6}, {2.5f, 0, 10}})
        for (const CVector3& corner : {CVector3{-1, -1, 0}, {-1, 1, 0}, {1, 1, 0}, {1, -1, 0}})
            vertices += element(7, toText(center + corner));
    for (const auto& [a, b, c] : {std::array{0, 1, 2}, {4, 5, 6}, {0, 2, 3}, {4, 6, 7}}) {
        std::string corners;
        for (const int index : {a, b, c, 0, 0, 0, 0}) corners += element(2, std::to_string(index));
        faces += entry(corners);
        coords += entry(element(6, "0,0") + element(6, "1,0") + element(6, "0,1"));
    }
    return "<root><Mesh><Materials>" +
           entry("<Name t=\"5\">wall</Name><Type t=\"5\">std</Type><DiffuseMap><Name t=\"5\">" + name +
                 "</Name></DiffuseMap>") +
           "</Materials><Vertices>" + vertices + "</Vertices><Normals>" + element(7, "0,0,-1") +
           "</Normals><Coords><Diffuse>" + element(2, "0") + coords + "</Diffuse></Coords><Faces>" + faces +
           "</Faces></Mesh></root>";
}

// One sees from neither room into the other.
constexpr const char* rooms = R"(<Rooms>
    <Room name="near" from="-9, -9, -1" to="9, 9, 8"/>
    <Room name="far" from="-9, -9, 8" to="9, 9, 16"/>
</Rooms>)";

// A tetrahedron, whose last entry is no corner.
constexpr const char* polygons = R"(<root><Transform><e t="9">0,0,0,1</e><e t="7">0,0,0</e></Transform><Mesh>
    <Vertices><e t="7">-50,-50,-50</e><e t="7">150,-50,-50</e><e t="7">-50,150,-50</e>
        <e t="7">-50,-50,150</e></Vertices>
    <PolyFaces>
        <e><e t="2">0</e><e t="2">2</e><e t="2">1</e><e t="2">0</e></e>
        <e><e t="2">0</e><e t="2">1</e><e t="2">3</e><e t="2">0</e></e>
        <e><e t="2">0</e><e t="2">3</e><e t="2">2</e><e t="2">0</e></e>
        <e><e t="2">1</e><e t="2">2</e><e t="2">3</e><e t="2">0</e></e></PolyFaces></Mesh></root>)";

struct LevelKit : SceneKit {
    explicit LevelKit(const std::string& configuration = drawing) : SceneKit(configuration) {
        addTexture(flatImage(0xFFFFFFFF));
        scene->setAmbientColor({1, 1, 1});
        const std::string description = describeSquares();
        CMemoryReadStream stream(description);
        IGeneric* data = nullptr;
        level.reset(geometry.createGeometryLevel(stream, nullptr, &data));
        importData.reset(data);
    }

    void load(const std::string& bytes) {
        CMemoryReadStream stream(bytes);
        IGeneric* data = nullptr;
        level.reset(geometry.loadGeometryLevel(stream, 5, &data));
        importData.reset(data);
    }
    std::string save() {
        CMemoryWriteStream stream;
        EXPECT_TRUE(level->save(&stream, nullptr, &sink, importData.get())) << sink.lastText();
        return stream.bytes;
    }
    bool importPortals(const std::string& text) {
        CMemoryReadStream stream(text);
        return level->importPortals(&stream, importData.get(), &sink) != nullptr;
    }
    bool importBound(const std::string& text) {
        CMemoryReadStream stream(text);
        return level->importBound(&stream, importData.get(), &sink);
    }

    // The squares that are drawn.
    std::string seen() {
        const Picture picture = render();
        std::string names;
        if (colorAt(picture, 20, 24) == 0xFFFFFFFF) names += "near ";
        if (colorAt(picture, 45, 24) == 0xFFFFFFFF) names += "far ";
        return names;
    }

    ReleasePtr<IGeometryLevel> level;
    ReleasePtr<IGeneric> importData;
};

std::string replaceAll(std::string text, std::string_view from, std::string_view to) {
    for (size_t at = 0; (at = text.find(from, at)) != std::string::npos; at += to.size())
        text.replace(at, from.size(), to);
    return text;
}

}  // namespace

TEST(LevelGeometry, DrawsSectorsThatAreSeen) {
    LevelKit kit;
    kit.scene->addGeometry(kit.level.get(), IScene::normal);
    EXPECT_EQ(kit.seen(), "near far ");

    kit.host.services.rooms = host::RoomPlan::read(rooms);
    ASSERT_TRUE(kit.importPortals(polygons)) << kit.sink.lastText();
    EXPECT_EQ(kit.level->getSectorData()->getSectorCount(), 2u);
    EXPECT_EQ(kit.seen(), "near far ") << "all is shown until somebody says otherwise";
    kit.level->setAllVisible(false);
    EXPECT_EQ(kit.seen(), "near ");
    kit.level->setWorldMatrix({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, -9}}});
    EXPECT_EQ(kit.seen().find("near"), std::string::npos) << "it is behind the eye";
    kit.level->setWorldMatrix({});
    ASSERT_TRUE(kit.importBound(polygons)) << kit.sink.lastText();
    EXPECT_EQ(kit.seen(), "near ");

    const std::string saved = kit.save();
    kit.load(saved);
    EXPECT_EQ(kit.seen(), "");
    kit.scene->addGeometry(kit.level.get(), IScene::normal);
    EXPECT_EQ(kit.seen(), "near ");
    EXPECT_EQ(kit.save(), saved);
}

// The host gives the faces in an order of its own, and each must come back to its sector.
TEST(LevelGeometry, TakesNewStreamsForASectorEach) {
    LevelKit kit;
    kit.scene->addGeometry(kit.level.get(), IScene::normal);
    kit.level->setAllVisible(false);
    kit.host.services.rooms = host::RoomPlan::read(rooms);
    ASSERT_TRUE(kit.importPortals(polygons));

    const uint32_t positions[] = {4, 5, 6, 0, 1, 2, 4, 6, 7, 0, 2, 3};
    const std::vector<CVector3> normals(12, CVector3{0, 0, -1});
    const std::vector<CVector2> coords(12);
    const uint32_t types[] = {0, 1000};
    const void* const values[] = {normals.data(), coords.data()};
    const char* const names[] = {"", "Diffuse"};
    const IStreamImport::Source source = {.faceCount = 4,
                                          .positionIds = positions,
                                          .streamCount = 2,
                                          .streamTypes = types,
                                          .streamData = values,
                                          .streamNames = names,
                                          .flip = false};
    auto* const import = queryInterface<IStreamImport>(kit.level->getMaterials()->getMaterial(0));
    EXPECT_TRUE(import->importStreams(source, kit.importData.get()));
    EXPECT_EQ(kit.seen(), "near ");
    kit.level->setAllVisible(true);
    EXPECT_EQ(kit.seen(), "near far ");
}

TEST(LevelGeometry, SaysWhatIsWrongWithPolygons) {
    LevelKit kit(SceneKit::recording);
    const struct {
        std::string from, to, portals, bound;
    } cases[] = {
        {"Transform", "T", "invalid portals mesh transformation", "invalid portals mesh transformation"},
        {"Vertices", "V", "no vertices found", "no vertices found"},
        {"PolyFaces", "P", "no polygon faces found", "no polygon faces found"},
        {"<e t=\"2\">1</e>", "<e t=\"2\">4</e>", "invalid index of portal's vertex", "invalid polyface #1 data"},
        {"<e t=\"7\">150,-50,-50</e>", "<e t=\"2\">1</e>", "invalid vertex #3", "invalid vertex #2"},
        {"<e><e t=\"2\">0</e><e t=\"2\">1</e><e t=\"2\">3</e><e t=\"2\">0</e></e>", "<e t=\"2\">1</e>",
         "invalid portal data", "invalid polyface #2"},
    };
    const std::string before = kit.save();
    for (const auto& [from, to, portals, bound] : cases) {
        const std::string text = replaceAll(polygons, from, to);
        EXPECT_FALSE(kit.importPortals(text));
        EXPECT_EQ(kit.sink.lastText(), portals);
        EXPECT_FALSE(kit.importBound(text));
        EXPECT_EQ(kit.sink.lastText(), bound);
    }
    EXPECT_EQ(kit.save(), before);
}

TEST(LevelGeometry, ShowsItsPortalsAsAShape) {
    LevelKit kit(SceneKit::recording);
    const auto extents = [&](bool fromSectorData) {
        const ReleasePtr<IAuxGeometry> shape(kit.level->createPortalOverlay(fromSectorData, kit.importData.get()));
        CAabb3D bounds;
        if (shape) shape->getBounds(&bounds);
        return bounds.extents;
    };
    EXPECT_EQ(extents(false), CVector3());
    kit.host.services.rooms = host::RoomPlan::read(
        replaceAll(rooms, "</Rooms>", R"(<Opening rooms="near, far" from="-1, -2, 8" to="1, 2, 8"/></Rooms>)"));
    ASSERT_TRUE(kit.importPortals(polygons));
    EXPECT_EQ(extents(false), CVector3(100, 100, 100));
    EXPECT_EQ(extents(true), CVector3(1, 2, 0));
}

TEST(LevelGeometry, SurvivesDamagedFiles) {
    LevelKit kit(SceneKit::recording);
    kit.host.services.rooms = host::RoomPlan::read(rooms);
    ASSERT_TRUE(kit.importPortals(polygons));
    ASSERT_TRUE(kit.importBound(polygons));
    int loadedCount = 0;
    forEachDamagedCopy(kit.save(), 500, [&](const std::string& damaged) {
        try {
            kit.load(damaged);
        } catch (const std::exception&) {
            return;
        }
        kit.scene->addGeometry(kit.level.get(), IScene::normal);
        kit.render();
        ++loadedCount;
    });
    EXPECT_GT(loadedCount, 0);
}

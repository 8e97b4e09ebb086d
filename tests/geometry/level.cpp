/*
 * Tests level geometry from import through portals, baked light and new streams to saving and
 * loading, mostly by drawing it and looking at two pixels. The mesh helpers build text with a near
 * and a far part, LevelKit turns it into a level in a scene, and its seen() tells which of the
 * parts come out white. A level has to be added to the scene before it is drawn, and again after
 * each load, since loading makes a new object. Tests of baked light turn the ambient light off
 * first, so that white can only come from the bake.
 */
#include "geometry/geometrylevel.h"

#include "bakekit.h"
#include "box.h"
#include "damage.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "foundation/values.h"
#include "import/meshtext.h"
#include "scene/boxgeometry.h"
#include "scene/scenekit.h"

#include <fstream>
#include <numbers>
#include <random>
#include <set>

using namespace renderer;

namespace {

std::string entry(const std::string& content) {
    return "<e>" + content + "</e>";
}

// Two rooms of one material, behind each other, which one sees from inside. The near one is in two parts with a portal
// between them, and its back wall is open. The far one is open above, where one doesn't look.
struct Rooms {
    // The first two boxes meet at z = 1, where both leave out their side, and share the four
    // corners there. The second ends at z = 3 with an open side, and the far room begins behind a
    // gap at z = 3.5.
    Rooms() {
        addRoom({-0.5f, -1, -1}, {1, 1, 1}, {back}, {});
        addRoom({-0.5f, -1, 1}, {1, 1, 3}, {front}, {back});
        addRoom({-2, -1, 3.5f}, {2, 4, 5}, {}, {top});
    }

    // Sides along x, y and z, first those with the greater coordinate.
    enum Side { top = 1, back = 2, front = 5 };

    // Sides in `missing` get no faces at all, while those in `open` get faces of the second
    // material, "#out". Sides 0 to 2 lie at `to` and 3 to 5 at `from`, so side 5 is the one with
    // the smaller z.
    void addRoom(const CVector3& from, const CVector3& to, std::set<int> missing, std::set<int> open) {
        for (int side = 0; side < 6; ++side) {
            if (missing.contains(side)) continue;
            // The two axes across the side follow its own in turn: side 5 has axis 2, u = 0 and v
            // = 1.
            const size_t axis = side % 3, u = (axis + 1) % 3, v = (axis + 2) % 3;
            std::array<CVector3, 4> corners;
            corners.fill(side < 3 ? to : from);
            for (const int i : {0, 3}) corners[i][u] = from[u];
            for (const int i : {1, 2}) corners[i][u] = to[u];
            // The order along v is turned round for the sides at `from`. Without that, opposite
            // sides would look the same way, and one of them would turn its back to the room.
            for (const int i : {0, 1}) corners[i][v] = side < 3 ? to[v] : from[v];
            for (const int i : {2, 3}) corners[i][v] = side < 3 ? from[v] : to[v];
            std::array<int, 4> vertices;
            std::ranges::transform(corners, vertices.begin(),
                                   [&](const CVector3& corner) { return findVertex(corner); });
            for (const auto& [a, b, c] : {std::array{0, 1, 2}, {0, 2, 3}})
                (open.contains(side) ? outside : faces).push_back({vertices[a], vertices[b], vertices[c]});
        }
    }
    // Gives equal places one index, by exact comparison. Indices follow the order of first use, so
    // any two Rooms number their vertices alike, which lets a test build a second one and use its
    // indices for the imported mesh.
    int findVertex(const CVector3& place) {
        const auto found = std::ranges::find(vertices, place);
        if (found != vertices.end()) return static_cast<int>(found - vertices.begin());
        vertices.push_back(place);
        return static_cast<int>(vertices.size()) - 1;
    }

    std::string describe() const {
        const std::string name = uint64ToBase36(SceneKit::firstTexture);
        std::string places, list, coords;
        for (const CVector3& vertex : vertices) places += element(7, toText(vertex));
        const auto describeFace = [&](const std::array<int, 3>& face, int material) {
            std::string corners;
            for (const int index : {face[0], face[1], face[2], 0, 0, 0, material})
                corners += element(2, std::to_string(index));
            list += entry(corners);
            coords += entry(element(6, "0,0") + element(6, "1,0") + element(6, "0,1"));
        };
        // Faces of material 0 are written first, then those that close the level, so the
        // coordinates that describeFace adds stay in step with the faces.
        for (const auto& face : faces) describeFace(face, 0);
        for (const auto& face : outside) describeFace(face, 1);
        return "<root><Mesh><Materials>" +
               entry("<Name t=\"5\">wall</Name><Type t=\"5\">std</Type><DiffuseMap><Name t=\"5\">" + name +
                     "</Name></DiffuseMap>") +
               entry("<Name t=\"5\">#out</Name>") + "</Materials><Vertices>" + places + "</Vertices><Normals>" +
               element(7, "0,0,-1") + "</Normals><Coords><Diffuse>" + element(2, "0") + coords +
               "</Diffuse></Coords><Faces>" + list + "</Faces></Mesh></root>";
    }

    std::vector<CVector3> vertices;
    std::vector<std::array<int, 3>> faces, outside;
};

// Two squares of one material that look towards -z: a near one on the left, and one further away on the right.
std::string describeSquares() {
    std::vector<CVector3> corners;
    for (const CVector3& center : {CVector3{-1.5f, 0, 6}, {2.5f, 0, 10}})
        for (const CVector3& corner : {CVector3{-1, -1, 0}, {-1, 1, 0}, {1, 1, 0}, {1, -1, 0}})
            corners.push_back(center + corner);
    // The triangles of the two squares alternate, so neither square is an unbroken run of faces in
    // the description. Vertices 0 to 3 belong to the near one and 4 to 7 to the far one.
    constexpr std::array<int, 3> faces[] = {{0, 1, 2}, {4, 5, 6}, {0, 2, 3}, {4, 6, 7}};
    return describeTriangles(corners, faces, uint64ToBase36(SceneKit::firstTexture));
}

// One sees from neither room into the other.
constexpr const char* rooms = R"(<Rooms>
    <Room name="near" from="-9, -9, -1" to="9, 9, 8"/>
    <Room name="far" from="-9, -9, 8" to="9, 9, 16"/>
</Rooms>)";

// The transformation moves the polygon from z = 0 to z = 1, where the two parts of the near room
// meet. It reaches 0.1 beyond the opening on each side: x from -0.6 to 1.1 around -0.5 to 1. The
// fifth number of the face is not a corner.
constexpr const char* portal = R"(<root><Transform><e t="9">0,0,0,1</e><e t="7">0,0,1</e></Transform><Mesh>
    <Vertices><e t="7">-0.6,-1.1,0</e><e t="7">-0.6,1.1,0</e><e t="7">1.1,1.1,0</e><e t="7">1.1,-1.1,0</e></Vertices>
    <PolyFaces><e><e t="2">0</e><e t="2">1</e><e t="2">2</e><e t="2">3</e><e t="2">0</e></e></PolyFaces></Mesh></root>)";

// A tetrahedron, whose last entry is no corner.
constexpr const char* polygons = R"(<root><Transform><e t="9">0,0,0,1</e><e t="7">0,0,0</e></Transform><Mesh>
    <Vertices><e t="7">-50,-50,-50</e><e t="7">150,-50,-50</e><e t="7">-50,150,-50</e>
        <e t="7">-50,-50,150</e></Vertices>
    <PolyFaces>
        <e><e t="2">0</e><e t="2">2</e><e t="2">1</e><e t="2">0</e></e>
        <e><e t="2">0</e><e t="2">1</e><e t="2">3</e><e t="2">0</e></e>
        <e><e t="2">0</e><e t="2">3</e><e t="2">2</e><e t="2">0</e></e>
        <e><e t="2">1</e><e t="2">2</e><e t="2">3</e><e t="2">0</e></e></PolyFaces></Mesh></root>)";

// A scene with one level made from a description, together with the import data that later
// imports, bakes and saves need. The constructor does not add the level to the scene, so each test
// that draws has to do it.
struct LevelKit : SceneKit {
    explicit LevelKit(const std::string& configuration = drawing, const std::string& description = Rooms().describe())
        : SceneKit(configuration) {
        // The descriptions name their texture by SceneKit::firstTexture, so this has to be the
        // first texture added. It is white, so full light gives white pixels.
        addTexture(flatImage(0xFFFFFFFF));
        scene->setAmbientColor({1, 1, 1});
        CMemoryReadStream stream(description);
        IGeneric* data = nullptr;
        level.reset(geometry.createGeometryLevel(stream, nullptr, &data));
        importData.reset(data);
    }

    void load(const std::string& bytes) {
        CMemoryReadStream stream(bytes);
        IGeneric* data = nullptr;
        // If loading throws, reset() is not reached, and the former level and its import data stay
        // in place.
        level.reset(geometry.loadGeometryLevel(stream, 5, &data));
        importData.reset(data);
    }
    std::string save() {
        CMemoryWriteStream stream;
        // A failed save is reported but does not end the test, so the caller gets whatever was
        // written until then.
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

    // The rooms that are drawn.
    std::string seen() {
        // The pixel at column 20 stands for the near part and the one at column 45 for the far
        // part. Each name ends with a space, so the result is one of "", "near ", "far " and "near
        // far ". Only the lowest byte is compared, and it must be above 248.
        const Picture picture = render();
        const auto isWhite = [&](int x) { return (colorAt(picture, x, 24) & 0xFF) > 0xF8; };  // pages are compressed
        return std::string(isWhite(20) ? "near " : "") + (isWhite(45) ? "far " : "");
    }

    // Both are released before the scene of the base class, as members of a derived class are
    // destroyed first.
    ReleasePtr<IGeometryLevel> level;
    ReleasePtr<IGeneric> importData;
};

// The search goes on behind the inserted text, so `to` may contain `from`. One test relies on this
// when it replaces "</Rooms>" by an opening followed by "</Rooms>". `from` must not be empty, as
// it would then be found without end.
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

    ASSERT_TRUE(kit.importPortals(portal)) << kit.sink.lastText();
    // The portal cuts the near room into two sectors, and the far room is the third.
    EXPECT_EQ(kit.level->getSectorData()->getSectorCount(), 3u);
    EXPECT_EQ(kit.seen(), "near far ") << "all is shown until somebody says otherwise";
    kit.level->setAllVisible(false);
    // The portal only joins the two parts of the near room, and nothing leads on to the far one.
    EXPECT_EQ(kit.seen(), "near ");
    kit.level->setAllVisible(true);
    // The last row of the matrix is the shift. In place, each of the three sectors costs one draw.
    // Shifted by -100 along x, none does, although all are set visible.
    for (const auto& [aside, draws] : {std::pair{0.0f, 3u}, {-100.0f, 0u}}) {
        kit.level->setWorldMatrix({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {aside, 0, 0}}});
        SCENE_RENDER_STAT statistics;
        kit.render({.statistics = &statistics});
        EXPECT_EQ(statistics.draws, draws) << "what is out of the picture costs no draws";
    }
    kit.level->setAllVisible(false);
    kit.level->setWorldMatrix({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, -9}}});
    EXPECT_EQ(kit.seen().find("near"), std::string::npos) << "it is behind the eye";
    kit.level->setWorldMatrix({});
    ASSERT_TRUE(kit.importBound(polygons)) << kit.sink.lastText();
    EXPECT_EQ(kit.seen(), "near ");

    const std::string saved = kit.save();
    kit.load(saved);
    // The loaded level is a new object that the scene doesn't know yet.
    EXPECT_EQ(kit.seen(), "");
    kit.scene->addGeometry(kit.level.get(), IScene::normal);
    // A loaded level hides the far room without a call of setAllVisible(false), unlike one that
    // was just imported.
    EXPECT_EQ(kit.seen(), "near ");
    EXPECT_EQ(kit.save(), saved);
}

// Mist ends at its walls.
TEST(LevelGeometry, StandsInMist) {
    LevelKit kit(SceneKit::drawing, describeSquares());
    kit.scene->setAmbientColor({});
    kit.scene->addGeometry(kit.level.get(), IScene::normal);
    // Around the near square.
    const auto blueWith = [&](float length) {
        // The box lives only until the lambda returns, so each picture has one box of mist in it.
        const ReleasePtr<IGeometryStatic> fog(&addBox(kit, u"MIST", {-4, -4, 5}, {4, 4, 5 + length}));
        return static_cast<int>(colorAt(kit.render(), 20, 24) & 0xFF);
    };
    EXPECT_GT(blueWith(2), 10);
    // The mist begins at z = 5 and the square stands at z = 6. Whether the box ends at 7 or at 11,
    // the eye looks through the same unit of mist before the square stops it.
    EXPECT_NEAR(blueWith(2), blueWith(6), 3);
}

// The near square lies in the shade. Rooms that one can look through share a page.
TEST(LevelGeometry, PutsBakedLightOnAPageForEachPartOfIt) {
    LevelKit kit(SceneKit::drawing, describeSquares());
    kit.scene->setAmbientColor({});
    kit.scene->addGeometry(kit.level.get(), IScene::normal);
    // This refers into the import data of the kit, which load() replaces, so it must not be used
    // after the load at the end.
    const auto& data = *queryInterface<CSceneryImportData>(kit.importData.get());
    for (const bool hasOpening : {true, false}) {
        std::string plan = rooms;
        if (hasOpening)
            plan =
                replaceAll(plan, "</Rooms>", R"(<Opening rooms="near, far" from="-1, -2, 8" to="1, 2, 8"/></Rooms>)");
        // The plan has to be set before the light is baked, as it decides how many pages there
        // are.
        kit.host.services.rooms = host::RoomPlan::read(plan);
        ASSERT_TRUE(kit.importPortals(polygons));
        // In the second round this also shows that importing portals drops the light baked in the
        // first, which had left the far square lit.
        EXPECT_EQ(kit.seen(), "");

        BakeKit bake(kit);
        ILightmapObject& object = bake.add(*kit.level, kit.importData.get());
        for (const uint32_t channel : {0u, 3u}) bake.addSun(channel);
        // Channel 3 is stored twice, with channel 0 in between, so the last store has to replace
        // an earlier page and not add one.
        for (const uint32_t channel : {3u, 0u, 3u})
            ASSERT_TRUE(bake.store(*kit.level, object, kit.importData.get(), 4, channel)) << bake.sink.lastText();
        EXPECT_EQ(kit.seen(), "near far ");
        // With an opening both squares share a page. Without it each has its own, which doubles
        // the count from 3 to 6.
        EXPECT_EQ(data.pages->getLightmapCount(), hasOpening ? 3u : 6u) << "a former page makes room for the next";

        bake.addShade({-50, 0, 5});
        ASSERT_TRUE(bake.store(*kit.level, object, kit.importData.get(), 4)) << bake.sink.lastText();
        EXPECT_EQ(kit.seen(), "far ");
        IMaterial* const wall = kit.level->getMaterials()->getMaterial(0);
        wall->setEffect(wall->getEffect(), kit.importData.get());
        EXPECT_EQ(kit.seen(), "far ") << "the light stays when an artist tries effects";
    }
    const std::string saved = kit.save();
    kit.load(saved);
    // A loaded level hides by portals from the start, so everything is made visible to leave the
    // light as the only thing that decides.
    kit.level->setAllVisible(true);
    kit.scene->addGeometry(kit.level.get(), IScene::normal);
    EXPECT_EQ(kit.seen(), "far ");
    EXPECT_EQ(kit.save(), saved);
}

// The host gives the faces in an order of its own, and each must come back to its sector, whichever way quads are cut.
TEST(LevelGeometry, TakesNewStreamsForASectorEach) {
    for (const bool areCutAnew : {false, true}) {
        LevelKit kit;
        kit.scene->addGeometry(kit.level.get(), IScene::normal);
        kit.level->setAllVisible(false);
        ASSERT_TRUE(kit.importPortals(portal)) << kit.sink.lastText();

        // Only the faces of material 0 are given, as the streams go to that material alone.
        std::vector<std::array<int, 3>> faces = Rooms().faces;
        for (size_t i = 0; i < faces.size() && areCutAnew; i += 2) {
            // The corners have to be copies, since the next lines overwrite the face. A quad cut
            // as (0, 1, 2) and (0, 2, 3) becomes (0, 1, 3) and (1, 2, 3). With references, c would
            // already be 3 when the second face is written.
            const auto [a, b, c] = faces[i];
            const int d = faces[i + 1][2];
            faces[i] = {a, b, d};
            faces[i + 1] = {b, c, d};
        }
        std::vector<uint32_t> positions;
        // Inserting at the front turns the order of the faces round but keeps that of the corners
        // within each face, so they still look the same way.
        for (const auto& face : faces) positions.insert(positions.begin(), face.begin(), face.end());
        // Normals and coordinates have one value per corner of a face, not one per vertex.
        const std::vector<CVector3> normals(positions.size(), CVector3{0, 0, -1});
        const std::vector<CVector2> coords(positions.size());
        const uint32_t types[] = {0, 1000};
        const void* const values[] = {normals.data(), coords.data()};
        const char* const names[] = {"", "Diffuse"};
        // The source holds bare pointers, so the vectors and arrays above must outlive the import.
        // Entry i of types, values and names describes the same stream.
        const IStreamImport::Source source = {.faceCount = static_cast<uint32_t>(positions.size() / 3),
                                              .positionIds = positions.data(),
                                              .streamCount = 2,
                                              .streamTypes = types,
                                              .streamData = values,
                                              .streamNames = names,
                                              .flip = false};
        auto* const import = queryInterface<IStreamImport>(kit.level->getMaterials()->getMaterial(0));
        EXPECT_TRUE(import->importStreams(source, kit.importData.get()));
        // A face of the far room that was put into a near sector would show up here, and one that
        // got lost would be missing in the next picture.
        EXPECT_EQ(kit.seen(), "near ");
        kit.level->setAllVisible(true);
        EXPECT_EQ(kit.seen(), "near far ");
    }
}

TEST(LevelGeometry, KeepsTheBakedLightOfMaterialsWithoutNewStreams) {
    // The far square has a material of its own.
    std::string squares = describeSquares();
    // The 11 is the length of "<Materials>". The text of the only material is added once more
    // behind it, which gives material 1 the same content as material 0.
    const size_t first = squares.find("<Materials>") + 11, end = squares.find("</Materials>");
    squares.insert(end, squares.substr(first, end - first));
    const std::string zeros = element(2, "0") + element(2, "0") + element(2, "0");
    // The far faces (4, 5, 6) and (4, 6, 7) are found by their last corner, followed by the zeros
    // of the normals and the material, and only the material is changed to 1. The near faces end
    // in 2 and 3 and stay as they are.
    for (const char* const corner : {"6", "7"})
        squares = replaceAll(squares, element(2, corner) + zeros + element(2, "0"),
                             element(2, corner) + zeros + element(2, "1"));
    LevelKit kit(SceneKit::drawing, squares);
    kit.scene->setAmbientColor({});
    kit.scene->addGeometry(kit.level.get(), IScene::normal);
    kit.host.services.rooms = host::RoomPlan::read(rooms);
    ASSERT_TRUE(kit.importPortals(polygons));
    BakeKit bake(kit);
    ILightmapObject& object = bake.add(*kit.level, kit.importData.get());
    bake.addSun();
    ASSERT_TRUE(bake.store(*kit.level, object, kit.importData.get(), 4)) << bake.sink.lastText();
    EXPECT_EQ(kit.seen(), "near far ");

    // These are the two triangles of the near square, in the opposite order.
    const uint32_t positions[] = {0, 2, 3, 0, 1, 2}, types[] = {0, 1000};
    const std::vector<CVector3> normals(6, CVector3{0, 0, -1});
    const std::vector<CVector2> coords(6);
    const void* const values[] = {normals.data(), coords.data()};
    const char* const names[] = {"", "Diffuse"};
    auto* const import = queryInterface<IStreamImport>(kit.level->getMaterials()->getMaterial(0));
    ASSERT_TRUE(import->importStreams({.faceCount = 2,
                                       .positionIds = positions,
                                       .streamCount = 2,
                                       .streamTypes = types,
                                       .streamData = values,
                                       .streamNames = names,
                                       .flip = false},
                                      kit.importData.get()));
    // The near square loses its baked light with its new streams and is black without ambient
    // light. The far one, whose material was left alone, stays lit.
    EXPECT_EQ(kit.seen(), "far ");
    const std::string saved = kit.save();
    kit.load(saved);
    kit.level->setAllVisible(true);
    kit.scene->addGeometry(kit.level.get(), IScene::normal);
    EXPECT_EQ(kit.seen(), "far ");
    EXPECT_EQ(kit.save(), saved);
}

TEST(LevelGeometry, SaysWhatIsWrongWithPolygons) {
    LevelKit kit(SceneKit::recording);
    // Each case damages the tetrahedron by one replacement and names the message expected from
    // each of the two imports. Indices run from 0 to 3, so 4 is the first that is out of range.
    // Faces are counted from 1 in the messages. For the same broken vertex, the second, the
    // portals' message says #3 and the bound's says #2.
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
    // An import that is turned down must leave the level as it was, down to the saved bytes.
    EXPECT_EQ(kit.save(), before);
}

TEST(LevelGeometry, IsCheckedForEqualMaterials) {
    // The two stripes differ only in the names of their materials, and that doesn't keep them from
    // being reported as equal.
    const LevelKit kit(SceneKit::recording, describeField(4, 2, uint64ToBase36(SceneKit::firstTexture) + ".tga"));
    host::Validator validator;
    host::UsageCollector usage;
    kit.level->validate(&validator, &usage, kit.importData.get());
    EXPECT_EQ(validator.reports,
              (std::vector<host::Validator::Report>{{1, u"Geometry", u"Duplicated materials", u"Materials: #1, #2"}}));
}

TEST(LevelGeometry, ShowsItsPortalsAsAShape) {
    LevelKit kit(SceneKit::recording);
    const auto extents = [&](bool fromSectorData) {
        const ReleasePtr<IAuxGeometry> shape(kit.level->createPortalOverlay(fromSectorData, kit.importData.get()));
        CAabb3D bounds;
        // Without a shape the bounds keep their default value, and the comparison decides.
        if (shape) shape->getBounds(&bounds);
        return bounds.extents;
    };
    // Extents are half sizes. The open sides cover x from -2 to 2, y from -1 to 4 and z from 3 to
    // 5, which gives 2, 2.5 and 1.
    EXPECT_EQ(extents(false), CVector3(2, 2.5f, 1)) << "what closes the level";
    ASSERT_TRUE(kit.importPortals(portal)) << kit.sink.lastText();
    for (const bool fromSectorData : {false, true})
        EXPECT_NEAR(length(extents(fromSectorData) - CVector3{2, 2.55f, 2}), 0, 1e-5f);
}

// The level of the demo, with a thing in each room and one in the door between them.
TEST(LevelGeometry, HidesNothingThatIsInView) {
    SceneKit kit;
    const auto read = [&](const char* name) {
        std::ifstream file(std::string(sampleDataFolder) + "/mesh/" + name, std::ios::binary);
        // A file that can't be opened is read as an empty string.
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    std::string mesh = read("rooms.xml");
    for (const auto& [name, color] : {std::pair("brick", 0xFFC04020), {"cobbles", 0xFF808080}})
        mesh = replaceAll(mesh, name, uint64ToBase36(kit.addTexture(kit.flatImage(color))));
    const std::string polygons = read("rooms_portals.xml");
    CMemoryReadStream source(mesh), portals(polygons);
    IGeneric* data = nullptr;
    const ReleasePtr<IGeometryLevel> level(kit.geometry.createGeometryLevel(source, nullptr, &data));
    const ReleasePtr<IGeneric> importData(data);
    ASSERT_TRUE(level->importPortals(&portals, data, &kit.sink)) << kit.sink.lastText();
    kit.scene->addGeometry(level.get(), IScene::normal);
    for (const CVector3& place : {CVector3{-2, 1, 2}, {0.3f, 0.5f, 6.2f}, {2, 1, 9}}) {
        auto* const thing = new BoxGeometry(kit.scenes, {{{place, {0.4f, 0.4f, 0.4f}}, {0, 1, 0}}});
        kit.scene->addGeometry(static_cast<IGeometry*>(thing), IScene::normal);  // the scene ends it
    }
    kit.scene->setAmbientColor({1, 1, 1});

    kit.createView();
    // The fixed seed repeats the same views in each run, so a failure can be reproduced.
    std::mt19937 random(1);
    std::uniform_real_distribution<float> number(0, 1);
    SCENE_RENDER_STAT statistics;
    uint32_t all = 0, inView = 0;
    for (int i = 0; i < 60; ++i) {
        const float angle = 2 * std::numbers::pi_v<float> * number(random);
        // The eye is between -3 and 3 in x, 1 and 2 in y, and -2.5 and 11.5 in z, and it looks
        // level in any direction.
        const CVector3 eye = {6 * number(random) - 3, 1 + number(random), 14 * number(random) - 2.5f};
        if (eye.z > 5.6f && eye.z < 6.8f) continue;  // in the wall
        SceneKit::aim(*kit.view->getCamera(), eye, {std::sin(angle), 0, std::cos(angle)});
        level->setAllVisible(true);
        // The picture with everything visible is the reference. Hiding sectors may only save draws
        // and must not change what is seen.
        const Picture expected = kit.render({.statistics = &statistics});
        all += statistics.draws;
        level->setAllVisible(false);
        EXPECT_TRUE(matches(kit.render({.statistics = &statistics}), expected)) << toText(eye) << " towards " << angle;
        inView += statistics.draws;
    }
    // Without this, a level that never hides anything would pass as well.
    EXPECT_LT(inView, all);
}

TEST(LevelGeometry, SurvivesDamagedFiles) {
    LevelKit kit(SceneKit::recording);
    // Portals and a bound are imported first, so that the damaged bytes come from a level that has
    // both.
    ASSERT_TRUE(kit.importPortals(portal)) << kit.sink.lastText();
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
    // If each copy were refused, the drawing above would never have been tried.
    EXPECT_GT(loadedCount, 0);
}

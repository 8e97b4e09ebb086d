/*
 * Writes mesh descriptions as text, imports them and checks the meshes, or the message of the
 * fault. Description holds a valid triangle of which a case replaces single parts, and its text
 * goes through loadDescription into importMesh, importSimpleMesh or importTransformation. The
 * fixture adds a texture library with one entry and collects the names of textures that were not
 * found there. The same triangle thus serves for correct input, for faults and as the source of
 * damaged copies.
 */
#include "geometry/import/importmesh.h"

#include "damage.h"
#include "foundation/errors.h"
#include "foundation/math.h"
#include "geometry/import/importmaterials.h"
#include "geometry/import/importsimplemesh.h"
#include "geometry/import/meshdescription.h"
#include "host/meshdescription.h"
#include "meshtext.h"
#include "testrooms.h"

using namespace renderer;

namespace {

// A face is seven numbers: three vertices, a normal for each of them, and the material. The three
// corners share one normal here, and all indices count from 0.
std::string face(const std::string& a, const std::string& b, const std::string& c, const std::string& normal = "0",
                 const std::string& material = "0") {
    std::string entries;
    for (const std::string& entry : {a, b, c, normal, normal, normal, material}) entries += element(2, entry);
    return "<e>" + entries + "</e>";
}

// A triangle of the material "wall"; each case writes some part of it in another way, or with "none" leaves it out.
struct Description {
    std::string transform = "none";
    std::string materials =
        "<e><Name t='5'>wall</Name><Type t='5'>std</Type>"
        "<DiffuseMap><Name t='5'>walls\\Brick.tga</Name></DiffuseMap></e>";
    std::string vertices = element(7, "0,0,0") + element(7, "0,1,0") + element(7, "1,1,0");
    // Of length 2, so that a test can see that normals are brought to length 1.
    std::string normals = element(7, "0,0,-2");
    // The first entry belongs to no face. The first face has its three pairs in the second entry,
    // one for each corner, and a further face would need a further entry.
    std::string coords = "<Diffuse><e t='2'>0</e><e><e t='6'>0,1</e><e t='6'>0,0</e><e t='6'>1,0</e></e></Diffuse>";
    std::string faces = face("0", "1", "2");

    std::string text() const {
        // "none" leaves the node out, while empty text still writes a node without entries. The
        // importer tells these apart for the list of faces.
        const auto list = [](const std::string& name, const std::string& content) {
            return content == "none" ? "" : "<" + name + ">" + content + "</" + name + ">";
        };
        // The case of names does not matter.
        return "<root>" + list("Transform", transform) + "<MESH>" + list("Materials", materials) +
               list("vertices", vertices) + list("Normals", normals) + list("Coords", coords) + list("Faces", faces) +
               "</MESH></root>";
    }
};

struct MissingTextures final : IMissingTextureCallback {
    void* query(uint32_t) override { return nullptr; }
    void onMissingTexture(const WChar* name) override { names.push_back(name); }
    std::vector<WText> names;
};

class MeshImport : public testing::Test {
protected:
    ImportedMesh import(const std::string& text, MeshUse use = MeshUse::object) {
        return importMesh(loadDescription(text), use, rooms.textures.library(), &missing);
    }
    // Gives the message of an import fault, or empty text when there was none. Other exceptions
    // pass through and fail the test.
    std::string faultOf(const std::string& text) {
        try {
            import(text);
            return "";
        } catch (const CImportMeshError& error) {
            return error.what();
        }
    }

    // The ID is a number in base 36: R is 27 and S is 28, so RS is 27 * 36 + 28 = 1000. The
    // description asks for "walls\Brick.tga", which finds this entry without its folder, its
    // ending or the case of its letters.
    TestRooms rooms{{.files = {{"tex/library.xml", "<Textures><Texture ID='RS' Filename='brick'/></Textures>"}}}};
    MissingTextures missing;
};

}  // namespace

TEST_F(MeshImport, ReadsAllThatADescriptionSays) {
    // The rotation is written with length 2 and has to arrive with length 1.
    ImportedMesh mesh = import(Description{.transform = element(9, "0,0,2,0") + element(7, "1,2,3")}.text());
    EXPECT_EQ(mesh.rotation, (CQuat{0, 0, 1, 0}));
    EXPECT_EQ(mesh.translation, (CVector3{1, 2, 3}));
    ASSERT_EQ(mesh.materials.size(), 1u);
    EXPECT_EQ(mesh.materials[0].name, "wall");
    EXPECT_EQ(mesh.materials[0].diffuseTexture, 1000u);
    EXPECT_TRUE(missing.names.empty());

    const CGeomMaterialLMap material(std::move(mesh.materials[0].mesh));
    EXPECT_EQ(material.mesh().positions, (std::vector<CVector3>{{0, 0, 0}, {0, 1, 0}, {1, 1, 0}}));
    EXPECT_EQ(material.mesh().faces, std::vector<Face>(1, {0, 1, 2}));
    EXPECT_EQ(material.findValues<CVector3>(0)[2], (CVector3{0, 0, -1}));
    EXPECT_EQ(material.findValues<CVector2>(1000)[2], (CVector2{1, 0}));
}

TEST_F(MeshImport, ReadsWhatHostsWrite) {
    host::MeshDescription description;
    // The name has characters that mean something in the markup, so it comes back whole only if it
    // is escaped when written and unescaped when read.
    description.materials = {{"sand & <stone>", "brick.tga"}, {"glass", ""}};
    description.positions = {{0, 0, 0}, {0, 1, 0}, {1, 1, 0.25f}};
    // The first face belongs to "glass" and the second to "sand", against the order of the
    // materials. The import must follow the list of materials, so the sand comes out first, with
    // its corners in the order 2, 1, 0 of its own face.
    description.faces = {{{{0, 0, {0, 1}}, {1, 0, {0, 0}}, {2, 0, {1, 0}}}, 1},
                         {{{2, 0, {1, 0}}, {1, 0, {0, 0}}, {0, 0, {0, 0.5f}}}, 0}};
    ImportedMesh mesh = import(description.text());
    ASSERT_EQ(mesh.materials.size(), 2u);
    EXPECT_EQ(mesh.materials[0].name, "sand & <stone>");
    EXPECT_EQ(mesh.materials[0].diffuseTexture, 1000u);
    EXPECT_EQ(mesh.materials[1].name, "glass");
    const CGeomMaterialLMap stone(std::move(mesh.materials[0].mesh));
    EXPECT_EQ(stone.mesh().positions, (std::vector<CVector3>{{1, 1, 0.25f}, {0, 1, 0}, {0, 0, 0}}));
    EXPECT_EQ(stone.findValues<CVector2>(1000)[2], (CVector2{0, 0.5f}));

    description.normals = {{0, 0, 1}, {0, 0, -1}};
    // Changes the face of the first material alone, as that is the mesh looked at below.
    for (host::MeshDescription::Corner& corner : description.faces[1].corners) corner.normal = 1;
    mesh = import(description.text());
    EXPECT_EQ(CGeomMaterialLMap(std::move(mesh.materials[0].mesh)).findValues<CVector3>(0)[0], (CVector3{0, 0, -1}));
}

TEST_F(MeshImport, NamesWhatIsWrong) {
    // 1e38 still fits into a float, but ten times as much does not. The case that uses it scales x
    // by 10, so the position becomes invalid through the transformation and not by what was
    // written.
    const std::string inf = element(7, "0,0,0") + element(7, "1e38,0,0");
    // Each case changes the valid description in as few parts as its fault needs. The first
    // changes nothing and must pass, which shows that the later faults come from the changes.
    // Messages count from 1 while the indices in the text count from 0, so a face that names
    // material 1 is at fault when there is one material.
    const struct {
        const char* fault;
        Description description;
    } cases[] = {
        {"", {}},
        {"no materials found", {.materials = "none"}},
        {"invalid list of materials", {.materials = element(2, "1")}},
        {"invalid material #1 (invalid material type)", {.materials = "<e><Name t='5'>wall</Name></e>"}},
        {"invalid material #2 (unknown material type \"STD\")",
         {.materials = "<e><Type t='5'>std</Type></e><e><Type t='5'>STD</Type></e>"}},
        {"invalid material #1 (invalid diffuse texture name)",
         {.materials = "<e><Type t='5'>std</Type><DiffuseMap/></e>"}},
        {"no vertex positions found", {.vertices = "none"}},
        {"invalid vertex position #2", {.vertices = element(7, "0,0,0") + element(6, "0,0")}},
        {"invalid vertex position #2",
         {.transform = element(9, "0,0,0,1") + element(7, "0,0,0") + element(7, "10,1,1"), .vertices = inf}},
        {"no vertex normals found", {.normals = "none"}},
        {"invalid vertex normal #1", {.normals = element(2, "0")}},
        {"no face indices found", {.faces = "none"}},
        {"invalid face #2", {.faces = face("0", "1", "2") + element(2, "1")}},
        {"invalid material in face #1", {.faces = face("0", "1", "2", "0", "1")}},
        {"invalid material in face #1", {.materials = "", .faces = face("0", "1", "2")}},
        {"invalid vertex index in face #1", {.faces = face("0", "-1", "2")}},
        {"invalid vertex index in face #1", {.faces = face("0", "1", "3")}},
        {"invalid normal index in face #1", {.faces = face("0", "1", "2", "1")}},
        {"invalid diffuse coordinates in face #2", {.faces = face("0", "1", "2") + face("0", "2", "1")}},
        {"invalid diffuse coordinate #3 in face #1",
         {.coords = "<Diffuse><e/><e><e t='6'>0,1</e><e t='6'>0,0</e></e></Diffuse>"}},
    };
    for (const auto& [fault, description] : cases) EXPECT_EQ(faultOf(description.text()), fault);
    // Here the mesh node itself is missing, which Description cannot express.
    EXPECT_EQ(faultOf("<root/>"), "invalid mesh data");
}

TEST_F(MeshImport, LeavesOutMaterialsWithoutFaces) {
    const std::string named = "<e><Name t='5'>used</Name><Type t='5'>std</Type></e>",
                      unnamed = "<e><Type t='5'>std</Type></e>";
    // The faces use material 2 and then material 1, and material 0 has none. The result keeps the
    // order of the list, so "used" comes first. The other has no name and gets one from its place
    // in the full list, which is 3 when counted from 1.
    const ImportedMesh mesh = import(Description{.materials = unnamed + named + unnamed,
                                                 .faces = face("0", "1", "2", "0", "2") + face("0", "2", "1", "0", "1")}
                                         .text());
    ASSERT_EQ(mesh.materials.size(), 2u);
    EXPECT_EQ(mesh.materials[0].name, "used");
    EXPECT_EQ(mesh.materials[1].name, "Material #3");
    EXPECT_EQ(mesh.materials[0].mesh.elements.size(), 1u) << "no texture, no coordinates";
    // An empty list of faces is no fault and leaves no materials, while a missing one is refused.
    EXPECT_TRUE(import(Description{.faces = ""}.text()).materials.empty());
}

// The path mixes both kinds of slashes and has two dots. The name that is reported loses the
// folders and the last ending, but keeps ".old". The import goes on with texture 0.
TEST_F(MeshImport, TellsOfUnknownTextures) {
    const Description description{.materials =
                                      "<e><Type t='5'>std</Type><DiffuseMap><Name "
                                      "t='5'>C:/maps\\granite.old.tga</Name></DiffuseMap></e>"};
    EXPECT_EQ(import(description.text()).materials[0].diffuseTexture, 0u);
    EXPECT_EQ(missing.names, std::vector<WText>(1, u"granite.old"));
}

// Whatever the transformation does, the normal stays on the side from which the face is seen.
TEST_F(MeshImport, KeepsNormalsUpright) {
    // Normals do not scale like positions. With x doubled, the plane x + z = 0 becomes x / 2 + z =
    // 0, whose normal is (1, 0, 2), not (2, 0, 1). Scaling by a negative number mirrors the face,
    // and the expected normal changes sides with it. In the last case the scale has no inverse,
    // and the normal keeps the direction it was written with.
    const struct {
        const char *scale, *flip;
        CVector3 normal;  // of the plane x + z = 0 after scaling
    } cases[] = {
        {"1,1,1", "false", {1, 0, 1}},   {"2,1,1", "false", {1, 0, 2}},  {"1,1,-3", "false", {-3, 0, 1}},
        {"-1,1,1", "false", {1, 0, -1}}, {"2,1,1", "true", {-1, 0, -2}}, {"0,1,0", "false", {1, 0, 1}},
    };
    for (const auto& [scale, flip, normal] : cases) {
        ImportedMesh mesh = import(
            Description{.transform = element(9, "0,0,0,1") + element(7, "0,0,0") + element(7, scale) + element(1, flip),
                        .vertices = element(7, "0,0,0") + element(7, "0,1,0") + element(7, "-1,0,1"),
                        .normals = element(7, "5,0,5")}
                .text());
        const CGeomMaterialLMap material(std::move(mesh.materials[0].mesh));
        const CVector3 found = material.findValues<CVector3>(0)[0], wanted = normalizeVector3(normal);
        EXPECT_NEAR(length(found - wanted), 0, 1e-6) << scale << " " << flip;
        const auto& [a, b, c] = material.mesh().faces[0];
        const auto& p = material.mesh().positions;
        const CVector3 side = cross(p[b] - p[a], p[c] - p[a]);
        // The order of the corners has to agree with the normal. Where the scale of 0 pressed the
        // face flat, it has no side, and there is nothing to compare.
        EXPECT_TRUE(length(side) == 0 || dot(side, found) > 0) << scale << " " << flip;
    }
    // A normal of length 0 cannot be normalised, so the import puts the upward direction in its
    // place.
    ImportedMesh flat = import(Description{.normals = element(7, "0,0,0")}.text());
    EXPECT_EQ(CGeomMaterialLMap(flat.materials[0].mesh).findValues<CVector3>(0)[0], (CVector3{0, 1, 0}));
}

TEST_F(MeshImport, SetsAsideWhatLiesOutsideOfALevel) {
    // The material "#out" has no type. For a level its faces go into a mesh of their own, but for
    // an object the missing type is a fault. Vertices 0 and 3 lie in the same place and become one
    // there, so the corners 3, 2, 1 turn into 0, 2, 1.
    const Description description{
        .materials = "<e><Name t='5'>#out</Name></e><e><Type t='5'>std</Type></e>",
        .vertices = element(7, "0,0,0") + element(7, "0,1,0") + element(7, "1,1,0") + element(7, "0,0,0"),
        .faces = face("0", "1", "2") + face("3", "2", "1") + face("0", "1", "2", "0", "1")};
    ImportedMesh level = import(description.text(), MeshUse::level);
    ASSERT_EQ(level.materials.size(), 1u);
    EXPECT_EQ(level.materials[0].name, "Material #2");
    EXPECT_EQ(level.outside.getVertexCount(), 3u);
    EXPECT_TRUE(std::ranges::equal(level.outside.indices(), std::array{0, 1, 2, 0, 2, 1}));
    EXPECT_EQ(faultOf(description.text()), "invalid material #1 (invalid material type)");
}

TEST_F(MeshImport, SurvivesDamage) {
    // Both importers read the same damaged tree, the second when the first has accepted it. A
    // runtime_error of either, or of loadDescription, is a proper answer to damage. No callback is
    // given here, so unknown texture names must do without one.
    const auto tryImport = [&](const std::string& text) {
        try {
            const CGenFileNode root = loadDescription(text);
            importMesh(root, MeshUse::level, rooms.textures.library(), nullptr);
            importSimpleMesh(root);
        } catch (const std::runtime_error&) {
        }
    };
    forEachDamagedCopy(
        Description{.transform = element(9, "0,0,2,0") + element(7, "1,2,3") + element(7, "1,2,3")}.text(), 20000,
        tryImport);
}

TEST(ImportSimpleMesh, SharesCornersWithTheSameCoordinates) {
    const auto coords = [](const char* third) {
        return "<e><e t='6'>0,1</e><e t='6'>0,0</e><e t='6'>" + std::string(third) + "</e></e>";
    };
    // Two faces with the same corners, where the third corner of the second face can have other
    // coordinates than in the first.
    const auto load = [&](const char* third, const std::string& transform = "none") {
        return loadDescription(Description{.transform = transform,
                                           .coords = "<Diffuse><e/>" + coords("1,0") + coords(third) + "</Diffuse>",
                                           .faces = face("0", "1", "2") + face("0", "1", "2")}
                                   .text());
    };
    EXPECT_EQ(importSimpleMesh(load("1,0")).mesh.vertices.size(), 3u);
    // Now the third corners differ, so the second face needs a vertex of its own, number 3,
    // although the positions remain three. The point (1, 1, 0) becomes (-1, -1, 0) by the flip,
    // (1, 1, 0) again by the half turn, and (6, 1, 0) by the translation. The tree is kept in a
    // variable because the description in the result is compared with its mesh node.
    const CGenFileNode root =
        load("1,0.5", element(9, "0,0,2,0") + element(7, "5,0,0") + element(7, "1,1,1") + element(1, "true"));
    const ImportedSimpleMesh result = importSimpleMesh(root);
    EXPECT_EQ(result.positions.size(), 3u);
    ASSERT_EQ(result.mesh.vertices.size(), 4u);
    EXPECT_EQ(result.mesh.faces[1], (TexturedMesh::Face{0, 1, 3})) << "flipping turns no face round";
    // Negated by the flip and then turned by half a circle around z.
    EXPECT_EQ(result.mesh.vertices[3], (TexturedMesh::Vertex{{6, 1, 0}, {1, 0.5f}}));
    EXPECT_EQ(result.description, root.getNode(root.findEntry("Mesh")));
}

TEST(ImportSimpleMesh, NamesWhatIsWrong) {
    // This importer needs texture coordinates, and an empty list counts as a missing one. The
    // second face fails in one case because coordinates are there for the first alone.
    const struct {
        const char* fault;
        Description description;
    } cases[] = {
        {"no vertex positions found", {.vertices = "none"}},
        {"invalid vertex #1", {.vertices = element(2, "1")}},
        {"no face indices found", {.faces = "none"}},
        {"no texture coordinates found", {.coords = "none"}},
        {"no texture coordinates found", {.coords = ""}},
        {"invalid face #2", {.faces = face("0", "1", "2") + face("0", "1", "2")}},
        {"invalid face #1 data", {.faces = face("0", "1", "3")}},
    };
    for (const auto& [fault, description] : cases) {
        try {
            importSimpleMesh(loadDescription(description.text()));
            // Reached when the import raised no fault at all, which would otherwise go unnoticed.
            ADD_FAILURE() << fault;
        } catch (const CImportMeshError& error) {
            EXPECT_STREQ(error.what(), fault);
        }
    }
}

TEST(ImportTransformation, WantsItsPartsInOrder) {
    // The parts are a rotation, a position, a scale and a flip, in this order. The first two must
    // be there, the others may be left out from the end. An entry of the wrong kind is reported as
    // the part that was expected in its place.
    const std::string turn = element(9, "0,0,2,0"), place = element(7, "1,2,3"), scale = element(7, "1,1,4");
    const struct {
        std::string entries;
        const char* fault;
    } cases[] = {
        {place, "invalid transformation rotational part"},
        {turn, "invalid transformation positional part"},
        {turn + place + turn, "invalid transformation scale part"},
        {turn + place + scale + scale, "invalid transformation flip part"},
        {turn + place, ""},
        {turn + place + scale + element(1, "true"), ""},
    };
    for (const auto& [entries, fault] : cases) {
        std::string found;
        try {
            importTransformation(loadDescription("<t>" + entries + "</t>"));
        } catch (const CImportMeshError& error) {
            found = error.what();
        }
        EXPECT_EQ(found, fault);
    }
    // Scale and flip come first, then the rotation, then the translation. (1, 0, 1) is scaled to
    // (1, 0, 4) and flipped to (-1, 0, -4), the half turn around z makes it (1, 0, -4), and adding
    // (1, 2, 3) gives (2, 2, -1).
    const MeshTransform flipped =
        importTransformation(loadDescription("<t>" + turn + place + scale + element(1, "true") + "</t>"));
    EXPECT_TRUE(flipped.flip);
    EXPECT_EQ(transformPoint({1, 0, 1}, flipped.matrix()), (CVector3{2, 2, -1}));
}

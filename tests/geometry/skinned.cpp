/*
 * Tests skinned geometry, above all against a second calculation of the same pose. Strip writes a
 * flat mesh and its bone weights as import text; CharacterKit imports that into a prefab, creates
 * a character from it and sets two bone poses. For comparison, blend() bends the same points here
 * and the result is imported as a rigid mesh, so that the two pictures can be compared. Other
 * tests use the strip for ray hits, hidden materials, bone names, saving, validation, import
 * errors and damaged files. Those that need it flat reset the bones first, since create() poses
 * it.
 */
#include "box.h"
#include "damage.h"
#include "foundation/errors.h"
#include "foundation/text.h"
#include "geomath/rotation.h"
#include "geometry/geometrybanim.h"
#include "import/meshtext.h"
#include "prefabkit.h"
#include "scene/scenekit.h"

#include <complex>

using namespace renderer;

namespace {

// A strip of four by one units in segments, whose left end follows the first bone and its right end the second; those
// between follow both.
struct Strip {
    // Eight segments give nine columns of two vertices, 18 in all, and column i starts at vertex 2
    // * i.
    static constexpr int segments = 8;

    // x runs from -2 to 2, so the share runs from 0 to 1, and the middle, x = 0, gives 0.5. The
    // weights of the skin and the points of the bent mesh both use this function; with different
    // shares the two pictures could not agree.
    static float shareOf(const CVector3& position) { return (position.x + 2) / 4; }  // of the second bone

    std::vector<CVector3> positions;
    std::string texture;
    // Segments are dealt out to the materials in turn: with 2, the even ones get material 0 and
    // the odd ones material 1. It must be at least 1, because describe() takes a remainder by it.
    int materials = 1;

    explicit Strip(std::string texture) : texture(std::move(texture)) {
        for (int i = 0; i <= segments; ++i)
            for (const float y : {-0.5f, 0.5f}) positions.push_back({i * 4.0f / segments - 2, y, 0});
    }

    // The skin text goes in unchanged behind the mesh, and an empty one gives a mesh without
    // bones.
    std::string describe(const std::string& skin) const {
        const auto node = [](const std::string& content) { return "<e>" + content + "</e>"; };
        const auto number = [](int value) { return element(2, std::to_string(value)); };
        std::string vertices, faces, coords;
        for (const CVector3& p : positions)
            vertices += element(7, std::to_string(p.x) + "," + std::to_string(p.y) + "," + std::to_string(p.z));
        for (int i = 0; i < segments; ++i) {
            const int first = 2 * i;  // bottom, top, then those to the right
            // Both triangles share the diagonal from bottom left (0) to top right (3) and go round
            // in the same direction, so the whole segment faces one way.
            for (const auto& face : {std::array{0, 1, 3}, {0, 3, 2}}) {
                std::string corners, uvs;
                for (const int corner : face) {
                    corners += number(first + corner);
                    // corner / 2 tells left from right and corner % 2 bottom from top: segment 3
                    // with corner 3 gives u = 4 / 8 = 0.5 and v = 0. As this depends on the
                    // segment and not on the position, a bent strip carries its texture along just
                    // as the flat one does.
                    uvs +=
                        element(6, std::to_string((i + corner / 2) * 1.0f / segments) + "," + (corner % 2 ? "0" : "1"));
                }
                faces += node(corners + number(0) + number(0) + number(0) + number(i % materials));
                coords += node(uvs);
            }
        }
        // The entries are all alike, so more than one material means duplicates, which the
        // validation test needs.
        std::string list;
        for (int i = 0; i < materials; ++i)
            list += node("<Name t=\"5\">strip</Name><Type t=\"5\">std</Type><DiffuseMap><Name t=\"5\">" + texture +
                         "</Name></DiffuseMap>");
        return "<root><Mesh><Materials>" + list + "</Materials><Vertices>" + vertices + "</Vertices><Normals>" +
               element(7, "0,0,-1") + "</Normals><Coords><Diffuse>" + number(0) + coords +
               "</Diffuse></Coords><Faces>" + faces + "</Faces></Mesh>" + skin + "</root>";
    }

    // Each vertex gets two entries, even where one weight is 0. std::to_string writes six
    // decimals, so the first vertex, at x = -2, has 1.000000 for bone 1 and 0.000000 for bone 2;
    // the test of import errors searches for exactly this text.
    std::string describeSkin() const {
        std::string weights;
        for (const CVector3& position : positions) {
            const float second = shareOf(position);
            const auto weigh = [](int bone, float weight) {
                return "<e>" + element(2, std::to_string(bone)) + element(4, std::to_string(weight)) + "</e>";
            };
            weights += "<e>" + weigh(1, 1 - second) + weigh(2, second) + "</e>";
        }
        std::string bones;
        // The place in this list is the bone's index: Root is 0, Body 1 and Body Arm 2. No weight
        // refers to Root.
        for (const std::string name : {"Root", "Body", "Body Arm"})
            bones += "<Bone><FullName t=\"5\">" + name +
                     "</FullName><Rotation t=\"9\">0,0,0,1</Rotation><Translation t=\"7\">0,0,0</Translation></Bone>";
        return "<SkinData><Bones>" + bones + "</Bones><Weights>" + weights + "</Weights></SkinData>";
    }
};

// A turn around z, then a move.
struct Pose {
    float angle;
    CVector3 move;

    // The rows say where the axes go, with the move last: (1, 0) goes to (cos, sin) plus the move.
    // This is the same direction of turning as a multiplication by a complex number of that angle,
    // on which blend() relies.
    CMatrix matrix() const {
        return {{{std::cos(angle), std::sin(angle), 0}, {-std::sin(angle), std::cos(angle), 0}, {0, 0, 1}, move}};
    }
};

// Where two bones together bring a point: halfway along the shortest screw between them, not along a line.
CVector3 blend(const CVector3& point, const Pose& a, const Pose& b, float shareOfB) {
    // In the plane, a rotation with a move is a rotation around some place; as complex numbers, half the angle and half
    // the move turned back by it are blended and made a unit again.
    using Complex = std::complex<float>;
    const auto real = [](const Pose& pose) { return std::polar(1.0f, pose.angle / 2); };
    // Turning the move back by half the angle makes the formula below exact for a single bone:
    // with shareOfB = 0 it gives point * real² + move * conj(real) * real, which is the turned
    // point plus the move.
    const auto dual = [&](const Pose& pose) { return Complex(pose.move.x, pose.move.y) * std::conj(real(pose)); };
    Complex rotation = real(a) * (1 - shareOfB) + real(b) * shareOfB;
    Complex movement = dual(a) * (1 - shareOfB) + dual(b) * shareOfB;
    // A mean of two unit numbers is shorter than 1. For the angles 0.3 and 1.4 in equal shares it
    // is cos(0.275), about 0.96, and without the division the result would shrink by the square of
    // that. It must not be 0, as it would be for equal shares of two angles a full turn apart.
    const float size = std::abs(rotation);
    rotation /= size;
    movement /= size;
    const Complex result = Complex(point.x, point.y) * rotation * rotation + movement * rotation;
    return {result.real(), result.imag(), point.z};
}

struct CharacterKit : SceneKit {
    // The texture has to be in the library before the strip is described, since its id in base 36
    // is the file name the materials refer to. Its colors tell places apart: red grows with x,
    // green with y, and blue changes every 16 texels, so (20, 8) is 0xFF5020FF.
    CharacterKit()
        : strip(uint64ToBase36(addTexture(image(
                    64, 64, [](UINT x, UINT y) { return 0xFF000000 | x * 4 << 16 | y * 4 << 8 | x / 16 % 2 * 255; }))) +
                ".tga") {
        geometry.prefabs().setKeepInitData(true);
        scene->setAmbientColor({1, 1, 1});
        import("man");
        // create() hands this composite to each character, so it has to exist first. Its world
        // matrix puts the strip 8 units along z.
        composite.reset(geometry.createCompositeGeometryEx(0));
        composite->setWorldMatrix(place);
    }

    // Makes a prefab of the strip as it is.
    void import(const std::string& name) {
        // The strip is described anew on each call, so a test can change its members and import it
        // under another name.
        const std::string description = strip.describe(strip.describeSkin());
        CMemoryReadStream source(description);
        CMemoryWriteStream prefab;
        geometry.importPrefabBAnim(prefab, source, nullptr);
        host.write("prefab/" + name, prefab.bytes);
    }
    ReleasePtr<IGeometryBAnim> create() {
        ReleasePtr<IGeometryBAnim> man(geometry.createGeometryBAnim(composite.get(), u"man", nullptr));
        // Bones 1 and 2 are the ones with weights, hence the + 1; poses[0] belongs to the left end
        // and poses[1] to the right.
        for (uint32_t bone = 0; bone < 2; ++bone) man->setBoneMatrix(bone + 1, poses[bone].matrix());
        return man;
    }
    // The same as a mesh that was bent before it was imported.
    ReleasePtr<IGeometryRigid> createBent(float scale) {
        // Works on a copy, so the kit's strip stays flat. The scale comes after the blend and
        // therefore enlarges the moves of the bones too, as setScale() is expected to do for the
        // character.
        Strip bent = strip;
        for (CVector3& position : bent.positions)
            position = blend(position, poses[0], poses[1], Strip::shareOf(position)) * scale;
        host.write("prefab/bent", importRigid(geometry, bent.describe("")));
        ReleasePtr<IGeometryRigid> result(geometry.createGeometryRigid(nullptr, u"bent", nullptr));
        result->setWorldMatrix(place);
        return result;
    }

    static constexpr CMatrix place{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 8}}};
    // The angles are 1.1 apart, far enough for a plain mean of the matrices to differ from
    // blend(): halfway it would shrink the strip to cos(0.55), about 0.85.
    const Pose poses[2] = {{0.3f, {-0.5f, 0, 0}}, {1.4f, {0.5f, 0.7f, 0}}};
    Strip strip;
    ReleasePtr<ICompositeGeometry> composite;
};

}  // namespace

TEST(SkinnedGeometry, BendsAsComputed) {
    CharacterKit kit;
    const auto man = kit.create();
    // The second case checks scale and transparency together, the first has neither.
    for (const auto& [scale, transparency] : {std::pair(1.0f, 0.0f), {2.0f, 0.5f}}) {
        man->setScale(scale);
        queryInterface<IGeomTransparency>(man.get())->setTransparency(transparency);
        kit.scene->addGeometry(kit.composite.get(), IScene::normal);
        const Picture skinned = kit.render();
        kit.scene->removeGeometry(kit.composite.get());
        // Without this, two empty pictures would count as a match.
        EXPECT_NE(colorAt(skinned, 32, 24), 0xFF000000);

        const auto bent = kit.createBent(scale);
        queryInterface<IGeomTransparency>(bent.get())->setTransparency(transparency);
        kit.scene->addGeometry(bent.get(), IScene::normal);
        // The vertices are bent by two different calculations, so small differences in color and a
        // few stray pixels are allowed.
        EXPECT_TRUE(matches(skinned, kit.render(), {.difference = 8, .outliers = 0.01})) << scale;
    }
}

TEST(SkinnedGeometry, IsHitInItsPose) {
    CharacterKit kit;
    const auto man = kit.create();
    auto* const body = queryInterface<IGeomIntersectable>(man.get());
    man->resetBoneMatrices();
    // The distance goes in as the limit of the search and comes out as the place of the hit. It is
    // taken by value, so each call starts with its own limit. The strip stands at z = 8 and the
    // direction has length 1, so a hit has to report 8.
    const auto isHitAt = [&](const CVector3& place, float distance = 10) {
        return body->intersectNearest({place, {0, 0, 1}}, &distance) && std::abs(distance - 8) < 1e-4f;
    };
    EXPECT_TRUE(isHitAt({1.8f, 0, 0}));
    EXPECT_FALSE(isHitAt({1.8f, 0, 0}, 7)) << "something is nearer";
    EXPECT_FALSE(isHitAt({3.6f, 0, 0}));
    EXPECT_FALSE(body->intersectAny({{1.8f, 0, 0}, {0, 0, 1}}, 7));
    // Now the strip reaches from -4 to 4, and 3.6, missed before, is the former 1.8 doubled.
    man->setScale(2);
    EXPECT_TRUE(isHitAt({3.6f, 0, 0}));
    man->setScale(1);
    // At x = 1.8 the second bone has a share of 0.95, which lifts the strip there by 4.75. It then
    // covers y from 4.25 to 5.25, so a ray at 5 hits and one at 0 passes below.
    man->setBoneMatrix(2, {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 5, 0}}});
    EXPECT_TRUE(isHitAt({1.8f, 5, 0}));
    EXPECT_FALSE(isHitAt({1.8f, 0, 0}));
    CAabb3D bounds;
    kit.composite->getBounds(&bounds);
    // The right end follows the second bone entirely: its top goes from 0.5 to 5.5, and the
    // composite's bounds have to include it.
    EXPECT_GE(bounds.center.y + bounds.extents.y, 5.5f);
}

// Seen from above, a board casts its shadow on a larger one, with mist between them.
TEST(SkinnedGeometry, LeavesNoTraceOfHiddenMaterials) {
    CharacterKit kit;
    // Lays a strip flat: its y axis becomes z and its front, -z, becomes up, towards the camera.
    const auto lyingAt = [](const CVector3& place) { return CMatrix{{{1, 0, 0}, {0, 0, 1}, {0, -1, 0}, place}}; };
    std::vector<ReleasePtr<IGeometryRigid>> boards;
    for (const auto& [name, scale, height] : {std::tuple(u"floor", 4.0f, -2.0f), {u"board", 0.5f, -1.0f}}) {
        Strip strip = kit.strip;
        for (CVector3& position : strip.positions) position *= scale;
        kit.host.write("prefab/" + wideToUtf8(name), importRigid(kit.geometry, strip.describe("")));
        IGeometryRigid& board = *boards.emplace_back(kit.geometry.createGeometryRigid(nullptr, name, nullptr));
        board.setWorldMatrix(lyingAt({0, height, 10}));
        kit.scene->addGeometry(&board, IScene::normal);
    }
    // The mist fills heights from -1.9 to -1.2, so it touches neither the floor at -2 nor the
    // board at -1.
    addBox(kit, u"MIST", {-2, -1.9f, 9}, {2, -1.2f, 11});
    kit.createView().setShadowMode(ShadowMode::soft);
    // The direction (0, -4, 6) leads from the camera straight to the middle of the floor at (0,
    // -2, 10), and the up vector is perpendicular to it.
    SceneKit::aim(*kit.view->getCamera(), {0, 2, 4}, normalizeVector3({0, -4, 6}), normalizeVector3({0, 6, 4}));
    // Taken before the character joins the scene, so whatever it adds to a later picture is a
    // difference.
    const Picture expected = kit.render();

    const auto man = kit.create();
    man->resetBoneMatrices();
    man->setMaterialVisible(0, false);
    kit.scene->addGeometry(kit.composite.get(), IScene::normal);
    // The first place lies on the camera's line of sight, halfway to the floor; the second is in
    // the mist below the board, where the shadow passes.
    for (const CVector3& place : {CVector3{0, 0, 7}, {0, -1.5f, 10}}) {
        kit.composite->setWorldMatrix(lyingAt(place));
        EXPECT_TRUE(matches(kit.render(), expected)) << "at a height of " << place.y;
    }
}

TEST(SkinnedGeometry, KnowsItsBonesByTheirNames) {
    CharacterKit kit;
    const auto man = kit.create();
    // An exact name wins, so "Body Arm" is 2 although "Body" begins it. Otherwise a part is
    // enough, in both directions: "Ro" begins "Root", and "Body" begins "Body Arm Hand". There the
    // earlier bone is expected, not the one with the longer match. 0xFFFFFFFF means that none
    // fits.
    const std::pair<const char*, uint32_t> cases[] = {
        {"Body Arm", 2}, {"Body", 1}, {"Body Arm Hand", 1}, {"Ro", 0}, {"Tail", 0xFFFFFFFF}};
    for (const auto& [name, bone] : cases) EXPECT_EQ(man->findBone(name), bone) << name;
    CObb3D box;
    EXPECT_FALSE(man->getPrefab()->getBoneBox(0, &box)) << "nothing follows the root";
    EXPECT_TRUE(man->getPrefab()->getBoneBox(1, &box));
}

TEST(SkinnedPrefab, ComesBackFromItsFile) {
    CharacterKit kit;
    const auto man = kit.create();
    const std::string file = kit.host.read("prefab/man");
    EXPECT_TRUE(kit.geometry.prefabs().savePrefabs(false, &kit.sink)) << kit.sink.lastText();
    EXPECT_EQ(kit.host.read("prefab/man"), file);
}

TEST(SkinnedPrefab, IsCheckedForEqualMaterials) {
    CharacterKit kit;
    // The kit has already imported "man" with one material, so the change needs an import of its
    // own. The report counts materials from 1.
    kit.strip.materials = 2;
    kit.import("striped");
    host::Validator validator;
    host::UsageCollector usage;
    kit.geometry.prefabs().validateBAnimPrefab(u"striped", &validator, &usage);
    EXPECT_EQ(validator.reports,
              (std::vector<host::Validator::Report>{{1, u"Geometry", u"Duplicated materials", u"Materials: #1, #2"}}));
}

TEST(SkinnedPrefab, SaysWhatIsWrongWithItsBones) {
    TestRooms rooms;
    const Strip strip("none.tga");
    const std::string skin = strip.describeSkin();
    // Changes the first occurrence only, in a fresh copy of the skin. The part has to occur in it,
    // or std::string::replace throws.
    const auto replace = [&](std::string_view part, std::string_view by) {
        std::string changed = skin;
        return strip.describe(changed.replace(changed.find(part), part.size(), by));
    };
    const std::string first = "<Weights><e>", weight = "<e><e t=\"2\">1</e><e t=\"4\">0.1</e></e>";
    // Three more influences in front of the first vertex's own two make the 5 of the message.
    const std::string several = first + weight + weight + weight;
    std::string crowd;
    // Together with the strip's three bones these make 256.
    for (int i = 0; i < 253; ++i)
        crowd +=
            "<Bone><FullName t=\"5\">x</FullName><Rotation t=\"9\">0,0,0,1</Rotation><Translation "
            "t=\"7\">0,0,0</Translation></Bone>";
    const std::pair<std::string, const char*> mistakes[] = {
        {strip.describe(""), "no skin data found"},
        {replace("<Bone>", "<Bone t=\"2\">1</Bone><Bone>"), "invalid bone"},
        {replace("<Bones>", "<Bones>" + crowd), "too many bones"},
        {replace(first, several), "too many (5) bones influencing vertex"},
        {replace("t=\"2\">1<", "t=\"2\">3<"), "invalid bone index"},
        {replace("1.000000", "1.5"), "invalid bone weight (1.5)"},
        {replace("1.000000", "0.001"), "vertex is not influenced by any bone"},
    };
    for (const auto& [description, error] : mistakes) {
        CMemoryReadStream source(description);
        CMemoryWriteStream prefab;
        try {
            rooms.geometry.importPrefabBAnim(prefab, source, nullptr);
            // ADD_FAILURE notes the missing error and lets the remaining cases run.
            ADD_FAILURE() << error;
        } catch (const std::exception& failure) {
            EXPECT_STREQ(failure.what(), error);
        }
    }
}

TEST(SkinnedPrefab, SurvivesDamagedFiles) {
    TestRooms rooms;
    const Strip strip("none.tga");
    const std::string description = strip.describe(strip.describeSkin());
    CMemoryReadStream source(description);
    CMemoryWriteStream prefab;
    rooms.geometry.importPrefabBAnim(prefab, source, nullptr);
    forEachDamagedCopy(prefab.bytes, 1000, [&](const std::string& bytes) {
        CMemoryReadStream stream(bytes);
        CChunkReader reader(stream);
        orNull([&] {
            // The kind stands in front of the prefab's own data and has to be read first, as the
            // constructor continues from where the reader is. The prefab itself is not looked at:
            // what counts is that reading each damaged copy ends in an orderly way.
            reader.readValue<PrefabKind>();
            return std::make_unique<CGeometryPrefabBAnim>(rooms.scenes, rooms.geometry.prefabs(), u"damaged", reader);
        });
    });
}

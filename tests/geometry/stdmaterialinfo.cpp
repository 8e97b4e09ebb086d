/*
 * Drives the tree and level materials through setting ranges, building buffers, drawing, saving
 * and loading, using small meshes made here. Both are tested through the template Material, which
 * leads import data back to its mesh in findSource. Ranges divide a mesh's faces into runs, and
 * leaves pick runs by index, so the drawing test sets the ranges first and then hands leaves to
 * draw through TreeView. A recording kit shows which draw calls came out. The remaining tests
 * check the file format, the range rules and the answers about textures.
 */
#include "geometry/stdmaterialinfo.h"

#include "foundation/errors.h"
#include "foundation/streams.h"
#include "geometry/import/importmaterials.h"
#include "geometry/import/importmesh.h"
#include "import/meshtext.h"
#include "scene/scenekit.h"

using namespace renderer;

namespace {

// Import data of one material.
struct Source : IGeneric {
    // The only id that query answers to. Other ids get null, so unrelated import data is never
    // mistaken for a Source.
    static constexpr uint32_t id = 1;
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }

    // Neighbouring faces share two vertices, so n faces need n + 2 of them: 10 faces give 12
    // vertices, and the last face is {9, 10, 11}.
    static MaterialMesh makeStrip(uint32_t faceCount) {
        MaterialMesh mesh;
        for (uint32_t i = 0; i < faceCount + 2; ++i) {
            mesh.positions.push_back({static_cast<float>(i), static_cast<float>(i % 2), 0});
            mesh.positionIds.push_back(i);
        }
        for (uint32_t i = 0; i < faceCount; ++i) mesh.faces.push_back({i, i + 1, i + 2});
        return mesh;
    }
    CGeomMaterialLMap material{makeStrip(10)};
};

// Makes either base usable in a test. Effects and removed streams are ignored, so what a test sees
// comes from the base itself.
template <typename Base>
struct Material final : Base {
    using Base::Base;
    void setEffect(IBase*, IGeneric*) override {}
    void removeStream(uint32_t, IGeneric*) override {}
    // Returns a pointer into the Source, which must outlive its use, or null when the data is of
    // another kind.
    CGeomImportData::CMaterial* findSource(IGeneric* data) override {
        auto* const source = queryInterface<Source>(data);
        return source ? &source->material : nullptr;
    }
};

// Reports the leaves a test has put in, whatever the clipper. The span refers to the member, so
// the list must not change during a draw. Asking for the geometry throws, which makes a draw that
// needs it fail the test.
struct TreeView final : CGeometryABTView {
    using CGeometryABTView::CGeometryABTView;
    std::span<const LeafRange> getVisibleLeaves(const CGeomClipper*) override { return leaves; }
    CGeometryImpl& getGeometry() override { throw std::logic_error("nobody asks"); }
    CMatrix getWorld() const override { return {}; }
    CObb3D getWorldBox() override { return {}; }
    bool isInSight() const override { return true; }
    void collectParts(Faces, std::vector<Part>&) override {}
    CGeomTransparency* getTransparency() override { return nullptr; }
    std::vector<LeafRange> leaves;
};

template <typename T>
std::string save(const T& material) {
    CMemoryWriteStream stream;
    CChunkWriter writer(stream);
    material.write(writer);
    return stream.bytes;
}

}  // namespace

TEST(StdMaterialInfo, DrawsTheLeavesThatAreSeen) {
    SceneKit kit(SceneKit::recording);
    Material<CStdMaterialInfoABT> material(kit.effects);
    Source source;
    // A range is a first face and a count. The second one is empty, so that a leaf can have a
    // range and still nothing to draw.
    material.setRanges({{0, 3}, {3, 0}, {3, 4}, {7, 3}});
    material.setEffectID(0);
    material.buildBuffers(source.material);
    EXPECT_EQ(material.getVertexCount(), 12u);
    CLitGeometryView::List views;
    TreeView view(kit.createView(), views);

    // A leaf names its first and last range, both included. {0, 2} covers 3 + 0 + 4 faces and
    // becomes one call with 7 faces. {3, 3} begins at face 7, hence at index 7 * 3 = 21. Calls
    // keep the order of the leaves, and {1, 1} has no faces and makes no call.
    const struct {
        std::vector<LeafRange> leaves;
        std::vector<std::string> draws;
    } cases[] = {
        {{}, {}},
        {{{1, 1}}, {}},
        {{{0, 2}}, {"DrawIndexedPrimitive 4 0 0 12 0 7"}},
        {{{3, 3}, {0, 1}}, {"DrawIndexedPrimitive 4 0 0 12 21 3", "DrawIndexedPrimitive 4 0 0 12 0 3"}},
    };
    CViewRenderInfo info(*kit.scene, {}, {}, {}, 64, 48);
    for (const auto& [leaves, draws] : cases) {
        view.leaves = leaves;
        EXPECT_EQ(material.hasFacesIn(leaves), !draws.empty());
        // Drops what was recorded before, so that only the calls of this draw are compared.
        kit.takeCalls();
        material.getNormalChunk()->draw(view, info, nullptr);
        std::vector<std::string> found;
        for (const std::string& call : kit.takeCalls())
            if (call.starts_with("DrawIndexed")) found.push_back(call);
        EXPECT_EQ(found, draws);
    }
}

TEST(StdMaterialInfo, ComesBackFromItsFile) {
    TestRooms rooms;
    const std::vector<FaceRange> ranges = {{0, 6}, {6, 4}};
    Source source;
    Material<CStdMaterialInfoABT> tree(rooms.effects);
    tree.rename("wall");
    tree.setRanges(ranges);
    tree.fitBox(source.material);
    Material<CStdMaterialInfoLevel> level(rooms.effects);
    level.setRanges(ranges);
    level.isPerVertex = true;

    const std::string treeBytes = save(tree), levelBytes = save(level);
    // The empty tag argument lets the caller choose T. Stream and reader end with the call, so the
    // constructor has to read all it needs.
    const auto load = [&]<typename T>(std::type_identity<T>, const std::string& bytes) {
        CMemoryReadStream stream(bytes);
        CChunkReader reader(stream);
        return std::make_unique<Material<T>>(rooms.effects, reader);
    };
    const auto loadedTree = load(std::type_identity<CStdMaterialInfoABT>(), treeBytes);
    EXPECT_EQ(loadedTree->name(), "wall");
    EXPECT_EQ(loadedTree->box(), tree.box());
    EXPECT_TRUE(std::ranges::equal(loadedTree->ranges(), ranges));
    const auto loadedLevel = load(std::type_identity<CStdMaterialInfoLevel>(), levelBytes);
    EXPECT_TRUE(loadedLevel->isPerVertex);
    EXPECT_TRUE(std::ranges::equal(loadedLevel->ranges(), ranges));
}

// Drawing several leaves at once relies on it.
TEST(StdMaterialInfo, WantsRangesThatMakeUpAllFaces) {
    TestRooms rooms;
    Material<CStdMaterialInfoLevel> material(rooms.effects);
    const auto isAccepted = [&](std::vector<FaceRange> ranges) {
        // Outside the try on purpose: setRanges must take bad ranges too, and only requireRanges
        // rejects them.
        material.setRanges(std::move(ranges));
        try {
            // Asks for exactly two ranges that cover ten faces in order, without gap or overlap.
            // An empty range is fine. In the last rejected case 6 + 0xFFFFFFFE wraps to 4 in 32
            // bits, so a check of the end alone could take it for a small range.
            material.requireRanges(2, 10);
            return true;
        } catch (const read_error&) {
            return false;
        }
    };
    EXPECT_TRUE(isAccepted({{0, 6}, {6, 4}}));
    EXPECT_TRUE(isAccepted({{0, 0}, {0, 10}}));
    for (const std::vector<FaceRange>& ranges : std::vector<std::vector<FaceRange>>{
             {}, {{0, 10}}, {{0, 6}, {6, 5}}, {{0, 6}, {5, 4}}, {{6, 4}, {0, 6}}, {{0, 6}, {6, 0xFFFFFFFE}}})
        EXPECT_FALSE(isAccepted(ranges)) << ranges.size();
}

TEST(StdMaterialInfo, AnswersFromTheImportData) {
    TestRooms rooms;
    Material<CStdMaterialInfoLevel> material(rooms.effects);
    Source source;
    IMaterialStatic* const seen = queryInterface<IMaterialStatic>(static_cast<IMaterialStatic*>(&material));
    uint64_t texture = 5;
    seen->setTextureId(&texture, &source);
    seen->setTextureFactor(0.5f, &source);
    // Cleared so that the 5 below can only come from the import data.
    texture = 0;
    EXPECT_TRUE(seen->getTextureId(&texture, &source));
    EXPECT_EQ(texture, 5u);
    EXPECT_EQ(seen->getTextureFactor(&source), 0.5f);
    EXPECT_FALSE(seen->getTextureId(&texture, nullptr));
    EXPECT_EQ(seen->getStreamCount(nullptr), 0u);
    // A null id takes the texture away, after which asking for it fails.
    seen->setTextureId(nullptr, &source);
    EXPECT_FALSE(seen->getTextureId(&texture, &source));
}

TEST(StdMaterialInfo, ShowsTheTextureOfItsDescription) {
    TestRooms rooms({.files = {{"tex/library.xml", "<Textures><Texture ID='RS' Filename='brick'/></Textures>"}}});
    constexpr uint64_t diffuse = 1, invalid = 0, brick = 1000;
    ImportedMesh described =
        importMesh(loadDescription(describeField(1, 1)), MeshUse::object, rooms.textures.library(), nullptr);
    // Made before the next line moves the mesh out of the same description.
    Material<CStdMaterialInfoABT> material(rooms.effects, described.materials[0]);
    CGeomMaterialLMap source(std::move(described.materials[0].mesh));
    material.buildBuffers(source);
    uint64_t texture = 0;
    EXPECT_TRUE(material.getTextureID(0, &texture));
    EXPECT_EQ(texture, brick);
    EXPECT_EQ(material.streamEffectID(), diffuse);

    source.removeElement(1);
    // The effect for the stream is chosen while buffers are built, so the change shows only after
    // a rebuild. The material's own effect stays as it was.
    material.buildBuffers(source);
    EXPECT_EQ(material.streamEffectID(), invalid) << "without coordinates it cannot be seen";
    EXPECT_EQ(material.effectID(), diffuse);
}

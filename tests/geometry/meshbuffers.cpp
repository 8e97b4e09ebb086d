/*
 * Builds vertex and index buffers from small hand-made meshes and compares them with what an
 * effect says it reads. A PlainEffect lists the streams and kinds of rendering,
 * buildMaterialInfoBuffers lays out the buffers of a material after it, and readVertex locks the
 * result to look at single values by stride and offset. The triangle of makeTriangle is the base
 * for the tests of layout, index range and bones. The last test has no mesh: it stores light by
 * hand and binds it for an effect's light inputs.
 */
#include "geometry/meshbuffers.h"

#include "foundation/errors.h"
#include "geometry/import/importmaterials.h"
#include "geometry/materiallightmaps.h"
#include "plaineffect.h"
#include "testrooms.h"

#include <cstring>

using namespace renderer;

namespace {

// Stream types as createById takes them. No mesh here has a color stream, so an effect that asks
// for it gets the cases of a missing stream.
constexpr uint32_t normal = 0, uv = 1000, color = 2000;

// Copies the raw bytes of the values, so T must have the layout that the stream type stands for:
// CVector3 for normal, CVector2 for uv.
template <typename T>
VertexElement makeElement(uint32_t type, const std::vector<T>& values) {
    const auto* const bytes = reinterpret_cast<const uint8_t*>(values.data());
    return {CStreamDescriptor::createById(type), "", {bytes, bytes + values.size() * sizeof(T)}};
}

// The corners are chosen so that their mean, (1, 2, 0), comes out in whole numbers and can be
// compared exactly. The last vertex differs from the others in both position and uv, so reading
// the wrong one shows.
MaterialMesh makeTriangle() {
    MaterialMesh mesh{
        .positions = {{0, 0, 0}, {0, 3, 0}, {3, 3, 0}}, .positionIds = {0, 1, 2}, .elements = {}, .faces = {{0, 1, 2}}};
    mesh.elements.push_back(makeElement(normal, std::vector<CVector3>(3, {0, 0, -1})));
    mesh.elements.push_back(makeElement(uv, std::vector<CVector2>{{0, 1}, {0, 0}, {1, 0}}));
    return mesh;
}

// Finds a value at vertex * stride + offset: for vertex 2, stride 24 and offset 12 that is byte
// 60. The offset must fit the layout that the effect's streams gave. The value is copied out
// before the unlock, as the pointer is good only until then.
template <typename T>
T readVertex(const MeshBuffers& buffers, uint32_t vertex, uint32_t offset) {
    T value;
    const auto* const vertices = static_cast<const char*>(buffers.vertices->lock());
    std::memcpy(&value, vertices + vertex * buffers.stride + offset, sizeof value);
    buffers.vertices->unlock();
    return value;
}

}  // namespace

TEST(MeshBuffers, HoldWhatTheEffectReads) {
    TestRooms rooms;
    const CGeomMaterialLMap material(makeTriangle());
    // 7 is what PlainEffect::getID returns. 0 marks buffers whose effect is null or lacks a
    // stream.
    constexpr uint64_t own = 7, invalid = 0;
    // The strides add up from 12 bytes of position, 8 of uv and 4 of a normal packed into a
    // D3DCOLOR. With uv and normal that is 24, with the normal alone 16. A missing stream drops
    // the others too, which leaves 12, and the mesh then gets plain indices even if the effect is
    // blended only.
    const struct {
        const char* what;
        std::vector<uint32_t> streams;
        CEffectImpl::RenderKinds kinds;
        uint64_t effect;
        uint32_t stride;
        bool indices, sorted;
    } cases[] = {
        {"positions alone", {}, {true, false}, own, 12, true, false},
        {"streams in its order", {uv, normal}, {true, true}, own, 24, true, true},
        {"blended only", {normal}, {false, true}, own, 16, false, true},
        {"a stream that is missing", {normal, color}, {true, true}, invalid, 12, true, false},
        {"the same, blended only", {color}, {false, true}, invalid, 12, true, false},
        {"nothing to draw", {normal}, {false, false}, MeshBuffers::nothingToDraw, 0, false, false},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        PlainEffect effect;
        effect.streams = test.streams;
        effect.kinds = test.kinds;
        const MeshBuffers buffers = buildMaterialInfoBuffers(rooms.core, "wall", material, &effect);
        EXPECT_EQ(buffers.effect, test.effect);
        EXPECT_EQ(buffers.stride, test.stride);
        EXPECT_EQ(buffers.indices != nullptr, test.indices);
        EXPECT_EQ(!buffers.sortedIndices.empty(), test.sorted);
        // A stride of 0 means there is no vertex to read.
        if (test.stride == 0) continue;
        EXPECT_EQ(readVertex<CVector3>(buffers, 2, 0), (CVector3{3, 3, 0}));
        // Blended faces have a center each for sorting: (0 + 0 + 3) / 3 = 1 and (0 + 3 + 3) / 3 =
        // 2.
        EXPECT_TRUE(!test.sorted || buffers.centers[0] == CVector3(1, 2, 0));
        // The offsets below hold for the layout {uv, normal} alone: uv follows the position at 12
        // and the normal follows uv at 12 + 8 = 20.
        if (test.stride != 24) continue;
        EXPECT_EQ(readVertex<CVector2>(buffers, 2, 12), (CVector2{1, 0}));
        EXPECT_EQ(readVertex<D3DCOLOR>(buffers, 2, 20), packVector({0, 0, -1}));
    }
    EXPECT_TRUE(rooms.logger.contains(
        "Geometry stream \"VColor0\" was not found for the effect \"Plain\" of the material \"wall\""));
    EXPECT_EQ(buildMaterialInfoBuffers(rooms.core, "wall", material, nullptr).effect, invalid);
    // A mesh without positions or faces gives no vertex buffer, rather than an empty one.
    const CGeomMaterialLMap nothing(MaterialMesh{});
    EXPECT_FALSE(buildMaterialInfoBuffers(rooms.core, "wall", nothing, nullptr).vertices);
}

TEST(MeshBuffers, HaveRoomForSixteenBits) {
    TestRooms rooms;
    MaterialMesh mesh = makeTriangle();
    // The elements have values for three vertices and would not match the new vertex counts.
    mesh.elements.clear();
    const auto build = [&](uint32_t vertexCount) {
        mesh.positions.resize(vertexCount);
        mesh.positionIds.resize(vertexCount);
        // The face uses the last vertex, so the highest index really gets into the buffer.
        mesh.faces[0] = {0, 1, vertexCount - 1};
        return buildMaterialInfoBuffers(rooms.core, "high wall", CGeomMaterialLMap(mesh), nullptr);
    };
    // 65536 vertices are numbered up to 65535, the largest value of uint16_t. One more would need
    // the index 65536, which would wrap to 0, so that build has to throw.
    const MeshBuffers largest = build(65536);
    EXPECT_EQ(static_cast<const uint16_t*>(largest.indices->lock())[2], 65535);
    largest.indices->unlock();
    try {
        build(65537);
        ADD_FAILURE();
    } catch (const gen_exception& error) {
        EXPECT_NE(std::string(error.what()).find("\"high wall\""), std::string::npos);
    }
}

TEST(MeshBuffers, TakeTheBonesOfSkinnedMeshes) {
    TestRooms rooms;
    CGeomMaterialBAnim material(makeTriangle());
    // Only vertex 1 gets bones of its own here, and the weights add up to 255.
    material.influences[1] = {{4, 5, 6, 7}, {100, 90, 60, 5}};
    PlainEffect effect;
    effect.streams = {normal};
    const MeshBuffers buffers = buildMaterialInfoBuffers(rooms.core, "arm", material, &effect);
    // 12 bytes of position, 4 of normal, then 4 of bone numbers at 16 and 4 of weights at 20.
    EXPECT_EQ(buffers.stride, 24u);
    EXPECT_EQ(readVertex<uint32_t>(buffers, 1, 16), 0x07060504u);
    // A D3DCOLOR holds alpha, red, green and blue from the highest byte down, and a shader sees
    // red as x and alpha as w. So 100, 90, 60 and 5 become 0x64, 0x5A, 0x3C and 0x05 in the places
    // of red, green, blue and alpha.
    EXPECT_EQ(readVertex<D3DCOLOR>(buffers, 1, 20), 0x05645A3Cu) << "x, y, z, w of a shader";
}

TEST(MaterialLightmaps, HoldWhatTheEffectReads) {
    TestRooms rooms;
    const LightmapType all = {LightmapType::allColor, 0}, direction = {LightmapType::direction, 0};
    PlainEffect effect;
    effect.lightInputs = {{all, false}, {all, true}, {direction, false}};
    LightmapCoords light;
    light.store(LightmapCoords::UVSet{1, all, 5, {{0, 0}, {0, 1}, {1, 1}}});
    light.store(LightmapCoords::UVSet{2, all, 6, {{0, 0}}});  // of a mesh that was edited since
    // The effect has no input for this type, so the set adds no page although its size is right.
    light.store(LightmapCoords::UVSet{1, {LightmapType::normalColor, 0}, 7, {{0, 0}, {0, 1}, {1, 1}}});
    light.store(LightmapCoords::ValueSet{1, all, true, {10, 11, 12}});
    light.store(LightmapCoords::ValueSet{1, all, false, {20, 21, 22}});
    light.store(LightmapCoords::ValueSet{1, direction, false, {30, 31, 32}});

    CMaterialLightmaps maps;
    // Three is the vertex count that stored sets have to match; the set of material 2 has one
    // coordinate and is left out.
    maps.bindLightmapStreams(rooms.core.vertexBuffers(), light, 3, &effect);
    EXPECT_EQ(maps.pages().size(), 2u);
    // The stored page 5 serves two inputs and gets a slot for each, 10 and 11.
    EXPECT_EQ(maps.findPage(1, {all, false})->slot(), 10u);
    EXPECT_EQ(maps.findPage(1, {all, true})->slot(), 11u);
    EXPECT_FALSE(maps.findPage(2, {all, false}));
    const auto secondValue = [&](const LightInput& input) {
        CVertexBuffer& buffer = *maps.findValues(1, input);
        const uint32_t value = static_cast<const uint32_t*>(buffer.lock())[1];
        buffer.unlock();
        return value;
    };
    // For `all`, the set stored with true answers the input with false and the other way round,
    // while the direction set stored with false answers the input with false.
    EXPECT_EQ(secondValue({all, false}), 11u);
    EXPECT_EQ(secondValue({all, true}), 21u);
    EXPECT_EQ(secondValue({direction, false}), 31u);
    EXPECT_FALSE(maps.findValues(0, {all, false}));
    // Binding again replaces the old streams, and without an effect nothing is read, so no page
    // may remain.
    maps.bindLightmapStreams(rooms.core.vertexBuffers(), light, 3, nullptr);
    EXPECT_TRUE(maps.pages().empty());
}

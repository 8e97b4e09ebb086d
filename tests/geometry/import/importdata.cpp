/*
 * Puts materials through welding, reordering, splitting, copying, saving and loading, and checks
 * that everything at a vertex or face moved along with it. The meshes are fields of squares in
 * which texture coordinates, colours, baked light and bones are computed from the position id, so
 * expectInPlace can compute them again from the id after any step. Further tests take the host's
 * own streams, damaged bytes and old files. The last ones gather several materials into one set of
 * import data, for the face tree, rays and the check of the whole mesh.
 */
#include "geometry/import/importdata.h"

#include "damage.h"
#include "foundation/errors.h"
#include "foundation/math.h"
#include "foundation/streams.h"
#include "geometry/import/facetree.h"
#include "geometry/import/importmaterials.h"
#include "geometry/import/importsystem.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <random>

using namespace renderer;

namespace {

template <typename T>
VertexElement makeElement(uint32_t type, const std::vector<T>& values) {
    // The name is made from the type, as in "number 1000", so that a test can recognise it after
    // loading.
    VertexElement element{CStreamDescriptor::createById(type), "number " + std::to_string(type), {}};
    const auto* const bytes = reinterpret_cast<const uint8_t*>(values.data());
    // The element holds raw bytes, so its length is the number of values times their size. Reading
    // them back needs the same type T.
    element.values.assign(bytes, bytes + values.size() * sizeof(T));
    return element;
}

// Types of the streams by which the tests find their values again. A second set of texture
// coordinates has the type uv + 1.
constexpr uint32_t normal = 0, uv = 1000, color = 2000;

// A field of squares whose corners all have vertices of their own. What a vertex has follows from where it lies, so
// that a test sees when something went elsewhere.
MaterialMesh makeField(int size) {
    MaterialMesh mesh;
    std::vector<CVector3> normals;
    std::vector<CVector2> coords;
    std::vector<D3DCOLOR> colors;
    for (int i = 0; i < size * size * 2; ++i) {
        const int x = i / 2 % size, y = i / 2 / size;
        // Both triangles share the diagonal from (x, y) to (x + 1, y + 1) and wind the same way,
        // so that cross(b - a, c - a) points up along y like the normals.
        const int corners[2][3][2] = {{{x, y}, {x, y + 1}, {x + 1, y + 1}}, {{x, y}, {x + 1, y + 1}, {x + 1, y}}};
        const auto first = mesh.vertexCount();
        for (const auto& [cx, cy] : corners[i % 2]) {
            // A row has one corner more than it has squares. With size 20, the corner (1, 1) gets
            // the id 22.
            const auto id = static_cast<uint32_t>(cy * (size + 1) + cx);
            mesh.positions.push_back({static_cast<float>(cx), 0, static_cast<float>(cy)});
            mesh.positionIds.push_back(id);
            normals.push_back({0, 1, 0});
            coords.push_back({static_cast<float>(id), 0.5f});
            colors.push_back(0xFF000000 + id);
        }
        mesh.faces.push_back({first, first + 1, first + 2});
    }
    mesh.elements.push_back(makeElement(normal, normals));
    mesh.elements.push_back(makeElement(uv, coords));
    mesh.elements.push_back(makeElement(color, colors));
    return mesh;
}

// A number for each face that tells where it lies, whatever became of its vertices.
uint32_t nameOf(const MaterialMesh& mesh, const Face& face) {
    uint32_t ids[3];
    for (int k = 0; k < 3; ++k) ids[k] = mesh.positionIds[face[k]];
    std::ranges::sort(ids);
    return ids[0] * 2 + (ids[1] == ids[0] + 1);
}

// All three kinds, with something at each vertex and face that can be known again by its place.
std::vector<std::unique_ptr<CGeomImportData::CMaterial>> makeAllKinds(int size) {
    const MaterialMesh field = makeField(size);
    std::vector<CVector2> coords;
    std::vector<uint32_t> values;
    for (const uint32_t id : field.positionIds) {
        // The second coordinate is 1 here and 0.5 in the mesh's own stream, so the two sets are
        // not equal.
        coords.push_back({static_cast<float>(id), 1});
        values.push_back(id);
    }

    auto lit = std::make_unique<CGeomMaterialStatic>(field);
    lit->light.store(LightmapCoords::UVSet{1, {}, 0, coords});
    lit->light.store(LightmapCoords::ValueSet{1, {}, true, values});
    auto rigid = std::make_unique<CGeomMaterialABTPrefab>(field);
    CGeomMaterialABTPrefab::CoordSet set{{}, coords, {}};
    // Charts belong to faces, not to vertices, so they have to follow when faces are reordered.
    // The face's own name serves as its chart.
    for (const Face& face : field.faces) set.charts.push_back(nameOf(field, face));
    rigid->coordSets.push_back(set);
    auto skinned = std::make_unique<CGeomMaterialBAnim>(field);
    // An id may be greater than a byte, so it is spread over two bones. The id 300 becomes 44 and
    // 1, and expectInPlace puts it together as 44 + 256 * 1.
    for (size_t i = 0; i < values.size(); ++i)
        skinned->influences[i].bones = {static_cast<uint8_t>(values[i]), static_cast<uint8_t>(values[i] >> 8)};

    std::vector<std::unique_ptr<CGeomImportData::CMaterial>> kinds;
    kinds.push_back(std::move(lit));
    kinds.push_back(std::move(rigid));
    kinds.push_back(std::move(skinned));
    return kinds;
}

// Counts the mistakes and reports them once, instead of failing at thousands of vertices one by
// one. It needs a complete square field from makeField that has not been moved, and materials with
// the extra sets that makeAllKinds gives them.
void expectInPlace(const CGeomImportData::CMaterial& material, const char* after) {
    SCOPED_TRACE(after);
    const MaterialMesh& mesh = material.mesh();
    const auto* const lit = dynamic_cast<const CGeomMaterialStatic*>(&material);
    const auto* const rigid = dynamic_cast<const CGeomMaterialABTPrefab*>(&material);
    const auto* const skinned = dynamic_cast<const CGeomMaterialBAnim*>(&material);
    const auto coords = material.findValues<CVector2>(uv);
    const auto colors = material.findValues<D3DCOLOR>(color);
    // The size of the field is found from its faces, which stay the same in number while vertices
    // come and go. 800 faces make 400 squares, 20 on a side, and so 21 corners in a row.
    const int width = static_cast<int>(std::lround(std::sqrt(mesh.faces.size() / 2.0))) + 1;
    int wrong = 0;
    for (uint32_t i = 0; i < mesh.vertexCount(); ++i) {
        const uint32_t id = mesh.positionIds[i];
        const auto number = static_cast<float>(id);
        wrong += mesh.positions[i] != CVector3{static_cast<float>(id % width), 0, static_cast<float>(id / width)};
        // Streams may be gone after removeElement, and then there is nothing to compare.
        wrong += !coords.empty() && coords[i].x != number;
        wrong += !colors.empty() && colors[i] != 0xFF000000 + id;
        if (lit) wrong += lit->light.uvSets[0].coords[i].x != number || lit->light.valueSets[0].values[i] != id;
        if (rigid) wrong += rigid->coordSets[0].coords[i].x != number;
        if (skinned) wrong += skinned->influences[i].bones[0] + 256u * skinned->influences[i].bones[1] != id;
    }
    std::vector<uint32_t> names;
    for (uint32_t i = 0; i < mesh.faceCount(); ++i) {
        names.push_back(nameOf(mesh, mesh.faces[i]));
        if (rigid) wrong += rigid->coordSets[0].charts[i] != names.back();
    }
    EXPECT_EQ(wrong, 0);
    // std::unique finds only equal neighbours, hence the sorting. If one face were overwritten by
    // another, the number of faces would still be right, but a name would come twice.
    std::ranges::sort(names);
    EXPECT_EQ(std::unique(names.begin(), names.end()), names.end()) << "a face was lost";
}

std::string save(const CGeomImportData::CMaterial& material) {
    CMemoryWriteStream stream;
    CChunkWriter writer(stream);
    material.write(writer);
    return stream.bytes;
}

// The bytes do not choose the kind here. The caller has to name the type that was saved.
template <typename Material>
Material load(std::string_view bytes) {
    CMemoryReadStream stream(bytes);
    CChunkReader reader(stream);
    return Material(reader);
}

}  // namespace

TEST(ImportMaterial, KeepsEverythingInItsPlace) {
    for (const auto& material : makeAllKinds(20)) {
        // Refers to the mesh within the material, so the checks below see the state after each
        // step without fetching it again.
        const MaterialMesh& mesh = material->mesh();
        const uint32_t corners = mesh.vertexCount();
        material->weldVertices();
        EXPECT_EQ(mesh.vertexCount(), 21u * 21);
        expectInPlace(*material, "weld");
        // The ranges follow each other without a gap and cover all 800 faces. The last one has a
        // single face, number 799, in which nothing can be reordered.
        const FaceRange ranges[] = {{0, 300}, {300, 499}, {799, 1}};
        material->optimizeFaceRanges(ranges);
        expectInPlace(*material, "optimize");
        material->splitVertices();
        EXPECT_EQ(mesh.vertexCount(), corners);
        // Splitting gives each face three vertices of its own again, in the order of the faces.
        // Face 7 therefore begins at 7 * 3 = 21.
        EXPECT_EQ(mesh.faces[7], (Face{21, 22, 23}));
        expectInPlace(*material, "split");
        // Element 1 holds the texture coordinates. Removing it also welds the vertices that the
        // step before had split, which is why the count is back at 441.
        material->removeElement(1);
        EXPECT_EQ(mesh.vertexCount(), 21u * 21);
        EXPECT_TRUE(material->findValues<CVector2>(uv).empty());
        expectInPlace(*material, "remove");
        const auto copy = material->clone();
        // If the copy shared its mesh with the original, splitting it would change what is checked
        // next.
        copy->splitVertices();
        expectInPlace(*material, "change a copy");
    }
}

TEST(ImportMaterial, KeepsRangesTogether) {
    CGeomMaterialStatic material(makeField(20));
    // Sorts the names, because faces may change places within a range but must not leave it.
    const auto namesIn = [&](FaceRange range) {
        std::vector<uint32_t> names;
        for (uint32_t i = 0; i < range.count; ++i)
            names.push_back(nameOf(material.mesh(), material.mesh().faces[range.first + i]));
        std::ranges::sort(names);
        return names;
    };
    // The last range is empty and begins behind the last face, which has to be allowed.
    const FaceRange ranges[] = {{0, 300}, {300, 500}, {800, 0}};
    // Taken before welding. The names come from position ids, so they can still be compared when
    // the vertices have new numbers.
    const auto first = namesIn(ranges[0]), second = namesIn(ranges[1]);
    material.weldVertices();
    material.optimizeFaceRanges(ranges);
    EXPECT_EQ(namesIn(ranges[0]), first);
    EXPECT_EQ(namesIn(ranges[1]), second);
}

// Welding goes through all vertices that are there, in the order in which they came.
TEST(ImportMaterial, WeldsAsASearchThroughAllWould) {
    // The fixed seed gives the same mesh on every run.
    std::mt19937 random(1);
    MaterialMesh mesh;
    std::vector<CVector3> normals;
    std::vector<CVector2> coords;
    for (uint32_t i = 0; i < 3000; ++i) {
        // So close together that it matters which one is found first.
        const float angle = static_cast<float>(random() % 40) * 0.02f;
        // With 3000 vertices on 50 places, many candidates share a place, and the normals and
        // coordinates decide which of them are the same vertex.
        mesh.positionIds.push_back(random() % 50);
        mesh.positions.push_back({static_cast<float>(mesh.positionIds.back()), 0, 0});
        normals.push_back({std::sin(angle), std::cos(angle), 0});
        coords.push_back({static_cast<float>(random() % 3) / 5000, 0});
        if (i % 3 == 2) mesh.faces.push_back({i - 2, i - 1, i});
    }
    mesh.elements.push_back(makeElement(normal, normals));
    mesh.elements.push_back(makeElement(uv, coords));
    CGeomMaterialLMap material(mesh);

    // The slow search that welding has to agree with. It holds the vertices kept so far, in the
    // order in which the faces name them, and each corner takes the first one that sameVertex
    // accepts. "Nearly equal" does not carry over from one pair to the next, so another order
    // could give other faces.
    std::vector<uint32_t> kept;
    std::vector<Face> faces = mesh.faces;
    for (Face& face : faces) {
        for (uint32_t& corner : face) {
            const auto found =
                std::ranges::find_if(kept, [&](uint32_t other) { return material.sameVertex(corner, other); });
            // Computed before push_back, which may move the contents of the vector and make the
            // iterator invalid. When nothing was found, this is the old size, and so the place
            // that the new vertex is about to get.
            const auto place = static_cast<uint32_t>(found - kept.begin());
            if (found == kept.end()) kept.push_back(corner);
            corner = place;
        }
    }
    material.weldVertices();
    EXPECT_EQ(material.mesh().faces, faces);
    EXPECT_EQ(material.mesh().vertexCount(), kept.size());
}

TEST(ImportMaterial, LetsSeamsOfBakedLightStay) {
    CGeomMaterialLMap material(makeField(1));
    // The two ends of the diagonal appear twice. (0, 0) is exactly equal and can be welded, but at
    // the other end 1.0000001f differs from 1 in its last bit. Even that keeps the two vertices
    // apart, so five remain instead of four.
    material.light.store(LightmapCoords::UVSet{0, {}, 0, {{0, 0}, {0, 1}, {1, 1}, {0, 0}, {1, 1.0000001f}, {1, 0}}});
    material.light.store(LightmapCoords::ValueSet{0, {}, false, {1, 1, 1, 1, 1, 1}});
    auto copy = material.clone();
    copy->weldVertices();
    EXPECT_EQ(copy->mesh().vertexCount(), 5u);
    // Without the coordinates nothing holds the seam open. The values at the vertices remain, one
    // of four bytes for each of the four vertices.
    copy->clearLightmapCoords();
    copy->weldVertices();
    EXPECT_EQ(copy->mesh().vertexCount(), 4u);
    EXPECT_EQ(copy->getExtraDataSize(), 4u * sizeof(uint32_t)) << "light at the vertices stays";

    // A second bake takes the place of the first.
    material.light.store(LightmapCoords::UVSet{0, {}, 3, std::vector<CVector2>(6)});
    // The sets are told apart by their first number. The 0 above replaces the set that was there,
    // while 1 is new and adds a second one.
    material.light.store(LightmapCoords::UVSet{1, {}, 4, std::vector<CVector2>(6)});
    ASSERT_EQ(material.light.uvSets.size(), 2u);
    EXPECT_EQ(material.light.uvSets[0].lightmap, 3u);
}

TEST(ImportMaterial, TakesStreamsOfTheHost) {
    CGeomMaterialLMap material(makeField(1));
    material.light.store(LightmapCoords::ValueSet{0, {}, false, {7, 7, 7, 7, 7, 7}});
    material.weldVertices();

    // The same square, cut along its other diagonal.
    const uint32_t ids[] = {2, 3, 1, 2, 1, 0}, types[] = {normal, uv + 1, uv}, modes[] = {0, 0, 1};
    const CVector3 normals[6] = {{0, 1, 0}, {0, 1, 0}, {0, 1, 0}, {0, 1, 0}, {0, 1, 0}, {0, 1, 0}};
    // The first coordinate is equal to the position id, so that it can be checked after the
    // vertices were put in another order.
    const CVector2 coords[6] = {{2, 0}, {3, 0}, {1, 0}, {2, 0}, {1, 0}, {0, 0}};
    const void* const data[] = {normals, coords, coords};
    const char* const names[] = {"", "second", "sphere"};
    // The true asks for flipping. The corners 2, 3, 1 of the first face then come out as 1, 3, 2,
    // and the normals point down.
    const IStreamImport::Source good = {2, ids, 3, types, data, names, true, modes};

    const auto imported = material.importStreams(good);
    ASSERT_TRUE(imported);
    EXPECT_EQ(imported->mesh().vertexCount(), 4u);
    EXPECT_EQ(imported->mesh().elements[2].name, "sphere");
    EXPECT_EQ(imported->getExtraDataSize(), 0u) << "light that was baked for other vertices";
    const auto& mesh = imported->mesh();
    EXPECT_EQ(mesh.positionIds[mesh.faces[0][0]], 1u) << "flipped";
    const auto second = imported->findValues<CVector2>(uv + 1), sphere = imported->findValues<CVector2>(uv);
    for (uint32_t i = 0; i < 4; ++i) {
        EXPECT_EQ(second[i].x, static_cast<float>(mesh.positionIds[i]));
        EXPECT_EQ(imported->findValues<CVector3>(normal)[i], (CVector3{0, -1, 0}));
        const CVector3& position = mesh.positions[i];
        // The origin has no direction, and dividing by its length of 0 would give no angle to
        // compare.
        if (position == CVector3{0, 0, 0}) continue;
        // The angles come from the direction of the position as seen from the origin. For (1, 0,
        // 1) they are asin(0.707), an eighth of a circle, and atan2(1, 0), a quarter of one.
        EXPECT_FLOAT_EQ(sphere[i].x, std::asin(position.z / length(position)));
        EXPECT_FLOAT_EQ(sphere[i].y, std::atan2(position.x, 0.0f));
    }

    // Three sources that must be refused: one with fewer faces than the material has, one with the
    // position id 9, which the material does not know, and one with the unknown stream type 5.
    const uint32_t unknownId[] = {2, 3, 1, 2, 1, 9}, unknownType[] = {normal, uv + 1, 5};
    IStreamImport::Source bad[] = {good, good, good};
    bad[0].faceCount = 1;
    bad[1].positionIds = unknownId;
    bad[2].streamTypes = unknownType;
    for (const IStreamImport::Source& source : bad) EXPECT_FALSE(material.importStreams(source));
    EXPECT_EQ(material.mesh().elements.size(), 3u);
    EXPECT_EQ(material.getExtraDataSize(), 4u * sizeof(uint32_t)) << "the material stays as it was";
}

TEST(ImportMaterial, ComesBackFromItsFile) {
    const auto kinds = makeAllKinds(3);
    const std::string lit = save(*kinds[0]), rigid = save(*kinds[1]), skinned = save(*kinds[2]);
    expectInPlace(load<CGeomMaterialStatic>(lit), "load");
    expectInPlace(load<CGeomMaterialBAnim>(skinned), "load");
    EXPECT_EQ(load<CGeomMaterialStatic>(lit).mesh().elements[1].name, "number 1000");

    CGeomMaterialABTPrefab prefab = load<CGeomMaterialABTPrefab>(rigid);
    CMemoryWriteStream sets;
    CChunkWriter writer(sets);
    // The coordinate sets of a prefab are written apart from the material. They have to be read
    // back before expectInPlace, which looks into the first set.
    static_cast<CGeomMaterialABTPrefab&>(*kinds[1]).writeCoordSets(writer);
    CMemoryReadStream stream(sets.bytes);
    CChunkReader reader(stream);
    prefab.readCoordSets(reader, 100);
    expectInPlace(prefab, "load");

    CGeomMaterialStatic& made = static_cast<CGeomMaterialStatic&>(*kinds[0]);
    made.textureId = 12;
    made.textureFactor = 0.5f;
    made.atlasGroup = -1;
    const CGeomMaterialStatic loaded = load<CGeomMaterialStatic>(save(made));
    EXPECT_EQ(loaded.textureId, 12u);
    EXPECT_EQ(loaded.textureFactor, 0.5f);
    EXPECT_EQ(loaded.atlasGroup, -1);
}

// The first forms had no names, no values at vertices and no factor.
TEST(ImportMaterial, ReadsOldFiles) {
    CMemoryWriteStream out;
    CChunkWriter writer(out);
    // Chunks can be nested: the one with the vertices holds a chunk with the position and its id,
    // and another with the normal.
    const auto chunk = [&](auto&& write) {
        writer.beginChunk(0);
        write();
        writer.endChunk();
    };
    chunk([&] { writer.writeValue<uint32_t>(1), writer.writeValue<uint8_t>(0); });
    chunk([&] {
        writer.writeValue<uint32_t>(1);
        chunk([&] { writer.writeValue<CVector3>({1, 2, 3}), writer.writeValue<uint32_t>(9); });
        chunk([&] { writer.writeValue<CVector3>({0, 1, 0}); });
    });
    chunk([&] { writer.writeValue<uint32_t>(0); });
    chunk([&] { writer.writeValue<uint32_t>(0); });
    // The texture id is the last thing in this form. A factor is missing, and the material must
    // then come out with 1.
    chunk([&] { writer.writeBool(true), writer.writeValue<uint64_t>(5); });
    const auto material = load<CGeomMaterialLMap>(out.bytes);
    EXPECT_EQ(material.mesh().positionIds, std::vector<uint32_t>(1, 9));
    EXPECT_EQ(material.findValues<CVector3>(normal)[0], (CVector3{0, 1, 0}));
    EXPECT_EQ(material.textureId, 5u);
    EXPECT_EQ(material.textureFactor, 1);
}

TEST(ImportMaterial, SurvivesDamagedFiles) {
    const auto kinds = makeAllKinds(2);
    // The type of the material travels in an empty tag, because a generic lambda can then deduce
    // it from its argument.
    const auto tryLoading = [](auto kind, const std::string& bytes) {
        try {
            auto material = load<typename decltype(kind)::type>(bytes);
            // Bytes that load without an error are put to use as well, since welding and
            // reordering go through the indices that were read. A read_error is a proper answer to
            // damage, while any other exception ends the test.
            material.weldVertices();
            const FaceRange all = {0, material.mesh().faceCount()};
            material.optimizeFaceRanges({&all, 1});
        } catch (const read_error&) {
        }
    };
    forEachDamagedCopy(save(*kinds[0]), 20000,
                       [&](const std::string& bytes) { tryLoading(std::type_identity<CGeomMaterialStatic>(), bytes); });
    forEachDamagedCopy(save(*kinds[2]), 5000,
                       [&](const std::string& bytes) { tryLoading(std::type_identity<CGeomMaterialBAnim>(), bytes); });
}

TEST(ImportMaterial, TellsTheFrameOfAVertex) {
    MaterialMesh mesh = makeField(1);
    const CVector3 tangent = {1, 0, 0};
    std::vector<BumpVertex> bumps(6, {{}, tangent, 0});
    // The highest byte turns the binormal round. Normal (0, 1, 0) cross tangent (1, 0, 0) gives
    // (0, 0, -1), which the first vertex has, and the second gets the opposite.
    bumps[1].packed = 0xFF000000;
    mesh.elements.push_back(makeElement(1102, bumps));
    const CGeomMaterialLMap material(mesh);
    const CVertexInfo first(material, 0), second(material, 1);
    EXPECT_EQ(first.getTangent(2), tangent);
    EXPECT_EQ(first.getBinormal(2), (CVector3{0, 0, -1}));
    EXPECT_EQ(second.getBinormal(2), (CVector3{0, 0, 1}));
    EXPECT_EQ(first.getTangent(0), (CVector3{0, 1, 0})) << "the normal stands in";
    EXPECT_EQ(first.getBinormal(0), (CVector3{0, 1, 0}));
}

TEST(FaceTree, PutsFacesInTheOrderOfItsLeaves) {
    CGeomImportDataRigid data;
    for (auto& material : makeAllKinds(40)) {
        // Of the three kinds only the rigid one goes into the data; the others are released with
        // the temporary list.
        if (dynamic_cast<CGeomMaterialABTPrefab*>(material.get())) data.materials.push_back(std::move(material));
    }
    MaterialMesh far = makeField(3);
    // A thousand units away, so that the two materials lie in different parts of the tree. The ids
    // stay as they were and no longer fit the positions, so expectInPlace is used for the first
    // material alone.
    for (CVector3& position : far.positions) position.x += 1000;
    data.add(far);

    const FaceTree result = buildFaceTree(data);
    expectInPlace(data[0], "regroup");
    EXPECT_GT(result.tree.leaves.size(), 2u);
    for (uint32_t material = 0; material < 2; ++material) {
        // For each material, the ranges of the leaves must join without gaps or overlaps. Each
        // begins where the one before ended, and the last ends at the number of faces. A leaf that
        // has nothing of a material still has a range, with a count of 0.
        uint32_t next = 0;
        ASSERT_EQ(result.ranges[material].size(), result.tree.leaves.size());
        for (size_t leaf = 0; leaf < result.tree.leaves.size(); ++leaf) {
            const auto& [first, count] = result.ranges[material][leaf];
            EXPECT_EQ(first, next);
            next += count;
            const CBounds3D box = boundsFromAabb(result.tree.leaves[leaf].box);
            for (uint32_t face = first; face < next; ++face) {
                for (const uint32_t vertex : data[material].mesh().faces[face]) {
                    const float x = data[material].mesh().positions[vertex].x;
                    // Whole faces belong to a leaf, so its box has to reach around all their
                    // corners. The margin allows for rounding.
                    EXPECT_TRUE(x >= box.min.x - 0.001f && x <= box.max.x + 0.001f);
                }
            }
        }
        EXPECT_EQ(next, data[material].mesh().faceCount());
    }
}

TEST(ImportData, FindsWhatARayMeets) {
    CGeomImportDataStatic data;
    data.add(makeField(2));
    MaterialMesh above = makeField(1);
    // The small field hovers at y = 3 over one corner of the larger one at y = 0. A ray from y = 5
    // meets it after 2 where x is below 1, and passes it at x = 1.3 to meet the lower field after
    // 5.
    for (CVector3& position : above.positions) position.y = 3;
    data.add(above);
    const struct {
        const char* what;
        CRay3D ray;
        // With this set, the ray looks for edges instead of faces and may miss them by a little. A
        // distance of 0.02 from the edge at z = 0 is close enough, 0.1 is not.
        bool edges;
        float distance;  // 0 for none
    } cases[] = {
        {"the nearest", {{0.3f, 5, 0.5f}, {0, -1, 0}}, false, 2},
        {"the other material", {{1.3f, 5, 0.5f}, {0, -1, 0}}, false, 5},
        {"in lengths of the direction", {{1.3f, 5, 0.5f}, {0, -2, 0}}, false, 2.5f},
        {"nothing", {{5, 5, 5}, {0, -1, 0}}, false, 0},
        {"a face from behind", {{1.3f, -5, 0.5f}, {0, 1, 0}}, false, 0},
        {"an edge closely", {{1.3f, 5, 0.02f}, {0, -2, 0}}, true, 2.5f},
        {"no edge", {{1.3f, 5, 0.1f}, {0, -1, 0}}, true, 0},
        {"an edge from behind", {{1.3f, -5, 0.02f}, {0, 1, 0}}, true, 0},
    };
    for (const auto& [what, ray, edges, distance] : cases) {
        // Stays 0 when nothing is met, which is the distance that such cases expect.
        float found = 0;
        EXPECT_EQ(data.intersectRay(ray, edges, &found), distance != 0) << what;
        EXPECT_NEAR(found, distance, 0.001f) << what;
        EXPECT_EQ(data.intersectRayAny(ray, edges), distance != 0) << what;
    }
}

TEST(ImportData, IsCheckedAsAWhole) {
    CGeomImportDataStatic data;
    const CImportSystem limits;
    // Returns the message of the fault, or an empty text when the mesh is accepted.
    const auto faultOf = [&] {
        try {
            data.requireValidMesh(limits);
            return std::string();
        } catch (const std::runtime_error& error) {
            return std::string(error.what());
        }
    };
    EXPECT_EQ(faultOf(), "invalid mesh:\n\nmesh is empty");
    data.add(makeField(3));
    EXPECT_EQ(faultOf(), "");
    MaterialMesh line = makeField(1);
    // Other ids than in the first field, so that the two share no edges and thinness is the one
    // fault left to report.
    for (uint32_t& id : line.positionIds) id += 100;
    // Puts all corners on one line, which leaves the faces no area. Faces are counted through all
    // materials: the first field has 3 * 3 * 2 = 18, so these are numbers 18 and 19.
    for (CVector3& position : line.positions) position.z = 0;
    data.add(line);
    EXPECT_EQ(faultOf(), "invalid mesh:\n\nFace #18 is too thin\nFace #19 is too thin\n");
    data.materials.pop_back();
    // Its ids 0 to 3 also occur in the first field, and both run along the edge from 1 to 0 in the
    // same direction.
    data.add(makeField(1));  // edges that the first material has already
    EXPECT_EQ(faultOf(), "mesh is not 2-manifold");

    // The groups follow the order of this list, not that of the materials. Material 1 comes first
    // with its 2 faces, then material 0 with 18. So face 2 already belongs to group 1, and face 20
    // lies behind the end.
    const auto mesh = data.createSimpleMesh(std::array{1u, 0u});
    EXPECT_EQ(mesh->getGroupCount(), 2u);
    EXPECT_EQ(mesh->getGroupOfFace(1), 0u);
    EXPECT_EQ(mesh->getGroupOfFace(2), 1u);
    EXPECT_EQ(mesh->getGroupOfFace(20), 0xFFFFFFFFu);
    // There is no material 2, and so no mesh.
    EXPECT_FALSE(data.createSimpleMesh(std::array{2u}));
}

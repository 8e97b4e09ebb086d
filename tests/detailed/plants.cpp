/*
 * Tests plants that stand on a mesh where a picture's colours put them: how they are made, saved,
 * loaded and turned into buffers, and where their limits are. PlantKit gives the host, the texture
 * and a grass prefab. Field goes from a roof description through import data and a scan of the
 * picture to plants, or reads them from bytes such as save makes. Tests declare the kit before the
 * fields, so that it outlives the plants made with its geometry.
 */
#include "detailed/plants.h"

#include "damage.h"
#include "foundation/chunks.h"
#include "foundation/errors.h"
#include "geometry/prefabkit.h"
#include "host/reports.h"
#include "meadowkit.h"
#include "peakmemory.h"

#include <cstring>

using namespace renderer;

namespace {

struct PlantKit : TextureKit {
    PlantKit()
        : TextureKit({.files = {{"tex/library.xml", "<Textures><Texture ID='RS' Filename='leaf'/></Textures>"}}}) {
        host.write("prefab/grass", importPlant(geometry, describeWall("leaf.tga")));
    }

    host::ErrorSink sink;
};

// Two colours, and a free path.
D3DCOLOR meadowColor(UINT x, UINT y) {
    // Row 3 is black all along. Elsewhere columns 0, 3, 6 and so on are green and the rest red, so
    // a picture of 16 has 15 rows with 6 green and 10 red texels each: 90 and 150 in all.
    return y == 3 ? 0xFF000000 : x % 3 == 0 ? 0xFF00FF00 : 0x12FF0000;
}

// Plants on a roof, with their import data.
template <typename Plants>
struct Field {
    // The import data fills in the world matrix, so it has to be built before the plants, which
    // take that matrix. The scan's optional result is dereferenced at once, so the roof and the
    // picture have to be ones that the scan accepts.
    Field(PlantKit& kit, UINT size, const std::string& roof) {
        CMemoryReadStream description(roof);
        CMatrix world;
        source = std::make_unique<CImportData>(description, &world);
        plants = std::make_unique<Plants>(kit.geometry, world);
        const WText picture = paintPicture(kit.core, size, meadowColor);
        plants->generate(*scanTextureOverMesh(kit.core, picture.c_str(), source->mesh, &kit.sink), *source);
    }
    Field(PlantKit& kit, const std::string& bytes) {
        CMemoryReadStream stream(bytes);
        CChunkReader reader(stream);
        // The flag's initializer has run before this body, so it doesn't wipe out what the reader
        // reports through the pointer.
        plants = std::make_unique<Plants>(kit.geometry, reader, &prefabsChanged, &source);
    }

    std::string save() const {
        CMemoryWriteStream stream;
        CChunkWriter writer(stream);
        plants->write(writer, *source);
        return stream.bytes;
    }

    std::unique_ptr<CImportData> source;
    std::unique_ptr<Plants> plants;
    bool prefabsChanged = false;
};

template <typename Plants>
class MeadowOfKind : public testing::Test {};
using Kinds =
    testing::Types<CPlants<CDOTransformerBent, CDOStaticAnimator>, CPlants<CDOTransformerBent, CDOLoopAnimator>,
                   CPlants<CDOTransformerVertical, CDOStaticAnimator>,
                   CPlants<CDOTransformerVertical, CDOLoopAnimator>>;
TYPED_TEST_SUITE(MeadowOfKind, Kinds);

}  // namespace

TEST(Meadow, LeansWithTheGroundUnderEachPlant) {
    using Bent = CPlants<CDOTransformerBent, CDOStaticAnimator>;
    PlantKit kit;
    Field<Bent> field(kit, 16, describeRoof("0.5,0.1,-0.3,0.8", "10,-20,30"));
    const auto check = [](const Field<Bent>& checked) {
        const CMatrix& world = checked.plants->world();
        ASSERT_EQ(checked.plants->types().size(), 2u);
        for (uint32_t type = 0; type < 2; ++type) {
            ASSERT_GT(checked.plants->plants(type).size(), 60u);
            for (size_t i = 0; i < checked.plants->plants(type).size(); ++i) {
                const auto& plant = checked.plants->plants(type)[i];
                const CVector3 local = transformPoint(plant.position, invertRigidMatrix(world));
                // In its own space the roof has its ridge at x = 0 and falls at 45 degrees to both
                // sides, so the normal is (-1, 1, 0) or (1, 1, 0), scaled to length 1. Plants are
                // in world space, hence the inverse matrix above.
                const CVector3 normal = normalizeVector3({local.x < 0 ? -1.0f : 1.0f, 1, 0});
                const CVector3 up = quatToMatrix3(plant.orientation).rows[1];
                ASSERT_LT(length(up - transformDirection(normal, world)), 1e-4f) << type << " " << i;
                ASSERT_LT(length(checked.source->entries[type].normals[i] - normal), 1e-4f) << type << " " << i;
            }
        }
    };
    check(field);
    Field<Bent> loaded(kit, field.save());
    check(loaded);
    const CQuat before = loaded.plants->plants(1)[5].orientation;
    // New random turns may go only around each plant's up axis: the orientation changes, yet the
    // same check has to hold.
    loaded.plants->randomize(1);
    EXPECT_NE(loaded.plants->plants(1)[5].orientation, before);
    check(loaded);
}

TYPED_TEST(MeadowOfKind, ComesBackFromItsFile) {
    PlantKit kit;
    Field<TypeParam> field(kit, 6, describeRoof());
    field.source->entries[0].prefab = u"grass";
    field.plants->setPrefab(0, u"grass");
    field.plants->types()[1].lights.push_back({7, std::vector<ColorRGB>(field.plants->types()[1].plantCount())});
    const std::string bytes = field.save();
    const Field<TypeParam> loaded(kit, bytes);
    EXPECT_FALSE(loaded.prefabsChanged);
    EXPECT_EQ(loaded.save(), bytes);

    forEachDamagedCopy(bytes, 500, [&](const std::string& copy) {
        orNull([&] {
            auto damaged = std::make_unique<Field<TypeParam>>(kit, copy);
            // A copy that still loads goes on to the buffers and colours, where a wrong count or
            // index would be put to use.
            damaged->plants->buildBuffers();
            damaged->plants->refreshColors();
            return damaged;
        });
    });
}

// Three plants, written as a file has them, so that their vertices can be told by hand.
TEST(Meadow, GivesEachPlantVerticesAndColorsOfItsOwn) {
    PlantKit kit;
    const float half = std::sqrt(0.5f);
    const CVector3 places[] = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}};
    // No turn, a quarter turn around y and one around x. Sine and cosine of half the angle, 45
    // degrees, are both sqrt(0.5).
    const CQuat turns[] = {{0, 0, 0, 1}, {0, half, 0, half}, {half, 0, 0, half}};
    const ColorRGB colors[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};

    CMemoryWriteStream file;
    CChunkWriter writer(file);
    writer.beginChunk(0);
    writer.writeValue<CMatrix>({});
    writer.writeValue<uint32_t>(1);
    buildPointTree(places).tree.write(writer);
    writer.writeWideString(u"grass");
    writer.writeValue<uint64_t>(1);  // of an older version
    writer.writeValue<uint32_t>(3);
    for (int i = 0; i < 3; ++i) {
        writer.writeValue<CVector3>(places[i]);
        writer.writeValue<CQuat>(turns[i]);
        writer.writeValue<float>(0.25f);
    }
    writer.writeValue<CPlantType::Cell>({0, 3});
    writer.writeValue<uint32_t>(2);
    // 35 is 32 + 3, so both channels fall on entry 3 of the 32 channel colours. Each adds the same
    // colours times white, hence the doubled colour below.
    for (const uint32_t channel : {3, 35}) {
        writer.writeValue<uint32_t>(channel);
        writer.writeBlock(colors, sizeof colors);
    }
    writer.endChunk();

    CMemoryReadStream stream(file.bytes);
    CChunkReader reader(stream);
    bool prefabsChanged = false;
    CPlants<CDOTransformerBent, CDOLoopAnimator> plants(kit.geometry, reader, &prefabsChanged, nullptr);
    EXPECT_TRUE(prefabsChanged);
    plants.animator().amplitude = 1;
    plants.animator().shownPhase = 0;
    plants.buildBuffers();
    std::array<ColorRGB, 32> channelColors;
    channelColors[3] = {1, 1, 1};
    plants.updateColors(channelColors);
    plants.refreshColors();

    struct Vertex {
        CVector3 offset;
        CVector2 uv;
        CVector3 center;
    };
    struct Light {
        float angle;
        ColorRGB color;
    };
    const CPlantType& type = plants.types()[0];
    const auto& shape = type.prefab->mesh().vertices;
    const auto* vertex = static_cast<const Vertex*>(type.vertices->lock());
    const auto* light = static_cast<const Light*>(type.colorStream->lock());
    for (int plant = 0; plant < 3; ++plant) {
        for (const auto& [p, uv] : shape) {
            // The turn around y takes x to z, the one around x takes y to -z. There is no term for
            // p.z, so the shape has to be flat at z = 0.
            const CVector3 offsets[] = {{p.x, p.y, 0}, {0, p.y, p.x}, {p.x, 0, -p.y}};
            EXPECT_LT(length(vertex->offset - offsets[plant]), 1e-6f) << plant;
            EXPECT_EQ(vertex->uv, uv);
            EXPECT_EQ(vertex->center, places[plant]);
            EXPECT_EQ(light->color, colors[plant] * 2) << "both channels belong to one bit";
            // The plant's phase of 0.25 is where the sine peaks, so the swing is the whole
            // amplitude of 1, and the stream holds the sine of half that angle.
            EXPECT_FLOAT_EQ(light->angle, std::sin(0.5f)) << "a quarter of the way is the farthest";
            ++vertex;
            ++light;
        }
    }
    type.vertices->unlock();
    type.colorStream->unlock();
}

// A file of some bytes says that it holds ten million plants.
TEST(Meadow, TakesMemoryForPlantsThatAreThere) {
    PlantKit kit;
    CMemoryWriteStream file;
    CChunkWriter writer(file);
    writer.beginChunk(0);
    writer.writeValue<CMatrix>({});
    writer.writeValue<uint32_t>(1);
    CABTree().write(writer);
    writer.writeWideString(u"");
    writer.writeValue<uint32_t>(10'000'000);
    // The chunk's size stands 4 bytes into the file and ends its header of 8 bytes. UINT32_MAX - 8
    // is the longest size whose end still fits into 32 bits, so the chunk itself seems to have
    // room for all the plants.
    constexpr uint32_t chunkSizePlace = 4, longest = UINT32_MAX - 8;
    std::memcpy(&file.bytes[chunkSizePlace], &longest, sizeof longest);
    const long before = peakMemory();
    // The extra parentheses keep the comma between the template arguments from splitting the
    // macro's argument.
    EXPECT_THROW((Field<CPlants<CDOTransformerBent, CDOLoopAnimator>>(kit, file.bytes)), read_error);
    EXPECT_LT(peakMemory() - before, 100'000);
}

// Plants of three megabytes each. Those of the second kind would just fit into a gigabyte, were they alone.
TEST(Meadow, HasOneLimitForAllKindsOfItsPlants) {
    PlantKit kit;
    CMemoryWriteStream prefab;
    CChunkWriter writer(prefab);
    writer.writeValue<PrefabKind>(PrefabKind::primitive);
    writer.beginChunk(0);
    writer.writeValue<uint64_t>(1);
    // A vertex takes 32 bytes and its light 16, so a plant of 60'000 vertices takes 2'880'000. 372
    // of them make 1'071'360'000, just below the 1'073'741'824 of a gigabyte; the single plant of
    // the first kind lifts the sum to 1'074'240'000.
    writeTexturedMesh(writer, {std::vector<TexturedMesh::Vertex>(60'000), {{0, 1, 2}}});
    writer.writeValue<uint64_t>(0);  // no texture
    writer.writeValue<CAabb3D>({});
    writer.writeValue<CObb3D>({});
    writer.writeValue<CSphere3D>({});
    writer.endChunk();
    kit.host.write("prefab/tree", prefab.bytes);

    Field<CPlants<CDOTransformerBent, CDOLoopAnimator>> field(kit, 4, describeRoof());
    auto& [source, plants, prefabsChanged] = field;
    const DensitySample place = {{}, {0, 1, 0}};
    plants->generate({{1, {place}}, {2, std::vector(372, place)}}, *source);
    for (const uint32_t type : {0, 1}) plants->setPrefab(type, u"tree");
    plants->buildBuffers();
    EXPECT_TRUE(plants->types()[0].vertices);
    EXPECT_FALSE(plants->types()[1].vertices);
}

TEST(Meadow, RepeatsItsPicture) {
    PlantKit kit;
    const std::string roof = describeRoof();
    CMemoryReadStream description(roof);
    CMatrix world;
    CImportData source(description, &world);
    const WText picture = paintPicture(kit.core, 8, meadowColor);
    const auto scan = [&] { return scanTextureOverMesh(kit.core, picture.c_str(), source.mesh, &kit.sink).value(); };
    const DensitySampleMap samples = scan();
    // Whole numbers added to the coordinates lead to the same texels of a repeating picture, so no
    // plant may move.
    for (TexturedMesh::Vertex& vertex : source.mesh.vertices) vertex.uv += CVector2{-3, 5};
    const DensitySampleMap repeated = scan();
    ASSERT_EQ(samples.size(), 2u);
    EXPECT_EQ(samples.begin()->first, 0xFF00FF00);
    for (const auto& [key, places] : samples) {
        ASSERT_EQ(repeated.at(key).size(), places.size());
        for (size_t i = 0; i < places.size(); ++i)
            EXPECT_LT(length(repeated.at(key)[i].position - places[i].position), 1e-4f);
    }

    // A thousand times as many repeats each way make a million times as many texels on the same
    // roof.
    for (TexturedMesh::Vertex& vertex : source.mesh.vertices) vertex.uv = vertex.uv * 1000;
    EXPECT_FALSE(scanTextureOverMesh(kit.core, picture.c_str(), source.mesh, &kit.sink));
    EXPECT_EQ(kit.sink.lastText().find("too many plants"), 0u);
    // The coordinates are still the enlarged ones, so the failure to load has to be reported
    // rather than the number of plants.
    EXPECT_FALSE(scanTextureOverMesh(kit.core, u"/nowhere.dds", source.mesh, &kit.sink));
    EXPECT_EQ(kit.sink.lastText().find("can't load texture, reason: "), 0u);
}

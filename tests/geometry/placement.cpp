/*
 * Puts triangles one unit wide into levels made of unit-wide sectors and checks in which sectors
 * each level finds them. computePlacement gets a mesh and its matrix from getPlacementSource, the
 * RowOfSectors of a level reports the sectors that the corners fall into, and the result stays
 * with the object's CGeomEntity, where sectorsOf, isPlaced and isOutside read it. The second test
 * takes a placement through a stream and gives it to another object, where levels are found by
 * their identifiers.
 */
#include "geometry/placement.h"

#include "foundation/streams.h"
#include "host/reports.h"
#include "scene/levelinfo.h"
#include "scene/scene.h"
#include "testrooms.h"

using namespace renderer;

namespace {

// A row of sectors along x, each one unit wide. Those from `gap` on are missing, but for the last.
struct RowOfSectors final : engine::ISectorData {
    // With count 10 and gap 6 there are sectors 0 to 5 and 9.
    explicit RowOfSectors(uint32_t count, uint32_t gap) : count(count), gap(gap) {}
    // A gap at the end of the row leaves out nothing.
    explicit RowOfSectors(uint32_t count) : RowOfSectors(count, count) {}

    void* query(uint32_t) override { return nullptr; }
    // A box is given by its center and half its size, so 4 sectors reach from 0 to 4 along x.
    CAabb3D getBounds() override { return {{count / 2.0f, 0, 0}, {count / 2.0f, 1, 1}}; }
    uint32_t getSectorCount() override { return count; }
    // All numbers share one sector object, which holds no state and has no links.
    engine::ISector* getSector(uint32_t) override { return &sector; }
    uint32_t getPortalCount() override { return 0; }
    uint32_t getExteriorLinkCount() override { return 0; }
    engine::ILink* getLink(uint32_t) override { return nullptr; }
    bool saveSectorData(IWOStream*, IErrorSink*) override { return false; }
    void intersectMesh(const CObb3D&, uint32_t vertexCount, const CVector3* vertices, uint32_t, const uint32_t*,
                       IIntersectionCallback* callback) override {
        report(std::span(vertices, vertexCount), callback);
    }
    void intersectBox(const CObb3D&, IIntersectionCallback*) override {}
    void findSectorsAt(const CVector3& point, IIntersectionCallback* callback) override {
        report(std::span(&point, 1), callback);
    }
    // Looks at the points alone and not at what lies between them. That is enough for a triangle
    // one unit wide, whose corners fall into each sector that it touches along x.
    void report(std::span<const CVector3> points, IIntersectionCallback* callback) const {
        for (uint32_t sector = 0; sector < count; ++sector) {
            // The second condition lets the last sector through, so the row has a hole inside its
            // own bounds.
            if (sector >= gap && sector + 1 < count) continue;
            // The upper end is left out, so a point on a border belongs to one sector only: x = 2
            // is in sector 2, not in 1.
            const auto isIn = [&](const CVector3& point) { return point.x >= sector && point.x < sector + 1; };
            if (std::ranges::any_of(points, isIn)) callback->onSector(sector);
        }
    }

    uint32_t count, gap;
    struct WithoutLinks final : engine::ISector {
        void* query(uint32_t) override { return nullptr; }
        uint32_t getLinkCount() override { return 0; }
        uint32_t getLinkIndex(uint32_t) override { return 0; }
    } sector;
};

struct TriangleMesh final : IBaseMesh {
    void* query(uint32_t) override { return nullptr; }
    uint32_t getFaceCount() override { return 1; }
    const uint32_t* getFaces() override { return indices; }
    uint32_t getVertexCount() override { return 3; }
    const CVector3* getVertices() override { return vertices; }

    uint32_t indices[3] = {0, 1, 2};
    CVector3 vertices[3] = {{0, 0, 0}, {0, 0.5f, 0}, {1, 0, 0}};
};

// A triangle from `x` to `x` + 1.
struct Placeable final : CSimplePlaceableGeom {
    // The box is already in world space, again as center and half size, while TriangleMesh stays
    // at the origin and is moved by `world`. Both have to use the same x.
    Placeable(CScene& scene, float x) : entity(scene, {{x + 0.5f, 0.25f, 0}, {0.5f, 0.25f, 0}}) {
        world.rows[3] = {x, 0, 0};
    }

    void* query(uint32_t) override { return nullptr; }
    CGeomEntity* getEntity() override { return &entity; }
    ReleasePtr<IBaseMesh> getPlacementSource(IGeneric*, CMatrix* matrix) override {
        *matrix = world;
        return ReleasePtr<IBaseMesh>(new TriangleMesh);
    }

    CGeomEntity entity;
    CMatrix world;
};

struct PlacementKit : TestRooms {
    // Copies the numbers into a vector so that they can be compared with a list and printed.
    std::vector<uint32_t> sectorsOf(const CLevelInfo& level, const Placeable& object) {
        const auto sectors = level.sectorsOf(object.entity);
        return {sectors.begin(), sectors.end()};
    }

    ReleasePtr<CScene> scene = createScene();
    RowOfSectors hall{4}, yard{10, 6};
    // The fourth row holds the translation, so the yard covers 100 to 110 along x, far from the
    // hall at 0 to 4.
    CMatrix far{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {100, 0, 0}}};
};

using Sectors = std::vector<uint32_t>;

}  // namespace

TEST(Placement, FollowsTheMesh) {
    PlacementKit kit;
    CLevelInfo hall(*kit.scene, kit.hall, nullptr, {}, false);
    CLevelInfo yard(*kit.scene, kit.yard, nullptr, kit.far, false);
    // At 1.5 the corners are at 1.5 and 2.5, in sectors 1 and 2. At 103 they are at 3 and 4 in the
    // space of the yard. At 3.5 one corner is at 4.5, past the end of the hall, so the object is
    // in sector 3 and outside as well. At 107 they are at 7 and 8, inside the bounds of the yard
    // but in no sector.
    const struct {
        float x;
        Sectors hall, yard;
        bool isOutside;
    } cases[] = {
        {1.5f, {1, 2}, {}, false}, {103, {}, {3, 4}, false}, {3.5f, {3}, {}, true},  // it reaches out of the hall
        {107, {}, {}, true},                                                         // between the sectors of the yard
        {50, {}, {}, true},
    };
    for (const auto& [x, inHall, inYard, isOutside] : cases) {
        Placeable object(*kit.scene, x);
        object.computePlacement(nullptr);
        EXPECT_EQ(kit.sectorsOf(hall, object), inHall) << x;
        EXPECT_EQ(kit.sectorsOf(yard, object), inYard) << x;
        EXPECT_EQ(object.entity.isOutside(), isOutside) << x;

        // The next frame leaves it as it is, until somebody wants it found by its box again.
        kit.scene->updateFrame();
        EXPECT_EQ(kit.sectorsOf(hall, object), inHall) << x;
        object.resetPlacement();
        EXPECT_FALSE(object.entity.isPlaced());
    }
}

TEST(Placement, ComesBackFromItsFile) {
    PlacementKit kit;
    CLevelInfo hall(*kit.scene, kit.hall, nullptr, {}, false);
    // A placement names its level by this number, so it has to be set before the file is written.
    hall.setIdentifier(7);
    Placeable object(*kit.scene, 1.5f);
    object.computePlacement(nullptr);
    CMemoryWriteStream file;
    ASSERT_TRUE(object.writePlacement(&file, nullptr));

    const auto load = [&](const std::string& bytes, IErrorSink* sink = nullptr) {
        CMemoryReadStream stream(bytes);
        return ReleasePtr<IPlacementInfo>(object.readPlacement(&stream, sink));
    };
    // At 50 this object is in neither level, so sectors 1 and 2 can only come from the file.
    Placeable other(*kit.scene, 50);
    other.setPlacement(load(file.bytes).get());
    EXPECT_EQ(kit.sectorsOf(hall, other), (Sectors{1, 2}));
    EXPECT_TRUE(other.entity.isPlaced() && !other.entity.isOutside());

    // The level has been built anew, or is another one.
    const auto loaded = load(file.bytes);
    // Of the stored sectors 1 and 2 this level has only 1, and the number out of range has to be
    // dropped.
    RowOfSectors small(2);
    CLevelInfo rebuilt(*kit.scene, small, nullptr, kit.far, false);
    // The hall gives up 7 before the other level takes it, so that no two levels share an
    // identifier. The placement was read earlier, so the level is looked up in setPlacement and
    // not while reading.
    hall.setIdentifier(8);
    rebuilt.setIdentifier(7);
    other.setPlacement(loaded.get());
    EXPECT_EQ(kit.sectorsOf(hall, other), Sectors());
    EXPECT_EQ(kit.sectorsOf(rebuilt, other), Sectors{1});
    EXPECT_TRUE(other.entity.isPlaced());
    // Now no level is called 7 and nothing of the placement can be used.
    rebuilt.setIdentifier(9);
    other.setPlacement(loaded.get());
    EXPECT_FALSE(other.entity.isPlaced()) << "or it would be seen from nowhere";

    host::ErrorSink sink;
    std::string damaged = file.bytes;
    damaged[8] = 2;  // neither inside nor outside
    EXPECT_FALSE(load(damaged, &sink));
    EXPECT_FALSE(load(file.bytes.substr(0, file.bytes.size() - 2), &sink));
    // One text for each of the two failed loads, with nothing reported twice.
    EXPECT_EQ(sink.texts, std::vector<WText>(2, u"read error"));
}

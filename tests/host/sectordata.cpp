#include "host/sectordata.h"

#include "damage.h"
#include "foundation/math.h"
#include "host/owned.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

using Sectors = ReleasePtr<engine::ISectorData>;

struct Answers final : engine::ISectorData::IIntersectionCallback {
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    bool onSector(uint32_t sector) override {
        sectors.push_back(sector);
        return false;
    }
    std::vector<uint32_t> sectors;
};

class MemoryStream final : public IReadStream, public IWOStream {
public:
    void* query(uint32_t) override { return nullptr; }
    bool write(const void* data, uint32_t size) override {
        bytes.append(static_cast<const char*>(data), size);
        return true;
    }
    uint32_t read(void* buffer, uint32_t size, bool* error) override {
        *error = false;
        return read(buffer, size);
    }
    uint32_t read(void* buffer, uint32_t size) override {
        const uint32_t delivered = std::min<uint32_t>(size, bytes.size() - position);
        std::memcpy(buffer, bytes.data() + position, delivered);
        position += delivered;
        return delivered;
    }
    bool skip(int32_t) override { return false; }
    uint32_t tell() override { return position; }

    std::string bytes;
    uint32_t position = 0;
};

// The yard lies behind the hall, open to the sky.
constexpr const char* house = R"(<Rooms>
        <Room name="kitchen" from="0, 0, 0" to="4, 3, 5"/>
        <Room name="hall" from="10, 3, 5" to="4, 0, 0"/>
        <Room name="yard" from="4, 0, 5" to="10, 4, 8"/>
        <Opening rooms="kitchen, hall" from="3.9, 0, 1.5" to="4.1, 2, 2.5"/>
        <Opening rooms="hall, yard"/>
        <Opening rooms="kitchen" from="0, 1, 2" to="0, 2, 4"/>
        <Opening rooms="yard"/>
    </Rooms>)";
constexpr uint32_t kitchen = 0, hall = 1, yard = 2;

// The space from 0 to 2 along each axis.
const CAabb3D room{{1, 1, 1}, {1, 1, 1}};

}  // namespace

TEST(SectorData, ReportsWhatTouchesTheLevel) {
    const Sectors sectors(host::createSectorData(host::RoomPlan::single(room)));
    const float s = std::sqrt(0.5f);
    const CObb3D turned{{}, {1, 1, 0.1f}, {{s, s, 0}, {-s, s, 0}, {0, 0, 1}}};
    const auto turnedAt = [&](float x, float y) {
        CObb3D box = turned;
        box.center = {x, y, 1};
        return box;
    };
    const struct {
        CObb3D box;
        size_t sectors;
    } boxes[] = {
        {{{1, 1, 1}, {0.1f, 0.1f, 0.1f}}, 1},  // inside
        {{{1, 1, 1}, {9, 9, 9}}, 1},           // around it
        {{{3, 1, 1}, {0.9f, 1, 1}}, 0},        // beside it
        {{{3, 1, 1}, {1.1f, 1, 1}}, 1},
        {turnedAt(3.3f, 1), 1},  // a corner of the turned box reaches in
        {turnedAt(3.5f, 1), 0},
        {turnedAt(2.6f, 2.6f), 1},  // its face is near the level's edge
        {turnedAt(2.8f, 2.8f), 0},  // here only the turned box's own axis shows the gap
    };
    for (const auto& [box, expected] : boxes) {
        Answers answers;
        sectors->intersectBox(box, &answers);
        EXPECT_EQ(answers.sectors.size(), expected) << box.center.x << ", " << box.center.y;
    }

    for (const auto& [point, expected] : {std::pair(CVector3{2, 2, 0}, 1u), std::pair(CVector3{1, 1, 2.01f}, 0u)}) {
        Answers answers;
        sectors->findSectorsAt(point, &answers);
        EXPECT_EQ(answers.sectors.size(), expected);
    }
}

TEST(SectorData, TestsTheMeshItselfAndNotItsBox) {
    const Sectors sectors(host::createSectorData(host::RoomPlan::single(room)));
    const CObb3D around{{1, 1, 1}, {9, 9, 9}};
    const uint32_t indices[] = {0, 1, 2, 0, 1, 2};
    const struct {
        CVector3 corners[3];
        size_t sectors;
    } triangles[] = {
        {{{-9, -9, 1}, {9, -9, 1}, {1, 9, 1}}, 1},           // cuts through, all corners outside
        {{{4.2f, 0, 1}, {0, 4.2f, 1}, {4.2f, 4.2f, 1}}, 0},  // passes the corner, and its box overlaps
        {{{4, 0, 0}, {0, 4, 0}, {0, 0, 9}}, 1},
        {{{7, 0, 0}, {0, 7, 0}, {0, 0, 7}}, 0},  // in front of a corner: only its plane shows the gap
    };
    for (const auto& [corners, expected] : triangles) {
        Answers answers;
        sectors->intersectMesh(around, 3, corners, 2, indices, &answers);
        EXPECT_EQ(answers.sectors.size(), expected) << corners[0].x;
    }
}

TEST(SectorData, FillsTheLevelThatItIsBuiltFrom) {
    const CVector3 positions[] = {{0, 0, 0}, {4, 0, 0}, {0, 2, 6}, {99, 99, 99}};
    const uint32_t indices[] = {0, 1, 2, 2, 1, 0};
    uint32_t faceSectors[] = {7, 7};
    engine::SectorBuild build{4, positions, 1, indices, 1, 0, nullptr, faceSectors};
    const Sectors sectors(host::buildSectorData(build, nullptr, nullptr));
    ASSERT_TRUE(sectors);
    EXPECT_EQ(sectors->getBounds(), (CAabb3D{{2, 1, 3}, {2, 1, 3}}));
    EXPECT_EQ(faceSectors[0] + faceSectors[1], 0u);
    EXPECT_EQ(sectors->getSectorCount(), 1u);

    WText error;
    CSafeStringW safe(error);
    build.vertexCount = 2;
    EXPECT_FALSE(Sectors(host::buildSectorData(build, nullptr, &safe)));
    EXPECT_EQ(error, u"a face of the level has no such vertex");
}

TEST(SectorData, DividesLevelsIntoRooms) {
    const host::RoomPlan plan = host::RoomPlan::read(house);
    const Sectors sectors(host::createSectorData(plan));
    EXPECT_EQ(sectors->getBounds(), (CAabb3D{{5, 2, 4}, {5, 2, 4}}));
    ASSERT_EQ(sectors->getPortalCount(), 2u);
    ASSERT_EQ(sectors->getExteriorLinkCount(), 2u);

    // A door of the thickness of the wall, and a wall that is not there.
    const struct {
        uint32_t sides[2];
        CVector3 center;
        CVector2 halfSizes;
    } portals[] = {{{hall, kitchen}, {4, 1, 2}, {1, 0.5f}}, {{yard, hall}, {7, 1.5f, 5}, {3, 1.5f}}};
    for (uint32_t i = 0; i < 2; ++i) {
        auto& portal = static_cast<engine::IPortal&>(*sectors->getLink(i));
        EXPECT_EQ(portal.getSectorOnSide(0), portals[i].sides[0]);
        EXPECT_EQ(portal.getSectorOnSide(1), portals[i].sides[1]);
        EXPECT_EQ(portal.getCenter(), portals[i].center);
        EXPECT_EQ(portal.getHalfSizes(), portals[i].halfSizes);
        CVector3 u, v, corner;
        portal.getAxes(&u, &v);
        EXPECT_GT(dot(cross(u, v), plan.rooms[portals[i].sides[0]].center - portal.getCenter()), 0);
        portal.getPortalPoint(&corner, 0);
        EXPECT_EQ(corner, portal.getCenter() + u * portal.getHalfSizes().x + v * portal.getHalfSizes().y);
    }
    auto& window = static_cast<engine::IExteriorLink&>(*sectors->getLink(2));
    EXPECT_EQ(window.getInnerSector(), kitchen);
    EXPECT_EQ(window.getBox(), (CObb3D{{0, 1.5f, 3}, {0, 0.5f, 1}}));
    EXPECT_EQ(static_cast<engine::IExteriorLink&>(*sectors->getLink(3)).getBox(), (CObb3D{{7, 2, 6.5f}, {3, 2, 1.5f}}));
    for (const auto& [sector, links] : {std::pair(kitchen, std::vector{0u, 2u}), {hall, {0, 1}}, {yard, {1, 3}}}) {
        engine::ISector& room = *sectors->getSector(sector);
        ASSERT_EQ(room.getLinkCount(), links.size());
        for (uint32_t i = 0; i < links.size(); ++i) EXPECT_EQ(room.getLinkIndex(i), links[i]);
    }

    for (const auto& [point, expected] : {std::pair(CVector3{1, 1, 1}, std::vector{kitchen}),
                                          {{4, 1, 1}, {kitchen, hall}},  // in the door
                                          {{1, 1, 7}, {}}}) {            // beside the yard
        Answers answers;
        sectors->findSectorsAt(point, &answers);
        EXPECT_EQ(answers.sectors, expected) << point.x;
    }
}

TEST(SectorData, GivesEachFaceToTheRoomThatItIsNextTo) {
    const CVector3 positions[] = {{0.1f, 1, 1}, {1, 1, 1}, {1, 2, 1}, {9, -0.1f, 4}, {9.5f, -0.1f, 4}, {9, -0.1f, 3}};
    const uint32_t indices[] = {3, 4, 5, 0, 1, 2};
    uint32_t faceSectors[] = {7, 7};
    const engine::SectorBuild build{6, positions, 1, indices, 1, 0, nullptr, faceSectors};
    const host::RoomPlan plan = host::RoomPlan::read(house);
    EXPECT_TRUE(Sectors(host::buildSectorData(build, &plan, nullptr)));
    EXPECT_EQ(faceSectors[0], hall);
    EXPECT_EQ(faceSectors[1], kitchen);
}

TEST(SectorData, TellsWhatIsWrongWithAPlan) {
    const std::string rooms = R"(<Rooms><Room name="a" from="0, 0, 0" to="1, 1, 1"/>
                                        <Room name="b" from="1, 0, 0" to="2, 1, 1"/>
                                        <Room name="far" from="5, 0, 0" to="6, 1, 1"/>)";
    for (const auto& [element, reason] : {
             std::pair(R"(<Room name="c" from="0, 0, 0"/>)",
                       R"(room 'c' needs its corners, from="x, y, z" to="x, y, z")"),
             std::pair(R"(<Room name="a" from="0, 0, 0" to="1, 1, 1"/>)", "there are two rooms with the name 'a'"),
             std::pair(R"(<Opening rooms="a, d"/>)", "an opening leads to 'd', which is no room"),
             std::pair(R"(<Opening rooms="a, far"/>)", "the rooms 'a, far' do not touch"),
             std::pair(R"(<Opening rooms="a, b" from="1, 2, 0" to="1, 3, 1"/>)",
                       "the opening between 'a, b' does not lie in their common wall"),
             std::pair(R"(<Opening rooms="a" from="3, 0, 0" to="3, 1, 1"/>)", "the opening lies outside of 'a'"),
         }) {
        try {
            host::RoomPlan::read(rooms + element + "</Rooms>");
            ADD_FAILURE() << element;
        } catch (const std::runtime_error& error) {
            EXPECT_STREQ(error.what(), reason);
        }
    }
}

TEST(SectorData, ComesBackFromAStream) {
    const Sectors saved(host::createSectorData(host::RoomPlan::read(house)));
    MemoryStream stream;
    EXPECT_TRUE(saved->saveSectorData(&stream, nullptr));
    stream.bytes += "what follows in the file";
    const Sectors sectors(host::loadSectorData(&stream, nullptr));
    ASSERT_TRUE(sectors);
    EXPECT_EQ(stream.bytes.substr(stream.position), "what follows in the file");
    MemoryStream again;
    EXPECT_TRUE(sectors->saveSectorData(&again, nullptr));
    const std::string good = stream.bytes.substr(0, stream.position);
    EXPECT_EQ(again.bytes, good);

    forEachDamagedCopy(good, 2000, [](const std::string& bytes) {
        WText error;
        CSafeStringW safe(error);
        MemoryStream damaged;
        damaged.bytes = bytes;
        const Sectors survivor(host::loadSectorData(&damaged, &safe));
        if (!survivor) {
            EXPECT_EQ(error, u"the level's sectors can't be read");
            return;
        }
        Answers answers;
        survivor->findSectorsAt({}, &answers);
        for (uint32_t i = 0; i < survivor->getPortalCount(); ++i) {
            auto& portal = static_cast<engine::IPortal&>(*survivor->getLink(i));
            EXPECT_TRUE(survivor->getSector(portal.getSectorOnSide(0)) &&
                        survivor->getSector(portal.getSectorOnSide(1)));
        }
    });
}

/*
 * Tests the sector data that the host builds: which rooms a box, a mesh or a point touches, how
 * portals join rooms, and where exterior links lead out. Sectors come from a plan of rooms, from a
 * mesh with portals, or from a stream. Mesh and its child House gather vertices, faces and
 * portals; build() hands them over and keeps the error and the room of each face for the tests to
 * compare. Answers collects what the queries report, and MemoryStream carries saved bytes back to
 * the loader.
 */
#include "host/sectordata.h"

#include "damage.h"
#include "foundation/math.h"
#include "foundation/text.h"
#include "foundation/types.h"
#include "host/owned.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <optional>

namespace {

using Sectors = ReleasePtr<engine::ISectorData>;

// Collects the sectors that a query reports, in the order in which they come. It returns false
// from onSector so that the search goes on: a point between two rooms has to yield both. Take a
// new one for each query, since the list is not emptied.
struct Answers final : engine::ISectorData::IIntersectionCallback {
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    bool onSector(uint32_t sector) override {
        sectors.push_back(sector);
        return false;
    }
    std::vector<uint32_t> sectors;
};

// One buffer for both directions: writing appends at the end whatever the position is, and reading
// moves the position alone. So what was saved can be read from the start without rewinding.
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
        // Near the end this delivers less than was asked for, and at the end 0, without an error.
        // The position never passes the size by reading, which keeps the subtraction from wrapping
        // around.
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
// Rooms are numbered in the order in which the plan names them, so these follow the Room elements
// above.
constexpr uint32_t kitchen = 0, hall = 1, yard = 2;

// The space from 0 to 2 along each axis.
const CAabb3D room{{1, 1, 1}, {1, 1, 1}};

// Walls, floors and roofs as boxes that one sees from outside, and rooms as boxes that one sees from inside.
struct Mesh {
    // Adds the sides in the order +x, +y, +z, -x, -y, -z, with six indices for each. Tests that
    // take out a wall or a ceiling count on this order.
    void addBox(const CVector3& from, const CVector3& to, bool fromInside = false) {
        constexpr CVector3 axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
        const auto& [center, extents] = aabbFromBounds({from, to});
        for (int side = 0; side < 6; ++side) {
            // Taking the axes in cyclic order makes the cross product of u and v point along the
            // side's axis. For side 5, axis is 2, u runs along x and v along -y, which gives -z,
            // the outward direction.
            const size_t axis = side % 3, across = (axis + 1) % 3, last = (axis + 2) % 3;
            const float sign = side < 3 ? 1.f : -1.f;
            const CVector3 middle = center + axes[axis] * (sign * extents[axis]), u = axes[across] * extents[across];
            // The sign of v alone decides which way the rectangle faces; fromInside flips it, and
            // with it the winding of both triangles.
            const CVector3 v = axes[last] * (fromInside ? -sign * extents[last] : sign * extents[last]);
            addRectangle({middle - u - v, middle + u - v, middle + u + v, middle - u + v});
        }
    }
    // Each rectangle brings its own four vertices, so neighbours share places but no indices. Two
    // faces follow, and both turn the same way around as the corners do.
    void addRectangle(const std::array<CVector3, 4>& corners) {
        const auto first = static_cast<uint32_t>(positions.size());
        positions.insert(positions.end(), corners.begin(), corners.end());
        for (const uint32_t corner : {0, 1, 2, 0, 2, 3}) indices.push_back(first + corner);
    }
    void addPortal(const std::vector<CVector3>& corners) { portals.push_back(corners); }

    // Can be called again after a change to the mesh. The result is null when the level can't be
    // divided; then error and errorPlace tell why and where.
    Sectors build() {
        std::vector<engine::SectorBuild::Portal> openings;
        // These entries point into the portals' own vectors, so portals must stay unchanged until
        // the sectors are built.
        for (const auto& portal : portals) openings.push_back({static_cast<uint32_t>(portal.size()), portal.data()});
        const auto faceCount = static_cast<uint32_t>(indices.size() / 3);
        // The builder writes one sector per face here, outer faces included, so the room for them
        // has to be there before the call.
        faceSectors.resize(faceCount);
        // The two wrappers let the builder write into the members error and errorPlace.
        CSafeStringW text(error);
        CSafeOptional<CVector3> place(errorPlace);
        return Sectors(host::buildSectorData({.vertexCount = static_cast<uint32_t>(positions.size()),
                                              .positions = positions.data(),
                                              .levelFaceCount = faceCount - outFaceCount,
                                              .indices = indices.data(),
                                              .outFaceCount = outFaceCount,
                                              .portalCount = static_cast<uint32_t>(openings.size()),
                                              .portals = openings.data(),
                                              .faceSectors = faceSectors.data()},
                                             nullptr, &text, &place));
    }

    std::vector<CVector3> positions;
    std::vector<uint32_t> indices;
    uint32_t outFaceCount = 0;
    std::vector<std::vector<CVector3>> portals;
    std::vector<uint32_t> faceSectors;
    WText error;
    std::optional<CVector3> errorPlace;
};

// A kitchen (x from 0 to 4) and a hall (4.3 to 10) with a door between them, and a window from the hall to the outside.
struct House : Mesh {
    // The rooms reach from 0 to 10, 0 to 3 and 0 to 5, with walls 0.3 thick around them. Between
    // the boxes at x = 4 a gap is left for the door, from 0 to 2 in height and from 1.5 to 2.5 in
    // z.
    House() {
        addBox({-0.3f, 0, -0.3f}, {0, 3, 5.3f});
        addBox({4, 0, 0}, {4.3f, 3, 1.5f});  // beside the door, over it, and on its other side
        addBox({4, 2, 1.5f}, {4.3f, 3, 2.5f});
        addBox({4, 0, 2.5f}, {4.3f, 3, 5});
        addBox({10, 0, -0.3f}, {10.3f, 3, 2});  // the same for the window
        addBox({10, 0, 2}, {10.3f, 1, 4});
        addBox({10, 2, 2}, {10.3f, 3, 4});
        addBox({10, 0, 4}, {10.3f, 3, 5.3f});
        // The long walls, the floor and the roof are cut at 4.15, in the middle of the wall
        // between the rooms, where the door's portal stands. A face that ran on from the kitchen
        // to the hall would belong to two rooms, and the build would refuse it.
        for (const auto& [from, to] : {std::pair(0.f, 4.15f), {4.15f, 10.f}}) {
            addBox({from, 0, -0.3f}, {to, 3, 0});
            addBox({from, 0, 5}, {to, 3, 5.3f});
            addBox({from, -0.3f, -0.3f}, {to, 0, 5.3f});
            addBox({from, 3, -0.3f}, {to, 3.3f, 5.3f});
        }
    }
    // The portal reaches 0.1 into the wall and the floor on each side of the doorway, so no gap is
    // left around it. That makes it 2.2 by 1.2, with its center at (4.15, 1, 2).
    void addDoor() {
        addPortal({{4.15f, -0.1f, 1.4f}, {4.15f, 2.1f, 1.4f}, {4.15f, 2.1f, 2.6f}, {4.15f, -0.1f, 2.6f}});
    }
    // An arch: what counts is the rectangle around it.
    void addWindow() {
        // The corners span 0.9 to 2.2 in height and 1.9 to 4.1 in z, which gives a rectangle with
        // its center at (10.15, 1.55, 3) and half sizes of 1.1 and 0.65.
        addPortal({{10.15f, 0.9f, 1.9f},
                   {10.15f, 0.9f, 4.1f},
                   {10.15f, 2.1f, 4.1f},
                   {10.15f, 2.2f, 3},
                   {10.15f, 2.1f, 1.9f}});
    }
};

std::vector<uint32_t> sectorsAt(engine::ISectorData& sectors, const CVector3& place) {
    Answers answers;
    sectors.findSectorsAt(place, &answers);
    return answers.sectors;
}

}  // namespace

TEST(SectorData, ReportsWhatTouchesTheLevel) {
    const Sectors sectors(host::createSectorData(host::RoomPlan::single(room)));
    const float s = std::sqrt(0.5f);
    // Turned by 45 degrees around z. Its corners therefore reach 1.414 from its center along x and
    // y, but its faces are just 1 away.
    const CObb3D turned{{}, {1, 1, 0.1f}, {{s, s, 0}, {-s, s, 0}, {0, 0, 1}}};
    const auto turnedAt = [&](float x, float y) {
        CObb3D box = turned;
        box.center = {x, y, 1};
        return box;
    };
    // At x = 3.3 the corner comes to 1.886, inside the level's edge at 2; at 3.5 it stops at
    // 2.086. At (2.8, 2.8) both world axes still overlap, from 1.386 on, but along the diagonal
    // the box starts at 2.96 and the level ends at 2.828.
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

    // The border belongs to the room: an edge at (2, 2, 0) counts as inside.
    for (const auto& [point, expected] : {std::pair(CVector3{2, 2, 0}, 1u), std::pair(CVector3{1, 1, 2.01f}, 0u)}) {
        Answers answers;
        sectors->findSectorsAt(point, &answers);
        EXPECT_EQ(answers.sectors.size(), expected);
    }
}

TEST(SectorData, TestsTheMeshItselfAndNotItsBox) {
    const Sectors sectors(host::createSectorData(host::RoomPlan::single(room)));
    // This box holds the whole room, so a miss below is due to the triangles alone.
    const CObb3D around{{1, 1, 1}, {9, 9, 9}};
    // The same triangle twice: a sector that several faces touch is still reported once.
    const uint32_t indices[] = {0, 1, 2, 0, 1, 2};
    // The room's far corner lies at x + y = 4 and x + y + z = 6. The second triangle starts at x +
    // y = 4.2, and the last one lies in the plane where the sum is 7, so both miss it by a little.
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

TEST(SectorData, IsOneRoomWithoutPortals) {
    House house;
    const Sectors sectors = house.build();
    ASSERT_TRUE(sectors);
    // With its walls the house is 10.6 by 3.6 by 5.6, and these are the halves.
    EXPECT_NEAR(length(sectors->getBounds().extents - CVector3{5.3f, 1.8f, 2.8f}), 0, 1e-5f);
    EXPECT_EQ(sectors->getSectorCount(), 1u);
    EXPECT_EQ(std::ranges::count(house.faceSectors, 0u), house.faceSectors.size());
    // The last face now names a vertex past the end, which has to be refused before anyone reads
    // it.
    house.positions.pop_back();
    EXPECT_FALSE(house.build());
    EXPECT_EQ(house.error, u"a face of the level has no such vertex");
}

TEST(SectorData, FindsTheRoomsBetweenWallsAndPortals) {
    House house;
    house.addDoor();
    house.addWindow();
    const Sectors sectors = house.build();
    ASSERT_TRUE(sectors) << wideToUtf8(house.error);
    ASSERT_EQ(sectors->getSectorCount(), 3u);
    // One place in each room. The numbers of rooms that were found in a mesh are not fixed, so the
    // test asks for them at these places.
    const CVector3 inKitchen = {1, 1, 1}, inHall = {9, 0.5f, 3}, onRoof = {5, 3.4f, 2};
    const auto theOneAt = [&](const CVector3& place) {
        const std::vector<uint32_t> found = sectorsAt(*sectors, place);
        EXPECT_EQ(found.size(), 1u) << place.x;
        // An expectation does not stop the lambda, so at() is needed here: it throws if nothing
        // was found, where [] would read past the end.
        return found.at(0);
    };
    const uint32_t kitchen = theOneAt(inKitchen), hall = theOneAt(inHall), outside = theOneAt(onRoof);
    EXPECT_EQ(kitchen + hall + outside, 3u);
    // In corners, and close to walls.
    for (const CVector3& place : {CVector3{0.01f, 0.01f, 0.01f}, {3.99f, 2.99f, 4.99f}, {4.01f, 1, 2}})
        EXPECT_TRUE(std::ranges::count(sectorsAt(*sectors, place), kitchen)) << place.x;

    ASSERT_EQ(sectors->getPortalCount(), 2u);
    // The first of the two rooms is the one that holds the point within, which lets the loop tell
    // which side is which.
    const struct {
        uint32_t rooms[2];
        CVector3 center, within;
        CVector2 halfSizes;
    } portals[] = {{{kitchen, hall}, {4.15f, 1, 2}, inKitchen, {1.1f, 0.6f}},
                   {{hall, outside}, {10.15f, 1.55f, 3}, inHall, {1.1f, 0.65f}}};
    for (uint32_t i = 0; i < 2; ++i) {
        auto& portal = static_cast<engine::IPortal&>(*sectors->getLink(i));
        EXPECT_NEAR(length(portal.getCenter() - portals[i].center), 0, 1e-4f);
        const auto [width, height] = portal.getHalfSizes();
        // A portal may take either direction as its width, so the larger half size is compared
        // with the larger one.
        EXPECT_NEAR(std::max(width, height), portals[i].halfSizes.x, 1e-4f);
        EXPECT_NEAR(std::min(width, height), portals[i].halfSizes.y, 1e-4f);
        CVector3 u, v;
        portal.getAxes(&u, &v);
        // Side 0 is the one that the cross product of u and v points to. The builder may choose
        // either direction: if the door's axes point to the kitchen, side 0 has to be the kitchen,
        // and otherwise the hall.
        const bool isAhead = dot(cross(u, v), portals[i].within - portal.getCenter()) > 0;
        EXPECT_EQ(portal.getSectorOnSide(0), portals[i].rooms[isAhead ? 0 : 1]);
        EXPECT_EQ(portal.getSectorOnSide(1), portals[i].rooms[isAhead ? 1 : 0]);
    }
    // All around the house one sees the world, and into it from there.
    ASSERT_EQ(sectors->getExteriorLinkCount(), 1u);
    // Links number the portals first and the exterior links after them, so with two portals this
    // one is number 2.
    EXPECT_EQ(static_cast<engine::IExteriorLink&>(*sectors->getLink(2)).getInnerSector(), outside);

    for (size_t face = 0; face < house.faceSectors.size(); ++face) {
        const uint32_t* const corners = &house.indices[face * 3];
        const CVector3 &a = house.positions[corners[0]], &b = house.positions[corners[1]],
                       &c = house.positions[corners[2]];
        // A point 0.15 in front of the middle of the face, on the side from which one sees it.
        const CVector3 before = (a + b + c) / 3 + normalizeVector3(cross(b - a, c - a)) * 0.15f;
        // How far the point lies beyond the inside of the house on each axis; it is inside where
        // all three are negative.
        const CVector3 distance = absolute(before - CVector3{5, 1.5f, 2.5f}) - CVector3{5, 1.5f, 2.5f};
        const bool isInside = distance.x < 0 && distance.y < 0 && distance.z < 0;
        // Faces that line the doorway lie close to the portal and are left out. The walls' outer
        // sides are 0.3 beyond the rooms, so their points come to 0.45 and pass the limit of 0.35
        // below. What lies between, such as faces within the walls or around the window, is not
        // checked.
        if (isInside && std::abs(before.x - 4.15f) > 0.2f) {
            EXPECT_EQ(house.faceSectors[face], before.x < 4.15f ? kitchen : hall)
                << before.x << ", " << before.y << ", " << before.z;
        } else if (distance.x > 0.35f || distance.y > 0.35f || distance.z > 0.35f) {
            EXPECT_EQ(house.faceSectors[face], outside) << before.x << ", " << before.y << ", " << before.z;
        }
    }
}

// Wherever a portal lies between the points that the host looks at, or on them, as the first one does.
TEST(SectorData, JoinsTheRoomsOnBothSidesOfAPortal) {
    constexpr float ends[] = {0, 4.062f, 8, 12};
    Mesh mesh;
    for (int room = 0; room < 3; ++room) {
        mesh.addBox({0, 0, ends[room]}, {6, 3, ends[room + 1]}, true);
        // The 36 indices of the box just added, six for each side.
        const auto sides = mesh.indices.end() - 6 * 6;
        // Opens the wall towards the room before, which is side 5, and then side 2 towards the
        // next one. The later side has to go first: erasing side 2 would shift side 5 and make its
        // place wrong.
        if (room > 0) mesh.indices.erase(sides + 5 * 6, sides + 6 * 6);
        if (room < 2) mesh.indices.erase(sides + 2 * 6, sides + 3 * 6);
    }
    // These portals are all that parts the rooms now. They reach 0.1 past the walls on each edge.
    for (const float z : {ends[1], ends[2]})
        mesh.addPortal({{-0.1f, -0.1f, z}, {6.1f, -0.1f, z}, {6.1f, 3.1f, z}, {-0.1f, 3.1f, z}});
    const Sectors sectors = mesh.build();
    ASSERT_TRUE(sectors) << wideToUtf8(mesh.error);
    EXPECT_EQ(sectors->getSectorCount(), 3u);
    for (uint32_t i = 0; i < 2; ++i) {
        auto& portal = static_cast<engine::IPortal&>(*sectors->getLink(i));
        std::vector<uint32_t> sides = {portal.getSectorOnSide(0), portal.getSectorOnSide(1)};
        std::ranges::sort(sides);
        // The rooms before and behind portal i, looked up 2 beyond where each starts: at z = 2 and
        // 6.062 for the first portal. Both lists are sorted because the order of a portal's sides
        // is not fixed.
        std::vector<uint32_t> rooms = sectorsAt(*sectors, {3, 1, ends[i] + 2});
        rooms.push_back(sectorsAt(*sectors, {3, 1, ends[i + 1] + 2}).at(0));
        std::ranges::sort(rooms);
        EXPECT_EQ(sides, rooms);
    }
}

// Of rooms that one sees from inside alone. The first one is a yard without a ceiling, which outer faces close.
TEST(SectorData, LeadsOutThroughOuterFaces) {
    Mesh mesh;
    mesh.addBox({0, 0, 0}, {6, 3, 6}, true);
    mesh.addBox({0, 0, 6}, {6, 3, 9}, true);
    // The ceiling's two faces go to the end.
    const auto ceiling = mesh.indices.begin() + 3 * 2 * 1;
    // Outer faces are the last ones in the index list. The ceiling is side 1 of the first box, and
    // rotating moves its six indices there while the others keep their order.
    std::rotate(ceiling, ceiling + 6, mesh.indices.end());
    mesh.outFaceCount = 2;
    const Sectors sectors = mesh.build();
    ASSERT_TRUE(sectors);
    EXPECT_EQ(sectors->getSectorCount(), 1u) << "nothing leads into the other one";
    EXPECT_EQ(sectors->getPortalCount(), 0u);
    ASSERT_EQ(sectors->getExteriorLinkCount(), 1u);
    // With no portals the exterior link is number 0. Its box covers the opening of 6 by 6 and is 1
    // deep, half of it on either side of the ceiling's plane at y = 3.
    const CObb3D box = static_cast<engine::IExteriorLink&>(*sectors->getLink(0)).getBox();
    EXPECT_NEAR(length(box.center - CVector3{3, 3, 3}), 0, 1e-4f);
    EXPECT_NEAR(length(box.extents - CVector3{3, 3, 0.5f}), 0, 1e-4f) << "also for who has hardly left";
    EXPECT_EQ(sectorsAt(*sectors, {3, 4, 3}).size(), 0u);
}

TEST(SectorData, TellsWhereALevelIsNotDivided) {
    // Each case spoils a new house in one way and names the reason and the place that have to be
    // reported, with how far off the place may be.
    const struct {
        void (*spoil)(House& house);
        const char16_t* reason;
        CVector3 place;
        float tolerance;
    } cases[] = {
        {[](House& house) {
             // A good portal goes first, so the complaint has to be about the second one. That one
             // has two corners, and the place reported is the first of them.
             house.addDoor();
             house.addPortal({{4.15f, 1, 1}, {4.15f, 1, 2}});
         },
         u"a portal has no area",
         {4.15f, 1, 1},
         0},
        {[](House& house) {
             // Stands free in the kitchen, so one can walk around it from its front to its back.
             house.addPortal({{2, 0, 2}, {3, 0, 2}, {3, 1, 2}, {2, 1, 2}});
         },
         u"a portal leads back into the same room: there is another way around it",
         {2.5f, 0.5f, 2},
         0.01f},
        {[](House& house) {
             // Lies inside the solid wall beside the door. The place expected is the middle of the
             // rectangle around the triangle, at a height of 1 and z = 3.5, and not the mean of
             // its corners.
             house.addPortal({{4.15f, 0, 3}, {4.15f, 2, 3}, {4.15f, 2, 4}});
         },
         u"a portal has no rooms on its sides",
         {4.15f, 1, 3.5f},
         0.01f},
        {[](House& house) {  // outside, through the first of the points that the host looks at
             house.addPortal({{2, 0, -0.438f}, {3, 0, -0.438f}, {3, 1, -0.438f}, {2, 1, -0.438f}});
         },
         u"a portal has no rooms on its sides",
         {2.5f, 0.5f, -0.438f},
         0.01f},
        {[](House& house) {
             // Both portals are good here, so the rooms are found first and the long face is what
             // fails: it runs from x = 1 to 8, across the door's plane at 4.15.
             house.addDoor();
             house.addWindow();
             house.addRectangle({CVector3{1, 0.2f, 3}, {1, 0.2f, 4}, {8, 0.2f, 4}, {8, 0.2f, 3}});
         },
         u"a face reaches from one room into another: cut it where the portal is",
         {2.5f, 0.2f, 3.5f},
         2.5f},
    };
    for (const auto& [spoil, reason, place, tolerance] : cases) {
        House house;
        spoil(house);
        EXPECT_FALSE(house.build());
        EXPECT_EQ(house.error, reason);
        EXPECT_LE(length(house.errorPlace.value_or(CVector3{99, 99, 99}) - place), tolerance);
    }
}

TEST(SectorData, DividesLevelsIntoRooms) {
    const host::RoomPlan plan = host::RoomPlan::read(house);
    const Sectors sectors(host::createSectorData(plan));
    EXPECT_EQ(sectors->getBounds(), (CAabb3D{{5, 2, 4}, {5, 2, 4}}));
    ASSERT_EQ(sectors->getPortalCount(), 2u);
    ASSERT_EQ(sectors->getExteriorLinkCount(), 2u);

    // A door of the thickness of the wall, and a wall that is not there.
    const struct {
        // The room that the opening names second comes first here, as it is on side 0. The second
        // opening gives no corners and so takes the whole common wall: x from 4 to 10 and, as the
        // hall is lower than the yard, y from 0 to 3.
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
        // The axes have to point into the room on side 0.
        EXPECT_GT(dot(cross(u, v), plan.spaces[portals[i].sides[0]].box.center - portal.getCenter()), 0);
        portal.getPortalPoint(&corner, 0);
        EXPECT_EQ(corner, portal.getCenter() + u * portal.getHalfSizes().x + v * portal.getHalfSizes().y);
    }
    auto& window = static_cast<engine::IExteriorLink&>(*sectors->getLink(2));
    EXPECT_EQ(window.getInnerSector(), kitchen);
    // An opening that names one room leads outside. This one is flat, since its corners share x =
    // 0; the yard's has no corners and takes the box of the whole room.
    EXPECT_EQ(window.getBox(), (CObb3D{{0, 1.5f, 3}, {0, 0.5f, 1}}));
    EXPECT_EQ(static_cast<engine::IExteriorLink&>(*sectors->getLink(3)).getBox(), (CObb3D{{7, 2, 6.5f}, {3, 2, 1.5f}}));
    // A portal is listed in both of its rooms, an exterior link in its inner room alone.
    for (const auto& [sector, links] : {std::pair(kitchen, std::vector{0u, 2u}), {hall, {0, 1}}, {yard, {1, 3}}}) {
        engine::ISector& room = *sectors->getSector(sector);
        ASSERT_EQ(room.getLinkCount(), links.size());
        for (uint32_t i = 0; i < links.size(); ++i) EXPECT_EQ(room.getLinkIndex(i), links[i]);
    }

    // Rooms include their borders, so a point on the plane x = 4 is in both neighbours. The last
    // point lies within the level's bounds but in no room.
    for (const auto& [point, expected] : {std::pair(CVector3{1, 1, 1}, std::vector{kitchen}),
                                          {{4, 1, 1}, {kitchen, hall}},  // in the door
                                          {{1, 1, 7}, {}}}) {            // beside the yard
        Answers answers;
        sectors->findSectorsAt(point, &answers);
        EXPECT_EQ(answers.sectors, expected) << point.x;
    }
}

TEST(SectorData, GivesEachFaceToTheRoomThatItIsNextTo) {
    // The second triangle lies 0.1 below the hall's floor, in no room at all, and still has to go
    // to the hall.
    const CVector3 positions[] = {{0.1f, 1, 1}, {1, 1, 1}, {1, 2, 1}, {9, -0.1f, 4}, {9.5f, -0.1f, 4}, {9, -0.1f, 3}};
    const uint32_t indices[] = {3, 4, 5, 0, 1, 2};
    // No room has the number 7, so an entry that the builder leaves alone shows up.
    uint32_t faceSectors[] = {7, 7};
    // One level face and one outer face. The outer one comes last in the indices, and its room is
    // written to the second entry.
    const engine::SectorBuild build{6, positions, 1, indices, 1, 0, nullptr, faceSectors};
    const host::RoomPlan plan = host::RoomPlan::read(house);
    EXPECT_TRUE(Sectors(host::buildSectorData(build, &plan, nullptr, nullptr)));
    EXPECT_EQ(faceSectors[0], hall);
    EXPECT_EQ(faceSectors[1], kitchen);
}

TEST(SectorData, TellsWhatIsWrongWithAPlan) {
    // Left open, so that each case can add its one bad element before the closing tag. Rooms a and
    // b share the wall at x = 1, and far touches neither.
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
            // Reached when the plan was accepted, which is a failure too.
            ADD_FAILURE() << element;
        } catch (const std::runtime_error& error) {
            EXPECT_STREQ(error.what(), reason);
        }
    }
}

TEST(SectorData, ComesBackFromAStream) {
    House house;
    house.addDoor();
    house.addWindow();
    const Sectors saved = house.build();
    ASSERT_TRUE(saved);
    MemoryStream stream;
    EXPECT_TRUE(saved->saveSectorData(&stream, nullptr));
    // A level's sectors may be followed by other data, so the loader must stop right where they
    // end.
    stream.bytes += "what follows in the file";
    const Sectors sectors(host::loadSectorData(&stream, nullptr));
    ASSERT_TRUE(sectors);
    EXPECT_EQ(stream.bytes.substr(stream.position), "what follows in the file");
    MemoryStream again;
    EXPECT_TRUE(sectors->saveSectorData(&again, nullptr));
    // After loading, the position marks the end of the sectors, so this cuts off the text that was
    // added.
    const std::string good = stream.bytes.substr(0, stream.position);
    EXPECT_EQ(again.bytes, good);

    forEachDamagedCopy(good, 2000, [](const std::string& bytes) {
        WText error;
        CSafeStringW safe(error);
        MemoryStream damaged;
        damaged.bytes = bytes;
        const Sectors survivor(host::loadSectorData(&damaged, &safe));
        // A damaged copy may be refused, with this reason, or accepted. If it is accepted, it has
        // to be usable: a search must not fail, and both sides of each portal must name sectors
        // that exist.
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

/*
 * Checks which things are drawn when a level is divided into rooms with openings. A room plan is
 * read from XML into sector data, a level joins that data to a scene, and frames from chosen eyes
 * show by pixels and draw counts what was left out. Each level is declared after the kit whose
 * scene it uses, so it ends first.
 */
#include "framekit.h"
#include "host/sectordata.h"

using namespace renderer;

// A wall with a door, and a red thing in the next room that is wider than the door.
TEST(Rooms, ShowTheNextOneThroughTheDoorAlone) {
    FrameKit kit;
    kit.createView();
    const ReleasePtr<engine::ISectorData> sectors(host::createSectorData(host::RoomPlan::read(R"(<Rooms>
            <Room name="hall" from="-9, -3, 0" to="9, 3, 8"/>
            <Room name="kitchen" from="-9, -3, 8" to="9, 3, 16"/>
            <Opening rooms="hall, kitchen" from="-1, -2, 8" to="1, 2, 8"/>
        </Rooms>)")));
    const CLevelInfo level(*kit.scene, *sectors, nullptr, {}, false);
    constexpr ColorRGBA white = {1, 1, 1}, red = {1, 0, 0};
    // The four boxes leave exactly the opening free: the side ones end at x -1 and 1, the others
    // at y 2 and -2.
    kit.add({{{{-5, 0, 8}, {4, 3, 0.1f}}, white},
             {{{5, 0, 8}, {4, 3, 0.1f}}, white},
             {{{0, 2.5f, 8}, {1, 0.5f, 0.1f}}, white},
             {{{0, -2.5f, 8}, {1, 0.5f, 0.1f}}, white}});
    kit.add({{{{0, 0, 12}, {5, 1, 1}}, red}});

    SCENE_RENDER_STAT statistics;
    const auto draw = [&](const CVector3& eye) {
        SceneKit::aim(*kit.view->getCamera(), eye, {0, 0, 1});
        return kit.render({.statistics = &statistics});
    };
    const Picture fromHall = draw({0, 0, 1});
    EXPECT_EQ(colorAt(fromHall, 32, 24), 0xFFFF0000);
    EXPECT_EQ(colorAt(fromHall, 32, 14), 0xFF000000) << "above the thing";
    for (const uint32_t x : {22, 42}) EXPECT_EQ(colorAt(fromHall, x, 24), 0xFFFFFFFF) << "beside the door";
    // Four boxes of the wall and the thing behind it.
    EXPECT_EQ(statistics.draws, 5u);
    // The door begins 7 to the side and only 1 ahead, so the thing in the kitchen is left out and
    // the four boxes of the wall remain.
    draw({-8, 0, 7});  // close to the wall, from where one sees nothing through the door
    EXPECT_EQ(statistics.draws, 4u);
}

// Two wings with a yard between them. From there one looks past the only door.
TEST(Rooms, ShowWhatStandsInAYardOrReachesIntoIt) {
    const ReleasePtr<engine::ISectorData> sectors(host::createSectorData(host::RoomPlan::read(R"(<Rooms>
            <Room name="west" from="-20, -3, 0" to="-5, 3, 10"/>
            <Room name="east" from="5, -3, 0" to="20, 3, 10"/>
            <Opening rooms="west" from="-5, -2, 4" to="-5, 2, 6"/>
        </Rooms>)")));
    // The eye stands at x 1, in neither room. The beam spans x -9 to 3, from the west wing through
    // its door. The cupboard spans 0.19 to 5.01, so it reaches 0.01 into the east wing, which has
    // no opening, and must still be drawn.
    const struct {
        const char* what;
        CAabb3D box;
    } things[] = {{"a beam out of the door", {{-3, 0, 5}, {6, 0.5f, 0.5f}}},
                  {"a cupboard against the other wing's wall", {{2.6f, 0, 5}, {2.41f, 1, 1}}}};
    for (const auto& [what, box] : things) {
        FrameKit kit;
        kit.createView();
        const CLevelInfo level(*kit.scene, *sectors, nullptr, {}, false);
        kit.add({{box, {1, 0, 0}}});
        SceneKit::aim(*kit.view->getCamera(), {1, 0, 0}, {0, 0, 1});
        EXPECT_EQ(colorAt(kit.render(), 32, 24), 0xFFFF0000) << what;
    }
}

TEST(Rooms, KnowWhoStaysWhenOthersLeave) {
    SceneKit kit;
    const ReleasePtr<engine::ISectorData> sectors(host::createSectorData(host::RoomPlan::read(R"(<Rooms>
            <Room name="hall" from="0, 0, 0" to="9, 3, 8"/>
            <Room name="kitchen" from="0, 0, 8" to="9, 3, 16"/>
            <Opening rooms="hall, kitchen"/>
        </Rooms>)")));
    const CLevelInfo level(*kit.scene, *sectors, nullptr, {}, false);
    const auto stand = [&](float z) {
        return std::make_unique<CGeomEntity>(*kit.scene, CObb3D{{4, 1, z}, {0.5f, 0.5f, 0.5f}});
    };
    auto guest = stand(2);
    // The guest was made first, so the scene loses its earliest entity while the two later ones
    // must keep their sectors.
    const auto host = stand(3), cook = stand(12);
    kit.scene->updateFrame();
    guest.reset();
    // Sectors are numbered in the order of the plan: the hall is 0, the kitchen 1.
    EXPECT_EQ(level.sectorsOf(*host).front(), 0u);
    EXPECT_EQ(level.sectorsOf(*cook).front(), 1u);
}

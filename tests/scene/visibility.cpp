/*
 * Checks which things a view can see through the openings of rooms, past occluders, in planar
 * views and leaf by leaf in a tree. Street puts two houses and a thing at each named place into a
 * scene. A Looker sets its camera, updates the scene and then its visibility system, and seenBy
 * turns the answer into a string of names. Positions are written in house coordinates, and Street
 * carries boxes, eye and direction through one world matrix, so a turned street must give equal
 * answers.
 */
#include "geomath/abtree.h"
#include "geomath/boxtests.h"
#include "host/sectordata.h"
#include "polygonbox.h"
#include "scene/occluders.h"
#include "scene/scene.h"
#include "scene/sceneview.h"
#include "scene/visibilitysystem.h"
#include "testrooms.h"

#include <numbers>
#include <random>
#include <sstream>

using namespace renderer;

namespace {

// A view that only looks. The camera stands at a place and looks along an axis, a right angle wide.
class Looker final : public CSceneView {
public:
    explicit Looker(CScene& scene, CVisibilitySystem::Kind kind = CVisibilitySystem::root)
        : CSceneView(scene, std::make_unique<CVisibilitySystem>(scene.visibility(), kind)) {}

    CVisibilitySystem& system() { return *visibility_; }

    // The view is a right angle wide, so a point is in it as long as it lies no further to the
    // side than ahead. One look has to take in whatever changed since the last: boxes, occluders
    // and new things.
    void look(const CVector3& eye, const CVector3& forward, float far = 100) {
        // Up must not be parallel to forward, or the cross product below is zero; looking down
        // therefore takes z.
        const CVector3 up = forward.y == 0 ? CVector3{0, 1, 0} : CVector3{0, 0, 1};
        const CMatrix camera{{cross(up, forward), up, forward, eye}};
        system().setCamera(invertRigidMatrix(camera), setPerspectiveFov(std::numbers::pi_v<float> / 2, 1, 0.1f, far));
        scene().updateFrame();
        system().update();
    }

    FogDepthTarget getFogDepthTarget() override { return {}; }
    void renderFogVolume(const FogVolume&, CRenderQueueSimple&, CViewRenderInfo&) override {}
    IDirect3DPixelShader9* getFogShader() override { return nullptr; }
    ISceneRenderInst* getSceneRenderInst(uint32_t, uint32_t, ISceneRenderUser&) override { return nullptr; }
    IDirect3DBaseTexture9* getShadowBufferTexture() override { return nullptr; }
    bool mayHaveShadows(const CObb3D&) const override { return false; }
};

// Size is the whole edge, while the box holds half of it: 0.2 reaches 0.1 to each side.
CObb3D cubeAt(const CVector3& center, float size = 0.2f) {
    return {center, {size / 2, size / 2, size / 2}};
}

// The order of the members matters: visibility is built on entity, so entity comes first and is
// destroyed last.
struct Thing {
    Thing(CScene& scene, const CObb3D& box, bool testedInSubViews = true)
        : entity(scene, box), visibility(entity, testedInSubViews) {}
    CGeomEntity entity;
    CVisObjBox visibility;
};

// The sectors are declared before info, which is built from them, and so are released after it.
struct Level {
    Level(CScene& scene, std::string_view rooms, const CMatrix& world = {}, bool allVisible = false)
        : sectors(host::createSectorData(host::RoomPlan::read(rooms))),
          info(scene, *sectors, nullptr, world, allVisible) {}
    ReleasePtr<engine::ISectorData> sectors;
    CLevelInfo info;
};

// Two rooms side by side along x, joined by two doors. The second one has a window to a street, and behind that lies
// another house with a window.
constexpr const char* house = R"(<Rooms>
        <Room name="a" from="0, 0, 0" to="10, 3, 10"/>
        <Room name="b" from="10, 0, 0" to="20, 3, 10"/>
        <Opening rooms="a, b" from="10, 0, 1" to="10, 2, 2"/>
        <Opening rooms="a, b" from="10, 0, 8" to="10, 2, 9"/>
        <Opening rooms="b" from="20, 1, 4" to="20, 2, 6"/>
    </Rooms>)";
constexpr const char* otherHouse = R"(<Rooms>
        <Room name="c" from="30, 0, 0" to="40, 3, 10"/>
        <Opening rooms="c" from="30, 1, 4" to="30, 2, 6"/>
    </Rooms>)";

// Street::things has the same order, so names come out in this one: all of them give abBsScC.
const std::pair<char, CVector3> places[] = {
    {'a', {5, 1, 5}},                              // in the first room
    {'b', {15, 1, 1.5f}}, {'B', {15, 1, 5}},       // in the second, behind a door and between the doors
    {'s', {25, 1.5f, 5}}, {'S', {25, 1.5f, 9}},    // on the street, in front of the window and beside it
    {'c', {35, 1.5f, 5}}, {'C', {35, 1.5f, 9.5f}}  // in the other house
};

// The houses, and a thing at each of the places. All of it may be moved.
struct Street {
    // Members are initialised as declared: the scene must exist before the levels and things that
    // are built in it. Destruction runs the other way, things first and the scene after the
    // levels.
    explicit Street(const CMatrix& world = {}, bool allVisible = false)
        : world(world), levels{{*scene, house, world, allVisible}, {*scene, otherHouse, world, allVisible}} {
        for (const auto& [name, place] : places) {
            things.push_back(std::make_unique<Thing>(*scene, transformObb(world, cubeAt(place))));
        }
    }

    void look(Looker& view, const CVector3& eye, const CVector3& forward) const {
        view.look(transformPoint(eye, world), transformDirection(forward, world));
    }
    std::string seenBy(const Looker& view) const {
        std::string names;
        for (size_t i = 0; i < things.size(); ++i) {
            if (things[i]->visibility.isVisible(view)) names += places[i].first;
        }
        return names;
    }

    CMatrix world;
    TestRooms rooms;
    ReleasePtr<CScene> scene = rooms.createScene();
    Level levels[2];
    std::vector<std::unique_ptr<Thing>> things;
};

constexpr CVector3 east = {1, 0, 0}, west = {-1, 0, 0}, north = {0, 0, 1}, down = {0, -1, 0};
// The rows are where x, y and z go, then the shift. The eye {12, 1.5, 5} becomes {5 + 100, 1.5 -
// 20, -12 + 7} = {105, -18.5, -5}.
const CMatrix turned = {{{0, 0, -1}, {0, 1, 0}, {1, 0, 0}, {100, -20, 7}}};

}  // namespace

TEST(Visibility, ReachesThroughOpeningsAlone) {
    // From {12, 1.5, 5} east, the window is 8 ahead and reaches 1 to each side. At s, 13 ahead,
    // that has grown to 13 / 8 = 1.6, so s at z 5 is seen and S at z 9 is not. West from there,
    // both doors begin 3 to the side but are only 2 ahead, outside the view, so a stays hidden.
    const struct {
        CVector3 eye, forward;
        // Whole levels show their rooms without regard to openings, but the street still needs
        // one: from {1, 1, 5} c and C are seen, yet neither s nor S.
        const char *seen, *seenWhole;  // with levels that are shown as a whole
    } cases[] = {
        {{1, 1, 5}, east, "a", "abBcC"},           {{5, 1, 1.5f}, east, "b", "bBcC"},
        {{10, 2, 1.5f}, east, "bB", "bBcC"},  // on the edge of the door
        {{10, 2, 1}, east, "bB", "bBcC"},     // and in its corner
        {{12, 1.5f, 5}, east, "Bsc", "BscC"},      {{12, 1.5f, 5}, west, "", "a"},
        {{28, 1.5f, 5}, west, "Bs", "abBs"},       {{22, 1.5f, 5}, east, "sc", "scC"},
        {{22, 1.5f, -30}, north, "sS", "abBsScC"},
    };
    for (const CMatrix& world : {CMatrix{}, turned}) {
        const Street street(world), whole(world, true);
        Looker view(*street.scene), viewOfWhole(*whole.scene);
        for (const auto& [eye, forward, seen, seenWhole] : cases) {
            street.look(view, eye, forward);
            EXPECT_EQ(street.seenBy(view), seen) << eye.x << ", " << eye.z;
            whole.look(viewOfWhole, eye, forward);
            EXPECT_EQ(whole.seenBy(viewOfWhole), seenWhole) << eye.x << ", " << eye.z;
        }
    }
}

// Nobody walks a thousand rooms in a row, nor each way through a maze.
TEST(Visibility, ShowsAllThatIsInViewWhereItGetsLost) {
    const auto layOutRow = [](int roomCount, int doorCount) {
        std::ostringstream plan;
        plan << "<Rooms>";
        for (int i = 0; i < roomCount; ++i)
            plan << "<Room name='" << i << "' from='" << i << ", 0, 0' to='" << i + 1 << ", 3, 10'/>";
        for (int i = 1; i < roomCount; ++i)
            for (int door = 0; door < doorCount; ++door)
                plan << "<Opening rooms='" << i - 1 << ", " << i << "' from='" << i << ", 0, 4' to='" << i
                     << ", 2, 6'/>";
        plan << "</Rooms>";
        return plan.str();
    };
    // Both a long row and a great number of ways can make the search give up. A row of 1'000 rooms
    // has 999 doors and is still followed, one room more is not. Two doors double the ways at each
    // step: 12 rooms have 2^11 = 2048 ways to the last one, 14 have 2^13 = 8192.
    const struct {
        int rooms, doors;  // the doors between two rooms all lie in one place
        bool isLost;
    } cases[] = {{1'000, 1, false}, {1'001, 1, true}, {12, 2, false}, {14, 2, true}};
    for (const auto& [roomCount, doorCount, isLost] : cases) {
        TestRooms rooms;
        const ReleasePtr<CScene> scene = rooms.createScene();
        const Level level(*scene, layOutRow(roomCount, doorCount));
        // Both are 5 ahead of the eye, the second 3 to the side: within the view, but not in line
        // with the doors. It shows only where being in view is enough.
        const Thing atTheDoor(*scene, cubeAt({5.5f, 1, 5})), behindTheWall(*scene, cubeAt({5.5f, 1, 8}));
        const Thing behindTheEye(*scene, cubeAt({0.2f, 1, 5}));
        Looker view(*scene);
        view.look({0.5f, 1, 5}, east, 2'000);
        EXPECT_TRUE(atTheDoor.visibility.isVisible(view));
        EXPECT_EQ(behindTheWall.visibility.isVisible(view), isLost) << roomCount;
        EXPECT_FALSE(behindTheEye.visibility.isVisible(view));
        EXPECT_TRUE(view.system().isSectorVisible(level.info, roomCount - 1));
    }
}

TEST(Visibility, EndsBehindOccluders) {
    const Street street(turned);
    Looker inside(*street.scene), outside(*street.scene);
    const auto expectSeen = [&](const char* fromInside, const char* fromOutside) {
        street.look(inside, {12, 1.5f, 5}, east);
        street.look(outside, {22, 1.5f, -30}, north);
        EXPECT_EQ(street.seenBy(inside), fromInside);
        EXPECT_EQ(street.seenBy(outside), fromOutside);
    };
    expectSeen("Bsc", "sS");

    // A wall on the street, which hides the other house; or on its way to the window, with a level that it belongs to.
    PolygonBox wall({{27, 0, 0}, {27.5f, 3, 10}});
    auto occluder = std::make_unique<COccluderObj>(wall, CMatrix{});
    occluder->setTransform(turned);
    street.scene->addOccluder(occluder.get());
    // Adding it twice must count once, for a single removeOccluder below has to bring everything
    // back.
    street.scene->addOccluder(occluder.get());
    expectSeen("Bs", "sS");
    occluder->data().setLevel(&street.levels[1].info);
    expectSeen("Bsc", "sS");
    occluder->data().setLevel(&street.levels[0].info);
    expectSeen("Bs", "sS");
    // The left matrix applies first, so in house coordinates the wall now fills x 17 to 27 and z
    // -3 to -2.5. The line from the outer eye at x 22, z -30 to s at x 25, z 5 meets z -3 at x
    // 24.3 and is blocked.
    occluder->setTransform(multiplyAffineMatrix({{{0, 0, 1}, {0, 1, 0}, {-1, 0, 0}, {27, 0, -30}}}, turned));
    expectSeen("Bsc", "");  // now it stands across the street
    street.scene->removeOccluder(occluder.get());
    expectSeen("Bsc", "sS");
    street.scene->addOccluder(occluder.get());
    // It is destroyed while still added, so it has to leave the scene by itself before the next
    // look.
    occluder.reset();
    expectSeen("Bsc", "sS");
}

TEST(Visibility, FollowsWhatMoves) {
    Street street;
    Looker view(*street.scene);
    const CLevelInfo& level = street.levels[0].info;
    CGeomEntity& entity = street.things[0]->entity;
    // The cube is 0.2 wide: at x 10 it stands in the doorway and in both rooms, at x 20 in the
    // window, so in room 1 and outside at once. At {22, 9, 5} it is far above what the window
    // shows, which 10 ahead is only 0.5 * 10 / 8 = 0.6 above the eye.
    const struct {
        CVector3 place;
        std::vector<uint32_t> sectors;
        bool isOutside, isSeen;  // from the second room, towards the window
    } steps[] = {
        {{10, 1, 1.5f}, {0, 1}, false, false}, {{18, 1, 5}, {1}, false, true}, {{20, 1.5f, 5}, {1}, true, true},
        {{22, 1.5f, 5}, {}, true, true},       {{22, 9, 5}, {}, true, false},  {{5, 1, 5}, {0}, false, false},
    };
    for (const auto& [place, sectors, isOutside, isSeen] : steps) {
        entity.setBox(cubeAt(place));
        street.look(view, {12, 1.5f, 5}, east);
        EXPECT_TRUE(std::ranges::equal(level.sectorsOf(entity), sectors)) << place.x;
        for (const uint32_t sector : {0, 1}) {
            const bool isIn = std::ranges::count(sectors, sector) > 0;
            // The list of a sector has to mirror that of the entity. isIn counts as 1 or 0, so
            // being listed twice fails too.
            EXPECT_EQ(std::ranges::count(level.entitiesIn(sector), &entity), isIn) << place.x;
        }
        EXPECT_EQ(entity.isOutside(), isOutside) << place.x;
        EXPECT_EQ(street.things[0]->visibility.isVisible(view), isSeen) << place.x;
    }

    // The others stay who they are when some leave and new ones come.
    street.things.erase(street.things.begin() + 1);
    street.look(view, {12, 1.5f, 5}, east);
    // Index 1 is B now, since b has just been erased.
    EXPECT_TRUE(street.things[1]->visibility.isVisible(view));
    EXPECT_EQ(level.sectorsOf(street.things[1]->entity).front(), 1u);
    const Thing late(*street.scene, cubeAt({15, 1, 5}));
    Looker other(*street.scene);
    for (Looker* looker : {&view, &other}) {
        street.look(*looker, {12, 1.5f, 5}, east);
        EXPECT_TRUE(late.visibility.isVisible(*looker));
    }
}

// What stands in a yard that belongs to no room is seen from outside, and sees what is there.
TEST(Visibility, KnowsYardsBetweenRooms) {
    TestRooms rooms;
    const auto scene = rooms.createScene();
    const Level level(*scene, R"(<Rooms><Room name="a" from="0, 0, 0" to="10, 3, 2"/>
                                        <Room name="b" from="0, 0, 8" to="10, 3, 10"/></Rooms>)");
    const Thing tree(*scene, cubeAt({5, 1, 5})), table(*scene, cubeAt({5, 1, 9}));
    Looker view(*scene);
    // The yard is z 2 to 8, between the rooms of one level but in neither. No opening leads into
    // room b, so the table stays hidden.
    view.look({5, 1, 3}, north);
    EXPECT_TRUE(tree.entity.isOutside());
    EXPECT_TRUE(tree.visibility.isVisible(view));
    EXPECT_FALSE(table.visibility.isVisible(view));
}

// A level whose open space is smaller than its room, and given as a closed surface.
TEST(Visibility, KeepsToTheBoundOfALevel) {
    TestRooms rooms;
    const auto scene = rooms.createScene();
    const PolygonBox space({{0, 0, 0}, {10, 3, 5}});
    const std::vector<std::span<const uint32_t>> faces(space.faces.begin(), space.faces.end());
    const LevelBound bound{0.001f, buildBspVolume(space.vertices, faces).tree};
    const ReleasePtr<engine::ISectorData> sectors(host::createSectorData(
        host::RoomPlan::read(R"(<Rooms><Room name="a" from="0, 0, 0" to="10, 3, 10"/></Rooms>)")));
    const CLevelInfo level(*scene, *sectors, &bound, turned, false);
    const auto placed = [](const CVector3& center) { return transformObb(turned, cubeAt(center)); };
    // The bound ends at z 5, halfway through the room. The cube there reaches from 4.9 to 5.1 and
    // is on both sides, while the one at z 7 is outside although the room's box holds it.
    const Thing inside(*scene, placed({5, 1, 3})), across(*scene, placed({5, 1, 5})),
        outside(*scene, placed({5, 1, 7}));

    Looker view(*scene);
    const auto seenFrom = [&](const CVector3& eye) {
        view.look(transformPoint(eye, turned), transformDirection(north, turned));
        return std::vector{inside.visibility.isVisible(view), across.visibility.isVisible(view),
                           outside.visibility.isVisible(view)};
    };
    EXPECT_EQ(seenFrom({5, 1, 1}), (std::vector{true, true, false}));
    EXPECT_EQ(seenFrom({5, 1, -1}), (std::vector{false, true, true}));
    EXPECT_EQ(level.sectorsOf(outside.entity).size(), 0u);
}

TEST(Visibility, LooksIntoAPitFromAbove) {
    TestRooms rooms;
    const auto scene = rooms.createScene();
    const Level level(*scene, R"(<Rooms><Room name="pit" from="-10, -4, -10" to="10, 0, 10"/>
                                        <Opening rooms="pit" from="-10, 0, -10" to="10, 0, 10"/></Rooms>)");
    // The ground is 8 ahead and 4 down, so the line to it crosses y 0 at x 4, within the opening.
    // The line to the other cube crosses at x 12, past the edge of the pit, and no room holds that
    // cube.
    const Thing ground(*scene, cubeAt({8, -2, 0})), outside(*scene, cubeAt({30, -3, 0}));
    Looker view(*scene);
    view.look({0, 2, 0}, east);  // the way to the opening runs along the camera's own up axis
    EXPECT_TRUE(ground.visibility.isVisible(view));
    EXPECT_TRUE(outside.visibility.isVisible(view));
}

// Mirrors and water: everything in the view that they show, whatever the rooms.
TEST(Visibility, IsSimplerInMirrors) {
    Street street;
    const Thing shadow(*street.scene, cubeAt({15, 1, 5}), false);
    Looker view(*street.scene, CVisibilitySystem::planar);
    const auto expectSeen = [&](const char* seen) {
        street.look(view, {22, 1.5f, -30}, north);
        EXPECT_EQ(street.seenBy(view), seen);
        EXPECT_FALSE(shadow.visibility.isVisible(view));
        EXPECT_TRUE(view.system().isSectorVisible(street.levels[0].info, 0));
    };
    expectSeen("abBsScC");
    // The left half of the screen, which runs from -1 to 1. The eye is at x 22, with a, b and B to
    // its left.
    view.system().setRectangle(ScreenRect{{-1, -1}, {0, 1}});
    expectSeen("abB");  // to the left
    // A mirror swaps left and right.
    const CMatrix4 lens = setPerspectiveFov(std::numbers::pi_v<float> / 2, 1, 0.1f, 100);
    // This is already the matrix from world to camera, which look would get by inverting. Camera x
    // is 22 - x, so s at 25 comes to -3, on the left. Calling look would replace it, hence the
    // update by hand.
    view.system().setCamera({{{-1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {22, -1.5f, 30}}}, lens);
    view.system().update();
    EXPECT_EQ(street.seenBy(view), "sScC");

    view.system().setRectangle({});
    // What remains lies below z 4: b at 1.5, while the others are at 5 or more.
    view.system().setClipPlane(CPlane3D{{0, 0, 1}, -4});
    expectSeen("b");
    // The plane cuts after the transform: a, B, s and c come to z 2.5 and b to 0.75, while S at
    // 4.5 and C at 4.75 stay beyond 4.
    view.system().setWorldTransform(CMatrix{{{1, 0, 0}, {0, 1, 0}, {0, 0, 0.5f}, {}}});
    expectSeen("abBsc");  // all lies half as far along z
}

// Each leaf of a tree, and a box of its own in the same place: they are seen together.
TEST(Visibility, FindsTheLeavesOfTrees) {
    std::mt19937 random(1);
    std::uniform_real_distribution<float> number(0, 1);
    std::vector<CVector3> points(2000);
    for (CVector3& point : points) point = {number(random) * 4.5f, number(random) * 3, number(random) * 10};
    const CABTree tree = buildPointTree(points).tree;

    Street street(turned);
    // Scaled and shifted first, then turned: x from 0 to 4.5 becomes 10.5 to 19.5, inside the
    // second room. Because of the scale, distances in the tree differ from those in the world.
    const CMatrix place = multiplyAffineMatrix({{{2, 0, 0}, {0, 1, 0}, {0, 0, 1}, {10.5f, 0, 0}}}, turned);
    CGeomEntity entity(*street.scene, transformAabbToObb(place, tree.box));
    CVisObjGeomTree visibility(entity, tree, place);
    std::vector<std::unique_ptr<Thing>> leaves;
    // Thing i gets the box of leaf i, so one index serves both below.
    for (const CABTree::Leaf& leaf : tree.leaves) {
        leaves.push_back(std::make_unique<Thing>(*street.scene, transformAabbToObb(place, leaf.box)));
    }
    PolygonBox wall({{13, 0, 2}, {13.5f, 2, 4}});
    COccluderObj occluder(wall, CMatrix{});
    occluder.setTransform(turned);
    street.scene->addOccluder(&occluder);

    Looker view(*street.scene);
    size_t seenAtAll = 0;
    for (const auto& [eye, forward] : {std::pair(CVector3{5, 1, 1.5f}, east),
                                       std::pair(CVector3{11, 1.5f, 5}, east),
                                       {{25, 1.5f, 5}, west},
                                       {{11, 1, 1}, north},
                                       {{12, 1, 5}, down}}) {
        street.look(view, eye, forward);
        std::vector<bool> isSeen(leaves.size());
        const CVector3 localEye = transformPoint(transformPoint(eye, turned), invertAffineMatrix(place));
        float last = 0;
        // Ranges include both ends and must come from near to far, judged by the closest leaf of
        // each. Equal distances are allowed.
        for (const LeafRange& range : visibility.visibleLeaves(view)) {
            float nearest = INFINITY;
            for (uint32_t leaf = range.first; leaf <= range.last; ++leaf) {
                isSeen[leaf] = true;
                nearest = std::min(nearest, sqDistPointAabb(localEye, tree.leaves[leaf].box));
            }
            EXPECT_GE(nearest, last);
            last = nearest;
        }
        for (size_t leaf = 0; leaf < leaves.size(); ++leaf) {
            EXPECT_EQ(isSeen[leaf], leaves[leaf]->visibility.isVisible(view)) << eye.x << ", leaf " << leaf;
            seenAtAll += isSeen[leaf];
        }
        // The new view has changed what is seen; the same look repeated at the end must report no
        // change.
        EXPECT_TRUE(visibility.takeChanged(view));

        // Parts of them, for a lamp.
        const CVector3 lamp = transformPoint({14, 1, 4}, turned);
        // The lamp's reach of 1 is measured in the space of the tree, where 1 along x is 2 in the
        // world. The box is measured in the world.
        std::vector<LeafRange> lit, inBox;
        visibility.collectVisibleAt(view, lamp, 1, lit);
        visibility.collectInBox(cubeAt(lamp, 2), inBox);
        for (uint32_t leaf = 0; leaf < leaves.size(); ++leaf) {
            const auto holds = [leaf](const LeafRange& range) { return range.first <= leaf && leaf <= range.last; };
            const float distance =
                sqDistPointAabb(transformPoint(lamp, invertAffineMatrix(place)), tree.leaves[leaf].box);
            // Both sides are masked with isSeen, so lit may hold leaves that the view doesn't see.
            EXPECT_EQ(isSeen[leaf] && std::ranges::any_of(lit, holds), isSeen[leaf] && distance <= 1);
            const CAabb3D around = aabbFromObb(leaves[leaf]->entity.box());
            // The gap is negative on an axis where the lamp is within the leaf's box. The cube of
            // edge 2 reaches 1 from the lamp, so the two touch if the largest gap is at most 1.
            const CVector3 gap = absolute(around.center - lamp) - around.extents;
            EXPECT_EQ(std::ranges::any_of(inBox, holds), std::max({gap.x, gap.y, gap.z}) <= 1);
        }
        street.look(view, eye, forward);
        EXPECT_FALSE(visibility.takeChanged(view));
    }
    // Without this, the comparisons would also pass if nothing were seen at all.
    EXPECT_GT(seenAtAll, 50u);
}

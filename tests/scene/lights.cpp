/*
 * Checks which lights reach which objects, how strongly, and when the objects are told. Most tests
 * put LitObjects and lights into the fixture's scene, change something, let some frames pass with
 * settle and then read what the objects have noted down. Other parts cover the share that baked
 * lights take in moving objects through the lighting grid, the shadow volumes that follow from it,
 * and how shadow parameters are read and written.
 */
#include "host/xmlwriter.h"
#include "lighting/gridfile.h"
#include "scene/litobject.h"
#include "testrooms.h"

#include <algorithm>
#include <random>

using namespace renderer;

namespace {

class Lights : public testing::Test {
protected:
    LitObject& add(const CVector3& place) {
        auto* const object = new LitObject(place);  // the scene ends it
        scene->addGeometry(static_cast<IGeometry*>(object), IScene::normal);
        return *object;
    }
    // Hands back the pointer in its own type, so that a test can go on to call what only that kind
    // of light has.
    template <typename Light>
    Light* add(Light* light) {
        scene->addLight(light);
        return light;
    }
    // Everything has found its place, and nothing is left to do.
    void settle() {
        for (int frame = 0; frame < 3; ++frame) scene->updateFrame();
    }
    // The bytes and the stream end with this function while the grid stays in the scene, so the
    // grid must have read all it needs by the end of its constructor.
    void setGrid(const GridFile& file) {
        const std::string bytes = file.bytes();
        CMemoryReadStream stream(bytes);
        scene->setLightingGrid(new CLightingGrid(stream));
    }

    TestRooms rooms;
    Scenes& scenes = rooms.scenes;
    // Declared after the rooms and so released before them.
    const ReleasePtr<CScene> scene = rooms.createScene();
};

// A failure prints only the first argument, so the measured value goes there and the expected one
// second.
void expectNear(const CVector3& a, const CVector3& b) {
    EXPECT_LT(length(a - b), 1e-5f) << a.x << " " << a.y << " " << a.z;
}

void expectNear(const ColorRGB& a, const ColorRGB& b) {
    expectNear(CVector3{a.r, a.g, a.b}, CVector3{b.r, b.g, b.b});
}

}  // namespace

TEST_F(Lights, ShineByTheirKind) {
    const CVector3 place{1, 0, 0};
    const ColorRGB color{1, 0.5f, 0.25f};
    constexpr float endless = std::numeric_limits<float>::max();
    // The distances explain the shares. A point light gives 1 / (1 + (d / range)²): with range 2
    // that is 1/2 at two units and 1/26 at ten. A dynamic one gives 1 - (d / range)², cut off at
    // zero: with range 4 that is 0.75 and 0. For shadows a point light counts 1 / d whatever its
    // range, and a fake one 1 - d / range, here 1 - 2/8.
    const struct {
        const char* name;
        ILight* light;
        float shadow;       // how much it counts for shadows two units away, 0 for nothing
        float lit, litFar;  // share of its colour there, and ten units away
        float brightest;    // at its own place
    } cases[] = {
        {"directional", scenes.createLightDirectional({1, 0, 0}, color, 0), 0.5f, 1, 1, 1},
        {"point", scenes.createLightPoint(place, color, 2, 0), 0.5f, 0.5f, 1 / 26.0f, 1},
        {"point without a range", scenes.createLightPoint(place, color, 0, 0), 0.5f, 0, 0, 0},
        {"endless point", scenes.createLightPoint(place, color, endless, 0), 0.5f, 1, 1, 1},
        {"dynamic directional", scenes.createLightDynamicDir({1, 0, 0}, color, 0), 0, 1, 1, 1},
        {"dynamic point", scenes.createLightDynamicPoint(place, color, 4, 0), 0.5f, 0.75f, 0, 1},
        {"dynamic point without a range", scenes.createLightDynamicPoint(place, color, 0, 0), 0.5f, 0, 0, 0},
        {"endless dynamic point", scenes.createLightDynamicPoint(place, color, endless, 0), 0.5f, 1, 1, 1},
        {"generic", scenes.createLightGeneric(0), 0, 0, 0, 0},
        {"fake", scenes.createLightFake(place, color, 8, 0), 0.75f, 0, 0, 0},
        {"fake without a range", scenes.createLightFake(place, color, 0, 0), 0, 0, 0, 0},
    };
    for (const auto& [name, host, shadow, lit, litFar, brightest] : cases) {
        SCOPED_TRACE(name);
        // These lights never enter a scene, so each is released here at the end of its round.
        const ReleasePtr<ILight> owner(host);
        const CLightImpl& light = *queryInterface<CLightImpl>(host);
        EXPECT_NE(host->getIdentifier(), 0u);
        // Zeroed, because the factor is compared even where getIncidence returns false.
        CLightImpl::Incidence incidence{};
        EXPECT_EQ(light.getIncidence(place + CVector3{2, 0, 0}, &incidence), shadow > 0);
        EXPECT_FLOAT_EQ(incidence.factor, shadow);
        if (shadow > 0) expectNear(incidence.direction, {1, 0, 0});
        expectNear(light.illuminate(place + CVector3{2, 0, 0}), color * lit);
        expectNear(light.illuminate(place + CVector3{10, 0, 0}), color * litFar);
        expectNear(light.illuminate(place), color * brightest);
        const bool isDirected = light.kind() == LightKind::directional;
        // The offset from a point light to its own place has no length, so no direction can be
        // made of it. A directional light needs no offset.
        EXPECT_EQ(light.getIncidence(place, &incidence), isDirected) << "it has no direction at its own place";
        if (const IEffectLightData* const data = light.effectData()) {
            // Ranges of zero and of the greatest float are among the cases; a division by the one
            // or a square of the other would give infinity.
            EXPECT_TRUE(std::isfinite(data->getColor4().w));
        }
    }
}

// A light may end before the next frame. What has moved meanwhile still hears of its new place there.
TEST_F(Lights, EndAtOnceForWhatTheyReach) {
    LitObject& object = add({0, 0, 0});
    ILightDynamicPoint* const lamp = add(scenes.createLightDynamicPoint({1, 0, 0}, {1, 1, 1}, 3, 0));
    settle();
    EXPECT_EQ(object.lights.size(), 1u);
    // The move is still waiting for a frame when the lamp ends.
    object.moveTo({0, 1, 0});
    lamp->release();
    EXPECT_EQ(object.lights.size(), 0u);
    // Read after the object has been told that the lamp is gone, so that only the waiting move can
    // raise it.
    const int tellings = object.tellings;
    settle();
    EXPECT_GT(object.tellings, tellings);
}

// Lights and objects come, go and move at random; each object must know just the lights that reach it.
TEST_F(Lights, ReachTheirReceiversWhateverCameAndWent) {
    // A fixed seed gives the same sequence in each run, so a step named in a failure can be
    // reached again.
    std::mt19937 random(5);
    // Whole numbers on one axis: a light of range 3 reaches a box of half size 0.5 up to 3.5 units
    // away, so a distance of 3 is in and 4 is out, and none falls on the edge.
    const auto anyPlace = [&] { return CVector3{static_cast<float>(random() % 20), 0, 0}; };
    std::vector<LitObject*> objects;
    std::vector<ILightDynamicPoint*> lights;
    for (int step = 0; step < 300; ++step) {
        // The list must not be empty, as the remainder by zero is undefined. The cases below check
        // the size first.
        const auto pick = [&](auto& list) { return list.begin() + random() % list.size(); };
        switch (random() % 7) {
            case 0:
            case 1: objects.push_back(&add(anyPlace())); break;
            case 2: lights.push_back(add(scenes.createLightDynamicPoint(anyPlace(), {1, 1, 1}, 3, 0))); break;
            case 3:
                if (objects.empty()) break;
                (*pick(objects))->moveTo(anyPlace());
                break;
            // The two picks may fall on different lights. That does no harm, since the expected
            // list is worked out from the state of the lights themselves.
            case 4:
                if (lights.empty()) break;
                (*pick(lights))->setPosition(anyPlace());
                (*pick(lights))->setEnabled(random() % 2);
                break;
            case 5:
                if (objects.size() < 5) break;
                // Released before it is erased, because erasing makes the iterator invalid. The
                // lower limit on the size keeps some objects in play.
                if (const auto gone = pick(objects); true) (*gone)->release(), objects.erase(gone);
                break;
            case 6:
                if (lights.size() < 3) break;
                if (const auto gone = pick(lights); true) (*gone)->release(), lights.erase(gone);
                break;
        }
        settle();
        for (const LitObject* const object : objects) {
            std::vector<CLightImplDynamic*> expected;
            for (ILightDynamicPoint* const light : lights) {
                CVector3 position;
                light->getPosition(&position);
                if (light->isEnabled() && std::abs(position.x - object->world.rows[3].x) <= 3.5f)
                    expected.push_back(static_cast<CLightImplDynamic*>(queryInterface<CLightImpl>(light)));
            }
            // A copy, sorted like the expected one, since the order in which an object hears of
            // its lights does not count.
            std::vector<CLightImplDynamic*> told = object->lights;
            std::ranges::sort(told);
            std::ranges::sort(expected);
            ASSERT_EQ(told, expected) << "after step " << step;
        }
    }
}

// Level geometry is large, and mostly empty.
TEST_F(Lights, ReachPartsOfAnObjectByItsTree) {
    struct Callback final : ILightReceiverCallback {
        void lightsChanged(const ReceivedLights& received) override {
            ++tellings;
            lightCount = received.dynamic.size();
        }
        ILightReceiverView* getReceiverView(CSceneView&) override { return nullptr; }
        bool receivesShadowFrom(const CShadowCaster&) override { return true; }
        int tellings = 0;
        size_t lightCount = 0;
    } callback;
    // Two parts with a gap from -8 to 8. The lamp at the origin has range 5: it lies within the
    // box around both but reaches neither part.
    const CBounds3D parts[] = {{{-10, -1, -1}, {-8, 1, 1}}, {{8, -1, -1}, {10, 1, 1}}};
    const CABTree tree = buildTriangleTree(parts, 2).tree;
    CMatrix world;
    CGeomEntity entity(*scene, transformAabbToObb(world, tree.box));
    CLightReceiverRecord receiver(scene->lights(), entity, callback, tree, world);
    ILightDynamicPoint* const lamp = add(scenes.createLightDynamicPoint({0, 0, 0}, {1, 1, 1}, 5, 0));
    settle();
    EXPECT_EQ(callback.lightCount, 0u);
    // Still too far: the nearest corner of a part is 8 units away along x and 8 along z.
    lamp->setPosition({0, 0, 9});
    settle();
    EXPECT_EQ(callback.lightCount, 0u);
    // A quarter turn about y: local x becomes world z, so the parts now lie at z from 8 to 10 and
    // from -10 to -8, and the lamp at z = 9 is inside the first.
    world.rows[0] = {0, 0, 1};
    world.rows[2] = {-1, 0, 0};
    receiver.setTransform(world);
    settle();
    EXPECT_EQ(callback.lightCount, 1u);
    EXPECT_TRUE(receiver.intersectsObb({{0, 0, -9}, {1, 1, 1}}));
    // The middle of the whole box is empty, so the answer has to come from the parts in the tree.
    EXPECT_FALSE(receiver.intersectsObb({{0, 0, 0}, {1, 1, 1}}));

    // What stands still has its baked light, whatever becomes of the sun.
    ILightDirectional* const sun = add(scenes.createLightDirectional({0, -1, 0}, {1, 1, 1}, 0));
    settle();
    const int tellings = callback.tellings;
    sun->setDirection({1, 0, 0});
    settle();
    EXPECT_EQ(callback.tellings, tellings);
    // Another index means another channel of baked light, and this does concern what stands still.
    // It is told once, not once per frame.
    sun->setLightIndex(3);
    settle();
    EXPECT_EQ(callback.tellings, tellings + 1);
}

TEST_F(Lights, AreWorkedOutAnewOnlyWhereSomethingMoved) {
    LitObject* const objects[] = {&add({0, 0, 0}), &add({10, 0, 0}), &add({20, 0, 0})};
    ILightDynamicPoint* const lamp = add(scenes.createLightDynamicPoint({10, 0, 0}, {1, 1, 1}, 2, 0));
    ILightDirectional* const sun = add(scenes.createLightDirectional({0, -1, 0}, {1, 1, 1}, 0));
    settle();
    // Gives two characters for each object, in order. The first is L if its list of lights was
    // told anew, c if only a light in it changed, and L wins over c; the second is S if the lights
    // for its shadow were gone through. "--LS--" means that only the middle object had work.
    const auto work = [&](auto&& change) {
        for (LitObject* const object : objects) object->tellings = object->changes = object->enumerations = 0;
        change();
        settle();
        std::string result;
        for (const LitObject* const object : objects)
            result += object->tellings ? 'L' : object->changes ? 'c' : '-', result += object->enumerations ? 'S' : '-';
        return result;
    };
    EXPECT_EQ(work([] {}), "------");
    EXPECT_EQ(work([&] { objects[1]->moveTo({10, 0, 1}); }), "--LS--");
    EXPECT_EQ(work([&] { objects[1]->moveTo({10, 0, 1}); }), "------") << "where it was";
    // A new colour leaves the list of lights as it was, so the object hears of the change alone
    // and its shadow is left as it is.
    EXPECT_EQ(work([&] { lamp->setColor({1, 0, 0}); }), "--c---");
    // At 19 with range 2 the lamp spans 17 to 21: it leaves the object at 10 and gains the one at
    // 20, so both are told.
    EXPECT_EQ(work([&] { lamp->setPosition({19, 0, 0}); }), "--LSLS") << "from one to the next";
    EXPECT_EQ(work([&] { scene->setChannelColor(3, {1, 0, 0}); }), "LSLSLS");
    EXPECT_EQ(work([&] { scene->setChannelColor(3, {1, 0, 0}); }), "------");
    EXPECT_EQ(work([&] { sun->setLightIndex(4); }), "LSLSLS");

    // What the host moves in small steps arrives all the same.
    for (float x = 19; x > 10; x -= 0.009f) lamp->setPosition({x, 0, 0});
    settle();
    // About a thousand steps of 0.009 make nine units without a frame in between. If each step
    // were measured against the one before and dropped as too small, the lamp would still count as
    // standing at 19.
    EXPECT_EQ(objects[1]->lights.size(), 1u);
    EXPECT_EQ(objects[2]->lights.size(), 0u);
}

TEST_F(Lights, ShowTheChannelsOfBakedLightThatShine) {
    LitObject& object = add({});
    const auto channels = [&] {
        settle();
        return object.channels;
    };
    // Channel 0 is there without any light.
    EXPECT_EQ(channels(), std::vector<uint32_t>{0});
    ILightStatic* const lights[] = {add(scenes.createLightGeneric(0)), add(scenes.createLightGeneric(0))};
    lights[0]->setLightIndex(5);
    // Index 37 falls on the same channel as 5, with 32 channels in all. The channel is listed once
    // for both lights and stays until neither shines.
    lights[1]->setLightIndex(32 + 5);
    EXPECT_EQ(channels(), (std::vector<uint32_t>{0, 5}));
    lights[0]->setEnabled(false);
    EXPECT_EQ(channels(), (std::vector<uint32_t>{0, 5}));
    lights[1]->release();
    EXPECT_EQ(channels(), std::vector<uint32_t>{0});
}

// See GridFile: the first cell is reached by light 70 alone.
TEST_F(Lights, TakeTheirShareInWhatMovesFromTheGrid) {
    GridFile file;
    LitObject& object = add({11, 0.5f, -2});
    add(scenes.createLightDynamicPoint({}, {1, 1, 1}, 1, 70));  // was never baked, whatever its identifier
    ILightDirectional* const sun = add(scenes.createLightDirectional({0, -1, 0}, {1, 1, 1}, 70));
    setGrid(file);
    settle();
    // This reference holds because the records are built anew only when the object changes its
    // scene.
    const auto& moving = object.records->moving;
    expectNear(moving.ambient(), {1, 0, 0});
    ASSERT_EQ(moving.lights().size(), 1u);
    EXPECT_EQ(moving.lights()[0].light, queryInterface<CLightImpl>(sun));
    expectNear(moving.lights()[0].weight, {1, 1, 1});

    // Bounced light is there when its channel shines.
    ILightGeneric* const lamp = add(scenes.createLightGeneric(0));
    lamp->setLightIndex(file.channel);
    scene->setChannelColor(file.channel, {0.5f, 1, 1});
    settle();
    expectNear(moving.ambient(), {2, 0, 0});

    // A light of no place lights everything by its mean.
    add(scenes.createLightFake({500, 0, 0}, {0.3f, 0.6f, 0}, 1, 0));
    settle();
    ASSERT_EQ(moving.lights().size(), 2u);
    // The mean is (0.3 + 0.6 + 0) / 3 = 0.3, the same in all three channels.
    expectNear(moving.lights()[1].weight, {0.3f, 0.3f, 0.3f});

    sun->release();
    // The list holds plain pointers to lights, so an ended light must leave it at once, or the
    // next one to walk the list would use freed memory.
    EXPECT_EQ(moving.lights().size(), 1u) << "not even until the next frame";
    scene->setLightingGrid(scene->getLightingGrid());  // finds its lights anew
    settle();
    EXPECT_EQ(moving.lights().size(), 1u);

    file.channel = 37;  // there is none
    setGrid(file);
    settle();
    expectNear(moving.ambient(), {1, 0, 0});
    scene->setLightingGrid(nullptr);
    settle();
    expectNear(moving.ambient(), {0, 0, 0});
}

TEST_F(Lights, ThrowShadowsAwayFromThem) {
    LitObject& object = add({11, 0.5f, -2});
    const CShadowCaster& caster = object.records->caster;
    settle();
    // Refers into the caster, so the later checks see the volume as each settle leaves it.
    const CObb3D& volume = caster.frame().volume;
    expectNear(volume.axes[2], {0, -1, 0});
    // From its upper side to three units below the lower one.
    expectNear(volume.center, {11, -1, -2});
    // The extents are half lengths: from y = 1 at the top to y = -3 makes 4 units, with the centre
    // at -1.
    EXPECT_FLOAT_EQ(volume.extents.z, 2);
    const size_t entityCount = scene->entities().size();

    setGrid({});
    ILightPoint* const lamp = add(scenes.createLightPoint({11, 0.5f, -2}, {1, 1, 1}, 4, 70));
    settle();
    expectNear(volume.axes[2], {0, -1, 0});  // from the middle of the object: from nowhere
    lamp->setPosition({8, 0.5f, -2});
    scene->setLightingGrid(scene->getLightingGrid());
    settle();
    // The lamp is 3 units away along x and counts 1/3. A share of 1/4 straight down is added
    // before the sum is brought to length one.
    expectNear(volume.axes[2], normalizeVector3({1 / 3.0f, -0.25f, 0}));
    // Four units below, the lamp counts 1/4 upwards and cancels the share from above. The sum is
    // zero, and the shadow falls straight down as it does without lights.
    lamp->setPosition({11, -3.5f, -2});  // from below, just as much as comes from above
    scene->setLightingGrid(scene->getLightingGrid());
    settle();
    expectNear(volume.axes[2], {0, -1, 0});
    EXPECT_EQ(scene->entities().size(), entityCount) << "a volume moves with its place";
}

TEST_F(Lights, EndWithTheirScene) {
    // The test releases none of these itself. The lists between objects, lights and grid are
    // filled when the fixture lets go of the scene.
    for (int i = 0; i < 4; ++i) add({static_cast<float>(i), 0, 0});
    add(scenes.createLightDynamicPoint({1, 0, 0}, {1, 1, 1}, 2, 0));
    add(scenes.createLightDirectional({0, -1, 0}, {1, 1, 1}, 70));
    setGrid({});
    settle();
}  // the sanitizer sees to the rest

TEST(ShadowParameters, AreKeptInDescriptions) {
    struct Parameters final : CShadowsParams {
        using CShadowsParams::CShadowsParams;
        void* query(uint32_t) override { return nullptr; }
        CPrefabShadowsParam& getCasterParams() override { return caster; }
        void castChanged() override { ++changes; }
        CPrefabShadowsParam caster;
        int changes = 0;
    };
    Parameters parameters({.receive = true, .self = true});
    // No element to read from is allowed and changes nothing.
    parameters.read(nullptr);
    CXmlParser description("<Object><SHADOWS Cast='1' self='false' occlude='yes'/></Object>");
    parameters.read(description.getRoot());
    // Receive is not in the description and keeps its value, and "yes" does not count as true.
    EXPECT_TRUE(parameters.getCast() && parameters.getReceive() && !parameters.getSelf() && !parameters.getOcclude());
    EXPECT_EQ(parameters.changes, 0);
    // Setting the value that is already there is no change, and reading did not report one either.
    // Only the step from true to false calls castChanged.
    parameters.setCast(true);
    EXPECT_EQ(parameters.changes, 0);
    parameters.setCast(false);
    EXPECT_EQ(parameters.changes, 1);

    host::XmlWriter writer(u"Object");
    parameters.write(*writer.root());
    CXmlParser written(writer.text());
    // Starts with cast on, so the false in the text has to be written out: a value left out would
    // stay as it is.
    Parameters copy({.cast = true});
    copy.read(written.getRoot());
    EXPECT_TRUE(!copy.getCast() && copy.getReceive() && !copy.getSelf() && !copy.getOcclude());
}

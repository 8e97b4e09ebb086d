/*
 * Checks which lights ReceiverLights finds for a thing at one place, and in what order. A scene
 * gets baked and dynamic lights, a lighting grid lists the baked ones by number, and an object in
 * the scene supplies the records that collect() reads. Lights are told apart by the address of
 * their effect data.
 */
#include "geometry/receiverlights.h"

#include "lighting/gridfile.h"
#include "scene/litobject.h"
#include "testrooms.h"

using namespace renderer;

namespace {

// The light must be a CLightImpl, as the result of the query is used at once.
const IEffectLightData* dataOf(ILight* light) {
    return queryInterface<CLightImpl>(light)->effectData();
}

}  // namespace

// Baked lights reach what moves through the grid, dynamic ones by themselves.
TEST(ReceiverLights, PutTheMostImportantFirst) {
    TestRooms rooms;
    const ReleasePtr<CScene> scene = rooms.createScene();
    const auto add = [&](auto* light) {
        scene->addLight(light);
        return light;
    };
    const CVector3 place{11, 0.5f, -2};
    auto* const sun = add(rooms.scenes.createLightDirectional({0, -1, 0}, {1, 1, 1}, 1));
    auto* const far = add(rooms.scenes.createLightPoint(place + CVector3{9, 0, 0}, {1, 1, 1}, 4, 2));
    auto* const near = add(rooms.scenes.createLightPoint(place + CVector3{3, 0, 0}, {1, 1, 1}, 4, 3));
    auto* const dark = add(rooms.scenes.createLightPoint(place, {1, 1, 1}, 0, 4));
    auto* const bright = add(rooms.scenes.createLightPoint(place + CVector3{9, 0, 0}, {9, 9, 9}, 4, 5));
    add(rooms.scenes.createLightFake(place, {1, 1, 1}, 5, 6));
    auto* const moon = add(rooms.scenes.createLightDynamicDir({0, -1, 0}, {1, 1, 1}, 7));
    add(rooms.scenes.createLightDynamicPoint(place, {1, 1, 1}, 5, 8));

    GridFile file;
    // These are the last arguments of the first five lights; 6 to 8 stay out of the grid.
    file.lights = {1, 2, 3, 4, 5};
    file.lightLists = {5, 0, 0, 0, 0, 1, 0, 0, 2, 0, 0, 3, 0, 0, 4, 0, 0};  // all of them reach all
    for (auto& leaf : file.leaves) leaf.lightList = 0;
    const std::string bytes = file.bytes();
    CMemoryReadStream stream(bytes);
    scene->setLightingGrid(new CLightingGrid(stream));
    auto* const object = new LitObject(place);  // the scene ends it
    scene->addGeometry(object, IScene::normal);
    for (int frame = 0; frame < 3; ++frame) scene->updateFrame();

    ReceiverLights lights;
    const CReceiverLightSet& all = lights.collect(&object->records->moving, {object->lights, object->channels, 1});
    ASSERT_EQ(all.directional.size(), 2u);
    EXPECT_EQ(all.directional[0].light, dataOf(sun));
    EXPECT_EQ(all.directional[1].light, dataOf(moon));
    std::vector<const IEffectLightData*> points;
    for (const auto& point : all.points) points.push_back(point.light);
    // By number this is 5, 3, 2, 4, so keeping the grid's order would fail. Bright and far share a
    // place and differ in colour, near and far share a colour and differ in distance.
    EXPECT_EQ(points, (std::vector{dataOf(bright), dataOf(near), dataOf(far), dataOf(dark)}));
    ASSERT_EQ(all.dynamicPoints.size(), 1u);
    EXPECT_EQ(all.dynamicPoints[0]->range, 5);

    // What stands still has its baked light elsewhere.
    const CReceiverLightSet& dynamic = lights.collect(nullptr, {object->lights, object->channels, 1});
    // Without records the sun drops out and the moon is left.
    EXPECT_EQ(dynamic.directional.size(), 1u);
    EXPECT_TRUE(dynamic.points.empty());
    EXPECT_EQ(dynamic.dynamicPoints.size(), 1u);
}

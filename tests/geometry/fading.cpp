/*
 * Draws scenes with boxes of fog, hot air and paint, and compares pixels of the finished pictures.
 * A box is added to the kit, faded through its transparency interface and drawn again, so a test
 * measures what the fading changed against a picture taken earlier from the same kit, or from a
 * second kit with other antialiasing.
 */
#include "box.h"

#include <gtest/gtest.h>

using namespace renderer;

namespace {

void fade(IGeometryStatic& geometry, float transparency) {
    queryInterface<IGeomTransparency>(&geometry)->setTransparency(transparency);
}

int blueAt(const Picture& picture, uint32_t x, uint32_t y) {
    return static_cast<int>(colorAt(picture, x, y) & 0xFF);
}

}  // namespace

TEST(FadingGeometry, TakesItsFogWithIt) {
    SceneKit kit;
    IGeometryStatic& mist = addBox(kit, u"MIST", {-1.5f, -1.5f, 6.5f}, {1.5f, 1.5f, 7.5f});
    const int whole = blueAt(kit.render(), 32, 24);
    EXPECT_GT(whole, 30);
    for (const float transparency : {0.25f, 0.75f, 1.0f}) {
        fade(mist, transparency);
        const Picture picture = kit.render({.clearColor = {0, 0, 0.2f}});
        // The clear colour gives 0.2 * 255 = 51, and the fog adds what is left of its own blue. If
        // the whole fog gave 40, a transparency of 0.25 would leave 30, so 81 is expected.
        EXPECT_NEAR(blueAt(picture, 32, 24), 51 + static_cast<float>(whole) * (1 - transparency), 2);
        EXPECT_EQ(blueAt(picture, 2, 2), 51);
    }
}

// Fog is measured on the target on which things fade, and that still shows the one before.
TEST(FadingGeometry, LeavesNothingInTheFogBehindIt) {
    Picture pictures[2];
    for (const uint8_t antialiasing : {0, 1}) {
        SceneKit kit(SceneKit::drawing, antialiasing);
        kit.scene->setAmbientColor({1, 1, 1});
        fade(addBox(kit, u"PAINT", {-20, -20, 20}, {20, 20, 21}), 0.5f);
        addBox(kit, u"MIST", {-1.45f, -1.45f, 6.5f}, {1.55f, 1.55f, 7.5f});
        pictures[antialiasing] = kit.render();
    }
    EXPECT_TRUE(matches(pictures[1], pictures[0], {.difference = 12})) << "with samples";
}

TEST(FadingGeometry, BendsThePictureLessAndLess) {
    SceneKit kit;
    kit.scene->setAmbientColor({1, 1, 1});
    kit.scene->setRBufferTexture(kit.addTexture(kit.flatImage(0xFFFF8080)));  // to the right
    addBox(kit, u"PAINT", {-1, -3, 11.5f}, {1, 3, 12.5f});
    IGeometryStatic& air = addBox(kit, u"HOTAIR", {-1.5f, -1.5f, 6.5f}, {1.5f, 1.5f, 7.5f});
    air.getMaterials()->getMaterial(0)->getParameters()->setFloat(0, 1);
    // Hidden while the picture for comparison is taken, so that a pixel counts as moved when it
    // differs from a scene without the air.
    air.setVisible(false);
    const Picture still = kit.render();
    air.setVisible(true);
    const auto countMoved = [&](float transparency) {
        fade(air, transparency);
        const Picture picture = kit.render();
        int moved = 0;
        for (uint32_t x = 0; x < picture.width; ++x) moved += colorAt(picture, x, 24) != colorAt(still, x, 24);
        return moved;
    };
    const int wholly = countMoved(0), half = countMoved(0.6f);
    EXPECT_GT(half, 0);
    EXPECT_GT(wholly, half);
    EXPECT_EQ(countMoved(1), 0);
}

// As where leaves of a meadow cross, or walls lie on each other.
TEST(Mist, EndsOnceWhereSurfacesMeet) {
    SceneKit kit;
    addBox(kit, u"MIST", {-1.5f, -1.5f, 6.5f}, {1.5f, 1.5f, 8.5f});
    // The wall begins at z = 7 and the mist at 6.5, so half a unit of fog lies before it. A second
    // call puts an equal wall in the same place, which must not change the picture.
    const auto addWall = [&] { addBox(kit, u"PAINT", {-3, -3, 7}, {3, 3, 9}).setReceivesFogVolumes(true); };
    addWall();
    const Picture one = kit.render();
    addWall();
    EXPECT_GT(blueAt(one, 32, 24), 10);
    EXPECT_TRUE(matches(kit.render(), one));
}

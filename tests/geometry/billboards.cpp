/*
 * Renders a textured square that turns to the camera and reads four pixels around the middle of a
 * small screen. Each test puts the billboard of its kit into a layer of the scene, changes the
 * camera, the size, the axis or the visibility, and compares the colours with the upright picture
 * or with black.
 */
#include "geometry/cornerskit.h"

using namespace renderer;

namespace {

// At a distance of 10, a pixel is a little more than a fifth of a unit.
struct BillboardKit : CornersKit {
    BillboardKit() : billboard(geometry.createGeometryBillboard(addCornersTexture())) {
        billboard->setPosition({0, 0, 10});
        billboard->setSize(2, 2);
    }

    ReleasePtr<IGeometryBillboard> billboard;
};

}  // namespace

TEST(Billboards, FaceTheCamera) {
    BillboardKit kit;
    kit.scene->addGeometry(kit.billboard.get(), IScene::normal);
    // Reads columns 27 and 36 and rows 19 and 28, just inside the square; at 12 the points lie
    // outside it.
    EXPECT_EQ(kit.cornersAt(5), kit.upright);
    EXPECT_EQ(kit.cornersAt(12), kit.nothing);

    // Also when it is rolled, or looks from elsewhere.
    ICamera& camera = *kit.view->getCamera();
    kit.aim(camera, {}, {0, 0, 1}, {1, 0, 0});
    EXPECT_EQ(kit.cornersAt(5), kit.upright);
    kit.aim(camera, {10, 0, 10}, {-1, 0, 0});
    EXPECT_EQ(kit.cornersAt(5), kit.upright);

    // An axis says where its own top is.
    kit.billboard->setAxis({0, 1, 0});
    EXPECT_EQ(kit.cornersAt(5), kit.upright);
    kit.aim(camera, {}, {0, 0, 1}, {1, 0, 0});
    // With +x as the camera's up, the world's +y points to the left of the screen. The picture's
    // green corner, at +x and +y, therefore comes out at the upper left, and its white one, at +x
    // and -y, at the upper right.
    EXPECT_EQ(kit.cornersAt(5), (CornersKit::Colors{kit.green, kit.white, kit.red, kit.blue}));
    kit.billboard->clearAxis();
    EXPECT_EQ(kit.cornersAt(5), kit.upright);
}

TEST(Billboards, KeepTheirSizeOnTheScreen) {
    BillboardKit kit;
    kit.scene->addGeometry(kit.billboard.get(), IScene::normal);
    kit.billboard->setScreenSized(true);
    kit.billboard->setSize(0.2f, 0.2f);
    for (const float distance : {2.0f, 10.0f, 100.0f}) {
        kit.billboard->setPosition({0, 0, distance});
        EXPECT_EQ(kit.cornersAt(8), kit.upright) << distance;
        EXPECT_EQ(kit.cornersAt(11), kit.nothing) << distance;
    }
}

TEST(Billboards, StandBehindEverythingAroundTheCamera) {
    BillboardKit kit;
    EXPECT_TRUE(kit.scene->addGeometry(kit.billboard.get(), IScene::background));
    for (const CVector3& eye : {CVector3{}, CVector3{500, 20, -3000}}) {
        kit.aim(*kit.view->getCamera(), eye, {0, 0, 1});
        EXPECT_EQ(kit.cornersAt(5), kit.upright);
    }
    // Stands 1000 units before the second eye, much farther than the 10 of the billboard, and
    // hides it all the same.
    const ReleasePtr<IGeometryBillboard> cover(
        kit.geometry.createGeometryBillboard(kit.addTexture(kit.flatImage(kit.green))));
    cover->setPosition({500, 20, -2000});
    cover->setSize(1000, 1000);
    kit.scene->addGeometry(cover.get(), IScene::normal);
    EXPECT_EQ(kit.cornersAt(5), CornersKit::Colors(4, kit.green));
}

TEST(Billboards, ShowNothingWithoutSizeOrWhenHidden) {
    BillboardKit kit;
    kit.scene->addGeometry(kit.billboard.get(), IScene::normal);
    kit.billboard->setSize(2, 0);
    EXPECT_EQ(kit.cornersAt(1), kit.nothing);
    kit.billboard->setSize(2, 2);
    kit.billboard->setVisible(false);
    EXPECT_EQ(kit.cornersAt(1), kit.nothing);
}

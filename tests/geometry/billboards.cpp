#include "scene/scenekit.h"

using namespace renderer;

namespace {

constexpr D3DCOLOR red = 0xFFFF0000, green = 0xFF00FF00, blue = 0xFF0000FF, white = 0xFFFFFFFF, black = 0xFF000000;

// A billboard whose corners have colours of their own: red and green above, blue and white below. At a distance of 10,
// a pixel is a little more than a fifth of a unit.
struct BillboardKit : SceneKit {
    BillboardKit() {
        openCaches();
        billboard.reset(geometry.createGeometryBillboard(addTexture(cornersImage())));
        billboard->setPosition({0, 0, 10});
        billboard->setSize(2, 2);
        createView();
    }

    std::string cornersImage() {
        constexpr D3DCOLOR corners[] = {red, green, blue, white};
        ComPtr<IDirect3DTexture9> texture;
        core.device()->CreateTexture(64, 64, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_SCRATCH, texture.put(), nullptr);
        D3DLOCKED_RECT locked;
        texture->LockRect(0, &locked, nullptr, 0);
        for (int y = 0; y < 64; ++y)
            for (int x = 0; x < 64; ++x)
                reinterpret_cast<D3DCOLOR*>(static_cast<char*>(locked.pBits) + y * locked.Pitch)[x] =
                    corners[y / 32 * 2 + x / 32];
        texture->UnlockRect(0);
        return save(*texture);
    }

    // The colours half-way to the four corners of a square on the screen.
    std::vector<D3DCOLOR> cornersAt(int distance) {
        const Picture picture = render();
        std::vector<D3DCOLOR> colors;
        for (const int y : {24 - distance, 23 + distance})
            for (const int x : {32 - distance, 31 + distance}) colors.push_back(colorAt(picture, x, y));
        return colors;
    }

    ReleasePtr<IGeometryBillboard> billboard;
};

using Colors = std::vector<D3DCOLOR>;
const Colors upright = {red, green, blue, white}, nothing(4, black);

}  // namespace

TEST(Billboards, FaceTheCamera) {
    BillboardKit kit;
    kit.scene->addGeometry(kit.billboard.get(), IScene::normal);
    EXPECT_EQ(kit.cornersAt(5), upright);
    EXPECT_EQ(kit.cornersAt(12), nothing);

    // Also when it is rolled, or looks from elsewhere.
    ICamera& camera = *kit.view->getCamera();
    kit.aim(camera, {}, {0, 0, 1}, {1, 0, 0});
    EXPECT_EQ(kit.cornersAt(5), upright);
    kit.aim(camera, {10, 0, 10}, {-1, 0, 0});
    EXPECT_EQ(kit.cornersAt(5), upright);

    // An axis says where its own top is.
    kit.billboard->setAxis({0, 1, 0});
    EXPECT_EQ(kit.cornersAt(5), upright);
    kit.aim(camera, {}, {0, 0, 1}, {1, 0, 0});
    EXPECT_EQ(kit.cornersAt(5), (Colors{green, white, red, blue}));
    kit.billboard->clearAxis();
    EXPECT_EQ(kit.cornersAt(5), upright);
}

TEST(Billboards, KeepTheirSizeOnTheScreen) {
    BillboardKit kit;
    kit.scene->addGeometry(kit.billboard.get(), IScene::normal);
    kit.billboard->setScreenSized(true);
    kit.billboard->setSize(0.2f, 0.2f);
    for (const float distance : {2.0f, 10.0f, 100.0f}) {
        kit.billboard->setPosition({0, 0, distance});
        EXPECT_EQ(kit.cornersAt(8), upright) << distance;
        EXPECT_EQ(kit.cornersAt(11), nothing) << distance;
    }
}

TEST(Billboards, StandBehindEverythingAroundTheCamera) {
    BillboardKit kit;
    EXPECT_TRUE(kit.scene->addGeometry(kit.billboard.get(), IScene::background));
    for (const CVector3& eye : {CVector3{}, CVector3{500, 20, -3000}}) {
        kit.aim(*kit.view->getCamera(), eye, {0, 0, 1});
        EXPECT_EQ(kit.cornersAt(5), upright);
    }
    const ReleasePtr<IGeometryBillboard> nearer(
        kit.geometry.createGeometryBillboard(kit.addTexture(kit.flatImage(green))));
    nearer->setPosition({500, 20, -2000});
    nearer->setSize(1000, 1000);
    kit.scene->addGeometry(nearer.get(), IScene::normal);
    EXPECT_EQ(kit.cornersAt(5), Colors(4, green));
}

TEST(Billboards, ShowNothingWithoutSizeOrWhenHidden) {
    BillboardKit kit;
    kit.scene->addGeometry(kit.billboard.get(), IScene::normal);
    kit.billboard->setSize(2, 0);
    EXPECT_EQ(kit.cornersAt(1), nothing);
    kit.billboard->setSize(2, 2);
    kit.billboard->setVisible(false);
    EXPECT_EQ(kit.cornersAt(1), nothing);
}

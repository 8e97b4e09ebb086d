/*
 * Checks the pictures that mirrors, water and windows show in a view. Each test asks the view for
 * an instance of a scene render, puts boxes of pure colours into the scene, renders and takes the
 * instance's textures. The middle of a colour in such a texture is compared with the place where
 * the view's own camera would show a given point, so a mirrored box is expected at its mirror
 * image. An instance and its scene render find each other by number: 7 for the mirror of the
 * fixture, 9 in the last test.
 */
#include "framekit.h"
#include "mirrorviewer.h"

#include <optional>

using namespace renderer;

namespace {

constexpr uint32_t picture = 1, reflection = 2, refraction = 4;
constexpr ColorRGBA solidRed = {1, 0, 0}, solidGreen = {0, 1, 0};
constexpr D3DCOLOR red = 0xFFFF0000, green = 0xFF00FF00;

// The middle of all pixels of a colour, from -1 to 1 across the picture with y up.
std::optional<CVector2> find(const Picture& picture, D3DCOLOR color) {
    // Adds up pixel centres, hence the halves. A single pixel at x 32 of 64 gives 32.5 * 2 / 64 -
    // 1, about 0.016.
    CVector2 sum;
    float count = 0;
    for (uint32_t y = 0; y < picture.height; ++y) {
        for (uint32_t x = 0; x < picture.width; ++x) {
            if (colorAt(picture, x, y) != color) continue;
            sum += {static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f};
            ++count;
        }
    }
    // Empty when no pixel has exactly this colour, which also keeps a zero count out of the
    // divisions below.
    if (count == 0) return {};
    return CVector2{sum.x / count * 2 / static_cast<float>(picture.width) - 1,
                    1 - sum.y / count * 2 / static_cast<float>(picture.height)};
}

struct PlanarViews : testing::Test, protected FrameKit {
    PlanarViews() {
        createView();
        mirror->setFullPrecision(true);
        scene->addSceneRender(mirror.get());
    }

    // Where the view would show a point, in pictures that may show more than the view.
    CVector2 placeOf(const CVector3& point, float scale) {
        // Division by w turns clip space into -1 to 1. A picture that shows more than the view has
        // the same point nearer to its middle, by the scale.
        const CVector4 place = transformVector4({point.x, point.y, point.z, 1}, view->camera().viewProjection());
        return CVector2{place.x, place.y} * (scale / place.w);
    }
    void expectAt(IDirect3DTexture9* texture, D3DCOLOR color, const CVector3& point, float scale) {
        const auto place = find(::takePicture(texture), color);
        // Ends only this function when the colour is missing, as the lines below read the place;
        // the calling test goes on.
        ASSERT_TRUE(place);
        const CVector2 expected = placeOf(point, scale);
        // In a picture 64 wide a pixel spans 2 / 64 = 0.031, so this allows an error of about one
        // pixel.
        EXPECT_NEAR(place->x, expected.x, 0.03f);
        EXPECT_NEAR(place->y, expected.y, 0.03f);
    }

    MirrorViewer viewer;
    // Made from the scenes of the base, which is built first, and released before the base lets go
    // of its scene.
    ReleasePtr<ISceneRender> mirror{scenes.createSceneRender(7)};
};

}  // namespace

TEST_F(PlanarViews, AMirrorShowsWhatIsBeforeIt) {
    const ReleasePtr<ISceneRenderInst> shown(view->getSceneRenderInst(7, picture, viewer));
    mirror->setPlane({0, 0, -1, 10});  // 10 before the eye, and turned to it
    BoxGeometry& marker = add({{{{-3, 1, 4}, {0.5f, 0.5f, 0.5f}}, solidRed}});
    add({{{{2, 0, 15}, {4, 4, 1}}, solidGreen}});  // behind the mirror
    render();
    // The plane is z = 10, so the box at z 4 has its image at 2 * 10 - 4 = 16.
    expectAt(shown->getTexture(picture), red, {-3, 1, 16}, 1);
    EXPECT_FALSE(find(::takePicture(shown->getTexture(picture)), green));
    EXPECT_FALSE(shown->getTexture(reflection)) << "nobody asked for it";

    // While nobody sees the mirror, its picture stays as it was: the box moves to x 3 but is still
    // expected at -3.
    viewer.visible = false;
    marker.boxes[0].place.center.x = 3;
    render();
    expectAt(shown->getTexture(picture), red, {-3, 1, 16}, 1);
    viewer.visible = true;
    mirror->setPlane({0, 0, 1, -10});  // seen from behind
    render();
    EXPECT_FALSE(find(::takePicture(shown->getTexture(picture)), red));
}

TEST_F(PlanarViews, AMirrorInTheForegroundIsSeenThroughTheLensOfThat) {
    const ReleasePtr<ISceneRenderInst> shown(view->getSceneRenderInst(7, picture, viewer));
    mirror->setPlane({0, 0, -1, 10});
    add({{{{-3, 1, 4}, {0.5f, 0.5f, 0.5f}}, solidRed}});
    viewer.layer = IScene::foreground;
    viewer.box.center.z = -10;  // behind the eye of the scene
    // This camera looks towards -z and has the viewer before it, while the scene's camera has it
    // behind. What the mirror shows is still measured with the scene's camera.
    aim(*view->getForegroundCamera(), {}, {0, 0, -1}, {0, 1, 0});
    render();
    expectAt(shown->getTexture(picture), red, {-3, 1, 16}, 1);
}

TEST_F(PlanarViews, WaterShowsTheSkyAndItsGround) {
    const ReleasePtr<ISceneRenderInst> shown(view->getSceneRenderInst(7, reflection | refraction, viewer));
    // Direction and up are perpendicular, -0.2 + 0.2 = 0, because aim uses them as axes without
    // correcting them.
    aim(*view->getCamera(), {0, 2, 0}, normalizeVector3({0, -0.2f, 1}), normalizeVector3({0, 1, 0.2f}));
    mirror->setPlane({0, 1, 0, 0});
    // What stands here, then another place.
    for (const CVector3& way : {CVector3{}, CVector3{0, 50, 0}}) {
        // The boxes stand at their place minus the way, so the transform brings them to the same
        // spots in both rounds. Those of the first round stay in the scene and come out 50 higher
        // in the second.
        mirror->setTransform({}, way, true);
        add({{{CVector3{-2, -1, 10} - way, {0.4f, 0.4f, 0.4f}}, solidRed}});  // in the water
        add({{{CVector3{2, 1, 10} - way, {0.4f, 0.4f, 0.4f}}, solidGreen}});  // above it
        render();
        // These pictures reach 1.2 times as far as the view, and 1 / 1.2 = 0.8333.
        constexpr float scale = 0.8333333f;
        expectAt(shown->getTexture(reflection), green, {2, -1, 10}, scale);
        // Through the surface, the box 1 below it appears at three quarters of its depth.
        expectAt(shown->getTexture(refraction), red, {-2, -0.75f, 10}, scale);
        EXPECT_FALSE(find(::takePicture(shown->getTexture(reflection)), red));
        EXPECT_FALSE(find(::takePicture(shown->getTexture(refraction)), green));
    }
}

TEST_F(PlanarViews, AWindowShowsWhatLiesBehindItInAnotherPlace) {
    const ReleasePtr<ISceneRenderInst> shown(view->getSceneRenderInst(7, picture, viewer));
    constexpr CVector3 way = {0, 0, 70};
    mirror->setPlane({0, 0, -1, 10});
    mirror->setTransform({}, way, false);
    // The red box stands at z -54, and the way of 70 brings it to 16, behind the window at 10. The
    // green one comes to 5, before the window, and must not show.
    add({{{CVector3{-3, 1, 16} - way, {0.5f, 0.5f, 0.5f}}, solidRed}});
    add({{{CVector3{2, 0, 5} - way, {0.5f, 0.5f, 0.5f}}, solidGreen}});  // on this side
    render();
    expectAt(shown->getTexture(picture), red, {-3, 1, 16}, 1);
    EXPECT_FALSE(find(::takePicture(shown->getTexture(picture)), green));
}

TEST_F(PlanarViews, FollowTheScene) {
    // No scene render has the number 9 yet, so the instance has no texture until one is added.
    const ReleasePtr<ISceneRenderInst> early(view->getSceneRenderInst(9, picture, viewer));
    EXPECT_FALSE(early->getTexture(picture));
    const ReleasePtr<ISceneRender> late(scenes.createSceneRender(9));
    scene->addSceneRender(late.get());
    const auto sizeOf = [](IDirect3DTexture9* texture) {
        D3DSURFACE_DESC size;
        texture->GetLevelDesc(0, &size);
        return std::pair(size.Width, size.Height);
    };
    ASSERT_TRUE(early->getTexture(picture));
    EXPECT_EQ(sizeOf(early->getTexture(picture)), std::pair(64u, 48u));
    late->setKind(ISceneRender::half);
    EXPECT_EQ(sizeOf(early->getTexture(picture)), std::pair(32u, 24u));
    late->setKind(ISceneRender::eighth);
    EXPECT_EQ(sizeOf(early->getTexture(picture)), std::pair(8u, 6u));
    render();  // there is a view of its own now, which hears of the scene's objects
    BoxGeometry& box = add({{{{0, 1, 4}, {0.5f, 0.5f, 0.5f}}, solidRed}});
    render();
    scene->removeGeometry(static_cast<IGeometry*>(&box));
    render();
    box.release();

    core.discardDeviceObjects();
    EXPECT_FALSE(early->getTexture(picture));
    core.restoreDeviceObjects();
    EXPECT_TRUE(early->getTexture(picture));
    const ReleasePtr<ISceneRender> copy(scenes.createSceneRender(9));
    // Two scene renders now share a number, and the instance follows the larger: full size against
    // an eighth.
    scene->addSceneRender(copy.get());
    EXPECT_EQ(sizeOf(early->getTexture(picture)), std::pair(64u, 48u)) << "it is larger than the first one";
    scene->removeSceneRender(copy.get());
    ASSERT_TRUE(early->getTexture(picture)) << "the first one is still there";
    EXPECT_EQ(sizeOf(early->getTexture(picture)), std::pair(8u, 6u));
    scene->removeSceneRender(late.get());
    EXPECT_FALSE(early->getTexture(picture));
    // The instance outlives the last scene render of its number, and a frame must still work.
    render();
}

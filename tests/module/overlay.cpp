/*
 * Draws fonts and triangles straight through a renderer, without a scene object, and looks at the
 * result in pixels, in the log or in the view that a drawing has kept. Frames run from beginScene
 * to endScene, with pushTarget and popTarget paired between them. The tests cover missing fonts, a
 * camera that moves after the drawing was made, a lost device and depth across clearings.
 */
#include "norvane/auxgeometry.h"
#include "norvane/font.h"
#include "norvane/image.h"
#include "scene/testcamera.h"
#include "testhost.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

using namespace renderer;

TEST(Renderer, GivesNullForFontsThatItDoesNotHave) {
    TestHost host;
    const TestRendererPtr renderer = host.createRenderer();
    EXPECT_EQ(renderer->loadBitmapFont(u"missing"), nullptr);
    // A font of size 0 is refused, even where the typeface could be found.
    EXPECT_EQ(renderer->createWindowsFont("Arial", 0, false, false), nullptr);
    const ReleasePtr<IFont> font(renderer->loadBitmapFont(u"dejavu18"));
    ASSERT_TRUE(font);
    EXPECT_EQ(font->getLineHeight(), 18);
}

// A drawing keeps what its camera saw when it was made.
TEST(Renderer, DrawsFromWhereTheCameraStood) {
    TestHost host;
    const TestRendererPtr renderer = host.createRenderer();
    TestCamera camera(2);
    camera.setOrientation({}, {0, 0, 5});
    const ReleasePtr<IDrawing> drawing(renderer->createDrawing(&camera));
    camera.setOrientation({}, {0, 0, 9});
    EXPECT_EQ(drawing->getRenderer(), renderer.get());
    const CViewFrustum& view = *drawing->getViewFrustum();
    // The camera is given the offset of the world from the eye, so 5 puts the eye at -5. A drawing
    // that followed the camera would show -9 here.
    EXPECT_EQ(view.eye, CVector3(0, 0, -5));
    EXPECT_NEAR(view.near, camera.getNear(), 1e-4f);
    EXPECT_NEAR(view.far, camera.getFar(), 0.5f);
    // The camera was made with an aspect of 2, hence a view twice as wide as it is high.
    EXPECT_NEAR(view.halfWidth, 2 * view.halfHeight, 1e-5f);
}

// A game may go on drawing for minutes while its device is lost.
TEST(Renderer, DoesNotFillTheLogWhileTheDeviceIsLost) {
    TestHost host;
    const TestRendererPtr renderer = host.createRenderer();
    const ReleasePtr<IFont> font(renderer->createWindowsFont("Arial", 12, false, false));
    // Counted after the start and the making of the font, so that only lines written in the lost
    // frames make a difference.
    const size_t lines = host.logger.lines().size();
    devicehooks::loseDevice(TestHost::device(*renderer));
    for (int frame = 0; frame < 3; ++frame) {
        renderer->beginScene();
        font->drawText(0, 0, u"lost", nullptr, {1, 1, 1, 1});
        renderer->endScene();
        renderer->getPrimarySurface()->present(nullptr, 0);
    }
    EXPECT_TRUE(renderer->isDeviceLost());
    EXPECT_EQ(host.logger.lines().size(), lines) << host.logger.lines().back().text;
}

// Without a scene, nothing else makes room for the next frame.
TEST(Renderer, HidesNothingBehindWhatWasDrawnBeforeAClearing) {
    TestHost host(u"<renderer/>");
    const TestRendererPtr renderer = host.createRenderer();
    ASSERT_TRUE(renderer) << host.failure();
    const ReleasePtr<IImageRT> picture(renderer->createImageRT(16, 16, false));
    picture->ensureDepth();
    ITargetSurface *screen = renderer->getPrimarySurface(), *small = picture->getTargetSurface();
    TestCamera camera(1);
    const ReleasePtr<IDrawing> drawing(renderer->createDrawing(&camera));
    const auto fill = [&](float distance, const ColorRGB& color) {
        // Large enough to fill the view: the long side runs along y = x - 200, so even the corner
        // at 99, -99 lies inside, since the side passes there at -101.
        drawing->drawTriangle({-99, 99, distance}, {299, 99, distance}, {-99, -299, distance}, color, false,
                              DepthMode::standard);
    };
    const auto isFilledWith = [](ITargetSurface* surface, uint32_t color) {
        uint32_t width, height;
        surface->getSize(&width, &height);
        // The product is made in size_t, so that it does not wrap at 32 bits.
        std::vector<uint32_t> pixels(size_t{width} * height);
        EXPECT_TRUE(surface->readPixels(pixels.data()));
        // The top byte, alpha, is left out of the comparison.
        return std::ranges::all_of(pixels, [&](uint32_t pixel) { return (pixel & 0xFFFFFF) == color; });
    };

    renderer->beginScene();
    screen->clear({});
    fill(2, {1, 0, 0});
    // Green lies at 5, behind the red at 2, and must stay hidden.
    fill(5, {0, 1, 0});
    EXPECT_TRUE(isFilledWith(screen, 0xFF0000));
    renderer->pushTarget(small);
    screen->clear({});  // all of it, though the target is smaller
    small->clear({});
    fill(5, {0, 0, 1});
    renderer->popTarget(small);
    // The same green at the same distance shows this time, because the clearing between has
    // removed the depth of the red triangle. If that clearing had covered just 16 x 16 pixels, or
    // had left the depth as it was, red would remain.
    fill(5, {0, 1, 0});
    renderer->endScene();
    EXPECT_TRUE(isFilledWith(small, 0x0000FF));
    EXPECT_TRUE(isFilledWith(screen, 0x00FF00));
}

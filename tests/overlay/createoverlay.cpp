/*
 * Checks what a program meets at the renderer's interface when it makes fonts and drawings, and
 * when it goes on drawing after the device is lost. Fonts that can't be had come back as null, a
 * drawing holds the view of the moment it was created, and frames on a lost device add nothing to
 * the log.
 */
#include "core/testrenderer.h"
#include "norvane/auxgeometry.h"
#include "norvane/font.h"
#include "scene/testcamera.h"

#include <gtest/gtest.h>

using namespace renderer;

TEST(Renderer, GivesNullForFontsThatItDoesNotHave) {
    TestHost host;
    const TestRendererPtr renderer = host.createRenderer();
    EXPECT_EQ(renderer->loadBitmapFont(u"missing"), nullptr);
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
    // If the drawing followed its camera, the eye below would be at -9 instead of -5.
    camera.setOrientation({}, {0, 0, 9});
    EXPECT_EQ(drawing->getRenderer(), renderer.get());
    const CViewFrustum& view = *drawing->getViewFrustum();
    EXPECT_EQ(view.eye, CVector3(0, 0, -5));
    EXPECT_NEAR(view.near, camera.getNear(), 1e-4f);
    EXPECT_NEAR(view.far, camera.getFar(), 0.5f);
    // The camera was made with 2, the ratio of the view's width to its height.
    EXPECT_NEAR(view.halfWidth, 2 * view.halfHeight, 1e-5f);
}

// A game may go on drawing for minutes while its device is lost.
TEST(Renderer, DoesNotFillTheLogWhileTheDeviceIsLost) {
    TestHost host;
    const TestRendererPtr renderer = host.createRenderer();
    const ReleasePtr<IFont> font(renderer->createWindowsFont("Arial", 12, false, false));
    // Counted after the font is made, so that only lines from the lost frames can make a
    // difference.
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

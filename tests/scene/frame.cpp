/*
 * Renders small scenes of plain boxes and compares single pixels with colours worked out by hand.
 * The pictures are 64 by 48 pixels, so (32, 24) is the middle. The tests go from layers,
 * transparency, background images and wireframe to bending, composers and HDR. Several render the
 * same kit repeatedly, so boxes, views and earlier pictures carry over from one step to the next.
 * Hosts that draw in between do so through callbacks handed to render.
 */
#include "framekit.h"

using namespace renderer;

namespace {

constexpr D3DCOLOR red = 0xFFFF0000, green = 0xFF00FF00, blue = 0xFF0000FF, black = 0xFF000000;
constexpr ColorRGBA solidRed = {1, 0, 0}, solidGreen = {0, 1, 0}, solidBlue = {0, 0, 1};
}  // namespace

TEST(Frame, DrawsTheLayersOneOverTheOther) {
    FrameKit kit;
    // The depths 3, 8 and 20 run against the order of the layers, so a comparison of depth alone
    // would show the wrong box each time.
    kit.add({{{{0, 0, 3}, {1, 1, 0.1f}}, solidRed}}, IScene::background);
    EXPECT_EQ(colorAt(kit.render(), 32, 24), red);
    kit.add({{{{0, 0, 8}, {1, 1, 0.1f}}, solidGreen}});
    EXPECT_EQ(colorAt(kit.render(), 32, 24), green) << "though it is farther away";
    kit.add({{{{0, 0, 20}, {1, 1, 0.1f}}, solidBlue}}, IScene::foreground);
    SCENE_RENDER_STAT statistics;
    const Picture picture = kit.render({.clearColor = {1, 1, 1}, .statistics = &statistics});
    EXPECT_EQ(colorAt(picture, 32, 24), blue);
    EXPECT_EQ(colorAt(picture, 2, 2), 0xFFFFFFFF);
    EXPECT_EQ(statistics.draws, 3u);
    // Three boxes of 12 triangles.
    EXPECT_EQ(statistics.triangles, 36u);
    // Another angle of view makes the foreground alone smaller.
    kit.view->getForegroundCamera()->setFov(2.5f);
    // Half of 2.5 has the tangent 3.01, so the blue box at 20 is only 24 / (3.01 * 20) = 0.4
    // pixels high to each side of the middle and no longer reaches row 22.
    EXPECT_EQ(colorAt(kit.render(), 32, 22), green);
}

TEST(Frame, ShowsNoInnerSidesOfWhatIsSeenThrough) {
    constexpr ColorRGBA darkRed = {0.5f, 0, 0}, darkBlue = {0, 0, 0.5f};  // bright light leaves them alone
    for (const char* configuration : {SceneKit::drawing, "<renderer><HDR/></renderer>"}) {
        for (const uint8_t antialiasing : {0, 1}) {
            SCOPED_TRACE(configuration + std::string(antialiasing ? ", antialiased" : ""));
            FrameKit kit(configuration, antialiasing);
            kit.add({{{{0, 0, 30}, {30, 30, 1}}, darkBlue}});
            BoxGeometry& cross = kit.add({{{{0, 0, 6}, {3, 1, 1}}, darkRed}, {{{0, 0, 6}, {1, 3, 1.2f}}, darkRed}});
            // A quarter of what is behind shows through: blue is 0x80 / 4 = 0x20 and red 0x60. If
            // the crossing were blended twice, red would rise to 0x78 there.
            cross.setTransparency(0.25f);
            const Picture picture = kit.render();
            int most = 0;
            for (uint32_t pixel = 0; pixel < 64 * 48; ++pixel) {
                const D3DCOLOR color = colorAt(picture, pixel % 64, pixel / 64);
                const int covered = static_cast<int>(color >> 16 & 0xFF), behind = static_cast<int>(color & 0xFF);
                most = std::max(most, covered);
                // Where the cross covers a share s of a pixel, red is s * 0x80 and blue the rest,
                // so the sum is 0x80 for any share, at smoothed borders too.
                ASSERT_NEAR(covered + behind, 0x80, 2) << "no border is darker: " << pixel % 64 << ", " << pixel / 64;
            }
            EXPECT_NEAR(most, 0x60, 1) << "where they cross, too";
            EXPECT_NEAR(static_cast<int>(colorAt(picture, 32, 24) & 0xFF), 0x20, 1);
        }
    }
}

TEST(Frame, HidesWhatIsSeenThroughBehindTheForeground) {
    FrameKit kit;
    kit.add({{{{0, 0, 2}, {9, 9, 0.1f}}, {0, 0, 1}}});
    kit.add({{{{-2, 0, 6}, {2, 9, 1}}, solidRed}}, IScene::foreground);
    BoxGeometry& glass = kit.add({{{{0, 0, 9}, {9, 9, 1}}, solidGreen}}, IScene::foreground);
    glass.setTransparency(0.2f);
    // The second frame must come out like the first, whatever that one left behind.
    for (int frame = 0; frame < 2; ++frame) {
        const Picture picture = kit.render();
        EXPECT_EQ(colorAt(picture, 24, 24), red);
        // A transparency of 0.2 gives green 0.8 * 255 = 0xCC and lets 0.2 * 255 = 0x33 of the blue
        // through. The blue box is nearer, at 2, but its layer lies beneath.
        EXPECT_EQ(colorAt(picture, 40, 24), 0xFF00CC33) << "before all that is not in the foreground";
    }
}

TEST(Frame, LaysABackgroundImageUnderEverything) {
    FrameKit kit;
    const ComPtr<CRImageCustom> image(new CRImageCustom(kit.textures.manager(), 2, 1, true));
    uint32_t pitch = 0;
    auto* pixels = static_cast<D3DCOLOR*>(image->lock(&pitch));
    pixels[0] = 0xFF0000FF;
    pixels[1] = 0x80000080;  // multiplied by its alpha
    image->unlock();
    const auto draw = [&] { return kit.render({.clearColor = {1, 0, 0}, .background = image.get()}); };
    EXPECT_EQ(colorAt(draw(), 0, 24), blue);
    // The second pixel covers half: red keeps 255 - 128 = 0x7F, and blue stays 0x80 because it is
    // multiplied by alpha already.
    EXPECT_EQ(colorAt(draw(), 60, 24), 0xFF7F0080);
    // Light that is added afterwards is still added.
    BoxGeometry& lit = kit.add({{{{0, 0, 6}, {9, 9, 1}}, {0.2f, 0.2f, 0}}});
    // The second pass adds the same colour again: 0.4 * 255 = 102 = 0x66. The opaque first pass
    // hides the image, so no blue is left.
    lit.passes = 2;
    EXPECT_EQ(colorAt(draw(), 32, 24), 0xFF666600);
}

TEST(Frame, LetsTheHostDrawSolidAmongLines) {
    struct Host : ISceneView::IRenderCallback {
        explicit Host(Core& core) : core(core) {}
        void* query(uint32_t) override { return nullptr; }
        // Drawn while the scene is in wireframe. The pixel (4, 4) lies inside this square and
        // would stay empty if only its outline came out.
        void drawNormal() override { core.quads().fillRect({0, 0, 8, 8}, 1); }
        void drawRBuffer() override {}
        Core& core;
    };
    FrameKit kit;
    Host host(kit.core);
    kit.add({{{{0, 0, 6}, {2, 2, 1}}, solidGreen}});
    const Picture picture = kit.render({.wireframe = true, .callback = &host});
    EXPECT_EQ(colorAt(picture, 4, 4), 0xFFFFFFFF);
    EXPECT_EQ(colorAt(picture, 28, 24), black) << "between the lines";
    int lines = 0;
    // Row 20 crosses the box above its middle. More than one green pixel shows that there are
    // edges, while (28, 24) shows that the faces are open.
    for (uint32_t x = 0; x < 64; ++x) lines += colorAt(picture, x, 20) == green;
    EXPECT_GT(lines, 1);
}

TEST(Frame, BendsThePicture) {
    struct Host : ISceneView::IRenderCallback {
        explicit Host(Core& core) : core(core) {}
        void* query(uint32_t) override { return nullptr; }
        void drawNormal() override {}
        void drawRBuffer() override {
            // The host bends the lower half and the box below the upper one, so both sources of
            // the R-buffer are seen in one picture.
            const Rect lowerHalf = {0, 24, 64, 48};
            core.quads().fillRects({&lowerHalf, 1}, {0, 0, 0, 1});
        }
        Core& core;
    };
    FrameKit kit;
    Host host(kit.core);
    kit.add({{{{10, 0, 10}, {10, 20, 1}}, solidRed}});                   // from the middle to the right
    kit.add({{{{0, 6, 6}, {12, 6, 1}}, {0, 0.2f, 0, 1}}}).bends = true;  // in front of the upper half
    EXPECT_EQ(colorAt(kit.render({.callback = &host}), 30, 12), black) << "not without a pattern";
    kit.scene->setRBufferTexture(kit.addTexture(kit.flatImage(0xFFFF8080)));  // to the right
    const Picture picture = kit.render({.callback = &host});
    // The red box begins at column 32. Column 30 already shows it and column 27 does not, so the
    // picture is taken from a few columns to the right. The green, 0.2 * 255 = 0x33, is added in
    // the upper half only.
    EXPECT_EQ(colorAt(picture, 27, 12), 0xFF003300);
    EXPECT_EQ(colorAt(picture, 30, 12), 0xFFFF3300);
    EXPECT_EQ(colorAt(picture, 27, 36), black);
    EXPECT_EQ(colorAt(picture, 30, 36), red);
    // From column 62 the shift may reach past the right edge; wrapping round would bring in the
    // black left side.
    EXPECT_EQ(colorAt(picture, 62, 36), red) << "not the other side of the picture";
}

TEST(Frame, EndsWithTheComposerOfTheHost) {
    FrameKit kit;
    const ReleasePtr<IImageComposerBuilder> graph(kit.textures.createImageComposerBuilder());
    const uint8_t current = graph->addImage(0), last = graph->addImage(1);
    // Mixes the present picture with the last one by the first float parameter, 0.5 below.
    graph->addColorInterpolate(current, 0, last, 0, 0);
    const ReleasePtr<IImageComposer> composer(graph->build(nullptr));
    ASSERT_TRUE(composer);
    kit.createView().setPostProcess(composer.get());
    const float share = 0.5f;
    kit.view->setPostProcessParameters({.floats = &share});

    EXPECT_EQ(colorAt(kit.render({.clearColor = {1, 0, 0}}), 9, 9), red) << "at first there is no other picture";
    // The new picture is black, so half of the red remains. The shift keeps the alpha in front,
    // hence 0xFF80.
    EXPECT_EQ(colorAt(kit.render(), 9, 9) >> 16, 0xFF80u);
    // Half of the half: the last picture is the mixed result. If it were the plain frame before,
    // black, nothing would be left.
    EXPECT_NEAR(static_cast<int>(colorAt(kit.render(), 9, 9) >> 16 & 0xFF), 0x40, 1) << "it fades away";
    kit.core.discardDeviceObjects();
    EXPECT_TRUE(kit.view->render({}, nullptr, false, nullptr, nullptr)) << "a lost device draws nothing";
    kit.core.restoreDeviceObjects();
    // Pure green, as the stored picture went with the device objects and there is nothing to mix
    // in.
    EXPECT_EQ(colorAt(kit.render({.clearColor = {0, 1, 0}}), 9, 9), green);
    kit.view->setPostProcess(nullptr);
    // Black at once; with the composer half of the green would still be there.
    EXPECT_EQ(colorAt(kit.render(), 9, 9), black);
}

// A small lamp, much brighter than a display can show.
TEST(Hdr, SpreadsTheLightOfWhatIsTooBright) {
    const auto draw = [](FrameKit& kit, float brightness) {
        // Each call adds another lamp to its kit, so a kit is drawn with one brightness only.
        kit.add({{{{0, 0, 10}, {0.3f, 0.3f, 0.1f}}, {brightness, brightness, brightness}}});
        return kit.render({.clearColor = {0, 0, 0.5f}});
    };
    const auto redAt = [](const Picture& picture, uint32_t x) { return colorAt(picture, x, 24) >> 16 & 0xFF; };

    FrameKit bright("<renderer><HDR/></renderer>");
    ASSERT_TRUE(bright.core.capabilities().hdrFormat);
    const Picture glowing = draw(bright, 40);
    EXPECT_GT(redAt(glowing, 32), 0xF0u);
    // Column 38 lies outside the lamp, so red there can only come from the glow, which must grow
    // weaker towards 44. The plain kit below has none in the same place.
    EXPECT_GT(redAt(glowing, 38), 0x10u);
    EXPECT_GT(redAt(glowing, 38), redAt(glowing, 44));
    EXPECT_NEAR(static_cast<int>(colorAt(glowing, 2, 2) & 0xFF), 0x80, 2) << "what a display can show stays";
    ASSERT_TRUE(bright.view->getHDRConstants(3));
    EXPECT_GE(bright.view->getHDRConstants(3)->getFloats()->find("Exposure"), 0);
    EXPECT_FALSE(bright.view->getHDRConstants(4));

    FrameKit plain;
    EXPECT_EQ(redAt(draw(plain, 40), 38), 0u);
    EXPECT_FALSE(plain.view->getHDRConstants(3));
    // Without a blur, on ordinary targets.
    const HdrSettings onlyComposite = {.downsample = "HDRDownsample", .composite = "HDRComposite"};
    plain.createView(&onlyComposite);
    EXPECT_NEAR(static_cast<int>(colorAt(plain.render({.clearColor = {0, 0, 0.5f}}), 2, 2) & 0xFF), 0x80, 1);
    const HdrSettings unknown = {.composite = "Unknown"};
    // A shader that can't be found makes no view, and the reason goes to the sink.
    EXPECT_FALSE(plain.scene->createView(plain.surface.get(), &unknown, &plain.sink));
    EXPECT_EQ(plain.sink.lastText(), "can't load static pixel shader \"Unknown\"");
}

TEST(Hdr, GoesOnAfterTheHostDrewElsewhere) {
    struct Host : ISceneView::IRenderCallback {
        explicit Host(Core& core) : core(core), elsewhere(core.createTargetSurface(4, 4, 0)) {}
        void* query(uint32_t) override { return nullptr; }
        void drawNormal() override {
            // Pushing and popping another target must lead back to the one the scene was drawing
            // to. Otherwise the square would land elsewhere and (4, 4) would stay black.
            core.pushTarget(elsewhere.get());
            core.popTarget(elsewhere.get());
            core.quads().fillRect({0, 0, 8, 8}, 1);
        }
        void drawRBuffer() override {}
        Core& core;
        ReleasePtr<ITargetSurface> elsewhere;
    };
    FrameKit kit("<renderer><HDR/></renderer>");
    Host host(kit.core);
    EXPECT_NE(colorAt(kit.render({.callback = &host}), 4, 4), black);
}

// Shaders of games may take the direction of a blur from its constant, as this one takes both sides of a block.
TEST(Hdr, BlursAlongTheRowsFirst) {
    FrameKit kit;
    // Only blurX is given a shader, so the light can spread in one direction alone.
    const HdrSettings settings = {.downsample = "Downsample4", .blurX = "Downsample4", .composite = "HDRComposite"};
    kit.createView(&settings);
    kit.add({{{{0, 0, 10}, {0.4f, 0.4f, 0.1f}}, {1, 0, 0}}});
    const Picture picture = kit.render();
    // Column 22 and row 14 are both 10 pixels from the middle (32, 24). Colour at the first and
    // none at the second shows that the blur ran along the row.
    EXPECT_NE(colorAt(picture, 22, 24), black);
    EXPECT_EQ(colorAt(picture, 32, 14), black);
}

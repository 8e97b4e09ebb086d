/*
 * Loads the renderer as a module, lets a host create it, and compares the pixels that it draws
 * with expected colours. The drawing tests make the module first, then the host, then the
 * renderer, so that these are destroyed in the reverse order and the module's code outlives what
 * runs in it. A frame is drawn between beginScene and endScene and read back from the primary
 * surface. One test draws from two threads in turn, another keeps a picture in the user's folder
 * from one host to the next, and the last one expects the module to refuse wrong files.
 */
#include "folders.h"
#include "host/host.h"
#include "host/module.h"
#include "norvane/drawing2d.h"
#include "norvane/textures.h"
#include "picture.h"
#include "scratch.h"

#include <gtest/gtest.h>
#include <system.h>

#include <fstream>
#include <thread>

using renderer::IRenderer;

TEST(Module, GivesAHostItsRenderer) {
    const host::Module module;
    host::Host host(sampleDataFolder, scratchFolder());
    const auto renderer = host.createRenderer(*module.factory(), {.width = 64, .height = 48});
    ASSERT_TRUE(renderer) << platform::toUtf8(host.sink.texts.back());
    EXPECT_EQ(renderer->getFactory(), module.factory());

    renderer::IPresentableSurface* screen = renderer->getPrimarySurface();
    std::vector<uint32_t> pixels(64 * 48);
    EXPECT_TRUE(renderer->beginScene());
    screen->clear({1, 0.4f, 0.2f, 1});
    renderer->getDrawing2D()->fillRect({10, 20, 40, 30}, {0, 0, 1});
    EXPECT_TRUE(screen->readPixels(pixels.data()));
    EXPECT_TRUE(renderer->endScene());
    EXPECT_TRUE(screen->present(nullptr, 0));
    // The rectangle is given by left, top, right and bottom, and the last two lie outside it: x
    // ends at 39 and y at 29. The ground is the clear colour in bytes: 0.4 * 255 = 102 = 0x66, and
    // 0.2 * 255 = 51 = 0x33.
    const Picture expected = computePicture(
        64, 48, [](int x, int y) { return x >= 10 && x < 40 && y >= 20 && y < 30 ? 0xFF0000FF : 0xFFFF6633; });
    EXPECT_TRUE(matches(computePicture(64, 48, [&](int x, int y) { return pixels[y * 64 + x]; }), expected));
}

TEST(Module, FollowsItsHostIntoAnotherThread) {
    const host::Module module;
    host::Host host(sampleDataFolder, scratchFolder());
    const auto renderer = host.createRenderer(*module.factory(), {.width = 8, .height = 8});
    ASSERT_TRUE(renderer) << platform::toUtf8(host.sink.texts.back());
    const auto drawFrame = [&](const ColorRGBA& color) {
        uint32_t pixels[8 * 8] = {};
        renderer::IPresentableSurface* screen = renderer->getPrimarySurface();
        renderer->beginScene();
        screen->clear(color);
        screen->readPixels(pixels);
        renderer->endScene();
        screen->present(nullptr, 0);
        return pixels[0];
    };
    uint32_t pixel = 0;
    // The join comes before the pixel is read and before this thread draws again, so the two
    // threads never use the renderer at the same time.
    std::thread([&] { pixel = drawFrame({0, 1, 0, 1}); }).join();
    EXPECT_EQ(pixel, 0xFF00FF00);
    EXPECT_EQ(drawFrame({0, 0, 1, 1}), 0xFF0000FF);
}

// The way that textures.h shows.
TEST(Module, KeepsAPictureOfTheGamesOwn) {
    const host::Module module;
    const std::filesystem::path folder = scratchFolder(), file = folder / "logo.png";
    const std::vector<uint8_t> png = image::writePng({2, 1, {255, 0, 0, 255, 0, 255, 0, 255}});
    std::ofstream(file, std::ios::binary).write(reinterpret_cast<const char*>(png.data()), std::ssize(png));
    // The first run adds the picture to the library and saves it. The second has a new host and
    // renderer with the same user folder, and must find the picture by its name alone.
    for (const bool firstRun : {true, false}) {
        host::Host host(sampleDataFolder, folder / "user");
        const auto renderer = host.createRenderer(*module.factory(), {.width = 8, .height = 8});
        ASSERT_TRUE(renderer) << host.sink.lastText();
        if (firstRun) {
            const ReleasePtr<renderer::ITBImage> picture(
                renderer->getTextureBuilder()->loadImageFromFile(file.u16string().c_str(), nullptr));
            picture->generateMipmaps();
            renderer::ITextureLibrary& library = *renderer->getTextureLibrary();
            library.addColor(static_cast<uint32_t>(renderer::TextureFormat::argb), picture.get(), u"logo");
            ASSERT_TRUE(library.save());
        }
        const ReleasePtr<renderer::IImage> logo(renderer->loadImage(u"logo", &host.sink));
        ASSERT_TRUE(logo) << host.sink.lastText();
        uint32_t pixels[8 * 8] = {};
        renderer->beginScene();
        // The picture has a red texel and a green one beside it. Drawn at x = 3 without scaling,
        // they land in pixels 3 and 4 of the first row.
        renderer->getDrawing2D()->drawImageAt(logo.get(), {3, 0});
        renderer->endScene();
        renderer->getPrimarySurface()->readPixels(pixels);
        EXPECT_EQ(pixels[3], 0xFFFF0000);
        EXPECT_EQ(pixels[4], 0xFF00FF00);
    }
}

TEST(Module, IsNotAnyLibrary) {
    EXPECT_THROW(host::Module("/no/such/module.so"), std::runtime_error);
    EXPECT_THROW(host::Module(platform::programFolder() / "libnorvane_platform.so"), std::runtime_error);
}

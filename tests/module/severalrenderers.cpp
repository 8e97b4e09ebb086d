/*
 * Runs one program in four threads at once, then once more by itself, and expects the four
 * pictures to match the last, with NullDev in the configuration and without it. Each run makes its
 * own host and renderer but is given the same user folder. A run returns what it read from the
 * primary surface; a failure leaves it as an exception, which the future carries to the thread of
 * the test.
 */
#include "folders.h"
#include "host/host.h"
#include "module/factory.h"
#include "norvane/drawing2d.h"
#include "norvane/font.h"
#include "norvane/imagecomposer.h"
#include "norvane/texturebuilder.h"
#include "picture.h"
#include "scratch.h"

#include <future>

using namespace renderer;

namespace {

constexpr uint32_t width = 64, height = 48;

// A program's whole use of a renderer: generated shaders, a texture that moves, text, and the tool that compresses.
Picture runProgram(const std::filesystem::path& user, std::string_view configuration) {
    host::Host host(sampleDataFolder, user, configuration);
    const auto renderer = host.createRenderer(factory(), {.width = width, .height = height});
    if (!renderer) throw std::runtime_error(host.sink.lastText());

    std::vector<uint32_t> pixels(size_t{width} * height, 0xFF4080C0);
    // This image is not drawn; its conversion makes the compressor run while other threads do the
    // same.
    const auto compressed =
        host::owned(renderer->getTextureBuilder()->createImageFromPixels(pixels.data(), width, height, false));
    compressed->convert(ITBImage::dxt1);

    const auto water = host::owned(renderer->loadImage(u"water", &host.sink));
    const auto font = host::owned(renderer->createWindowsFont("Arial", 20, false, false));
    const auto graph = host::owned(renderer->createImageComposerBuilder());
    const uint8_t input[] = {graph->addImage(0), 0}, turn[] = {0};
    graph->addLibraryNode("hue", {.inputCount = 1, .floatCount = 1, .inputs = input, .floats = turn}, nullptr);
    const auto composer = host::owned(graph->build(nullptr));
    if (!water || !font || !composer) throw std::runtime_error("something is missing: " + host.sink.lastText());

    water->update(500'000'000);
    renderer->beginScene();
    const IC_IMAGE images[] = {{water.get()}};
    const float third[] = {1.0f / 3};
    composer->render({.floats = third, .images = images});
    font->drawText(4, 4, u"Text", nullptr, {1, 1, 1, 1});
    // The buffer that gave the image its texels serves again, as image and surface are both 64 by
    // 48.
    renderer->getPrimarySurface()->readPixels(pixels.data());
    renderer->endScene();
    renderer->getPrimarySurface()->present(nullptr, 0);
    return computePicture(width, height, [&](int x, int y) { return pixels[static_cast<size_t>(y) * width + x]; });
}

}  // namespace

// They have the process, its libraries and the caches in common.
TEST(Renderers, RunInThreadsOfTheirOwn) {
    const std::filesystem::path user = scratchFolder();
    for (const std::string_view configuration : {"<renderer><NullDev/></renderer>", "<renderer/>"}) {
        std::vector<std::future<Picture>> programs;
        // Without the async policy a run may be put off until get(), and the four could then
        // follow one another.
        for (int i = 0; i < 4; ++i) programs.push_back(std::async(std::launch::async, runProgram, user, configuration));
        std::vector<Picture> pictures;
        for (std::future<Picture>& program : programs) pictures.push_back(program.get());
        // Each get() has waited for its run, so nothing runs beside this one.
        const Picture alone = runProgram(user, configuration);
        for (const Picture& picture : pictures) EXPECT_TRUE(matches(picture, alone)) << configuration;
    }
}

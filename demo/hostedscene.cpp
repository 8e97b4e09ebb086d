/*
 * Starts the renderer for a scene and offers what such scenes share: fonts, prefabs made from mesh
 * descriptions, a line with the frame time and a picture file. The constructor throws if there is
 * no renderer, so the other methods use it without a test.
 */
#include "hostedscene.h"

#include "foundation/streams.h"
#include "host/text.h"
#include "image/png.h"

#include <cstdio>
#include <fstream>
#include <stdexcept>

// The members are built as the class declares them, module_ and host_ before renderer_, which
// needs both. Without a window the renderer does not wait for the display, so that frames can be
// timed.
HostedScene::HostedScene(const Display& display, std::string_view configuration)
    : display_(display),
      host_(SAMPLE_DATA, USER_FOLDER, configuration),
      renderer_(host_.createRenderer(*module_.factory(),
                                     {.width = display.width, .height = display.height, .vsync = display.window != 0},
                                     display.window)) {
    if (!renderer_) throw std::runtime_error("The renderer does not start: " + host_.sink.lastText());
}

ReleasePtr<renderer::IFont> HostedScene::createFont(uint32_t size, bool bold) {
    auto font = host::owned(renderer_->createWindowsFont("Arial", size, bold, false));
    if (!font) throw std::runtime_error("There is no font");
    return font;
}

void HostedScene::importPrefab(const std::string& name, std::string_view mesh, bool hasBones) {
    CMemoryReadStream source(mesh);
    CMemoryWriteStream prefab;
    host::ErrorSink sink;
    const bool imported = hasBones ? renderer_->importPrefabBAnim(&prefab, &source, nullptr, &sink)
                                   : renderer_->importPrefabRigid(&prefab, &source, nullptr, &sink);
    if (!imported) throw std::runtime_error("Can't import the prefab " + name + ": " + sink.lastText());
    const std::filesystem::path folder = USER_FOLDER "/prefab/demo";
    std::filesystem::create_directories(folder);
    // A file of the same name from an earlier run is replaced.
    std::ofstream(folder / name, std::ios::binary) << prefab.bytes;
}

void HostedScene::drawFrameTime(renderer::IFont& font, double frameTime, int32_t right, int32_t top) {
    char text[32];
    std::snprintf(text, sizeof text, "%.1f ms a frame", frameTime);
    const WText wide = host::toWide(text);
    renderer::TextSize size;
    // The text is measured first because drawText begins at the left: with right at 1240 and a
    // width of 100 it starts at 1140.
    font.getTextExtent(&size, wide.c_str());
    font.drawText(right - size.width, top, wide.c_str(), nullptr, {paper.r, paper.g, paper.b});
}

void HostedScene::save(const std::filesystem::path& path) {
    // One factor is widened before the product, which is then not limited to 32 bits.
    std::vector<uint32_t> pixels(size_t{display_.width} * display_.height);
    if (!renderer_->getPrimarySurface()->readPixels(pixels.data())) throw std::runtime_error("Can't take the picture");
    image::Picture picture = {display_.width, display_.height, {}};
    for (const uint32_t pixel : pixels) {
        // Red is taken from bits 16 to 23, then green and blue, so 0x00112233 becomes 11 22 33 FF.
        // The top byte is ignored and the picture is opaque.
        for (const int shift : {16, 8, 0}) picture.rgba.push_back(static_cast<uint8_t>(pixel >> shift));
        picture.rgba.push_back(0xFF);
    }
    const std::vector<uint8_t> file = image::writePng(picture);
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(file.data()), std::ssize(file));
}

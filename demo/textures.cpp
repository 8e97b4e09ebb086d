/*
 * Lays out a fixed table of panels as a wall and draws each through one relief composer, fed with
 * a color image and a normal map. The constructor loads one surface per panel in the order of the
 * table, and drawing walks both by the same index. Panels without a normal map get a generated
 * one, so the composer needs no second variant. Each frame restores a lost device first, works out
 * the elapsed time and the lamp's place, and then advances and draws the panels between beginScene
 * and endScene.
 */
#include "hostedscene.h"

#include "norvane/drawing2d.h"
#include "norvane/imagecomposer.h"

#include <system.h>
#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <vector>

// The sample textures on a wall, under a lamp that wanders over it and brings out the relief of their normal maps. One
// of them moves.

namespace {

using namespace renderer;

// Places on the wall, in tiles.
struct Panel {
    const WChar* texture;
    int32_t column, row, columns, rows;
    bool hasNormals;
    float gloss;
};

// clang-format off
constexpr Panel panels[] = {
    {u"brick",      0, 0, 2, 1, true,  0},
    {u"water",      2, 0, 2, 2, false, 0},
    {u"cobbles",    4, 0, 2, 1, true,  0.1f},
    {u"grass",      0, 1, 1, 1, false, 0},
    {u"sand",       1, 1, 1, 1, true,  0},
    {u"tartan",     4, 1, 1, 1, false, 0},
    {u"fence",      5, 1, 1, 1, false, 0},
    {u"planks",     0, 2, 2, 1, true,  0.15f},
    {u"treadplate", 2, 2, 1, 1, true,  0.7f},
    {u"paint",      3, 2, 1, 1, true,  0.2f},
    {u"marble",     4, 2, 2, 1, false, 0.05f},
};
// clang-format on

constexpr int32_t tile = 200, gap = 8, left = 20, top = 80;

// A panel covers the gaps between the tiles it spans, but not the one after it. Brick, two columns
// wide from column 0, reaches from x = 20 to 20 + 2 * 208 - 8 = 428; water, in column 2, begins at
// 436.
Rect placeOf(const Panel& panel) {
    const int32_t x = left + panel.column * (tile + gap), y = top + panel.row * (tile + gap);
    return {x, y, x + panel.columns * (tile + gap) - gap, y + panel.rows * (tile + gap) - gap};
}

struct Lamp {
    float x, y, height;  // in pixels
};

class Textures final : public HostedScene {
public:
    explicit Textures(const Display& display);

    void draw(double seconds, double frameTime) override;

private:
    struct Surface {
        ReleasePtr<IImage> colors, normals;
    };

    ReleasePtr<IImage> load(const WText& name);
    ReleasePtr<IImage> makeLevelNormals();
    ReleasePtr<IImageComposer> makeRelief();
    void drawPanel(const Panel& panel, const Surface& surface, const Lamp& lamp);

    // One entry for each of `panels`, in the same order, because draw pairs the two by index.
    std::vector<Surface> surfaces_;  // of the panels
    ReleasePtr<IImageComposer> relief_ = makeRelief();
    ReleasePtr<IFont> title_ = createFont(40, true), label_ = createFont(16, false);
    double shown_ = 0;  // the moment of the last frame
};

Textures::Textures(const Display& display) : HostedScene(display) {
    for (const Panel& panel : panels)
        surfaces_.push_back(
            {load(panel.texture), panel.hasNormals ? load(WText(panel.texture) + u"_normal") : makeLevelNormals()});
}

ReleasePtr<IImage> Textures::load(const WText& name) {
    auto image = host::owned(renderer_->loadImage(name.c_str(), nullptr));
    if (!image) throw std::runtime_error("There is no texture " + platform::toUtf8(name));
    return image;
}

// For surfaces without a normal map: everything looks at the viewer.
ReleasePtr<IImage> Textures::makeLevelNormals() {
    constexpr uint32_t edge = 64;
    auto image = host::owned(renderer_->createImageCustom(edge, edge, true));
    uint32_t pitch;
    auto* row = image ? static_cast<char*>(image->lock(&pitch)) : nullptr;
    if (!row) throw std::runtime_error("There is not enough memory for pictures");
    // The pitch is the distance between rows in bytes and may exceed edge * 4, so the row advances
    // as a char pointer.
    for (uint32_t y = 0; y < edge; ++y, row += pitch) std::fill_n(reinterpret_cast<uint32_t*>(row), edge, 0x80008000);
    image->unlock();
    return image;
}

ReleasePtr<IImageComposer> Textures::makeRelief() {
    const auto graph = host::owned(renderer_->createImageComposerBuilder());
    // These indices count into the arrays that drawPanel passes to renderRect: images 0 and 1 are
    // the colors and normals, floats 0 to 3 the lamp's x, y and height and the gloss. Change both
    // places together.
    const uint8_t inputs[] = {graph->addImage(0), 0}, images[] = {1}, floats[] = {0, 1, 2, 3}, colors[] = {0, 1};
    WText error;
    CSafeStringW holder(error);
    graph->addLibraryNode("relief", {1, 4, 2, 1, inputs, images, colors, floats}, &holder);
    auto composer = host::owned(graph->build(&holder));
    if (!composer) throw std::runtime_error(platform::toUtf8(error));
    return composer;
}

void Textures::drawPanel(const Panel& panel, const Surface& surface, const Lamp& lamp) {
    const Rect place = placeOf(panel);
    const auto width = static_cast<float>(place.right - place.left),
               height = static_cast<float>(place.bottom - place.top);
    // As much of the texture as the panel has room for, texel by pixel; small ones are enlarged.
    const auto sizeOf = [](IImage& image) {
        uint32_t columns, rows;
        image.getSize(&columns, &rows);
        return static_cast<float>(columns);
    };
    // Both the texture parts and the lamp are measured in this unit. On a panel 408 pixels wide, a
    // texture of 512 texels shows its first 408; one of 256 gives the size 408 and is stretched
    // over the whole width.
    const float size = std::max(sizeOf(*surface.colors), width);
    const auto part = [&](IImage& image) {
        // Each image is scaled by its own width, so a normal map of another resolution still
        // covers the same part as the colors.
        const float scale = sizeOf(image) / size;
        return RectFloat{0, 0, width * scale, height * scale};
    };
    const RectFloat colorPart = part(*surface.colors), normalPart = part(*surface.normals);
    const IC_IMAGE images[] = {{.image = surface.colors.get(), .sourceRect = &colorPart},
                               {.image = surface.normals.get(), .sourceRect = &normalPart}};
    // The lamp is taken relative to the panel's corner, so every panel is lit from where it hangs.
    // Values below 0 or above 1 are normal: the lamp is then beside the panel.
    const float floats[] = {(lamp.x - static_cast<float>(place.left)) / size,
                            (lamp.y - static_cast<float>(place.top)) / size, lamp.height / size, panel.gloss};
    constexpr ColorRGB colors[] = {{0.86f, 0.81f, 0.72f}, {0.28f, 0.31f, 0.36f}};
    // Has to come before renderRect, which blends by alpha and lets this backdrop show through.
    if (surface.colors->hasAlpha()) renderer_->getDrawing2D()->fillRect(place, {0.12f, 0.16f, 0.22f});
    relief_->renderRect(place, {floats, colors, images}, BlendFactor::sourceAlpha, BlendFactor::inverseSourceAlpha);

    TextSize text;
    label_->getTextExtent(&text, panel.texture);
    const Rect plate = {place.left, place.bottom - text.height - 4, place.left + text.width + 16, place.bottom};
    renderer_->getDrawing2D()->fillRect(plate, background);
    label_->drawText(plate.left + 8, plate.top + 2, panel.texture, nullptr, {paper.r, paper.g, paper.b});
}

void Textures::draw(double seconds, double frameTime) {
    // Leaving here keeps shown_ as it was, so the first frame after the device returns also passes
    // on the time missed, up to `longest`.
    if (renderer_->isDeviceLost() && !renderer_->tryRestoreDevice()) return;
    constexpr double longest = 4;  // what fits the 32 bits of `update`
    // In nanoseconds: 4 seconds make 4,000,000,000, just below the limit of 4,294,967,295. The
    // lower bound matters too, since a negative double has no defined conversion to an unsigned
    // type.
    const auto passed = static_cast<uint32_t>(std::clamp(seconds - shown_, 0.0, longest) * 1e9);
    shown_ = seconds;
    const auto time = static_cast<float>(seconds);
    // Keeps x within 160 to 1120 and y within 140 to 620. With the speeds 0.5 and 0.8 the path
    // repeats after 20 * pi, about 63 seconds.
    const Lamp lamp = {640 + 480 * std::sin(time * 0.5f - 1.3f), 380 + 240 * std::sin(time * 0.8f - 2.4f), 360};

    renderer_->beginScene();
    renderer_->getDrawing2D()->clear(background);
    for (size_t i = 0; i < surfaces_.size(); ++i) {
        surfaces_[i].colors->update(passed);
        drawPanel(panels[i], surfaces_[i], lamp);
    }
    title_->drawText(left, 20, u"Textures", nullptr, {paper.r, paper.g, paper.b});
    drawFrameTime(*label_, frameTime, placeOf(panels[2]).right, 40);
    renderer_->endScene();
    renderer_->getPrimarySurface()->present(nullptr, 0);
}

}  // namespace

std::unique_ptr<Scene> createTextures(const Display& display) {
    return std::make_unique<Textures>(display);
}

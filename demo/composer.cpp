/*
 * Paints a landscape in two sizes and a cloud picture once on the processor, then lets ten
 * composer graphs make new pictures of them in every frame. Each entry of the step table names a
 * function that adds its nodes to an empty graph; the constructor builds these into composers, in
 * the order of the table. Graphs refer to numbers, colours and images by index, and `draw` fills
 * arrays at the same indices before it renders. So the enumerations, the graphs and the arrays
 * have to change together, as do the step table and the lines drawn between its pictures.
 */
#include "hostedscene.h"

#include "norvane/drawing2d.h"
#include "norvane/imagecomposer.h"

#include <system.h>
#include <algorithm>
#include <cmath>
#include <stdexcept>

// A picture that is composed anew for each frame: the steps on the left show how, the row below what other graphs make
// of the same picture.

namespace {

using namespace renderer;

// Two pictures, painted by numbers

ColorRGB mix(const ColorRGB& a, const ColorRGB& b, float share) {
    // A share of 0 gives `a`, 1 gives `b`. It is not clamped, so one outside that range goes
    // beyond the two colours.
    return {std::lerp(a.r, b.r, share), std::lerp(a.g, b.g, share), std::lerp(a.b, b.b, share)};
}

float smooth(float from, float to, float value) {
    value = std::clamp((value - from) / (to - from), 0.0f, 1.0f);
    return value * value * (3 - 2 * value);
}

// From 0 to 1, the same again after `period`.
float noise(float x, float y, int period) {
    const auto crossing = [&](int column, int row) {
        // The remainder of a negative number is negative, hence the second step: with a period of
        // 4, -1 becomes 3.
        const auto wrap = [&](int i) { return static_cast<uint32_t>((i % period + period) % period); };
        // Unsigned, so that the products may overflow. The period takes part, which gives each
        // octave of `clouds` a pattern of its own.
        uint32_t value = wrap(column) * 73856093u ^ wrap(row) * 19349663u ^ static_cast<uint32_t>(period) * 83492791u;
        value = (value ^ value >> 13) * 1274126177u;
        return static_cast<float>((value ^ value >> 16) & 0xFFFF) / 0xFFFF;
    };
    const float column = std::floor(x), row = std::floor(y);
    // Smoothed, so that the slope is 0 at the crossings and no creases show along the grid.
    const float u = smooth(0, 1, x - column), v = smooth(0, 1, y - row);
    const int i = static_cast<int>(column), j = static_cast<int>(row);
    return std::lerp(std::lerp(crossing(i, j), crossing(i + 1, j), u),
                     std::lerp(crossing(i, j + 1), crossing(i + 1, j + 1), u), v);
}

// Ever smaller waves on top of each other, around 0.5.
float clouds(float x, float y, int period) {
    float sum = 0, height = 0.5f;
    // The period doubles with the place, so all octaves repeat after the same distance. The
    // heights add up to 63/64, so the sum stays below 1.
    for (int octave = 0; octave < 6; ++octave, x *= 2, y *= 2, period *= 2, height /= 2)
        sum += height * noise(x, y, period);
    return sum;
}

constexpr float shore = 0.68f;

// Mountains before the evening sky. The place runs from 0 to 1.
ColorRGB paintLand(float x, float y) {
    // The factor 16 / 9 measures both directions in picture heights, so that the sun is round. The
    // product is a float before the division, so nothing is cut off.
    const float away = std::hypot((x - 0.62f) * 16 / 9, y - 0.4f);
    ColorRGB color = mix({0.13f, 0.2f, 0.48f}, {0.98f, 0.6f, 0.36f}, smooth(0, 0.62f, y));
    color = mix(color, {1, 0.82f, 0.5f}, 0.7f * std::exp(-5 * away));
    color = mix(color, {1, 0.96f, 0.82f}, smooth(0.052f, 0.048f, away));
    constexpr int ridges = 5;
    // From the farthest to the nearest, as each ridge paints over what is behind it. y grows
    // downwards, so the rock is where y is greater than its top.
    for (int ridge = 0; ridge < ridges; ++ridge) {
        const float near = static_cast<float>(ridge) / (ridges - 1);
        // The second coordinate, `near * 9`, takes another line of the noise for each ridge, so
        // their outlines differ. Near ridges lie lower and are flatter.
        const float top =
            0.48f + 0.18f * near - (0.55f - 0.4f * near) * (clouds(x * (3 + 4 * near), near * 9, 64) - 0.3f);
        const ColorRGB rock = mix({0.76f, 0.45f, 0.47f}, {0.05f, 0.09f, 0.16f}, std::sqrt(near));
        // The nearest ridge has a share of 0 and so no haze.
        const ColorRGB haze = mix(rock, {0.98f, 0.66f, 0.45f}, 0.35f * (1 - near));
        if (y > top) color = mix(rock, haze, smooth(top, top + 0.2f, y));
    }
    return color;
}

// The land, and the lake in which it is seen again.
ColorRGB paintLandscape(float x, float y) {
    if (y < shore) return paintLand(x, y);
    const float depth = y - shore;
    // The root changes fastest near the shore, which makes the ripples narrow there and broad
    // towards the viewer. Their strength grows with the depth as well.
    const float wave = (clouds(x * 6, std::sqrt(depth) * 60, 64) - 0.5f) * (0.01f + 0.16f * depth);
    // Mirrored and squeezed: at the lower edge the depth is 0.32, and the place seen is 0.512
    // above the shore, give or take the wave. The maximum keeps it from leaving the picture at the
    // top.
    const ColorRGB mirrored = paintLand(x + wave / 2, std::max(shore - depth * 1.6f + wave, 0.0f));
    return mix(mirrored, {0.05f, 0.09f, 0.19f}, 0.2f + depth);
}

ColorRGB paintClouds(float x, float y) {
    // Four cells across with a period of 4, so the right edge continues at the left one. The
    // drifting rectangle in `draw` runs over that seam.
    const float light = 0.2f + 0.6f * smooth(0.25f, 0.75f, clouds(x * 4, y * 4, 4));
    return {light, light, light};
}

// Each pixel is the mean of nine places.
ReleasePtr<IImageCustom> paint(IRenderer& renderer, uint32_t width, uint32_t height,
                               ColorRGB (*color)(float x, float y)) {
    auto image = host::owned(renderer.createImageCustom(width, height, false));
    uint32_t pitch = 0;
    // A missing image and a failed lock both leave a null row, and the check below catches either.
    auto* row = image ? static_cast<char*>(image->lock(&pitch)) : nullptr;
    if (!row) throw std::runtime_error("There is not enough memory for pictures");
    constexpr uint32_t places = 3;
    // The row advances by the pitch in bytes, which may be more than four times the width.
    for (uint32_t y = 0; y < height; ++y, row += pitch) {
        for (uint32_t x = 0; x < width; ++x) {
            ColorRGB sum;
            for (uint32_t i = 0; i < places * places; ++i) {
                // The middle of one of three places along a pixel: in a width of 720, the second
                // place of pixel 0 is 1.5 / 2160.
                const auto at = [](uint32_t pixel, uint32_t place, uint32_t size) {
                    return (static_cast<float>(pixel * places + place) + 0.5f) / static_cast<float>(size * places);
                };
                const ColorRGB one = color(at(x, i % places, width), at(y, i / places, height));
                sum = {sum.r + one.r, sum.g + one.g, sum.b + one.b};
            }
            // Divides by nine and rounds. Nothing is clamped, so the painting functions must stay
            // within 0 to 1, or a channel would spill into the one above it.
            const auto byte = [](float value) { return static_cast<uint32_t>(value / (places * places) * 255 + 0.5f); };
            reinterpret_cast<uint32_t*>(row)[x] = byte(sum.r) << 16 | byte(sum.g) << 8 | byte(sum.b);
        }
    }
    image->unlock();
    return image;
}

// The graphs

// The places of the values that all graphs share.
enum Number : uint8_t { turn, cover, clear, faded, muting, toning, height, length, phase, saturation, threshold };
// Indices into `colors` in `draw`, which is sized by `moon`, the last one.
enum Color : uint8_t { corners, dark, light, ink, moon };
// The order of `images` in `draw`.
enum Image : uint8_t { landscape, sky };

using Graph = IImageComposerBuilder;

uint8_t addNode(Graph& graph, const char* name, std::vector<uint8_t> nodes, std::vector<uint8_t> floats,
                std::vector<uint8_t> images = {}, std::vector<uint8_t> colors = {}) {
    std::vector<uint8_t> inputs;
    // Each input is a pair of bytes, so nodes 4 and 7 become 4, 0, 7, 0, while the count passed on
    // is that of the nodes.
    for (const uint8_t node : nodes) inputs.insert(inputs.end(), {node, 0});
    const auto count = [](const auto& list) { return static_cast<uint32_t>(list.size()); };
    return graph.addLibraryNode(name,
                                {count(nodes), count(floats), count(colors), count(images), inputs.data(),
                                 images.data(), colors.data(), floats.data()},
                                nullptr);
}

// Each ends with the node that is the picture.
uint8_t addLandscape(Graph& graph) {
    return graph.addImage(landscape);
}

uint8_t addClouds(Graph& graph) {
    return graph.addImage(sky);
}

// Like the functions below, it adds the nodes it builds on itself, so one call on an empty graph
// gives a complete picture.
uint8_t addTurned(Graph& graph) {
    return addNode(graph, "hue", {addLandscape(graph)}, {turn});
}

uint8_t addCovered(Graph& graph) {
    const uint8_t turned = addTurned(graph);
    // The order of the two nodes is that of the effect's inputs: the turned picture first, the
    // clouds over it.
    return addNode(graph, "overlay", {turned, addClouds(graph)}, {cover});
}

uint8_t addDarkened(Graph& graph) {
    return addNode(graph, "vignette", {addCovered(graph)}, {clear, faded}, {landscape}, {corners});
}

uint8_t addSepia(Graph& graph) {
    return graph.addSepia(addLandscape(graph), 0, dark, light, muting, toning);
}

uint8_t addRipple(Graph& graph) {
    // Has no node before it: it takes the image itself, since a ripple must read the picture at
    // shifted places.
    return addNode(graph, "ripple", {}, {height, length, phase}, {landscape});
}

uint8_t addSaturation(Graph& graph) {
    // Into hue, saturation and value, then one channel is replaced by the shared number, and back
    // to colours.
    const uint8_t parts = graph.addToHSVConversion(addLandscape(graph), 0);
    return graph.addHSVConversion(graph.addSetChannel(parts, 0, 1, saturation), 0);
}

uint8_t addTwoColors(Graph& graph) {
    const uint8_t grey = graph.addAverageChannel(addLandscape(graph), 0);
    // The step leaves 0 or 1 of the grey. With the sum below, dark places get `dark` alone and
    // bright ones `dark` plus `ink`, which is (0.96, 0.51, 0.19).
    const uint8_t bright = graph.addModulateByColor(graph.addStep(grey, 0, 0, threshold), 0, ink);
    return graph.addSum(bright, 0, graph.addColor(dark), 0);
}

uint8_t addMoonlight(Graph& graph) {
    return graph.addModulateByColor(graph.addAverageChannel(addLandscape(graph), 0), 0, moon);
}

struct Step {
    const WChar* name;
    Rect place;
    uint8_t (*add)(Graph& graph);
};

// Widths in pixels. `draw` compares a place with `large` to choose the landscape of the right
// size.
constexpr int32_t large = 720, small = 208;

constexpr Rect at(int32_t x, int32_t y, int32_t width) {
    // Whole numbers: a width of 208 gives a height of 117, and 720 gives 405.
    return {x, y, x + width, y + width * 9 / 16};
}

// clang-format off
constexpr Step steps[] = {
    {u"landscape",                  at(40, 100, small),   addLandscape},
    {u"clouds",                     at(40, 290, small),   addClouds},
    {u"turned in hue",              at(280, 100, small),  addTurned},
    {u"with light and shade",       at(280, 290, small),  addCovered},
    {u"darker towards the corners", at(520, 100, large),  addDarkened},
    {u"sepia",                      at(40, 552, small),   addSepia},
    {u"ripple",                     at(288, 552, small),  addRipple},
    {u"saturation",                 at(536, 552, small),  addSaturation},
    {u"two colours",                at(784, 552, small),  addTwoColors},
    {u"moonlight",                  at(1032, 552, small), addMoonlight},
};
// clang-format on

class Composer final : public HostedScene {
public:
    explicit Composer(const Display& display);

    void draw(double seconds, double frameTime) override;

private:
    void drawLines();

    ReleasePtr<IImageCustom> landscape_, smallLandscape_, clouds_;
    std::vector<ReleasePtr<IImageComposer>> composers_;  // of the steps
    ReleasePtr<IFont> title_ = createFont(40, true), label_ = createFont(18, false);
};

// The base class comes first, so the renderer is there for the pictures. Painting is slow, with
// nine places for each of 720 by 405 pixels, and so is done once here.
Composer::Composer(const Display& display)
    : HostedScene(display),
      landscape_(paint(*renderer_, large, large * 9 / 16, paintLandscape)),
      smallLandscape_(paint(*renderer_, small, small * 9 / 16, paintLandscape)),
      clouds_(paint(*renderer_, 256, 256, paintClouds)) {
    const auto graph = host::owned(renderer_->createImageComposerBuilder());
    for (const Step& step : steps) {
        // One builder serves all steps, so the nodes of the one before have to go first.
        graph->clear();
        step.add(*graph);
        WText error;
        CSafeStringW holder(error);
        composers_.push_back(host::owned(graph->build(&holder)));
        // Throwing here ensures that composer and step share an index, which `draw` relies on.
        if (!composers_.back()) throw std::runtime_error(platform::toUtf8(step.name) + ": " + platform::toUtf8(error));
    }
}

// What goes into what.
void Composer::drawLines() {
    constexpr ColorRGB color = {0.42f, 0.78f, 0.38f};
    const auto middle = [](const Rect& rect) { return (rect.top + rect.bottom) / 2; };
    IDrawing2D& drawing = *renderer_->getDrawing2D();
    const auto link = [&](const Rect& from, const Rect& to) {
        // Both ends take the height of the left picture, so the line stays level even where the
        // right one is larger and has its middle elsewhere.
        drawing.drawLineWide({from.right + 6, middle(from)}, {to.left - 6, middle(from)}, color, 3);
    };
    // By index into the step table: a new order there needs new numbers here and in the place of
    // the frame time in `draw`.
    link(steps[0].place, steps[2].place);
    link(steps[1].place, steps[3].place);
    link(steps[3].place, steps[4].place);
    const Rect &from = steps[2].place, &to = steps[3].place;
    const int32_t x = (from.left + from.right) / 2;
    // Begins 34 below the picture to leave room for its name, which is written 8 below it.
    drawing.drawLineWide({x, from.bottom + 34}, {x, to.top - 6}, color, 3);
}

void Composer::draw(double seconds, double frameTime) {
    // While a lost device cannot be restored the frame is left out, and the next call tries again.
    if (renderer_->isDeviceLost() && !renderer_->tryRestoreDevice()) return;
    const auto time = static_cast<float>(seconds);

    float floats[threshold + 1];
    // Set against `pictureMoment`, so that at that moment the turn is -0.45.
    floats[turn] = 0.5f * (time - static_cast<float>(pictureMoment)) - 0.45f;
    floats[cover] = 0.6f;
    floats[clear] = 0.45f;
    floats[faded] = 1.1f;
    floats[muting] = 0.5f;
    floats[toning] = 0.85f;
    floats[height] = 0.012f;
    floats[length] = 0.2f;
    floats[phase] = time * 0.4f;
    // Swings between 0, which is grey, and 1.
    floats[saturation] = 0.5f - 0.5f * std::cos(time);
    floats[threshold] = 0.4f + 0.15f * std::cos(time);
    ColorRGB colors[moon + 1];
    colors[corners] = {0.02f, 0.02f, 0.05f};
    colors[dark] = {0.16f, 0.09f, 0.05f};
    colors[light] = {1, 0.94f, 0.8f};
    colors[ink] = {0.8f, 0.42f, 0.14f};
    colors[moon] = {0.55f, 0.75f, 1.1f};
    // Drifts by 9 pixels a second and soon lies partly beyond the 256 of the picture. That is why
    // the clouds are not clamped below, unlike the landscape. 256 by 144 has the shape of the
    // places.
    const RectFloat drifting = {time * 9, 0, time * 9 + 256, 144};

    renderer_->beginScene();
    renderer_->getPrimarySurface()->clear({background.r, background.g, background.b, 1});
    for (size_t i = 0; i < composers_.size(); ++i) {
        const Rect& place = steps[i].place;
        const bool isLarge = place.right - place.left == large;
        // In the order of `Image`, and given to every composer, whether its graph uses both or
        // not.
        const IC_IMAGE images[] = {{.image = isLarge ? landscape_.get() : smallLandscape_.get(), .clamp = true},
                                   {.image = clouds_.get(), .sourceRect = &drifting}};
        composers_[i]->renderRect(place, {floats, colors, images});
        label_->drawText(place.left, place.bottom + 8, steps[i].name, nullptr, {paper.r, paper.g, paper.b});
    }
    drawLines();
    title_->drawText(40, 30, u"Composed images", nullptr, {paper.r, paper.g, paper.b});
    drawFrameTime(*label_, frameTime, steps[4].place.right, 50);
    renderer_->endScene();
    renderer_->getPrimarySurface()->present(nullptr, 0);
}

}  // namespace

// The class is local to this file, so a caller gets it as a `Scene` from here.
std::unique_ptr<Scene> createComposer(const Display& display) {
    return std::make_unique<Composer>(display);
}

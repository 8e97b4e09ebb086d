/*
 * Draws six solid debug shapes in a ring twice a frame, once through a circling camera and once
 * from straight above, and lays the results on the screen as a main picture and a small map. The
 * constructor makes the shapes, two off-screen pictures of double size and the fonts. In each
 * frame both pictures are rendered first, and everything flat is then drawn over them in painting
 * order. A shape's place follows from its index, so that the ground, the shapes and the names
 * agree without stored positions.
 */
#include "hostedscene.h"

#include "foundation/math.h"
#include "host/camera.h"
#include "host/text.h"
#include "norvane/auxgeometry.h"
#include "norvane/drawing.h"
#include "norvane/drawing2d.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <numbers>
#include <stdexcept>
#include <vector>

// Debug shapes under a moving camera, with a map, names and a curve of the frame times over them: all that a game draws
// to look at itself.

namespace {

using namespace renderer;

// The rows are the turned axes, with the place in the last one. At a quarter turn c is 0 and s is
// 1, so the x axis lands on -z.
CMatrix turnedAt(const CVector3& place, float angle) {
    const float c = std::cos(angle), s = std::sin(angle);
    return {{{c, 0, -s}, {0, 1, 0}, {s, 0, c}, place}};
}

constexpr ColorRGB shade = {0.04f, 0.05f, 0.08f}, grid = {0.2f, 0.25f, 0.33f};
constexpr float ground = -1.3f;

class Shapes final : public HostedScene {
public:
    explicit Shapes(const Display& display);

    void draw(double seconds, double frameTime) override;

private:
    struct Item {
        const WChar* name;
        ColorRGB color;
        ReleasePtr<IAuxGeometry> shape;
    };

    void addShapes();
    CVector3 placeOf(size_t item) const;
    void drawWorld(IImageRT& picture, host::Camera& camera);
    void drawGround(IDrawing& drawing);
    void drawHalved(IImageRT& picture, const Rect& place);
    void drawNames(const CVector3& eye);
    void drawTimes(double frameTime);

    // Filled once by addShapes. placeOf divides by its size, so places are settled only when the
    // last shape is in.
    std::vector<Item> items_;
    ReleasePtr<IImageRT> picture_, map_;
    ReleasePtr<IFont> title_, label_;
    host::Camera camera_, above_;
    float time_ = 0;
    // The heights are finished screen rows, the oldest first. A 0 marks a slot that no frame has
    // filled yet.
    std::array<Point, 120> curve_;  // of the last frame times
};

Shapes::Shapes(const Display& display)
    : HostedScene(display), camera_(static_cast<float>(display.width) / static_cast<float>(display.height)), above_(1) {
    addShapes();
    // Twice as large as it is shown, so that edges are smooth.
    picture_ = host::owned(renderer_->createImageRT(display.width * 2, display.height * 2, false));
    // The map is shown 200 pixels wide and high, so 400 is the double that drawHalved counts on.
    map_ = host::owned(renderer_->createImageRT(400, 400, false));
    title_ = createFont(40, true);
    label_ = createFont(18, false);
    if (!picture_ || !map_) throw std::runtime_error("There is not enough memory for pictures");
    picture_->ensureDepth();
    map_->ensureDepth();
    above_.lookAt({0, 12, 0}, {0, 0, 0});
    curve_.fill({});
}

void Shapes::addShapes() {
    IAuxGeometryManager& shapes = *renderer_->getAuxGeometryManager();
    const auto add = [&](const WChar* name, const ColorRGB& color, IAuxGeometry* shape) {
        items_.push_back({name, color, ReleasePtr<IAuxGeometry>(shape)});
    };
    add(u"sphere", {0.93f, 0.35f, 0.27f}, shapes.createSphere(0.9f, 32));
    add(u"box", {0.95f, 0.68f, 0.25f}, shapes.createBox({0.7f, 0.7f, 0.7f}));
    add(u"capsule", {0.42f, 0.78f, 0.38f}, shapes.createCapsule(0.5f, 0.9f, 24));

    // Turns the z axis, along which the cylinders lie, up to y. The x axis stays, and y goes to
    // -z.
    const CMatrix upright = {{{1, 0, 0}, {0, 0, -1}, {0, 1, 0}, {0, 0, 0}}};
    IAuxGeometry* cone[] = {shapes.createCylinder(1.8f, 0.8f, 0)};
    add(u"cone", {0.27f, 0.75f, 0.78f}, shapes.createComplex(1, cone, &upright));

    // A shaft and a head that end in a point. With their middles at -0.4 and 0.6, the shaft of 1.2
    // spans -1 to 0.2 and the head of 0.8 goes on from there to 1.
    IAuxGeometry* arrow[] = {shapes.createCylinder(1.2f, 0.2f, 0.2f), shapes.createCylinder(0.8f, 0.5f, 0)};
    CMatrix places[] = {upright, upright};
    places[0].rows[3].y = -0.4f;
    places[1].rows[3].y = 0.6f;
    add(u"compound", {0.36f, 0.52f, 0.95f}, shapes.createComplex(2, arrow, places));

    // Corner 0 is the top, 5 the bottom, and 1 to 4 go round the middle. Each face lists its
    // corners in the same sense seen from outside; a new face must keep to that, or it would point
    // inwards.
    const CVector3 corners[] = {{0, 1.1f, 0}, {0.8f, 0, 0}, {0, 0, 0.8f}, {-0.8f, 0, 0}, {0, 0, -0.8f}, {0, -1.1f, 0}};
    const uint16_t faces[] = {0, 2, 1, 0, 3, 2, 0, 4, 3, 0, 1, 4, 5, 1, 2, 5, 2, 3, 5, 3, 4, 5, 4, 1};
    add(u"mesh", {0.78f, 0.42f, 0.88f}, shapes.createMesh16(6, corners, 8, faces, sizeof(CVector3)));
}

// Spreads the items evenly on a circle of radius 4.4. With six of them the step is 60 degrees, so
// item 0 stands at x = 4.4 and item 3 opposite at x = -4.4.
CVector3 Shapes::placeOf(size_t item) const {
    const float angle = 2 * std::numbers::pi_v<float> * static_cast<float>(item) / static_cast<float>(items_.size());
    return {4.4f * std::cos(angle), 0, 4.4f * std::sin(angle)};
}

// Discs and grid lie at the same height, where a depth test could not settle which is on top. They
// are drawn without one, so the order decides: first the discs, then the lines, and the shapes
// after both.
void Shapes::drawGround(IDrawing& drawing) {
    for (size_t item = 0; item < items_.size(); ++item) {
        constexpr int sides = 32;
        std::vector<CVector3> disc;
        const auto edge = [&](int side) {
            const float angle = 2 * std::numbers::pi_v<float> * static_cast<float>(side) / sides;
            return placeOf(item) + CVector3{0.8f * std::cos(angle), ground, 0.8f * std::sin(angle)};
        };
        // Each side gives one triangle from the centre to two neighbouring points of the edge, 96
        // corners for a disc.
        for (int side = 0; side < sides; ++side) {
            disc.insert(disc.end(), {placeOf(item) + CVector3{0, ground, 0}, edge(side + 1), edge(side)});
        }
        drawing.drawTriangles(disc.data(), sides, shade, false, DepthMode::noTest);
    }
    std::vector<CVector3> lines;
    for (int i = -7; i <= 7; ++i) {
        const auto at = static_cast<float>(i);
        lines.insert(lines.end(), {{at, ground, -7}, {at, ground, 7}, {-7, ground, at}, {7, ground, at}});
    }
    drawing.drawLines(lines.data(), static_cast<uint32_t>(lines.size() / 2), grid, DepthMode::noTest);
}

// Without a target nothing is drawn and nothing was pushed, so the early return needs no
// popTarget. After a successful push the two must stay paired, since the flat drawing in draw goes
// to the target beneath.
void Shapes::drawWorld(IImageRT& picture, host::Camera& camera) {
    ITargetSurface* target = picture.getTargetSurface();
    if (!target || !renderer_->pushTarget(target)) return;
    target->clear({background.r, background.g, background.b, 1});
    const ReleasePtr<IDrawing> drawing(renderer_->createDrawing(&camera));
    drawGround(*drawing);

    for (size_t item = 0; item < items_.size(); ++item) {
        const CMatrix world = turnedAt(placeOf(item), time_ * 0.7f + static_cast<float>(item));
        // The light is fixed in the world while the shape turns, so its direction is brought into
        // the shape's own axes. The rigid inverse is enough because turnedAt neither scales nor
        // shears.
        const CVector3 light = transformDirection(normalizeVector3({0.5f, -1, 0.4f}), invertRigidMatrix(world));
        items_[item].shape->drawLit(drawing.get(), items_[item].color * 0.35f, world, light, items_[item].color * 0.75f,
                                    false);
    }
    renderer_->popTarget(target);
}

// From the first to the last pixel, so that each is the mean of four texels.
void Shapes::drawHalved(IImageRT& picture, const Rect& place) {
    const RectFloat screen = {static_cast<float>(place.left), static_cast<float>(place.top),
                              static_cast<float>(place.right), static_cast<float>(place.bottom)};
    // Assumes a picture exactly twice as large as its place. For the map, 200 pixels wide, the
    // texels run from 0.5 to 399.5.
    const float right = 2 * (screen.right - screen.left) - 0.5f, bottom = 2 * (screen.bottom - screen.top) - 0.5f;
    renderer_->getDrawing2D()->drawImageF(&picture, screen, {0.5f, 0.5f, right, bottom});
}

void Shapes::drawNames(const CVector3& eye) {
    CMatrix4 toClip;
    camera_.getViewProjection(&toClip);
    for (size_t item = 0; item < items_.size(); ++item) {
        // Before the shape's shadow, where the shape itself does not reach.
        const CVector3 away = eye - placeOf(item);
        const CVector3 foot = placeOf(item) + normalizeVector3({away.x, 0, away.z}) * 0.7f + CVector3{0, ground, 0};
        if (!camera_.isPointVisible(foot)) continue;
        const CVector4 clip = transformVector4({foot.x, foot.y, foot.z, 1}, toClip);
        TextSize size;
        label_->getTextExtent(&size, items_[item].name);
        // From -1 to 1 in clip space to pixels of the display, with y turned over because rows
        // count downwards. On a display of 1280 x 720, x / w = 0 gives column 640, less half the
        // text, and y / w = 0.5 gives row 180, plus 2.
        const int32_t x = truncToInt((clip.x / clip.w + 1) / 2 * static_cast<float>(display_.width)) - size.width / 2;
        const int32_t y = truncToInt((1 - clip.y / clip.w) / 2 * static_cast<float>(display_.height)) + 2;
        label_->drawText(x, y, items_[item].name, nullptr, {paper.r, paper.g, paper.b});
    }
}

void Shapes::drawTimes(double frameTime) {
    IDrawing2D& drawing = *renderer_->getDrawing2D();
    const auto bottom = static_cast<int32_t>(display_.height) - 40;
    // Two pixels for a millisecond, cut off at 90: a frame of 16.7 ms stands 33 pixels high, and
    // from 45 ms on the curve stays flat.
    const int32_t level = std::min(truncToInt(static_cast<float>(frameTime) * 2), 90);
    std::shift_left(curve_.begin(), curve_.end(), 1);
    curve_.back().y = bottom - level;
    for (size_t i = 0; i < curve_.size(); ++i) {
        curve_[i].x = 40 + static_cast<int32_t>(i) * 2;
        // Slots not yet filled go to the base line, so that the curve starts flat instead of
        // falling from the top of the screen.
        if (curve_[i].y == 0) curve_[i].y = bottom;
    }
    const int32_t right = curve_.back().x;
    drawing.drawLine({40, bottom}, {right, bottom}, grid);
    drawing.drawPolylineWide(static_cast<uint32_t>(curve_.size()), curve_.data(), {0.42f, 0.78f, 0.38f}, 2);
    char text[32];
    std::snprintf(text, sizeof text, "%.1f ms a frame", frameTime);
    label_->drawText(40, bottom + 6, host::toWide(text).c_str(), nullptr, {paper.r, paper.g, paper.b});
}

void Shapes::draw(double seconds, double frameTime) {
    time_ = static_cast<float>(seconds);
    // A quarter of a radian each second: the camera needs about 25 seconds for a round.
    const float around = time_ * 0.25f - 2.3f;
    const CVector3 eye = {10 * std::cos(around), 6.5f, 10 * std::sin(around)};
    camera_.lookAt(eye, {0, -0.6f, 0});
    // While the device cannot be restored the frame is dropped whole, before beginScene, and the
    // next call tries again.
    if (renderer_->isDeviceLost() && !renderer_->tryRestoreDevice()) return;

    renderer_->beginScene();
    drawWorld(*picture_, camera_);
    drawWorld(*map_, above_);

    const auto width = static_cast<int32_t>(display_.width), height = static_cast<int32_t>(display_.height);
    IDrawing2D& drawing = *renderer_->getDrawing2D();
    // Covers the whole screen, so it has to come before the map, the names, the curve and the
    // title.
    drawHalved(*picture_, {0, 0, width, height});
    const Rect map = {width - 240, height - 240, width - 40, height - 40};
    drawHalved(*map_, map);
    // The first corner comes again at the end to close the frame.
    const Point frame[] = {{map.left, map.top},
                           {map.right, map.top},
                           {map.right, map.bottom},
                           {map.left, map.bottom},
                           {map.left, map.top}};
    drawing.drawPolylineWide(5, frame, paper, 2);
    drawNames(eye);
    drawTimes(frameTime);
    title_->drawText(40, 30, u"Debug shapes", nullptr, {paper.r, paper.g, paper.b});
    renderer_->endScene();
    renderer_->getPrimarySurface()->present(nullptr, 0);
}

}  // namespace

std::unique_ptr<Scene> createShapes(const Display& display) {
    return std::make_unique<Shapes>(display);
}

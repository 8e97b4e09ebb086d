/*
 * Draws boxes with their shadows and compares the pictures with ones computed by tracing rays. A
 * test creates boxes, sets their shadows and suns, and calls look, which puts them into the scene
 * and renders. Only then can compute work, as it reads the light's direction and depth from the
 * records of the drawn casters. It follows a ray through each pixel to the nearest box and from
 * there towards the light of each caster. Other tests compare two drawn pictures, such as one with
 * rooms and one without, or use a stored one.
 */
#include "foundation/colors.h"
#include "host/sectordata.h"
#include "scene/drawnbox.h"
#include "scene/scenekit.h"

#include <numbers>

using namespace renderer;

namespace {

// The way of a ray through a box: where it enters and leaves.
struct Passage {
    // Starts as the whole line, and each axis of the box narrows it. A negative value lies behind
    // the start of the ray.
    float near = -1e9f, far = 1e9f;
    int side = 0;  // the axis across the side where it enters
    bool exists() const { return near < far; }
};

Passage passThrough(const DrawnBox& box, const CVector3& from, const CVector3& direction) {
    Passage passage;
    // Only the translation of the world matrix counts, so the boxes must not be turned or scaled.
    const CVector3 way = box.world.rows[3] + box.shape.center - from;
    for (int axis = 0; axis < 3; ++axis) {
        // Half the size takes the sign of the direction, so that the ray enters before it leaves
        // either way: 5 ahead with half 1 gives 4 and 6. Where the direction is 0 the divisions
        // give infinities, which set no limit inside the box's range and rule out a hit outside
        // it.
        const float half = std::copysign(box.shape.extents[axis], direction[axis]);
        const float enters = (way[axis] - half) / direction[axis], leaves = (way[axis] + half) / direction[axis];
        // The last of the three entries is the real one, and its axis tells which side was hit.
        if (enters > passage.near) passage.near = enters, passage.side = axis;
        passage.far = std::min(passage.far, leaves);
    }
    return passage;
}

constexpr Tolerance precise = {.difference = 4, .outliers = 0.01};  // edges are a texel of the map wide

// Boxes in a view, drawn and computed.
struct Shadows : SceneKit {
    explicit Shadows(uint8_t antialiasing = 0) : SceneKit(drawing, antialiasing) {
        // Replaces the small surface of the base before a view exists that would draw on it.
        surface.reset(core.createTargetSurface(160, 120, antialiasing));
        // Farther than the eyes of these tests stand from their boxes, so nothing fades unless a
        // test changes it.
        scene->setShadowFadeStart(50);
        scene->setShadowFadeEnd(60);
    }

    DrawnBox& create(const CVector3& place, const CVector3& halfSize, const ColorRGB& color = {1, 1, 1}) {
        // The box is in no scene until look adds it, so a caller can still change its shadow, its
        // sun or its layer.
        return *boxes.emplace_back(new DrawnBox(shaders, place, halfSize, color));
    }
    Picture look(const CVector3& eye, const CVector3& to) {
        for (DrawnBox* const box : boxes)
            if (!box->scene()) scene->addGeometry(static_cast<IGeometry*>(box), IScene::normal);
        if (!view) createView();
        // The ray must not be vertical, or right would have no length.
        const CVector3 forward = normalizeVector3(to - eye), right = normalizeVector3(cross({0, 1, 0}, forward));
        for (ICamera* const camera : {view->getCamera(), view->getForegroundCamera()})
            aim(*camera, eye, forward, cross(forward, right));
        return render();
    }

    // How dark it is in a place on a box: what others throw on the first surface behind them.
    float shadowAt(const DrawnBox& receiver, const CVector3& place) {
        constexpr float apart = 0.001f;
        float sum = 0;
        for (const DrawnBox* const caster : boxes) {
            if (caster == &receiver) continue;
            // The third axis of the caster's volume runs with the light, so its opposite leads
            // from the place to the light.
            const CVector3 toLight = -caster->records->caster.frame().volume.axes[2];
            const Passage shade = passThrough(*caster, place, toLight);
            // A caster behind the place throws nothing on it. The small margin keeps one that just
            // touches it.
            if (!shade.exists() || shade.near < -apart) continue;
            // Another box that lies wholly between the place and the caster takes the shadow, and
            // none falls further.
            const bool isCaught = std::ranges::any_of(boxes, [&](const DrawnBox* other) {
                const Passage way = passThrough(*other, place, toLight);
                return other != caster && other != &receiver && way.exists() && way.far > apart && way.far < shade.near;
            });
            if (isCaught) continue;
            const auto& [solidLength, fadeLength, intensity, bias, resolution] = caster->shadow;
            // Measured from the side of the caster that faces the light, less the bias. With a
            // solid length of 3, a fade of 1 and an intensity of 0.08, a length of 3.5 adds 0.04.
            const float length = shade.far - bias * caster->records->caster.depthRange();
            sum += intensity * std::clamp(1 - (length - solidLength) / fadeLength, 0.0f, 1.0f);
        }
        // Shadows of several casters add up, but no place gets darker than black.
        return std::min(sum * strength, 1.0f);
    }

    // What lies upwards; all else is taken from the picture.
    Picture compute(const Picture& picture) {
        const auto width = static_cast<float>(picture.width), height = static_cast<float>(picture.height);
        return computePicture(picture.width, picture.height, [&](int x, int y) {
            CRay3D ray;
            // Whole pixel coordinates, without a half, since Direct3D 9 has the centres of pixels
            // there.
            view->getCamera()->getRay(&ray, 2 * static_cast<float>(x) / width - 1,
                                      2 * static_cast<float>(y) / height - 1);
            const DrawnBox* seen = nullptr;
            Passage nearest{.near = 1e9f};
            for (const DrawnBox* const box : boxes) {
                const Passage passage = passThrough(*box, ray.origin, ray.direction);
                // Boxes behind the eye or around it are passed over, and the nearest of the others
                // wins.
                if (!passage.exists() || passage.near < 0 || passage.near > nearest.near) continue;
                nearest = passage;
                seen = box;
            }
            // Pixels of the background, of vertical sides and of undersides are copied and so
            // match in any case. Only tops are really checked.
            if (!seen || nearest.side != 1 || ray.direction.y > 0) return colorAt(picture, x, y);
            const float light = 1 - shadowAt(*seen, ray.origin + ray.direction * nearest.near);
            return toARGB(seen->color * light);
        });
    }

    BoxShaders shaders{*this};
    std::vector<ReleasePtr<ILight>> suns;  // in no scene
    std::vector<DrawnBox*> boxes;          // the scene ends them
    float strength = 1;                    // of all shadows
};

}  // namespace

TEST(Shadows, FallOnTheFirstSurfaceBehind) {
    Shadows kit;
    kit.create({0, -2.1f, 0}, {6, 0.1f, 6}, {0.5f, 0.5f, 1});  // stays lit below the upper floor
    kit.create({-0.5f, -0.1f, 0}, {1, 0.1f, 2});
    kit.create({0.5f, 0.8f, 0}, {0.6f, 0.2f, 0.4f}, {1, 0.5f, 0.5f});
    kit.create({-1.2f, 0.5f, -0.5f}, {0.3f, 0.1f, 0.3f}, {0.5f, 1, 0.5f}).shadow.intensity = 0.8f;
    Picture picture = kit.look({1, 5, -5}, {0, -0.5f, 0});
    EXPECT_TRUE(matches(picture, kit.compute(picture), precise));

    // The floor is part of a thing that the eye stands in.
    DrawnBox& floor = *kit.boxes[1];
    // Only the bounds grow, by which the eye is inside them; the drawn shape that compute uses
    // stays. Removal lets look add the box again with its new bounds.
    floor.box.extents = {8, 8, 8};
    kit.scene->removeGeometry(static_cast<IGeometry*>(&floor));
    picture = kit.look({1, 5, -5}, {0, -0.5f, 0});
    EXPECT_TRUE(matches(picture, kit.compute(picture), precise));
}

// What somebody holds in a hand, also where it reaches into the floor.
TEST(Shadows, StayBehindTheForeground) {
    const std::pair<ShadowMode, CVector3> cases[] = {{ShadowMode::sharp, {-0.3f, 1.5f, -2}},
                                                     {ShadowMode::soft, {-0.3f, 1.5f, -2}},
                                                     {ShadowMode::sharp, {-0.3f, -0.8f, 1.1f}},
                                                     {ShadowMode::soft, {-0.3f, -0.8f, 1.1f}}};
    for (const auto& [mode, place] : cases) {
        Shadows kit;
        kit.create({0, -0.1f, 0}, {4, 0.1f, 4}).shadow.intensity = 0;
        kit.create({0, 0.8f, 0}, {0.7f, 0.1f, 0.7f}, {1, 0.5f, 0.5f}).shadow.intensity = 1;
        DrawnBox& held = kit.create(place, {0.3f, 0.1f, 0.3f}, {0.5f, 1, 0.5f});
        // Added here to choose the layer, since look puts boxes without a scene into the normal
        // one.
        kit.scene->addGeometry(static_cast<IGeometry*>(&held), IScene::foreground);
        kit.createView().setShadowMode(mode);
        const Picture shadowed = kit.look({0, 3, -4}, {0, 0, 0});
        // The same frame without shadows tells which pixels belong to the held box. Each of them
        // must keep its plain colour in the shadowed frame.
        kit.view->setShadowMode(ShadowMode::off);
        const Picture lit = kit.render();
        int wrong = 0;
        for (uint32_t y = 0; y < lit.height; ++y)
            for (uint32_t x = 0; x < lit.width; ++x)
                wrong += colorAt(lit, x, y) == toARGB(held.color) && colorAt(shadowed, x, y) != toARGB(held.color);
        EXPECT_EQ(wrong, 0) << "pixels of it";
    }
}

TEST(Shadows, LieOnTheForegroundAsItsLensShowsIt) {
    Picture pictures[2];
    for (const bool isForeground : {false, true}) {
        Shadows kit;
        kit.create({0, -0.1f, 0}, {1, 0.1f, 1});
        kit.create({0, 0.4f, 0}, {0.8f, 0.1f, 0.8f}, {1, 0.5f, 0.5f});
        for (DrawnBox* const box : kit.boxes)
            kit.scene->addGeometry(static_cast<IGeometry*>(box), isForeground ? IScene::foreground : IScene::normal);
        kit.createView();
        (isForeground ? kit.view->getForegroundCamera() : kit.view->getCamera())->setFov(0.5f);
        // The index is the layer, 0 for normal. The first round compares the picture with itself,
        // the second compares the foreground with it.
        pictures[isForeground] = kit.look({0, 3, -4}, {0, 0, 0});
        EXPECT_TRUE(matches(pictures[isForeground], pictures[0], precise));
    }
}

// The evening sun throws it into a room that nobody looks into.
TEST(Shadows, FallInAYardBetweenRooms) {
    const ReleasePtr<engine::ISectorData> sectors(host::createSectorData(host::RoomPlan::read(R"(<Rooms>
            <Room name="west" from="-20, -9, 0" to="-5, 9, 10"/>
            <Room name="east" from="5, -9, 0" to="20, 9, 10"/>
            <Opening rooms="west" from="-5, -2, 4" to="-5, 2, 6"/>
        </Rooms>)")));
    Picture pictures[2];
    for (const bool hasRooms : {false, true}) {
        Shadows kit;
        std::optional<CLevelInfo> level;
        if (hasRooms) level.emplace(*kit.scene, *sectors, nullptr, CMatrix(), false);
        kit.create({0, -1.1f, 5}, {5, 0.1f, 5}).shadow.intensity = 0;
        DrawnBox& person = kit.create({3, -0.2f, 5}, {0.2f, 0.8f, 0.2f}, {1, 0.5f, 0.5f});
        // The sun goes down 0.5 for each 1 along x. The person is 1.6 tall, so the shadow runs 3.2
        // from x 3, past the wall at 5 into the east wing, which has no opening.
        person.sun = queryInterface<CLightImpl>(
            kit.suns.emplace_back(kit.scenes.createLightDirectional(normalizeVector3({1, -0.5f, 0}), {1, 1, 1}, 0))
                .get());
        pictures[hasRooms] = kit.look({-3, 2, 4}, {4, 0, 5});
    }
    EXPECT_TRUE(matches(pictures[true], pictures[false]));
}

// More than fit into one pair of maps.
TEST(Shadows, AddUpWhereTheyMeet) {
    constexpr int casterCount = 10;
    Shadows kit;
    kit.create({0, -0.1f, 0}, {4, 0.1f, 4});
    for (int i = 0; i < casterCount; ++i) {
        const float angle = 2 * std::numbers::pi_v<float> * static_cast<float>(i) / casterCount;
        const CVector3 toLight = normalizeVector3({std::cos(angle), 0.7f, std::sin(angle)});
        // Each box stands 2 from the origin on the way to its own sun, so all ten shadows meet
        // there. They are still solid at that length and add up to 10 * 0.08 = 0.8, below the
        // limit of 1.
        DrawnBox& box = kit.create(toLight * 2, {0.3f, 0.3f, 0.3f}, {1, 0.5f, 0.5f});
        box.sun = queryInterface<CLightImpl>(
            kit.suns.emplace_back(kit.scenes.createLightDirectional(-toLight, {1, 1, 1}, 0)).get());
        box.shadow = {.solidLength = 3, .fadeLength = 1, .intensity = 0.08f};
    }
    const Picture picture = kit.look({0, 6, -3}, {0, 0, 0});
    EXPECT_TRUE(matches(picture, kit.compute(picture), precise));
}

TEST(Shadows, FadeInTheDistance) {
    Shadows kit;
    kit.create({0, -0.1f, 0}, {4, 0.1f, 4});
    kit.create({0, 0.5f, 0}, {0.5f, 0.1f, 0.5f}, {1, 0.5f, 0.5f});
    // At 4.9 the first case has not begun to fade and the second is past its end. The third gives
    // (9.8 - 4.9) / 9.8 = 0.5. An end before the start leaves no shadow.
    const struct { float start, end, strength; } cases[] = {{10, 12, 1}, {2, 2, 0}, {0, 9.8f, 0.5f}, {12, 1, 0}};
    for (const auto& [start, end, strength] : cases) {
        kit.scene->setShadowFadeStart(start);
        kit.scene->setShadowFadeEnd(end);
        kit.strength = strength;
        const Picture picture = kit.look({0, 4, -4}, {0, 0, 0});  // some 4.9 away from the box
        EXPECT_TRUE(matches(picture, kit.compute(picture), precise)) << start << " to " << end;
    }
    kit.strength = 0;
    kit.view->setShadowMode(ShadowMode::off);
    const Picture picture = kit.render();
    EXPECT_TRUE(matches(picture, kit.compute(picture)));
}

// Soft shadows keep their place and the edges of objects, also where the view has several samples a pixel.
TEST(Shadows, AreSoftAtTheirEdgesAlone) {
    for (const uint8_t antialiasing : {0, 1}) {
        Shadows kit(antialiasing);
        kit.create({0, -0.1f, 0}, {4, 0.1f, 4});
        kit.create({0, 0.8f, 0}, {0.7f, 0.1f, 0.7f}, {1, 0.5f, 0.5f}).shadow.intensity = 1;
        kit.createView().setShadowMode(ShadowMode::soft);
        // A frame from another eye comes first, so that anything kept from it would show as a
        // difference from the still frame rendered last.
        kit.look({0, 2, -3}, {0, 0, 0});
        const Picture picture = kit.look({0, 3, -4}, {0, 0, 0});
        EXPECT_TRUE(matchesStored(picture, "softshadow", {.difference = 4, .outliers = 0.02}));
        EXPECT_TRUE(matches(picture, kit.render())) << "they flicker while the eye moves";
    }
}

TEST(Shadows, OutliveALackOfVideoMemory) {
    Shadows kit;
    kit.create({0, -0.1f, 0}, {4, 0.1f, 4});
    kit.create({0, 0.5f, 0}, {0.5f, 0.1f, 0.5f}, {1, 0.5f, 0.5f});
    // The view is made before the failure is set up, so that the failure strikes while the first
    // frame is drawn. That frame is not checked, but the next must have its shadows.
    kit.createView();
    devicehooks::failCreations(devicehooks::Kind::texture, 1);
    kit.look({0, 4, -4}, {0, 0, 0});
    const Picture picture = kit.render();
    EXPECT_TRUE(matches(picture, kit.compute(picture), precise));
}

/*
 * Compares pictures of flat squares with shadows on and off, and in some tests counts draws.
 * FlatSquares builds the scenes: add() makes a casting object, addTo() gives it a material and
 * write() fills in the mesh. A floor lies at y = -2 with a caster above it, whose shadow falls
 * straight down; often a third thing joins them, with casting turned off so that its own shadow
 * doesn't mix in. A view has to be created before its camera is aimed or its shadow mode is set.
 */
#include "effects/effect.h"
#include "foundation/values.h"
#include "geometry/geometrydynamic.h"
#include "scene/scenekit.h"

#include <devicehooks.h>

using namespace renderer;

namespace {

// Squares that lie flat, of a material that comes with the renderer.
struct FlatSquares : SceneKit {
    explicit FlatSquares(const std::string& configuration = drawing) : SceneKit(configuration) { openCaches(); }

    // The reference is good as long as the scene holds the object. Casting is on from the start,
    // so a test that wants a mere receiver switches it off.
    CGeometryDynamic& add(const CVector3& center, float halfSize, const WChar* name = u"BRICKS") {
        auto* const object = static_cast<CGeometryDynamic*>(geometry.createGeometryDynamicEx());  // the scene ends it
        addTo(*object, center, halfSize, name);
        queryInterface<IShadowsParams>(object->getInterface())->setCast(true);
        scene->addGeometry(object->getInterface(), IScene::normal);
        return *object;
    }

    // Each call adds one more material of four vertices and two triangles, so an object can grow
    // by repeated calls. The name is read as a number in base 36 and must belong to an effect the
    // renderer has, since the result of the search is used at once.
    void addTo(CGeometryDynamic& object, const CVector3& center, float halfSize, const WChar* name = u"BRICKS") {
        auto& material = static_cast<CMaterialDynamic&>(*object.getMaterials()->addMaterial(4, 2));
        material.setNormals(true);
        constexpr uint8_t coordinateSets[] = {0};
        material.setCoordinateSets(1, coordinateSets);
        uint64_t effect = 0;
        parseBase36(name, effect);
        material.setEffect(effects.findEffect(effect)->getInterface(), nullptr);
        write(material, center, halfSize);
    }

    static void write(CMaterialDynamic& material, const CVector3& center, float halfSize) {
        // Pairs of x and z; the height comes from the centre alone. They serve as texture
        // coordinates too, which thus run from -1 to 1.
        constexpr CVector2 corners[] = {{-1, 1}, {1, 1}, {1, -1}, {-1, -1}};
        constexpr uint16_t faces[] = {0, 1, 2, 0, 2, 3};
        material.clearContentsLost();
        CVector3* const positions = material.lockPositions();
        for (int i = 0; i < 4; ++i) positions[i] = center + CVector3{corners[i].x, 0, corners[i].y} * halfSize;
        material.unlockPositions();
        if (CVector3* const normals = material.lockNormals()) {
            std::fill_n(normals, 4, CVector3{0.5f, 1, 0.5f});
            material.unlockNormals();
        }
        for (uint32_t set = 0; set < material.getCoordinateSetCount(); ++set) {
            CVector2* const coordinates = material.lockCoordinates(set);
            std::ranges::copy(corners, coordinates);
            material.unlockCoordinates(set);
        }
        std::ranges::copy(faces, material.lockIndices(2));
        material.unlockIndices();
        // Centre and half extents, not two corners: centre (0, -2, 10) with size 4 covers x from
        // -4 to 4 and z from 6 to 14, without any height.
        material.setBounds({center, {halfSize, 0, halfSize}});
    }

    // From above: [whether there are shadows][whether the thing is visible].
    std::array<std::array<Picture, 2>, 2> renderWithAndWithout(CGeometryDynamic& thing, ShadowMode mode) {
        scene->setAmbientColor({1, 1, 1});
        createView();
        // The camera looks at the middle of the floor: (0, 2, 4) + (0, -4, 6) = (0, -2, 10). The
        // up vector is at a right angle to that, as -4 * 6 + 6 * 4 = 0.
        aim(*view->getCamera(), {0, 2, 4}, normalizeVector3({0, -4, 6}), normalizeVector3({0, 6, 4}));
        std::array<std::array<Picture, 2>, 2> pictures;
        for (const bool isShadowed : {false, true}) {
            view->setShadowMode(isShadowed ? mode : ShadowMode::off);
            for (const bool isVisible : {false, true}) {
                thing.setVisible(isVisible);
                pictures[isShadowed][isVisible] = render();
            }
        }
        return pictures;
    }
};

}  // namespace

TEST(GeometryShadows, DarkenWhatLiesBehind) {
    FlatSquares kit;
    kit.add({0, -2, 10}, 4);
    kit.add({0, -1, 10}, 1);
    kit.scene->setAmbientColor({1, 1, 1});
    kit.createView();
    kit.aim(*kit.view->getCamera(), {0, 2, 4}, normalizeVector3({0, -4, 6}), normalizeVector3({0, 6, 4}));
    // No mode has been set yet, so this picture relies on a new view having shadows.
    const Picture shadowed = kit.render();
    kit.view->setShadowMode(ShadowMode::off);
    const Picture lit = kit.render();

    // Where the ray through a pixel meets the floor
    const auto isInShadow = [&](uint32_t x, uint32_t y) {
        CRay3D ray;
        kit.view->getCamera()->getRay(&ray, static_cast<float>(x) / 32 - 1, static_cast<float>(y) / 24 - 1);
        const auto placeAt = [&](float height) {
            return ray.origin + ray.direction * ((height - ray.origin.y) / ray.direction.y);
        };
        const auto isBelow = [](const CVector3& place) {
            return std::max(std::abs(place.x), std::abs(place.z - 10)) < 1;
        };
        // The floor seen here must lie under the caster, and the caster must not be in the way. In
        // the middle of the picture, at pixel 32, 24, the ray meets the floor at z = 10, right
        // below it, but passes the caster's height at z = 8.5, which is 1.5 from its centre and so
        // beside it. Shadow is expected there.
        return isBelow(placeAt(-2)) && !isBelow(placeAt(-1));
    };
    int inShadow = 0, wrong = 0;
    for (uint32_t y = 0; y < lit.height; ++y) {
        for (uint32_t x = 0; x < lit.width; ++x) {
            const bool expected = isInShadow(x, y);
            inShadow += expected;
            // Counts both kinds of error: shadow where none belongs, and none where it belongs.
            wrong += ((colorAt(shadowed, x, y) & 0xFF0000) < (colorAt(lit, x, y) & 0xFF0000)) != expected;
        }
    }
    EXPECT_GT(inShadow, 30);
    EXPECT_LT(wrong, inShadow / 4) << "of " << inShadow << " pixels; the edges may be in doubt";
}

// Between the wires one sees the floor as without them, also where it has a shadow.
TEST(GeometryShadows, LieBehindHoles) {
    for (const ShadowMode mode : {ShadowMode::sharp, ShadowMode::soft}) {
        FlatSquares kit;
        kit.add({0, -2, 10}, 4);
        kit.add({0, -1, 10}, 1);
        CGeometryDynamic& fence = kit.add({0, -0.5f, 9}, 2, u"FENCE");
        queryInterface<IShadowsParams>(fence.getInterface())->setCast(false);
        fence.getMaterials()->getMaterial(0)->getParameters()->setTextureID(
            0, kit.addTexture(kit.image(8, 8, [](UINT x, UINT) { return x < 4 ? 0xFFFFFFFF : 0x00FFFFFF; })));
        const auto pictures = kit.renderWithAndWithout(fence, mode);
        int inHoles = 0, wrong = 0;
        for (uint32_t y = 0; y < 48; ++y) {
            for (uint32_t x = 0; x < 64; ++x) {
                const auto at = [&](bool isShadowed, bool isFenced) {
                    return colorAt(pictures[isShadowed][isFenced], x, y);
                };
                // What is left are pixels where the fence changes nothing without shadows, hence a
                // hole, and where the floor has a shadow. There the shadow must look the same with
                // and without the fence, within 8 steps of blue.
                if (at(false, true) != at(false, false) || at(true, false) == at(false, false)) continue;
                ++inHoles;
                wrong +=
                    std::abs(static_cast<int>(at(true, true) & 0xFF) - static_cast<int>(at(true, false) & 0xFF)) > 8;
            }
        }
        EXPECT_GT(inHoles, 20);
        EXPECT_LT(wrong, inHoles / 4) << "of " << inHoles << " pixels; soft shadows stop at the wires";
    }
}

// Also where shaders don't know which side they draw, so that each takes a draw of its own.
TEST(GeometryShadows, FallOnBothSidesOfACloth) {
    for (const auto& [configuration, effect] :
         {std::pair(SceneKit::drawing, u"TARTAN"), {"<renderer><Profile force=\"fx_2_b\"/></renderer>", u"TWIGS"}}) {
        FlatSquares kit(configuration);
        kit.add({0, -2, 10}, 4);
        kit.add({0, 0, 10}, 0.8f);
        CGeometryDynamic& cloth = kit.add({0, -1, 10}, 2, effect);
        cloth.getMaterials()->getMaterial(0)->getParameters()->setTextureID(0,
                                                                            kit.addTexture(kit.flatImage(0xFFFFFFFF)));
        queryInterface<IShadowsParams>(cloth.getInterface())->setCast(false);
        kit.scene->setAmbientColor({1, 1, 1});
        kit.createView();
        kit.aim(*kit.view->getCamera(), {0, 2, 4}, normalizeVector3({0, -4, 6}), normalizeVector3({0, 6, 4}));
        int inShadow[2] = {};
        for (const bool isTurned : {false, true}) {
            // Half a turn about an axis through the cloth's own centre: (x, y, z) becomes (x, -y -
            // 2, 20 - z), so (0, -1, 10) stays in place and the other side faces up. The shadow
            // should then cover about as many pixels as before.
            if (isTurned) cloth.setWorldMatrix({{{1, 0, 0}, {0, -1, 0}, {0, 0, -1}, {0, -2, 20}}});
            kit.view->setShadowMode(ShadowMode::sharp);
            const Picture shadowed = kit.render();
            kit.view->setShadowMode(ShadowMode::off);
            const Picture lit = kit.render();
            for (uint32_t y = 0; y < lit.height; ++y)
                for (uint32_t x = 0; x < lit.width; ++x)
                    inShadow[isTurned] += colorAt(shadowed, x, y) != colorAt(lit, x, y);
        }
        EXPECT_GT(inShadow[0], 30) << configuration;
        EXPECT_NEAR(inShadow[1], inShadow[0], 5) << configuration;
    }
}

// A pane among shadows is drawn for those who see them on it, for those who see them behind it, and to tell them apart.
TEST(GeometryShadows, CostPanesMoreOnlyNearThem) {
    uint32_t draws[2] = {};
    for (const bool isNear : {false, true}) {
        FlatSquares kit;
        kit.add({0, -2, 10}, 4);
        kit.add({-1, -1, 10}, 0.5f);
        // At -1 the pane lies right below the caster; at 3 it spans 2.5 to 3.5, far from the
        // shadow at -1.5 to -0.5. Nothing else differs, so the extra draws come from the pane.
        CGeometryDynamic& pane = kit.add({isNear ? -1.0f : 3.0f, -1.9f, 10}, 0.5f, u"GLASS");
        queryInterface<IShadowsParams>(pane.getInterface())->setCast(false);
        kit.createView().setShadowMode(ShadowMode::soft);
        kit.aim(*kit.view->getCamera(), {0, 2, 4}, normalizeVector3({0, -4, 6}), normalizeVector3({0, 6, 4}));
        SCENE_RENDER_STAT statistics;
        kit.render({.statistics = &statistics});
        draws[isNear] = statistics.draws;
    }
    EXPECT_EQ(draws[true], draws[false] + 2);
}

// No line of light is left between the two.
TEST(GeometryShadows, ReachUpToWhatStandsBeforeThem) {
    FlatSquares kit;
    kit.add({0, -2, 10}, 4);
    kit.add({0, -1, 10}, 1);
    // Hides part of the shadow but not the caster: a ray from the camera at (0, 2, 4) through (0,
    // 0, 6.7) meets the floor at z = 9.4, inside the shadow from 9 to 11, and passes the caster's
    // height at z = 8.05, beside it.
    CGeometryDynamic& before = kit.add({0.1f, 0, 6.7f}, 0.3f);
    queryInterface<IShadowsParams>(before.getInterface())->setCast(false);
    before.getMaterials()->getMaterial(0)->getParameters()->setTextureID(
        0, kit.addTexture(kit.image(8, 8, [](UINT, UINT) { return 0xFF0000FF; })));
    const auto pictures = kit.renderWithAndWithout(before, ShadowMode::sharp);
    int covered = 0, changed = 0;
    for (uint32_t y = 0; y < 48; ++y) {
        for (uint32_t x = 0; x < 64; ++x) {
            const auto at = [&](bool isShadowed, bool isCovered) {
                return colorAt(pictures[isShadowed][isCovered], x, y);
            };
            // A pixel is beside the thing if its appearance changes nothing there without shadows.
            // With shadows it mustn't change anything either, not even by one step, or a seam
            // would show.
            const bool isBeside = at(false, true) == at(false, false);
            covered += !isBeside && at(true, false) != at(false, false);
            changed += isBeside && at(true, true) != at(true, false);
        }
    }
    EXPECT_GT(covered, 5) << "it stands before the shadow";
    EXPECT_EQ(changed, 0);
}

// No dark line is left around them.
TEST(GeometryShadows, FadeUpToTheirEdges) {
    FlatSquares kit;
    kit.add({0, -2, 10}, 4);
    CGeometryDynamic& caster = kit.add({0, -1, 10}, 1);
    IShadowsParams& shadow = *queryInterface<IShadowsParams>(caster.getInterface());
    shadow.setSolidLength(0);
    // The floor lies 1 below the caster, just short of 1.02, so the shadow still reaches it but
    // has almost faded out. The picture must then look as if shadows were off.
    shadow.setFadeLength(1.02f);
    shadow.setResolution(0.1f);
    const auto pictures = kit.renderWithAndWithout(caster, ShadowMode::sharp);
    EXPECT_TRUE(matches(pictures[true][true], pictures[false][true], {.difference = 8}));
}

// At first what fades away covers all that is behind it, also a shadow. In the end it covers nothing.
TEST(GeometryShadows, LieBehindWhatFadesAway) {
    FlatSquares kit;
    kit.add({0, -2, 10}, 4);
    kit.add({0, -1, 10}, 1);
    CGeometryDynamic &wide = kit.add({0, 0, 8}, 4), &narrow = kit.add({0, 0, 8}, 1);
    kit.scene->setAmbientColor({1, 1, 1});
    kit.createView().setShadowMode(ShadowMode::soft);
    kit.aim(*kit.view->getCamera(), {0, 2, 4}, normalizeVector3({0, -4, 6}), normalizeVector3({0, 6, 4}));
    narrow.setVisible(false);
    // Nearly opaque, so it mustn't matter whether there are shadows behind it.
    wide.setTransparency(0.01f);
    const Picture covered = kit.render();
    kit.view->setShadowMode(ShadowMode::off);
    EXPECT_TRUE(matches(covered, kit.render(), {.difference = 3}));

    kit.view->setShadowMode(ShadowMode::soft);
    wide.setVisible(false);
    narrow.setVisible(true);
    // Nearly invisible. Casting is still on for it, so a strong shadow of its own would fail the
    // comparison too.
    narrow.setTransparency(0.99f);
    const Picture faint = kit.render();
    narrow.setVisible(false);
    EXPECT_TRUE(matches(faint, kit.render(), {.difference = 3}));
}

// Large things have many materials.
TEST(GeometryShadows, DrawOnlyWhatLiesInTheirSpace) {
    constexpr int farCount = 8;
    uint32_t more[2] = {};
    for (const bool isLarge : {false, true}) {
        FlatSquares kit;
        kit.add({0, -1, 10}, 0.5f);
        CGeometryDynamic& floor = kit.add({0, -2, 10}, 1);
        queryInterface<IShadowsParams>(floor.getInterface())->setCast(false);
        // Their x runs from 2 * (0 - 4) = -8 to 2 * (7 - 4) = 6 at z = 14, away from the shadow at
        // z from 9.5 to 10.5.
        for (int i = 0; isLarge && i < farCount; ++i)
            kit.addTo(floor, {2 * static_cast<float>(i - farCount / 2), -2, 14}, 0.5f);
        kit.createView();
        kit.aim(*kit.view->getCamera(), {0, 2, 4}, normalizeVector3({0, -4, 6}), normalizeVector3({0, 6, 4}));
        SCENE_RENDER_STAT shadowed, lit;
        kit.render({.statistics = &shadowed});
        kit.view->setShadowMode(ShadowMode::off);
        kit.render({.statistics = &lit});
        // Taking away the draws without shadows leaves the cost of shadows alone. Eight far
        // materials may add eight to it, not sixteen, as they would if the shadow drew them as
        // well.
        more[isLarge] = shadowed.draws - lit.draws;
    }
    EXPECT_EQ(more[true], more[false] + farCount) << "they are drawn once for the depth of the screen";
}

// From below one sees the ground alone, not who stands on the bridge, nor the bridge.
TEST(GeometryShadows, StopAlsoAtWhatIsOutOfView) {
    FlatSquares kit;
    kit.add({0, -2, 8}, 4);
    IGeometry& person = *kit.add({0, -0.5f, 8}, 1).getInterface();
    queryInterface<IShadowsParams>(&person)->setResolution(0.03f);  // its edge is where a shadow may slip through
    IGeometry& bridge = *kit.add({0, -1, 8}, 3).getInterface();
    queryInterface<IShadowsParams>(&bridge)->setCast(false);
    kit.scene->setAmbientColor({1, 1, 1});
    kit.createView();
    kit.aim(*kit.view->getCamera(), {0, -1.2f, 6}, normalizeVector3({0, -1, 1}), normalizeVector3({0, 1, 1}));
    const Picture stopped = kit.render();
    bridge.setVisible(false);
    const Picture shadowed = kit.render();
    kit.view->setShadowMode(ShadowMode::off);
    const Picture lit = kit.render();
    // Shows that the shadow is in view once the bridge is gone; otherwise the next check would
    // prove nothing. That one allows no difference, so a single pixel of shadow that slips through
    // fails it.
    EXPECT_NE(shadowed.rgba, lit.rgba);
    EXPECT_EQ(stopped.rgba, lit.rgba);
}

TEST(GeometryShadows, OutliveALackOfVideoMemoryForAShader) {
    for (unsigned shader = 0; shader < 16; ++shader) {
        FlatSquares kit;
        kit.add({0, -2, 10}, 4);
        kit.add({0, -1, 10}, 1);
        kit.add({0, -1.99f, 10}, 1, u"GLASS");
        kit.createView().setShadowMode(ShadowMode::soft);
        // Set after the scene and the view are built, so it concerns what is created from here on.
        // Nothing is expected of the picture, only that render() comes back. The reset keeps the
        // failure away from the next kit.
        devicehooks::failCreations(devicehooks::Kind::shader, 1, shader);
        kit.render();
        devicehooks::reset();
    }
}

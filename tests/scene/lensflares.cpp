/*
 * Checks lens flares in two ways: by the pixels that a rendered flare leaves in a small picture,
 * and by what its configuration keeps on the way through XML. Each rendered frame is compared with
 * a picture computed from the expected places, sizes and brightness. The XML test feeds one
 * configuration several documents in turn, so what an earlier one left is still there when a later
 * one is refused.
 */
#include "host/xmlwriter.h"
#include "scene/lensflare.h"
#include "scenekit.h"

using namespace renderer;

namespace {

using Corona = ILensFlareConfig::Corona;

struct FlareKit : SceneKit {
    FlareKit() {
        // Three cells of 8 by 8 pixels in red, green and blue, each at 64 of 255. A corona's index
        // picks its cell, counted from zero.
        const D3DCOLOR cells[] = {0xFF400000, 0xFF004000, 0xFF000040};
        flare->getConfig()->setTexture(addTexture(image(24, 8, [&](UINT x, UINT) { return cells[x / 8]; })));
        scene->addLensFlare(flare.get());
    }
    // Made before the constructor's body uses it, and released before the base class takes the
    // scene down.
    ReleasePtr<ILensFlare> flare{scenes.createLensFlare({}, false)};
};

}  // namespace

TEST(LensFlare, LiesOnTheLineThroughTheMiddle) {
    FlareKit kit;
    ILensFlareConfig& config = *kit.flare->getConfig();
    config.addCorona({.index = 2, .position = 1, .scale = 0.5f, .intensity = 1});
    config.addCorona({.index = 1, .position = -0.5f, .scale = 0.25f, .intensity = 0.5f});
    kit.createView();
    // Half way to the upper left corner.
    CRay3D ray;
    kit.view->getCamera()->getRay(&ray, -0.5f, -0.5f);
    kit.flare->setPosition(ray.origin + ray.direction * 20);
    // The middle is at (32, 24) and the light at (16, 12). Position 1 puts a corona on the light,
    // -0.5 half as far on the other side, at (40, 30). Scales 0.5 and 0.25 give sides of 12 and 6
    // pixels.
    const auto expected = [](float brightness) {
        return computePicture(64, 48, [=](int x, int y) -> D3DCOLOR {
            const D3DCOLOR second = static_cast<D3DCOLOR>(32 * brightness) << 8;
            if (x >= 10 && x < 22 && y >= 6 && y < 18) return 0xFF000000 | static_cast<D3DCOLOR>(64 * brightness);
            return x >= 37 && x < 43 && y >= 27 && y < 33 ? 0xFF000000 | second : 0xFF000000;
        });
    };
    constexpr Tolerance edges = {.difference = 1, .outliers = 0.03};
    EXPECT_TRUE(matches(kit.render(), expected(1), edges));
    kit.flare->setIntensity(0.5f);
    EXPECT_TRUE(matches(kit.render(), expected(0.5f), edges));

    // Infinitely far away, in the direction from which the light comes; and behind the eye.
    kit.flare->setDirectional(true);
    // The position is now the way the light travels, so the reversed ray lands on the same pixels
    // as before.
    kit.flare->setPosition(-ray.direction);
    EXPECT_TRUE(matches(kit.render(), expected(0.5f), edges));
    kit.flare->setPosition(ray.direction);
    const Picture nothing = computePicture(64, 48, [](int, int) { return 0xFF000000; });
    EXPECT_TRUE(matches(kit.render(), nothing));
    kit.flare->setPosition(-ray.direction);
    kit.flare->setIntensity(0);
    EXPECT_TRUE(matches(kit.render(), nothing));
}

TEST(LensFlare, IsSavedAndReadAgain) {
    TestRooms rooms;
    const ReleasePtr<ILensFlare> saved(rooms.scenes.createLensFlare({}, false));
    saved->getConfig()->setTexture(1000);
    saved->getConfig()->addCorona({.index = 2, .position = -0.5f, .scale = 0.25f, .intensity = 0.6f});
    host::XmlWriter writer(u"Flare");
    saved->getConfig()->write(writer.root());
    // The texture number is written in base 36: 1000 = 27 * 36 + 28, which gives the digits R and
    // S.
    EXPECT_NE(writer.text().find("Texture=\"RS\""), std::string::npos) << writer.text();

    const ReleasePtr<ILensFlare> flare(rooms.scenes.createLensFlare({}, false));
    ILensFlareConfig& config = *flare->getConfig();
    host::ErrorSink sink;
    const auto read = [&](const std::string& text) {
        CXmlParser parser(text);
        return config.read(parser.getRoot(), &sink) ? std::string() : sink.lastText();
    };
    EXPECT_EQ(read(writer.text()), "");
    Corona corona;
    config.getCorona(0, &corona);
    EXPECT_EQ(config.getTexture(), 1000u);
    EXPECT_EQ(corona.index, 2u);
    EXPECT_EQ(corona.position, -0.5f);
    // 0.6f is not a short binary fraction, so equality needs enough digits in the text.
    EXPECT_EQ(corona.intensity, 0.6f);

    const std::string good = "<Corona Index='1' Position='0' Scale='1' Intensity='1'/>";
    EXPECT_EQ(read("<F>" + good + "</F>"), "invalid lens flare texture");
    // The second corona lacks its index. It is found although its tag is in small letters.
    EXPECT_EQ(read("<F Texture='0'>" + good + "<corona Position='0' Scale='1' Intensity='1'/></F>"),
              "invalid lens flare corona index");
    EXPECT_EQ(config.getCoronaCount(), 1u) << "what was read before";
    EXPECT_EQ(read("<F Texture='0'><Corona Index='1' Position='0' Scale='-1' Intensity='1'/></F>"),
              "invalid lens flare corona scale");
    EXPECT_EQ(read("<F Texture='0'><Corona Index='1' Position='0' Scale='1' Intensity='1.5'/></F>"),
              "invalid lens flare corona intensity");
}

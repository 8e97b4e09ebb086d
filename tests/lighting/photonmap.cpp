/*
 * Shoots photons from a sun, a point lamp and a glowing mesh into scenes of flat panes and checks
 * where they land and what light they give back. Each test seeds the random generators first, so
 * that its counts repeat. It then fills a photon map, inspects the raw photons and, where light is
 * measured, moves the map into the gathering data. Direct hits are kept in photons[1], if the
 * map's last argument asks for them.
 */
#include "lighting/photonmap.h"

#include "lighting/bakescene.h"
#include "lighting/lightmaplightvolume.h"
#include "lighting/testmesh.h"

#include <gtest/gtest.h>

using renderer::CGIData;
using renderer::CPhotonMap;

namespace {

constexpr CVector3 up = {0, 1, 0}, down = {0, -1, 0};
// Centre and half size: the box reaches from y = 0 to 4, where most tests put floor and ceiling.
constexpr CAabb3D bounds = {{0, 2, 0}, {5, 2, 5}};

}  // namespace

TEST(PhotonMap, GivesBackTheLightOfTheSun) {
    seedAllGenerators(1);
    BakeScene scene;
    scene.addPane(0);
    const renderer::CLightmapLightDir sun({.color = {1, 0.5f, 0}}, down);
    CPhotonMap map(scene.tarvix, 0, 0, true);
    sun.shootPhotons(map, 100000, bounds, nullptr);
    EXPECT_TRUE(map.photons[0].empty());
    EXPECT_GT(map.photons[1].size(), 40000u);

    // The map is given away here, so checks of its photons have to come before.
    const CGIData light(std::move(map), 20, 1);
    const ColorRGB found = light.gatherPhotons({}, up, 1, true, 1, 1);
    EXPECT_NEAR(found.r, 1, 0.1f);
    EXPECT_NEAR(found.g, 0.5f, 0.05f);
    EXPECT_EQ(light.gatherPhotons({}, up, 1, false, 1, 1), ColorRGB()) << "none has bounced";
    EXPECT_EQ(light.gatherPhotons({}, down, 1, true, 1, 1), ColorRGB()) << "the other side";
    EXPECT_EQ(light.gatherPhotons({}, up, 1, true, 0, 1), ColorRGB()) << "of other lights";
    EXPECT_EQ(light.gatherPhotons({}, up, 0.01f, true, 1, 1), ColorRGB()) << "too few to tell";
}

TEST(PhotonMap, ColoursWhatBounces) {
    seedAllGenerators(1);
    BakeScene scene;
    scene.addPane(0, 1, {1, 0.5f, 0});
    scene.addPane(4);
    const renderer::CLightmapLightPoint lamp({.color = {1, 1, 1}}, {0, 1, 0}, 5);
    CPhotonMap map(scene.tarvix, 1, 0.5f, false);
    lamp.shootPhotons(map, 100000, bounds, nullptr);
    EXPECT_TRUE(map.photons[1].empty());

    const CGIData light(std::move(map), 20, 1);
    const ColorRGB ceiling = light.gatherPhotons({0, 4, 0}, down, 2, false, 1, 1);
    EXPECT_GT(ceiling.r, 0.01f);
    // A photon must bounce off the floor to be stored at the ceiling, and the floor returns half
    // of the green and no blue. Direct light of the white lamp would show up as blue.
    EXPECT_NEAR(ceiling.g, ceiling.r / 2, ceiling.r * 0.02f);
    EXPECT_EQ(ceiling.b, 0);
    EXPECT_EQ(light.gatherPhotons({0, 4, 0}, up, 2, false, 1, 1), ColorRGB()) << "nothing gets through";
}

TEST(PhotonMap, LetsPhotonsThroughGlass) {
    seedAllGenerators(1);
    BakeScene scene;
    scene.addPane(3, 0.3f);
    scene.addPane(0).setNoPhotonFlag(true);
    const renderer::CLightmapLightDir sun({.color = {1, 1, 1}}, down);
    CPhotonMap map(scene.tarvix, 4, 0, true);
    sun.shootPhotons(map, 100000, bounds, nullptr);
    // Of the photons, 0.3 stop at the pane at y = 3 and 0.7 go on to the floor, which still
    // records them with its flag set.
    const auto onFloor =
        std::ranges::count_if(map.photons[1], [](const auto& photon) { return photon.position.y < 1; });
    EXPECT_NEAR(static_cast<float>(onFloor) / static_cast<float>(map.photons[1].size()), 0.7f, 0.01f);
}

// As the leaves of a crown do. Where both are, a photon must not go from one to the other for ever.
TEST(PhotonMap, LetsPhotonsThroughPanesThatCrossEachOther) {
    seedAllGenerators(1);
    BakeScene scene;
    // Floats near 1000 are about 0.00006 apart, over a hundred times coarser than near 4.
    constexpr float height = 1000;  // where the places of hits are rounded more
    for (const float slope : {0.0f, 0.02f, 0.1f}) scene.addPane(height, 0, {1, 1, 1}, slope);
    scene.addPane(height - 2);
    const renderer::CLightmapLightDir sun({.color = {1, 1, 1}}, down);
    CPhotonMap map(scene.tarvix, 0, 0, true);
    sun.shootPhotons(map, 100000, {{0, height, 0}, {5, 2, 5}}, nullptr);
    EXPECT_GT(map.photons[1].size(), 40000u);
}

TEST(PhotonMap, SpreadsTheLightOfAGlowingMesh) {
    seedAllGenerators(1);
    BakeScene scene;
    scene.addPane(0);  // the lamp lies right on it
    scene.addPane(4);
    TestMesh mesh;
    mesh.addRectangle({-0.5f, 0, -0.5f}, {0, 0, 1}, {1, 0, 0});
    // Such faces must neither break the lamp nor take a share of its photons.
    mesh.addRectangle({}, {}, {1, 0, 0});  // without an area
    const renderer::CLightmapLightVolume lamp({.color = {100, 50, 0}}, mesh, {}, 0, nullptr);
    CPhotonMap map(scene.tarvix, 0, 0, true);
    lamp.shootPhotons(map, 100000, bounds, nullptr);
    for (const renderer::Photon& photon : map.photons[1]) ASSERT_GT(photon.position.y, 3);
    // Photons leave evenly over the half sphere. Seen from 4 below its middle, a square of 10 by
    // 10 fills 4 * atan(25 / (4 * sqrt(66))) / (2 * pi) of it, about 0.417.
    EXPECT_NEAR(static_cast<float>(map.photons[1].size()), 41700, 1000) << "the ceiling's part of the half sphere";

    const ColorRGB above = CGIData(std::move(map), 20, 1).gatherPhotons({0, 4, 0}, down, 1, true, 1, 1);
    // The lamp's 100 spreads over the 2 * pi of a half sphere and falls with the squared distance
    // of 4, which leaves about 0.995.
    EXPECT_NEAR(above.r, 100 / (2 * 3.14159f * 4 * 4), 0.06f);
    EXPECT_NEAR(above.g, above.r / 2, 0.01f);

    // The mesh has 8 vertices, so 100 is out of range and the constructor has to refuse it.
    mesh.faces.back() = 100;
    EXPECT_THROW(renderer::CLightmapLightVolume({}, mesh, {}, 0, nullptr), std::runtime_error);
}

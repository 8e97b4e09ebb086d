/*
 * Fills grids for the open space of a room with light from the sun, a lamp, the sky and photons,
 * and checks the outcome either in the builder's cells or by queries on a grid made from them. The
 * room is 8 x 4 x 8 and cells are 1 wide, so unless the grid is turned, cell (x, y, z) begins at
 * (x - 4, y, z - 4) and stands at (z * 4 + y) * 8 + x. Scenes must have their panes before a
 * builder is asked for light.
 */
#include "lighting/lightinggridbuilder.h"

#include "lighting/bakescene.h"
#include "lighting/lightinggrid.h"
#include "lighting/lightmaplight.h"
#include "lighting/photonmap.h"

#include <gtest/gtest.h>

using namespace renderer;

TEST(LightingGridBuilder, FindsWhereTheSunReaches) {
    BakeScene scene;
    scene.addPane(2.5f, 0.5f);  // halves the light below it
    OpenRoom room;
    CLightingGridBuilder builder(room, scene.tarvix, 1, {});
    builder.addDirLight(0, {0, -1, 0}, nullptr);
    const uint32_t sun[] = {7};
    const CLightingGrid grid(builder.data(), sun);
    // One box lies below the pane at 2.5 and one above it. Each stays inside one layer of cells,
    // so no other layer mixes in.
    const std::pair<float, float> heights[] = {{0.5f, 0.5f}, {3.5f, 1}};
    for (const auto& [height, share] : heights) {
        LightingGridQuery query;
        queryLightingGridObb(grid, {{0, height, 0}, {1, 0.25f, 1}}, query);
        EXPECT_NEAR(query.lights[0].lit / query.lights[0].reached, share, 1e-3f) << height;
    }
    EXPECT_THROW(CLightingGridBuilder(room, scene.tarvix, 0, {}), std::runtime_error);
    // Along x alone this would take 8 / 1e-5 = 800000 cells.
    EXPECT_THROW(CLightingGridBuilder(room, scene.tarvix, 1e-5f, {}), std::runtime_error);
}

TEST(LightingGridBuilder, LooksCloserWhereSurfacesAre) {
    BakeScene scene;
    // Cells at two opposite corners of the room and two that touch in the middle, so that the
    // place of a cell in the array is checked as well.
    const uint32_t places[][3] = {{0, 0, 0}, {4, 2, 4}, {5, 1, 5}, {7, 3, 7}};
    for (const auto& [x, y, z] : places) {
        // A small board above the first of the cell's eighths.
        const CVector3 corners[] = {{0, 0.5f, 0}, {0, 0.5f, 0.5f}, {0.5f, 0.5f, 0.5f}, {0.5f, 0.5f, 0}};
        const uint32_t faces[] = {0, 1, 2, 0, 2, 3};
        const CMatrix placement = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {x - 4.0f, float(y), z - 4.0f}}};
        ReleasePtr<tarvix::IMesh> board(scene.tarvix.system().createMesh(4, corners, 2, faces, placement));
        scene.objects.push_back(std::make_unique<CLightmapObject>(std::move(board), ReleasePtr<IGeomSampler>()));
    }
    OpenRoom room;
    CLightingGridBuilder builder(room, scene.tarvix, 1, {});
    builder.addDirLight(0, {0, -1, 0}, nullptr);
    // Only bit 0 may be set: the board covers the lower half of the cell in x and z, at half its
    // height, so the sun misses just the first eighth. Cell (5, 1, 5) is number (5 * 4 + 1) * 8 +
    // 5 = 173.
    for (const auto& [x, y, z] : places)
        EXPECT_EQ(builder.data().cells[(z * 4 + y) * 8 + x].lights->front().shadowMask, 1) << x;
}

TEST(LightingGridBuilder, FindsHowFarALampReaches) {
    BakeScene scene;
    OpenRoom room;
    CLightingGridBuilder builder(room, scene.tarvix, 1, {});
    const CLightmapLightPoint light({.color = {1, 1, 1}}, {-3.5f, 0.5f, -3.5f}, 1);  // 4.95 units far
    light.addToLightingGrid(builder, 0, nullptr);
    const uint32_t lamp[] = {7};
    const CLightingGrid grid(builder.data(), lamp);
    // The cell around 1.5 begins at x = 1, which is 4.5 from the lamp and within its reach, though
    // the middle at 5 is not. The cell around 3.5 begins 6.5 away.
    const std::pair<float, float> places[] = {{-3.5f, 1}, {1.5f, 1}, {3.5f, 0}};
    for (const auto& [x, share] : places) {
        LightingGridQuery query;
        queryLightingGridObb(grid, {{x, 0.5f, -3.5f}, {0.25f, 0.25f, 0.25f}}, query);
        // The last cell must still know the lamp, as one in shadow: with nothing reached the
        // quotient would be no number and the comparison would fail.
        EXPECT_NEAR(query.lights[0].lit / query.lights[0].reached, share, 1e-3f) << x;
    }
}

TEST(LightingGridBuilder, AsksForTheSkyWhereSpaceIsOpen) {
    BakeScene scene;
    OpenRoom room;
    // In the axes of the grid the room is 8 * 1.414 = 11.3 wide in x and z, which takes 12 cells;
    // its height stays at 4.
    const float side = std::sqrt(0.5f);  // turned by 45 degrees: the corners of the grid are solid
    CLightingGridBuilder builder(room, scene.tarvix, 1, {{{side, 0, side}, {0, 1, 0}, {-side, 0, side}, {}}});
    const auto& [width, height, depth] = builder.data().cellCounts;
    size_t questions = 0;
    builder.addSky(
        [&](const CVector3& position, const CVector3& direction) {
            ++questions;
            EXPECT_LT(std::abs(position.x) + std::abs(position.z), 8) << "not in the corners";
            // The answer to a question upwards carries the height it was asked at, so the cells
            // tell afterwards where that was. Downwards it is always the same blue.
            return direction.y > 0 ? ColorRGB{position.y, 0, 0} : ColorRGB{0, 0, 0.5f};
        },
        nullptr);
    // Two questions, up and down, for each of 6 x 2 x 6 blocks of two cells a side would be 144.
    // Blocks that are solid must be left out of that.
    EXPECT_LT(questions, size_t{2} * 6 * 2 * 6);
    const auto skyAt = [&](uint32_t x, uint32_t y, uint32_t z) {
        return rgbeToColor(std::bit_cast<RgbePixel>(builder.data().cells[(z * height + y) * width + x].skyColor));
    };
    // The lowest cell has the light of height 1, the middle of a block from 0 to 2; the highest
    // one that of height 3.
    EXPECT_EQ(skyAt(width / 2, 0, depth / 2), (ColorRGB{1, 0, 0.5f}));
    EXPECT_EQ(skyAt(width / 2, 3, depth / 2), (ColorRGB{3, 0, 0.5f}));
    EXPECT_EQ(skyAt(0, 3, 0), ColorRGB());
}

TEST(LightingGridBuilder, GathersWhatTheFloorSendsBack) {
    // Photons start at random places, so the means below hold only for a fixed seed.
    seedAllGenerators(1);
    BakeScene scene;
    scene.addPane(0, 1, {1, 0.5f, 0});
    CPhotonMap map(scene.tarvix, 0, 0, true);
    CLightmapLightDir({.color = {1, 1, 1}}, {0, -1, 0}).shootPhotons(map, 20000, {{0, 2, 0}, {5, 2, 5}}, nullptr);
    // The map is moved from here on, so all photons must have been shot before.
    const CGIData photons(std::move(map), 20, 1);

    OpenRoom room;
    CLightingGridBuilder builder(room, scene.tarvix, 1, {});
    // Channel 0 goes into the cells themselves, any other one into a layer of its own; the same
    // photons must give the same light in both.
    builder.addIndirectLight(0, 50, photons, nullptr);
    builder.addIndirectLight(5, 50, photons, nullptr);
    // On average, of the sixteen cells in the middle of the floor.
    const auto average = [](auto colorOf) {
        ColorRGB sum;
        for (size_t z = 2; z < 6; ++z)
            for (size_t x = 2; x < 6; ++x) sum += rgbeToColor(std::bit_cast<RgbePixel>(colorOf(z * 4 * 8 + x)));
        return sum / 16;
    };
    const CLightingGridBuildData& data = builder.data();
    for (const ColorRGB& found : {average([&](size_t cell) { return data.cells[cell].indirectColor; }),
                                  average([&](size_t cell) { return data.layers.at(5)[cell]; })}) {
        EXPECT_NEAR(found.r, 0.5f, 0.04f);
        // The floor sends back half as much green as red, and no blue at all.
        EXPECT_NEAR(found.g, found.r / 2, 0.01f);
        EXPECT_EQ(found.b, 0);
    }
}

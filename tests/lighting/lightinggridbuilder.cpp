#include "lighting/lightinggridbuilder.h"

#include "lighting/bakescene.h"
#include "lighting/lightinggrid.h"
#include "lighting/lightmaplight.h"

#include <gtest/gtest.h>

using namespace renderer;

namespace {

// A room of 8 x 4 x 8, whose walls face out of it.
struct Room final : IPolygonSource {
    void* query(uint32_t) override { return nullptr; }
    uint32_t getFaceCount() override { return 6; }
    const uint32_t* getFace(uint32_t face) override { return faces[face]; }
    uint32_t getCornerCount(uint32_t) override { return 4; }
    uint32_t getVertexCount() override { return 8; }
    const CVector3* getVertices() override { return vertices; }

    CVector3 vertices[8] = {{-4, 0, -4}, {4, 0, -4}, {-4, 4, -4}, {4, 4, -4},
                            {-4, 0, 4},  {4, 0, 4},  {-4, 4, 4},  {4, 4, 4}};
    uint32_t faces[6][4] = {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 4, 6, 2}, {1, 3, 7, 5}, {0, 1, 5, 4}, {2, 6, 7, 3}};
};

}  // namespace

TEST(LightingGridBuilder, FindsWhereTheSunReaches) {
    BakeScene scene;
    scene.addPane(2.5f, 0.5f);  // halves the light below it
    Room room;
    CLightingGridBuilder builder(room, scene.tarvix, 1, {});
    builder.addDirLight(0, {0, -1, 0}, nullptr);
    const uint32_t sun[] = {7};
    const CLightingGrid grid(builder.data(), sun);
    const std::pair<float, float> heights[] = {{0.5f, 0.5f}, {3.5f, 1}};
    for (const auto& [height, share] : heights) {
        LightingGridQuery query;
        queryLightingGridObb(grid, {{0, height, 0}, {1, 0.25f, 1}}, query);
        EXPECT_NEAR(query.lights[0].lit / query.lights[0].reached, share, 1e-3f) << height;
    }
    EXPECT_THROW(CLightingGridBuilder(room, scene.tarvix, 0, {}), std::runtime_error);
    EXPECT_THROW(CLightingGridBuilder(room, scene.tarvix, 1e-5f, {}), std::runtime_error);
}

TEST(LightingGridBuilder, FindsHowFarALampReaches) {
    BakeScene scene;
    Room room;
    CLightingGridBuilder builder(room, scene.tarvix, 1, {});
    const CLightmapLightPoint light({.color = {1, 1, 1}}, {-3.5f, 0.5f, -3.5f}, 1);  // 4.95 units far
    light.addToLightingGrid(builder, 0, nullptr);
    const uint32_t lamp[] = {7};
    const CLightingGrid grid(builder.data(), lamp);
    const std::pair<float, float> places[] = {{-3.5f, 1}, {1.5f, 1}, {3.5f, 0}};
    for (const auto& [x, share] : places) {
        LightingGridQuery query;
        queryLightingGridObb(grid, {{x, 0.5f, -3.5f}, {0.25f, 0.25f, 0.25f}}, query);
        EXPECT_NEAR(query.lights[0].lit / query.lights[0].reached, share, 1e-3f) << x;
    }
}

/*
 * Checks the arithmetic that maps part of a texture to the corners of a quad, and the vertex
 * buffer that quads are written to: filling it again creates nothing, and it comes back after the
 * device objects are discarded.
 */
#include "core/screenquads.h"

#include "testrooms.h"

using namespace renderer;

TEST(TexCoords, MapEdgesOrCenters) {
    const RectF rect(10, 20, 110, 70);
    const QuadTexCoords edges = computeQuadTexCoords({rect, rect, {256, 128}});
    EXPECT_FLOAT_EQ(edges.points[0].x, 10 / 256.0f);
    EXPECT_FLOAT_EQ(edges.points[2].x, 110 / 256.0f);
    EXPECT_FLOAT_EQ(edges.points[2].y, 70 / 128.0f);

    // A quarter of the size: the first and last pixel read the first and last texel.
    const QuadTexCoords centers = mapRectToTexCoords({{160, 120}, {640, 480}, {640, 480}});
    // Between their centres, 160 pixels have 159 steps and 640 texels have 639. The corner of the
    // quad lies half a step before the first centre, which is at 0.5.
    const float scale = 639.0f / 159;
    EXPECT_NEAR(centers.points[0].x, (0.5f - 0.5f * scale) / 640, 1e-6);
    EXPECT_NEAR(centers.points[2].x, (0.5f + 159.5f * scale) / 640, 1e-6);

    // One pixel has no second centre, so the scale would be 3 / 0; the whole texture is mapped
    // instead.
    const QuadTexCoords onePixel = mapRectToTexCoords({{1, 1}, {4, 4}, {4, 4}});
    EXPECT_EQ(onePixel.points[0], CVector2(0, 0));
    EXPECT_EQ(onePixel.points[2], CVector2(1, 1));
}

TEST(ScreenQuads, ShareOneBufferAndSurviveTheLossOfTheDevice) {
    TestRooms rooms;
    ScreenQuads& quads = rooms.core.quads();
    ASSERT_TRUE(quads.fillFullTargetQuad({64, 48}, {64, 48}));
    rooms.takeCalls();
    ASSERT_TRUE(quads.fillFullTargetQuad({64, 48}, {32, 32}));
    for (const std::string& call : rooms.takeCalls()) EXPECT_FALSE(call.starts_with("Create")) << call;

    rooms.core.discardDeviceObjects();
    quads.draw();  // nothing to draw, and no crash
    rooms.core.restoreDeviceObjects();
    EXPECT_TRUE(quads.fillFullTargetQuad({64, 48}, {64, 48}));

    devicehooks::failCreations(devicehooks::Kind::vertexBuffer, 1);
    EXPECT_NE(quads.lockQuadVertices(6000), nullptr) << "after a recovery that took the buffer away";
    quads.unlockQuadBuffer();
}

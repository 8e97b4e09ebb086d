/*
 * Tests how a mesh is cut into charts and how these are packed onto a page of texels.
 * partitionCharts gives each face a chart, or noChart, and flat coordinates for its corners;
 * packCharts turns them into places on an AtlasPage. Two tests skip the cutting and make their
 * charts with rectangleCharts, so that sizes are known beforehand. A page of width 0 means that
 * the charts did not fit.
 */
#include "lighting/atlas.h"

#include "foundation/errors.h"
#include "foundation/math.h"
#include "geomath/rasterizetriangle.h"
#include "lighting/testmesh.h"
#include "testrooms.h"

#include <cmath>
#include <numeric>
#include <set>

using namespace renderer;

namespace {

// Each rectangle of the mesh as a chart, as a bake of instances makes them.
Charts rectangleCharts(const TestMesh& mesh) {
    Charts charts;
    for (size_t corner = 0; corner < mesh.faces.size(); ++corner) {
        const CVector3& place = mesh.vertices[mesh.faces[corner]];
        charts.coords.push_back({place.x, place.y});
        // One entry per face, taken at its first corner. Six corners make a rectangle, so corners
        // 6 and 9 both enter chart 1.
        if (corner % 3 == 0) charts.chartOf.push_back(static_cast<uint32_t>(corner / 6));
    }
    charts.count = static_cast<uint32_t>(mesh.faces.size() / 6);
    return charts;
}

// No texel belongs to two charts, not even beside them.
void expectApart(const AtlasPage& page, const Charts& charts, int border) {
    // Remembers which chart covers each texel. Looking around a texel before it is entered finds
    // charts drawn earlier, so each pair is compared when the later one is drawn.
    std::vector<uint32_t> owner(size_t{page.width} * page.height, noChart);
    int shared = 0;
    for (size_t face = 0; face < charts.chartOf.size(); ++face) {
        const CVector2* corners = &page.coords[3 * face];
        rasterizeTriangle(corners[0], corners[1], corners[2], [&](int32_t column, int32_t row) {
            for (int32_t y = row - border; y <= row + border; ++y) {
                for (int32_t x = column - border; x <= column + border; ++x) {
                    // Neighbours may lie beyond the page's edge and are skipped there; a texel of
                    // the face itself may not, and fails below.
                    if (x < 0 || y < 0 || uint32_t(x) >= page.width || uint32_t(y) >= page.height) continue;
                    const uint32_t there = owner[size_t(y) * page.width + x];
                    shared += there != noChart && there != charts.chartOf[face];
                }
            }
            if (column < 0 || row < 0 || uint32_t(column) >= page.width || uint32_t(row) >= page.height)
                ADD_FAILURE() << "face " << face << " leaves the page";
            else
                owner[size_t(row) * page.width + column] = charts.chartOf[face];
            return false;
        });
    }
    EXPECT_EQ(shared, 0);
}

}  // namespace

TEST(Atlas, CutsAMeshAtItsEdges) {
    TestRooms rooms;
    // A roof of two slopes that share the ridge: flat enough to be one chart, or too steep for it.
    for (const auto& [height, count] : {std::pair(0.1f, 1u), std::pair(2.0f, 2u)}) {
        // Each slope rises by height over a width of 1: about 6 degrees for 0.1 and 63 for 2.
        // Faces 0 and 1 form one slope, 2 and 3 the other.
        TestMesh roof;
        roof.vertices = {{0, 0, 0}, {0, 4, 0}, {1, 0, height}, {1, 4, height}, {2, 0, 0}, {2, 4, 0}};
        roof.faces = {0, 2, 1, 2, 3, 1, 2, 4, 3, 4, 5, 3};
        const Charts charts = partitionCharts(*rooms.core.device(), roof, 7, {}, {});
        EXPECT_EQ(charts.count, count) << height;
        EXPECT_EQ(charts.chartOf[0], charts.chartOf[1]);
        EXPECT_EQ(charts.chartOf[1] == charts.chartOf[2], count == 1);

        // Takes the second slope alone. The faces left out keep their entries, so face 2 still
        // starts at coordinate 6.
        const uint8_t mask[] = {0, 0, 1, 1};
        const Charts half = partitionCharts(*rooms.core.device(), roof, 0.16f, mask, {});
        EXPECT_EQ(half.count, 1u);
        EXPECT_EQ(half.chartOf, (std::vector{noChart, noChart, 0u, 0u}));
        // Corners 6 and 8 are the two ends of the ridge: a chart keeps the mesh's lengths, here 4.
        const CVector2 edge = half.coords[6] - half.coords[8];
        EXPECT_NEAR(std::sqrt(dot(edge, edge)), length(roof.vertices[2] - roof.vertices[3]), 1e-3f);

        // Without a single chart there is still a small page, and all twelve corners get the same
        // place on it.
        const uint8_t none[] = {0, 0, 0, 0};
        const AtlasPage page = packCharts(roof, partitionCharts(*rooms.core.device(), roof, 0.16f, none, {}), {});
        EXPECT_EQ(page.width, 32u);
        EXPECT_EQ(page.height, 32u);
        EXPECT_EQ(page.coords, std::vector<CVector2>(12, {30.5f, 30.5f}));
    }
}

TEST(Atlas, PacksChartsApartOnTheSmallestPage) {
    TestMesh mesh;
    uint32_t area = 0;
    for (uint32_t i = 0; i < 150; ++i) {
        const uint32_t width = 2 + i * 7 % 13, height = 2 + i * 5 % 11;
        mesh.addRectangle({}, {static_cast<float>(width), 0, 0}, {0, static_cast<float>(height), 0});
        // Counts a border of one texel on each side: the rectangle for i = 1 is 9 by 7 and takes
        // 11 by 9.
        area += (width + 2) * (height + 2);
    }
    const Charts charts = rectangleCharts(mesh);
    for (const uint32_t rotations : {0, 3}) {
        const AtlasPage page = packCharts(mesh, charts, {.border = 1, .extraRotations = rotations});
        ASSERT_GT(page.width, 0u);
        EXPECT_LE(page.width * page.height, 2 * std::bit_ceil(area)) << "for " << area << " texels";
        expectApart(page, charts, 1);
    }
}

TEST(Atlas, GivesFacesTheRoomThatTheyWant) {
    TestMesh mesh;
    mesh.addRectangle({}, {4, 0, 0}, {0, 0.25f, 0});
    // The params point into this vector. The lists assigned below have two values as well, so they
    // fit into the same memory.
    std::vector<float> density = {5, 8};
    const Charts charts = rectangleCharts(mesh);
    const AtlasParams params = {.density = density.data(), .minChartSize = 3};
    const AtlasPage page = packCharts(mesh, charts, params);
    // The finer density of 8 counts for the whole chart: 4 long gives 32 texels, and 0.25 gives 2,
    // which is raised to the minimum of 3.
    const CVector2 along = page.coords[1] - page.coords[0], across = page.coords[2] - page.coords[1];
    EXPECT_NEAR(std::sqrt(dot(along, along)), 32, 1e-3f) << "as the finest face wants";
    EXPECT_NEAR(std::sqrt(dot(across, across)), 3, 1e-3f) << "no narrower than allowed";
    EXPECT_EQ(page.width, 32u);
    EXPECT_EQ(page.height, 64u);

    density = {240, 240};  // 960 texels long, fifteen times 60 wide: one page holds it, but not twenty
    EXPECT_GT(packCharts(mesh, charts, params).width, 0u);
    // 1200 texels long: the answer is an empty page, without an exception.
    density = {300, 300};
    EXPECT_EQ(packCharts(mesh, charts, params).width, 0u) << "longer than a page";
    // At 2400 texels the packing throws instead of returning an empty page.
    density = {600, 600};
    EXPECT_THROW(packCharts(mesh, charts, params), gen_exception);
}

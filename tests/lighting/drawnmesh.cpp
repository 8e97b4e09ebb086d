/*
 * Draws a small mesh of four faces into a device that records its calls, and reads from these what
 * was drawn. Faces can be left out one by one, the whole mesh can be out of view, and a mesh with
 * bad indices must be refused when it is made.
 */
#include "lighting/drawnmesh.h"

#include "testrooms.h"

using namespace renderer;

namespace {

// Six planes of zeros stand for a view that shuts nothing out.
constexpr std::array<CPlane3D, 6> everywhere = {};

// The ranges of faces that were drawn, as "first index, faces".
std::vector<std::string> takeDraws(TestRooms& rooms) {
    std::vector<std::string> draws;
    for (const std::string& call : rooms.takeCalls())
        if (call.starts_with("DrawIndexedPrimitive")) draws.push_back(call);
    return draws;
}

}  // namespace

TEST(DrawnMesh, LeavesOutFaces) {
    TestRooms rooms;
    const CVector3 positions[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {2, 0, 0}, {2, 1, 0}};
    const uint32_t faces[] = {0, 1, 2, 1, 3, 2, 1, 4, 3, 4, 5, 3};
    const uint8_t leftOut[] = {0, 1, 0, 0};
    const CDrawnMesh mesh(rooms.core, 6, positions, 4, faces, {}, leftOut);
    // Making the mesh leaves calls of its own, which must not be counted with those of drawing.
    rooms.takeCalls();
    EXPECT_TRUE(mesh.draw(everywhere, {}));
    const std::vector<std::string> draws = takeDraws(rooms);
    ASSERT_EQ(draws.size(), 1u);
    // The last word of the call is its number of faces: four less the one that is marked.
    EXPECT_EQ(std::stoi(draws[0].substr(draws[0].rfind(' '))), 3);

    std::array<CPlane3D, 6> planes = everywhere;
    // x + 1 is at least 1 at every corner, so the whole mesh lies on one side of this plane.
    planes[3] = {{1, 0, 0}, 1};
    EXPECT_FALSE(mesh.draw(planes, {})) << "out of view";
    const uint8_t all[] = {1, 1, 1, 1};
    EXPECT_FALSE(CDrawnMesh(rooms.core, 6, positions, 4, faces, {}, all).draw(everywhere, {}));
    // Six positions have the indices 0 to 5, so 6 is the first that is too large.
    const uint32_t wrong[] = {0, 1, 6};
    EXPECT_THROW(CDrawnMesh(rooms.core, 6, positions, 1, wrong, {}, nullptr), std::runtime_error);
}

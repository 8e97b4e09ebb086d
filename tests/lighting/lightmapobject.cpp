/*
 * Builds one-triangle objects of different opacity and checks that drawing an opaque one returns
 * true, a half opaque one false, and that a faulty one has no mesh to draw.
 */
#include "lighting/lightmapobject.h"

#include "lighting/bakescene.h"
#include "testrooms.h"

using namespace renderer;

TEST(LightmapObject, HidesTheSkyWhereItIsOpaque) {
    TestRooms rooms;
    BakeScene scene;
    const CVector3 corners[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
    const auto create = [&](const uint32_t(&face)[3], float opacity) {
        return CLightmapObject(ReleasePtr<tarvix::IMesh>(scene.tarvix.system().createMesh(3, corners, 1, face, {})),
                               ReleasePtr<IGeomSampler>(new PlainSampler(opacity, {}, {})), &rooms.core);
    };
    // Three corners allow indices 0 to 2, so the 3 makes the last one fail.
    CLightmapObject wall = create({0, 1, 2}, 1), pane = create({0, 1, 2}, 0.5f), broken = create({0, 1, 3}, 1);
    ASSERT_TRUE(wall.drawnMesh());
    EXPECT_TRUE(wall.drawnMesh()->draw({}, {}));
    EXPECT_FALSE(pane.drawnMesh()->draw({}, {}));
    EXPECT_FALSE(broken.drawnMesh()) << "its indices are wrong";
    // Switching validity off hides the mesh without losing it.
    wall.setValid(false);
    EXPECT_FALSE(wall.drawnMesh());
    wall.setValid(true);
    EXPECT_TRUE(wall.drawnMesh());
}

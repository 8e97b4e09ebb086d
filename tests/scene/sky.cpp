/*
 * Renders a sky box whose six faces have one flat color each, and reads single pixels to tell
 * which face the camera sees. SkyKit puts the faces into a scene and creates the view; look then
 * aims the camera and renders. The tests change the sky or the camera between two looks.
 */
#include "scenekit.h"

#include <numbers>

using namespace renderer;

namespace {

struct Face {
    const char* name;
    CVector3 direction, up;
    D3DCOLOR color;
};
constexpr Face faces[] = {
    {"-z", {0, 0, -1}, {0, 1, 0}, 0xFFFF0000}, {"+z", {0, 0, 1}, {0, 1, 0}, 0xFF00FF00},
    {"-x", {-1, 0, 0}, {0, 1, 0}, 0xFF0000FF}, {"+x", {1, 0, 0}, {0, 1, 0}, 0xFFFFFF00},
    {"up", {0, 1, 0}, {0, 0, -1}, 0xFF00FFFF}, {"down", {0, -1, 0}, {0, 0, 1}, 0xFFFF00FF},
};

struct SkyKit : SceneKit {
    SkyKit() {
        // The place in the table is also the texture slot, so faces[1] and slot 1 both mean +z.
        for (const Face& face : faces)
            scene->setSkyBoxTexture(static_cast<uint32_t>(&face - faces), addTexture(flatImage(face.color)));
        createView();
    }
    Picture look(const CVector3& direction, const CVector3& up = {0, 1, 0}) {
        aim(*view->getCamera(), {3, 1, 2}, direction, up);
        return render();
    }
};

}  // namespace

TEST(Sky, SurroundsTheCamera) {
    SkyKit kit;
    for (const float near : {0.1f, 5.0f}) {
        kit.view->getCamera()->setNear(near);
        for (const Face& face : faces)
            EXPECT_EQ(colorAt(kit.look(face.direction, face.up), 32, 24), face.color) << face.name << " near " << near;
    }
    kit.scene->setSkyBoxTexture(1, 0);
    EXPECT_EQ(colorAt(kit.look({0, 0, 1}), 32, 24), 0xFF000000) << "without a face, what lies behind it";
}

TEST(Sky, TurnsAndEndsAtItsBottom) {
    SkyKit kit;
    kit.scene->setSkyBoxBottom(0.5f);
    const Picture horizon = kit.look({0, 0, 1});
    // Row 20 lies above the middle row 24, row 28 below it.
    EXPECT_EQ(colorAt(horizon, 32, 20), faces[1].color);
    EXPECT_EQ(colorAt(horizon, 32, 28), 0xFF000000) << "it ends at the height of the eye";
    // Seen from above, everything goes round clockwise.
    kit.scene->setSkyBoxRotation(std::numbers::pi_v<float> / 2);
    // After a quarter turn the +z face stands at +x.
    EXPECT_EQ(colorAt(kit.look({1, 0, 0}), 32, 20), faces[1].color);
}

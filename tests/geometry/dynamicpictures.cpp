#include "effects/effectlibrary.h"
#include "geometry/geometrydynamic.h"
#include "scene/scenekit.h"

using namespace renderer;

namespace {

// A square of two units on each side, ten units before the camera: nearly ten pixels.
struct SquareKit : SceneKit {
    SquareKit() : object(static_cast<CGeometryDynamic*>(geometry.createGeometryDynamicEx())) {
        openCaches();
        createView();
        scene->addGeometry(object->getInterface(), IScene::normal);
    }

    CMaterialDynamic& addSquare(const CVector3& center) {
        auto& material = static_cast<CMaterialDynamic&>(*object->getMaterials()->addMaterial(4, 2));
        write(material, center);
        return material;
    }
    static void write(CMaterialDynamic& material, const CVector3& center) {
        constexpr CVector2 corners[] = {{-1, 1}, {1, 1}, {1, -1}, {-1, -1}};
        constexpr uint16_t faces[] = {0, 1, 2, 0, 2, 3};
        material.clearContentsLost();
        CVector3* const positions = material.lockPositions();
        for (int i = 0; i < 4; ++i) positions[i] = center + CVector3{corners[i].x, corners[i].y, 0};
        material.unlockPositions();
        if (CVector3* const normals = material.lockNormals()) {
            std::fill_n(normals, 4, CVector3{0.5f, 0.5f, 0});
            material.unlockNormals();
        }
        for (uint32_t set = 0; set < material.getCoordinateSetCount(); ++set) {
            CVector2* const coordinates = material.lockCoordinates(set);
            for (int i = 0; i < 4; ++i) coordinates[i] = {(corners[i].x + 1) / 2, (1 - corners[i].y) / 2};
            material.unlockCoordinates(set);
        }
        std::ranges::copy(faces, material.lockIndices(2));
        material.unlockIndices();
        material.setBounds({center, {1, 1, 0}});
    }

    bool isDrawnAt(int x, int y) { return colorAt(render(), x, y) != 0xFF000000; }

    ReleasePtr<CGeometryDynamic> object;
};

}  // namespace

TEST(DynamicPicture, ShowsWhatTheHostHasWritten) {
    SquareKit kit;
    CMaterialDynamic& square = kit.addSquare({0, 0, 10});
    EXPECT_TRUE(kit.isDrawnAt(32, 24));
    EXPECT_FALSE(kit.isDrawnAt(32, 34));
    kit.object->setWorldMatrix({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, -2, 0}}});
    EXPECT_FALSE(kit.isDrawnAt(32, 24));
    EXPECT_TRUE(kit.isDrawnAt(32, 33));
    kit.write(square, {0, 2, 10});
    EXPECT_TRUE(kit.isDrawnAt(32, 24));

    // Nothing is drawn that the host has still to write.
    square.setNormals(true);
    EXPECT_FALSE(kit.isDrawnAt(32, 24));
    kit.write(square, {0, 2, 10});
    EXPECT_TRUE(kit.isDrawnAt(32, 24));
    kit.object->setVisible(false);
    EXPECT_FALSE(kit.isDrawnAt(32, 24));
}

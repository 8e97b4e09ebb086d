/*
 * Renders dynamic geometry and reads pixels to check when it is drawn, in what order, and how
 * exactly its depth agrees with that of other shapes. The kit puts one geometry in the normal
 * layer, and write fills a square as a host does: clear the lost state, lock, fill and unlock each
 * stream, then set the bounds. The background is black, so a pixel of another colour means that
 * something was drawn there.
 */
#include "effects/effectbuilder.h"
#include "effects/effectlibrary.h"
#include "foundation/xmldocument.h"
#include "geometry/cornerskit.h"
#include "geometry/geometrydynamic.h"

using namespace renderer;

namespace {

// Without any light. Its texture is on the second set of coordinates.
constexpr std::string_view opaque = R"(<Effect Name="Picture"><Nodes Count="3">
<Node ID="14"><InternalAttributes><UVStream Value="1"/></InternalAttributes><Attributes/></Node>
<Node ID="1"><Attributes/><Inputs><Input Node="0" Output="0"/></Inputs></Node>
<Node ID="202"><Attributes/><Inputs><Input Node="1" Output="0"/></Inputs></Node>
</Nodes></Effect>)";
// One colour, with an alpha.
constexpr std::string_view blended = R"(<Effect Name="Pane"><Nodes Count="3">
<Node ID="2"><Attributes/></Node>
<Node ID="4"><Attributes/></Node>
<Node ID="201"><InternalAttributes><Blending Value="1"/></InternalAttributes><Attributes/>
<Inputs><Input Node="0" Output="0"/><Input Node="1" Output="0"/></Inputs></Node>
</Nodes></Effect>)";

// Squares of two units on each side, ten units before the camera: nearly ten pixels.
struct SquareKit : CornersKit {
    SquareKit() : object(static_cast<CGeometryDynamic*>(geometry.createGeometryDynamicEx())) {
        scene->addGeometry(object->getInterface(), IScene::normal);
    }

    // Builds the effect from its graph and adds it to the library. If the library refuses it, the
    // null becomes an exception with the text from the sink.
    IBase* addEffect(std::string_view text) {
        CEffectBuilder builder(&effects.library(), readEffectGraph(*xml::parseText(text).root));
        IBase* const effect = effects.library().addEffect(&builder, &sink);
        if (!effect) throw std::runtime_error(sink.lastText());
        return effect;
    }

    CMaterialDynamic& addSquare(const CVector3& center) {
        auto& material = static_cast<CMaterialDynamic&>(*object->getMaterials()->addMaterial(4, 2));
        write(material, center);
        return material;
    }
    static void write(CMaterialDynamic& material, const CVector3& center) {
        constexpr CVector2 corners[] = {{-1, 1}, {1, 1}, {1, -1}, {-1, -1}};
        constexpr uint16_t faces[] = {0, 1, 2, 0, 2, 3};
        // Must come first: while the content counts as lost, the locks below give no memory to
        // write to.
        material.clearContentsLost();
        CVector3* const positions = material.lockPositions();
        for (int i = 0; i < 4; ++i) positions[i] = center + CVector3{corners[i].x, corners[i].y, 0};
        material.unlockPositions();
        // Null unless the material has normals, so the same function serves before and after
        // setNormals.
        if (CVector3* const normals = material.lockNormals()) {
            std::fill_n(normals, 4, CVector3{0.5f, 0.5f, 0});
            material.unlockNormals();
        }
        for (uint32_t set = 0; set < material.getCoordinateSetCount(); ++set) {
            CVector2* const coordinates = material.lockCoordinates(set);
            // Set 0 is zero at all corners, while set 1 runs from (0, 0) at the upper left to (1,
            // 1) at the lower right. An effect that read set 0 by mistake would show a single
            // colour.
            for (int i = 0; i < 4; ++i) coordinates[i] = {set * (corners[i].x + 1) / 2, set * (1 - corners[i].y) / 2};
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
    // Two units down are nearly ten pixels, so the square leaves row 24 and reaches row 33.
    // Writing it two units higher in its own space brings it back.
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
    // Until endUpdate the material is not drawn, even when its content has been written in full.
    square.beginUpdate();
    square.setNormals(false);
    kit.write(square, {0, 2, 10});
    EXPECT_FALSE(kit.isDrawnAt(32, 24)) << "between two states";
    square.endUpdate();
    kit.write(square, {0, 2, 10});
    EXPECT_TRUE(kit.isDrawnAt(32, 24));
    kit.object->setVisible(false);
    EXPECT_FALSE(kit.isDrawnAt(32, 24));
}

TEST(DynamicPicture, IsOpaqueOrBlended) {
    SquareKit kit;
    const uint8_t sets[] = {0, 1};
    CMaterialDynamic& pane = kit.addSquare({0, 0, 9.9f});
    CMaterialDynamic& picture = kit.addSquare({0, 0, 10});
    picture.setCoordinateSets(2, sets);
    picture.setEffect(kit.addEffect(opaque), nullptr);
    EXPECT_TRUE(picture.getParameters()->setTextureID(0, kit.addCornersTexture()));
    kit.write(picture, {0, 0, 10});
    // Without vertices the pane hides nothing, so the picture can be checked by itself first.
    // Giving it four again loses its content, hence the second write.
    pane.setVertexCount(0);
    EXPECT_EQ(kit.cornersAt(3), kit.upright);

    // In front of it, though it was there first.
    pane.setVertexCount(4);
    pane.setEffect(kit.addEffect(blended), nullptr);
    EXPECT_TRUE(pane.getParameters()->setVector(0, {1, 1, 1}));
    EXPECT_TRUE(pane.getParameters()->setFloat(0, 0.6f));
    kit.write(pane, {0, 0, 9.9f});
    // White at 0.6 over each colour: a channel at 0 becomes 0.6 x 255 = 153, or 0x99, and one at
    // 255 stays. This needs the picture drawn before the pane, against the order in which they
    // were added.
    EXPECT_EQ(kit.cornersAt(3), (CornersKit::Colors{0xFFFF9999, 0xFF99FF99, 0xFF9999FF, kit.white}));
}

// A sign a centimetre before its wall, wherever a large world has them.
TEST(DynamicPicture, IsSeenBeforeWhatItLiesOnFarFromTheOrigin) {
    SquareKit kit;
    kit.addSquare({});
    const ReleasePtr<CGeometryDynamic> sign(static_cast<CGeometryDynamic*>(kit.geometry.createGeometryDynamicEx()));
    kit.scene->addGeometry(sign->getInterface(), IScene::normal);
    auto& black = static_cast<CMaterialDynamic&>(*sign->getMaterials()->addMaterial(4, 2));
    black.setEffect(kit.addEffect(blended), nullptr);
    EXPECT_TRUE(black.getParameters()->setFloat(0, 1));
    kit.write(black, {});

    const CVector3 forward = {0.6f, 0, 0.8f}, up = {0, 1, 0}, right = cross(up, forward);
    int wrong = 0;
    for (int i = 0; i < 20; ++i) {
        // Near 9000 neighbouring floats are about 0.001 apart, so the 0.01 between wall and sign
        // is only some ten steps. Rounding that differs between the two could let the wall show
        // through.
        const CVector3 eye = {8000 + 13.7f * static_cast<float>(i), 2, 9000 - 11.3f * static_cast<float>(i)};
        kit.aim(*kit.view->getCamera(), eye, forward);
        kit.object->setWorldMatrix({{right, up, forward, eye + forward * 10}});
        sign->setVisible(false);
        // The wall has to show by itself and turn black once the sign is there; a failure of
        // either counts.
        wrong += !kit.isDrawnAt(32, 24);
        sign->setVisible(true);
        sign->setWorldMatrix({{right, up, forward, eye + forward * 9.99f}});
        wrong += kit.isDrawnAt(32, 24);
    }
    EXPECT_EQ(wrong, 0) << "of 20";
}

// As editors show what was selected.
TEST(DynamicPicture, IsCoveredByAShapeOfItsForm) {
    struct Selection final : ISceneView::IRenderCallback {
        void* query(uint32_t) override { return nullptr; }
        void drawNormal() override {
            const ReleasePtr<IDrawing> drawing(kit.overlay.createDrawing(*kit.view->getCamera()));
            shape->draw(drawing.get(), {}, place, false);
        }
        void drawRBuffer() override {}

        SquareKit kit;
        // Declared after the kit and so released before it, whose overlay made it.
        ReleasePtr<IAuxGeomMesh> shape;
        CMatrix place;
    } selection;
    SquareKit& kit = selection.kit;
    kit.addSquare({});
    constexpr CVector3 corners[] = {{-1, 1, 0}, {1, 1, 0}, {1, -1, 0}, {-1, -1, 0}};
    constexpr uint32_t faces[] = {0, 1, 2, 0, 2, 3};
    // The same corners and faces as write gives the square, drawn with the same matrix. Both
    // should have the same depth everywhere, and even a slight difference in rounding could leave
    // pixels uncovered.
    selection.shape.reset(kit.overlay.shapes().createMesh32(4, corners, 2, faces, sizeof(CVector3)));
    int uncovered = 0;
    for (int i = 0; i < 20; ++i) {
        const float angle = 0.05f * static_cast<float>(i), sine = std::sin(angle), cosine = std::cos(angle);
        const CVector3 eye = {13.7f * static_cast<float>(i), 2, -11.3f * static_cast<float>(i)};
        selection.place = {{{cosine, 0, -sine}, {0, 1, 0}, {sine, 0, cosine}, eye + CVector3{0.3f, 0.2f, 7}}};
        kit.object->setWorldMatrix(selection.place);
        kit.aim(*kit.view->getCamera(), eye, {0, 0, 1});
        // Without this, a square that is not drawn at all would pass as fully covered.
        EXPECT_TRUE(kit.isDrawnAt(32, 24));
        const Picture picture = kit.render({.callback = &selection});
        for (uint32_t y = 0; y < picture.height; ++y)
            for (uint32_t x = 0; x < picture.width; ++x) uncovered += colorAt(picture, x, y) != kit.black;
    }
    EXPECT_EQ(uncovered, 0) << "pixels";
}

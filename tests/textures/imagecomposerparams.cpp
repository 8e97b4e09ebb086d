/*
 * Checks that composer parameters keep their own copy of what a host passes in. A small graph
 * sizes the parameter set, copyFrom fills it from the host's arrays, and view reads it back after
 * those arrays have changed. Floats, colours and source rectangles are copied, while images are
 * held by reference. CountedImage makes these references visible, so it must outlive the
 * parameters that hold it.
 */
#include "textures/imagecomposerparams.h"

#include "textures/composerkit.h"

using namespace renderer;

namespace {

struct CountedImage final : IImage {
    void* query(uint32_t) override { return nullptr; }
    void addRef() override { ++count; }
    void release() override { --count; }
    void getSize(uint32_t*, uint32_t*) override {}
    bool hasAlpha() override { return false; }
    void update(uint32_t) override {}
    void readAlpha(uint8_t*, const Rect*) override {}

    int count = 0;
};

}  // namespace

TEST(ComposerValues, OutliveTheCallOfTheHost) {
    ComposerKit kit(TestRooms::recording);
    const auto graph = host::owned(kit.textures.createImageComposerBuilder());
    const auto paramsFor = [&](uint8_t lastImage) {
        graph->clear();
        graph->addImage(lastImage);
        graph->addModulateByColor(0, 0, 1);
        graph->addSetChannel(1, 0, 3, 0);
        return CImageComposerParams(*host::owned(graph->build(nullptr)));
    };

    CountedImage first, second;
    float floats[] = {0.5f};
    ColorRGB colors[] = {{}, {1, 2, 3}};
    RectFloat part = {1, 2, 3, 4};
    IC_IMAGE images[] = {{&first}, {&first}, {&second, &part, true}};
    {
        CImageComposerParams params = paramsFor(2);
        params.copyFrom({floats, colors, images});
        params.copyFrom({floats, colors, images});
        // Two slots hold first and one holds second, so 2 * 10 + 1 = 21. The second copyFrom must
        // release what the first one took, or the sum would be 42.
        EXPECT_EQ(first.count * 10 + second.count, 21);
        floats[0] = 0;
        colors[1] = {};
        part = {};
        images[1] = images[2] = {};
        const IC_PARAMS view = params.view();
        EXPECT_EQ(view.floats[0], 0.5f);
        EXPECT_EQ(view.colors[1], (ColorRGB{1, 2, 3}));
        EXPECT_EQ(view.images[2].image, &second);
        EXPECT_EQ(view.images[2].sourceRect->bottom, 4);
        EXPECT_FALSE(view.images[2].clamp);
        params.copyFrom({floats, colors, images});
        EXPECT_EQ(first.count * 10 + second.count, 10);
        EXPECT_EQ(params.view().images[2].sourceRect, nullptr);
    }
    EXPECT_EQ(first.count, 0);

    // The two that the scene view draws are never the host's.
    CImageComposerParams own = paramsFor(1);
    // Slot 0 stays null although the host passes first there; only setImage fills slot 1 with
    // second afterwards.
    own.copyFrom({floats, colors, images});
    EXPECT_EQ(own.view().images[0].image, nullptr);
    own.setImage(1, {&second});
    EXPECT_EQ(own.view().images[1].image, &second);
}

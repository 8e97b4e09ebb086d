/*
 * Checks what a renderer's description says of the display, while devicehooks sets the modes and
 * formats that it finds. One object takes both kinds of enumeration callback and gathers the
 * answers as text, so one comparison covers their content, order and number. The fixture resets
 * the hooks after each test, so that no setting reaches the next.
 */
#include "module/rendererdesc.h"

#include <devicehooks.h>

#include <gtest/gtest.h>

using namespace renderer;

namespace {

struct Modes final : IRendererDesc::IModeCallback, IRendererDesc::IRefreshRateCallback {
    void* query(uint32_t) override { return nullptr; }
    bool onMode(uint32_t width, uint32_t height) override {
        text += std::to_string(width) + "x" + std::to_string(height) + " ";
        return stop;
    }
    bool onRefreshRate(uint32_t rate) override {
        text += std::to_string(rate) + " ";
        return stop;
    }
    std::string take() { return std::exchange(text, {}); }

    std::string text;
    bool stop = false;
};

struct Descriptor : testing::Test {
    ~Descriptor() override { devicehooks::reset(); }
};

}  // namespace

TEST_F(Descriptor, ListsSizesOnceAndTheirRates) {
    devicehooks::setDisplayModes({{640, 480, 60, D3DFMT_X8R8G8B8},
                                  {640, 480, 75, D3DFMT_X8R8G8B8},
                                  {1366, 768, 60, D3DFMT_X8R8G8B8},
                                  {800, 600, 60, D3DFMT_X8R8G8B8}});
    CRendererDesc desc;
    Modes modes;
    EXPECT_FALSE(desc.enumModes(&modes));
    // 640x480 comes with two rates and is listed once; 1366 leaves 2 when divided by 4.
    EXPECT_EQ(modes.take(), "640x480 800x600 ") << "widths that are no multiple of 4 are left out";
    EXPECT_FALSE(desc.enumRefreshRates(&modes, 640, 480));
    EXPECT_EQ(modes.take(), "60 75 ");
    modes.stop = true;
    // A callback that returns true ends the enumeration, and enumModes passes the true on.
    EXPECT_TRUE(desc.enumModes(&modes));
    EXPECT_EQ(modes.take(), "640x480 ");
}

TEST_F(Descriptor, KnowsWhatTheDisplayCanDo) {
    CRendererDesc desc;
    EXPECT_TRUE(desc.isSM3HdrCapable());
    EXPECT_GE(desc.getMaxAntialiasing(false), 2u);
    devicehooks::refuseFormats({D3DFMT_A16B16G16R16F, D3DFMT_A32B32G32R32F});
    EXPECT_FALSE(desc.isSM3HdrCapable());
}

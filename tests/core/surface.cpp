/*
 * Checks the surfaces that are drawn to: targets with their own color and depth, and the primary
 * surface that stands for the back buffer. Hooks count device objects, lose the device or let a
 * creation fail, and the tests then look at what the surfaces still answer and which calls reach
 * the device.
 */
#include "core/surface.h"

#include "core/formatinfo.h"
#include "testdevice.h"

#include <gtest/gtest.h>

using namespace renderer;

TEST(TargetSurface, OutlivesItsReleaseWhileItIsLocked) {
    TestDevice device;
    auto* surface = new CTargetSurface(device, nullptr, 64, 48, 0);
    const unsigned objects = devicehooks::defaultPoolObjects(device.device());
    surface->lock();
    // The lock keeps the object alive past its last reference: it can still be asked for its
    // shape, and unlock() then destroys it. The pointer must not be used after that.
    surface->release();
    EXPECT_FLOAT_EQ(surface->getAspectRatio(), 4.0f / 3);
    EXPECT_EQ(devicehooks::defaultPoolObjects(device.device()), objects);
    surface->unlock();
    EXPECT_LT(devicehooks::defaultPoolObjects(device.device()), objects);
}

TEST(TargetSurface, AnswersForWhatItIs) {
    TestDevice device;
    CTargetSurface surface(device, nullptr, 8, 8, 2);
    EXPECT_TRUE(surface.isMultisampled());
    EXPECT_NE(queryInterface<ID3DSurface>(&static_cast<ITargetSurface&>(surface)), nullptr);
    EXPECT_EQ(surface.query(IPresentableSurface::id), nullptr);
    EXPECT_FALSE(surface.copyTo(nullptr, nullptr, nullptr));
    EXPECT_THROW(CTargetSurface(device, nullptr, 0, 8, 0), std::runtime_error);
}

TEST(PrimarySurface, ClipsWhatItPresents) {
    TestDevice device;
    CPrimarySurface surface(device, nullptr);
    const auto presented = [&](const Rect& source) {
        device.takeCalls();
        EXPECT_TRUE(surface.present(&source, 0));
        std::string text;
        for (const std::string& call : device.takeCalls())
            if (call.starts_with("Present")) text += call;
        return text;
    };
    EXPECT_EQ(presented({100, 0, 200, 10}), "") << "nothing of it is on the back buffer";
    // The left edge of -10 is cut to 0 and the right one stays at 54, as the back buffer is 64
    // wide.
    EXPECT_NE(presented({-10, 0, 54, 48}).find("0 0 54 48"), std::string::npos) << presented({-10, 0, 54, 48});
}

TEST(PrimarySurface, NoticesThatTheDeviceIsLost) {
    TestDevice device;
    CPrimarySurface surface(device, nullptr);
    devicehooks::loseDevice(device.device());
    // Presenting on a lost device still reports success. The loss shows in isDeviceLost(), and the
    // size is zero until the device is restored.
    EXPECT_TRUE(surface.present(nullptr, 0));
    EXPECT_TRUE(device.isDeviceLost());
    uint32_t width = 1, height = 1;
    surface.getSize(&width, &height);
    EXPECT_EQ(width, 0u);
    surface.clear({});  // and does nothing
    EXPECT_TRUE(device.tryRestoreDevice());
    surface.getSize(&width, &height);
    EXPECT_EQ(width, 64u);
}

// Code that looks for video memory gives everything up and builds it again, in the middle of whatever is drawn just
// then.
TEST(PrimarySurface, StaysTheBackBufferWhenMemoryRunsOutWhileAnotherTargetIsSet) {
    TestDevice device;
    CPrimarySurface surface(device, nullptr);
    CTargetSurface other(device, nullptr, 8, 8, 0);
    const auto* const color = surface.getSurface();
    const auto* const depth = surface.getDepthSurface();
    device.device()->SetRenderTarget(0, other.getSurface());
    device.device()->SetDepthStencilSurface(other.getDepthSurface());

    devicehooks::failCreations(devicehooks::Kind::texture, 1);
    ComPtr<IDirect3DTexture9> texture;
    // The creation fails once, so everything is discarded and built again while `other` is the
    // current target. The primary surface has to come back with the back buffer, not with the
    // target that happens to be set.
    device.createTexture(RendererDevice::Recovery::retry, {"test", 1}, {4, 4, D3DFMT_A8R8G8B8}, texture);
    ASSERT_TRUE(texture);
    EXPECT_EQ(surface.getSurface(), color);
    EXPECT_EQ(surface.getDepthSurface(), depth);
}

TEST(FormatNames, AreThoseThatToolsShow) {
    EXPECT_EQ(formatName(D3DFMT_X8R8G8B8), "X8R8G8B8");
    EXPECT_EQ(formatName(D3DFMT_DXT5), "DXT5");
    EXPECT_EQ(formatName(D3DFMT_UNKNOWN), "unknown");
    EXPECT_EQ(formatName(static_cast<D3DFORMAT>(1)), "n/a");
}

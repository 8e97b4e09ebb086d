/*
 * Checks how large the Direct3D buffers behind the vertex and index managers become, and what is
 * left of them when the device is lost or a creation fails. The tests drive a manager on a
 * `TestDevice`, then ask Direct3D itself for the size through `capacity`. Requests made by
 * `getDynamicRef` or `getZeroInitVB` share one buffer, so a change to one request shows through
 * another. Where a device is lost and restored, the order is fixed: lose it, discard the device
 * objects, then restore.
 */
#include "core/indexbuffers.h"
#include "core/vertexbuffers.h"
#include "testdevice.h"

#include <gtest/gtest.h>

using namespace renderer;

namespace {

// Reads the size from the Direct3D object, so it shows what was allocated and not what the wrapper
// reports. The buffer must not be null.
uint32_t capacity(IDirect3DVertexBuffer9* buffer) {
    D3DVERTEXBUFFER_DESC desc;
    buffer->GetDesc(&desc);
    return desc.Size;
}

uint32_t capacity(IDirect3DIndexBuffer9* buffer) {
    D3DINDEXBUFFER_DESC desc;
    buffer->GetDesc(&desc);
    return desc.Size;
}

}  // namespace

TEST(DynamicBuffer, DoublesWhenItIsTooSmallAndShrinksBelowHalf) {
    TestDevice device;
    CVBManager manager(device);
    const auto buffer = manager.createDynamic(100);
    struct Step {
        uint32_t size;
        bool keepCapacity;
        uint32_t capacity;
    };
    // Each step starts from the capacity the last one left. 401 does not fit into 200, which
    // doubles twice to 800. 351 asks for more than the 350 before it and keeps the 800, though it
    // is below half; the 350 that follows asks for less and gets exactly 350. Nothing goes below
    // 16.
    for (const Step& step : {Step{150, false, 200},
                             {401, false, 800},
                             {450, false, 800},
                             {350, true, 800},
                             {351, false, 800},
                             {350, false, 350},
                             {3, false, 16},
                             {2, false, 16}}) {
        buffer->resize(step.size, step.keepCapacity);
        EXPECT_EQ(buffer->size(), step.size);
        EXPECT_EQ(capacity(buffer->get()), step.capacity) << "after " << step.size;
    }
}

TEST(DynamicBuffer, IsMadeByTheNextResizeAfterOneThatFailed) {
    TestDevice device;
    CVBManager manager(device);
    const auto buffer = manager.createDynamic(100);
    devicehooks::loseDevice(device.device());
    buffer->resize(300);
    EXPECT_EQ(buffer->lockDiscard(), nullptr);

    device.discardDeviceObjects();
    ASSERT_TRUE(device.tryRestoreDevice());
    // The same 300 as in the call that failed: a resize that returned early for an equal size
    // would leave no buffer here.
    buffer->resize(300);
    EXPECT_NE(buffer->lockDiscard(), nullptr);
}

TEST(SharedBuffer, IsAsLargeAsTheLargestRequest) {
    TestDevice device;
    CVBManager vertices(device);
    auto small = vertices.getDynamicRef(100);
    EXPECT_EQ(capacity(small->buffer()->get()), 100u);
    auto large = vertices.getDynamicRef(300);
    // Read through the small request: 100 doubles to 200 and then to 400 to hold the 300.
    EXPECT_EQ(capacity(small->buffer()->get()), 400u);
    large.reset();
    EXPECT_EQ(capacity(small->buffer()->get()), 100u);
    small->resize(500);
    EXPECT_GE(capacity(small->buffer()->get()), 500u);

    CIBManager indices(device);
    const auto one = indices.getDynamicRef(4);
    EXPECT_EQ(capacity(one->buffer()->get()), 16u);
}

// The recovery that a resize runs into gives up and rebuilds the very buffer that is resized.
TEST(SharedBuffer, SurvivesARecoveryInTheMiddleOfAResize) {
    TestDevice device;
    CVBManager manager(device);
    const auto request = manager.getDynamicRef(100);
    devicehooks::failCreations(devicehooks::Kind::vertexBuffer, 1);
    const auto larger = manager.getDynamicRef(1000);
    ASSERT_NE(request->buffer(), nullptr);
    EXPECT_GE(capacity(request->buffer()->get()), 1000u);
    EXPECT_NE(request->buffer()->lockDiscard(), nullptr);
}

// Not an error that somebody should hear of.
TEST(SharedBuffer, WaitsForALostDevice) {
    TestDevice device;
    CIBManager manager(device);
    devicehooks::loseDevice(device.device());
    device.discardDeviceObjects();
    const auto request = manager.getDynamicRef(100);
    request->resize(200);
    EXPECT_EQ(request->buffer(), nullptr);
    EXPECT_FALSE(device.logged().contains("can't create dynamic index buffer of size "));
    ASSERT_TRUE(device.tryRestoreDevice());
    // The request did nothing since its resize, so the restoring makes the buffer, with the last
    // size asked for and not the first 100.
    EXPECT_EQ(capacity(request->buffer()->get()), 200u);
}

TEST(ZeroBuffer, ServesAllAndComesBackWithTheDevice) {
    TestDevice device;
    CVBManager manager(device);
    const uint32_t before = manager.totalBytes();
    auto large = manager.getZeroInitVB(40);
    const auto small = manager.getZeroInitVB(10);
    EXPECT_EQ(small->get(), large->get());
    // Four bytes for each unit asked for: 40 give 160, and the 10 that remain later give 40.
    EXPECT_EQ(capacity(small->get()), 160u);
    large.reset();
    EXPECT_EQ(capacity(small->get()), 40u);
    EXPECT_EQ(manager.totalBytes(), before + 40);

    device.discardDeviceObjects();
    EXPECT_EQ(small->get(), nullptr);
    EXPECT_EQ(manager.quadCorners(), nullptr);
    device.restoreDeviceObjects();
    ASSERT_NE(small->get(), nullptr);
    void* data = nullptr;
    ASSERT_EQ(small->get()->Lock(0, 0, &data, 0), D3D_OK);
    EXPECT_EQ(std::string(static_cast<const char*>(data), 40), std::string(40, '\0'));
    small->get()->Unlock();
}

TEST(Buffers, TellWhyTheyCannotBeMade) {
    TestDevice device;
    CIBManager manager(device);
    EXPECT_EQ(manager.createStatic32(0), nullptr);
    const char* const reason = "can't create static 32-bit index buffer of size 0 (D3DERR_INVALIDCALL)";
    EXPECT_TRUE(device.logged().contains(reason));
    try {
        manager.createStatic32OrThrow(0);
        FAIL();
    } catch (const BufferError& error) {
        EXPECT_STREQ(error.what(), reason);
    }
}

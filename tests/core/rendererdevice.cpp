/*
 * Checks the renderer's device from its start to its loss: which effects profile it chooses, what
 * stops it from starting, how scoped states are undone, and how registered objects are discarded
 * and restored. Faults are staged through `devicehooks`, whose settings lie outside the
 * `TestDevice` and have to be taken back where a later step needs a sound device. `Witness`
 * objects write each discard and restore into a string, so one comparison covers both the order
 * and the number of the calls. The last tests make texture creation fail, to see the recovery
 * succeed or end the process.
 */
#include "core/rendererdevice.h"

#include "core/defaultstates.h"
#include "core/profile.h"
#include "testdevice.h"

#include <gtest/gtest.h>

using namespace renderer;

TEST(Profile, IsTheStrongestThatShadersAndOptionsAllow) {
    // The weaker of the two shaders decides: vs_2_a with ps_3_0 gives only fx_2_0. HDR adds "hf"
    // to fx_3_0 if the format exists and `simple` is off, otherwise "hs"; the 2_x profiles here
    // get "hs" even with the format.
    struct Case {
        const char *vertex, *pixel;
        bool hdr, simple, hasFormat;
        const char* expected;
    };
    // clang-format off
    const Case cases[] = {
        {"vs_3_0", "ps_3_0", true,  false, true,  "fx_3_0hf"},
        {"vs_3_0", "ps_3_0", true,  true,  true,  "fx_3_0hs"},
        {"vs_3_0", "ps_3_0", true,  false, false, "fx_3_0hs"},
        {"vs_3_0", "ps_3_0", false, false, false, "fx_3_0"},
        {"vs_2_0", "ps_2_b", false, false, false, "fx_2_b"},
        {"vs_2_0", "ps_2_b", true,  false, false, "fx_2_bhs"},
        {"vs_3_0", "ps_2_a", false, false, false, "fx_2_a"},
        {"vs_2_a", "ps_3_0", true,  false, true,  "fx_2_0hs"},
        {"vs_1_1", "ps_2_0", false, false, false, nullptr},
        {nullptr,  "ps_3_0", false, false, false, nullptr},
    };
    // clang-format on
    for (const Case& c : cases) {
        const CProfile* profile = chooseProfile({c.vertex, c.pixel, c.hdr, c.simple, c.hasFormat});
        // EXPECT_STREQ takes two null pointers as equal and a null against a text as a failure, so
        // the cases without a profile need no branch.
        EXPECT_STREQ(profile ? profile->name() : nullptr, c.expected)
            << (c.vertex ? c.vertex : "none") << " " << c.pixel << (c.hdr ? " hdr" : "");
    }
}

TEST(Profile, IsForcedByExactNamesAlone) {
    // The name ends in a bare "h", and the second argument chooses between "hs" and "hf". For
    // fx_2_b it is "hs" even with false. The full name "fx_2_0hs" is refused, and so are capitals.
    EXPECT_STREQ(findForcedProfile(u"fx_3_0h", true)->name(), "fx_3_0hs");
    EXPECT_STREQ(findForcedProfile(u"fx_3_0h", false)->name(), "fx_3_0hf");
    EXPECT_STREQ(findForcedProfile(u"fx_2_bh", false)->name(), "fx_2_bhs");
    EXPECT_EQ(findForcedProfile(u"fx_2_0hs", true), nullptr);
    EXPECT_EQ(findForcedProfile(u"FX_2_0", true), nullptr);
}

TEST(RendererDevice, LogsWhatItFindsAndChooses) {
    RendererOptions options = TestDevice::recording();
    options.hdr = true;
    options.noOcclusionQuery = true;
    TestDevice device(options, {.width = 64, .height = 48, .refreshRate = 60, .antialiasing = 1, .maxAnisotropy = 4});
    for (const char* line :
         {"Antialiasing: 1", "Vertex shader profile: vs_3_0", "HDR is supported", "Two-sided stencil is supported",
          "Occlusion queries disabled", "Effects profile: fx_3_0hf", "Soft shadows are supported",
          "Anisotropic filtering: 4", "Number of init objects: 44"})
        EXPECT_TRUE(device.logged().contains(line)) << line;
    EXPECT_EQ(device.filters(0).minification, D3DTEXF_ANISOTROPIC);
    EXPECT_EQ(device.capabilities().hdrFormat, D3DFMT_A16B16G16R16F);
}

TEST(RendererDevice, DoesNotStartWithoutWhatItNeeds) {
    devicehooks::hideDirect3D(true);
    EXPECT_THROW(TestDevice(), RendererDevice::InitError);
    devicehooks::hideDirect3D(false);

    devicehooks::hideCapabilities(0, D3DPMISCCAPS_BLENDOP, 0);
    EXPECT_THROW(TestDevice(), RendererDevice::InitError);
    // Each cause is removed before the next is tried, or the next throw could come from the old
    // one.
    devicehooks::reset();

    RendererOptions options = TestDevice::recording();
    options.forcedProfile = u"fx_9";
    // The braces are needed: `TestDevice(options);` as a statement would declare a new variable
    // called `options` and pass nothing.
    EXPECT_THROW(TestDevice{options}, RendererDevice::InitError);
    devicehooks::reset();
}

TEST(StateGroups, SwitchTheirStatesOnAndBackToTheBase) {
    TestDevice device;
    const auto value = [&](D3DRENDERSTATETYPE state) {
        DWORD value = 0;
        device.device()->GetRenderState(state, &value);
        return value;
    };
    {
        const ScopedStateGroup text(device.stateBlocks(), StateGroup::text);
        EXPECT_EQ(value(D3DRS_ZENABLE), DWORD{FALSE});
        EXPECT_EQ(value(D3DRS_DESTBLEND), DWORD{D3DBLEND_INVSRCALPHA});
    }
    EXPECT_EQ(value(D3DRS_ZENABLE), DWORD{TRUE});
    EXPECT_EQ(value(D3DRS_DESTBLEND), DWORD{D3DBLEND_ONE});

    { const ScopedStateGroup billboard(device.stateBlocks(), StateGroup::billboard, true); }
    // The group has already ended here, so these values are the base that follows it and not the
    // states it draws with.
    EXPECT_EQ(value(D3DRS_CULLMODE), DWORD{D3DCULL_CW}) << "mirrored views cull the other side";
    EXPECT_EQ(value(D3DRS_SRCBLEND), DWORD{D3DBLEND_SRCALPHA});

    // A value unlike the 0 expected below: it shows that the group writes the reference and that
    // its end does not bring the 5 back.
    device.device()->SetRenderState(D3DRS_STENCILREF, 5);
    { const ScopedStateGroup masked(device.stateBlocks(), StateGroup::stencilMasked); }
    EXPECT_EQ(value(D3DRS_STENCILENABLE), DWORD{FALSE});
    EXPECT_EQ(value(D3DRS_STENCILREF), 0u) << "the reference stays";
}

TEST(DepthBias, LastsAsLongAsTheOutermostScope) {
    TestDevice device;
    const auto isOn = [&] {
        DWORD bias = 0;
        device.device()->GetRenderState(D3DRS_DEPTHBIAS, &bias);
        // The state holds the bits of a float, and those of 0.0f are all zero, so comparing the
        // integer is enough.
        return bias != 0;
    };
    // The second pass shows that the nesting starts afresh after an exception has unwound the
    // outer scope.
    for (int pass = 0; pass < 2; ++pass) {
        try {
            const ScopedDepthBias outer(device);
            { const ScopedDepthBias inner(device); }
            EXPECT_TRUE(isOn());
            throw std::runtime_error("a pass that fails");
        } catch (const std::runtime_error&) {
        }
        EXPECT_FALSE(isOn());
    }
}

namespace {

// Writes down what is asked of it.
class Witness final : public IDiscardable {
public:
    // `registration_` is the last member, so it is made after `name_` and `calls_` and destroyed
    // before them: while it lives, a callback finds both. The device and the string must outlive
    // the witness.
    Witness(RendererDevice& device, char name, std::string& calls)
        : name_(name), calls_(calls), registration_(device, this) {}
    void* query(uint32_t) override { return nullptr; }
    void discard() override { calls_ += std::string("-") + name_; }
    void restore() override { calls_ += std::string("+") + name_; }

private:
    char name_;
    std::string& calls_;
    DiscardableRegistration registration_;
};

}  // namespace

TEST(DeviceLoss, DiscardsBackwardsAndRestoresInOrder) {
    TestDevice device;
    std::string calls;
    const Witness a(device, 'a', calls), b(device, 'b', calls), c(device, 'c', calls);

    EXPECT_TRUE(device.tryRestoreDevice()) << "nothing to do";
    devicehooks::loseDevice(device.device(), false);
    device.discardDeviceObjects();
    // The second call must add nothing. As the string is compared whole, it also proves that the
    // restore of a healthy device above called nobody.
    device.discardDeviceObjects();
    EXPECT_EQ(calls, "-c-b-a");
    EXPECT_FALSE(device.tryRestoreDevice()) << "still lost";

    devicehooks::loseDevice(device.device(), true);
    EXPECT_TRUE(device.tryRestoreDevice());
    // Going backwards on discard and forwards on restore, an object can rely in both calls on
    // those registered before it.
    EXPECT_EQ(calls, "-c-b-a+a+b+c");
    EXPECT_FALSE(device.isDeviceLost());
}

TEST(VideoMemory, IsFreedAndTheCreationTriedOnceMore) {
    TestDevice device;
    std::string calls;
    const Witness witness(device, 'w', calls);
    devicehooks::failCreations(devicehooks::Kind::texture, 1);
    ComPtr<IDirect3DTexture9> texture;
    const HRESULT result =
        device.createTexture(RendererDevice::Recovery::retry, {"test", 1},
                             {4, 4, D3DFMT_A8R8G8B8, D3DUSAGE_RENDERTARGET, D3DPOOL_DEFAULT}, texture);
    EXPECT_EQ(result, D3D_OK);
    EXPECT_TRUE(texture);
    // The one staged failure makes the device discard and restore its objects a single time, after
    // which the second attempt succeeds.
    EXPECT_EQ(calls, "-w+w");
}

TEST(VideoMemory, LeavesALostDeviceLost) {
    TestDevice device;
    devicehooks::loseDevice(device.device(), false);
    device.discardDeviceObjects();
    devicehooks::failCreations(devicehooks::Kind::texture, 1);
    ComPtr<IDirect3DTexture9> texture;
    device.createTexture(RendererDevice::Recovery::retry, {"test", 1}, {4, 4, D3DFMT_A8R8G8B8}, texture);
    EXPECT_TRUE(texture);
    // The creation is tried again here too, but the recovery must not bring back a device that was
    // lost before it began.
    EXPECT_TRUE(device.isDeviceLost());
}

TEST(VideoMemoryDeathTest, EndsTheProcessWhenNothingHelps) {
    // In this style the child process runs the test again from its start, instead of going on from
    // a copy of a process that may have other threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto create = [](RendererDevice::Recovery form, unsigned failures) {
        TestDevice device;
        devicehooks::failCreations(devicehooks::Kind::texture, failures);
        ComPtr<IDirect3DTexture9> texture;
        device.createTexture(form, {"test", 7}, {4, 4, D3DFMT_A8R8G8B8}, texture);
    };
    // 1000 failures are meant to outlast every attempt, while `final` below gives up at the first.
    // The expected text is a regular expression, hence the escaped parentheses around the 7.
    EXPECT_EXIT(create(RendererDevice::Recovery::retry, 1000), testing::ExitedWithCode(1),
                "Out of video memory: test\\(7\\)");
    EXPECT_EXIT(create(RendererDevice::Recovery::final, 1), testing::ExitedWithCode(1),
                "Out of video memory: test\\(7\\)");
}

/*
 * Builds a device and a shader database for each of four forced profiles, then creates the
 * billboard shader and every pixel shader that the database lists.
 */
#include "core/profile.h"
#include "core/staticshaders.h"
#include "core/testdevice.h"
#include "host/filesystem.h"

#include <gtest/gtest.h>

using namespace renderer;

// The shaders of the sample data do what the renderer draws with them for.

TEST(SampleShaders, CompileForEveryProfileThatListsThem) {
    host::FolderFileSystem files(SAMPLE_DATA);
    for (const char16_t* profile : {u"fx_2_0", u"fx_2_a", u"fx_2_b", u"fx_3_0"}) {
        RendererOptions options = TestDevice::recording();
        // The profile is one of the options a device is built with, so each profile needs a device
        // of its own.
        options.forcedProfile = profile;
        TestDevice device(options);
        CStaticShaderDB shaders(device, files);
        EXPECT_TRUE(shaders.getBillboardShader());
        for (uint32_t i = 0; i < shaders.count(ShaderStage::pixel); ++i) {
            const std::string name = shaders.getName(ShaderStage::pixel, i);
            EXPECT_TRUE(shaders.createPixelShader(name)) << name << " for " << device.getProfile().name();
        }
    }
}

/*
 * Checks that a CShaderGenContext numbers interpolators and samplers in the order they are first
 * asked for, and repeats the number when asked again. The code is written last, since it covers
 * what has been claimed until then.
 */
#include "effects/shadergencontext.h"

#include <gtest/gtest.h>

using namespace renderer;

TEST(ShaderGenContext, SharesWhatSeveralNodesRead) {
    constexpr LightInput inputs[] = {{{LightmapType::allColor, 0}, false},
                                     {{LightmapType::allColor, 0}, true},
                                     {{LightmapType::direction, 0}, false}};
    const CShaderGenContext::Inputs effect = {{{"fresnel_water", 1}}, inputs, 3};
    const CPassDesc pass = {.counts = {.lightmaps = 2, .vertexLightmaps = 2}};
    CShaderGenContext context(effect, getAllProfiles()[0], pass);

    // The coordinates of lightmaps are there from the start.
    EXPECT_EQ(context.lightInterpolator2DName(1, inputs[1]), "Interpolator2D4");
    // Two lightmaps with three inputs take the numbers 0 to 5, map 1 with input 1 being 1 * 3 + 1
    // = 4, so the first free one is 6.
    EXPECT_EQ(context.uvStream(5), 6u);
    EXPECT_EQ(context.bumpUVStream(5), 7u);
    EXPECT_EQ(context.uvStream(5), 6u);
    EXPECT_EQ(context.lightInterpolator3DName(1, inputs[2]), "Interpolator3D0");
    EXPECT_EQ(context.lightInterpolator3DName(0, inputs[0]), "Interpolator3D1");
    EXPECT_EQ(context.lightInterpolator3DName(1, inputs[2]), "Interpolator3D0");
    std::string code;
    // The blocks follow the number of the lightmap and not the order of the requests, so
    // Interpolator3D1 of map 0 comes before Interpolator3D0 of map 1.
    context.writeStreamAndPVLightmapCode(code);
    EXPECT_EQ(code,
              "setInterpolator2D6(inp.StreamUV5);\nsetInterpolator2D7(inp.StreamBumpUV5);\n"
              "#ifndef DISABLE_INTERPOLATOR3D1\n{\nhalf3 pvresult;\npvresult = sampleLightmapPV(inp.PVLightmap0_0);\n"
              "setInterpolator3D1(pvresult);\n}\n#endif\n"
              "#ifndef DISABLE_INTERPOLATOR3D0\n{\nhalf3 pvresult;\npvresult = bx2(half3(inp.PVLightmap1_2.rgb));\n"
              "setInterpolator3D0(pvresult);\n}\n#endif\n");

    EXPECT_EQ(context.projectionSampler(9), 0u);
    EXPECT_EQ(context.projectionSampler(4), 1u);
    EXPECT_EQ(context.projectionSampler(9), 0u);
    EXPECT_EQ(context.customTexture("fresnel_water"), 1004u);
    EXPECT_FALSE(context.customTexture("fresnel_glass"));
}

/*
 * Compiles shader texts from the generated folder and holds them to what the renderer needs. One
 * test walks a table of text, profile and instruction bound, and stops at the first text that is
 * refused. The other two cover an input struct without members, and a skinning text that the
 * lowest vertex profile must refuse because of its constants.
 */
#include <gtest/gtest.h>

#include "shaderrunner.h"

namespace {

// The texts that the renderer writes by itself, with the most instructions that each may take: more would mean more
// passes for the materials made of them.
constexpr struct {
    // Relative to the generated folder: the test puts "generated/" before it.
    const char* file;
    const char* profile;
    // An inclusive bound that belongs to the pair of text and profile, not to the text alone:
    // composer_colors.ps may take 9 instructions in ps_2_0 but 6 in ps_3_0.
    int instructions;
} texts[] = {
    {"diffuse.ps", "ps_2_0", 12},
    {"diffuse.ps", "ps_2_a", 12},
    {"diffuse.ps", "ps_2_b", 12},
    {"diffuse.ps", "ps_3_0", 13},
    {"specular.ps", "ps_2_0", 34},
    {"specular.ps", "ps_2_a", 34},
    {"specular.ps", "ps_2_b", 34},
    {"specular.ps", "ps_3_0", 35},
    {"specular_clipped.ps", "ps_2_0", 64},
    {"specular_clipped.ps", "ps_2_a", 64},
    {"specular_clipped.ps", "ps_2_b", 64},
    {"specular_clipped.ps", "ps_3_0", 65},
    {"specular_bump.ps", "ps_3_0", 54},
    {"composer_colors.ps", "ps_2_0", 9},
    {"composer_colors.ps", "ps_2_b", 9},
    {"composer_colors.ps", "ps_3_0", 6},
    {"composer_blend.ps", "ps_2_0", 6},
    {"composer_blend.ps", "ps_2_b", 6},
    {"composer_blend.ps", "ps_3_0", 5},
    {"plant.ps", "ps_2_0", 3},
    {"plant.ps", "ps_2_b", 3},
    {"plant.ps", "ps_3_0", 3},
    {"shadow_receiver.ps", "ps_2_0", 48},
    {"shadow_receiver.ps", "ps_2_b", 48},
    {"shadow_receiver.ps", "ps_3_0", 47},
    {"depth.ps", "ps_2_0", 2},
    {"fog_depth.ps", "ps_2_0", 7},
    {"fog_depth.ps", "ps_3_0", 5},
    {"fog_volume.ps", "ps_3_0", 7},
    {"second_depth.ps", "ps_2_0", 5},
    {"position.vs", "vs_1_1", 4},
    {"position.vs", "vs_2_0", 4},
    {"position.vs", "vs_2_a", 4},
    {"position.vs", "vs_3_0", 4},
    {"depth.vs", "vs_1_1", 5},
    {"depth.vs", "vs_2_0", 5},
    {"depth.vs", "vs_2_a", 5},
    {"depth.vs", "vs_3_0", 5},
    {"fog_depth.vs", "vs_1_1", 7},
    {"fog_depth.vs", "vs_2_0", 7},
    {"fog_depth.vs", "vs_2_a", 7},
    {"fog_depth.vs", "vs_3_0", 7},
    {"second_depth.vs", "vs_1_1", 8},
    {"second_depth.vs", "vs_2_0", 8},
    {"second_depth.vs", "vs_2_a", 8},
    {"second_depth.vs", "vs_3_0", 8},
    {"shadow_receiver.vs", "vs_1_1", 16},
    {"shadow_receiver.vs", "vs_2_0", 16},
    {"shadow_receiver.vs", "vs_2_a", 16},
    {"shadow_receiver.vs", "vs_3_0", 16},
    {"plant.vs", "vs_1_1", 33},
    {"plant.vs", "vs_2_0", 33},
    {"plant.vs", "vs_2_a", 33},
    {"plant.vs", "vs_3_0", 33},
    {"position_skinned.vs", "vs_2_0", 40},
    {"position_skinned.vs", "vs_2_a", 40},
    {"position_skinned.vs", "vs_3_0", 40},
    {"depth_skinned.vs", "vs_2_0", 41},
    {"depth_skinned.vs", "vs_2_a", 41},
    {"depth_skinned.vs", "vs_3_0", 41},
    {"diffuse.vs", "vs_2_0", 30},
    {"diffuse.vs", "vs_2_a", 30},
    {"diffuse.vs", "vs_3_0", 28},
    {"diffuse_skinned.vs", "vs_2_0", 74},
    {"diffuse_skinned.vs", "vs_2_a", 74},
    {"diffuse_skinned.vs", "vs_3_0", 72},
    {"water.vs", "vs_3_0", 157},
};

}  // namespace

TEST(HlslGenerated, CompilesForItsProfiles) {
    for (const auto& text : texts) {
        const ShaderRunner shader(readShader(std::string("generated/") + text.file), text.profile);
        // A text that does not compile ends the whole test here, so the rows after it are not
        // tried. Too many instructions are only recorded and the loop goes on.
        ASSERT_TRUE(shader.compiled()) << text.file << " for " << text.profile << '\n' << shader.messages();
        EXPECT_LE(shader.instructions(), text.instructions) << text.file << " for " << text.profile;
    }
}

// The renderer leaves out the inputs that a shader does not read, also when that is all of them.
TEST(HlslGenerated, MayReadNothing) {
    // The empty struct appears as a parameter, a cast from 0, an initializer list and a member. In
    // the list for Both it supplies no values, so color takes all four from calcColor.
    ShaderRunner shader(
        "struct PS_INPUT {\n};\n"
        "half4 calcColor(const PS_INPUT inp) { return half4(1, 2, 3, 4); }\n"
        "struct Both { half4 color; PS_INPUT inp; };\n"
        "half4 main(const PS_INPUT inp): COLOR {\n"
        "PS_INPUT own = (PS_INPUT)0; PS_INPUT same = {own}; Both both = {calcColor(inp), same}; return both.color; }",
        "ps_2_0");
    ASSERT_TRUE(shader.compiled()) << shader.messages();
    // Four different values, three of them above 1, reveal exchanged components as well as
    // clamping.
    EXPECT_EQ(shader.run(), (ShaderRunner::Float4{1, 2, 3, 4}));
}

// 200 registers of bones are more than the oldest profile has: the renderer then takes the next one.
TEST(HlslGenerated, SkinningNeedsMoreConstantsThanTheOldestProfileHas) {
    const ShaderRunner shader(readShader("generated/position_skinned.vs"), "vs_1_1");
    EXPECT_FALSE(shader.compiled());
    // Refusal alone proves little, since a broken text is refused too. The message has to name the
    // constants.
    EXPECT_NE(shader.messages().find("constants"), std::string::npos) << shader.messages();
}

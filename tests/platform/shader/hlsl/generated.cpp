#include <gtest/gtest.h>

#include "shaderrunner.h"

namespace {

// The texts that the renderer writes by itself, with the most instructions that each may take: more would mean more
// passes for the materials made of them.
constexpr struct {
    const char* file;
    const char* profile;
    int instructions;
} texts[] = {
    {"diffuse.ps", "ps_2_0", 12},
    {"diffuse.ps", "ps_2_a", 12},
    {"diffuse.ps", "ps_2_b", 12},
    {"diffuse.ps", "ps_3_0", 13},
    {"diffuse.vs", "vs_2_0", 37},
    {"diffuse.vs", "vs_3_0", 35},
    {"diffuse_skinned.vs", "vs_2_0", 97},
    {"diffuse_skinned.vs", "vs_3_0", 95},
    {"position.vs", "vs_1_1", 4},
    {"position.vs", "vs_2_0", 4},
    {"position_skinned.vs", "vs_2_0", 56},
    {"position_skinned.vs", "vs_3_0", 56},
    {"depth.vs", "vs_1_1", 5},
    {"depth.ps", "ps_2_0", 2},
    {"depth_skinned.vs", "vs_2_0", 57},
    {"fog_depth.vs", "vs_1_1", 7},
    {"fog_depth.ps", "ps_2_0", 9},
    {"fog_volume.ps", "ps_3_0", 8},
    {"second_depth.vs", "vs_1_1", 8},
    {"second_depth.ps", "ps_2_0", 6},
    {"shadow_receiver.vs", "vs_1_1", 16},
    {"shadow_receiver.ps", "ps_2_0", 58},
};

}  // namespace

TEST(HlslGenerated, CompilesForItsProfiles) {
    for (const auto& text : texts) {
        const ShaderRunner shader(readShader(std::string("generated/") + text.file), text.profile);
        ASSERT_TRUE(shader.compiled()) << text.file << " for " << text.profile << '\n' << shader.messages();
        EXPECT_LE(shader.instructions(), text.instructions) << text.file << " for " << text.profile;
    }
}

// 200 registers of bones are more than the oldest profile has: the renderer then takes the next one.
TEST(HlslGenerated, SkinningNeedsMoreConstantsThanTheOldestProfileHas) {
    const ShaderRunner shader(readShader("generated/position_skinned.vs"), "vs_1_1");
    EXPECT_FALSE(shader.compiled());
    EXPECT_NE(shader.messages().find("constants"), std::string::npos) << shader.messages();
}

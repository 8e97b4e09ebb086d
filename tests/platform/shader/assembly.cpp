/*
 * Takes shader programs from text to Program and back through assemble and disassemble, and checks
 * the messages for text that is wrong. Programs are compared by their encoded tokens or the bits
 * of their values, since the text may be laid out differently from the original.
 */
#include "shader/assembly.h"

#include <gtest/gtest.h>

#include "samples.h"

using namespace shader;

TEST(Assembly, IsLossless) {
    for (const std::string_view sample : samplePrograms) {
        std::string messages;
        const auto program = assemble(sample, &messages);
        ASSERT_TRUE(program) << messages << sample;
        const std::string text = disassemble(*program);
        const auto again = assemble(text, &messages);
        ASSERT_TRUE(again) << messages << text;
        EXPECT_EQ(encode(*again), encode(*program)) << text;
    }
}

TEST(Assembly, KeepsTheBitsOfNumbers) {
    const std::array<uint32_t, 4> values[] = {
        {0x00000000, 0x80000000, 0x3DCCCCCD, 0x7F7FFFFF},  // 0, -0, 0.1, the largest
        {0x00000001, 0x00800000, 0x7F800000, 0xFFC01234},  // the smallest, infinity, no number
    };
    // The values are compared as integers, because as floats -0 would equal 0 and a NaN would not
    // even equal itself. The program is built by hand so that the bits reach disassemble without
    // having been parsed from text.
    for (const auto& bits : values) {
        const Program program{
            Model::ps20,
            {},
            {{.opcode = Opcode::def, .destination = {.reg = {RegisterKind::constant, 1}}, .values = bits}}};
        const auto again = assemble(disassemble(program));
        ASSERT_TRUE(again) << disassemble(program);
        EXPECT_EQ(again->instructions[0].values, bits) << disassemble(program);
    }
}

TEST(Assembly, SaysWhereAnErrorIs) {
    // Messages give line and column, both counted from 1. A missing part is reported where it
    // should begin: "mov r0" has six characters, so the comma is expected in column 7. The unknown
    // suffix is reported just behind its end, in column 11.
    const struct {
        const char* text;
        const char* message;
    } cases[] = {
        {"ps_9_9", "memory(1,1): error: a program begins with its version, such as ps_2_0\n"},
        {"ps_2_0\nmov r0, c0\n  slt r0, r0, c0", "memory(3,3): error: no instruction of ps_2_0\n"},
        {"ps_2_0\nmov r0", "memory(2,7): error: \",\" expected\n"},
        {"ps_2_0\nmov r0, oC0", "memory(2,9): error: no register that can stand here\n"},
        {"vs_3_0\nmov r0, c[a0.x * 2]", "memory(2,16): error: \"]\" expected\n"},
        {"vs_2_0\nmov_bright r0, c0", "memory(2,11): error: unknown suffix \"bright\"\n"},
    };
    for (const auto& [text, message] : cases) {
        std::string messages;
        EXPECT_FALSE(assemble(text, &messages));
        EXPECT_EQ(messages, message) << text;
    }
    // Here no messages are asked for, so a failure must also work without a place to put them.
    EXPECT_FALSE(assemble("vs_2_0\nif b0\nmov r0, c0")) << "a block without an end";
}

/*
 * Checks the binary form of shaders: decode turns tokens into a program, encode turns it back, and
 * measure finds a stream's length from a bare pointer. One stream is compared field by field and
 * must come back unchanged, while a list of broken ones must be refused. findExcess is a separate
 * step, applied to programs that are well formed but use more than their model offers.
 */
#include "shader/tokens.h"

#include <gtest/gtest.h>

#include "shader/assembly.h"

using namespace shader;

namespace {

// Gives the word "accepted" or decode's message, so one string comparison tests either outcome and
// a mismatch prints the reason.
std::string refusal(const std::vector<uint32_t>& tokens) {
    std::string error;
    return decode(tokens, &error) ? "accepted" : error;
}

}  // namespace

TEST(TokenStream, IsReadAsPublished) {
    // vs_2_0; dcl_texcoord3 v1; def c7, 1, 2, 0, 0.5; mad_sat r0.xz, -v1.wzyx, c[a0.y + 12], c7
    const std::vector<uint32_t> tokens = {
        0xFFFE0200, 0x0001FFFE, 0x12345678,                                                  // a comment
        0x0200001F, 0x80030005, 0x900F0001,                                                  // dcl
        0x05000051, 0xA00F0007, 0x3F800000, 0x40000000, 0x00000000, 0x3F000000,              // def
        0x05000004, 0x80150000, 0x911B0001, 0xA0E4200C, 0xB0550000, 0xA0E40007, 0x0000FFFF,  // mad, end
    };
    // The relative operand c[a0.y + 12] takes two tokens, one for the constant and one for the
    // address register. So mad announces five operand tokens although it has one destination and
    // three sources.
    const auto program = decode(tokens);
    ASSERT_TRUE(program);
    EXPECT_EQ(program->model, Model::vs20);
    EXPECT_EQ(program->comments, std::vector<std::vector<uint32_t>>{{0x12345678}});
    const Instruction expected[] = {
        {.opcode = Opcode::dcl,
         .destination = {.reg = {RegisterKind::input, 1}},
         .declaration = {D3DDECLUSAGE_TEXCOORD, 3}},
        {.opcode = Opcode::def,
         .destination = {.reg = {RegisterKind::constant, 7}},
         .values = {0x3F800000, 0x40000000, 0, 0x3F000000}},
        {.opcode = Opcode::mad,
         .destination = {.reg = {RegisterKind::temp, 0}, .mask = 0b101, .saturate = true},
         .sources = {Source{{RegisterKind::input, 1}, makeSwizzle(3, 2, 1, 0), Modifier::negate},
                     Source{{RegisterKind::constant, 12, Register::Relative::address, 1}},
                     Source{{RegisterKind::constant, 7}}}},
    };
    // Must be fatal, as the loop below indexes the program by the expected count.
    ASSERT_EQ(program->instructions.size(), std::size(expected));
    for (size_t i = 0; i < std::size(expected); ++i) EXPECT_EQ(program->instructions[i], expected[i]) << i;
    EXPECT_EQ(encode(*program), tokens);
    // The length counts tokens and includes version, comment and end: 3 + 3 + 6 + 7 = 19.
    EXPECT_EQ(measure(tokens.data()), tokens.size());
}

// Each stream has one defect named by its label. Only the refusal is checked, not the message.
TEST(TokenStream, ThatMakesNoSenseIsRefused) {
    const uint32_t mov = 0x02000001, r0 = 0x800F0000, c0 = 0xA0E40000, b0 = 0xE0E40800, end = 0xFFFF;
    const uint32_t if_ = 0x01000028, endif = 0x2B, ret = 0x1C, call = 0x01000019, label = 0x0100001E, l0 = 0xA0E41000;
    const struct {
        const char* what;
        std::vector<uint32_t> tokens;
    } cases[] = {
        {"nothing", {}},
        {"unknown version", {0xFFFE0400, end}},
        {"no end", {0xFFFE0200, mov, r0, c0}},
        {"operand missing", {0xFFFE0200, mov, r0}},
        {"operand too many", {0xFFFE0200, 0x03000001, r0, c0, c0, end}},
        {"comment beyond the end", {0xFFFE0200, 0x0004FFFE, 1, 2, end}},
        {"instruction of other models", {0xFFFF0101, 0x06, r0, c0, end}},
        {"constant as destination", {0xFFFE0200, mov, 0xA00F0000, c0, end}},
        {"block without end", {0xFFFE0200, if_, b0, end}},
        {"end without block", {0xFFFE0200, endif, end}},
        {"call of nothing", {0xFFFE0200, call, l0, end}},
        {"call of itself", {0xFFFE0200, ret, label, l0, call, l0, ret, end}},
    };
    for (const auto& [what, tokens] : cases) EXPECT_NE(refusal(tokens), "accepted") << what;
    // The counterpart: a closed block, a call to a label that follows later, and a ret for both
    // the main part and the subroutine. It shows that the refusals above are not due to these
    // instructions as such.
    EXPECT_EQ(refusal({0xFFFE0200, if_, b0, mov, r0, c0, endif, call, l0, ret, label, l0, mov, r0, c0, ret, end}),
              "accepted");

    // An operand too many that looks like a definition, whose values would lie beyond the end.
    const uint32_t r81 = 0x800F0051;
    // The mov announces one operand, so r81 stands where the next instruction should be. Read as a
    // definition it would swallow r0, the first end and the three zeros, and reach the second end.
    // measure must give 0 instead.
    EXPECT_EQ(measure(std::vector{0xFFFE0200, 0x01000001u, r0, r81, r0, end, 0u, 0u, 0u, end}.data()), 0u);
}

TEST(TokenStream, NamesWhatNoDeviceHas) {
    Program program{.model = Model::ps20};
    // The register under test is the second source, where m4x4 takes its matrix.
    const auto excess = [&](Register destination, Opcode opcode, Register source) {
        program.instructions = {
            {.opcode = opcode, .destination = {.reg = destination}, .sources = {Source{}, {source}}}};
        return findExcess(program);
    };
    const Register r11{RegisterKind::temp, 11}, r12{RegisterKind::temp, 12}, c29{RegisterKind::constant, 29};
    EXPECT_EQ(excess(r11, Opcode::mul, c29), std::nullopt);
    EXPECT_EQ(excess(r12, Opcode::mul, c29), r12);
    // m4x4 reads four constants in a row, c29 to c32, and the model ends at c31. The answer names
    // the register as written, not the one that is out of range.
    EXPECT_EQ(excess(r11, Opcode::m4x4, c29), c29) << "reads c32 too";
    // The excess here is the usage index 16, not the register number; the answer is the register
    // that carries it. The assembler itself lets it pass.
    program = *assemble("vs_2_0\ndcl_texcoord15 v0\ndcl_texcoord16 v1\nmov oPos, v0");
    EXPECT_EQ(findExcess(program), (Register{RegisterKind::input, 1}));
}

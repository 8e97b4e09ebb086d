// Streams and texts that nobody meant: whatever bytes a stored shader holds, reading it never crashes, and what is
// accepted can be run, translated, written and read again.

#include <gtest/gtest.h>

#include <random>

#include "samples.h"
#include "shader/assembly.h"
#include "shader/constanttable.h"
#include "shader/glsl.h"
#include "shader/interface.h"
#include "shader/interpreter.h"
#include "shader/upgrade.h"

using namespace shader;

namespace {

// The sample must be valid assembly, as the result of assemble is dereferenced unchecked. The
// table holds a struct with members and a constant with default values, so that changed tokens
// also strike nested and optional parts of it.
std::vector<uint32_t> makeStream(std::string_view text) {
    Program program = *assemble(text);
    const ConstantType color{D3DXPC_VECTOR, D3DXPT_FLOAT, 1, 4, 2};
    const ConstantType light{D3DXPC_STRUCT, D3DXPT_VOID, 1, 9, 3, {{"color", color}, {"size", {}}}};
    ConstantTable table{.creator = "test", .target = "any"};
    table.constants = {{"Lights", D3DXRS_FLOAT4, 0, 9, light}, {"Scale", D3DXRS_FLOAT4, 9, 1, {}, {1, 2, 3, 4}}};
    program.comments = {encodeConstantTable(table)};
    return encode(program);
}

// Refusing a comment is a proper outcome. An accepted one must survive encoding and decoding; the
// decoded tables are compared and not the words, since changed words need not be laid out as
// encodeConstantTable would lay them out.
void useConstantTable(std::span<const uint32_t> comment) {
    if (const auto table = decodeConstantTable(comment)) {
        EXPECT_EQ(decodeConstantTable(encodeConstantTable(*table)), table);
    }
}

// An ASSERT in here leaves only this function, so callers must ask HasFatalFailure before they go
// on.
void use(const Program& program) {
    for (const auto& comment : program.comments) useConstantTable(comment);
    const std::string text = disassemble(program);
    std::string messages;
    const auto again = assemble(text, &messages);
    ASSERT_TRUE(again) << messages << text;
    ASSERT_EQ(again->instructions, program.instructions) << text;
    // Both translators get every program, whatever its stage. Their results are dropped: what
    // counts is that they return.
    translateVertexShader(program);
    translatePixelShader(program, {.alphaTest = true, .cubeSamplers = 5});
    Interpreter(program).run(2000);
}

}  // namespace

// The fixed seed gives the same changes in each run, so a failure can be repeated.
TEST(ShaderMutation, OfTokensIsRefusedOrSound) {
    std::minstd_rand random(7);
    int accepted = 0;
    for (const std::string_view sample : samplePrograms) {
        const std::vector<uint32_t> stream = makeStream(sample);
        for (int round = 0; round < 1500; ++round) {
            std::vector<uint32_t> changed = stream;
            for (auto changes = random() % 3 + 1; changes > 0; --changes) {
                uint32_t& token = changed[random() % changed.size()];
                switch (random() % 4) {
                    case 0: token ^= 1u << random() % 32; break;
                    // The generator yields at most 31 bits; doubling lets the top bit be set too,
                    // though the lowest is then always 0.
                    case 1: token = static_cast<uint32_t>(random()) * 2; break;
                    case 2: token = changed[random() % changed.size()]; break;
                    // The new size lies between 1 and the old one, so the stream never becomes
                    // empty and the modulo above never divides by zero.
                    default: changed.resize(random() % changed.size() + 1); break;
                }
            }
            if (const auto program = decode(changed)) {
                ++accepted;
                // measure gets no length and must find the end by itself, yet may not count past
                // the stream that decode accepted.
                EXPECT_LE(measure(changed.data()), changed.size());
                use(*program);
            }
            if (HasFatalFailure()) return;
        }
    }
    // Without this the test would also pass if decode refused everything.
    EXPECT_GT(accepted, 1000) << "the changes are too wild to get anywhere";
}

TEST(ShaderMutation, OfConstantTablesIsRefusedOrSound) {
    std::minstd_rand random(7);
    const std::vector<uint32_t> table = decode(makeStream(samplePrograms[0]))->comments[0];
    for (int round = 0; round < 20000; ++round) {
        std::vector<uint32_t> changed = table;
        for (auto changes = random() % 3 + 1; changes > 0; --changes) {
            uint32_t& word = changed[random() % changed.size()];
            // Either one bit flips or the word becomes a number below the table's size in bytes,
            // which can pass for an offset into it: with 50 words, 0 to 199.
            word = random() % 2 ? word ^ 1u << random() % 32 : static_cast<uint32_t>(random() % (4 * changed.size()));
        }
        useConstantTable(changed);
    }
}

TEST(ShaderMutation, OfAssemblyIsRefusedOrSound) {
    std::minstd_rand random(7);
    for (const std::string_view sample : samplePrograms) {
        for (int round = 0; round < 1500; ++round) {
            std::string text(sample);
            for (auto changes = random() % 3 + 1; changes > 0; --changes) {
                const size_t place = random() % text.size(), from = random() % text.size();
                switch (random() % 4) {
                    // The cast keeps the low eight bits, so zero bytes and bytes outside ASCII
                    // turn up as well.
                    case 0: text[place] = static_cast<char>(random()); break;
                    case 1: text[place] = text[from]; break;
                    case 2: text.erase(place, random() % 5); break;
                    default: text.insert(place, text.substr(from, random() % 12)); break;
                }
                // Erasing up to four characters can leave nothing, and the next change takes a
                // modulo by the size.
                if (text.empty()) text = "x";
            }
            if (const auto program = assemble(text)) use(*program);
            if (HasFatalFailure()) return;
        }
    }
}

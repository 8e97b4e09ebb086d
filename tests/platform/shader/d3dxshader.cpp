/*
 * Calls the D3DX functions for shader code as a program would: assembling and disassembling text,
 * listing the inputs and finding the constant table. The programs themselves come from assemble
 * and encode where the text functions are not what is being tested.
 */
#include <comptr.h>
#include <d3dx9.h>
#include <gtest/gtest.h>

#include <cstring>

#include "shader/assembly.h"
#include "shader/constanttable.h"

using namespace shader;

TEST(ShaderText, IsAssembledWithItsFinalZeroAndColoured) {
    constexpr char text[] = "ps_2_0\ndcl t0.xy\nmov_sat oC0, t0.x";
    ComPtr<ID3DXBuffer> code, messages, page;
    // sizeof counts the final zero as part of the text, while the length of 15 in the failing call
    // below leaves it out; both have to work.
    ASSERT_EQ(D3DXAssembleShader(text, sizeof(text), nullptr, nullptr, 0, code.put(), messages.put()), D3D_OK);
    const auto* tokens = static_cast<const DWORD*>(code->GetBufferPointer());
    ASSERT_EQ(D3DXDisassembleShader(tokens, TRUE, "a < b", page.put()), D3D_OK);
    const std::string html(static_cast<const char*>(page->GetBufferPointer()));
    // The page ends with exactly one zero, which is counted in the size of the buffer. An earlier
    // zero would make the string shorter and show up here.
    EXPECT_EQ(html.size() + 1, page->GetBufferSize());
    EXPECT_NE(html.find("<font"), std::string::npos);
    EXPECT_NE(html.find("a &lt; b"), std::string::npos);

    ASSERT_EQ(D3DXAssembleShader("ps_2_0 nonsense", 15, nullptr, nullptr, 0, code.put(), messages.put()),
              D3DXERR_INVALIDDATA);
    // The first call filled code, so this also checks that a failure leaves no old result behind.
    EXPECT_FALSE(code);
    EXPECT_EQ(std::strlen(static_cast<const char*>(messages->GetBufferPointer())) + 1, messages->GetBufferSize());
}

TEST(ShaderInputs, AreThoseThatTheCodeReads) {
    // Declared registers that no instruction reads are left out, such as v1 in the first program.
    // vFace is read but has no usage to report. In the ps_2_0 and ps_1_1 programs the register
    // gives the usage: t2 is texture coordinate 2 and v1 is color 1. texkill counts as reading.
    const struct {
        std::string_view program;
        std::vector<std::pair<UINT, UINT>> inputs;  // usage and its index
    } cases[] = {
        {"vs_2_0\ndcl_position v0\ndcl_normal v1\ndcl_texcoord3 v2\nmov oPos, v0\nmov oT0, v2",
         {{D3DDECLUSAGE_POSITION, 0}, {D3DDECLUSAGE_TEXCOORD, 3}}},
        {"ps_3_0\ndcl_texcoord7 v0\ndcl_color2 v1\ndcl_texcoord15 v25\ndcl vFace\nmul r0, v1, vFace\nadd oC0, r0, v25",
         {{D3DDECLUSAGE_COLOR, 2}, {D3DDECLUSAGE_TEXCOORD, 15}}},
        {"ps_2_0\ndcl t2\ndcl v1\ndcl t5\ntexkill t2\nmov oC0, v1",
         {{D3DDECLUSAGE_TEXCOORD, 2}, {D3DDECLUSAGE_COLOR, 1}}},
        {"ps_1_1\ntex t1\nmov r0, t1", {{D3DDECLUSAGE_TEXCOORD, 1}}},
        {"ps_2_0\ndef c0, 1, 1, 1, 1\nmov oC0, c0", {}},
    };
    for (const auto& [program, inputs] : cases) {
        const std::vector<uint32_t> tokens = encode(*assemble(program));
        D3DXSEMANTIC semantics[MAXD3DXSEMANTICS];
        UINT count = 0, asked = 0;
        ASSERT_EQ(D3DXGetShaderInputSemantics(tokens.data(), semantics, &count), D3D_OK);
        // Without an array the function only counts, and must arrive at the same number.
        ASSERT_EQ(D3DXGetShaderInputSemantics(tokens.data(), nullptr, &asked), D3D_OK);
        EXPECT_EQ(count, asked);
        std::vector<std::pair<UINT, UINT>> found;
        for (UINT i = 0; i < count; ++i) found.emplace_back(semantics[i].Usage, semantics[i].UsageIndex);
        EXPECT_EQ(found, inputs) << program;
    }
}

TEST(ShaderConstants, AreReadFromTheCode) {
    Program program = *assemble("ps_2_0\nmov oC0, c0");
    ComPtr<ID3DXConstantTable> constants;
    // Code without a table in its comments is an error, not an empty table.
    EXPECT_EQ(D3DXGetShaderConstantTable(encode(program).data(), constants.put()), D3DXERR_INVALIDDATA);

    ConstantTable table{.creator = "test"};
    table.constants = {{"Color", D3DXRS_FLOAT4, 0, 1}};
    // The table is the second comment, so the search must pass over one that is something else.
    program.comments = {{0x12345678}, encodeConstantTable(table)};
    ASSERT_EQ(D3DXGetShaderConstantTable(encode(program).data(), constants.put()), D3D_OK);
    EXPECT_STREQ(constants->GetConstant(nullptr, 0), "Color");
}

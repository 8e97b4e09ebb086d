/*
 * Checks that a constant table survives encoding and decoding, that ID3DXConstantTable answers
 * questions about it, and that odd or damaged tables are handled. makeSample supplies the table
 * for the first two tests, whose expected numbers follow from it.
 */
#include "shader/constanttable.h"

#include <gtest/gtest.h>

using namespace shader;

namespace {

ConstantTable makeSample() {
    ConstantTable table{.creator = "somebody", .target = "ps_2_0", .version = 0xFFFF0200, .flags = 0x10};
    const ConstantType colors{D3DXPC_VECTOR, D3DXPT_FLOAT, 1, 3, 4};
    // The 13 columns are the floats of one element: 3 * 4 for the colors and 1 for the size. With
    // two elements that makes the 2 * 13 * 4 = 104 bytes expected below. In registers it is 4 + 1
    // per element, so 10 in all.
    const ConstantType light{D3DXPC_STRUCT, D3DXPT_VOID, 1, 13, 2, {{"colors", colors}, {"size", {}}}};
    table.constants = {
        {"Lights", D3DXRS_FLOAT4, 0, 10, light},
        {"Scale", D3DXRS_FLOAT4, 10, 1, {}, {0x40000000, 0, 0, 0}},
        {"Scale", D3DXRS_INT4, 2, 1, {D3DXPC_SCALAR, D3DXPT_FLOAT}},
        {"Image", D3DXRS_SAMPLER, 3, 1, {D3DXPC_OBJECT, D3DXPT_SAMPLERCUBE}},
    };
    return table;
}

}  // namespace

TEST(ConstantTable, IsReadAsItWasWritten) {
    const ConstantTable table = makeSample();
    EXPECT_EQ(decodeConstantTable(encodeConstantTable(table)), table);
}

TEST(ConstantTable, AnswersByHandleAndByName) {
    const auto constants = makeConstantTable(makeSample());
    D3DXCONSTANTTABLE_DESC table;
    ASSERT_EQ(constants->GetDesc(&table), D3D_OK);
    EXPECT_STREQ(table.Creator, "somebody");
    ASSERT_EQ(table.Constants, 4u);

    // Two of one name, in two register sets: each handle leads to its own.
    D3DXCONSTANT_DESC desc;
    UINT count = 1;
    ASSERT_EQ(constants->GetConstantDesc(constants->GetConstant(nullptr, 2), &desc, &count), D3D_OK);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(desc.RegisterSet, D3DXRS_INT4);
    EXPECT_EQ(desc.DefaultValue, nullptr);
    // The string is a fresh copy, so the address cannot match a handle and the name itself has to
    // be compared. Of the two constants called Scale, the first one is found.
    ASSERT_EQ(constants->GetConstantDesc(std::string("Scale").c_str(), &desc, nullptr), D3D_OK);
    EXPECT_EQ(desc.RegisterIndex, 10u);
    EXPECT_EQ(*static_cast<const float*>(desc.DefaultValue), 2.0f);
    ASSERT_EQ(constants->GetConstantDesc("Lights", &desc, nullptr), D3D_OK);
    EXPECT_EQ(desc.StructMembers, 2u);
    EXPECT_EQ(desc.Bytes, 2 * 13 * 4u);

    EXPECT_EQ(constants->GetConstant(nullptr, 4), nullptr);
    EXPECT_EQ(constants->GetConstantDesc("Nobody", &desc, nullptr), D3DERR_INVALIDCALL);
}

// More bytes than can be told, as in a damaged table.
TEST(ConstantTable, MayHoldAMatrixOfAnySize) {
    // 65535 * 65535 * 4 is about 17 billion bytes, more than the 32 bits of desc.Bytes can hold.
    // Only the success of the call and the rows are checked.
    const auto constants = makeConstantTable(
        {.constants = {{"Huge", D3DXRS_FLOAT4, 0, 1, {D3DXPC_MATRIX_ROWS, D3DXPT_FLOAT, 65535, 65535, 1}}}});
    D3DXCONSTANT_DESC desc;
    ASSERT_EQ(constants->GetConstantDesc("Huge", &desc, nullptr), D3D_OK);
    EXPECT_EQ(desc.Rows, 65535u);
}

TEST(ConstantTable, MayHoldAStructureThatContainsItself) {
    ConstantTable table{.creator = std::string(100000, 'x')};  // room for a long way down
    table.constants = {{"S", D3DXRS_FLOAT4, 0, 1, {D3DXPC_STRUCT, D3DXPT_VOID, 1, 1, 1, {{"m", {}}}}}};
    std::vector<uint32_t> comment = encodeConstantTable(table);
    // Offsets in the table count bytes from behind the first word of the comment, hence the 1.
    const auto word = [&](uint32_t offset) -> uint32_t& { return comment[1 + offset / 4]; };
    // The header takes 28 bytes and the first constant follows, with the offset of its type 12
    // bytes in. In the type, the offset of the member list also stands at 12.
    const uint32_t type = word(28 + 12), member = word(type + 12);
    // The member's type now leads back to the structure, so a decoder that simply followed the
    // offsets would never end.
    word(member + 4) = type;
    EXPECT_EQ(decodeConstantTable(comment), std::nullopt);
}

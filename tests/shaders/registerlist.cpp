/*
 * Checks the byte lists that name the registers a shader value goes to, by reading them against a
 * recording device and by writing them from compiler constants. An entry starts with the register
 * set (1 float, 2 int, 3 bool), whose top bit says that another entry follows, then the register
 * number in two bytes, low byte first. A lone 0 is an empty list.
 */
#include "shaders/registerlist.h"

#include "core/internalresources.h"
#include "foundation/bytebuffer.h"
#include "shaders/shadercompiler.h"
#include "testdevice.h"

#include <gtest/gtest.h>

using namespace renderer;

TEST(RegisterLists, SetEveryRegisterThatTheyName) {
    TestDevice device;
    const auto calls = [&](std::initializer_list<uint8_t> bytes, auto value) {
        device.takeCalls();
        RegisterListReader list(std::span(bytes.begin(), bytes.size()));
        setConstant(*device.device(), ShaderStage::vertex, list, value);
        EXPECT_TRUE(list.atEnd());
        std::string text;
        for (const std::string& call : device.takeCalls()) text += call + "\n";
        return text;
    };
    EXPECT_EQ(calls({0}, 1.0f), "");
    // 0x83 is a bool entry with more to come, so 2.5 becomes 1 there; the float entry after it
    // keeps 2.5 and is filled up with 0 0 1.
    EXPECT_EQ(calls({0x83, 5, 0, 1, 7, 0}, 2.5f),
              "SetVertexShaderConstantB 5 1\nSetVertexShaderConstantF 7 2.5 0 0 1\n");
    EXPECT_EQ(calls({2, 3, 0}, -3), "SetVertexShaderConstantI 3 -3 0 0 1\n");
    // 2^24 + 1 has no exact float, so this fails if the integer passes through one.
    EXPECT_EQ(calls({2, 3, 0}, 16777217), "SetVertexShaderConstantI 3 16777217 0 0 1\n");
    // A damaged list asks for more columns than there are, or ends in the middle.
    EXPECT_EQ(calls({1, 10, 0, 200}, CMatrix{{{1, 2, 3}, {4, 5, 6}, {7, 8, 9}, {10, 11, 12}}}),
              "SetVertexShaderConstantF 10 1 4 7 10 2 5 8 11 3 6 9 12\n");
    // Bytes that are missing read as 0: the register becomes 4, and the entry that the top bit
    // promised ends the list.
    EXPECT_EQ(calls({0x81, 4}, true), "SetVertexShaderConstantF 4 1 0 0 1\n");
}

TEST(RegisterLists, AreWrittenForWhatTheCompilerFound) {
    using Constant = CShaderCompiler::Constant;
    const Constant value[] = {{D3DXRS_BOOL, D3DXPT_BOOL, 5, 1}, {D3DXRS_FLOAT4, D3DXPT_BOOL, 7, 1}};
    const Constant matrix[] = {{D3DXRS_FLOAT4, D3DXPT_FLOAT, 256, 3}};
    const Constant textures[] = {{D3DXRS_SAMPLER, D3DXPT_SAMPLER2D, 0, 1}, {D3DXRS_SAMPLER, D3DXPT_SAMPLER2D, 2, 1}};
    CByteBuffer program;
    writeRegisterList(program, value);
    writeRegisterList(program, {});
    writeMatrixRegisterList(program, matrix);
    writeSamplerList(program, textures);
    writeSamplerList(program, {});
    // Samplers are stored plus one, so 0 and 2 become 0x81 and 3, and 0 stays free for an empty
    // list. Register 256 is the pair 0, 1.
    const char expected[] = {'\x83', 5, 0, 1, 7, 0, 0, 1, 0, 1, 3, '\x81', 3, 0};
    EXPECT_EQ(program.bytes, std::string(expected, sizeof expected));
}

TEST(RegisterLists, NameSamplers) {
    TestDevice device;
    InternalResources internals(device);
    const uint8_t bytes[] = {0x81, 0x03, 0, 0xFE, 0xFF, 0xFF, 0, 0, 0};
    RegisterListReader list(bytes);
    setTextureOnSamplers(*device.device(), list, internals.white());
    ComPtr<IDirect3DBaseTexture9> bound;
    for (const DWORD sampler : {0, 2}) {
        device.device()->GetTexture(sampler, bound.put());
        EXPECT_EQ(bound.get(), internals.white()) << sampler;
    }
    EXPECT_EQ(list.readListByte(), 0);
    // Counts below 255 take one byte; 0xFF announces four more, low byte first.
    EXPECT_EQ(list.readListCount(), 254u);
    EXPECT_EQ(list.readListCount(), 255u);
}

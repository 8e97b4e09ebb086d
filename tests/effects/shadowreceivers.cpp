/*
 * Tests how shadows are grouped for a receiver, divided into passes, turned into shader code and
 * drawn. Shadows with the same pair of maps share a batch, and a ShadowPass lists runs of shadows
 * out of those batches. The generated code has functions but no entry points, which writeShaders
 * adds. The last test takes a receiver through to the device and compares the picture with a
 * computed one.
 */
#include "effects/shadowreceivershader.h"
#include "effects/smalltarget.h"
#include "foundation/bytebuffer.h"
#include "picture.h"
#include "shaders/registerlist.h"
#include "shaders/shadercompiler.h"
#include "testrooms.h"

using namespace renderer;

namespace {

struct ReceiverShaders {
    std::string vertex, pixel;
};

// Both shaders get the same text of interpolators, so that what SetSGCoords writes is what
// CalculateShadow reads. The position goes through unchanged, so vertices have to be given in clip
// space.
ReceiverShaders writeShaders(const ShadowPass& pass) {
    const ShadowReceiverCode code = writeShadowReceiverCode(pass, 0);
    return {.vertex = "struct VSSG_OUTPUT {\n" + code.interpolators +
                      "};\nstruct VS_OUTPUT {\nfloat4 Position: POSITION;\nVSSG_OUTPUT SGOutput;\n};\n" + code.vertex +
                      "VS_OUTPUT main(float4 Position: POSITION) {\nVS_OUTPUT result;\nresult.Position = Position;\n"
                      "SetSGCoords(Position, result.SGOutput);\nreturn result;\n}\n",
            .pixel = "struct PS_INPUT {\n" + code.interpolators + "};\n" + code.pixel +
                     "half4 main(PS_INPUT inp): COLOR {\nreturn CalculateShadow(inp);\n}\n"};
}

}  // namespace

TEST(ShadowReceivers, AreNamedByTheShadowsOfTheirBatches) {
    TestRooms rooms;
    IDirect3DTexture9* const black = rooms.core.internals().black();
    IDirect3DTexture9* const white = rooms.core.internals().white();
    const ShadowBatch one = {black, black}, three = {black, white}, twelve = {white, white};
    CShadowReceiverGroup receiver;
    EXPECT_EQ(receiver.key(), "");
    receiver.addGroup(one, {});
    EXPECT_EQ(receiver.key(), "1");
    for (int i = 0; i < 3; ++i) receiver.addGroup(three, {});
    for (int i = 0; i < 12; ++i) receiver.addGroup(twelve, {});
    // Twelve, three and one take one character each, twelve being the letter c. Adding a pair
    // again has enlarged its batch and made no new one.
    EXPECT_EQ(receiver.key(), "c.3.1");
    EXPECT_EQ(receiver.batches()[1].maps, three);
    receiver.clear();
    EXPECT_EQ(receiver.key(), "");
    EXPECT_TRUE(receiver.isEmpty());
}

TEST(ShadowReceivers, AreDrawnInAsManyPassesAsNeeded) {
    const uint32_t counts[] = {7, 3, 1};
    // An entry is batch, first shadow and count. With 6 to a pass, batch 0 is cut after six
    // shadows, and its last one shares the second pass with the 3 and 1 of the others, 5 in all.
    EXPECT_EQ(divideShadows(counts, 6), (std::vector<ShadowPass>{{{0, 0, 6}}, {{0, 6, 1}, {1, 0, 3}, {2, 0, 1}}}));
    EXPECT_EQ(divideShadows(counts, 11), (std::vector<ShadowPass>{{{0, 0, 7}, {1, 0, 3}, {2, 0, 1}}}));
    EXPECT_TRUE(divideShadows({}, 6).empty());
}

TEST(ShadowReceivers, FitTheirShadowsIntoOnePass) {
    TestRooms rooms;
    CShaderCompiler compiler(rooms.core, rooms.host.vfs);
    struct Case {
        const char* profile;
        ShadowPass pass;
    };
    const Case cases[] = {{"ps_2_0", {{0, 0, 6}}},
                          {"ps_2_a", {{0, 0, 8}}},
                          {"ps_2_b", {{0, 0, 8}}},
                          {"ps_3_0", {{0, 0, 4}, {1, 0, 2}, {2, 0, 1}, {3, 0, 1}}}};
    for (const auto& [profile, pass] : cases)
        EXPECT_TRUE(compiler.tryCompile(writeShaders(pass).pixel, profile)) << profile;
}

TEST(ShadowReceivers, ReadTheirMapsSmoothly) {
    TestRooms rooms;
    IDirect3DTexture9* const black = rooms.core.internals().black();
    CShadowReceiverGroup receiver;
    receiver.addGroup({black, black}, {});
    const auto filter = [&](DWORD sampler) {
        DWORD value = 0;
        rooms.core.device()->GetSamplerState(sampler, D3DSAMP_MAGFILTER, &value);
        return value;
    };
    // Set to something other than linear, so that a change to this sampler would show.
    rooms.core.device()->SetSamplerState(2, D3DSAMP_MAGFILTER, D3DTEXF_POINT);
    // Neither sampler 0 nor sampler 1 has been set here, so one value serves for both.
    const DWORD before = filter(0);
    {
        // The two maps of the batch use samplers 0 and 1. Their filters last as long as this
        // object, and the end of the block sets them back.
        const ScopedShadowFilters filters(rooms.core, receiver);
        EXPECT_EQ(std::pair(filter(0), filter(1)), std::pair(DWORD{D3DTEXF_LINEAR}, DWORD{D3DTEXF_LINEAR}));
        EXPECT_EQ(filter(2), DWORD{D3DTEXF_POINT}) << "not a map of this receiver";
    }
    EXPECT_EQ(filter(1), before);
}

// The whole way, from the records of two casters to the darkness on the screen. The shadow grows deeper from left to
// right: it begins at the middle, is full for an eighth of the way and fades over a quarter. Only the upper half of the
// map has something that casts it.
TEST(ShadowReceivers, LieBehindTheirCasters) {
    TestRooms rooms({.configuration = TestRooms::drawing});
    IDirect3DDevice9& device = *rooms.core.device();

    const auto createMap = [&](D3DCOLOR upper, D3DCOLOR lower) {
        ComPtr<IDirect3DTexture9> map;
        device.CreateTexture(4, 4, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, map.put(), nullptr);
        D3DLOCKED_RECT locked;
        map->LockRect(0, &locked, nullptr, 0);
        for (int y = 0; y < 4; ++y) {
            // Rows are Pitch bytes apart, which may be more than the 16 that four pixels fill.
            auto* row = reinterpret_cast<D3DCOLOR*>(static_cast<char*>(locked.pBits) + y * locked.Pitch);
            std::fill_n(row, 4, y < 2 ? upper : lower);
        }
        map->UnlockRect(0);
        return map;
    };
    const auto front = createMap(0xFF808080, 0xFFFFFFFF), back = createMap(0xFFFFFFFF, 0xFFFFFFFF);
    // With half a unit of depth for a unit along x, depth runs from 0 at the left border to 1 at
    // the right. Lengths are scaled alike: 0.25 becomes an eighth of the way and 0.5 a quarter.
    const ShadowGroup shadow = {.frame = {.origin = {-1, 0, 0},  // the left border
                                          .xAxis = {0, 0, 1},
                                          .yAxis = {0, 1, 0},
                                          .depthAxis = {0.5f, 0, 0},  // two units deep
                                          .volume = {}},
                                .firstRegion = {0, 0, 1, 1},
                                .secondRegion = {0, 0, 1, 1},
                                .solidLength = 0.25f,
                                .fadeLength = 0.5f,
                                .intensity = 0.5f,
                                .depthBias = 0};
    CShadowReceiverGroup receiver;
    receiver.addGroup({front.get(), back.get()}, shadow);
    receiver.addGroup({back.get(), back.get()}, shadow);  // nothing casts this one
    // The maps are those of the first, so it joins batch 0, and two shadows of half intensity make
    // full darkness.
    receiver.addGroup({front.get(), back.get()}, shadow);

    const ShadowPass pass = {{0, 0, 2}, {1, 0, 1}};
    const auto [vertexText, pixelText] = writeShaders(pass);
    // Two compilers, as the results of both are needed together below.
    CShaderCompiler vertexCompiler(rooms.core, rooms.host.vfs), pixelCompiler(rooms.core, rooms.host.vfs);
    vertexCompiler.compileOrThrow(vertexText, "vs_2_0");
    pixelCompiler.compileOrThrow(pixelText, "ps_2_0");
    CByteBuffer program;
    writeShadowProgram(program, pass, vertexCompiler, pixelCompiler);
    ComPtr<IDirect3DVertexShader9> vertexShader;
    ComPtr<IDirect3DPixelShader9> pixelShader;
    device.CreateVertexShader(vertexCompiler.code().data(), vertexShader.put());
    device.CreatePixelShader(pixelCompiler.code().data(), pixelShader.put());

    const ComPtr<IDirect3DSurface9> surface = setSmallTarget(device);
    device.BeginScene();
    device.SetVertexShader(vertexShader.get());
    device.SetPixelShader(pixelShader.get());
    // Two batches with two maps each use four samplers. Without smoothing, the edge between the
    // halves of the map stays sharp at row 24.
    for (DWORD sampler = 0; sampler < 4; ++sampler) {
        for (const auto filter : {D3DSAMP_MINFILTER, D3DSAMP_MAGFILTER})
            device.SetSamplerState(sampler, filter, D3DTEXF_POINT);
    }
    RegisterListReader reader(program.bytes);
    setShadowConstants(device, reader, receiver, {});
    EXPECT_TRUE(reader.atEnd());
    const CVector3 corners[] = {{-1, -1, 0}, {-1, 1, 0}, {1, -1, 0}, {1, 1, 0}};
    device.SetFVF(D3DFVF_XYZ);
    device.DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, corners, sizeof(CVector3));
    device.EndScene();

    const Picture expected = computePicture(64, 48, [](int x, int y) -> D3DCOLOR {
        // Direct3D 9 has pixel centres at whole coordinates, so no half is added to x. Column 40
        // is still fully dark, column 48 about half, and column 56 has just 2 of 255 left.
        const float behind = static_cast<float>(x) / 64 - 128 / 255.0f;
        const float dark = y < 24 && behind > 0 ? std::clamp(1.5f - behind * 4, 0.0f, 1.0f) : 0;  // half, twice
        return static_cast<D3DCOLOR>(dark * 255 + 0.5f) * 0x01010101u;
    });
    EXPECT_TRUE(matches(takePicture(surface.get()), expected, {.difference = 3}));
}

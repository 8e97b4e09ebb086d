// What reaches the shaders: vertices of all kinds, constants and interpolated values.

#include "platform/device/drawing.h"

namespace {

// Draws with small shaders given as assembly text, reads the target back and compares its pixels
// with colours worked out beforehand. The fixture prepares the device with an identity transform,
// depth testing off and a texture of one colour, and the tests build on that state. A test binds
// shaders, constants and vertex streams, draws through a helper or with its own vertices, and then
// looks at the middle pixel or the whole picture. Where many draws come before a single read, the
// picture shows whether each draw kept the data that was current when it was issued.
constexpr D3DCOLOR black = 0xFF000000;

// One dp4 for each row of the matrix in c0 to c3. The text ends with a line break so that further
// instructions can be appended directly, and it needs the position declared as v0.
const std::string transform = "dp4 oPos.x, v0, c0\ndp4 oPos.y, v0, c1\ndp4 oPos.z, v0, c2\ndp4 oPos.w, v0, c3\n";

class DeviceShaders : public DeviceDrawing {
protected:
    DeviceShaders() {
        // Fills c0 to c3, so positions pass through the transform unchanged and the tests can give
        // them in clip space. Constants of a test's own therefore start at c4.
        const float identity[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
        device->SetVertexShaderConstantF(0, identity[0], 4);
        device->SetRenderState(D3DRS_ZENABLE, FALSE);
        // With a single texel it does not matter which coordinates a draw brings: a sample gives
        // 0xFF4080C0. The temporary pointer lets go at the end of the statement, so later draws
        // rely on the reference that the device holds.
        device->SetTexture(0, makeTexture(1, 1, [](int, int) { return 0xFF4080C0; }).get());
    }

    // The target is 64 by 64 pixels unless a test binds another, which puts (32, 32) in the
    // middle.
    D3DCOLOR centre() { return colorAt(targetPicture(), 32, 32); }
};

// Compares channel by channel, because a difference between the packed numbers would weigh red
// more than blue. One step of tolerance covers rounding: 0.5 * 255 is 127.5 and may arrive as 0x7F
// or 0x80.
void expectNear(D3DCOLOR color, D3DCOLOR expected, std::string_view what) {
    for (const int shift : {0, 8, 16, 24}) {
        EXPECT_NEAR(static_cast<int>(color >> shift & 0xFF), static_cast<int>(expected >> shift & 0xFF), 1) << what;
    }
}

}  // namespace

// The shaders that every renderer brings along, in all their versions.
TEST_F(DeviceShaders, RunInAllTheirVersions) {
    // Halves the texture's colour in the shaders that multiply by c0: 0x40, 0x80 and 0xC0 become
    // 0x20, 0x40 and 0x60, while the 1 in the last place leaves alpha alone.
    const float half[] = {0.5f, 0.5f, 0.5f, 1};
    device->SetPixelShaderConstantF(0, half, 1);
    const struct {
        const char* assembly;
        D3DCOLOR color;
    } pixelShaders[] = {
        {"ps_2_0\nmov r0, c0\nmov oC0, r0\n", 0xFF808080},
        {"ps_1_1\ntex t0\nmov r0, t0\n", 0xFF4080C0},
        {"ps_1_1\ntex t0\nmul r0, t0, c0\n", 0xFF204060},
        {"ps_2_0\ndcl t0.xy\ndcl_2d s0\ntexld r0, t0, s0\nmov oC0, r0\n", 0xFF4080C0},
        {"ps_2_0\ndcl t0.xy\ndcl_2d s0\ntexld r0, t0, s0\nmul_pp r0, r0, c0\nmov oC0, r0\n", 0xFF204060},
        {"ps_3_0\ndcl_texcoord v0.xy\ndcl_2d s0\ntexld oC0, v0, s0\n", 0xFF4080C0},
    };
    for (const auto& one : pixelShaders) {
        device->SetPixelShader(pixelShader(one.assembly).get());
        cover();
        expectNear(centre(), one.color, one.assembly);
    }

    // Lit from the front, with a diffuse shader behind: ambient and light add up.
    struct Vertex {
        float position[3], normal[3];
    };
    // One triangle covers the whole view: its long side runs along x + y = 2 and just touches the
    // corner (1, 1). The normals point towards the eye, along negative z.
    const Vertex triangle[] = {{{-1, 3, 0.5f}, {0, 0, -1}}, {{3, -1, 0.5f}, {0, 0, -1}}, {{-1, -1, 0.5f}, {0, 0, -1}}};
    // Goes to c4 to c6 as ambient colour, diffuse colour and light direction. The shader negates
    // the direction, so the dot product with the normal is 1, and red becomes 0.25 + 0.5 * 1 =
    // 0.75, or 0xBF. Green is 0 + 1 and blue stays 0.
    const float light[3][4] = {{0.25f, 0, 0, 1}, {0.5f, 1, 0, 0}, {0, 0, 1, 0}};
    device->SetVertexShaderConstantF(4, light[0], 3);
    // The max with c7 keeps faces turned away from the light from subtracting any. The ambient
    // colour is copied to r1 first because a vs_1_1 instruction can read only one constant
    // register, and mad already reads c5.
    device->SetVertexShader(
        vertexShader("vs_1_1\ndcl_position v0\ndcl_normal v1\ndef c7, 0, 0, 0, 0\n" + transform +
                     "dp3 r0.x, v1, -c6\nmax r0.x, r0.x, c7.x\nmov r1, c4\nmad oT0.xyz, c5, r0.x, r1\n")
            .get());
    device->SetPixelShader(pixelShader("ps_2_0\ndcl t0\nmov r0, t0\nmov oC0, r0\n").get());
    // The format puts the three floats of the normal directly behind the position, which is the
    // layout of Vertex.
    device->SetFVF(D3DFVF_XYZ | D3DFVF_NORMAL);
    device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, triangle, sizeof(Vertex));
    expectNear(centre(), 0xFFBFFF00, "lit");
}

// Each element arrives as its type says, from a stream of its own.
TEST_F(DeviceShaders, ReadVerticesOfAllTypes) {
    const float corners[][3] = {{-1, 3, 0}, {3, -1, 0}, {-1, -1, 0}};
    ComPtr<IDirect3DVertexBuffer9> positions;
    device->CreateVertexBuffer(sizeof corners, 0, 0, D3DPOOL_MANAGED, positions.put(), nullptr);
    // Shared by this lock and those in the loop below, and valid only between a Lock and its
    // Unlock.
    void* data;
    positions->Lock(0, 0, &data, 0);
    std::memcpy(data, corners, sizeof corners);
    positions->Unlock();
    device->SetStreamSource(0, positions.get(), 0, sizeof corners[0]);
    device->SetPixelShader(pixelShader("ps_2_0\ndcl t0\nmov oC0, t0\n").get());
    // The semantic texcoord3, not the register number, ties v1 to the element with usage index 3
    // in the declaration below. Multiplying by c4 brings types that are not normalized into the
    // range of a colour.
    const auto vertex = vertexShader("vs_2_0\ndcl_position v0\ndcl_texcoord3 v1\n" + transform + "mul oT0, v1, c4\n");
    device->SetVertexShader(vertex.get());

    // Bytes are in memory order, low byte first. For SHORT2, {0, 1, 128, 0} reads as 256 and 128,
    // and the scales 1/512 and 1/256 turn both into 0.5, or 0x80. The half floats 0x3800 and
    // 0x3C00 are 0.5 and 1. Components that a type lacks are filled up with 0, 0, 1, hence the
    // blue of 0 in the short types.
    const struct {
        D3DDECLTYPE type;
        std::vector<uint8_t> bytes;
        float scale[4];
        D3DCOLOR color;
    } cases[] = {
        {D3DDECLTYPE_D3DCOLOR, {0x10, 0x20, 0x30, 0x40}, {1, 1, 1, 1}, 0xFF302010},  // blue comes first
        {D3DDECLTYPE_UBYTE4, {51, 102, 153, 255}, {1 / 255.f, 1 / 255.f, 1 / 255.f, 1}, 0xFF336699},
        {D3DDECLTYPE_UBYTE4N, {0x10, 0x20, 0x30, 0x40}, {1, 1, 1, 1}, 0xFF102030},
        {D3DDECLTYPE_SHORT2, {0, 1, 128, 0}, {1 / 512.f, 1 / 256.f, 1, 1}, 0xFF808000},
        {D3DDECLTYPE_SHORT2N, {0xFF, 0x3F, 0xFF, 0x7F}, {1, 1, 1, 1}, 0xFF80FF00},
        {D3DDECLTYPE_FLOAT16_2, {0x00, 0x38, 0x00, 0x3C}, {1, 1, 1, 1}, 0xFF80FF00},
        {D3DDECLTYPE_FLOAT1, {0, 0, 0, 0x3F}, {1, 1, 1, 1}, 0xFF800000},
    };
    for (const auto& one : cases) {
        ComPtr<IDirect3DVertexBuffer9> values;
        device->CreateVertexBuffer(64, D3DUSAGE_DYNAMIC | D3DUSAGE_WRITEONLY, 0, D3DPOOL_DEFAULT, values.put(),
                                   nullptr);
        values->Lock(0, 0, &data, D3DLOCK_DISCARD);
        // The 8 bytes in front are the stream offset of 4 plus the element offset of 4, and
        // vertices follow 8 bytes apart. A mistake in either offset or in the stride would fetch
        // other bytes. All three vertices get the same value, so interpolation leaves it constant.
        for (int i = 0; i < 3; ++i) std::ranges::copy(one.bytes, static_cast<uint8_t*>(data) + 8 + i * 8);
        values->Unlock();
        // Stream 15 is the last of the sixteen that Direct3D 9 has, and streams 1 to 14 stay out
        // of use between the two.
        const D3DVERTEXELEMENT9 elements[] = {{0, 0, D3DDECLTYPE_FLOAT3, 0, D3DDECLUSAGE_POSITION, 0},
                                              {15, 4, one.type, 0, D3DDECLUSAGE_TEXCOORD, 3},
                                              D3DDECL_END()};
        ComPtr<IDirect3DVertexDeclaration9> declaration;
        ASSERT_EQ(device->CreateVertexDeclaration(elements, declaration.put()), D3D_OK);
        device->SetVertexDeclaration(declaration.get());
        device->SetStreamSource(15, values.get(), 4, 8);
        device->SetVertexShaderConstantF(4, one.scale, 1);
        EXPECT_EQ(device->DrawPrimitive(D3DPT_TRIANGLELIST, 0, 1), D3D_OK);
        expectNear(centre(), one.color, "type " + std::to_string(one.type));
    }
}

TEST_F(DeviceShaders, AreBypassedByVerticesInPixels) {
    // This shader would put the position into the colour, so if it ran for vertices already in
    // pixels, the result would differ from the colour passed to cover.
    device->SetVertexShader(vertexShader("vs_1_1\ndcl_position v0\nmov oPos, v0\nmov oD0, v0\n").get());
    device->SetPixelShader(pixelShader("ps_2_0\ndcl v0\ndcl t1\nadd r0, v0, t1\nmov oC0, r0\n").get());
    // The second set of coordinates is not there, which reads as 0, 0, 0, 1.
    cover(0x00306090);
    EXPECT_EQ(centre(), 0xFF306090u);
    // Without a colour the vertices are white.
    device->SetPixelShader(pixelShader("ps_2_0\ndcl v0\nmov oC0, v0\n").get());
    // In pixels, the long side runs along x + y = 199, well beyond the far corner of the target.
    const float corners[][4] = {{-1, -1, 0, 1}, {200, -1, 0, 1}, {-1, 200, 0, 1}};
    device->SetFVF(D3DFVF_XYZRHW);
    device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, corners, sizeof corners[0]);
    EXPECT_EQ(centre(), 0xFFFFFFFFu);
}

// Direct3D would light such vertices itself, which nobody here asks for.
TEST_F(DeviceShaders, AreNeededForVerticesInSpace) {
    // Gives the target a known colour, so that the refused draw can be seen to have left it alone.
    cover(0xFF306090);
    const float corners[][3] = {{-1, 3, 0.5f}, {3, -1, 0.5f}, {-1, -1, 0.5f}};
    device->SetFVF(D3DFVF_XYZ);
    device->SetVertexShader(nullptr);
    EXPECT_EQ(device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, corners, sizeof corners[0]), D3DERR_INVALIDCALL);
    EXPECT_EQ(centre(), 0xFF306090u);
    // Writes no colour, and the pixels are then expected to be white, as with vertices that lack
    // one.
    device->SetVertexShader(vertexShader("vs_1_1\ndcl_position v0\nmov oPos, v0\n").get());
    EXPECT_EQ(device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, corners, sizeof corners[0]), D3D_OK);
    EXPECT_EQ(centre(), 0xFFFFFFFFu);
}

// The pixel shader stays the same in both cases, so a difference can come only from the version of
// the vertex shader.
TEST_F(DeviceShaders, ClampColoursBeforeVersion3) {
    const float corners[][3] = {{-1, 3, 0}, {3, -1, 0}, {-1, -1, 0}};
    // A quarter of this shows whether clamping came before the multiplication. Clamped first, red
    // is 1 * 0.25, or 0x40; unclamped it is 2 * 0.25, or 0x80. Without the factor both would end
    // at 0xFF. The negative green comes out as 0 either way.
    const float bright[] = {2, -1, 0.5f, 1};
    device->SetVertexShaderConstantF(4, bright, 1);
    device->SetPixelShader(pixelShader("ps_3_0\ndef c0, 0.25, 0.25, 0.25, 1\ndcl_color v0\nmul oC0, v0, c0\n").get());
    device->SetFVF(D3DFVF_XYZ);
    const struct {
        std::string assembly;
        D3DCOLOR color;
    } cases[] = {
        {"vs_2_0\ndcl_position v0\nmov oPos, v0\nmov oD0, c4\n", 0xFF400020},
        {"vs_3_0\ndcl_position v0\ndcl_position o0\ndcl_color o1\nmov o0, v0\nmov o1, c4\n", 0xFF800020},
    };
    for (const auto& one : cases) {
        device->SetVertexShader(vertexShader(one.assembly).get());
        device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, corners, sizeof corners[0]);
        expectNear(centre(), one.color, one.assembly);
    }
}

// A graphics card finds them at a new place for each draw, and at the first one again behind the last.
TEST_F(DeviceShaders, FindTheConstantsOfTheirDraw) {
    devicehooks::assumeCard(true);
    // Replaces the fixture's device, so nothing the constructors set applies here, and target and
    // shader are bound anew.
    device = makeDevice(D3DDEVTYPE_HAL);
    drawInto(makeTarget(128, 128));
    device->SetPixelShader(pixelShader("ps_3_0\nmov oC0, c0\n").get());
    for (int y = 0; y < 128; ++y) {
        for (int x = 0; x < 128; ++x) {
            // Each of the 16384 pixels is a draw with a constant of its own. A draw that found the
            // constant of another would leave a wrong pixel in the final comparison.
            const D3DCOLOR color = noise(x, y);
            float constant[4];
            // The packed colour is ARGB and the register RGBA: the shifts are 16, 8 and 0 for red,
            // green and blue, and 24 for alpha.
            for (int i = 0; i < 4; ++i)
                constant[i] = static_cast<float>(color >> (i == 3 ? 24 : 16 - 8 * i) & 0xFF) / 255;
            device->SetPixelShaderConstantF(0, constant, 1);
            const auto left = static_cast<float>(x), top = static_cast<float>(y);
            drawRectangle(left, top, left + 1, top + 1);
        }
    }
    EXPECT_TRUE(matches(targetPicture(), computePicture(128, 128, noise)));
}

// Constants survive a change of shader, also those beyond what the shader before could read.
TEST_F(DeviceShaders, KeepTheirConstants) {
    float all[224][4];
    // Register i holds i / 255, so the byte read from the target is the number of the register
    // that the shader read. This works because 223, the last index, still fits into a byte.
    for (int i = 0; i < 224; ++i) std::ranges::fill(all[i], static_cast<float>(i) / 255);
    device->SetPixelShaderConstantF(0, all[0], 224);
    // Low and high registers alternate, so a shader often needs constants far beyond the one its
    // predecessor used.
    for (const int index : {1, 200, 5, 223, 30}) {
        const std::string text = "ps_3_0\nmov oC0, c" + std::to_string(index) + "\n";
        device->SetPixelShader(pixelShader(text).get());
        cover();
        EXPECT_EQ(static_cast<int>(centre() & 0xFF), index);
        const float changed[] = {0, 0, 1, 1};
        // A change to c2, which none of these shaders read, must not disturb the others. The last
        // round writes c30 instead, which the bound shader does read, so the next draw has to show
        // 0xFF in blue without a change of shader.
        device->SetPixelShaderConstantF(index == 30 ? 30 : 2, changed, 1);
    }
    cover();
    EXPECT_EQ(centre() & 0xFF, 0xFFu);
}

// Indices that lead out of the vertices, as damaged files have them, draw nonsense but do no harm.
TEST_F(DeviceShaders, OutliveWrongIndices) {
    ComPtr<IDirect3DVertexBuffer9> vertices;
    ComPtr<IDirect3DIndexBuffer9> indices;
    // Room for three vertices of 12 bytes. Their contents do not matter, since the picture is
    // cleared before it is checked.
    device->CreateVertexBuffer(36, 0, 0, D3DPOOL_MANAGED, vertices.put(), nullptr);
    device->CreateIndexBuffer(12, 0, D3DFMT_INDEX32, D3DPOOL_MANAGED, indices.put(), nullptr);
    void* data;
    indices->Lock(0, 0, &data, 0);
    // Only the first index lies inside the buffer. Multiplied by the stride of 12, the other two
    // no longer fit into 32 bits.
    const uint32_t wrong[] = {0, 0x7FFFFFFF, 0xFFFFFFF0};
    std::memcpy(data, wrong, sizeof wrong);
    indices->Unlock();
    device->SetVertexShader(vertexShader("vs_1_1\ndcl_position v0\nmov oPos, v0\n").get());
    device->SetFVF(D3DFVF_XYZ);
    device->SetStreamSource(0, vertices.get(), 0, 12);
    device->SetIndices(indices.get());
    EXPECT_EQ(device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, 3, 0, 1), D3D_OK);
    // Starting at index 1, a triangle needs indices 1 to 3, but the buffer ends at 2. Running out
    // of indices is refused, unlike an index or a first vertex that points too far.
    EXPECT_EQ(device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, 3, 1, 1), D3DERR_INVALIDCALL);
    EXPECT_EQ(device->DrawPrimitive(D3DPT_TRIANGLELIST, 1000000, 1), D3D_OK);
    // Clearing and reading back shows that the device still works after these draws.
    device->Clear(0, nullptr, D3DCLEAR_TARGET, black, 1, 0);
    EXPECT_EQ(centre(), black);
}

// Sorted faces and pieces of text refill one buffer again and again, and each draw keeps what it was given.
TEST_F(DeviceShaders, KeepTheVerticesOfEachDraw) {
    struct Vertex {
        float x, y, z, rhw;
        D3DCOLOR color;
    };
    ComPtr<IDirect3DVertexBuffer9> vertices;
    // Holds exactly one column, so each round has to overwrite the vertices of the draw before.
    device->CreateVertexBuffer(4 * sizeof(Vertex), D3DUSAGE_DYNAMIC | D3DUSAGE_WRITEONLY, 0, D3DPOOL_DEFAULT,
                               vertices.put(), nullptr);
    device->SetFVF(D3DFVF_XYZRHW | D3DFVF_DIFFUSE);
    device->SetStreamSource(0, vertices.get(), 0, sizeof(Vertex));
    device->SetPixelShader(pixelShader("ps_2_0\ndcl v0\nmov oC0, v0\n").get());
    for (int i = 0; i < 64; ++i) {
        void* data;
        ASSERT_EQ(vertices->Lock(0, 0, &data, D3DLOCK_DISCARD), D3D_OK);
        // Pixel centres lie at whole coordinates in Direct3D 9, so column i reaches from i - 0.5
        // to i + 0.5 and covers just the centres at x = i.
        const float left = static_cast<float>(i) - 0.5f, right = left + 1;
        const D3DCOLOR color = noise(i, 0) | 0xFF000000;
        const Vertex column[] = {
            {left, -1, 0, 1, color}, {right, -1, 0, 1, color}, {left, 64, 0, 1, color}, {right, 64, 0, 1, color}};
        std::memcpy(data, column, sizeof column);
        vertices->Unlock();
        device->DrawPrimitive(D3DPT_TRIANGLESTRIP, 0, 2);
    }
    // Read only after all 64 draws, so a column drawn late with newer vertices would be missing or
    // have the wrong colour.
    EXPECT_TRUE(matches(targetPicture(), computePicture(64, 64, [](int x, int) { return noise(x, 0) | 0xFF000000; })));
}

TEST_F(DeviceShaders, BelongToOneDeviceOfSeveral) {
    const auto other = makeDevice(D3DDEVTYPE_HAL);
    device->SetPixelShader(pixelShader("ps_2_0\ndef c0, 1, 0, 0, 1\nmov oC0, c0\n").get());
    // Comes between setting the shader on one device and drawing with it, so the draw must find
    // its own device's state and target again.
    other->Clear(0, nullptr, D3DCLEAR_TARGET, 0xFF0000FF, 1, 0);
    cover();
    ComPtr<IDirect3DSurface9> target;
    other->GetRenderTarget(0, target.put());
    EXPECT_EQ(colorAt(takePicture(target.get()), 32, 32), 0xFF0000FFu);
    EXPECT_EQ(centre(), 0xFFFF0000u);
}

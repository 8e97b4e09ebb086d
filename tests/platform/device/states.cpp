// States that decide where and how often something is drawn.

#include "platform/device/drawing.h"

#include <bit>

namespace {

// Sets render, sampler and viewport states, draws simple shapes and compares the target with a
// computed picture or with single pixels. The fixture starts from a black target, depth 1 and
// stencil 0, with a pixel shader that passes the vertex colour on. Most tests run through a table
// of cases on one device, so states carry over from one case to the next and each round has to set
// all those its table varies. The first test counts OpenGL calls instead of looking at pixels.
constexpr D3DCOLOR black = 0xFF000000, white = 0xFFFFFFFF;

constexpr std::string_view vertexColor = "ps_2_0\ndcl v0\nmov oC0, v0\n";
constexpr std::string_view textured = "ps_2_0\ndcl t0.xy\ndcl_2d s0\ntexld r0, t0, s0\nmov oC0, r0\n";

class DeviceStates : public DeviceDrawing {
protected:
    DeviceStates() {
        device->SetPixelShader(pixelShader(vertexColor).get());
        // Depth 1 is the farthest value, so a first draw with a less-or-equal test passes at any
        // depth in range.
        device->Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, black, 1, 0);
    }

    // White where the rectangle says, black elsewhere.
    static Picture whiteIn(int left, int top, int right, int bottom) {
        return computePicture(
            64, 64, [=](int x, int y) { return x >= left && x < right && y >= top && y < bottom ? white : black; });
    }
};

}  // namespace

TEST_F(DeviceStates, CostNothingWhenTheyAreSetAlready) {
    const auto texture = makeTexture(4, 4, noise);
    const auto vertex = vertexShader("vs_1_1\ndcl_position v0\nadd oPos, v0, c1\n");
    const auto pixel = pixelShader(textured);
    const float constants[2][4] = {{1, 2, 3, 4}, {5, 6, 7, 8}};
    ComPtr<IDirect3DVertexBuffer9> vertices;
    device->CreateVertexBuffer(1200, 0, 0, D3DPOOL_MANAGED, vertices.put(), nullptr);
    // Sets everything anew before its one draw, as a renderer does that does not track what is
    // bound already.
    const auto draw = [&] {
        device->SetVertexShader(vertex.get());
        device->SetPixelShader(pixel.get());
        device->SetVertexShaderConstantF(0, constants[0], 2);
        device->SetTexture(0, texture.get());
        device->SetFVF(D3DFVF_XYZ);
        device->SetStreamSource(0, vertices.get(), 0, 12);
        device->SetRenderState(D3DRS_ALPHABLENDENABLE, TRUE);
        device->SetRenderState(D3DRS_SRCBLEND, D3DBLEND_SRCALPHA);
        device->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
        device->SetRenderState(D3DRS_STENCILENABLE, TRUE);
        device->SetSamplerState(0, D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP);
        device->DrawPrimitive(D3DPT_TRIANGLELIST, 0, 1);
    };
    draw();
    // Taking the count also resets it, so this drops the calls from setup and the first draw,
    // which really had to set the states.
    devicehooks::takeOpenGLCalls(device.get());
    draw();
    EXPECT_EQ(devicehooks::takeOpenGLCalls(device.get()), 1u);  // the draw
    // Also when it was something else in between.
    device->SetRenderState(D3DRS_ALPHABLENDENABLE, FALSE);
    device->SetSamplerState(0, D3DSAMP_ADDRESSU, D3DTADDRESS_WRAP);
    device->SetTexture(0, nullptr);
    device->SetPixelShader(nullptr);
    draw();
    EXPECT_EQ(devicehooks::takeOpenGLCalls(device.get()), 1u);
}

TEST_F(DeviceStates, RectanglesCutOffWhatIsDrawnAndCleared) {
    const RECT scissor{10, 20, 30, 25};
    device->SetScissorRect(&scissor);
    device->SetRenderState(D3DRS_SCISSORTESTENABLE, TRUE);
    cover();
    EXPECT_TRUE(matches(targetPicture(), whiteIn(10, 20, 30, 25)));
    // Only the scissor rectangle was white, so clearing inside it is enough to make the whole
    // picture black.
    device->Clear(0, nullptr, D3DCLEAR_TARGET, black, 1, 0);
    EXPECT_TRUE(matches(targetPicture(), whiteIn(0, 0, 0, 0)));

    // The scissor would otherwise go on cutting and hide the effect of the viewport.
    device->SetRenderState(D3DRS_SCISSORTESTENABLE, FALSE);
    // Position and size, not corners: this covers x from 40 to 56 and y from 8 to 40.
    const D3DVIEWPORT9 view{40, 8, 16, 32, 0, 1};
    device->SetViewport(&view);
    // Clear cuts each rectangle to the viewport. The first shrinks to x 40 to 48 and y 8 to 16,
    // the second to x 50 to 56 and y 30 to 40, as the expected picture below has them.
    const D3DRECT parts[] = {{0, 0, 48, 16}, {50, 30, 64, 64}};
    device->Clear(2, parts, D3DCLEAR_TARGET, white, 1, 0);
    EXPECT_TRUE(matches(targetPicture(), computePicture(64, 64, [](int x, int y) {
                            const bool first = x >= 40 && x < 48 && y >= 8 && y < 16;
                            const bool second = x >= 50 && x < 56 && y >= 30 && y < 40;
                            return first || second ? white : black;
                        })));
}

TEST_F(DeviceStates, CullByTheirTurnOnTheScreen) {
    const struct {
        D3DCULL mode;
        // Whether a rectangle of each turn is still visible. The modes name the turn that is
        // removed, so D3DCULL_CCW leaves the clockwise one.
        bool clockwise, other;
    } cases[] = {{D3DCULL_NONE, true, true}, {D3DCULL_CCW, true, false}, {D3DCULL_CW, false, true}};
    for (const auto& one : cases) {
        device->SetRenderState(D3DRS_CULLMODE, one.mode);
        device->Clear(0, nullptr, D3DCLEAR_TARGET, black, 1, 0);
        drawRectangle(0, 0, 32, 64);
        // Left and right are swapped, which mirrors the rectangle and reverses the turn of its
        // triangles. It fills the right half, so both can be checked in one picture.
        drawRectangle(64, 0, 32, 64);
        const Picture picture = targetPicture();
        EXPECT_EQ(colorAt(picture, 5, 5) == white, one.clockwise) << one.mode;
        EXPECT_EQ(colorAt(picture, 50, 5) == white, one.other) << one.mode;
    }
}

TEST_F(DeviceStates, DepthIsTestedWrittenAndBiased) {
    // With nothing written, the buffer keeps the cleared 1 and 0.6 still passes after 0.5. With
    // D3DCMP_GREATER neither draw exceeds 1, so both fail. A bias of -0.2 moves 0.6 to 0.4, in
    // front of the stored 0.5.
    const struct {
        const char* what;
        DWORD enabled, write, function;
        float bias, z;
        bool first, second;  // a draw at 0.5, and another at `z` behind it
    } cases[] = {
        {"nearer", TRUE, TRUE, D3DCMP_LESSEQUAL, 0, 0.4f, true, true},
        {"farther", TRUE, TRUE, D3DCMP_LESSEQUAL, 0, 0.6f, true, false},
        {"farther, nothing written", TRUE, FALSE, D3DCMP_LESSEQUAL, 0, 0.6f, true, true},
        {"no test", FALSE, TRUE, D3DCMP_LESSEQUAL, 0, 0.6f, true, true},
        {"greater", TRUE, TRUE, D3DCMP_GREATER, 0, 0.6f, false, false},
        {"biased towards the eye", TRUE, TRUE, D3DCMP_LESSEQUAL, -0.2f, 0.6f, true, true},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        device->Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, black, 1, 0);
        device->SetRenderState(D3DRS_ZENABLE, one.enabled);
        device->SetRenderState(D3DRS_ZWRITEENABLE, one.write);
        device->SetRenderState(D3DRS_ZFUNC, one.function);
        // The case before may have left its bias behind, and the first draw has to land at exactly
        // 0.5.
        device->SetRenderState(D3DRS_DEPTHBIAS, 0);
        cover(0xFFFF0000, 0.5f);
        // Has to be read before the second draw, which covers the same pixels.
        EXPECT_EQ(colorAt(targetPicture(), 9, 9) == 0xFFFF0000, one.first);
        // Render states are DWORDs, and this one expects the bits of a float. A plain conversion
        // would turn -0.2 into 0.
        device->SetRenderState(D3DRS_DEPTHBIAS, std::bit_cast<DWORD>(one.bias));
        cover(0xFF00FF00, one.z);
        EXPECT_EQ(colorAt(targetPicture(), 9, 9) == 0xFF00FF00, one.second);
    }
}

TEST_F(DeviceStates, LinesEndWhereTheyShould) {
    struct Point {
        float x, y, z, rhw;
        D3DCOLOR color;
    };
    const Point points[] = {{10, 5, 0, 1, white}, {20, 5, 0, 1, white}, {3, 10, 0, 1, white}, {3, 30, 0, 1, white}};
    device->SetFVF(D3DFVF_XYZRHW | D3DFVF_DIFFUSE);
    ASSERT_EQ(device->DrawPrimitiveUP(D3DPT_LINELIST, 2, points, sizeof(Point)), D3D_OK);
    // With `last` at 1 the end point belongs to the line: the first then has the 11 pixels from x
    // = 10 to 20, and with 0 it stops at 19. The start point is drawn either way.
    const auto lines = [](int last) {
        return computePicture(64, 64, [=](int x, int y) {
            const bool first = y == 5 && x >= 10 && x < 20 + last, second = x == 3 && y >= 10 && y < 30 + last;
            return first || second ? white : black;
        });
    };
    EXPECT_TRUE(matches(targetPicture(), lines(1)));
    device->Clear(0, nullptr, D3DCLEAR_TARGET, black, 1, 0);
    device->SetRenderState(D3DRS_LASTPIXEL, FALSE);
    device->DrawPrimitiveUP(D3DPT_LINELIST, 2, points, sizeof(Point));
    EXPECT_TRUE(matches(targetPicture(), lines(0)));

    device->Clear(0, nullptr, D3DCLEAR_TARGET, black, 1, 0);
    // Takes just the first of the points, which must fill exactly one pixel, although the last
    // pixel of lines is still switched off.
    device->DrawPrimitiveUP(D3DPT_POINTLIST, 1, points, sizeof(Point));
    EXPECT_TRUE(matches(targetPicture(), whiteIn(10, 5, 11, 6)));

    device->Clear(0, nullptr, D3DCLEAR_TARGET, black, 1, 0);
    device->SetRenderState(D3DRS_FILLMODE, D3DFILL_WIREFRAME);
    // The top edge is expected in pixel row 10. The second point checked, (20, 15), lies inside
    // and away from both diagonals, so the edge shared by the two triangles cannot touch it,
    // whichever way the rectangle is split.
    drawRectangle(10.5f, 10.5f, 50.5f, 50.5f);
    const Picture frame = targetPicture();
    EXPECT_EQ(colorAt(frame, 30, 10), white);
    EXPECT_EQ(colorAt(frame, 20, 15), black);
}

// Four texels in a row, read from left of the texture to right of it.
TEST_F(DeviceStates, SamplersReadAsTold) {
    constexpr D3DCOLOR a = 0xFF202020, b = 0xFF404040, c = 0xFF808080, d = 0xFFC0C0C0, border = 0xFF123456;
    const D3DCOLOR texels[] = {a, b, c, d};
    const auto texture = makeTexture(4, 1, [&](int x, int) { return texels[x]; });
    device->SetTexture(0, texture.get());
    // Computes u * 3 - 1, which stretches 0 to 1 into -1 to 2, one texture width to either side.
    // The other coordinate stays as it is.
    device->SetPixelShader(pixelShader("ps_2_0\ndef c0, 3, 1, 0, 0\ndef c1, -1, 0, 0, 0\ndcl t0.xy\ndcl_2d s0\n"
                                       "mad r0, t0, c0, c1\ntexld r0, r0, s0\nmov oC0, r0\n")
                               .get());
    // Twelve pixels for three widths of four texels, so each pixel meets the middle of a texel.
    // Pixel 0 has u = 0.5 / 12 and reads at -0.875, which wraps to 0.125, the middle of the first
    // texel.
    const auto target = makeTarget(12, 1);
    device->SetDepthStencilSurface(nullptr);
    drawInto(target);
    device->SetSamplerState(0, D3DSAMP_BORDERCOLOR, border);
    // The four colours in the middle are the texture itself and the same in all modes. Those
    // before belong to negative coordinates, those behind to coordinates above 1.
    // D3DTADDRESS_MIRRORONCE differs on the two sides: it mirrors around 0 and clamps beyond 1.
    const struct {
        D3DTEXTUREADDRESS mode;
        D3DCOLOR colors[12];
    } cases[] = {
        {D3DTADDRESS_WRAP, {a, b, c, d, a, b, c, d, a, b, c, d}},
        {D3DTADDRESS_MIRROR, {d, c, b, a, a, b, c, d, d, c, b, a}},
        {D3DTADDRESS_CLAMP, {a, a, a, a, a, b, c, d, d, d, d, d}},
        {D3DTADDRESS_BORDER, {border, border, border, border, a, b, c, d, border, border, border, border}},
        {D3DTADDRESS_MIRRORONCE, {d, c, b, a, a, b, c, d, d, d, d, d}},
    };
    for (const auto& one : cases) {
        device->SetSamplerState(0, D3DSAMP_ADDRESSU, one.mode);
        cover();
        EXPECT_TRUE(matches(targetPicture(), computePicture(12, 1, [&](int x, int) { return one.colors[x]; })))
            << one.mode;
    }
}

TEST_F(DeviceStates, SamplersChooseTheLevel) {
    ComPtr<IDirect3DTexture9> texture;
    device->CreateTexture(64, 64, 3, 0, D3DFMT_L8, D3DPOOL_MANAGED, texture.put(), nullptr);
    for (UINT level = 0; level < 3; ++level) {
        D3DLOCKED_RECT locked;
        texture->LockRect(level, &locked, nullptr, 0);
        // Gives the levels the shades 0x40, 0x80 and 0xC0, so the shade read back names the level.
        // One byte per texel makes 64 * 64, 32 * 32 and 16 * 16 bytes, with the rows taken as
        // adjacent.
        std::memset(locked.pBits, static_cast<int>(0x40 * (level + 1)), (64 >> level) * (64 >> level));
        texture->UnlockRect(level);
    }
    device->SetTexture(0, texture.get());
    device->SetPixelShader(pixelShader(textured).get());
    // Shrinking by 4 puts four texels on a pixel, which asks for level log2(4) = 2, shade 0xC0.
    // Shrinking by 16 asks for level 4 and ends at the last one, 2. At full size the level is 0,
    // which a first level of 1 or a bias of 1 raises to 1, shade 0x80.
    const struct {
        const char* what;
        float shrink;
        DWORD filter, firstLevel;
        float bias;
        int shade;
    } cases[] = {
        {"top level only", 4, D3DTEXF_NONE, 0, 0, 0x40},
        {"the fitting one", 4, D3DTEXF_POINT, 0, 0, 0xC0},
        {"no further than there is", 16, D3DTEXF_POINT, 0, 0, 0xC0},
        {"not the largest", 1, D3DTEXF_POINT, 1, 0, 0x80},
        {"not the largest, and no other", 4, D3DTEXF_NONE, 1, 0, 0x80},
        {"a smaller one", 1, D3DTEXF_POINT, 0, 1, 0x80},
    };
    for (const auto& one : cases) {
        device->SetSamplerState(0, D3DSAMP_MIPFILTER, one.filter);
        device->SetSamplerState(0, D3DSAMP_MAXMIPLEVEL, one.firstLevel);
        device->SetSamplerState(0, D3DSAMP_MIPMAPLODBIAS, std::bit_cast<DWORD>(one.bias));
        // The whole texture goes onto a smaller rectangle. Even the smallest, 64 / 16 = 4 pixels
        // wide, still contains the pixel at (1, 1), so no clearing is needed between cases.
        drawRectangle(0, 0, 64 / one.shrink, 64 / one.shrink);
        EXPECT_EQ(colorAt(targetPicture(), 1, 1) & 0xFF, static_cast<D3DCOLOR>(one.shade)) << one.what;
    }
}

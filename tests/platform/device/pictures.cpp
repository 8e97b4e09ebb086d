/*
 * Draws with known shaders, textures and render states and compares the pixels with values worked
 * out from Direct3D's rules. The cases cover exact placement, formats, blending, the alpha test,
 * stencil operations and equal depth from different shaders. Each test gets a fresh device from
 * the fixture, so states are set and not put back; within a test, loops set again what an earlier
 * round may have changed. Where rounding may differ the tolerance is 1, elsewhere the match is
 * exact.
 */
#include "platform/device/drawing.h"

#include <bit>

namespace {

constexpr std::string_view textured = "ps_2_0\ndcl t0.xy\ndcl_2d s0\ntexld r0, t0, s0\nmov oC0, r0\n";
constexpr std::string_view constantColor = "ps_2_0\nmov r0, c0\nmov oC0, r0\n";
constexpr std::string_view vertexColor = "ps_2_0\ndcl v0\nmov oC0, v0\n";
// Each dp4 gives one coordinate from one row of a matrix in c0 to c3. No colour is written, so a
// test can append instructions that do.
constexpr std::string_view transformed =
    "vs_1_1\ndcl_position v0\ndp4 oPos.x, v0, c0\ndp4 oPos.y, v0, c1\ndp4 oPos.z, v0, c2\ndp4 oPos.w, v0, c3\n";

// Takes one byte of the colour to the range 0 to 1; a shift of 8 takes the green.
float asFloat(D3DCOLOR color, int shift) {
    return static_cast<float>(color >> shift & 0xFF) / 255;
}

}  // namespace

// What was drawn one to one is what was there: rows, pixel centres and channels are all in their places.
TEST_F(DeviceDrawing, CopiesPixelsExactly) {
    constexpr UINT edge = 37;
    // Neighbouring pixels of the noise differ, so a shift by one pixel or a swap of channels
    // cannot go unnoticed.
    const auto source = makeTexture(edge, edge, noise);
    const auto shader = pixelShader(textured);
    // The device's own depth buffer is 64 x 64, smaller than the atlas below, so depth stays out
    // of this test.
    device->SetRenderState(D3DRS_ZENABLE, FALSE);
    device->SetPixelShader(shader.get());
    device->SetTexture(0, source.get());

    const auto whole = makeTarget(edge, edge);
    drawInto(whole);
    cover();
    const Picture expected = computePicture(edge, edge, noise);
    EXPECT_TRUE(matches(targetPicture(), expected));

    // A part of a larger target, by coordinates in pixels and by the viewport of a vertex shader.
    const auto atlas = makeTarget(100, 80);
    const Picture placed = computePicture(100, 80, [&](int x, int y) {
        // Columns 13 to 49 and rows 21 to 57. The background has four different bytes, so a change
        // in any of its channels shows as well.
        const bool inside = x >= 13 && x < 13 + int{edge} && y >= 21 && y < 21 + int{edge};
        return inside ? noise(x - 13, y - 21) : 0x11223344;
    });
    drawInto(atlas);
    device->Clear(0, nullptr, D3DCLEAR_TARGET, 0x11223344, 1, 0);
    drawRectangle(13, 21, 13 + edge, 21 + edge);
    EXPECT_TRUE(matches(targetPicture(), placed));

    // Clear reaches only as far as the viewport, so the whole atlas is cleared before the viewport
    // is made smaller.
    device->Clear(0, nullptr, D3DCLEAR_TARGET, 0x11223344, 1, 0);
    const D3DVIEWPORT9 part{13, 21, edge, edge, 0, 1};
    device->SetViewport(&part);
    device->SetVertexShader(
        vertexShader("vs_1_1\ndcl_position v0\ndcl_texcoord v1\nmov oPos, v0\nmov oT0, v1\n").get());
    device->SetFVF(D3DFVF_XYZ | D3DFVF_TEX1);
    // Clip space is 2 wide for 37 pixels, so a pixel takes 2 / 37 and half of one 1 / 37. Moving
    // the corners left and up by this puts the edges where drawRectangle puts them.
    constexpr float half = 1.0f / edge;  // of a pixel
    constexpr float left = -1 - half, right = 1 - half, top = 1 + half, bottom = -1 + half;
    constexpr float corners[][5] = {
        {left, top, 0, 0, 0}, {right, top, 0, 1, 0}, {left, bottom, 0, 0, 1}, {right, bottom, 0, 1, 1}};
    // Five floats a vertex, so a stride of 20 bytes. The position has no w, which the shader then
    // reads as 1.
    device->DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, corners, sizeof corners[0]);
    EXPECT_TRUE(matches(targetPicture(), placed));
}

TEST_F(DeviceDrawing, KeepsABackBufferOpaque) {
    const auto source = makeTexture(64, 64, noise);
    device->SetPixelShader(pixelShader(textured).get());
    device->SetTexture(0, source.get());
    // Depth 0 passes the device's initial test, less or equal, whatever the depth buffer holds, so
    // no clear is needed.
    cover();
    // The back buffer has no alpha: it reads as one, and stays so while drawing.
    EXPECT_TRUE(
        matches(targetPicture(), computePicture(64, 64, [](int x, int y) { return noise(x, y) | 0xFF000000; })));
    device->SetRenderState(D3DRS_ALPHABLENDENABLE, TRUE);
    // The source is multiplied by the target's alpha. Only an alpha of one gives 204060 back
    // unchanged; an alpha kept from the noise would darken it.
    device->SetRenderState(D3DRS_SRCBLEND, D3DBLEND_DESTALPHA);
    device->SetRenderState(D3DRS_DESTBLEND, D3DBLEND_ZERO);
    device->SetPixelShader(pixelShader(vertexColor).get());
    // The alpha of 0 must not appear in the result either, which is read as FF.
    cover(0x00204060);
    EXPECT_EQ(colorAt(targetPicture(), 5, 5), 0xFF204060u);
}

// Direct3D's values for channels that a format does not store.
TEST_F(DeviceDrawing, FillsInMissingChannels) {
    // The bytes are in memory order, lowest first, and the colour is what the shader should read.
    // For R5G6B5, 1F F8 is 0xF81F: red and blue full, green none. For A4R4G4B4, 34 12 is 0x1234,
    // and each digit is doubled to 0x11223344. Colours that a format lacks read as one in G16R16
    // and the float formats, but as zero in D3DFMT_A8; a missing alpha reads as one.
    const struct {
        D3DFORMAT format;
        std::vector<uint8_t> texel;
        D3DCOLOR read;
    } cases[] = {
        {D3DFMT_A8R8G8B8, {0x10, 0x20, 0x30, 0x40}, 0x40302010},
        {D3DFMT_X8R8G8B8, {0x10, 0x20, 0x30, 0x40}, 0xFF302010},
        {D3DFMT_A8B8G8R8, {0x10, 0x20, 0x30, 0x40}, 0x40102030},
        {D3DFMT_R5G6B5, {0x1F, 0xF8}, 0xFFFF00FF},
        {D3DFMT_X1R5G5B5, {0x00, 0x7C}, 0xFFFF0000},
        {D3DFMT_A1R5G5B5, {0x1F, 0x00}, 0x000000FF},
        {D3DFMT_A4R4G4B4, {0x34, 0x12}, 0x11223344},
        {D3DFMT_A8, {0x80}, 0x80000000},
        {D3DFMT_L8, {0x80}, 0xFF808080},
        {D3DFMT_A8L8, {0x80, 0x40}, 0x40808080},
        {D3DFMT_G16R16, {0x00, 0x00, 0xFF, 0xFF}, 0xFF00FFFF},
        {D3DFMT_R16F, {0x00, 0x38}, 0xFF80FFFF},  // 0.5
        {D3DFMT_G16R16F, {0x00, 0x38, 0x00, 0x00}, 0xFF8000FF},
        {D3DFMT_R32F, {0x00, 0x00, 0x00, 0x00}, 0xFF00FFFF},
        {D3DFMT_DXT1, {0x00, 0xF8, 0x00, 0x00, 0, 0, 0, 0}, 0xFFFF0000},
    };
    const auto target = makeTarget(4, 4);
    // The targets of this test need no depth, and without a depth buffer no depth test can hide a
    // rectangle.
    device->SetDepthStencilSurface(nullptr);
    drawInto(target);
    device->SetPixelShader(pixelShader(textured).get());
    for (const auto& one : cases) {
        SCOPED_TRACE(one.format);
        ComPtr<IDirect3DTexture9> texture;
        ASSERT_EQ(device->CreateTexture(4, 4, 1, 0, one.format, D3DPOOL_MANAGED, texture.put(), nullptr), D3D_OK);
        D3DLOCKED_RECT locked;
        texture->LockRect(0, &locked, nullptr, 0);
        const bool blocks = one.format == D3DFMT_DXT1;
        // DXT1 stores all 4 x 4 pixels in one block of 8 bytes. The other formats get 16 texels in
        // one run, which needs a Pitch of exactly four texels: 4 bytes for D3DFMT_A8, 16 for
        // A8R8G8B8.
        for (size_t i = 0; i < (blocks ? 1 : 16); ++i) {
            std::ranges::copy(one.texel, static_cast<uint8_t*>(locked.pBits) + i * one.texel.size());
        }
        texture->UnlockRect(0);
        device->SetTexture(0, texture.get());
        cover();
        // A half comes to 127.5 of 255, which may be rounded either way, so a difference of 1 is
        // allowed.
        EXPECT_TRUE(matches(targetPicture(), computePicture(4, 4, [&](int, int) { return one.read; }), {1}));
    }
}

// An empty stage reads as black.
TEST_F(DeviceDrawing, ReadsNothingFromAnEmptyStage) {
    device->SetPixelShader(pixelShader(textured).get());
    device->SetTexture(0, makeTexture(4, 4, noise).get());
    cover();
    device->SetTexture(0, nullptr);
    cover();
    EXPECT_EQ(colorAt(targetPicture(), 1, 1), 0xFF000000u);
}

TEST_F(DeviceDrawing, Blends) {
    // In alpha, red, green, blue the source is 40 80 40 20 and the destination 80 20 40 60.
    // Subtracting the destination leaves only red, 80 - 20 = 60, as the negative results stop at
    // 0.
    const D3DCOLOR source = 0x40804020, destination = 0x80204060;
    const auto target = makeTarget(4, 4);
    device->SetDepthStencilSurface(nullptr);
    drawInto(target);
    device->SetPixelShader(pixelShader(vertexColor).get());
    device->SetRenderState(D3DRS_ALPHABLENDENABLE, TRUE);
    // With source alpha the weight is 0x40 / 255, about a quarter: red gives 128 * 0.25 + 32 *
    // 0.75 = 56, or 0x38. MIN and MAX ignore the factors, which is why ZERO does not turn them
    // black. The channel mask is 1 for red, 2 for green, 4 for blue and 8 for alpha.
    const struct {
        D3DBLENDOP operation;
        D3DBLEND source, destination;
        DWORD channels;
        D3DCOLOR result;
    } cases[] = {
        {D3DBLENDOP_ADD, D3DBLEND_ONE, D3DBLEND_ONE, 15, 0xC0A08080},
        {D3DBLENDOP_ADD, D3DBLEND_SRCALPHA, D3DBLEND_INVSRCALPHA, 15, 0x70384050},
        {D3DBLENDOP_ADD, D3DBLEND_ONE, D3DBLEND_ZERO, 15, source},
        {D3DBLENDOP_SUBTRACT, D3DBLEND_ONE, D3DBLEND_ONE, 15, 0x00600000},
        {D3DBLENDOP_REVSUBTRACT, D3DBLEND_ONE, D3DBLEND_ONE, 15, 0x40000040},
        {D3DBLENDOP_MIN, D3DBLEND_ZERO, D3DBLEND_ZERO, 15, 0x40204020},
        {D3DBLENDOP_MAX, D3DBLEND_ZERO, D3DBLEND_ZERO, 15, 0x80804060},
        {D3DBLENDOP_ADD, D3DBLEND_ONE, D3DBLEND_ZERO, 3, 0x80804060},   // red and green alone
        {D3DBLENDOP_ADD, D3DBLEND_ONE, D3DBLEND_ZERO, 12, 0x40204020},  // blue and alpha
    };
    for (const auto& one : cases) {
        device->SetRenderState(D3DRS_COLORWRITEENABLE, one.channels);
        device->Clear(0, nullptr, D3DCLEAR_TARGET, destination, 1, 0);  // all channels, whatever may be written
        device->SetRenderState(D3DRS_BLENDOP, one.operation);
        device->SetRenderState(D3DRS_SRCBLEND, one.source);
        device->SetRenderState(D3DRS_DESTBLEND, one.destination);
        cover(source);
        EXPECT_TRUE(matches(targetPicture(), computePicture(4, 4, [&](int, int) { return one.result; }), {1}))
            << one.operation << " " << one.source << " " << one.destination << " " << one.channels;
    }
}

TEST_F(DeviceDrawing, TestsAlphaExactly) {
    const auto target = makeTarget(256, 1);
    // The target is 256 wide and the device's depth buffer only 64, so it is taken off.
    device->SetDepthStencilSurface(nullptr);
    drawInto(target);
    // Column x has the alpha x, so one row holds each possible value. The colour is white, so that
    // even a pixel of alpha 0 differs from the cleared target when it passes.
    const auto ramp = makeTexture(256, 1, [](int x, int) { return D3DCOLOR(x << 24 | 0xFFFFFF); });
    device->SetTexture(0, ramp.get());
    device->SetPixelShader(pixelShader(textured).get());
    device->SetRenderState(D3DRS_ALPHATESTENABLE, TRUE);
    const auto passes = [](DWORD function, int alpha, int reference) {
        // Indexed by the D3DCMP value. These begin at 1 with NEVER, so the first entry only fills
        // the place of 0.
        const bool results[] = {false,
                                false,
                                alpha<reference, alpha == reference, alpha <= reference, alpha>
                                    reference,
                                alpha != reference,
                                alpha >= reference,
                                true};
        return results[function];
    };
    for (DWORD function = D3DCMP_NEVER; function <= D3DCMP_ALWAYS; ++function) {
        for (const DWORD reference : {0, 1, 200, 229, 255}) {
            device->SetRenderState(D3DRS_ALPHAFUNC, function);
            device->SetRenderState(D3DRS_ALPHAREF, reference);
            device->Clear(0, nullptr, D3DCLEAR_TARGET, 0, 1, 0);
            cover();
            // With GREATER and a reference of 200, columns 201 to 255 are white and the rest stay
            // 0. No tolerance is given, so a threshold that is off by one fails.
            EXPECT_TRUE(matches(targetPicture(), computePicture(256, 1,
                                                                [&](int x, int) {
                                                                    return passes(function, x,
                                                                                  static_cast<int>(reference))
                                                                               ? x << 24 | 0xFFFFFF
                                                                               : 0;
                                                                })))
                << function << " " << reference;
        }
    }
}

// Counting boxes in the stencil buffer relies on operations that wrap, and on clockwise faces being the front.
TEST_F(DeviceDrawing, CountsInTheStencilBuffer) {
    device->SetPixelShader(pixelShader(vertexColor).get());
    device->SetRenderState(D3DRS_STENCILENABLE, TRUE);
    // Culling would drop the counterclockwise rectangle before it reached the stencil buffer.
    device->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    // Without a depth test each pixel that passes the stencil test takes the pass operation, never
    // the one for failed depth.
    device->SetRenderState(D3DRS_ZENABLE, FALSE);
    // Draws white where the stencil equals the value, and returns the value for which pixel 3, 3
    // turns white, or -1 if none does. KEEP and clearing only the colour leave the stencil as it
    // was during the search. The states it changes are set again by the loop below.
    const auto stencil = [&] {  // found by asking for each value
        device->SetRenderState(D3DRS_TWOSIDEDSTENCILMODE, FALSE);
        device->SetRenderState(D3DRS_STENCILPASS, D3DSTENCILOP_KEEP);
        device->SetRenderState(D3DRS_STENCILFUNC, D3DCMP_EQUAL);
        for (DWORD value = 0; value < 256; ++value) {
            device->Clear(0, nullptr, D3DCLEAR_TARGET, 0, 1, 0);
            device->SetRenderState(D3DRS_STENCILREF, value);
            cover();
            if (colorAt(targetPicture(), 3, 3) == 0xFFFFFFFF) return static_cast<int>(value);
        }
        return -1;
    };
    // INCR and DECR wrap between 255 and 0, while the SAT forms stop there. REPLACE writes the
    // reference, 5, and INVERT turns 0xF0 into 0x0F, which is 15.
    const struct {
        D3DSTENCILOP operation;
        DWORD before;
        int after;
    } cases[] = {{D3DSTENCILOP_INCR, 255, 0},    {D3DSTENCILOP_DECR, 0, 255}, {D3DSTENCILOP_INCRSAT, 255, 255},
                 {D3DSTENCILOP_DECRSAT, 0, 0},   {D3DSTENCILOP_ZERO, 9, 0},   {D3DSTENCILOP_REPLACE, 9, 5},
                 {D3DSTENCILOP_INVERT, 0xF0, 15}};
    for (const auto& one : cases) {
        for (const bool back : {false, true}) {
            device->Clear(0, nullptr, D3DCLEAR_STENCIL, 0, 1, one.before);
            device->SetRenderState(D3DRS_STENCILREF, 5);
            device->SetRenderState(D3DRS_STENCILFUNC, D3DCMP_ALWAYS);
            device->SetRenderState(D3DRS_CCW_STENCILFUNC, D3DCMP_ALWAYS);
            device->SetRenderState(D3DRS_TWOSIDEDSTENCILMODE, TRUE);
            // The other face keeps the stencil, so an operation given to the wrong face shows: a 9
            // that ZERO should clear would stay 9.
            device->SetRenderState(D3DRS_STENCILPASS, back ? D3DSTENCILOP_KEEP : one.operation);
            device->SetRenderState(D3DRS_CCW_STENCILPASS, back ? one.operation : D3DSTENCILOP_KEEP);
            // Swapping left and right covers the same pixels with the corners in the opposite
            // order, which makes it a back face.
            back ? drawRectangle(64, 0, 0, 64) : drawRectangle(0, 0, 64, 64);
            EXPECT_EQ(stencil(), one.after) << one.operation << (back ? " back" : " front");
        }
    }
}

// Each light is added in a pass of its own, by another shader, where the depth is equal to the first pass's.
TEST_F(DeviceDrawing, DifferentShadersAgreeAboutDepth) {
    const auto first = vertexShader(transformed);
    // The position is computed by the same instructions. With c5 = 0 and c6 = 1 the added ones
    // give white for any vertex, yet the shader as a whole is a different one.
    const auto second = vertexShader(std::string(transformed) + "mul r0, v0, c5\nadd r0, r0, c6\nmov oD0, r0\n");
    std::vector<float> vertices;
    for (int i = 0; i < 300; ++i) {
        for (int corner = 0; corner < 3; ++corner) {
            const uint32_t random = noise(i, corner);
            // Three bytes of the noise become x, y and z between -1 and 1. The triangles overlap
            // at many depths, and the numbers are the same in each run.
            for (const int shift : {0, 8, 16}) vertices.push_back(asFloat(random, shift) * 2 - 1);
        }
    }
    // Four registers, one row each. The last row gives w, which is at least 1.3 - 0.41 = 0.89 for
    // these vertices, so none lies behind the viewer.
    const float matrix[] = {0.77f, 0.13f, -0.31f, 0.05f, -0.2f, 0.9f,  0.17f, 0.02f,
                            0.3f,  0.1f,  0.35f,  0.5f,  0.11f, 0.07f, 0.23f, 1.3f};
    device->SetVertexShaderConstantF(0, matrix, 4);
    const float white[] = {0, 0, 0, 0, 1, 1, 1, 1};
    device->SetVertexShaderConstantF(5, white, 2);
    device->SetFVF(D3DFVF_XYZ);
    device->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    device->Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0, 1, 0);

    const auto pass = [&](const ComPtr<IDirect3DVertexShader9>& vertex, std::string_view pixel, const float* color) {
        device->SetVertexShader(vertex.get());
        device->SetPixelShader(pixelShader(pixel).get());
        device->SetPixelShaderConstantF(0, color, 1);
        // Three floats make a vertex, hence the 12. Both passes send the same vertices, so that
        // only the shaders differ.
        device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 300, vertices.data(), 12);
    };
    const float red[] = {1, 0, 0, 1};
    pass(first, constantColor, red);
    const Picture before = targetPicture();
    // The first pass ran with the initial less-or-equal test and left the nearest depth. Now a
    // pixel is drawn only if the second shader arrives at exactly that depth.
    device->SetRenderState(D3DRS_ZFUNC, D3DCMP_EQUAL);
    // The state takes the bits of a float in a DWORD. The value is about 2e-10, while a step of a
    // 24-bit depth buffer is about 6e-8, so equal depths must stay equal.
    device->SetRenderState(D3DRS_DEPTHBIAS, std::bit_cast<DWORD>(0.003f / 16776960));  // as good as none
    // The red constant has no effect here, as this pixel shader passes on the white from the
    // vertices.
    pass(second, vertexColor, red);
    // Whatever the first pass drew is covered again, without a speckle.
    int drawn = 0;
    // A pixel that misses the equal depth stays red and fails the match. What neither pass touched
    // is the cleared black, read as opaque.
    EXPECT_TRUE(matches(targetPicture(), computePicture(64, 64, [&](int x, int y) {
                            const bool red = colorAt(before, x, y) == 0xFFFF0000;
                            drawn += red;
                            return red ? 0xFFFFFFFF : 0xFF000000;
                        })));
    // Of 4096 pixels. Without this the test would also pass if the first pass had drawn nothing.
    EXPECT_GT(drawn, 1000);
}

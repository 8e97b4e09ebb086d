// Copies between surfaces, and pictures that come from elsewhere than one plain draw.

#include "device/imagetextures.h"
#include "platform/device/drawing.h"

namespace {

constexpr std::string_view vertexColor = "ps_2_0\ndcl v0\nmov oC0, v0\n";
constexpr std::string_view textured = "ps_2_0\ndcl t0.xy\ndcl_2d s0\ntexld r0, t0, s0\nmov oC0, r0\n";

// Helpers for making targets, depth buffers and sources. They check creation with EXPECT because
// an ASSERT cannot stand in a function that returns a value, so a failure is reported and an empty
// pointer comes back.
class DeviceSurfaces : public DeviceDrawing {
protected:
    // A quality of 0 means one sample a pixel. Any other asks for the nonmaskable type and is
    // passed on as its quality level. Locking is off unless the caller wants it.
    ComPtr<IDirect3DSurface9> renderTarget(UINT edge, D3DFORMAT format, DWORD quality, BOOL lockable = FALSE) {
        ComPtr<IDirect3DSurface9> surface;
        EXPECT_EQ(
            device->CreateRenderTarget(edge, edge, format, quality ? D3DMULTISAMPLE_NONMASKABLE : D3DMULTISAMPLE_NONE,
                                       quality, lockable, surface.put(), nullptr),
            D3D_OK);
        return surface;
    }

    // Direct3D wants a depth buffer with the same multisampling as the target it is used with, so
    // the quality is turned into a type just as in renderTarget.
    ComPtr<IDirect3DSurface9> depthStencil(UINT edge, DWORD quality) {
        ComPtr<IDirect3DSurface9> surface;
        EXPECT_EQ(device->CreateDepthStencilSurface(edge, edge, D3DFMT_D24S8,
                                                    quality ? D3DMULTISAMPLE_NONMASKABLE : D3DMULTISAMPLE_NONE, quality,
                                                    FALSE, surface.put(), nullptr),
                  D3D_OK);
        return surface;
    }

    // The noise gets into the target by a draw, not by a lock, so a copy from it reads what was
    // rendered. The shader and texture 0 stay set on the device afterwards.
    ComPtr<IDirect3DSurface9> noiseTarget(UINT edge) {
        const auto texture = makeTarget(edge, edge);
        drawInto(texture);
        device->SetPixelShader(pixelShader(textured).get());
        device->SetTexture(0, makeTexture(edge, edge, noise).get());
        cover();
        return topLevel(texture);
    }
};

}  // namespace

TEST_F(DeviceSurfaces, CopyRectangles) {
    const auto source = noiseTarget(32);
    const auto target = renderTarget(64, D3DFMT_A8R8G8B8, 0);
    device->ColorFill(target.get(), nullptr, 0x10203040);
    // Right and bottom are exclusive: part and place are both 10 by 6, doubled is 20 by 12, and
    // patch is 2 by 1.
    const RECT part{2, 3, 12, 9}, place{20, 30, 30, 36}, doubled{40, 10, 60, 22}, patch{1, 1, 3, 2};
    EXPECT_EQ(device->StretchRect(source.get(), &part, target.get(), &place, D3DTEXF_NONE), D3D_OK);
    EXPECT_EQ(device->StretchRect(source.get(), &part, target.get(), &doubled, D3DTEXF_NONE), D3D_OK);
    EXPECT_EQ(device->ColorFill(target.get(), &patch, 0xFFFF0000), D3D_OK);
    EXPECT_TRUE(matches(takePicture(target.get()), computePicture(64, 64, [&](int x, int y) -> D3DCOLOR {
                            const auto in = [&](const RECT& r) {
                                return x >= r.left && x < r.right && y >= r.top && y < r.bottom;
                            };
                            // The offsets are those between the two corners: pixel (20, 30) shows
                            // source pixel (2, 3).
                            if (in(place)) return noise(x - 18, y - 27);
                            // Each source pixel fills a block of two by two. Columns 40 and 41
                            // both give 2, and the last one, 59, gives 2 + 19 / 2 = 11, still
                            // inside part.
                            if (in(doubled)) return noise(2 + (x - 40) / 2, 3 + (y - 10) / 2);
                            return in(patch) ? 0xFFFF0000 : 0x10203040;
                        })));
    // The source is only 32 wide, so this must be refused and not clipped.
    const RECT outside{60, 0, 65, 5};
    EXPECT_TRUE(FAILED(device->StretchRect(source.get(), &outside, target.get(), nullptr, D3DTEXF_NONE)));
    // A surface cannot be copied onto itself.
    EXPECT_TRUE(FAILED(device->StretchRect(source.get(), nullptr, source.get(), nullptr, D3DTEXF_NONE)));

    // A target without alpha gives one.
    ComPtr<IDirect3DSurface9> back;
    device->GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO, back.put());
    // The way through the back buffer loses the source's alpha. Back in a format that has one, it
    // must read as 0xFF, whatever the noise had there.
    device->StretchRect(source.get(), nullptr, back.get(), nullptr, D3DTEXF_NONE);
    device->StretchRect(back.get(), nullptr, target.get(), nullptr, D3DTEXF_NONE);
    EXPECT_EQ(colorAt(takePicture(target.get()), 0, 0), noise(0, 0) | 0xFF000000);
}

TEST_F(DeviceSurfaces, MultisamplingSmoothsEdges) {
    // Copies from smooth bring its samples down to one a pixel. The second multisampled surface,
    // other, takes the copies that go the opposite way.
    const auto smooth = renderTarget(32, D3DFMT_A8R8G8B8, 2), pixels = renderTarget(32, D3DFMT_A8R8G8B8, 0),
               half = renderTarget(16, D3DFMT_A8R8G8B8, 0), other = renderTarget(32, D3DFMT_A8R8G8B8, 2);
    device->SetRenderTarget(0, smooth.get());
    // The device holds its own reference, so the temporary pointer may go at the end of the line.
    device->SetDepthStencilSurface(depthStencil(32, 2).get());
    device->SetPixelShader(pixelShader(vertexColor).get());
    device->Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0, 1, 0);
    // The right edge runs through the middle of column 10: column 9 is covered fully, column 10 by
    // half, column 11 not at all.
    drawRectangle(0, 0, 10.5f, 32);
    ASSERT_EQ(device->StretchRect(smooth.get(), nullptr, pixels.get(), nullptr, D3DTEXF_NONE), D3D_OK);
    Picture picture = takePicture(pixels.get());
    EXPECT_EQ(colorAt(picture, 9, 9), 0xFFFFFFFFu);
    // This accepts 0x3F to 0xC1, so with four samples one, two or three may be covered (0x40,
    // 0x80, 0xBF). An edge that was not smoothed gives 0 or 0xFF and fails.
    EXPECT_NEAR(colorAt(picture, 10, 9) & 0xFF, 0x80, 0x41);
    EXPECT_EQ(colorAt(picture, 11, 9), 0u);
    // Smaller as well, which OpenGL does not do in one step.
    ASSERT_EQ(device->StretchRect(smooth.get(), nullptr, half.get(), nullptr, D3DTEXF_NONE), D3D_OK);
    picture = takePicture(half.get());
    // Each pixel now stands for two columns: 4 for columns 8 and 9, which are white, and 6 for 12
    // and 13, which are empty. Pixel 5 holds the edge and is left out.
    EXPECT_EQ(colorAt(picture, 4, 9), 0xFFFFFFFFu);
    EXPECT_EQ(colorAt(picture, 6, 9), 0u);
    // And larger, into samples again.
    const auto quarter = RECT{0, 0, 8, 8};
    // One source has single samples and the other several, and both are enlarged from 8 to 32
    // pixels into a multisampled surface.
    for (const auto& source : {half, smooth}) {
        device->ColorFill(source.get(), &quarter, 0xFF00FF00);
        ASSERT_EQ(device->StretchRect(source.get(), &quarter, other.get(), nullptr, D3DTEXF_NONE), D3D_OK);
        // The samples are resolved into a plain surface before the picture is taken.
        device->StretchRect(other.get(), nullptr, pixels.get(), nullptr, D3DTEXF_NONE);
        // The far corner turns green only if the copy was scaled. One of the same size would end
        // at pixel 7.
        EXPECT_EQ(colorAt(takePicture(pixels.get()), 31, 31), 0xFF00FF00u);
        // Without this the second round could pass on the green left by the first.
        device->ColorFill(other.get(), nullptr, 0);
    }
}

TEST_F(DeviceSurfaces, DepthCanBeCopied) {
    for (const DWORD quality : {0, 2}) {
        const auto target = renderTarget(32, D3DFMT_A8R8G8B8, quality), seen = renderTarget(32, D3DFMT_A8R8G8B8, 0);
        const auto first = depthStencil(32, quality), second = depthStencil(32, quality);
        device->SetRenderTarget(0, target.get());
        device->SetDepthStencilSurface(first.get());
        device->SetPixelShader(pixelShader(vertexColor).get());
        // The target's color is not cleared yet. That happens below, after the depth has been
        // copied.
        device->Clear(0, nullptr, D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, 0, 1, 0);
        // The left half gets a depth of 0.25, the right half keeps 1.
        drawRectangle(0, 0, 16, 32, 0.25f);
        const auto filter = quality ? D3DTEXF_NONE : D3DTEXF_LINEAR;  // which says nothing about depth
        EXPECT_EQ(device->StretchRect(first.get(), nullptr, second.get(), nullptr, filter), D3D_OK);
        device->SetDepthStencilSurface(second.get());
        // Only the color is cleared. The depth in the second buffer comes from the copy alone.
        device->Clear(0, nullptr, D3DCLEAR_TARGET, 0, 1, 0);
        // At 0.5 the rectangle lies behind the left half and in front of the right one, so white
        // appears from column 16 on. The copied depth can be seen this way without reading it.
        cover(0xFFFFFFFF, 0.5f);
        device->StretchRect(target.get(), nullptr, seen.get(), nullptr, D3DTEXF_NONE);
        const Picture picture = takePicture(seen.get());
        EXPECT_EQ(colorAt(picture, 15, 9), 0u) << quality;
        EXPECT_EQ(colorAt(picture, 16, 9), 0xFFFFFFFFu) << quality;
    }
}

TEST_F(DeviceSurfaces, LevelsFollowWhatWasDrawn) {
    ComPtr<IDirect3DTexture9> texture;
    // Zero levels asks for the whole chain. As the levels are made automatically, the texture
    // still reports just one.
    ASSERT_EQ(device->CreateTexture(64, 64, 0, D3DUSAGE_RENDERTARGET | D3DUSAGE_AUTOGENMIPMAP, D3DFMT_X8R8G8B8,
                                    D3DPOOL_DEFAULT, texture.put(), nullptr),
              D3D_OK);
    EXPECT_EQ(texture->GetLevelCount(), 1u);
    ComPtr<IDirect3DSurface9> back;
    // Fetched before the first drawInto, to have the usual target to return to.
    device->GetRenderTarget(0, back.put());
    const auto colors = pixelShader(vertexColor), reads = pixelShader(textured);
    // Smaller levels are read only with a mip filter set. A texture of 64 texels squeezed into 4
    // pixels has 16 texels a pixel, which is level 4, so the small rectangles show whether that
    // level is up to date.
    device->SetSamplerState(0, D3DSAMP_MIPFILTER, D3DTEXF_POINT);
    device->SetTexture(0, texture.get());  // and stays there
    // The second color matters most: levels made once and then kept would still show green.
    for (const D3DCOLOR color : {0xFF00FF00, 0xFF0000FF}) {
        drawInto(texture);
        device->SetPixelShader(colors.get());
        cover(color);
        device->SetRenderTarget(0, back.get());
        device->SetPixelShader(reads.get());
        drawRectangle(0, 0, 4, 4);
        EXPECT_EQ(colorAt(targetPicture(), 2, 2), color);
    }
    // A fill changes the top level without any draw, and the smaller ones have to follow it too.
    // Target, shader and texture are still those of the last round.
    device->ColorFill(topLevel(texture).get(), nullptr, 0xFFFF0000);
    drawRectangle(0, 0, 4, 4);
    EXPECT_EQ(colorAt(targetPicture(), 2, 2), 0xFFFF0000u);
}

TEST_F(DeviceSurfaces, CubesHaveTheirFacesInPlace) {
    ComPtr<IDirect3DCubeTexture9> cube;
    ASSERT_EQ(device->CreateCubeTexture(4, 1, 0, D3DFMT_L8, D3DPOOL_MANAGED, cube.put(), nullptr), D3D_OK);
    // Faces count as +X, -X, +Y, -Y, +Z, -Z, which gives them the shades 0x10 to 0x60. With the
    // bright row added the highest is 0xE0, so the sum fits a byte.
    for (int face = 0; face < 6; ++face) {
        D3DLOCKED_RECT locked;
        cube->LockRect(static_cast<D3DCUBEMAP_FACES>(face), 0, &locked, nullptr, 0);
        // The first row is bright, to tell what is up.
        for (int i = 0; i < 16; ++i) static_cast<uint8_t*>(locked.pBits)[i] = 0x10 * (face + 1) + (i < 4 ? 0x80 : 0);
        cube->UnlockRect(static_cast<D3DCUBEMAP_FACES>(face), 0);
    }
    device->SetTexture(0, cube.get());
    // The direction comes from a constant, so the whole target shows one texel. It goes through r0
    // because texld in ps_2_0 takes no constant as coordinates.
    device->SetPixelShader(pixelShader("ps_2_0\ndcl_cube s0\nmov r0, c0\ntexld r0, r0, s0\nmov oC0, r0\n").get());
    // The six axes hit the middle of a face, below its bright row. The last three lean by 0.9
    // towards an edge: (1, 0.9, 0) meets +X at a height of (1 - 0.9) / 2 = 0.05, in the first of
    // four rows, so 0x10 becomes 0x90.
    const struct {
        float direction[4];
        int shade;
    } cases[] = {
        {{1, 0, 0, 0}, 0x10},    {{-1, 0, 0, 0}, 0x20},   {{0, 1, 0, 0}, 0x30},
        {{0, -1, 0, 0}, 0x40},   {{0, 0, 1, 0}, 0x50},    {{0, 0, -1, 0}, 0x60},
        {{1, 0.9f, 0, 0}, 0x90}, {{0, 0.9f, 1, 0}, 0xD0}, {{0, 1, -0.9f, 0}, 0xB0},
    };
    for (const auto& one : cases) {
        device->SetPixelShaderConstantF(0, one.direction, 1);
        cover();
        EXPECT_EQ(static_cast<int>(colorAt(targetPicture(), 5, 5) & 0xFF), one.shade)
            << one.direction[0] << " " << one.direction[1] << " " << one.direction[2];
    }
}

TEST_F(DeviceSurfaces, AllFacesAndLevelsCanBeDrawnTo) {
    ComPtr<IDirect3DCubeTexture9> cube;
    ASSERT_EQ(
        device->CreateCubeTexture(8, 2, D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT, cube.put(), nullptr),
        D3D_OK);
    // Numbers the twelve surfaces, two levels for each face: 5 is level 1 of face 2.
    const auto surfaceAt = [&](int i) {
        ComPtr<IDirect3DSurface9> surface;
        cube->GetCubeMapSurface(static_cast<D3DCUBEMAP_FACES>(i / 2), i % 2, surface.put());
        return surface;
    };
    // The product wraps around in its top byte, so alpha is put back afterwards. The first color
    // is 0xFF001000, the last 0xFF00C000.
    const auto colorOf = [](int i) { return 0xFF001000u * (i + 1) | 0xFF000000; };
    for (int i = 0; i < 12; ++i) {
        device->SetRenderTarget(0, surfaceAt(i).get());
        // Looked at before it is drawn to: a surface that shared its memory with an earlier one
        // would already show that one's color. Pixel (3, 3) exists in the small level of 4 by 4
        // too.
        EXPECT_EQ(colorAt(targetPicture(), 3, 3), 0xFF000000u) << "at first, " << i;
        cover(colorOf(i));
    }
    // Once more when all are drawn, so that a later draw into the wrong surface is noticed.
    for (int i = 0; i < 12; ++i) EXPECT_EQ(colorAt(takePicture(surfaceAt(i).get()), 3, 3), colorOf(i)) << i;
}

// Files are read once, and their memory becomes that of the texture.
TEST_F(DeviceSurfaces, ImagesBecomeTextures) {
    const image::Image picture(*image::findPixelFormat(D3DFMT_A8R8G8B8), 64, 64, 2);
    const image::Texels texels = picture.texels(0, 0);
    // Only the top level is filled, with rows of 64 pixels one right after the other. The format
    // has the layout of a D3DCOLOR, so whole values can be written.
    for (int i = 0; i < 64 * 64; ++i) reinterpret_cast<D3DCOLOR*>(texels.bytes)[i] = noise(i % 64, i / 64);
    // The device object offers this second interface beside Direct3D's own, and a cast is the way
    // to it.
    auto* maker = dynamic_cast<device::ImageTextures*>(device.get());
    ASSERT_TRUE(maker);
    device->SetPixelShader(pixelShader(textured).get());
    // Both textures are made from the same picture, so the first must leave its texels as they
    // were.
    for (const D3DPOOL pool : {D3DPOOL_MANAGED, D3DPOOL_DEFAULT}) {
        ComPtr<IDirect3DTexture9> texture;
        ASSERT_EQ(maker->createTexture(picture, pool, texture.put()), D3D_OK);
        EXPECT_EQ(texture->GetLevelCount(), 2u);
        device->SetTexture(0, texture.get());
        device->Clear(0, nullptr, D3DCLEAR_TARGET, 0, 1, 0);
        cover();
        EXPECT_TRUE(
            matches(targetPicture(), computePicture(64, 64, [](int x, int y) { return noise(x, y) | 0xFF000000; })));
    }
}

TEST_F(DeviceSurfaces, LockableTargetsAreReadAtOnce) {
    const auto target = renderTarget(1, D3DFMT_A32B32G32R32F, 0, TRUE);
    device->SetRenderTarget(0, target.get());
    // No depth buffer, so no depth test can keep the pixel from being drawn.
    device->SetDepthStencilSurface(nullptr);
    device->SetPixelShader(pixelShader("ps_2_0\nmov r0, c0\nmov oC0, r0\n").get());
    // Values far above 1 and below 0 show that nothing is clamped. They and their doubles are
    // exact as floats, so the bytes can be compared. The second round must not read what the first
    // lock saw.
    for (const float value : {1000.5f, -3.25f}) {
        const float color[] = {value, 2 * value, 0, 7};
        device->SetPixelShaderConstantF(0, color, 1);
        cover();
        D3DLOCKED_RECT locked;
        ASSERT_EQ(target->LockRect(&locked, nullptr, D3DLOCK_READONLY), D3D_OK);
        // The format stores red, green, blue and alpha as four floats, in the order of the
        // constant's components.
        EXPECT_EQ(std::memcmp(locked.pBits, color, sizeof(color)), 0);
        target->UnlockRect();
    }
}

TEST_F(DeviceSurfaces, DynamicTexturesChangeWithEachLock) {
    ComPtr<IDirect3DTexture9> texture;
    ASSERT_EQ(
        device->CreateTexture(4, 4, 1, D3DUSAGE_DYNAMIC, D3DFMT_X8R8G8B8, D3DPOOL_DEFAULT, texture.put(), nullptr),
        D3D_OK);
    // Bound once, before any content exists. New texels have to reach the draw without another
    // SetTexture.
    device->SetTexture(0, texture.get());
    device->SetPixelShader(pixelShader(textured).get());
    for (const int value : {0x11, 0xEE}) {
        D3DLOCKED_RECT locked;
        ASSERT_EQ(texture->LockRect(0, &locked, nullptr, D3DLOCK_DISCARD), D3D_OK);
        // Four rows of four pixels with four bytes each are 64. All bytes are equal, so any
        // channel can be compared.
        std::memset(locked.pBits, value, 64);
        texture->UnlockRect(0);
        cover();
        EXPECT_EQ(colorAt(targetPicture(), 5, 5) & 0xFF, static_cast<D3DCOLOR>(value));
    }
    // What is only read is not sent again.
    devicehooks::takeOpenGLCalls(device.get());
    D3DLOCKED_RECT locked;
    texture->LockRect(0, &locked, nullptr, D3DLOCK_READONLY);
    texture->UnlockRect(0);
    EXPECT_EQ(devicehooks::takeOpenGLCalls(device.get()), 0u);
}

TEST_F(DeviceSurfaces, QueriesCountPixels) {
    // The counts are expected in pixels for both qualities, not in samples.
    for (const DWORD quality : {0, 2}) {
        const auto target = renderTarget(64, D3DFMT_A8R8G8B8, quality);
        device->SetRenderTarget(0, target.get());
        device->SetDepthStencilSurface(nullptr);
        device->SetPixelShader(pixelShader(vertexColor).get());
        ComPtr<IDirect3DQuery9> pixels, done;
        ASSERT_EQ(device->CreateQuery(D3DQUERYTYPE_OCCLUSION, pixels.put()), D3D_OK);
        ASSERT_EQ(device->CreateQuery(D3DQUERYTYPE_EVENT, done.put()), D3D_OK);
        // The same query is used again: 70, then 140 and not 210, then 0 for a rectangle without
        // width.
        for (const int width : {10, 20, 0}) {
            pixels->Issue(D3DISSUE_BEGIN);
            drawRectangle(0, 0, static_cast<float>(width), 7);
            pixels->Issue(D3DISSUE_END);
            DWORD count = 0;
            // S_FALSE means that the result is not there yet. The flag sends off waiting commands,
            // without which the loop might never end.
            while (pixels->GetData(&count, sizeof count, D3DGETDATA_FLUSH) == S_FALSE) {
            }
            EXPECT_EQ(count, static_cast<DWORD>(width * 7));
        }
        // An event has no beginning, only an end. Without a buffer, GetData just tells whether it
        // has been reached.
        done->Issue(D3DISSUE_END);
        while (done->GetData(nullptr, 0, D3DGETDATA_FLUSH) == S_FALSE) {
        }
    }
    // With no place for the query, the call only asks whether its type is supported.
    EXPECT_TRUE(FAILED(device->CreateQuery(D3DQUERYTYPE_VERTEXSTATS, nullptr)));
    EXPECT_EQ(device->CreateQuery(D3DQUERYTYPE_OCCLUSION, nullptr), D3D_OK);
}

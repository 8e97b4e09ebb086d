/*
 * Calls the D3DX functions for surfaces and textures on real Direct3D objects. Most surfaces live
 * in scratch memory: fill writes their raw bytes, a D3DX call converts or filters them, and bytes
 * reads the result for comparison. The fixture offers a device that renders nothing, which one
 * test replaces because it needs real render targets. The last test looks at no texels but at the
 * size, levels and format that D3DX proposes for a device.
 */
#include "platform/device/fixture.h"

#include <d3dx9.h>

#include <cstring>
#include <vector>

namespace {

class Surfaces : public testing::Test {
protected:
    // Scratch memory accepts formats that the device itself does not support, so tests are free in
    // their choice. A failure is recorded by EXPECT, since ASSERT cannot be used in a function
    // that returns a value.
    ComPtr<IDirect3DSurface9> surface(D3DFORMAT format, UINT width, UINT height) {
        ComPtr<IDirect3DSurface9> made;
        EXPECT_EQ(device_->CreateOffscreenPlainSurface(width, height, format, D3DPOOL_SCRATCH, made.put(), nullptr),
                  D3D_OK);
        return made;
    }

    // Bytes of the whole surface, which has no padding.
    void fill(IDirect3DSurface9* surface, const std::vector<uint8_t>& bytes) {
        D3DLOCKED_RECT locked;
        ASSERT_EQ(surface->LockRect(&locked, nullptr, 0), D3D_OK);
        std::memcpy(locked.pBits, bytes.data(), bytes.size());
        surface->UnlockRect();
    }

    // Copies the bytes out before unlocking, because the pointer is valid just as long as the
    // lock. The size must not exceed that of the surface.
    std::vector<uint8_t> bytes(IDirect3DSurface9* surface, size_t size) {
        D3DLOCKED_RECT locked;
        EXPECT_EQ(surface->LockRect(&locked, nullptr, D3DLOCK_READONLY), D3D_OK);
        const auto* first = static_cast<const uint8_t*>(locked.pBits);
        const std::vector<uint8_t> result(first, first + size);
        surface->UnlockRect();
        return result;
    }

    // Declared before the device, so it is constructed first and destroyed after the device has
    // been released.
    HookGuard hooks_;
    ComPtr<IDirect3DDevice9> device_ = makeDevice(D3DDEVTYPE_NULLREF);
};

// Neither palettes nor a color key take part, and a null rectangle means the whole surface. The
// calls that succeed here use equal sizes on both sides, so the results show conversion without
// scaling.
HRESULT load(IDirect3DSurface9* to, const RECT* toRect, IDirect3DSurface9* from, const RECT* fromRect) {
    return D3DXLoadSurfaceFromSurface(to, nullptr, toRect, from, nullptr, fromRect, D3DX_DEFAULT, 0);
}

}  // namespace

TEST_F(Surfaces, ConvertPartsOfOneAnother) {
    const auto source = surface(D3DFMT_A8, 4, 2);
    const auto target = surface(D3DFMT_A8L8, 3, 2);
    fill(source.get(), {1, 2, 3, 4, 5, 6, 7, 8});
    fill(target.get(), std::vector<uint8_t>(12, 0xEE));
    // Right and bottom are exclusive. The source part is columns 1 and 2 of row 1, the values 6
    // and 7. They land in columns 0 and 1 of the target's row 1, as bytes 6 to 9, each with
    // luminance 0 since A8 has no color. The 0xEE around them must stay.
    const RECT from{1, 1, 3, 2}, to{0, 1, 2, 2};
    ASSERT_EQ(load(target.get(), &to, source.get(), &from), D3D_OK);
    EXPECT_EQ(bytes(target.get(), 12),
              (std::vector<uint8_t>{0xEE, 0xEE, 0xEE, 0xEE, 0xEE, 0xEE, 0, 6, 0, 7, 0xEE, 0xEE}));

    // The right edge 5 lies beyond the width of 4. The call has to fail rather than cut the
    // rectangle to fit.
    const RECT outside{2, 0, 5, 1};
    EXPECT_EQ(load(target.get(), nullptr, source.get(), &outside), D3DERR_INVALIDCALL);
}

// A rectangle need not keep to the blocks.
TEST_F(Surfaces, ReadPartsOfCompressedPictures) {
    const auto source = surface(D3DFMT_DXT1, 8, 8);
    const auto target = surface(D3DFMT_L8, 2, 1);
    fill(source.get(), {0xFF, 0xFF, 0, 0, 0, 0, 0, 0,  // white
                        0,    0,    0, 0, 0, 0, 0, 0,  // black
                        0,    0,    0, 0, 0, 0, 0, 0,  // and below
                        0xFF, 0xFF, 0, 0, 0, 0, 0, 0});
    // The first rectangle takes column 3 from the white block and column 4 from the black one
    // beside it. The second lies wholly inside the fourth block, without touching its corner, and
    // is white.
    const RECT border{3, 2, 5, 3}, lastBlock{5, 6, 7, 7};
    ASSERT_EQ(load(target.get(), nullptr, source.get(), &border), D3D_OK);
    EXPECT_EQ(bytes(target.get(), 2), (std::vector<uint8_t>{255, 0}));
    ASSERT_EQ(load(target.get(), nullptr, source.get(), &lastBlock), D3D_OK);
    EXPECT_EQ(bytes(target.get(), 2), (std::vector<uint8_t>{255, 255}));
}

// Their texels are out of reach for a lock, with one sample a pixel or more.
TEST_F(Surfaces, ReadRenderTargets) {
    // The device of the fixture renders nothing, so ColorFill would leave no texels to read back.
    device_ = makeDevice(D3DDEVTYPE_HAL);
    for (const auto samples : {D3DMULTISAMPLE_NONE, D3DMULTISAMPLE_NONMASKABLE}) {
        ComPtr<IDirect3DSurface9> source;
        ASSERT_EQ(
            device_->CreateRenderTarget(2, 1, D3DFMT_A8R8G8B8, samples, samples ? 1 : 0, FALSE, source.put(), nullptr),
            D3D_OK);
        ASSERT_EQ(device_->ColorFill(source.get(), nullptr, 0x80123456), D3D_OK);
        const auto target = surface(D3DFMT_A8, 2, 1);
        ASSERT_EQ(load(target.get(), nullptr, source.get(), nullptr), D3D_OK);
        // A8 keeps just the alpha of 0x80123456, which is 0x80 in both pixels.
        EXPECT_EQ(bytes(target.get(), 2), (std::vector<uint8_t>{0x80, 0x80}));
    }
}

TEST_F(Surfaces, FillMipChainsOfCubes) {
    ComPtr<IDirect3DCubeTexture9> cube;
    // Zero levels asks for the full chain, which is 2 x 2 and 1 x 1 here.
    ASSERT_EQ(device_->CreateCubeTexture(2, 0, 0, D3DFMT_L8, D3DPOOL_SCRATCH, cube.put(), nullptr), D3D_OK);
    for (UINT face = 0; face < 6; ++face) {
        ComPtr<IDirect3DSurface9> top;
        cube->GetCubeMapSurface(static_cast<D3DCUBEMAP_FACES>(face), 0, top.put());
        // Each face gets a value of its own, 0 to 50, so a level filled from the wrong face, or
        // mixed across faces, would be noticed.
        fill(top.get(), std::vector<uint8_t>(4, static_cast<uint8_t>(face * 10)));
    }
    ASSERT_EQ(D3DXFilterTexture(cube.get(), nullptr, 0, D3DX_DEFAULT), D3D_OK);
    for (UINT face = 0; face < 6; ++face) {
        ComPtr<IDirect3DSurface9> last;
        cube->GetCubeMapSurface(static_cast<D3DCUBEMAP_FACES>(face), 1, last.put());
        EXPECT_EQ(bytes(last.get(), 1)[0], face * 10);
    }
}

TEST_F(Surfaces, TexturesFitTheDevice) {
    // Zero levels means a full chain: 100, 50, 25, 12, 6, 3 and 1 make 7. A width of 0 is raised
    // to 1, which leaves room for one level instead of five, and too large a width comes down to
    // 16384. A refused format gives way to one that still holds its channels, such as A8L8 for L8.
    struct Case {
        UINT width, levels;
        D3DFORMAT format;
        std::vector<D3DFORMAT> refused;
        UINT resultWidth, resultLevels;
        D3DFORMAT resultFormat;
    };
    const Case cases[] = {
        {100, 0, D3DFMT_R32F, {}, 100, 7, D3DFMT_R32F},
        {1'000'000, 3, D3DFMT_A8R8G8B8, {}, 16384, 3, D3DFMT_A8R8G8B8},
        {0, 5, D3DFMT_X8R8G8B8, {D3DFMT_X8R8G8B8, D3DFMT_R8G8B8}, 1, 1, D3DFMT_A8R8G8B8},
        {8, 1, D3DFMT_L8, {D3DFMT_L8}, 8, 1, D3DFMT_A8L8},
        {8, 1, D3DFMT_R32F, {D3DFMT_R32F}, 8, 1, D3DFMT_G32R32F},
        {8, 1, D3DFMT_DXT1, {D3DFMT_DXT1}, 8, 1, D3DFMT_A8R8G8B8},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        devicehooks::refuseFormats(c.refused);
        // The function writes its proposals over what it is given, so it works on copies and the
        // case stays as it was.
        UINT width = c.width, height = 1, levels = c.levels;
        D3DFORMAT format = c.format;
        ASSERT_EQ(D3DXCheckTextureRequirements(device_.get(), &width, &height, &levels, 0, &format, D3DPOOL_MANAGED),
                  D3D_OK);
        EXPECT_EQ(width, c.resultWidth);
        EXPECT_EQ(levels, c.resultLevels);
        EXPECT_EQ(format, c.resultFormat);
    }
}

/*
 * Assembles small texture shaders, lets them fill plane and cube textures on a NULLREF device and
 * compares single texels with worked-out colours. The shaders write their inputs out as colours,
 * so a wrong coordinate shows as a wrong channel. A pixel shader's stream must be refused.
 */
#include <gtest/gtest.h>

#include "databuffer.h"
#include "picture.h"
#include "platform/device/fixture.h"
#include "shader/assembly.h"

namespace {

// The text must assemble, as the result is dereferenced unchecked. A refused stream fails the test
// but still returns, with whatever result holds.
ComPtr<ID3DXTextureShader> makeShader(std::string_view text) {
    const auto tokens = shader::encode(*shader::assemble(text));
    ComPtr<ID3DXTextureShader> result;
    EXPECT_EQ(D3DXCreateTextureShader(tokens.data(), result.put()), D3D_OK);
    return result;
}

}  // namespace

TEST(TextureShader, KnowsWhereItsTexelsAre) {
    const auto device = makeDevice(D3DDEVTYPE_NULLREF);
    // Red and green show the position, blue the texel's width from v1.x.
    const auto function = makeShader("tx_1_0\ndcl_position v0\ndcl_psize v1\nmov oC0, v0\nmov oC0.z, v1.x");
    ComPtr<IDirect3DTexture9> texture;
    ASSERT_EQ(device->CreateTexture(4, 2, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, texture.put(), nullptr), D3D_OK);
    ASSERT_EQ(D3DXFillTextureTX(texture.get(), function.get()), D3D_OK);
    // Centres at 1/8, 3/8 ... and 1/4, 3/4; a texel is a quarter wide.
    EXPECT_EQ(colorAt(takePicture(texture.get()), 0, 0), 0xFF204040);
    // Texel (3, 1) has x = 7/8, which is 223 or DF, y = 3/4, which is BF, and width 1/4, which is
    // 40.
    EXPECT_EQ(colorAt(takePicture(texture.get()), 3, 1), 0xFFDFBF40);
}

TEST(TextureShader, SeesTheFacesOfACubeFromTheMiddle) {
    const auto device = makeDevice(D3DDEVTYPE_NULLREF);
    // Halving and adding 0.5 maps -1..1 to 0..1, which a colour can hold.
    const auto function = makeShader("tx_1_0\ndcl_position v0\ndef c0, 0.5, 0, 0, 0\nmad oC0, v0, c0.x, c0.x");
    ComPtr<IDirect3DCubeTexture9> texture;
    ASSERT_EQ(device->CreateCubeTexture(2, 1, 0, D3DFMT_X8R8G8B8, D3DPOOL_MANAGED, texture.put(), nullptr), D3D_OK);
    ASSERT_EQ(D3DXFillCubeTextureTX(texture.get(), function.get()), D3D_OK);
    // The first texel of each face, from -1 as 0 to 1 as 255 in each direction.
    constexpr D3DCOLOR corners[] = {0xFFFFBFBF, 0xFF00BF40, 0xFF40FF40, 0xFF4000BF, 0xFF40BFFF, 0xFFBFBF00};
    // With two texels a side the centres lie at -0.5 and 0.5, stored as 40 and BF. Face 0 looks
    // along +x: x = 1 gives FF, y = z = 0.5 give BF.
    for (UINT face = 0; face < 6; ++face) {
        ComPtr<IDirect3DSurface9> surface;
        texture->GetCubeMapSurface(static_cast<D3DCUBEMAP_FACES>(face), 0, surface.put());
        EXPECT_EQ(colorAt(takePicture(surface.get()), 0, 0), corners[face]) << face;
    }
}

TEST(TextureShader, IsNoOtherShader) {
    const auto tokens = shader::encode(*shader::assemble("ps_2_0\ndcl t0\nmov oC0, t0"));
    ComPtr<ID3DXTextureShader> result;
    EXPECT_EQ(D3DXCreateTextureShader(tokens.data(), result.put()), D3DXERR_INVALIDDATA);
}

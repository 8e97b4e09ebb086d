/*
 * Checks textures that are declared in an XML list and fetched by name from the texture manager.
 * Some tests read the sample data and compare the results with values that follow from geometry;
 * the others write small lists, shaders and pictures to a test host. The list is read when a
 * manager is constructed, while a texture is made on the first request for it and then kept, even
 * if making it failed.
 */
#include "textures/proceduraltextures.h"

#include "folders.h"
#include "picture.h"
#include "textures/texelinfo.h"
#include "textures/texturekit.h"

#include <numbers>

using namespace renderer;

// What the sample data declares, as the renderer uses it.
class SampleTextures : public testing::Test {
protected:
    ComPtr<IDirect3DBaseTexture9> get(const std::string& name) {
        const TexturePtr texture = rooms_.textures.manager().getProceduralTexture(name);
        EXPECT_TRUE(texture && texture->getBaseTexture()) << name;
        return texture->getBaseTexture();
    }

private:
    TestRooms rooms_{{.content = sampleDataFolder}};
};

TEST_F(SampleTextures, NormalizeDirections) {
    const auto cube = get("normalize");
    // Each middle is the direction of its face's axis, packed from -1..1 into 0..255: +X is (1, 0,
    // 0), which becomes FF 80 80, and -X becomes 00 80 80. The faces come in Direct3D's order +X,
    // -X, +Y, -Y, +Z, -Z.
    constexpr D3DCOLOR middles[] = {0xFFFF8080, 0xFF008080, 0xFF80FF80, 0xFF800080, 0xFF8080FF, 0xFF808000};
    Picture face;
    for (UINT i = 0; i < 6; ++i) {
        ComPtr<IDirect3DSurface9> surface;
        static_cast<IDirect3DCubeTexture9&>(*cube).GetCubeMapSurface(static_cast<D3DCUBEMAP_FACES>(i), 0,
                                                                     surface.put());
        face = takePicture(surface.get());
        const Picture middle = computePicture(1, 1, [&](int, int) { return colorAt(face, 32, 32); });
        EXPECT_TRUE(matches(middle, computePicture(1, 1, [&](int, int) { return middles[i]; }), {.difference = 3}));
    }
    // After the loop, face is the last one, -Z. Its first corner looks along (1, 1, -1), which has
    // components of 0.577 at length one: 0.5 + 0.577 / 2 = 0.789 gives C9, and 0.211 gives about
    // 37. Without normalizing they would be FF and 00.
    const Picture corner = computePicture(1, 1, [&](int, int) { return colorAt(face, 0, 0); });
    EXPECT_TRUE(matches(corner, computePicture(1, 1, [](int, int) { return 0xFFC9C937; }), {.difference = 2}));
}

// A surface under a sky that is equally bright everywhere gets pi times its brightness, from wherever it looks.
TEST_F(SampleTextures, WeighTheSkyOverASurface) {
    float sum = 0;
    float sides[4];
    for (int side = 0; side < 5; ++side) {
        const float weight = sumTextureFirstChannel(get("skydome" + std::to_string(side + 1)).get()) * 4 / (128 * 128);
        sum += weight;
        // The first texture counts towards the sum alone; the other four are kept as well, because
        // they must weigh the same as each other.
        if (side > 0) sides[side - 1] = weight;
    }
    EXPECT_NEAR(sum, std::numbers::pi, 0.001);
    for (const float side : sides) EXPECT_NEAR(side, sides[0], 0.0001);
}

TEST(ProceduralTexture, IsMadeOnceAndStays) {
    TextureKit kit({.files = {{"tex/procedural.xml", R"(<textures>
        <texture Type='2D' name='half' width='4' height='2' format='A8C8' filename='half.hlsl'/>
        <texture type='2D' name='wrong' width='4' height='2' format='A8C8' filename='wrong.hlsl'/>
        <texture type='precomputed' name='photo' filename='photo.dds'/>
        <texture type='precomputed' name='lost' filename='lost.dds'/>
    </textures>)"}}});
    kit.host.write("tex/half.hlsl",
                   "float4 main(float2 at : POSITION) : COLOR { return float4(at.x > 0.5, 0, 0, 1); }");
    kit.host.write("tex/wrong.hlsl", "float4 main() : COLOR { return nothing; }");
    kit.host.write("tex/photo.dds", kit.flatImage(0xFF102030, 6, 4));
    // Names are matched with their case, so this finds nothing. The zero bytes below show that
    // reading the list has not made a texture yet.
    EXPECT_EQ(kit.textures.manager().getProceduralTexture("Half"), nullptr);
    EXPECT_EQ(kit.textures.manager().proceduralTextureBytes(), 0u);

    const TexturePtr half = kit.textures.manager().getProceduralTexture("half");
    const Picture picture = takePicture(static_cast<IDirect3DTexture9*>(half->getBaseTexture().get()));
    // The shader turns red where x is above 0.5. With four pixels across, pixel 1 has its centre
    // at 1.5 / 4 = 0.375 and stays black, and pixel 2 at 2.5 / 4 = 0.625 is red.
    EXPECT_EQ(colorAt(picture, 1, 1), 0xFF000000);
    EXPECT_EQ(colorAt(picture, 2, 0), 0xFFFF0000);
    EXPECT_EQ(kit.textures.manager().getProceduralTexture("half"), half);
    EXPECT_EQ(kit.textures.manager().proceduralTextureBytes(), 32u);

    const auto photo = kit.textures.manager().getProceduralTexture("photo")->getBaseTexture();
    EXPECT_EQ(firstColor(photo.get()), 0xFF102030);
    // Halving 6 by 4 gives 3 by 2 and then 1 by 1, so three levels are a full chain.
    EXPECT_EQ(photo->GetLevelCount(), 3u);

    // One has a shader that does not compile and the other a file that does not exist. Both still
    // give a texture object, without a Direct3D texture in it, and the first request alone writes
    // to the log.
    for (const char* failing : {"wrong", "lost"}) {
        const size_t lines = kit.logger.lines().size();
        const TexturePtr texture = kit.textures.manager().getProceduralTexture(failing);
        ASSERT_TRUE(texture);
        EXPECT_FALSE(texture->getBaseTexture());
        EXPECT_GT(kit.logger.lines().size(), lines);
        const size_t after = kit.logger.lines().size();
        EXPECT_EQ(kit.textures.manager().getProceduralTexture(failing), texture);
        EXPECT_EQ(kit.logger.lines().size(), after) << "it is not tried again";
    }
}

TEST(ProceduralTexture, NeedsASoundList) {
    // Each list stops at one particular check, and the constructor throws its message behind a
    // common prefix. A width that is no number counts as unspecified, and types and formats are
    // matched with their case: '2d' and 'c8' are refused.
    const struct {
        const char* list;
        const char* error;
    } cases[] = {
        {"<texture/>", "invalid file"},
        {"<textures><Texture name='a'/></textures>", "no texture type specified"},
        {"<textures><Texture type='2D'/></textures>", "no texture name specified"},
        {"<textures><Texture type='2d' name='a'/></textures>", "invalid texture type '2d'"},
        {"<textures><Texture type='2D' name='a' width='x'/></textures>", "no texture width specified"},
        {"<textures><Texture type='cube' name='a' size='8'/></textures>", "no texture filename specified"},
        {"<textures><Texture type='cube' name='a' size='8' filename='f' format='c8'/></textures>",
         "invalid texture format 'c8' (supported formats: C8, C5, A8C8, A8, L8, G16R16, A8L8, G16R16F, R32F, "
         "A32B32G32R32F, DXT1, DXT3, DXT5)"},
        {"<textures><Texture type='precomputed' name='a' filename='f'/><Texture type='precomputed' name='a' "
         "filename='g'/></textures>",
         "duplicated texture with name 'a'"},
    };
    TextureKit kit;
    for (const auto& test : cases) {
        try {
            kit.host.write("tex/procedural.xml", test.list);
            const CTextureManager manager(kit.core, kit.configuration);
            ADD_FAILURE() << test.error;
        } catch (const std::exception& error) {
            EXPECT_EQ(error.what(), std::string("error loading procedural textures file: ") + test.error);
        }
    }
    EXPECT_TRUE(kit.logger.contains("Error in tex/procedural.xml, texture 'a'")) << "it may be one of many";
}

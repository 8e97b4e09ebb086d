/*
 * Draws the pixel shaders of the sample data into float targets and compares the pixels read back
 * with values worked out by hand. A test builds its input textures from functions of x and y,
 * fills the shared quad for the sizes at hand, and then calls draw, which sets all textures,
 * states and constants and copies the target into a Texels. The quad is state kept between calls,
 * so it has to be filled before draw; drawFull does both where target and textures have one size.
 * Two tests stand apart: one only creates every pixel shader for each profile, the other draws a
 * billboard with its own device calls.
 */
#include "core/internalresources.h"
#include "core/profile.h"
#include "folders.h"
#include "host/filesystem.h"
#include "picture.h"
#include "shaders/staticshaders.h"
#include "testdevice.h"
#include "testrooms.h"

#include <gtest/gtest.h>
#include <cmath>
#include <numeric>

using namespace renderer;

// The shaders of the sample data, drawn as the renderer draws with them.

namespace {

// Colours of any range.
struct Texels {
    Texels(uint32_t width, uint32_t height) : width(width), height(height), colors(width * height) {}
    Texels(uint32_t width, uint32_t height, const std::function<CVector4(int x, int y)>& color)
        : Texels(width, height) {
        // Colours lie row after row, as at() reads them: with a width of 8, index 10 is x = 2, y =
        // 1.
        for (uint32_t i = 0; i < colors.size(); ++i) colors[i] = color(i % width, i / width);
    }
    const CVector4& at(uint32_t x, uint32_t y) const { return colors[y * width + x]; }

    uint32_t width, height;
    std::vector<CVector4> colors;
};

// The members after rooms are taken from rooms.core and rooms.host, and members are initialised in
// the order of declaration, so rooms has to stay first.
struct SampleShaders : testing::Test {
    TestRooms rooms{{.configuration = TestRooms::drawing, .content = sampleDataFolder}};
    IDirect3DDevice9& d3d = *rooms.core.device();
    ScreenQuads& quads = rooms.core.quads();
    CStaticShaderDB shaders{rooms.core, rooms.host.vfs};

    ComPtr<IDirect3DTexture9> createTexture(const Texels& texels, UINT levels = 1) {
        ComPtr<IDirect3DTexture9> texture;
        d3d.CreateTexture(texels.width, texels.height, levels, 0, D3DFMT_A32B32G32R32F, D3DPOOL_MANAGED, texture.put(),
                          nullptr);
        // Only level 0 gets the texels. A test that asks for more levels has to write those it
        // reads.
        write(*texture, 0, texels);
        return texture;
    }

    // The texels must have the size of the level: level 2 of a 16x16 texture takes 4x4.
    static void write(IDirect3DTexture9& texture, UINT level, const Texels& texels) {
        D3DLOCKED_RECT locked;
        texture.LockRect(level, &locked, nullptr, 0);
        // Copied by rows because the pitch of a locked texture may be larger than the bytes of its
        // texels.
        for (uint32_t y = 0; y < texels.height; ++y)
            std::copy_n(&texels.at(0, y), texels.width,
                        reinterpret_cast<CVector4*>(static_cast<char*>(locked.pBits) + y * locked.Pitch));
        texture.UnlockRect(level);
    }

    // The quad must be filled already. Textures are read without filtering.
    Texels draw(const char* name, TextureSize size, std::initializer_list<ComPtr<IDirect3DTexture9>> textures,
                const CVector4& c0 = {}) {
        Texels result(size.width, size.height);
        const auto shader = shaders.createPixelShader(name);
        // A shader that can't be made gives the untouched result, so the test goes on to its
        // comparisons instead of using a null pointer.
        if (!shader) return result;
        ComPtr<IDirect3DTexture9> target;
        ComPtr<IDirect3DSurface9> surface, copy;
        d3d.CreateTexture(size.width, size.height, 1, D3DUSAGE_RENDERTARGET, D3DFMT_A32B32G32R32F, D3DPOOL_DEFAULT,
                          target.put(), nullptr);
        target->GetSurfaceLevel(0, surface.put());
        // Setting a target also sets the viewport to its full size, so none has to be set here.
        d3d.SetRenderTarget(0, surface.get());
        // Direct3D 9 wants a depth buffer at least as large as the target. None is needed for a
        // single quad, so targets can have any size.
        d3d.SetDepthStencilSurface(nullptr);
        d3d.SetRenderState(D3DRS_ZENABLE, FALSE);
        d3d.SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
        DWORD sampler = 0;
        // The order of the list is the order of the samplers: the first texture goes to sampler 0,
        // the next to sampler 1.
        for (const auto& texture : textures) {
            d3d.SetTexture(sampler, texture.get());
            for (const auto state : {D3DSAMP_ADDRESSU, D3DSAMP_ADDRESSV})
                d3d.SetSamplerState(sampler, state, D3DTADDRESS_CLAMP);
            // Point sampling returns the stored floats exactly, so a mean in the result can only
            // come from the shader's own arithmetic.
            for (const auto state : {D3DSAMP_MINFILTER, D3DSAMP_MAGFILTER, D3DSAMP_MIPFILTER})
                d3d.SetSamplerState(sampler, state, D3DTEXF_POINT);
            ++sampler;
        }
        d3d.SetPixelShader(shader->shader.get());
        d3d.SetPixelShaderConstantF(0, &c0.x, 1);
        // Applied after c0, so if the shader brings its own value for that register, that value is
        // the one drawn with.
        CStaticShaderConstants(shader).apply(d3d);
        d3d.BeginScene();
        quads.draw();
        d3d.EndScene();

        // A target in the default pool can't be locked. GetRenderTargetData copies it into a
        // system memory surface, which must have the same size and format.
        d3d.CreateOffscreenPlainSurface(size.width, size.height, D3DFMT_A32B32G32R32F, D3DPOOL_SYSTEMMEM, copy.put(),
                                        nullptr);
        d3d.GetRenderTargetData(surface.get(), copy.get());
        D3DLOCKED_RECT locked;
        copy->LockRect(&locked, nullptr, D3DLOCK_READONLY);
        for (uint32_t y = 0; y < size.height; ++y)
            std::copy_n(reinterpret_cast<const CVector4*>(static_cast<char*>(locked.pBits) + y * locked.Pitch),
                        size.width, &result.colors[y * size.width]);
        copy->UnlockRect();
        return result;
    }

    // For a result as large as the textures.
    Texels drawFull(const char* name, TextureSize size, std::initializer_list<ComPtr<IDirect3DTexture9>> textures,
                    const CVector4& c0 = {}) {
        // Target and textures have the same size, so each pixel reads around the texel at its own
        // position.
        quads.fillFullTargetQuad(size, size);
        return draw(name, size, textures, c0);
    }
};

CVector4 grey(float value) {
    return {value, value, value, value};
}

// As the generated shaders of fog volumes store a depth from 0 to 32.
CVector2 encodeDepth(float depth) {
    // The whole part and the fraction are stored apart, both in steps of 1/256. 20.25 becomes
    // 20/256 = 0.078125 and 0.25 * 32/256 = 0.03125.
    const float whole = std::floor(depth);
    return {whole / 256, (depth - whole) * 32 / 256};
}

}  // namespace

TEST(SampleShaderList, CompilesForEveryProfile) {
    host::FolderFileSystem files(sampleDataFolder);
    for (const char16_t* profile : {u"fx_2_0", u"fx_2_a", u"fx_2_b", u"fx_3_0"}) {
        // The profile is an option of the device, so each one needs a new device and a new shader
        // database.
        RendererOptions options = TestDevice::recording();
        options.forcedProfile = profile;
        TestDevice device(options);
        CStaticShaderDB shaders(device, files);
        EXPECT_TRUE(shaders.getBillboardShader());
        for (uint32_t i = 0; i < shaders.count(ShaderStage::pixel); ++i) {
            const std::string name = shaders.getName(ShaderStage::pixel, i);
            EXPECT_TRUE(shaders.createPixelShader(name)) << name << " for " << device.getProfile().name();
        }
    }
}

TEST_F(SampleShaders, TakeMeansOfTheScene) {
    // Two blocks of 4x4 texels. In the left one x and y both run from 0 to 3, with a mean of 1.5;
    // the right one has x = 3 and blue 1 throughout, so a sample taken across the border shows.
    const auto scene = createTexture({8, 4, [](int x, int y) { return CVector4(x < 4 ? x : 3, y, x < 4 ? 0 : 1, 1); }});
    quads.fillScreenQuad({{2, 1}, {8, 4}, {8, 4}});
    const Texels means = draw("Downsample4", {2, 1}, {scene}, {1 / 8.0f, 1 / 4.0f});
    EXPECT_EQ(means.at(0, 0), CVector4(1.5, 1.5, 0, 1));
    EXPECT_EQ(means.at(1, 0), CVector4(3, 1.5, 1, 1));

    // With levels that the device makes; what is below white does not shine.
    const auto constant = [](const CVector4& color) { return [=](int, int) { return color; }; };
    // Three levels of 16, 8 and 4 texels. Level 0 is filled with 9, so that reading it instead of
    // level 2 can't go unnoticed.
    const auto levels = createTexture({16, 16, constant({9, 9, 9, 9})}, 3);
    write(*levels, 2, {4, 4, constant({2, 1, 0.5, 1})});
    quads.fillFullTargetQuad({4, 4}, {4, 4});
    EXPECT_EQ(draw("Downsample4AG", {4, 4}, {levels}, {0.25, 0.25}).at(1, 2), CVector4(2, 1, 0.5, 1));
    // All channels are halved, which keeps the hue; taking 1 away from each would leave (1, 0, 0).
    EXPECT_EQ(draw("HDRDownsampleAG", {4, 4}, {levels}, {0.25, 0.25}).at(1, 2), CVector4(1, 0.5, 0.25, 1));
    // Now the brightest channel is exactly 1, which is still not above white, so nothing may be
    // left.
    write(*levels, 2, {4, 4, constant({1, 0.5, 0.5, 1})});
    EXPECT_EQ(draw("HDRDownsampleAG", {4, 4}, {levels}, {0.25, 0.25}).at(1, 2), CVector4(0, 0, 0, 1));
}

TEST_F(SampleShaders, SpreadLightAlongOneDirection) {
    // One bright texel in the middle. The odd size gives it 15 neighbours on each side, so column
    // i mirrors column 30 - i.
    const auto light = createTexture({31, 31, [](int x, int y) { return grey(x == 15 && y == 15 ? 8 : 0); }});
    const Texels along[] = {drawFull("HDRBlurX", {31, 31}, {light}, {1 / 31.0f}),
                            drawFull("HDRBlurY", {31, 31}, {light}, {1 / 31.0f})};
    const auto sum = [](const Texels& texels) {
        return std::accumulate(texels.colors.begin(), texels.colors.end(), 0.0f,
                               [](float total, const CVector4& color) { return total + color.x; });
    };
    // A blur may move light but not add or lose any, so the sum stays 8.
    EXPECT_NEAR(sum(along[0]), 8, 1e-3);
    EXPECT_NEAR(sum(along[1]), 8, 1e-3);
    // Towards the middle the light must not fall, both sides must agree, and the vertical blur
    // must equal the horizontal one turned. Column 15 of the horizontal blur stays black outside
    // the lit row.
    for (int i = 0; i < 15; ++i) {
        EXPECT_LE(along[0].at(i, 15).x, along[0].at(i + 1, 15).x);
        EXPECT_NEAR(along[0].at(i, 15).x, along[0].at(30 - i, 15).x, 1e-5);
        EXPECT_NEAR(along[0].at(i, 15).x, along[1].at(15, i).x, 1e-5);
        EXPECT_EQ(along[0].at(15, i).x, 0);
    }
}

TEST_F(SampleShaders, ShowAnyBrightness) {
    // Brightness rises from 0 to 1.5 in steps of 0.1, so the last texels are beyond white.
    const auto scene = createTexture({16, 1, [](int x, int) { return grey(x / 10.0f); }});
    const auto nothing = createTexture({4, 1});
    quads.fillDualTexturedQuad({16, 1}, {16, 1}, {4, 1});
    const Texels shown = draw("HDRComposite", {16, 1}, {scene, nothing});
    for (int x = 0; x < 16; ++x) {
        // Texels 0 to 7, up to 0.7, must come out as they went in. Further ones only have to keep
        // rising and stay below 1, so that 1.4 and 1.5 can still be told apart.
        EXPECT_NEAR(shown.at(std::min(x, 7), 0).x, std::min(x, 7) / 10.0f, 1e-5) << "ordinary colours stay";
        EXPECT_GT(shown.at(x, 0).x, x > 0 ? shown.at(x - 1, 0).x : -1) << "brighter is brighter";
        EXPECT_LT(shown.at(x, 0).x, 1);
    }
    // The second texture adds light: with 1 in place of nothing, the same texel of the scene gets
    // brighter.
    EXPECT_GT(
        draw("HDRComposite", {16, 1}, {scene, createTexture({4, 1, [](int, int) { return grey(1); }})}).at(2, 0).x,
        shown.at(2, 0).x);
}

TEST_F(SampleShaders, AddFogByTheWayThroughIt) {
    // The way through the fog is 20.25 - 4.75 = 15.5 steps. At a tenth of a unit each that is 1.55
    // units, by which the colour in c0 is multiplied.
    const CVector2 back = encodeDepth(20.25), front = encodeDepth(4.75);
    const auto depths = createTexture(
        {2, 1, [&](int x, int) { return x == 0 ? CVector4(back.x, back.y, front.x, front.y) : CVector4(); }});
    // A volume that is 3.2 units deep: each of the 32 steps is a tenth of one.
    const Texels fog = drawFull("VFog", {2, 1}, {depths}, {0.5, 0.25, 0, 3.2f * 8});
    EXPECT_NEAR(fog.at(0, 0).x, 0.5 * 1.55, 1e-4);
    EXPECT_NEAR(fog.at(0, 0).y, 0.25 * 1.55, 1e-4);
    // Front and back are equal here, so the way is 0 and no fog is added.
    EXPECT_EQ(fog.at(1, 0), CVector4());
}

TEST_F(SampleShaders, BendThePictureWhereTheRBufferSays) {
    const auto effect = createTexture({100, 2, [](int, int y) { return CVector4(0, 0, y, y); }});
    // Red holds the column, so the red of a result tells which column of the frame was read.
    const auto frame = createTexture({100, 2, [](int x, int) { return CVector4(x, 0, 0, 1); }});
    const auto right = createTexture({100, 2, [](int, int) { return CVector4(1, 0.5, 0, 0); }});
    const Texels bent = drawFull("RBuffer", {100, 2}, {effect, frame, right});
    EXPECT_EQ(bent.at(50, 0), CVector4(50, 0, 0, 1));
    // More than 52 in column 50 means that the picture was read over two texels further right. The
    // frame has no blue, so the blue of 1 comes from the effect.
    EXPECT_GT(bent.at(50, 1).x, 52);
    EXPECT_EQ(bent.at(50, 1).z, 1);
}

TEST_F(SampleShaders, SoftenShadowsButNotAcrossObjects) {
    // Only the quarter with x and y from 16 on is in shadow, which gives one upright and one level
    // edge to look at.
    const auto shadow = createTexture({32, 32, [](int x, int y) { return grey(x < 16 || y < 16 ? 1 : 0); }});
    const auto ground = createTexture({32, 32, [](int, int) { return grey(10); }});
    // Here the depth jumps from 10 to 12 exactly at the edge of the shadow.
    const auto objects = createTexture({32, 32, [](int x, int y) { return grey(x < 16 || y < 16 ? 10 : 12); }});
    const CVector4 texel = {1 / 32.0f, 1 / 32.0f};
    const Texels softX = drawFull("ShadowsBlurX", {32, 32}, {shadow, ground}, texel);
    const Texels softY = drawFull("ShadowsBlurY", {32, 32}, {shadow, ground}, texel);
    // The two texels beside the edge share the light evenly, so the blur favours neither side.
    EXPECT_NEAR(softX.at(15, 24).x + softX.at(16, 24).x, 1, 1e-3);
    EXPECT_GT(softX.at(16, 24).x, 0.1);
    // Row 15 is lit over its full width, and a horizontal blur must not bring in the shadow from
    // the row below.
    EXPECT_NEAR(softX.at(24, 15).x, 1, 1e-5);
    EXPECT_GT(softY.at(24, 16).x, 0.1);
    for (const char* name : {"ShadowsBlurX", "ShadowsBlurY"}) {
        // Texels of another depth must not be mixed in, so both sides of the edge keep their 1 and
        // 0.
        const Texels sharp = drawFull(name, {32, 32}, {shadow, objects}, texel);
        EXPECT_NEAR(sharp.at(15, 24).x, 1, 1e-5);
        EXPECT_NEAR(sharp.at(16, 24).x, 0, 1e-5);
        EXPECT_NEAR(sharp.at(24, 16).x, 0, 1e-5);
    }
}

TEST_F(SampleShaders, WeighTheLightOfTheSky) {
    // The exclusive or changes from texel to texel, so weighting the means of blocks instead of
    // single texels gives another sum. Blue is set in the last row alone, which shows whether the
    // edge is counted.
    const auto color = [](int x, int y) { return CVector4(x / 128.0f, (x ^ y) / 128.0f, y == 127, 1); };
    // Only red is the weight. The 9s would spoil the sums if another channel were used.
    const auto weight = [](int x, int y) { return CVector4((x + y) / 256.0f, 9, 9, 9); };
    double expected[3] = {};
    for (int y = 0; y < 128; ++y) {
        for (int x = 0; x < 128; ++x) {
            const CVector4 c = color(x, y);
            const float w = weight(x, y).x;
            expected[0] += c.x * w;
            expected[1] += c.y * w;
            expected[2] += c.z * w;
        }
    }
    // The first pass adds up blocks of 4x4 texels, 128 to 32 on each side; the second adds up
    // those 1024 sums in a single pixel.
    quads.fillScreenQuad({{32, 32}, {128, 128}, {128, 128}});
    const Texels blocks =
        draw("SkylightP1", {32, 32}, {createTexture({128, 128, color}), createTexture({128, 128, weight})},
             {1 / 128.0f, 1 / 128.0f});
    quads.fillScreenQuad({{1, 1}, {32, 32}, {32, 32}});
    const Texels sum = draw("SkylightP2", {1, 1}, {createTexture(blocks)}, {1 / 32.0f, 1 / 32.0f});
    // Compared as a ratio because the sums differ in size: about 4715 for red, but 95.25 for blue.
    EXPECT_NEAR(sum.at(0, 0).x / expected[0], 1, 1e-4);
    EXPECT_NEAR(sum.at(0, 0).y / expected[1], 1, 1e-4);
    EXPECT_NEAR(sum.at(0, 0).z / expected[2], 1, 1e-4);
}

TEST_F(SampleShaders, SpanBillboardsAroundTheirCenter) {
    ComPtr<IDirect3DTexture9> target;
    ComPtr<IDirect3DSurface9> surface;
    d3d.CreateTexture(16, 16, 1, D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT, target.put(), nullptr);
    target->GetSurfaceLevel(0, surface.put());
    d3d.SetRenderTarget(0, surface.get());
    d3d.SetDepthStencilSurface(nullptr);
    d3d.Clear(0, nullptr, D3DCLEAR_TARGET, 0xFF0000FF, 1, 0);
    d3d.SetRenderState(D3DRS_ZENABLE, FALSE);
    d3d.SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    for (const auto state : {D3DSAMP_MINFILTER, D3DSAMP_MAGFILTER}) d3d.SetSamplerState(0, state, D3DTEXF_POINT);

    // The centre, the identity, half a width of 4 pixels and half a height of 2, with the picture's top row white.
    const float constants[7][4] = {{0.25f, 0.5f, 0, 1}, {1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0},
                                   {0, 0, 0, 1},        {0.5f, 0, 0}, {0, 0.25f, 0}};
    d3d.SetVertexShaderConstantF(0, constants[0], 7);
    d3d.SetVertexShader(shaders.getBillboardShader()->shader.get());
    // The vertices hold just one pair of floats, hence the stride of 8. The position comes from
    // the shader and its constants.
    d3d.SetFVF(D3DFVF_TEX1);
    d3d.SetStreamSource(0, rooms.core.vertexBuffers().quadCorners()->get(), 0, 8);
    d3d.SetPixelShader(rooms.core.internals().textureColor());
    const auto picture = createTexture({2, 2, [](int x, int y) { return CVector4(1, y == 0, x == 0, 1); }});
    d3d.SetTexture(0, picture.get());
    d3d.BeginScene();
    d3d.DrawPrimitive(D3DPT_TRIANGLEFAN, 0, 2);
    d3d.EndScene();
    EXPECT_TRUE(matches(takePicture(target.get()), computePicture(16, 16, [](int x, int y) {
                            // The centre (0.25, 0.5) is pixel (1.25 * 8, 0.5 * 8) = (10, 4). Four
                            // pixels to each side and two up and down cover x from 6 to 13 and y
                            // from 2 to 5, as the right and bottom edges don't belong to the quad.
                            if (x < 6 || x >= 14 || y < 2 || y >= 6) return 0xFF0000FF;
                            return 0xFFFF0000 | (y < 4 ? 0xFF00 : 0) | (x < 10 ? 0xFF : 0);
                        })));
}

/*
 * Checks how the texture manager shares, counts, reloads and shrinks textures, and what a host
 * gets when a texture has the wrong kind or can't be made. Tests of the manager build a fresh
 * TextureKit, write images into its host below tex/ and load them by the rest of the path.
 * firstColor then tells which picture is bound, and the two byte counters tell what the manager
 * still counts as alive. The last two tests need no manager: they check the size of a mip chain
 * and the sum of a channel by worked numbers.
 */
#include "textures/texturemanager.h"

#include "textures/texelinfo.h"
#include "textures/texturekit.h"

using namespace renderer;

namespace {

constexpr D3DCOLOR red = 0xFFFF0000, blue = 0xFF0000FF;

// Puts one option into a configuration: ("texturequality", "1") adds
// <texturequality>1</texturequality> behind NullDev. Name and value go in as they are, so neither
// may hold characters that mean something in XML.
TestRooms::Settings withOption(const std::string& name, const std::string& value) {
    return {.configuration = "<renderer><NullDev/><" + name + ">" + value + "</" + name + "></renderer>"};
}

}  // namespace

TEST(TextureManager, SharesFilesByName) {
    TextureKit kit;
    kit.host.write("tex/wall.tex", kit.flatImage(red, 8, 8));
    TexturePtr first = kit.textures.manager().loadTextureFile(u"wall.tex", false);
    ASSERT_TRUE(first);
    EXPECT_EQ(kit.textures.manager().loadedTextureBytes(), 8u * 8 * 4);
    EXPECT_EQ(kit.textures.manager().loadTextureFile(u"wall.tex", false), first);
    // With true the caller gets a texture of its own: another object, which the count of loaded
    // bytes leaves out.
    const TexturePtr own = kit.textures.manager().loadTextureFile(u"wall.tex", true);
    EXPECT_NE(own, first);
    EXPECT_EQ(kit.textures.manager().loadedTextureBytes(), 8u * 8 * 4);

    // This was the last shared reference, though "own" still lives. The count falls to 0, so the
    // manager itself does not keep a loaded file alive.
    first.reset();
    EXPECT_EQ(kit.textures.manager().loadedTextureBytes(), 0u);
    kit.host.write("tex/wall.tex", kit.flatImage(blue));
    first = kit.textures.manager().loadTextureFile(u"wall.tex", false);
    EXPECT_EQ(firstColor(first->getBaseTexture().get()), blue) << "nobody had it, so the file is read anew";
}

TEST(TextureManager, ReloadsInPlaceWhatCanBeRead) {
    TextureKit kit;
    kit.host.write("tex/a.tex", kit.flatImage(red));
    const TexturePtr texture = kit.textures.manager().loadTextureFile(u"a.tex", false);
    const TextureSourcePtr bound = texture->createInstance();

    // A file that can't be read leaves the old picture in place.
    kit.host.write("tex/a.tex", "no picture");
    kit.textures.manager().reloadTexture(u"a.tex");
    EXPECT_EQ(firstColor(bound->getD3DTexture(TextureKind::flat)), red);

    // "bound" was made before either reload and still finds the new picture, so a reload swaps
    // what is behind the texture and not the texture itself.
    kit.host.write("tex/a.tex", kit.cubeImage(blue, 16));
    kit.textures.manager().reloadTexture(u"a.tex");
    EXPECT_EQ(firstColor(bound->getD3DTexture(TextureKind::cube)), blue) << "it is a cube from now on";
    // Six faces of 16 by 16 pixels with 4 bytes make 6144. The bytes of the flat picture are no
    // longer counted.
    EXPECT_EQ(kit.textures.manager().loadedTextureBytes(), 6u * 16 * 16 * 4);
}

TEST(TextureManager, LeavesOutLevelsForQuality) {
    // The quality is the number of large levels to leave out, within limits. At 1, 256 pixels with
    // 9 levels become 128 with 8. At 5, 512 pixels with 3 levels lose two, because one level must
    // remain. Small pictures stay whole: 64 by 64 is kept even at 30, and the largest 32-bit
    // number must not wrap around.
    const struct {
        const char* quality;
        UINT width, height, levels;
        UINT loadedWidth, loadedLevels;
    } cases[] = {{"0", 256, 256, 9, 256, 9}, {"1", 256, 256, 9, 128, 8},   {"3", 16, 16, 5, 16, 5},
                 {"5", 512, 512, 3, 128, 1}, {"1", 256, 256, 1, 256, 1},   {"2", 64, 8, 7, 64, 7},
                 {"30", 64, 64, 7, 64, 7},   {"4294967295", 8, 8, 4, 8, 4}};
    for (const auto& test : cases) {
        TextureKit kit(withOption("texturequality", test.quality));
        const std::string file = kit.flatImage(red, test.width, test.height, test.levels);
        const auto texture =
            kit.textures.manager().createTextureFromMemory(file.data(), static_cast<uint32_t>(file.size()));
        ASSERT_TRUE(texture);
        D3DSURFACE_DESC desc;
        // The cast holds because flatImage makes a flat texture; a cube has another interface.
        static_cast<IDirect3DTexture9&>(*texture).GetLevelDesc(0, &desc);
        EXPECT_EQ(desc.Width, test.loadedWidth) << test.quality << ", " << test.width;
        EXPECT_EQ(texture->GetLevelCount(), test.loadedLevels) << test.quality << ", " << test.width;
    }
    // A value that is no number makes construction fail. This spelling and the lower-case one
    // above both reach the option.
    EXPECT_THROW(TextureKit(withOption("TextureQuality", "high")), std::exception);
    EXPECT_THROW(TextureKit(withOption("LightmapQuality", "-")), std::exception);
}

TEST(TextureManager, ShowsALabelForTheWrongKind) {
    TextureKit kit;
    const TexturePtr flat = kit.textures.manager().createTexture(4, 4, 1, D3DFMT_A8R8G8B8);
    const TextureSourcePtr bound = flat->createInstance();
    EXPECT_EQ(bound->getD3DTexture(TextureKind::cube), nullptr) << "before anybody prepared it";
    bound->prepare(TextureKind::cube);
    IDirect3DBaseTexture9* label = bound->getD3DTexture(TextureKind::cube);
    ASSERT_TRUE(isCubeTexture(label));
    // The label is opaque magenta.
    EXPECT_EQ(firstColor(label), 0xFFFF00FF);
    bound->prepare(TextureKind::cube);
    // A second prepare must give the same label, not build another.
    EXPECT_EQ(bound->getD3DTexture(TextureKind::cube), label);
    bound->prepare(TextureKind::flat);
    EXPECT_EQ(bound->getD3DTexture(TextureKind::flat), flat->getBaseTexture().get());

    // Three calls of prepare, two of them for a cube, may leave one line about generating.
    const auto generated = std::ranges::count_if(
        kit.logger.lines(), [](const auto& line) { return line.text.find("Generating") != line.text.npos; });
    EXPECT_EQ(generated, 1);
}

TEST(TextureManager, NamesTheTextureBehindALabel) {
    TextureKit kit;
    kit.host.write("tex/sky.tex", kit.cubeImage(blue));
    const TexturePtr cube = kit.textures.manager().loadTextureFile(u"sky.tex", false);
    const TextureSourcePtr bound = cube->createInstance();
    bound->prepare(TextureKind::cube);
    EXPECT_FALSE(kit.logger.contains("sky"));
    // The wrong kind is asked for in two frames, but the log names the file once; otherwise it
    // would grow with every frame.
    for (int frame = 0; frame < 2; ++frame) bound->prepare(TextureKind::flat);
    EXPECT_EQ(
        std::ranges::count(kit.logger.lines(), "tex/sky.tex is a cube, drawn as a picture", &host::Logger::Line::text),
        1);
}

TEST(TextureManager, OutlivedByTheTexturesThatHostsHold) {
    TextureKit kit;
    kit.host.write("tex/a.tex", kit.flatImage(red));
    // A manager apart from the kit's own, so that the test can destroy it while its textures live
    // on.
    auto manager = std::make_unique<CTextureManager>(kit.core, kit.configuration);
    TexturePtr loaded = manager->loadTextureFile(u"a.tex", false);
    TexturePtr created = manager->createDynamicTexture(4, 4);
    // 4 by 4 pixels with 4 bytes each.
    EXPECT_EQ(manager->createdTextureBytes(), 64u);
    created.reset();
    EXPECT_EQ(manager->createdTextureBytes(), 0u);
    // This texture is still held when the manager goes. Its release at the end of the test must
    // not need the manager's counter any more.
    created = manager->createTexture(4, 4, 1, D3DFMT_L8);
    manager.reset();
    const TextureSourcePtr bound = loaded->createInstance();
    bound->prepare(TextureKind::cube);
    // Labels come from the manager. Without it the wrong kind gives null, while the right kind
    // still works.
    EXPECT_EQ(bound->getD3DTexture(TextureKind::cube), nullptr);
    EXPECT_EQ(firstColor(bound->getD3DTexture(TextureKind::flat)), red);
}

TEST(TextureManager, GivesNothingForWhatTheDeviceRefuses) {
    TextureKit kit;
    // Three ways to fail that give an empty pointer and no exception: a width of 0, a file that
    // isn't there, and a path that leaves the texture folder.
    EXPECT_FALSE(kit.textures.manager().createTexture(0, 4, 1, D3DFMT_A8R8G8B8));
    EXPECT_FALSE(kit.textures.manager().loadTextureFile(u"missing.tex", false));
    EXPECT_FALSE(kit.textures.manager().loadTextureFile(u"../outside.tex", false));
}

TEST(TextureManagerDeathTest, EndsTheProcessWithoutVideoMemory) {
    // In this style the test program starts anew for the child process. The failure that is set up
    // below happens in the child and does not reach later tests.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    TextureKit kit;
    EXPECT_EXIT(
        {
            devicehooks::failCreations(devicehooks::Kind::texture, 1);
            kit.textures.manager().createTexture(4, 4, 1, D3DFMT_A8R8G8B8);
        },
        testing::ExitedWithCode(1), "Out of video memory: texturemanager");
}

// Edges are rounded up to powers of two: 100 by 60 counts as 128 * 64 * 4 = 32768. DXT levels
// count by pixels and not by whole blocks, so the last DXT5 level adds 1 byte, and a single DXT1
// pixel, half a byte, gives 0. The depth format gives 0 as well.
TEST(TextureSize, CountsWhatDriversTake) {
    const struct {
        UINT width, height, levels;
        D3DFORMAT format;
        uint32_t bytes;
    } cases[] = {{100, 60, 1, D3DFMT_A8R8G8B8, 32768},
                 {1, 1, 1, D3DFMT_DXT1, 0},
                 {8, 8, 4, D3DFMT_DXT5, 64 + 16 + 4 + 1},
                 {4, 2, 3, D3DFMT_A32B32G32R32F, (8 + 2 + 1) * 16},
                 {16, 16, 1, D3DFMT_D24S8, 0}};
    for (const auto& test : cases)
        EXPECT_EQ(getMipChainSize(test.format, test.width, test.height, test.levels), test.bytes) << test.width;
}

TEST(TextureSum, AddsTheFirstChannel) {
    TextureKit kit;
    const auto sum = [&](D3DFORMAT format, std::initializer_list<uint32_t> words) {
        ComPtr<IDirect3DTexture9> texture;
        // Two pixels in one row: the pitch doesn't matter, and two words fill a format of 32 bits.
        kit.core.device()->CreateTexture(2, 1, 1, 0, format, D3DPOOL_MANAGED, texture.put(), nullptr);
        D3DLOCKED_RECT locked;
        texture->LockRect(0, &locked, nullptr, 0);
        std::ranges::copy(words, static_cast<uint32_t*>(locked.pBits));
        texture->UnlockRect(0);
        return sumTextureFirstChannel(texture.get());
    };
    EXPECT_FLOAT_EQ(sum(D3DFMT_X8R8G8B8, {0x00FF0000, 0x00FFFFFF}), 2);
    // Red is the low half of a word: 0x3C00 is 1 and 0xBC00 is -1, so the sum is 0. The 1 in the
    // upper half is green and must not count.
    EXPECT_FLOAT_EQ(sum(D3DFMT_G16R16F, {0x00003C00, 0x3C00BC00}), 0);
    EXPECT_FLOAT_EQ(sum(D3DFMT_R32F, {0x40000000, 0x3F000000}), 2.5f);
    EXPECT_FLOAT_EQ(sum(D3DFMT_G16R16, {0x0000FFFF, 0xFFFF0000}), 1);
    // One word covers both pixels here. The format has alpha but no red, so the sum is 0 and not
    // an error.
    EXPECT_FLOAT_EQ(sum(D3DFMT_A8, {0xFFFF}), 0);
    // A format that the sum doesn't know ends in an exception, as does a null texture.
    EXPECT_THROW(sum(D3DFMT_A8B8G8R8, {0, 0}), std::runtime_error);
    EXPECT_THROW(sumTextureFirstChannel(nullptr), std::runtime_error);
}

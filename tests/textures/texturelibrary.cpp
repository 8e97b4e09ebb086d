/*
 * Opens texture libraries on small registries and files written for each test, then checks
 * identifiers, log lines, counts and the colour that a bound source shows. A library comes from
 * open, hands out textures by identifier or name, and these create the sources that shown prepares
 * and reads. The kit owns the folder, the texture manager and the counter that the library's
 * callback changes, so it must outlive the library. Files changed on disk show up after a reload,
 * or once nobody holds the texture any more. The last tests read colours on the CPU, without a
 * source.
 */
#include "textures/texturelibrary.h"

#include "textures/texturedata.h"
#include "textures/texturekit.h"

#include <limits>

using namespace renderer;

namespace {

// Labels have 5 bits a channel.
constexpr D3DCOLOR red = 0xFFFF0000, blue = 0xFF0000FF, missing = 0xFF84FF00, invalid = 0xFFFF00FF;

struct LibraryKit : TextureKit {
    // Removes the registry of the rooms, so a library opened without entries finds none and has to
    // start from the masters.
    LibraryKit() { std::filesystem::remove(host.folder / "tex/library.xml"); }

    std::unique_ptr<CTextureLibrary> open(std::string_view entries = {}) {
        // Without entries the file on disk is left alone, so a second open reads what the first
        // one saved.
        if (!entries.empty()) host.write("tex/library.xml", "<Textures>\n" + std::string(entries) + "</Textures>");
        return std::make_unique<CTextureLibrary>(textures.manager(), nullptr, [this] { ++changes; });
    }

    bool logged(std::string_view text) const { return logger.contains(text); }

    int changes = 0;
};

// Prepares and asks again on each call, so a source that a test has held for long shows what the
// library has changed since.
D3DCOLOR shown(ITextureSource& source) {
    source.prepare(TextureKind::flat);
    return firstColor(source.getD3DTexture(TextureKind::flat));
}

}  // namespace

TEST(TextureLibrary, ReadsItsRegistry) {
    LibraryKit kit;
    const auto library = kit.open(R"(
        <Texture ID="rs " Filename="walls/brick" Category="stone"/>
        <Texture ID="RT" Type="NormalMap" Filename="bumps"/>
        <Texture ID="RS" Filename="other"/>
        <Texture ID="RU" Filename="WALLS/BRICK"/>
        <Texture ID="RV" Type="animated" Filename="flag"/>
        <Texture ID="R!" Filename="bad"/>
        <Texture ID="RW"/>
        <Texture ID="RX" Filename="..\..\outside"/>
        <Texture ID="RY" Filename="C:\windows"/>
        <Other ID="RZ" Filename="ignored"/>
        <Texture ID="S0" Filename="&#x416;"/>
)");
    // Identifiers are numbers in base 36: R is 27 and S is 28, so RS is 27 * 36 + 28 = 1000 and S0
    // is 28 * 36 = 1008. Case and the blank after "rs " do not count.
    EXPECT_EQ(library->findTextureID(u"Walls/Brick"), 1000u);
    EXPECT_EQ(library->findTextureID(u"walls\\brick"), 1000u);
    EXPECT_EQ(library->findTextureID(u"bumps"), 1001u);
    // The registry names the capital letter and the search uses the small one, so ignoring case
    // has to work beyond ASCII.
    EXPECT_EQ(library->findTextureID(u"\u0436"), 1008u);
    // Zero means not found. The entry was dropped because its identifier was taken; a file name
    // that differs only in case is refused as well.
    EXPECT_EQ(library->findTextureID(u"other"), 0u);
    // RS, RT and S0 remain.
    EXPECT_TRUE(kit.logged("Number of registered textures: 3"));
    EXPECT_TRUE(kit.logged("duplicated ID of texture \"other\""));
    EXPECT_TRUE(kit.logged("duplicated ID of texture \"WALLS/BRICK\""));
    EXPECT_TRUE(kit.logged("invalid type of texture 'RV'"));
    // The opening tag is row 1 and the literal begins with an empty row 2, so the first texture is
    // in row 3. Rows 8 to 11 have a character that is no digit, no file name, a path that leaves
    // the folder and an absolute path.
    for (const char* row : {"8", "9", "10", "11"})
        EXPECT_TRUE(kit.logged(std::string("error in texture declaration, row: ") + row)) << row;

    ITextureInfo* info = library->getTextureInfo(1000);
    ASSERT_TRUE(info);
    WText category;
    CSafeStringW holder(category);
    info->getCategory(&holder);
    EXPECT_EQ(category, u"stone");
    EXPECT_EQ(library->getTextureInfo(1001)->getType(), 4u);
    EXPECT_FALSE(library->isModified());
}

TEST(TextureLibrary, ShowsWhatIsMissing) {
    LibraryKit kit;
    const auto library = kit.open("<Texture ID='RS' Filename='&#1089;&#1090;&#1077;&#1085;&#1072;'/>");
    // The flag decides about failure: false gives null and logs nothing, true logs and gives a
    // placeholder that keeps the identifier asked for. 2000 is 1 * 1296 + 19 * 36 + 20, hence 1JK
    // in the log.
    EXPECT_FALSE(library->getTexture(2000, false));
    EXPECT_FALSE(kit.logged("was not found"));
    const TexturePtr unknown = library->getTexture(2000, true);
    EXPECT_TRUE(kit.logged("Texture 'ID:1JK' was not found"));
    EXPECT_EQ(unknown->getLibraryID(), 2000u);
    EXPECT_EQ(shown(*unknown->createInstance()), invalid);
    // Identifier 0 also gets a placeholder, but without a line in the log.
    EXPECT_TRUE(library->getTexture(0, true));
    EXPECT_FALSE(kit.logged("'ID:0'"));

    const TexturePtr gone = library->getTextureByName(u"СТЕНА");
    EXPECT_TRUE(kit.logged("Error loading texture \"стена\""));
    const TextureSourcePtr bound = gone->createInstance();
    EXPECT_EQ(shown(*bound), missing);
    // The source was bound while the file was absent. Reloading must reach it through the texture
    // it came from, without a new source.
    kit.host.write("tex/стена.tex", kit.flatImage(blue));
    library->reloadTexture(1000);
    EXPECT_EQ(shown(*bound), blue) << "it has come";
}

TEST(TextureLibrary, KeepsWhatUsersHoldUpToDate) {
    LibraryKit kit;
    kit.host.write("tex/a.tex", kit.flatImage(red));
    auto library = kit.open("<Texture ID='RS' Filename='a'/>");
    TexturePtr texture = library->getTexture(1000, false);
    // While someone holds a texture, asking again gives the same object.
    EXPECT_EQ(library->getTexture(1000, false), texture);
    const TextureSourcePtr first = texture->createInstance(), second = texture->createInstance();
    EXPECT_EQ(shown(*first), red);

    kit.host.write("tex/a.tex", kit.flatImage(blue));
    library->reloadTexture(1000);
    EXPECT_EQ(shown(*first), blue);
    // 4 by 4 pixels of 4 bytes are 64 bytes, so the red version is no longer counted beside the
    // blue one.
    EXPECT_EQ(kit.textures.manager().loadedTextureBytes(), 64u);

    // Removal deletes the file as well and switches both sources to the placeholder, which adds
    // nothing to the loaded bytes. It is the one change reported; the reload before it was not.
    library->removeTexture(1000);
    EXPECT_EQ(shown(*first), invalid);
    EXPECT_EQ(shown(*second), invalid);
    EXPECT_FALSE(kit.host.vfs.exists(u"tex/a.tex"));
    EXPECT_FALSE(library->getTexture(1000, false));
    EXPECT_EQ(kit.changes, 1);
    EXPECT_EQ(kit.textures.manager().loadedTextureBytes(), 0u);

    library.reset();
    texture.reset();
    EXPECT_EQ(shown(*first), invalid) << "the host may hold it longer than the library lives";
}

TEST(TextureLibrary, ForgetsTexturesThatNobodyHolds) {
    LibraryKit kit;
    kit.host.write("tex/a.tex", kit.flatImage(red));
    const auto library = kit.open("<Texture ID='RS' Filename='a'/>");
    { const TextureSourcePtr bound = library->getTexture(1000, false)->createInstance(); }
    // The last holder went with the block above, so the texture was freed. The next request reads
    // the file again and finds blue without a reload.
    EXPECT_EQ(kit.textures.manager().loadedTextureBytes(), 0u);
    kit.host.write("tex/a.tex", kit.flatImage(blue));
    EXPECT_EQ(shown(*library->getTexture(1000, false)->createInstance()), blue);
}

TEST(TextureLibrary, StartsAnewFromTheMasters) {
    LibraryKit kit;
    kit.host.write("root/working/MasterTextures/a#desc.xml", "<TexInfo ID='RS' Type='HDR' Filename='a'/>");
    kit.host.write("root/working/MasterTextures/б#desc.xml", "<TexInfo ID='RT' Filename=");
    kit.host.write("root/working/MasterTextures/c.xml", "<Descriptor type='color'/>");
    // One broken descriptor is logged and skipped; the other still enters the library.
    EXPECT_TRUE(kit.open()->hasTexture(1000));
    EXPECT_TRUE(kit.logged("Invalid master texture desc-file: б#desc.xml"));
    EXPECT_TRUE(kit.logged("Done recreating texture library"));
    // The registry now exists, so this library reads it and does not go through the masters again.
    EXPECT_EQ(kit.open()->getTextureInfo(1000)->getType(), 1u) << "from the file that it saved";

    LibraryKit empty;
    // Without a folder of masters the library opens empty and logs the reason. A registry that
    // exists but is broken throws instead, as the next call shows.
    empty.open();
    EXPECT_TRUE(empty.logged("Can't recreate texture library: error getting list of files"));
    EXPECT_THROW(empty.open("<Texture"), std::exception);
}

// Starting anew would end in a file with only what has a master.
TEST(TextureLibrary, IsNotReplacedWhenItCannotBeRead) {
    LibraryKit kit;
    kit.host.write("root/working/MasterTextures/a#desc.xml", "<TexInfo ID='RS' Filename='a'/>");
    std::filesystem::create_directory(kit.host.folder / "tex/library.xml");  // is there, and opens for nobody
    EXPECT_THROW(kit.open(), gen_exception);
}

TEST(TextureLibrary, EnumeratesWhileItChanges) {
    LibraryKit kit;
    auto library = kit.open(
        "<Texture ID='RS' Filename='a'/><Texture ID='RT' Filename='b'/>"
        "<Texture ID='RU' Filename='c'/>");
    const ReleasePtr<ILibTextureEnum> textures(library->createEnumerator());
    uint64_t identifier = 0;
    textures->next()->getID(&identifier);
    EXPECT_EQ(identifier, 1000u);
    library->removeTexture(1000);
    // 1001 would have come next. The enumerator has to step over it to 1002 and not stop or return
    // a removed entry.
    library->removeTexture(1001);
    textures->next()->getID(&identifier);
    EXPECT_EQ(identifier, 1002u);
    EXPECT_EQ(textures->next(), nullptr);
    textures->reset();
    EXPECT_TRUE(textures->next());
    // The enumerator may outlive the library and then finds nothing more.
    library.reset();
    EXPECT_EQ(textures->next(), nullptr);
}

// Colours on the CPU

TEST(TextureData, IsBlendedBetweenTexels) {
    TextureKit kit;
    ComPtr<IDirect3DSurface9> surface;
    kit.core.device()->CreateOffscreenPlainSurface(2, 2, D3DFMT_A8R8G8B8, D3DPOOL_SCRATCH, surface.put(), nullptr);
    D3DLOCKED_RECT locked;
    surface->LockRect(&locked, nullptr, 0);
    const D3DCOLOR colors[2][2] = {{0xFF000000, 0xFFFF0000}, {0xFF00FF00, 0x330000FF}};
    for (int y = 0; y < 2; ++y)
        std::copy_n(colors[y], 2, reinterpret_cast<D3DCOLOR*>(static_cast<char*>(locked.pBits) + y * locked.Pitch));
    surface->UnlockRect();

    const CTextureData data(*surface);
    const float none = std::numeric_limits<float>::quiet_NaN();
    // Texel i lies at i / width, so u = 0.25 on 2 texels is halfway between the first and the
    // second. Positions outside are clamped, not repeated: 0.99 gives 1.98 and stays at the last
    // texel, -3 at the first. 1e20 exceeds the range of integers and must still end at the last
    // texel, while NaN ends at the first. Alpha 0x33 is 51 / 255 = 0.2.
    const struct {
        CVector2 at;
        ColorRGBA color;
    } cases[] = {{{0, 0}, {0, 0, 0, 1}},     {{0.25f, 0}, {0.5f, 0, 0, 1}}, {{0, 0.25f}, {0, 0.5f, 0, 1}},
                 {{1, 1}, {0, 0, 1, 0.2f}},  {{0.99f, 0}, {1, 0, 0, 1}},    {{-3, -1}, {0, 0, 0, 1}},
                 {{1e20f, 0}, {1, 0, 0, 1}}, {{none, none}, {0, 0, 0, 1}}};
    for (const auto& test : cases) {
        const ColorRGBA color = data.sample(test.at);
        EXPECT_NEAR(color.r, test.color.r, 1e-6) << test.at.x << ", " << test.at.y;
        EXPECT_NEAR(color.g, test.color.g, 1e-6) << test.at.x << ", " << test.at.y;
        EXPECT_NEAR(color.b, test.color.b, 1e-6) << test.at.x << ", " << test.at.y;
        EXPECT_NEAR(color.a, test.color.a, 1e-6) << test.at.x << ", " << test.at.y;
    }
}

TEST(TextureData, IsSharedAndKnowsItsKind) {
    LibraryKit kit;
    kit.host.write("tex/flat.tex", kit.flatImage(red));
    kit.host.write("tex/cube.tex", kit.cubeImage(0xFF000000));  // the sides differ in blue
    const auto library = kit.open(
        "<Texture ID='RS' Filename='flat'/><Texture ID='RT' Filename='cube'/>"
        "<Texture ID='RU' Filename='gone'/>");
    const auto data = library->getTextureData(1000);
    ASSERT_TRUE(data);
    EXPECT_EQ(data->sample({0.5f, 0.5f}), (ColorRGBA{1, 0, 0, 1}));
    // Data still held is shared, so the second request gives the same object.
    EXPECT_EQ(library->getTextureData(1000), data);
    EXPECT_FALSE(library->getCubeTextureData(1000));
    EXPECT_FALSE(library->getTextureData(1001));
    // Even while a placeholder for the absent file is held, its picture must not be passed off as
    // data of the texture.
    const TexturePtr placeholder = library->getTexture(1002, false);
    EXPECT_FALSE(library->getTextureData(1002));
    EXPECT_FALSE(library->getTextureData(0));

    const auto cube = library->getCubeTextureData(1001);
    ASSERT_TRUE(cube);
    // The component with the largest magnitude picks the side, in the order +X, -X, +Y, -Y, +Z,
    // -Z, and the length does not matter. In (1, -1, 1) all are equal, and y wins with side 3.
    // Blue is the number of the side, so side 3 reads 3 / 255.
    const CVector3 directions[] = {{2, 1, 1}, {-1, 0, 0}, {0, 3, 0}, {1, -1, 1}, {0, 0, 1}, {0.5f, 0, -1}};
    for (int face = 0; face < 6; ++face) EXPECT_NEAR(cube->sample(directions[face]).b, face / 255.0, 1e-6) << face;
    // A zero vector has no largest component, but must still give an opaque colour from some side.
    EXPECT_EQ(cube->sample(CVector3{}).a, 1) << "the direction of nothing";
}

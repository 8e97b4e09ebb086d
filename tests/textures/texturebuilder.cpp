/*
 * Drives the texture builder from loading to saving and checks pixels, formats, surface counts and
 * saved bytes. Pictures come from files, memory or lists of colours; each test changes them
 * through the image interface, then reads them back through the storage behind it with colorsOf
 * and formatOf. Compressed results take a longer way: they are saved, loaded by the texture
 * manager and read with firstColor, since colorsOf needs 32 bits a pixel. Surfaces of cubes and
 * packs form one flat list, so a level of a side or frame is found by calculation. The library
 * test needs its originals on disk before it rebuilds anything.
 */
#include "textures/texturebuilder.h"

#include "damage.h"
#include "foundation/math.h"
#include "foundation/streams.h"
#include "textures/imagestorage.h"
#include "textures/texturekit.h"
#include "textures/texturelibrary.h"

#include <system.h>

using namespace renderer;

namespace {

using ImagePtr = ReleasePtr<ITBImage>;
using Colors = std::vector<D3DCOLOR>;

// Both helpers wrap the raw pointer of the builder at once, so a failed load is an empty pointer
// that a test can check directly.
struct BuilderKit : TextureKit {
    ImagePtr load(const std::string& file, bool* wasDDS = nullptr) {
        return ImagePtr(builder.loadImageFromMemory(file.data(), static_cast<uint32_t>(file.size()), wasDDS));
    }
    ImagePtr make(uint32_t width, const Colors& colors, bool hasAlpha = true) {
        // The height follows from the number of colours: 30 colours at width 6 make 5 rows. A
        // remainder would be dropped, and the width must not be 0.
        const auto height = static_cast<uint32_t>(colors.size()) / width;
        return ImagePtr(builder.createImageFromPixels(colors.data(), width, height, hasAlpha));
    }

    CTextureBuilder& builder = textures.builder();
};

// Pictures of 32 bits a pixel.
Colors colorsOf(ITBImage& image, uint32_t surface = 0) {
    // Needs 32 bits a pixel, because the rows are read as D3DCOLOR. They are fetched one by one,
    // since the pitch of a surface may exceed its width.
    const LockedSurface locked(storageOf(image)->getSurface(surface), D3DLOCK_READONLY);
    Colors colors;
    for (uint32_t y = 0; y < locked.height(); ++y)
        colors.insert(colors.end(), locked.row<D3DCOLOR>(y), locked.row<D3DCOLOR>(y) + locked.width());
    return colors;
}

// Looks at surface 0 only, which stands for the further levels, sides or frames.
D3DFORMAT formatOf(ITBImageBase& image) {
    D3DSURFACE_DESC desc;
    storageOf(image)->getSurface(0)->GetDesc(&desc);
    return desc.Format;
}

std::string save(ITBImageBase& image) {
    CMemoryWriteStream stream;
    EXPECT_TRUE(image.saveToStream(&stream));
    return stream.bytes;
}

}  // namespace

TEST(TextureBuilder, LoadsPicturesWithTheLevelsOfTheirFiles) {
    BuilderKit kit;
    bool wasDDS = false;
    // Zero levels ask Direct3D for the full chain: 256, 128, 64, 32, 16, 8, 4, 2 and 1 along the
    // longer edge make the 9 surfaces expected below.
    const ImagePtr levels = kit.load(kit.flatImage(0xFF123456, 256, 128, 0), &wasDDS);
    EXPECT_TRUE(wasDDS);
    EXPECT_EQ(storageOf(*levels)->getSurfaceCount(), 9u);

    // The list of characters keeps the zero bytes, at which a C string would end. Its 18 bytes and
    // the 12 letters make the 30 bytes passed to loadHDRImageFromMemory below.
    std::string targa = {0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 4, 0, 1, 0, 24, 0};
    targa += "bgrbgrbgrbgr";
    kit.host.write("picture.tga", targa);
    const ImagePtr picture(
        kit.builder.loadImageFromFile((kit.host.folder / "picture.tga").u16string().c_str(), &wasDDS));
    ASSERT_TRUE(picture);
    EXPECT_FALSE(wasDDS);
    EXPECT_EQ(storageOf(*picture)->getSurfaceCount(), 1u);
    uint32_t width, height;
    queryInterface<ITBImage2D>(picture->getStorageInterface())->getSize(&width, &height);
    EXPECT_EQ(width, 4u);
    EXPECT_EQ(height, 1u);

    // Starts as true, so the check below also proves that the loader writes the flag. It tells
    // what the source held: false for this picture although the result is made of floats, true
    // once that result has been saved and loaded again.
    bool wasFloat = true;
    const ReleasePtr<ITBHImage> hdr(kit.builder.loadHDRImageFromMemory(targa.data(), 30, &wasDDS, &wasFloat));
    ASSERT_TRUE(hdr);
    EXPECT_FALSE(wasFloat);
    EXPECT_EQ(formatOf(*hdr), D3DFMT_A32B32G32R32F);
    const std::string file = save(*hdr);
    const ReleasePtr<ITBHImage> again(kit.builder.loadHDRImageFromMemory(file.data(), file.size(), nullptr, &wasFloat));
    EXPECT_TRUE(wasFloat);

    EXPECT_FALSE(kit.load("no picture"));
    EXPECT_FALSE(kit.builder.loadImageFromFile(u"no/such/file", nullptr));
    EXPECT_FALSE(kit.builder.loadHDRImageFromFile(u"/", nullptr, nullptr)) << "a folder";
    // The product is 2^60 pixels, which is 0 in 32 bits. The call has to refuse such a size before
    // it touches the colours, which are null here.
    EXPECT_FALSE(kit.builder.createImageFromPixels(nullptr, 1 << 30, 1 << 30, true));
}

TEST(TextureBuilder, LetsTheHostWriteTexels) {
    BuilderKit kit;
    const ImagePtr image = kit.make(2, {1, 2, 3, 4});
    auto& flat = *queryInterface<ITBImage2D>(image->getStorageInterface());
    uint32_t pitch = 0;
    auto* row = static_cast<char*>(flat.lock(0, false, &pitch));
    ASSERT_TRUE(row);
    // The pitch counts bytes, so it is added to the char pointer before the cast. Row 1, column 1
    // of this 2 by 2 picture is the fourth colour.
    reinterpret_cast<D3DCOLOR*>(row + pitch)[1] = 0xFF00FF00;
    // Has to come before colorsOf, which locks the same surface again.
    flat.unlock(0);
    EXPECT_EQ(colorsOf(*image), (Colors{1, 2, 3, 0xFF00FF00}));
    EXPECT_EQ(flat.lock(1, true, &pitch), nullptr) << "there is one level";

    const std::filesystem::path file = kit.host.folder / "picture.png";
    EXPECT_TRUE(flat.savePNG(file.u16string().c_str()));
    // PNG loses nothing, so even the colours 1, 2 and 3 must return exactly, though their alpha is
    // 0.
    EXPECT_EQ(colorsOf(*ImagePtr(kit.builder.loadImageFromFile(file.u16string().c_str(), nullptr))), colorsOf(*image));
    EXPECT_FALSE(image->saveToFile(u"/no/such/folder/file"));
}

TEST(TextureBuilder, ChangesColours) {
    // Gamma 2 takes the square root of a channel: 0x80 is about 0.502, its root about 0.709, which
    // is 0xB5; alpha stays. Alpha from colour is the mean: (0x30 + 0x60 + 0xC0) / 3 = 0x70.
    // Scaling a normal map by 2 doubles x and y, then restores length one: x 0.5 and z 0.87 become
    // 1 and 0.87, then about 0.75 and 0.66, stored as 0xE0 and 0xD3. Black is kept as it is and
    // not scaled like a direction.
    const struct {
        D3DCOLOR before, after;
        void (*change)(ITBImage&);
    } cases[] = {
        {0xFF808080, 0xFFB5B5B5, [](ITBImage& image) { image.applyGamma(2); }},
        {0xFF000000, 0xFF000000, [](ITBImage& image) { image.applyGamma(2); }},
        {0x40FF8000, 0x40FFB500, [](ITBImage& image) { image.applyGamma(2); }},
        {0xFF3060C0, 0x703060C0, [](ITBImage& image) { image.setAlphaFromColour(); }},
        {0xFFBF80EE, 0xFFE080D3, [](ITBImage& image) { image.scaleNormalMap(2); }},
        {0xFF8080FF, 0xFF8080FF, [](ITBImage& image) { image.scaleNormalMap(2); }},
        {0xFF000000, 0xFF000000, [](ITBImage& image) { image.scaleNormalMap(2); }},
        {0xFF123456, 0xFF123456, [](ITBImage& image) { image.convert(ITBImage::rgb); }},
    };
    BuilderKit kit;
    for (const auto& [before, after, change] : cases) {
        const ImagePtr image = kit.make(1, {before});
        change(*image);
        EXPECT_EQ(colorsOf(*image)[0], after) << std::hex << before;
    }
}

TEST(TextureBuilder, ComputesLevelsAndNormals) {
    BuilderKit kit;
    // A chessboard of two black and two white pixels averages to 127.5, so rounding either way is
    // accepted.
    const ImagePtr image = kit.make(2, {0xFF000000, 0xFFFFFFFF, 0xFFFFFFFF, 0xFF000000});
    image->generateMipmaps();
    ASSERT_EQ(storageOf(*image)->getSurfaceCount(), 2u);
    EXPECT_NEAR(colorsOf(*image, 1)[0] & 0xFF, 128, 1);

    // The heights rise to the right in a single row. Pixel 1 has a neighbour on both sides, so the
    // treatment of the border does not matter; x must turn negative, below 0x80, while y stays
    // level at 128.
    const ImagePtr slope = kit.make(4, {0xFF000000, 0xFF404040, 0xFF808080, 0xFFC0C0C0});
    slope->computeNormalMap(1);
    const D3DCOLOR normal = colorsOf(*slope)[1];
    EXPECT_LT(normal >> 16 & 0xFF, 100u) << "leans away from what is higher";
    EXPECT_EQ(normal >> 8 & 0xFF, 128u);
}

TEST(TextureBuilder, CompressesPictures) {
    BuilderKit kit;
    // The automatic choice changes between alpha 0xE5 and 0xE6. The colours are ones that the
    // formats can hold exactly: channels of 0 or 255, and alpha 0x88, which is 8 * 17 and fits the
    // 4 bits of DXT3.
    const struct {
        uint32_t format;
        D3DCOLOR color;
        D3DFORMAT result;
    } cases[] = {
        {ITBImage::automatic, 0xE6FF0000, D3DFMT_DXT1}, {ITBImage::automatic, 0xE5FF0000, D3DFMT_DXT5},
        {ITBImage::alpha, 0x55FFFFFF, D3DFMT_A8},       {ITBImage::dxt1, 0xFF00FF00, D3DFMT_DXT1},
        {ITBImage::dxt3, 0x8800FF00, D3DFMT_DXT3},      {ITBImage::dxt5, 0x8800FF00, D3DFMT_DXT5},
    };
    for (const auto& [format, color, result] : cases) {
        // 30 colours make 6 by 5 pixels, which is no multiple of the 4 by 4 blocks of DXT. The
        // levels are 6x5, 3x2 and 1x1.
        const ImagePtr image = kit.make(6, Colors(30, color));
        image->generateMipmaps();
        image->convert(format);
        EXPECT_EQ(formatOf(*image), result);
        EXPECT_EQ(storageOf(*image)->getSurfaceCount(), 3u);
        const std::string file = save(*image);
        const auto texture =
            kit.textures.manager().createTextureFromMemory(file.data(), static_cast<uint32_t>(file.size()));
        // DXT1 comes back opaque here, so 0xE6FF0000 is read as 0xFFFF0000. A8 keeps nothing but
        // alpha: 0x55FFFFFF is read as 0x55000000.
        const D3DCOLOR opaque = result == D3DFMT_DXT1 ? 0xFF000000 : 0;
        EXPECT_EQ(firstColor(texture.get()), result == D3DFMT_A8 ? color & 0xFF000000 : color | opaque)
            << std::hex << color;
    }
    const ImagePtr image = kit.make(1, {0xFF00FF00});
    // An unknown format throws and must leave the picture usable; the pixel is checked afterwards
    // and the same image is converted again.
    EXPECT_THROW(image->convert(7), std::exception);
    EXPECT_EQ(colorsOf(*image)[0], 0xFF00FF00);
    image->convertToNormalMapDXT();
    const std::string file = save(*image);
    const auto texture =
        kit.textures.manager().createTextureFromMemory(file.data(), static_cast<uint32_t>(file.size()));
    EXPECT_EQ(firstColor(texture.get()), 0x0000FF00) << "x in alpha, y in green";
}

TEST(TextureBuilder, JoinsSixPicturesToACube) {
    BuilderKit kit;
    // Keeps the pictures alive, since the array for the builder holds bare pointers. Each side
    // gets its number as blue, so a mixed-up order would show.
    std::vector<ImagePtr> owned;
    ITBImage* images[6];
    for (D3DCOLOR i = 0; i < 6; ++i) {
        owned.push_back(kit.make(64, Colors(64 * 64, 0xFF000000 + i)));
        images[i] = owned.back().get();
    }
    const ImagePtr cube(kit.builder.createCubeImage(images));
    ASSERT_TRUE(cube);
    EXPECT_EQ(cube->getKind(), ITBImageBase::cube);
    cube->generateMipmaps();
    // An edge of 64 has 7 levels, and 6 sides make 42 surfaces. The levels of one side lie
    // together, so side 1, level 1 is surface 1 * 7 + 1 = 8.
    EXPECT_EQ(storageOf(*cube)->getSurfaceCount(), 42u);
    EXPECT_EQ(colorsOf(*cube, 8), Colors(32 * 32, 0xFF000001)) << "side 1, level 1";

    const ImagePtr oblong = kit.make(64, Colors(64 * 32)), small = kit.make(32, Colors(32 * 32));
    const ImagePtr opaque = kit.make(64, Colors(64 * 64), false);
    // Each of these replaces side 4 while the other five stay valid: half the height, half the
    // edge, no alpha, a cube instead of a flat picture, and null. A cube needs six equal squares,
    // so one wrong side is enough for an empty result.
    for (ITBImage* wrong : {oblong.get(), small.get(), opaque.get(), cube.get(), static_cast<ITBImage*>(nullptr)}) {
        images[4] = wrong;
        EXPECT_FALSE(kit.builder.createCubeImage(images));
    }
}

TEST(TexturePack, ComesBackAsItWas) {
    BuilderKit kit;
    const ImagePtr pack(kit.builder.createImagePack());
    auto& frames = *queryInterface<ITBImagePack>(pack->getStorageInterface());
    std::string files;
    // The pack takes over the reference that release() gives up, so the frames must not be
    // released here as well.
    for (D3DCOLOR i = 0; i < 4; ++i) frames.add(kit.make(4, Colors(16, 0xFF000000 + i)).release());
    frames.remove(1);
    // An index past the end and a null frame change nothing, which leaves 4 - 1 = 3 frames. Later
    // frames move up: index 2 now holds the one made as number 3.
    frames.remove(17);
    frames.add(nullptr);
    ASSERT_EQ(frames.getCount(), 3u);
    EXPECT_EQ(colorsOf(*pack, 2)[0], 0xFF000003);

    const std::string file = save(*pack);
    const std::filesystem::path path = kit.host.folder / "frames.pack";
    EXPECT_TRUE(pack->saveToFile(path.u16string().c_str()));
    EXPECT_EQ(kit.host.read("frames.pack"), file);
    EXPECT_FALSE(pack->saveToFile(u"/no/such/folder/file"));

    const ImagePtr again(kit.builder.loadImagePackFromFile(path.u16string().c_str()));
    ASSERT_TRUE(again);
    EXPECT_EQ(again->getKind(), ITBImageBase::pack);
    EXPECT_EQ(save(*again), file);
    const ImagePtr copy(again->clone());
    copy->generateMipmaps();
    copy->convert(ITBImage::dxt1);
    // Each 4 by 4 frame has the levels 4, 2 and 1, so 3 frames give 9 surfaces. Saving the source
    // again shows that the clone shares no pixels with it.
    EXPECT_EQ(storageOf(*copy)->getSurfaceCount(), 9u);
    EXPECT_EQ(save(*again), file) << "a copy was changed";

    // A damaged file may be refused or still load, but one cut below a quarter of its length must
    // not produce a pack.
    forEachDamagedCopy(file, 300, [&](const std::string& damaged) {
        CMemoryReadStream stream(damaged);
        const ImagePtr image(kit.builder.loadImagePack(&stream));
        EXPECT_TRUE(!image || damaged.size() >= file.size() / 4);
    });
}

// The whole way of a texture: from the original through the compression program into the library, and once more.
TEST(TextureBuilder, MakesTheFilesOfTheLibrary) {
    BuilderKit kit;
    CTextureLibrary& library = kit.textures.library();
    const auto keepOriginal = [&](const std::string& name, ITBImage& image, const std::string& end = "") {
        kit.host.write("root/working/MasterTextures/" + name + ".dds", save(image) + end);
    };
    Colors colors;
    // The channels rise by 3, 2 and 1 a step and reach 189, 126 and 63 at most, so none carries
    // into the next and all 64 pixels differ.
    for (D3DCOLOR i = 0; i < 64; ++i) colors.push_back(0xFF000000 + i * 0x030201);
    const ImagePtr picture = kit.make(8, colors), normals = kit.make(8, Colors(64, 0xFF8080FF));
    const ImagePtr frames(kit.builder.createImagePack());
    for (int i = 0; i < 2; ++i)
        queryInterface<ITBImagePack>(frames->getStorageInterface())->add(kit.make(8, colors).release());

    keepOriginal("wall", *picture);
    keepOriginal("bumps", *normals);
    // The length 5 is given because the tail contains zero bytes, at which a plain C string would
    // end.
    keepOriginal("fire", *frames, std::string("\x0a\0\0\0\1", 5));
    library.addColor(static_cast<uint32_t>(TextureFormat::dxt5), picture.get(), u"wall");
    library.addNormalMap(normals.get(), u"bumps");
    library.addAnimated(static_cast<uint32_t>(TextureFormat::dxt1), frames.get(), u"fire", 10, true);
    for (const char* name : {"wall", "bumps", "fire"}) {
        const std::string path = std::string("tex/") + name + ".tex", file = kit.host.read(path);
        // A DDS file starts with 128 bytes of magic number and header, so a larger one also holds
        // pixels.
        EXPECT_GT(file.size(), 128u) << name;
        // Destroys the file in the library, so equal bytes afterwards can only come from the
        // rebuild. This also needs the compression to give the same result each time.
        kit.host.write(path, "lost");
        EXPECT_TRUE(library.rebuildFromMaster(library.findTextureID(platform::toUtf16(name).c_str()))) << name;
        EXPECT_EQ(kit.host.read(path), file) << name;
    }
}

TEST(RemappedNormals, AreTurnedByTheTriangleThatCoversThem) {
    constexpr uint32_t edge = 16;
    const CVector2 triangle[] = {{0, 0}, {0.5f, 0}, {0, 0.5f}};
    CMatrix3 frames[3];
    BuilderKit kit;
    const ImagePtr image = kit.make(edge, Colors(edge * edge, 0xFF80FF80));
    // The coordinates and frames go in as pointers to their first floats, so both arrays must lie
    // without gaps, with one frame for each of the three corners.
    image->remapNormalMap(1, &triangle[0].x, &frames[0].rows[0].x);
    const Colors colors = colorsOf(*image);
    // In pixels the corners are (0, 0), (8, 0) and (0, 8). Pixel (2, 2) lies inside; (10, 2) lies
    // outside but near enough to receive the extended border; (14, 14) is too far away and keeps
    // the neutral 0x7F7F7F.
    EXPECT_EQ(colors[2 * edge + 2], 0xFF8080FF) << "up";
    EXPECT_EQ(colors[2 * edge + 10], 0xFF8080FF) << "the border goes on";
    EXPECT_EQ(colors[14 * edge + 14], 0xFF7F7F7F) << "nothing";

    // On one line, and yet with an area once they are snapped to the raster.
    const CVector2 line[] = {
        {2.5f / edge, 2.5f / edge}, {4.5f / edge, 2.53125f / edge}, {8.5f / edge, 2.59375f / edge}};
    // In pixels the corners are (2.5, 2.5), (4.5, 2.53125) and (8.5, 2.59375). Both pieces rise by
    // 1/64 a pixel, so the true area is 0 and the whole picture must stay neutral.
    const ImagePtr empty = kit.make(edge, Colors(edge * edge, 0xFF80FF80));
    empty->remapNormalMap(1, &line[0].x, &frames[0].rows[0].x);
    EXPECT_EQ(colorsOf(*empty), Colors(edge * edge, 0xFF7F7F7F));

    // Singular frames have no normals, but do no harm.
    const ImagePtr broken = kit.make(edge, Colors(edge * edge, 0xFF80FF80));
    for (CMatrix3& frame : frames) frame = {{{}, {}, {}}};
    broken->remapNormalMap(1, &triangle[0].x, &frames[0].rows[0].x);
    // Black marks a pixel that was covered but got no usable normal, unlike the grey of a pixel
    // that no triangle reached.
    EXPECT_EQ(colorsOf(*broken)[2 * edge + 2], 0xFF000000);
}

TEST(Screenshot, IsTakenInFullScreenOnly) {
    // The temporary rooms are gone at the end of this statement, before the full-screen ones below
    // are set up.
    EXPECT_THROW(TestRooms().textures.createImageFromFrontBuffer(), std::runtime_error);
    TestRooms screen({.display = {.width = 64, .height = 48, .refreshRate = 60}});
    const ImagePtr picture(screen.textures.createImageFromFrontBuffer());
    EXPECT_EQ(formatOf(*picture), D3DFMT_X8R8G8B8);
    EXPECT_EQ(colorsOf(*picture).size(), 64u * 48);
}

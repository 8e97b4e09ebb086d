/*
 * Reads and writes whole picture files and compares the pixels that come back. The usual path is
 * loadFile or a buffer made here, then openImage for the description, then read for the texels
 * from a chosen level on. Samples on disk cover the many kinds of file, while DDS and PNG are also
 * written from random images and read again. The remaining tests feed files that are damaged or
 * make unreasonable claims, and expect a picture of sensible size or a std::runtime_error.
 */
#include "image/imagefile.h"

#include "folders.h"
#include "image/convert.h"
#include "image/png.h"
#include "peakmemory.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

using namespace image;

namespace {

const std::filesystem::path samples = std::string(testDataFolder) + "/images";

const PixelFormat& format(D3DFORMAT code) {
    return *findPixelFormat(code);
}

// A span does not own its bytes, so the buffer behind it has to outlive the view and the reading.
// That is why the tests keep written files in named vectors.
FileContent view(std::span<const uint8_t> bytes) {
    return {bytes, nullptr};
}

// The fixed seed gives the same bytes in each run, so a failure can be repeated. The generator
// hides the name of the function inside it.
Image random(D3DFORMAT code, uint32_t width, uint32_t height, uint32_t levels, uint32_t faces) {
    Image image(format(code), width, height, levels, faces);
    std::mt19937 random(1);
    for (uint64_t i = 0; i < image.size(); ++i) image.bytes[i] = static_cast<uint8_t>(random());
    return image;
}

}  // namespace

// Each sample holds the same six pixels.
TEST(ImageFile, ReadsEveryKind) {
    struct Case {
        const char* file;
        D3DXIMAGE_FILEFORMAT kind;
        D3DFORMAT format;
    };
    // clang-format off
    const Case cases[] = {
        {"rgb.png",      D3DXIFF_PNG, D3DFMT_X8R8G8B8},
        {"gamma.png",    D3DXIFF_PNG, D3DFMT_X8R8G8B8},  // the values count, whatever brightness they stand for
        {"palette.png",  D3DXIFF_PNG, D3DFMT_X8R8G8B8},
        {"rgb16.png",    D3DXIFF_PNG, D3DFMT_A16B16G16R16},
        {"24.bmp",       D3DXIFF_BMP, D3DFMT_X8R8G8B8},
        {"8.bmp",        D3DXIFF_BMP, D3DFMT_X8R8G8B8},
        {"4.bmp",        D3DXIFF_BMP, D3DFMT_X8R8G8B8},
        {"masks.bmp",    D3DXIFF_BMP, D3DFMT_X8R8G8B8},
        {"24.dib",       D3DXIFF_DIB, D3DFMT_X8R8G8B8},
        {"24.tga",       D3DXIFF_TGA, D3DFMT_X8R8G8B8},
        {"packed.tga",   D3DXIFF_TGA, D3DFMT_A8R8G8B8},
        {"palette.tga",  D3DXIFF_TGA, D3DFMT_X8R8G8B8},
        {"text.ppm",     D3DXIFF_PPM, D3DFMT_X8R8G8B8},
        {"binary.ppm",   D3DXIFF_PPM, D3DFMT_X8R8G8B8},
        {"binary16.ppm", D3DXIFF_PPM, D3DFMT_X8R8G8B8},
        {"little.pfm",   D3DXIFF_PFM, D3DFMT_A32B32G32R32F},
        {"big.pfm",      D3DXIFF_PFM, D3DFMT_A32B32G32R32F},
        {"plain.hdr",    D3DXIFF_HDR, D3DFMT_A32B32G32R32F},
        {"packed.hdr",   D3DXIFF_HDR, D3DFMT_A32B32G32R32F},
        {"palette.dds",  D3DXIFF_DDS, D3DFMT_X8R8G8B8},
        {"masks.dds",    D3DXIFF_DDS, D3DFMT_X8R8G8B8},
    };
    // clang-format on
    const uint32_t expected[] = {0xFFFF0000, 0xFF00FF00, 0xFF0000FF, 0xFFFFFFFF, 0xFF000000, 0xFF804020};
    for (const Case& c : cases) {
        SCOPED_TRACE(c.file);
        const FileContent content = loadFile(samples / c.file);
        const ImageFile file = openImage(content);
        EXPECT_EQ(file.info.ImageFileFormat, c.kind);
        EXPECT_EQ(file.info.Format, c.format);
        EXPECT_EQ(file.info.ResourceType, D3DRTYPE_TEXTURE);
        // The loop below reads 24 bytes, which is right just for 3 x 2 pixels of four bytes, so a
        // wrong size has to end the test here.
        ASSERT_EQ(file.info.Width, 3u);
        ASSERT_EQ(file.info.Height, 2u);
        const Image picture = converted(file.read(0), format(D3DFMT_A8R8G8B8));
        // HDR files share one exponent among the three colors of a pixel, so a value such as
        // 0x804020 need not come back exactly.
        const int tolerance = c.kind == D3DXIFF_HDR ? 1 : 0;
        for (int i = 0; i < 24; ++i) {
            // The expected pixel is taken apart from its lowest byte up. Byte 21 belongs to pixel
            // 5, 0xFF804020, and is shifted by 8 bits, which gives 0x40.
            EXPECT_NEAR(picture.bytes[i], expected[i / 4] >> i % 4 * 8 & 0xFF, tolerance) << "byte " << i;
        }
    }
}

TEST(ImageFile, ReadsJpeg) {
    const FileContent content = loadFile(samples / "halves.jpg");
    const ImageFile file = openImage(content);
    EXPECT_EQ(file.info.ImageFileFormat, D3DXIFF_JPG);
    const Image picture = file.read(0);
    ASSERT_EQ(picture.width, 32u);
    const uint8_t left[] = {0, 128, 255, 255}, right[] = {255, 0, 0, 255};
    for (int c = 0; c < 4; ++c) {
        // The compression loses detail, most of all near the border between the halves, so the
        // outermost columns 0 and 31 are compared, with some tolerance.
        EXPECT_NEAR(picture.bytes[c], left[c], 4);
        EXPECT_NEAR(picture.bytes[31 * 4 + c], right[c], 4);
    }
    // The library would fill the missing half with grey.
    EXPECT_THROW(openImage(view(content.bytes.first(content.bytes.size() - 40))).read(0), std::runtime_error);
}

TEST(ImageFile, ShowsNothingWhereThePaletteIsEmpty) {
    constexpr uint8_t file[] = {0, 1, 1, 0, 0, 0, 0, 24, 0, 0, 0, 0, 1, 0, 1, 0, 8, 0, 7};
    const Image picture = openImage(view(file)).read(0);
    // An index without a palette entry is no error: the pixel comes back as four zero bytes, alpha
    // included.
    EXPECT_EQ(std::vector(picture.bytes.get(), picture.bytes.get() + picture.size()), std::vector<uint8_t>(4, 0));
}

// Scans without data take next to no room, and as much time as others.
TEST(ImageFile, RefusesJpegsOfEndlessScans) {
    const auto make = [](int scans) {
        std::vector<uint8_t> file = {0xFF, 0xD8, 0xFF, 0xDB, 0, 67, 0};
        file.insert(file.end(), 64, 1);  // a table of ones
        const auto append = [&](std::initializer_list<uint8_t> bytes) { file.insert(file.end(), bytes); };
        append({0xFF, 0xC2, 0, 11, 8, 0, 8, 0, 8, 1, 1, 0x11, 0});  // progressive, 8 x 8 grey pixels
        append({0xFF, 0xC4, 0, 20, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
        // A scan adds 11 bytes, so 6000 of them need just 66,000 bytes of file, yet each one makes
        // a decoder pass over the picture again.
        for (int i = 0; i < scans; ++i) append({0xFF, 0xDA, 0, 8, 1, 1, 0, 0, 0, 0, 0});
        append({0xFF, 0xD9});
        return file;
    };
    const std::vector<uint8_t> usual = make(60), endless = make(6000);
    // Without any data the pixel stays at the middle grey that JPEG centres its values on. Sixty
    // scans must still be accepted, so the limit has to lie above that.
    EXPECT_EQ(openImage(view(usual)).read(0).bytes[0], 128);
    EXPECT_THROW(openImage(view(endless)).read(0), std::runtime_error);
}

TEST(ImageFile, DdsKeepsWholeTexturesOfEveryFormat) {
    for (const PixelFormat& format : pixelFormats()) {
        if (!(format.uses & sampled)) continue;
        SCOPED_TRACE(format.name);
        for (const uint32_t faces : {1u, 6u}) {
            const Image image = random(format.format, 20, 20, 5, faces);
            // The vector must stay alive while the file is read, as the view merely points into
            // it.
            const std::vector<uint8_t> bytes = writeDds(image);
            const ImageFile file = openImage(view(bytes));
            EXPECT_EQ(file.info.Format, format.format);
            EXPECT_EQ(file.info.MipLevels, 5u);
            EXPECT_EQ(file.info.ResourceType, faces == 6 ? D3DRTYPE_CUBETEXTURE : D3DRTYPE_TEXTURE);
            const Image whole = file.read(0);
            ASSERT_EQ(whole.size(), image.size());
            EXPECT_EQ(std::memcmp(whole.bytes.get(), image.bytes.get(), image.size()), 0);

            // The levels are 20, 10, 5, 2 and 1 wide. Starting at level 2 leaves 5, 2 and 1, and
            // level 0 of the result is level 2 of the file.
            const Image rest = file.read(2);
            EXPECT_EQ(rest.width, 5u);
            EXPECT_EQ(rest.levels, 3u);
            // The last level of the last face stands behind everything else, so a wrong step
            // between faces or levels would show here. Being 1 x 1, it is a single texel or block
            // of format.bytes.
            const Texels expected = image.texels(faces - 1, 4), last = rest.texels(faces - 1, 2);
            EXPECT_EQ(std::memcmp(last.bytes, expected.bytes, format.bytes), 0);
            EXPECT_THROW(file.read(5), std::runtime_error);
        }
    }
}

TEST(ImageFile, PngKeepsEightBitsAChannel) {
    for (const D3DFORMAT code : {D3DFMT_L8, D3DFMT_A8L8, D3DFMT_A8R8G8B8, D3DFMT_X8R8G8B8, D3DFMT_DXT1}) {
        SCOPED_TRACE(format(code).name);
        const Image image = random(code, 21, 9, 1, 1);
        const std::vector<uint8_t> bytes = writePng(image);
        const Image back = openImage(view(bytes)).read(0);
        // The file does not keep the random fourth byte of X8R8G8B8, and DXT1 returns unpacked.
        // The original therefore goes through the same conversions before the bytes are compared.
        const Image expected = converted(converted(image, format(D3DFMT_A8R8G8B8)), *back.format);
        ASSERT_EQ(back.size(), expected.size());
        EXPECT_EQ(std::memcmp(back.bytes.get(), expected.bytes.get(), back.size()), 0);
        EXPECT_EQ(back.format->format, code == D3DFMT_DXT1 ? D3DFMT_A8R8G8B8 : code);
    }
}

// The library would take two gigabytes for a text of that length.
TEST(ImageFile, TakesNoMemoryForNotesBesideThePicture) {
    const FileContent content = loadFile(samples / "rgb.png");
    std::vector<uint8_t> bytes(content.bytes.begin(), content.bytes.end());
    // The note claims 0x7FFFFFFF bytes and brings three. It goes in right behind the header, so a
    // reader meets it before the pixels.
    constexpr uint8_t note[] = {0x7F, 0xFF, 0xFF, 0xFF, 't', 'E', 'X', 't', 'a', 0, 'b'};
    constexpr size_t headerEnd = 33;
    bytes.insert(bytes.begin() + headerEnd, std::begin(note), std::end(note));
    // Measured after the buffers above are filled, so that their memory does not count against
    // openImage.
    const long before = peakMemory();
    EXPECT_THROW(openImage(view(bytes)), std::runtime_error);
    EXPECT_LT(peakMemory() - before, 100'000);
}

// Damaged files give a picture or an error, and never more than what can be in them.
TEST(ImageFile, SurvivesDamagedFiles) {
    std::vector<std::vector<uint8_t>> files;
    // The order of the entries is not specified, so the damage that a certain file gets may differ
    // between systems in spite of the fixed seed.
    for (const auto& entry : std::filesystem::directory_iterator(samples)) {
        const FileContent content = loadFile(entry.path());
        files.emplace_back(content.bytes.begin(), content.bytes.end());
    }
    files.push_back(writeDds(random(D3DFMT_DXT1, 16, 16, 5, 6)));
    files.push_back(writeDds(random(D3DFMT_G16R16F, 7, 3, 2, 1)));
    // From here on the name means this generator and hides the function, so the two DDS files have
    // to be made before it.
    std::mt19937 random(7);
    unsigned read = 0, refused = 0;
    for (const std::vector<uint8_t>& file : files) {
        for (int round = 0; round < 600; ++round) {
            std::vector<uint8_t> damaged = file;
            // Up to three bytes are changed, and one round in four changes none.
            for (unsigned i = random() % 4; i > 0; --i) {
                // Most of what matters stands at the beginning.
                const size_t place = random() % std::min<size_t>(damaged.size(), random() % 2 ? 32 : damaged.size());
                // Half of the changes write a random byte, a quarter 0xFF and a quarter 0, because
                // extreme values upset sizes and counts most.
                damaged[place] = random() % 2 ? static_cast<uint8_t>(random()) : random() % 2 ? 0xFF : 0;
            }
            if (random() % 3 == 0) damaged.resize(random() % damaged.size());
            // Asks for a buffer without spare room, so that a read behind the end leaves the
            // allocation, where a memory checker can notice it.
            damaged.shrink_to_fit();
            try {
                const ImageFile opened = openImage(view(damaged));
                const Image image = opened.read(random() % 2);
                // Ties the size of the picture to that of the file, so a few bytes cannot demand a
                // huge image by their header alone.
                EXPECT_LE(image.size(), damaged.size() * 40'000);
                ++read;
            } catch (const std::runtime_error&) {
                ++refused;
            }
        }
    }
    // Both counts guard the test itself: if nearly everything were refused, or nearly everything
    // read, one of the two paths would hardly be tried.
    EXPECT_GT(read, 1000u);
    EXPECT_GT(refused, 1000u);
}

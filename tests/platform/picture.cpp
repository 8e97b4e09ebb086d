/*
 * Checks that PNG files keep their pixels and that damaged ones are refused, then tests the
 * picture comparison that other tests use. gradient supplies the picture for both, and its pixels
 * differ by position, so a shifted or swapped one would show.
 */
#include "picture.h"
#include "folders.h"

#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

namespace {

// Red holds x * 16, green y * 16 and blue x * y, which is at most 15 * 8 = 120, so the parts never
// run into each other. At 3, 2 this gives 0x80302006.
Picture gradient() {
    return computePicture(16, 9, [](int x, int y) { return D3DCOLOR(0x80000000 | x << 20 | y << 12 | x * y); });
}

}  // namespace

TEST(Png, KeepsEveryPixel) {
    const Picture picture = gradient();
    EXPECT_EQ(colorAt(picture, 3, 2), 0x80302006u);
    const Picture read = image::readPng(image::writePng(picture));
    EXPECT_EQ(read.width, 16u);
    EXPECT_EQ(read.height, 9u);
    EXPECT_EQ(read.rgba, picture.rgba);
}

TEST(Png, RefusesDamagedFiles) {
    const std::vector<uint8_t> good = image::writePng(gradient());
    EXPECT_THROW(image::readPng({}), std::runtime_error);
    EXPECT_THROW(image::readPng(std::span(good).first(good.size() / 2)), std::runtime_error);
    // Any byte may be wrong; what still reads has a size that the file can hold.
    for (size_t i = 0; i < good.size(); ++i) {
        std::vector<uint8_t> file = good;
        // The exclusive or with a value other than zero makes sure that the byte really changes.
        // Only std::runtime_error is caught, so another exception fails the test.
        file[i] ^= 0x55;
        try {
            const Picture read = image::readPng(file);
            EXPECT_EQ(read.rgba.size(), size_t{read.width} * read.height * 4);
        } catch (const std::runtime_error&) {
        }
    }
}

TEST(PictureHarness, ToleratesWhatATestAllows) {
    const Picture picture = gradient();
    Picture other = picture;
    // Byte 100 is the red of pixel 25, at 9, 1. That is one pixel of 144, less than the 0.01
    // allowed as outliers below.
    other.rgba[100] += 3;
    EXPECT_TRUE(matches(picture, picture));
    EXPECT_TRUE(matches(picture, other, {.difference = 3}));
    EXPECT_TRUE(matches(picture, other, {.outliers = 0.01}));
    EXPECT_FALSE(matches(picture, other, {.difference = 2}));
    // Both pictures have 144 pixels, so it is the shape that must be refused, even with the widest
    // tolerance.
    EXPECT_FALSE(matches(picture, computePicture(9, 16, [](int, int) { return 0; }), {255, 1}));
    EXPECT_FALSE(matchesStored(picture, "no such picture", {255, 1}));
}

TEST(PictureHarness, LeavesPicturesOfAFailure) {
    const fs::path path = fs::path(testOutputFolder) / "PictureHarness.LeavesPicturesOfAFailure";
    // Files left by an earlier run would let the test pass although nothing was written.
    for (const char* kind : {".png", ".expected.png", ".difference.png"}) fs::remove(path.string() + kind);
    Picture other = gradient();
    // Changes red at 5, 2 from 0x50 to 0x51, the smallest difference there is.
    other.rgba[4 * (16 * 2 + 5)] ^= 1;
    const testing::AssertionResult result = matches(gradient(), other);
    EXPECT_NE(std::string(result.message()).find("at 5, 2 there is 8050200A in place of 8051200A"), std::string::npos)
        << result.message();

    std::ifstream file(path.string() + ".difference.png", std::ios::binary);
    const Picture difference = image::readPng(std::vector<uint8_t>(std::istreambuf_iterator<char>(file), {}));
    EXPECT_EQ(colorAt(difference, 4, 2), 0xFF000000u);
    EXPECT_EQ(colorAt(difference, 5, 2), 0xFF440000u);
}

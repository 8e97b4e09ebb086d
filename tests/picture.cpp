/*
 * Takes the pixels of Direct3D surfaces as pictures of RGBA bytes and compares pictures within a
 * tolerance. Pictures that are taken, computed or drawn as a difference are all filled by
 * computePicture, which asks a function for each pixel's colour, row by row. A comparison that
 * fails writes its pictures as PNG files and names them in the result it returns. Direct3D calls
 * that fail throw instead. The file names rest on static state in outputPath, so a failed
 * comparison asks for its path once and uses it for all its files.
 */
#include "picture.h"

#include "folders.h"
#include "scratch.h"

#include <comptr.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

namespace {

void check(HRESULT result, const char* call) {
    if (FAILED(result)) throw std::runtime_error(std::string(call) + " failed");
}

// Eight digits and the closing zero fill the buffer exactly; 0x00FF0000 gives 00FF0000, with its
// alpha.
std::string hexadecimal(D3DCOLOR color) {
    char text[9];
    std::snprintf(text, sizeof text, "%08X", color);
    return text;
}

// Where the pictures of the current test go. Its second failure must not overwrite those of the first.
fs::path outputPath() {
    const std::string name = testName();
    static std::string last;
    static int failures = 0;
    // Only the previous name is remembered. Three failures in a row in one test give name, name-2
    // and name-3; a different name starts again at 1.
    failures = name == last ? failures + 1 : 1;
    last = name;
    return fs::path(testOutputFolder) / (failures == 1 ? name : name + "-" + std::to_string(failures));
}

void save(const Picture& picture, const fs::path& path) {
    // A picture without pixels leaves no file, as when there was no stored picture to compare
    // with.
    if (picture.rgba.empty()) return;
    fs::create_directories(path.parent_path());
    const std::vector<uint8_t> file = image::writePng(picture);
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(file.data()), std::ssize(file));
}

// Bright where the pictures differ, so that a difference of one can be seen too.
Picture difference(const Picture& picture, const Picture& expected) {
    return computePicture(picture.width, picture.height, [&](int x, int y) {
        const size_t pixel = (size_t{picture.width} * y + x) * 4;
        // This byte ends up as the alpha: three shifts by 8 carry it to the top, so the result is
        // opaque.
        D3DCOLOR color = 0xFF;
        for (size_t channel = pixel; channel < pixel + 3; ++channel) {
            // A difference in alpha shows in all three colours, as the result's own alpha stays at
            // FF. Both pictures must have the same size, since one index serves both.
            const int alpha = std::abs(picture.rgba[pixel + 3] - expected.rgba[pixel + 3]);
            const int distance = std::max(alpha, std::abs(picture.rgba[channel] - expected.rgba[channel]));
            // A distance of 1 gives 68, well apart from the 0 of equal pixels; from 48 on the
            // value stays at 255.
            color = color << 8 | (distance ? std::min(64 + distance * 4, 255) : 0);
        }
        return color;
    });
}

}  // namespace

Picture takePicture(IDirect3DSurface9* surface) {
    D3DSURFACE_DESC desc;
    check(surface->GetDesc(&desc), "GetDesc");
    if (desc.Format != D3DFMT_A8R8G8B8 && desc.Format != D3DFMT_X8R8G8B8) {
        throw std::runtime_error("a picture has 8 bits a channel, this surface has the format " +
                                 std::to_string(desc.Format));
    }

    ComPtr<IDirect3DSurface9> readable(surface);
    // A render target is first copied to system memory, where it can be locked.
    // GetRenderTargetData needs a surface of the same size and format for that. Any other surface
    // is locked itself.
    if (desc.Usage & D3DUSAGE_RENDERTARGET) {
        ComPtr<IDirect3DDevice9> device;
        check(surface->GetDevice(device.put()), "GetDevice");
        check(device->CreateOffscreenPlainSurface(desc.Width, desc.Height, desc.Format, D3DPOOL_SYSTEMMEM,
                                                  readable.put(), nullptr),
              "CreateOffscreenPlainSurface");
        check(device->GetRenderTargetData(surface, readable.get()), "GetRenderTargetData");
    }

    D3DLOCKED_RECT locked;
    check(readable->LockRect(&locked, nullptr, D3DLOCK_READONLY), "LockRect");
    // The top byte of an X8R8G8B8 pixel has no meaning, so it is read as FF and cannot upset a
    // comparison.
    const D3DCOLOR opaque = desc.Format == D3DFMT_X8R8G8B8 ? 0xFF000000 : 0;
    Picture picture = computePicture(desc.Width, desc.Height, [&](int x, int y) {
        D3DCOLOR color;
        // Rows lie Pitch bytes apart, which can be more than the width times 4.
        std::memcpy(&color, static_cast<const char*>(locked.pBits) + y * locked.Pitch + x * 4, 4);
        return color | opaque;
    });
    check(readable->UnlockRect(), "UnlockRect");
    return picture;
}

Picture takePicture(IDirect3DTexture9* texture, UINT level) {
    ComPtr<IDirect3DSurface9> surface;
    check(texture->GetSurfaceLevel(level, surface.put()), "GetSurfaceLevel");
    return takePicture(surface.get());
}

Picture computePicture(uint32_t width, uint32_t height, const std::function<D3DCOLOR(int x, int y)>& color) {
    Picture picture{width, height, {}};
    picture.rgba.reserve(size_t{width} * height * 4);
    for (uint32_t y = 0; y < height; ++y) {
        for (uint32_t x = 0; x < width; ++x) {
            const D3DCOLOR argb = color(static_cast<int>(x), static_cast<int>(y));
            // Red, green, blue, then alpha: 0x11223344 is stored as 22 33 44 11.
            for (const int shift : {16, 8, 0, 24}) picture.rgba.push_back(static_cast<uint8_t>(argb >> shift));
        }
    }
    return picture;
}

D3DCOLOR colorAt(const Picture& picture, uint32_t x, uint32_t y) {
    // Throws std::out_of_range when the index lies past the last pixel, so also for an empty
    // picture.
    const uint8_t* rgba = &picture.rgba.at((size_t{picture.width} * y + x) * 4);
    return D3DCOLOR{rgba[3]} << 24 | rgba[0] << 16 | rgba[1] << 8 | rgba[2];
}

testing::AssertionResult matches(const Picture& picture, const Picture& expected, Tolerance tolerance) {
    const bool sameSize = picture.width == expected.width && picture.height == expected.height;
    size_t outliers = 0;
    size_t worst = 0;  // the first byte of the pixel that differs most
    int largest = 0;
    // Pictures of different sizes are not compared by pixel, as the index could run past the end
    // of the expected one.
    for (size_t pixel = 0; sameSize && pixel < picture.rgba.size(); pixel += 4) {
        int distance = 0;
        for (size_t channel = pixel; channel < pixel + 4; ++channel) {
            distance = std::max(distance, std::abs(picture.rgba[channel] - expected.rgba[channel]));
        }
        outliers += distance > tolerance.difference;
        // Strictly greater, so that of several equally bad pixels the first in reading order is
        // reported.
        if (distance > largest) {
            largest = distance;
            worst = pixel;
        }
    }
    const size_t pixels = picture.rgba.size() / 4;
    // The default share of 0 allows no outlier at all. A share of 0.01 allows 2 in a picture of 16
    // x 16, as the limit is then 2.56.
    if (sameSize && static_cast<double>(outliers) <= tolerance.outliers * static_cast<double>(pixels)) {
        return testing::AssertionSuccess();
    }

    const std::string path = outputPath();
    save(picture, path + ".png");
    save(expected, path + ".expected.png");
    testing::AssertionResult failure = testing::AssertionFailure();
    if (sameSize) {
        save(difference(picture, expected), path + ".difference.png");
        const auto x = static_cast<uint32_t>(worst / 4 % picture.width);
        const auto y = static_cast<uint32_t>(worst / 4 / picture.width);
        failure << outliers << " of " << pixels << " pixels differ by more than " << tolerance.difference << "; at "
                << x << ", " << y << " there is " << hexadecimal(colorAt(picture, x, y)) << " in place of "
                << hexadecimal(colorAt(expected, x, y));
    } else {
        failure << "the size is " << picture.width << " x " << picture.height << " in place of " << expected.width
                << " x " << expected.height;
    }
    return failure << ". See " << path << ".png";
}

testing::AssertionResult matchesStored(const Picture& picture, const std::string& name, Tolerance tolerance) {
    std::ifstream file(fs::path(testDataFolder) / "pictures" / (name + ".png"), std::ios::binary);
    const std::vector<uint8_t> bytes(std::istreambuf_iterator<char>(file), {});
    // A file that is missing gives no bytes and so an empty picture. The comparison then fails on
    // the size, and still saves the picture that was taken.
    return matches(picture, bytes.empty() ? Picture() : image::readPng(bytes), tolerance);
}

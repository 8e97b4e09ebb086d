#include "image/png.h"

#include <png.h>

#include <stdexcept>

namespace image {

namespace {

// The library's description of an image, which holds memory until it is freed.
struct Png {
    Png() { image.version = PNG_IMAGE_VERSION; }
    ~Png() { png_image_free(&image); }
    Png(const Png&) = delete;
    Png& operator=(const Png&) = delete;

    void check(int succeeded) const {
        if (!succeeded) throw std::runtime_error(image.message);
    }

    png_image image = {};
};

// No compressed byte stands for more pixels than this: the format packs at most 1032 bytes into one, each with eight
// pixels of one bit.
constexpr uint64_t mostPixelsPerByte = 1032 * 8;

}  // namespace

Picture readPng(std::span<const uint8_t> file) {
    Png png;
    png.check(png_image_begin_read_from_memory(&png.image, file.data(), file.size()));
    Picture picture{png.image.width, png.image.height, {}};
    const uint64_t pixels = uint64_t{picture.width} * picture.height;
    if (pixels > file.size() * mostPixelsPerByte) throw std::runtime_error("image data is missing");
    picture.rgba.resize(pixels * 4);
    png.image.format = PNG_FORMAT_RGBA;
    png.check(png_image_finish_read(&png.image, nullptr, picture.rgba.data(), 0, nullptr));
    return picture;
}

std::vector<uint8_t> writePng(const Picture& picture) {
    Png png;
    png.image.width = picture.width;
    png.image.height = picture.height;
    png.image.format = PNG_FORMAT_RGBA;
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(png.image);
    std::vector<uint8_t> file(size);
    png.check(png_image_write_to_memory(&png.image, file.data(), &size, 0, picture.rgba.data(), 0, nullptr));
    file.resize(size);
    return file;
}

}  // namespace image

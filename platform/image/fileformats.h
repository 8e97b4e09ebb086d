#pragma once

#include "image/imagefile.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>
#include <stdexcept>

// What the readers of the single file formats share.
namespace image {

ImageFile openDds(const FileContent& content);
ImageFile openPng(const FileContent& content);
ImageFile openJpeg(const FileContent& content);
ImageFile openBitmap(const FileContent& content);  // BMP
ImageFile openDib(const FileContent& content);     // the same without the file header
ImageFile openTarga(const FileContent& content);
ImageFile openRadiance(const FileContent& content);  // HDR
ImageFile openFloatMap(const FileContent& content);  // PFM
ImageFile openPixmap(const FileContent& content);    // PPM

class FileError : public std::runtime_error {
public:
    explicit FileError(const char* text = "the file ends early") : std::runtime_error(text) {}
};

// Goes through a file that may end at any place.
class ByteReader {
public:
    explicit ByteReader(std::span<const uint8_t> bytes) : rest_(bytes) {}

    template <typename T>
    T read() {
        T value;
        std::memcpy(&value, take(sizeof(T)).data(), sizeof(T));
        return value;
    }

    std::span<const uint8_t> take(uint64_t size) {
        if (size > rest_.size()) throw FileError();
        const std::span<const uint8_t> taken = rest_.first(size);
        rest_ = rest_.subspan(size);
        return taken;
    }

    // Text up to the next blank or line end, which is gone too. Comments go from '#' to the end of their line.
    std::string_view word();
    // Throws when the next word is none.
    template <typename T>
    T number() {
        const std::string_view text = word();
        T value;
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
        if (error != std::errc() || end != text.data() + text.size()) throw FileError("a number is invalid");
        return value;
    }

    std::span<const uint8_t> rest() const { return rest_; }

private:
    std::span<const uint8_t> rest_;
};

inline const PixelFormat& known(D3DFORMAT format) {
    return *findPixelFormat(format);
}

// What a file says of a plain picture. Refuses one that no texture can hold.
D3DXIMAGE_INFO describe(D3DXIMAGE_FILEFORMAT kind, D3DFORMAT format, uint64_t width, uint64_t height);

// A colour by bit masks, as files give them. Such a format is good for reading only.
PixelFormat maskedFormat(uint32_t bits, uint32_t red, uint32_t green, uint32_t blue, uint32_t alpha);

// The colours that the texels of a file are numbers of, as A8R8G8B8. Numbers without a colour are transparent black.
class Palette {
public:
    Palette(const PixelFormat& stored, std::span<const uint8_t> entries, uint32_t first = 0);

    void lookUp(const uint8_t* indices, uint32_t count, uint8_t* colors) const {
        for (uint32_t i = 0; i < count; ++i) std::memcpy(colors + i * 4, &colors_[indices[i]], 4);
    }

private:
    std::array<uint32_t, 256> colors_ = {};
};

}  // namespace image

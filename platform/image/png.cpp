/*
 * Decodes and encodes PNG data through libpng. Opening reads the header at once and returns the
 * picture's description with a function that decodes the texels later. Both work on one shared
 * reader, which holds the library's state and its place in the file, so decoding goes on where the
 * header ended. Writing first converts the image to one of four plain formats, then lets the
 * library pack it in memory.
 */
#include "image/png.h"

#include "image/convert.h"
#include "image/fileformats.h"

#include <png.h>

#include <csetjmp>
#include <vector>

namespace image {

namespace {

// Reads a file in steps. The library leaves a step by a jump when something is wrong, so no step may hold an object
// that has to be destroyed.
class PngReader {
public:
    explicit PngReader(std::span<const uint8_t> file) : rest_(file) {}
    // Also runs when open() has thrown halfway: the library passes over pointers that are still
    // null.
    ~PngReader() { png_destroy_read_struct(&png_, &info_, nullptr); }
    // The library keeps this object's address for its callbacks, and its structs must be freed
    // once, so there can be no copy.
    PngReader(const PngReader&) = delete;
    PngReader& operator=(const PngReader&) = delete;

    // Everything up to the texels. Sets the library to deliver them in the format that it answers.
    D3DXIMAGE_INFO open() {
        png_ = png_create_read_struct(PNG_LIBPNG_VER_STRING, this, fail, ignore);
        info_ = png_ ? png_create_info_struct(png_) : nullptr;
        // One test covers both calls, since info_ stays null when the first of them fails.
        if (!info_) throw std::bad_alloc();
        png_set_read_fn(png_, this, deliver);
        // Notes beside the picture: the library would take whatever memory they claim to need.
        constexpr int allButThePicture = -1;
        png_set_keep_unknown_chunks(png_, PNG_HANDLE_CHUNK_NEVER, nullptr, allButThePicture);
        uint32_t width = 0, height = 0;
        int depth = 0, colors = 0;
        bool transparent = false;
        step([&] {
            png_read_info(png_, info_);
            png_get_IHDR(png_, info_, &width, &height, &depth, &colors, nullptr, nullptr, nullptr);
            // Palettes and plain colours keep their transparency in a chunk of its own, which the
            // colour type does not show.
            transparent = png_get_valid(png_, info_, PNG_INFO_tRNS) != 0;
        });
        const bool alpha = transparent || colors & PNG_COLOR_MASK_ALPHA;
        const bool grey = !(colors & PNG_COLOR_MASK_COLOR);
        // These settings must agree with the format chosen below, because the rows are later
        // written straight into an image of that format.
        step([&] {
            png_set_expand(png_);  // palettes, less than 8 bits, transparent colours
            png_set_interlace_handling(png_);
            if (depth == 16) {
                // PNG stores the higher byte of a 16-bit value first; the texels want the lower
                // one first.
                png_set_swap(png_);
                // Grey with alpha in 16 bits is widened to four channels, for which A16B16G16R16
                // is the answer. Grey without alpha stays a single channel.
                if (!grey || alpha) png_set_gray_to_rgb(png_);
                if (!alpha && !grey) png_set_add_alpha(png_, 0xFFFF, PNG_FILLER_AFTER);
            } else if (!grey) {
                // The 8-bit colour formats have blue in the lowest byte, the 16-bit one has red
                // there, so the order is turned only here.
                png_set_bgr(png_);
                if (!alpha) png_set_add_alpha(png_, 0xFF, PNG_FILLER_AFTER);
            }
            png_read_update_info(png_, info_);
        });
        // A palette counts as colour. One with 8 bits and a transparency chunk becomes A8R8G8B8;
        // 4-bit grey without one is expanded to L8.
        const D3DFORMAT format = depth == 16 ? (grey && !alpha ? D3DFMT_L16 : D3DFMT_A16B16G16R16)
                                 : grey      ? (alpha ? D3DFMT_A8L8 : D3DFMT_L8)
                                             : (alpha ? D3DFMT_A8R8G8B8 : D3DFMT_X8R8G8B8);
        return describe(D3DXIFF_PNG, format, width, height);
    }

    void read(const Texels& texels) {
        // The table is made outside the step, whose jump would otherwise skip its destruction.
        std::vector<uint8_t*> rows(texels.height);
        for (uint32_t y = 0; y < texels.height; ++y) rows[y] = texels.bytes + y * texels.pitch;
        step([&] { png_read_image(png_, rows.data()); });
    }

    size_t bytesLeft() const { return rest_.size(); }

private:
    template <typename Work>
    void step(Work work) {
        // The jump target is valid only while this call runs, so each step sets its own. An error
        // comes back here with a value other than zero and turns into an exception outside the
        // library's C code.
        if (setjmp(png_jmpbuf(png_))) throw FileError(reason_);
        work();
    }

    static void deliver(png_structp png, png_bytep data, size_t size) {
        auto& reader = *static_cast<PngReader*>(png_get_io_ptr(png));
        // png_error does not return: it goes through fail() back to the step, so nothing is copied
        // beyond the end.
        if (size > reader.rest_.size()) png_error(png, "the file ends early");
        std::memcpy(data, reader.rest_.data(), size);
        reader.rest_ = reader.rest_.subspan(size);
    }

    static void fail(png_structp png, png_const_charp message) {
        auto& reader = *static_cast<PngReader*>(png_get_error_ptr(png));
        // Longer messages are cut at 127 characters. The last byte stays zero from the start and
        // ends the text.
        std::strncpy(reader.reason_, message, sizeof(reader.reason_) - 1);
        png_longjmp(png, 1);
    }

    static void ignore(png_structp, png_const_charp) {}

    // What the library has not asked for yet. This is a view, so the file's bytes must outlive the
    // reading.
    std::span<const uint8_t> rest_;
    png_structp png_ = nullptr;
    png_infop info_ = nullptr;
    char reason_[128] = {};
};

// No compressed byte stands for more pixels than this: the format packs at most 1032 bytes into one, each with eight
// pixels of one bit.
constexpr uint64_t mostPixelsPerByte = 1032 * 8;

std::vector<uint8_t> write(uint32_t format, uint32_t width, uint32_t height, const uint8_t* pixels) {
    png_image description = {};
    description.version = PNG_IMAGE_VERSION;
    description.width = width;
    description.height = height;
    description.format = format;
    // An upper bound for the packed file. The call below replaces it with the real length, to
    // which the buffer is then cut.
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(description);
    std::vector<uint8_t> file(size);
    // The first 0 keeps the values as they are, the second says that rows follow each other
    // without padding.
    if (!png_image_write_to_memory(&description, file.data(), &size, 0, pixels, 0, nullptr)) {
        throw std::runtime_error(description.message);
    }
    file.resize(size);
    return file;
}

}  // namespace

ImageFile openPng(const FileContent& content) {
    const auto reader = std::make_shared<PngReader>(content.bytes);
    const D3DXIMAGE_INFO info = reader->open();
    return {info, [info, reader](uint32_t) {
                // Tested before memory is taken for the image. With 100 bytes left, up to 825,600
                // pixels are believed, so a header that claims 1000 x 1000 is refused.
                if (uint64_t{info.Width} * info.Height > reader->bytesLeft() * mostPixelsPerByte) throw FileError();
                const Image image(known(info.Format), info.Width, info.Height);
                reader->read(image.texels(0, 0));
                return image;
            }};
}

std::vector<uint8_t> writePng(const Image& image) {
    struct Written {
        D3DFORMAT format;
        uint32_t pngFormat;
    };
    const std::string_view reads = image.format->reads;
    // The swizzle tells which channels matter. Grey is tested first, because "rrr1" also ends in
    // '1' and would otherwise be written as three equal channels.
    const Written written = reads == "rrr1"   ? Written{D3DFMT_L8, PNG_FORMAT_GRAY}
                            : reads == "rrrg" ? Written{D3DFMT_A8L8, PNG_FORMAT_GA}
                            : reads[3] == '1' ? Written{D3DFMT_R8G8B8, PNG_FORMAT_BGR}
                                              : Written{D3DFMT_A8R8G8B8, PNG_FORMAT_BGRA};
    const Image pixels(known(written.format), image.width, image.height);
    convert(image.texels(0, 0), pixels.texels(0, 0));
    return write(written.pngFormat, image.width, image.height, pixels.bytes.get());
}

Picture readPng(std::span<const uint8_t> file) {
    // A8B8G8R8 has red in the lowest byte, which gives the byte order that Picture promises.
    const Image image = converted(openPng({file, nullptr}).read(0), known(D3DFMT_A8B8G8R8));
    return {image.width, image.height, {image.bytes.get(), image.bytes.get() + image.size()}};
}

// The picture must bring width * height * 4 bytes; its size is not compared here.
std::vector<uint8_t> writePng(const Picture& picture) {
    return write(PNG_FORMAT_RGBA, picture.width, picture.height, picture.rgba.data());
}

}  // namespace image

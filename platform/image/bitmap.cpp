#include "image/convert.h"
#include "image/fileformats.h"

#include <optional>
#include <vector>

namespace image {

namespace {

// A BMP file begins with 14 bytes that a DIB file does not have. The last four say how far the pixels are from its
// start.
constexpr uint32_t fileHeaderSize = 14;

constexpr uint32_t oldHeaderSize = 12;  // with 16-bit sizes, and palettes of three bytes a colour
constexpr uint32_t uncompressed = 0, withMasks = 3;

struct Bitmap {
    Image read() const {
        const Image image(*format, width, height);
        const Texels result = image.texels(0, 0);
        std::vector<uint8_t> indices(width);
        for (uint32_t y = 0; y < height; ++y) {
            const uint8_t* row = rows.data() + size_t{topDown ? y : height - 1 - y} * pitch;
            uint8_t* out = result.bytes + y * result.pitch;
            if (!palette) {
                convert({&stored, width, 1, 0, const_cast<uint8_t*>(row)}, {format, width, 1, 0, out});
                continue;
            }
            for (uint32_t x = 0; x < width; ++x) {
                const uint32_t bit = x * bits;
                indices[x] = row[bit / 8] >> (8 - bits - bit % 8) & ((1u << bits) - 1);
            }
            palette->lookUp(indices.data(), width, out);
        }
        return image;
    }

    PixelFormat stored;
    const PixelFormat* format;  // that of the image
    std::optional<Palette> palette;
    uint32_t width, height, bits;
    bool topDown;
    size_t pitch;
    std::span<const uint8_t> rows;
};

// `pixelOffset` counts from the start of `file`; 0 when the pixels follow at once.
ImageFile open(D3DXIMAGE_FILEFORMAT kind, std::span<const uint8_t> file, uint32_t pixelOffset) {
    ByteReader reader(file);
    const uint32_t headerSize = reader.read<uint32_t>();
    if (headerSize < oldHeaderSize) throw FileError("no bitmap");
    ByteReader header(reader.take(headerSize - sizeof(headerSize)));
    int64_t width, height;
    uint32_t compression = uncompressed, colors = 0;
    uint32_t masks[4] = {};
    Bitmap bitmap = {};
    if (headerSize == oldHeaderSize) {
        width = header.read<uint16_t>();
        height = header.read<uint16_t>();
        header.read<uint16_t>();  // planes
        bitmap.bits = header.read<uint16_t>();
    } else {
        width = header.read<int32_t>();
        height = header.read<int32_t>();
        header.read<uint16_t>();  // planes
        bitmap.bits = header.read<uint16_t>();
        compression = header.read<uint32_t>();
        header.take(12);  // size of the pixels, resolution
        colors = header.read<uint32_t>();
        header.take(4);  // important colours
        // The masks are part of newer headers and follow older ones.
        ByteReader& place = header.rest().size() >= 12 ? header : reader;
        if (compression == withMasks) {
            for (int i = 0; i < 3; ++i) masks[i] = place.read<uint32_t>();
            if (header.rest().size() >= 4) masks[3] = header.read<uint32_t>();
        }
    }
    if (compression != uncompressed && compression != withMasks)
        throw FileError("compressed bitmaps are not supported");

    const uint32_t bits = bitmap.bits;
    if (bits == 1 || bits == 4 || bits == 8) {
        const PixelFormat& entry = known(headerSize == oldHeaderSize ? D3DFMT_R8G8B8 : D3DFMT_X8R8G8B8);
        const uint32_t most = 1u << bits;
        bitmap.palette.emplace(entry, reader.take((colors ? std::min(colors, most) : most) * entry.bytes));
    } else if (compression == withMasks) {
        bitmap.stored = maskedFormat(bits, masks[0], masks[1], masks[2], masks[3]);
    } else if (bits == 16) {
        bitmap.stored = known(D3DFMT_X1R5G5B5);
    } else if (bits == 24) {
        bitmap.stored = known(D3DFMT_R8G8B8);
    } else if (bits == 32) {
        bitmap.stored = known(D3DFMT_X8R8G8B8);
    } else {
        throw FileError("the colours are unknown");
    }
    bitmap.format = &known(masks[3] ? D3DFMT_A8R8G8B8 : D3DFMT_X8R8G8B8);

    const D3DXIMAGE_INFO info = describe(kind, bitmap.format->format, width < 0 ? 0 : width, std::abs(height));
    bitmap.width = info.Width;
    bitmap.height = info.Height;
    bitmap.topDown = height < 0;
    bitmap.pitch = (size_t{info.Width} * bits + 31) / 32 * 4;
    if (pixelOffset) {
        reader = ByteReader(file);
        reader.take(pixelOffset);
    }
    bitmap.rows = reader.take(bitmap.pitch * info.Height);
    return {info, [bitmap](uint32_t) { return bitmap.read(); }};
}

}  // namespace

ImageFile openBitmap(const FileContent& content) {
    ByteReader reader(content.bytes);
    reader.take(fileHeaderSize - sizeof(uint32_t));
    const uint32_t offset = reader.read<uint32_t>();
    if (offset <= fileHeaderSize) throw FileError("no bitmap");
    return open(D3DXIFF_BMP, reader.rest(), offset - fileHeaderSize);
}

ImageFile openDib(const FileContent& content) {
    return open(D3DXIFF_DIB, content.bytes, 0);
}

}  // namespace image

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

struct Header {
    bool old;
    int64_t width, height;  // a negative height: rows from the top
    uint32_t bits;
    uint32_t compression = uncompressed;
    uint32_t colors = 0;  // of the palette; 0 for as many as the bits can tell
    uint32_t masks[4] = {};
};

Header readHeader(ByteReader& reader) {
    const uint32_t size = reader.read<uint32_t>();
    if (size < oldHeaderSize) throw FileError("no bitmap");
    ByteReader fields(reader.take(size - sizeof(size)));
    Header header = {.old = size == oldHeaderSize, .width = 0, .height = 0, .bits = 0};
    header.width = header.old ? fields.read<uint16_t>() : fields.read<int32_t>();
    header.height = header.old ? fields.read<uint16_t>() : fields.read<int32_t>();
    fields.take(2);  // planes
    header.bits = fields.read<uint16_t>();
    if (header.old) return header;
    header.compression = fields.read<uint32_t>();
    fields.take(12);  // size of the pixels, resolution
    header.colors = fields.read<uint32_t>();
    fields.take(4);  // important colours
    if (header.compression != withMasks) return header;
    // Three masks are part of newer headers and follow older ones. That of alpha came later still.
    ByteReader& place = fields.rest().size() >= 12 ? fields : reader;
    for (int i = 0; i < 3; ++i) header.masks[i] = place.read<uint32_t>();
    if (fields.rest().size() >= 4) header.masks[3] = fields.read<uint32_t>();
    return header;
}

PixelFormat storedFormat(const Header& header) {
    const uint32_t* masks = header.masks;
    if (header.compression == withMasks) return maskedFormat(header.bits, masks[0], masks[1], masks[2], masks[3]);
    if (header.compression != uncompressed) throw FileError("compressed bitmaps are not supported");
    switch (header.bits) {
        case 16: return known(D3DFMT_X1R5G5B5);
        case 24: return known(D3DFMT_R8G8B8);
        case 32: return known(D3DFMT_X8R8G8B8);
        default: throw FileError("the colours are unknown");
    }
}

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
    const Header header = readHeader(reader);
    const uint32_t bits = header.bits;
    const D3DFORMAT format = header.masks[3] ? D3DFMT_A8R8G8B8 : D3DFMT_X8R8G8B8;
    const D3DXIMAGE_INFO info = describe(kind, format, std::max<int64_t>(header.width, 0), std::abs(header.height));

    Bitmap bitmap = {};
    bitmap.format = &known(format);
    if (header.compression == uncompressed && (bits == 1 || bits == 4 || bits == 8)) {
        const PixelFormat& color = known(header.old ? D3DFMT_R8G8B8 : D3DFMT_X8R8G8B8);
        const uint32_t most = 1u << bits;
        const uint32_t colors = header.colors ? std::min(header.colors, most) : most;
        bitmap.palette.emplace(color, reader.take(colors * color.bytes));
    } else {
        bitmap.stored = storedFormat(header);
    }
    bitmap.width = info.Width;
    bitmap.height = info.Height;
    bitmap.bits = bits;
    bitmap.topDown = header.height < 0;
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

/*
 * Reads Targa pictures with a palette, colours or grey, packed or not. Opening takes the header
 * fields in their order in the file, then the name and the palette, and settles the format of the
 * result. The returned function unpacks the texels if needed and carries them over row by row,
 * through the palette or by conversion, putting the rows in order from the top.
 */
#include "image/convert.h"
#include "image/fileformats.h"

#include <optional>
#include <vector>

namespace image {

namespace {

// Kind 10 is 8 + 2: packed colours.
constexpr uint8_t indexed = 1, colored = 2, grey = 3, packed = 8;  // kinds of pictures; `packed` comes on top
constexpr uint8_t alphaBits = 0x0F, fromRight = 0x10, fromTop = 0x20;

// One packet holds up to 128 texels.
constexpr uint32_t longestPacket = 128;

const PixelFormat& storedFormat(uint32_t bits, bool alpha) {
    switch (bits) {
        case 8: return known(D3DFMT_L8);
        // Texels of 15 bits also take two bytes.
        case 15:
        case 16: return known(alpha ? D3DFMT_A1R5G5B5 : D3DFMT_X1R5G5B5);
        case 24: return known(D3DFMT_R8G8B8);
        case 32: return known(alpha ? D3DFMT_A8R8G8B8 : D3DFMT_X8R8G8B8);
        default: throw FileError("the colours are unknown");
    }
}

std::vector<uint8_t> unpack(std::span<const uint8_t> packets, uint64_t texels, uint32_t size) {
    // Ten bytes of packets are believed to hold at most 1280 texels.
    if (texels > packets.size() * longestPacket) throw FileError();  // before memory is taken for them
    std::vector<uint8_t> result(texels * size);
    ByteReader reader(packets);
    for (uint64_t done = 0; done < texels;) {
        const uint8_t head = reader.read<uint8_t>();
        // A head of 130 stands for 130 % 128 + 1 = 3 texels, all equal to the one that follows; a
        // head of 2 has three texels behind it. A last packet that goes beyond the picture is cut.
        const uint64_t count = std::min<uint64_t>(head % longestPacket + 1, texels - done);
        const bool repeats = head >= longestPacket;
        const std::span<const uint8_t> bytes = reader.take(repeats ? size : count * size);
        for (uint64_t i = 0; i < count; ++i) {
            std::memcpy(&result[(done + i) * size], bytes.data() + (repeats ? 0 : i * size), size);
        }
        done += count;
    }
    return result;
}

}  // namespace

ImageFile openTarga(const FileContent& content) {
    ByteReader reader(content.bytes);
    const auto nameSize = reader.read<uint8_t>();
    const auto paletteKind = reader.read<uint8_t>();
    const auto kind = reader.read<uint8_t>();
    const auto firstColor = reader.read<uint16_t>();
    const auto colors = reader.read<uint16_t>();
    const auto colorBits = reader.read<uint8_t>();
    reader.take(4);  // where on the screen the picture belongs
    const auto width = reader.read<uint16_t>();
    const auto height = reader.read<uint16_t>();
    const auto bits = reader.read<uint8_t>();
    const auto order = reader.read<uint8_t>();

    const int pixels = kind & ~packed;
    if (pixels < indexed || pixels > grey || paletteKind > 1) throw FileError("no image file that is known here");
    // Palette indices and grey take 8 bits, colours take more. Which larger sizes are known is
    // decided by storedFormat.
    if ((bits == 8) != (pixels != colored)) throw FileError("the colours are unknown");
    if (order & fromRight) throw FileError("mirrored pictures are not supported");

    reader.take(nameSize);
    std::optional<Palette> palette;
    // A palette can also come with pictures that do not use it. Its bytes are taken even then,
    // because the texels start behind it.
    if (paletteKind) {
        const PixelFormat& color = storedFormat(colorBits, colorBits == 32);
        const auto entries = reader.take(uint64_t{colors} * color.bytes);
        if (pixels == indexed) palette.emplace(color, entries, firstColor);
    } else if (pixels == indexed) {
        throw FileError("the palette is missing");
    }

    // The low four bits of the order count the bits of alpha. When they are zero, a 32-bit texel
    // is read as having none.
    const PixelFormat* stored = &storedFormat(bits, order & alphaBits);
    // With a palette the texels are mere indices, so alpha depends on the size of the palette's
    // colours.
    const bool alpha = pixels == indexed ? colorBits == 32 : stored->reads[3] == 'a';
    const D3DFORMAT format = pixels == grey ? D3DFMT_L8 : alpha ? D3DFMT_A8R8G8B8 : D3DFMT_X8R8G8B8;
    const D3DXIMAGE_INFO info = describe(D3DXIFF_TGA, format, width, height);

    const auto read = [=, rest = reader.rest()](uint32_t) {
        const uint64_t size = uint64_t{width} * height * stored->bytes;
        const std::vector<uint8_t> unpacked =
            kind & packed ? unpack(rest, uint64_t{width} * height, stored->bytes) : std::vector<uint8_t>();
        const uint8_t* texels = kind & packed ? unpacked.data() : ByteReader(rest).take(size).data();
        const Image image(known(format), width, height);
        const Texels result = image.texels(0, 0);
        for (uint32_t y = 0; y < height; ++y, texels += width * stored->bytes) {
            // Rows come from the bottom unless the file says otherwise: with a height of 3, the
            // first one goes to row 2.
            uint8_t* row = result.bytes + (order & fromTop ? y : height - 1 - y) * result.pitch;
            if (palette) {
                palette->lookUp(texels, width, row);
            } else {
                // Converted one row at a time, since the order may be reversed. With a single row
                // there is no step to the next, so a pitch of 0 will do.
                convert({stored, width, 1, 0, const_cast<uint8_t*>(texels)}, {result.format, width, 1, 0, row});
            }
        }
        return image;
    };
    return {info, read};
}

}  // namespace image

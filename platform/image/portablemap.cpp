/*
 * Reads float maps and pixel maps, whose headers are text. Each opener parses the header at once
 * and returns the description with a function that makes the image later. That function holds its
 * own copy of the place where the values begin, so it can run more than once, as long as the
 * file's bytes stay alive.
 */
#include "image/fileformats.h"

#include <bit>

namespace image {

// "PF" or "Pf" for grey, width, height, a scale that is negative for little-endian numbers, then rows from the bottom.
ImageFile openFloatMap(const FileContent& content) {
    ByteReader reader(content.bytes);
    const uint32_t channels = reader.word() == "PF" ? 3 : 1;
    const auto width = reader.number<uint32_t>();
    const auto height = reader.number<uint32_t>();
    // Only the sign of the scale is used: a positive one marks numbers with the higher byte first,
    // which have to be turned round.
    const bool swapped = reader.number<float>() > 0;
    const D3DXIMAGE_INFO info = describe(D3DXIFF_PFM, D3DFMT_A32B32G32R32F, width, height);
    const std::span<const uint8_t> numbers = reader.take(uint64_t{width} * height * channels * sizeof(float));

    return {info, [=](uint32_t) {
                const Image image(known(info.Format), width, height);
                const uint8_t* number = numbers.data();
                // The first row in the file is the lowest of the picture. With a height of 2, row
                // 1 is filled first, then row 0; with 0 the loop does not start.
                for (uint32_t y = height; y-- > 0;) {
                    auto* color = reinterpret_cast<float*>(image.texels(0, 0).bytes) + size_t{y} * width * 4;
                    for (uint32_t x = 0; x < width; ++x, color += 4) {
                        for (uint32_t c = 0; c < channels; ++c, number += sizeof(float)) {
                            uint32_t bits;
                            // Copied, because numbers in a file need not be aligned, and swapped
                            // as an integer before they count as a float.
                            std::memcpy(&bits, number, sizeof(bits));
                            color[c] = std::bit_cast<float>(swapped ? __builtin_bswap32(bits) : bits);
                        }
                        if (channels == 1) color[1] = color[2] = color[0];
                        color[3] = 1;
                    }
                }
                return image;
            }};
}

// "P6", width, height, the largest value, then red, green and blue: in two bytes, the higher first, when one is not
// enough. "P3" has the values as text.
ImageFile openPixmap(const FileContent& content) {
    ByteReader reader(content.bytes);
    const bool isText = reader.word() == "P3";
    const auto width = reader.number<uint32_t>();
    const auto height = reader.number<uint32_t>();
    const auto largest = reader.number<uint32_t>();
    // Zero would be a divisor below, and more than 65535 does not fit in two bytes.
    if (largest == 0 || largest > 0xFFFF) throw FileError("the colours are unknown");
    const D3DXIMAGE_INFO info = describe(D3DXIFF_PPM, D3DFMT_X8R8G8B8, width, height);
    const uint32_t valueSize = isText ? 2 : largest > 0xFF ? 2 : 1;  // a digit and a blank
    // The last value of a text needs no blank after it, hence the one byte more: "1 2 3" is a
    // whole pixel in 5 bytes, where 3 * 2 asks for 6.
    if (uint64_t{width} * height * 3 * valueSize > reader.rest().size() + isText) throw FileError();

    return {info, [=](uint32_t) {
                const Image image(known(info.Format), width, height);
                ByteReader values = reader;
                uint8_t* texel = image.bytes.get();
                for (uint64_t i = 0; i < uint64_t{width} * height; ++i, texel += 4) {
                    // Red comes first in the file but lies in the third byte of the texel.
                    for (int c = 2; c >= 0; --c) {
                        uint32_t value = isText ? values.number<uint32_t>() : values.read<uint8_t>();
                        if (!isText && valueSize == 2) value = value << 8 | values.read<uint8_t>();
                        // Scaled to 255 and rounded; values above the largest are cut to it. With
                        // a largest of 15, a 7 gives (1785 + 7) / 15 = 119.
                        texel[c] = static_cast<uint8_t>((std::min(value, largest) * 255 + largest / 2) / largest);
                    }
                    texel[3] = 0xFF;
                }
                return image;
            }};
}

}  // namespace image

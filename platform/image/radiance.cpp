/*
 * Reads Radiance pictures into four floats per texel. Opening checks the text header and takes the
 * size from it; the returned function then goes through the rows from the top. A row is first
 * brought into a buffer of four bytes per texel, whether it was packed or plain, and then expanded
 * to floats. Rows have to be read in order, since the length of a packed one shows only while
 * unpacking it.
 */
#include "image/fileformats.h"

#include <cmath>
#include <vector>

namespace image {

namespace {

// Colours share an exponent: each is (mantissa / 256) * 2 ^ (exponent - 128).
void expand(const uint8_t* rgbe, float* color) {
    // 136 is 128 plus 8 for the division by 256. A mantissa of 128 with exponent 129 gives 128 * 2
    // ^ -7 = 1. An exponent of zero means black.
    const float scale = rgbe[3] ? std::ldexp(1.0f, rgbe[3] - 136) : 0.0f;
    for (int c = 0; c < 3; ++c) color[c] = static_cast<float>(rgbe[c]) * scale;
    color[3] = 1;
}

// Packed rows begin with 2, 2 and their length, and hold each channel by itself, in runs of up to 127 equal bytes.
constexpr uint64_t mostPixelsPerByte = 127 / 8 + 1;

void readRow(ByteReader& reader, uint32_t width, std::vector<uint8_t>& row) {
    const std::span<const uint8_t> rest = reader.rest();
    // This only looks ahead. A row 512 wide is packed if it begins with 2, 2, 2, 0; without such a
    // mark the same bytes are taken as plain texels.
    if (rest.size() < 4 || rest[0] != 2 || rest[1] != 2 || (rest[2] << 8 | rest[3]) != static_cast<int>(width)) {
        const std::span<const uint8_t> plain = reader.take(uint64_t{width} * 4);
        std::copy(plain.begin(), plain.end(), row.begin());
        return;
    }
    reader.take(4);
    for (uint32_t channel = 0; channel < 4; ++channel) {
        for (uint32_t x = 0; x < width;) {
            const uint8_t head = reader.read<uint8_t>();
            // 130 means that the next byte counts twice; 5 means that five bytes follow as they
            // are.
            const bool repeats = head > 128;
            const uint32_t count = repeats ? head - 128u : head;
            // A count of zero would keep the loop from moving on, and one that is too large would
            // write past the row.
            if (count == 0 || count > width - x) throw FileError("a row is damaged");
            const std::span<const uint8_t> bytes = reader.take(repeats ? 1 : count);
            for (uint32_t i = 0; i < count; ++i, ++x) row[x * 4 + channel] = bytes[repeats ? 0 : i];
        }
    }
}

}  // namespace

ImageFile openRadiance(const FileContent& content) {
    // Lines of text up to an empty one, then "-Y height +X width".
    const std::string_view text(reinterpret_cast<const char*>(content.bytes.data()), content.bytes.size());
    const size_t end = text.find("\n\n");
    // The line break in front makes sure that the entry starts a line.
    if (end == text.npos || text.substr(0, end).find("\nFORMAT=32-bit_rle_rgbe") == text.npos) {
        throw FileError("the colours are unknown");
    }
    ByteReader reader(content.bytes.subspan(end));
    if (reader.word() != "-Y") throw FileError("turned pictures are not supported");
    const auto height = reader.number<uint32_t>();
    if (reader.word() != "+X") throw FileError("turned pictures are not supported");
    const auto width = reader.number<uint32_t>();
    const D3DXIMAGE_INFO info = describe(D3DXIFF_HDR, D3DFMT_A32B32G32R32F, width, height);

    return {info, [=](uint32_t) {
                // Checked before memory is taken. A run of 127 texels costs two bytes in each of
                // four channels, so one byte stands for less than 16 pixels.
                if (uint64_t{width} * height > reader.rest().size() * mostPixelsPerByte) throw FileError();
                const Image image(known(info.Format), width, height);
                auto* color = reinterpret_cast<float*>(image.bytes.get());
                // A copy, so that another call starts at the first row again.
                ByteReader rows = reader;
                std::vector<uint8_t> row(size_t{width} * 4);
                for (uint32_t y = 0; y < height; ++y) {
                    readRow(rows, width, row);
                    for (uint32_t x = 0; x < width; ++x, color += 4) expand(&row[x * 4], color);
                }
                return image;
            }};
}

}  // namespace image

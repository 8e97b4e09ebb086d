/*
 * Carries texels from one format to another between buffers whose rows may lie further apart than
 * they are long. `convert` looks at both formats and chooses the way: a copy by rows, packing or
 * unpacking by squish, or `convertPlain`. The ways through blocks call `convert` again with
 * A8B8G8R8 on one side, so that any plain format can meet a compressed one. Formats count as equal
 * by address, so a copy of a table entry takes the longer way.
 */
#include "image/convert.h"

#include <squish.h>

#include <algorithm>
#include <bit>
#include <cassert>
#include <cstring>
#include <vector>

// Two ways lead from one format to another. The long one passes through four floats a texel, as a shader would read
// them. The short one shifts bytes, when both formats have four of them. DXT is made of and unpacked to A8B8G8R8.
namespace image {

namespace {

// Sixteen-bit numbers as Direct3D counts them: what is too small for a normal number is 0, and there is no infinity.
float fromHalf(uint32_t half) {
    const uint32_t sign = (half & 0x8000) << 16;
    const uint32_t size = half & 0x7FFF;
    // The bias of the exponent grows from 15 to 127, hence the 112 added in its place. 0x3C00
    // becomes 0x07800000 + 0x38000000 = 0x3F800000, which is 1. The highest exponent is treated
    // like the others: 0x7C00 gives 65536.
    return std::bit_cast<float>(size < 0x400 ? sign : sign | ((size << 13) + (112u << 23)));
}

uint32_t toHalf(float value) {
    constexpr uint32_t largest = 0x7BFF;  // 65504: graphics cards take what lies above for infinite
    const uint32_t bits = std::bit_cast<uint32_t>(value);
    const uint32_t sign = bits >> 16 & 0x8000;
    const uint32_t size = bits & 0x7FFFFFFF;
    if (size > 0x7F800000) return 0;  // no number
    // Below 2^-14, the smallest normal half. Leaving here also keeps the subtraction in the next
    // step from wrapping around.
    if (size < 113u << 23) return sign;
    // Rounds to the nearest, and from the middle to the even neighbour: 0xFFF carries only for
    // more than a half, and the lowest bit that remains adds the missing one where it is odd. A
    // carry into the exponent is right, as it leads to the next power of two.
    const uint32_t rounded = (size - (112u << 23) + 0xFFF + (size >> 13 & 1)) >> 13;
    // Infinity comes here as 0x23C00 and is cut as well, so the size cannot run into the sign.
    return sign | std::min(rounded, largest);
}

constexpr uint32_t lowBits(uint32_t count) {
    // Shifting a 32-bit number by 32 is undefined, and channels of whole floats ask for just that.
    return count >= 32 ? ~0u : (1u << count) - 1;
}

// Texels are read and written in words of up to four bytes, since no channel crosses such a border.
template <uint32_t size>
uint32_t loadWord(const uint8_t* bytes) {
    // Starts from 0 because three bytes leave the highest one unwritten. The first byte in memory
    // has to be the lowest of the word, as it is on little-endian processors.
    uint32_t word = 0;
    std::memcpy(&word, bytes, size);
    return word;
}

// With a size of three the fourth byte is left alone: it already belongs to the next texel.
template <uint32_t size>
void storeWord(uint8_t* bytes, uint32_t word) {
    std::memcpy(bytes, &word, size);
}

// Calls `work` with the size of a texel's words as a constant.
template <typename Work>
void withWordSize(const PixelFormat& format, Work work) {
    switch (format.bytes) {
        case 1: return work(std::integral_constant<uint32_t, 1>());
        case 2: return work(std::integral_constant<uint32_t, 2>());
        case 3: return work(std::integral_constant<uint32_t, 3>());
        default: return work(std::integral_constant<uint32_t, 4>());
    }
}

// One stored channel of a row, into every fourth float.
template <uint32_t size>
void readChannel(const uint8_t* texels, uint32_t stride, uint32_t count, Channel channel, float* out) {
    // Goes to the word that holds the channel. A shift of 48 means four bytes further on and 16
    // bits up.
    texels += channel.shift / 32 * 4;
    const uint32_t shift = channel.shift % 32;
    const uint32_t mask = lowBits(channel.bits);
    const auto read = [&](auto decode) {
        for (uint32_t i = 0; i < count; ++i) out[i * 4] = decode(loadWord<size>(texels + i * stride) >> shift & mask);
    };
    if (!channel.real) {
        // The highest stored number becomes 1, as 31 does in five bits. A channel without bits
        // would divide by 0 here, so `readRow` passes over it.
        const float scale = 1.0f / static_cast<float>(mask);
        read([scale](uint32_t bits) { return static_cast<float>(bits) * scale; });
    } else if (channel.bits == 16) {
        read(fromHalf);
    } else {
        read([](uint32_t bits) { return std::bit_cast<float>(bits); });
    }
}

// Puts one stored channel of a row in its place; all other bits stay.
template <uint32_t size, typename Value>
void writeChannel(uint8_t* texels, uint32_t stride, uint32_t count, Channel channel, Value value) {
    texels += channel.shift / 32 * 4;
    const uint32_t shift = channel.shift % 32;
    const uint32_t mask = lowBits(channel.bits);
    const auto write = [&](auto encode) {
        for (uint32_t i = 0; i < count; ++i) {
            uint8_t* texel = texels + i * stride;
            // Channels of one word are written one after another, so each may clear only its own
            // bits. What `encode` returns must fit the mask, or it would spill into a neighbour.
            storeWord<size>(texel, (loadWord<size>(texel) & ~(mask << shift)) | encode(value(i)) << shift);
        }
    };
    if (!channel.real) {
        const float largest = static_cast<float>(mask);
        write([largest](float x) {
            // The cast cuts off fractions, so half a step is added first: 0.5 in eight bits gives
            // 127.5 + 0.5 = 128.
            return static_cast<uint32_t>((x > 0 ? std::min(x, 1.0f) : 0.0f) * largest + 0.5f);  // no number gives 0
        });
    } else if (channel.bits == 16) {
        write(toHalf);
    } else {
        write([](float x) { return std::bit_cast<uint32_t>(x); });
    }
}

// A row as a shader reads it: red, green, blue and alpha of each texel.
void readRow(const PixelFormat& format, const uint8_t* texels, uint32_t count, float* colors) {
    withWordSize(format, [&](auto size) {
        for (uint32_t index = 0; index < 4; ++index) {
            const Channel channel = format.layout.channels[index];
            if (channel.bits) readChannel<size>(texels, format.bytes, count, channel, colors + index);
        }
    });
    if (format.reads == "rgba") return;
    size_t sources[4];
    // `reads` names the source of red, green, blue and alpha in turn, where 0 and 1 are constants.
    // "000r" gives 4, 4, 4, 0: black, with the stored red as alpha. Any other sign would lead
    // outside `stored`.
    for (size_t i = 0; i < 4; ++i) sources[i] = std::string_view("rgba01").find(format.reads[i]);
    for (uint32_t i = 0; i < count; ++i, colors += 4) {
        // A copy, since the colours are replaced where they lie and a later one may still need an
        // earlier value.
        const float stored[] = {colors[0], colors[1], colors[2], colors[3], 0, 1};
        for (size_t c = 0; c < 4; ++c) colors[c] = stored[sources[c]];
    }
}

// The reverse of `readRow`: each stored channel takes the colour at the first place where `reads`
// names it. With "000r" that is place 3, so the stored red is filled from alpha.
void writeRow(const PixelFormat& format, const float* colors, uint32_t count, uint8_t* texels) {
    std::memset(texels, 0xFF, size_t{count} * format.bytes);  // unused bits are ones, so that X8 can pass for an alpha
    withWordSize(format, [&](auto size) {
        for (uint32_t index = 0; index < 4; ++index) {
            const Channel channel = format.layout.channels[index];
            if (!channel.bits) continue;
            const size_t from = format.reads.find("rgba"[index]);
            // A channel that is read as both red and green holds grey, and takes all three colours
            // together. Asking for place 0 keeps alpha out of this: the g of "rrrg" is found at 3,
            // as is the r of "000r".
            if (format.reads[1] == format.reads[0] && from == 0) {
                writeChannel<size>(texels, format.bytes, count, channel, [=](uint32_t i) {
                    return luminance(colors[i * 4], colors[i * 4 + 1], colors[i * 4 + 2]);
                });
            } else {
                writeChannel<size>(texels, format.bytes, count, channel,
                                   [=](uint32_t i) { return colors[i * 4 + from]; });
            }
        }
    });
}

// Formats of four bytes, one for each channel.
bool isFourBytes(const PixelFormat& format) {
    // Eight bits in the third channel rule out formats that split their four bytes otherwise. The
    // fourth is not asked, so formats without alpha pass too, and `Shuffle` fills the gap.
    return format.bytes == 4 && !format.block && format.layout.channels[2].bits == 8;
}

// What brings a texel of four bytes into another order of channels.
struct Shuffle {
    Shuffle(const PixelFormat& source, const PixelFormat& destination) {
        for (int i = 0; i < 4; ++i) {
            const Channel from = source.layout.channels[i];
            const Channel to = destination.layout.channels[i];
            fromShift[i] = from.shift;
            toShift[i] = to.shift;
            // A channel that either side lacks is not copied. Its bits in the destination stay set
            // in `ones`, which makes a missing alpha 255.
            mask[i] = from.bits && to.bits ? 0xFF : 0;
            ones &= ~(mask[i] << to.shift);
        }
    }

    // From A8R8G8B8 to A8B8G8R8 red goes from bit 16 to 0 and blue from 0 to 16: 0x80FF2010
    // becomes 0x801020FF.
    uint32_t operator()(uint32_t texel) const {
        return ones | (texel >> fromShift[0] & mask[0]) << toShift[0] |
               (texel >> fromShift[1] & mask[1]) << toShift[1] | (texel >> fromShift[2] & mask[2]) << toShift[2] |
               (texel >> fromShift[3] & mask[3]) << toShift[3];
    }

    uint32_t fromShift[4], toShift[4], mask[4];
    uint32_t ones = ~0u;
};

void convertPlain(const Texels& source, const Texels& destination) {
    const PixelFormat& from = *source.format;
    const PixelFormat& to = *destination.format;
    if (isFourBytes(from) && isFourBytes(to)) {
        const Shuffle shuffle(from, to);
        for (uint32_t y = 0; y < source.height; ++y) {
            const uint8_t* in = source.bytes + y * source.pitch;
            uint8_t* out = destination.bytes + y * destination.pitch;
            for (uint32_t x = 0; x < source.width; ++x) storeWord<4>(out + x * 4, shuffle(loadWord<4>(in + x * 4)));
        }
        return;
    }
    // Holds one row and is filled anew for each.
    std::vector<float> colors(size_t{source.width} * 4);
    for (uint32_t y = 0; y < source.height; ++y) {
        readRow(from, source.bytes + y * source.pitch, source.width, colors.data());
        writeRow(to, colors.data(), source.width, destination.bytes + y * destination.pitch);
    }
}

// A block format that is neither DXT1 nor DXT3 is taken for DXT5.
int squishFlags(const PixelFormat& format) {
    return format.format == D3DFMT_DXT1 ? squish::kDxt1 : format.format == D3DFMT_DXT3 ? squish::kDxt3 : squish::kDxt5;
}

const PixelFormat& unpacked() {
    // The table's own entry and not a copy, because `convert` compares addresses.
    static const PixelFormat& format = *findPixelFormat(D3DFMT_A8B8G8R8);
    return format;
}

// Unpacks one row of blocks at a time into four rows of texels, then has `convert` bring them into
// the destination's format. The source's pitch is that of a row of blocks, the destination's that
// of a row of texels.
void unpackBlocks(const Texels& source, const Texels& destination) {
    const int flags = squishFlags(*source.format);
    // Blocks at the right edge count whole: a width of 5 makes 2 columns and rows of 32 bytes, of
    // which the conversion below reads 20.
    const uint32_t columns = rowPitch(*source.format, source.width) / source.format->bytes;
    const size_t pitch = size_t{columns} * 4 * 4;
    std::vector<uint8_t> rows(pitch * 4);
    for (uint32_t y = 0; y < source.height; y += 4) {
        const uint8_t* block = source.bytes + y / 4 * source.pitch;
        for (uint32_t column = 0; column < columns; ++column, block += source.format->bytes) {
            uint8_t texels[4][16];
            squish::Decompress(texels[0], block, flags);
            for (int row = 0; row < 4; ++row) std::memcpy(&rows[row * pitch + column * 16], texels[row], 16);
        }
        // The last blocks may reach below the image. With a height of 6 the second round keeps 2
        // rows.
        const uint32_t height = std::min(4u, source.height - y);
        convert(
            {&unpacked(), source.width, height, pitch, rows.data()},
            {destination.format, source.width, height, destination.pitch, destination.bytes + y * destination.pitch});
    }
}

// squish is given no pitch, so it works between two images of our own, and the last step copies
// the finished blocks to where the destination wants its rows.
void packBlocks(const Texels& source, const Texels& destination) {
    const Image plain(unpacked(), source.width, source.height);
    convert(source, plain.texels(0, 0));
    const Image blocks(*destination.format, source.width, source.height);
    squish::CompressImage(plain.bytes.get(), static_cast<int>(source.width), static_cast<int>(source.height),
                          blocks.bytes.get(), squishFlags(*destination.format));
    convert(blocks.texels(0, 0), destination);
}

}  // namespace

void convert(const Texels& source, const Texels& destination) {
    assert(source.width == destination.width && source.height == destination.height);
    // Rows are those of the format, so for blocks one copy moves a whole row of them. The two
    // rectangles must not overlap.
    if (source.format == destination.format) {
        const size_t row = rowPitch(*source.format, source.width);
        for (uint32_t y = 0; y < rowCount(*source.format, source.height); ++y) {
            std::memcpy(destination.bytes + y * destination.pitch, source.bytes + y * source.pitch, row);
        }
    } else if (destination.format->block) {
        // The destination is asked first. From one block format to another the texels are unpacked
        // within `packBlocks`, whereas `unpackBlocks` advances its output by rows of texels and
        // could not fill blocks.
        packBlocks(source, destination);
    } else if (source.format->block) {
        unpackBlocks(source, destination);
    } else {
        convertPlain(source, destination);
    }
}

Image converted(const Image& image, const PixelFormat& format) {
    // The result then shares its bytes with the argument, and a change to one shows in both.
    if (image.format == &format) return image;
    const Image result(format, image.width, image.height, image.levels, image.faces);
    for (uint32_t face = 0; face < image.faces; ++face) {
        for (uint32_t level = 0; level < image.levels; ++level) {
            convert(image.texels(face, level), result.texels(face, level));
        }
    }
    return result;
}

}  // namespace image

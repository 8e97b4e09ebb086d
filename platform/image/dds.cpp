/*
 * Reads DDS files into images and writes images as such files. `openDds` checks the head, settles
 * in which format the texels are stored and which one the image gets, and returns the description
 * with a function that makes the image when called. `pixelsOf` serves both directions: it
 * describes a format for `writeDds`, and `findFormat` compares its answers with what a file says.
 * Both directions rely on an image's bytes lying in the order of the file.
 */
#include "image/convert.h"
#include "image/fileformats.h"

#include <optional>

namespace image {

namespace {

struct DdsPixels {
    uint32_t size;  // 32
    uint32_t flags;
    uint32_t fourCC;
    uint32_t bits;
    uint32_t red, green, blue, alpha;  // masks
};

// The head of each file. The texels follow: face after face, each from its largest level down.
struct DdsHeader {
    uint32_t magic;  // "DDS "
    uint32_t size;   // 124
    uint32_t flags;
    uint32_t height;
    uint32_t width;
    uint32_t pitch;  // of a row; of the whole top level where it consists of blocks
    uint32_t depth;
    uint32_t levels;  // 0 is 1
    uint32_t reserved[11];
    DdsPixels pixels;
    uint32_t caps[4];
    uint32_t reserved2;
};
// The head is copied to and from files as it lies in memory, so its layout has to be exactly
// theirs.
static_assert(sizeof(DdsHeader) == 128);

constexpr uint32_t magic = makeFourCC('D', 'D', 'S', ' ');

// Flags of the header, of its pixels and of its capabilities.
constexpr uint32_t hasSizeAndPixels = 0x1007, hasPitch = 0x8, hasLevels = 0x20000, hasTotalSize = 0x80000;
constexpr uint32_t withAlpha = 0x1, onlyAlpha = 0x2, named = 0x4, indexed = 0x20, colored = 0x40, grey = 0x20000;
constexpr uint32_t complex = 0x8, texture = 0x1000, mipmapped = 0x400000;
constexpr uint32_t cube = 0x200, allFaces = 0xFC00, volume = 0x200000;

// How a format of the table is written: by masks, which all tools understand, or by its number where they do not
// suffice.
DdsPixels pixelsOf(const PixelFormat& format) {
    const Channel* channels = format.layout.channels;
    // Masks have 32 bits and cannot tell floats from whole numbers, so wider, real and compressed
    // formats go by number.
    if (format.block || format.bytes > 4 || channels[0].real) {
        return {sizeof(DdsPixels), named, format.format, 0, 0, 0, 0, 0};
    }
    // A channel without bits gives 0. Eight bits at 16 give 0xFF0000.
    const auto mask = [&](int channel) { return ((1u << channels[channel].bits) - 1) << channels[channel].shift; };
    const uint32_t bits = format.bytes * 8;
    // The only stored channel is the first, yet it has to be named as alpha.
    if (format.reads == "000r") return {sizeof(DdsPixels), onlyAlpha, 0, bits, 0, 0, 0, mask(0)};
    const bool isGrey = format.reads.starts_with("rrr");
    // Grey formats keep alpha in their second stored channel: eight bits of each give a red mask
    // of 0xFF and an alpha mask of 0xFF00.
    const uint32_t alpha = mask(isGrey ? 1 : 3);
    const uint32_t flags = (isGrey ? grey : colored) | (alpha ? withAlpha : 0);
    return {sizeof(DdsPixels), flags, 0, bits, mask(0), isGrey ? 0 : mask(1), isGrey ? 0 : mask(2), alpha};
}

// Masks count only where the flags name them.
DdsPixels cleaned(DdsPixels pixels) {
    // Grey uses the red mask, so that one stays for both kinds. `findFormat` compares all masks,
    // and a leftover value in an unused one would spoil the match.
    if (!(pixels.flags & (colored | grey))) pixels.red = 0;
    if (!(pixels.flags & colored)) pixels.green = pixels.blue = 0;
    if (!(pixels.flags & (withAlpha | onlyAlpha))) pixels.alpha = 0;
    return pixels;
}

// The format of the table that texels of a file have, or null.
const PixelFormat* findFormat(const DdsPixels& pixels) {
    for (const PixelFormat& format : pixelFormats()) {
        if (!(format.uses & sampled)) continue;
        const DdsPixels own = pixelsOf(format);
        // Alpha beside colours is not among the kinds, since its mask already tells. `pixelsOf`
        // sets one of these four for each format, so a file that is only flagged as indexed
        // matches none.
        const uint32_t kinds = onlyAlpha | named | colored | grey;
        if ((pixels.flags & kinds) != (own.flags & kinds)) continue;
        // With a number the masks are ignored. Without one every mask must agree exactly, and the
        // first match in the table wins.
        const bool same = own.flags & named
                              ? pixels.fourCC == own.fourCC
                              : pixels.bits == own.bits && pixels.red == own.red && pixels.green == own.green &&
                                    pixels.blue == own.blue && pixels.alpha == own.alpha;
        if (same) return &format;
    }
    return nullptr;
}

// The texels of a file, and what becomes of them.
struct DdsTexels {
    Image read(uint32_t skipped) const {
        // At least one level must remain, or the subtraction further down would give none or wrap
        // around.
        if (skipped >= levels) throw FileError("the level is missing");
        // As it lies in the file.
        Image source;
        // `stored` is a copy with an address of its own, and `convert` would not see that it
        // equals the table's entry. A pointer to it must not leave with the image either, as it
        // lives no longer than this object; the image that is returned has `format`.
        source.format = stored.format == format->format ? format : &stored;
        source.width = width;
        source.height = height;
        source.levels = levels;
        source.faces = faces;
        // Points at the texels but shares in the ownership of the whole file, so nothing needs
        // copying. Without `memory` it owns nothing.
        source.bytes = {memory, const_cast<uint8_t*>(bytes.data())};
        if (skipped == 0 && source.format == format) {
            // Nobody keeps these bytes for the image, so it gets its own. Otherwise the image goes
            // on using those of the file.
            if (!memory) {
                source.bytes = std::make_shared_for_overwrite<uint8_t[]>(bytes.size());
                std::memcpy(source.bytes.get(), bytes.data(), bytes.size());
            }
            return source;
        }

        // With 9 levels and 2 skipped, level 2 of the file becomes level 0 of an image with 7.
        const Image image(*format, levelEdge(width, skipped), levelEdge(height, skipped), levels - skipped, faces);
        for (uint32_t face = 0; face < faces; ++face) {
            for (uint32_t level = 0; level < image.levels; ++level) {
                const Texels from = source.texels(face, skipped + level);
                const Texels to = image.texels(face, level);
                // The levels of indices are packed like those of colours.
                palette ? palette->lookUp(from.bytes, from.width * from.height, to.bytes) : convert(from, to);
            }
        }
        return image;
    }

    std::shared_ptr<uint8_t[]> memory;
    // Kept by value, as it may be made from a file's masks and then stands in no table.
    PixelFormat stored;
    const PixelFormat* format;  // that of the image
    std::optional<Palette> palette;
    // Just the texels, without head and palette. They lie in `memory` if there is one.
    std::span<const uint8_t> bytes;
    uint32_t width, height, levels, faces;
};

}  // namespace

ImageFile openDds(const FileContent& content) {
    ByteReader reader(content.bytes);
    const DdsHeader header = reader.read<DdsHeader>();
    if (header.magic != magic || header.size != sizeof(header) - sizeof(magic)) throw FileError("no DDS file");
    D3DXIMAGE_INFO info = describe(D3DXIFF_DDS, D3DFMT_UNKNOWN, header.width, header.height);
    info.MipLevels = std::max(header.levels, 1u);
    // A texture of 4 by 4 has three levels at most: 4, 2 and 1.
    if (info.MipLevels > fullLevelCount(info.Width, info.Height)) throw FileError("there are too many levels");

    DdsTexels texels = {};
    texels.memory = content.memory;
    texels.width = info.Width;
    texels.height = info.Height;
    texels.levels = info.MipLevels;
    const DdsPixels pixels = cleaned(header.pixels);
    // The table comes first, because its formats can be used without conversion. Palettes and
    // unusual masks end up in 32 bits a texel.
    if (const PixelFormat* format = findFormat(pixels)) {
        texels.stored = *format;
        texels.format = format;
    } else if (pixels.flags & indexed && pixels.bits == 8) {
        // Stands for one byte a texel and lets sizes and offsets be reckoned. The bytes are looked
        // up in the palette, not read as brightness.
        texels.stored = known(D3DFMT_L8);
        texels.format = &known(pixels.flags & withAlpha ? D3DFMT_A8R8G8B8 : D3DFMT_X8R8G8B8);
        // The palette has red in the first byte, unlike the image. It lies between head and
        // texels, so it must be taken before they are.
        texels.palette.emplace(known(pixels.flags & withAlpha ? D3DFMT_A8B8G8R8 : D3DFMT_X8B8G8R8),
                               reader.take(256 * 4));
    } else {
        texels.stored = maskedFormat(pixels.bits, pixels.red, pixels.green, pixels.blue, pixels.alpha);
        texels.format = &known(pixels.alpha ? D3DFMT_A8R8G8B8 : D3DFMT_X8R8G8B8);
    }
    info.Format = texels.format->format;

    if (header.caps[1] & volume) {
        info.ResourceType = D3DRTYPE_VOLUMETEXTURE;
        info.Depth = std::max(header.depth, 1u);
        // Such a file can still be described; only the attempt to read its texels fails.
        return {info, [](uint32_t) -> Image { throw FileError("volume textures are not supported"); }};
    }
    if (header.caps[1] & cube) {
        info.ResourceType = D3DRTYPE_CUBETEXTURE;
        // The texels are reckoned as six faces in a row, so a missing one would shift those after
        // it.
        if ((header.caps[1] & allFaces) != allFaces) throw FileError("faces are missing");
        if (info.Width != info.Height) throw FileError("the faces are no squares");
    }
    texels.faces = info.ResourceType == D3DRTYPE_CUBETEXTURE ? 6 : 1;
    // Measured in the format of the file, not in that of the image. What follows the texels is
    // ignored.
    texels.bytes = reader.take(imageSize(texels.stored, info.Width, info.Height, info.MipLevels, texels.faces));
    // The function holds its own copy of `texels` and with it a share in the memory. If the
    // content came without any, its bytes must last until the function has been called.
    return {info, [texels](uint32_t skipped) { return texels.read(skipped); }};
}

std::vector<uint8_t> writeDds(const Image& image) {
    const PixelFormat& format = *image.format;
    DdsHeader header = {};
    header.magic = magic;
    header.size = sizeof(header) - sizeof(magic);
    header.width = image.width;
    header.height = image.height;
    header.flags = hasSizeAndPixels | (format.block ? hasTotalSize : hasPitch) | (image.levels > 1 ? hasLevels : 0);
    // For DXT1 at 256 by 256 this is 64 blocks of 8 bytes in each of 64 rows, 32768 in all.
    // Without blocks it is one row alone.
    header.pitch = rowPitch(format, image.width) * (format.block ? rowCount(format, image.height) : 1);
    header.levels = image.levels;
    header.pixels = pixelsOf(format);
    // Several levels or several faces each make a texture complex, but only levels make it
    // mipmapped.
    header.caps[0] = texture | (image.levels > 1 ? complex | mipmapped : 0) | (image.faces > 1 ? complex : 0);
    header.caps[1] = image.faces > 1 ? cube | allFaces : 0;

    std::vector<uint8_t> file(sizeof(header) + image.size());
    std::memcpy(file.data(), &header, sizeof(header));
    // One copy is enough, as the image holds face after face with the largest level first, just as
    // the file does.
    std::memcpy(file.data() + sizeof(header), image.bytes.get(), image.size());
    return file;
}

}  // namespace image

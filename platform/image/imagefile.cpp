/*
 * Loads files, picks a reader by the first bytes and holds the helpers that the readers share. The
 * table of kinds serves both the choice of a reader and the names of formats. Text headers are
 * taken apart word by word, sizes are checked before a description is given out, and masks and
 * palettes are brought into forms that the conversion understands. Failures are thrown as
 * FileError.
 */
#include "image/imagefile.h"

#include "image/convert.h"
#include "image/fileformats.h"

#include <bit>
#include <fstream>

namespace image {

namespace {

// The first entry that fits wins, so the order of the table counts. The sv suffix keeps the zero
// bytes in a mark, which would end a plain C string.
struct Kind {
    std::string_view start;  // what each such file begins with
    D3DXIMAGE_FILEFORMAT format;
    std::string_view name;
    ImageFile (*open)(const FileContent& content);
};

using namespace std::string_view_literals;

// clang-format off
constexpr Kind kinds[] = {
    {"DDS "sv,       D3DXIFF_DDS, "DDS",  openDds},
    {"\x89PNG"sv,    D3DXIFF_PNG, "PNG",  openPng},
    {"\xFF\xD8"sv,   D3DXIFF_JPG, "JPEG", openJpeg},
    {"BM"sv,         D3DXIFF_BMP, "BMP",  openBitmap},
    {"#?"sv,         D3DXIFF_HDR, "HDR",  openRadiance},
    {"PF"sv,         D3DXIFF_PFM, "PFM",  openFloatMap},
    {"Pf"sv,         D3DXIFF_PFM, "PFM",  openFloatMap},
    {"P3"sv,         D3DXIFF_PPM, "PPM",  openPixmap},
    {"P6"sv,         D3DXIFF_PPM, "PPM",  openPixmap},
    {"\x0C\0\0\0"sv, D3DXIFF_DIB, "DIB",  openDib},  // a DIB file begins with the size of its header
    {"\x28\0\0\0"sv, D3DXIFF_DIB, "DIB",  openDib},
    {"\x6C\0\0\0"sv, D3DXIFF_DIB, "DIB",  openDib},
    {"\x7C\0\0\0"sv, D3DXIFF_DIB, "DIB",  openDib},
    {""sv,           D3DXIFF_TGA, "TGA",  openTarga},  // has no mark
};
// clang-format on

}  // namespace

FileContent loadFile(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    std::error_code error;
    const uint64_t size = std::filesystem::file_size(path, error);
    if (!file || error) throw FileError("the file cannot be opened");
    // Left uninitialised because the read fills all of it or throws.
    const auto memory = std::make_shared_for_overwrite<uint8_t[]>(size);
    if (!file.read(reinterpret_cast<char*>(memory.get()), static_cast<std::streamsize>(size))) throw FileError();
    return {{memory.get(), size}, memory};
}

ImageFile openImage(const FileContent& content) {
    const std::string_view text(reinterpret_cast<const char*>(content.bytes.data()), content.bytes.size());
    return std::ranges::find_if(kinds, [&](const Kind& kind) { return text.starts_with(kind.start); })->open(content);
}

// A format with several marks has the same name in each entry, so the first one will do.
std::string_view imageFileFormatName(D3DXIMAGE_FILEFORMAT format) {
    const auto found = std::ranges::find(kinds, format, &Kind::format);
    return found == std::end(kinds) ? "Unknown" : found->name;
}

// From "# size\n640 480" this returns "640" and leaves "480". At the end of the file the word is
// empty, which number() refuses. The view points into the file's bytes and must not outlive them.
std::string_view ByteReader::word() {
    const auto blank = [](uint8_t c) { return c == ' ' || (c >= '\t' && c <= '\r'); };
    while (!rest_.empty() && (blank(rest_[0]) || rest_[0] == '#')) {
        if (rest_[0] == '#') rest_ = {std::ranges::find(rest_, '\n'), rest_.end()};
        // A comment may run to the end of the file without a line end, and then nothing is left to
        // drop.
        if (!rest_.empty()) rest_ = rest_.subspan(1);
    }
    const size_t length = static_cast<size_t>(std::ranges::find_if(rest_, blank) - rest_.begin());
    const std::span<const uint8_t> text = take(length);
    // Just one blank goes: binary data may follow, and its first byte can look like a blank.
    if (!rest_.empty()) take(1);
    return {reinterpret_cast<const char*>(text.data()), length};
}

// The edges come in 64 bits so that they are compared before they are narrowed.
D3DXIMAGE_INFO describe(D3DXIMAGE_FILEFORMAT kind, D3DFORMAT format, uint64_t width, uint64_t height) {
    constexpr uint32_t longestEdge = 65536;
    if (width == 0 || height == 0 || width > longestEdge || height > longestEdge)
        throw FileError("the size is invalid");
    return {static_cast<UINT>(width), static_cast<UINT>(height), 1, 1, format, D3DRTYPE_TEXTURE, kind};
}

PixelFormat maskedFormat(uint32_t bits, uint32_t red, uint32_t green, uint32_t blue, uint32_t alpha) {
    if (bits % 8 != 0 || bits == 0 || bits > 32 || !red || !green || !blue) throw FileError("the colours are unknown");
    PixelFormat format = known(alpha ? D3DFMT_A8R8G8B8 : D3DFMT_X8R8G8B8);
    format.format = D3DFMT_UNKNOWN;
    format.bytes = static_cast<uint8_t>(bits / 8);
    const uint32_t masks[] = {red, green, blue, alpha};
    // A mask of 0x7C00 gives shift 10 and 5 bits. Without alpha the channel has no bits, and the
    // test avoids the 32 that countr_zero returns for 0.
    for (int i = 0; i < 4; ++i) {
        const uint32_t mask = masks[i];
        format.layout.channels[i] = {static_cast<uint8_t>(mask ? std::countr_zero(mask) : 0),
                                     static_cast<uint8_t>(std::popcount(mask))};
    }
    return format;
}

Palette::Palette(const PixelFormat& stored, std::span<const uint8_t> entries, uint32_t first) {
    // Entries past number 255 are dropped: 256 entries from `first` 16 on leave room for 240.
    const uint32_t room = first < colors_.size() ? static_cast<uint32_t>(colors_.size()) - first : 0;
    const uint32_t count = std::min(static_cast<uint32_t>(entries.size() / stored.bytes), room);
    if (count == 0) return;
    convert({&stored, count, 1, 0, const_cast<uint8_t*>(entries.data())},
            {&known(D3DFMT_A8R8G8B8), count, 1, 0, reinterpret_cast<uint8_t*>(colors_.data() + first)});
}

}  // namespace image

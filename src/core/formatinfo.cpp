/*
 * Answers what a Direct3D texture or buffer format is called, whether it has alpha and how many
 * bits a texel counts for. All three questions go through findFormat to one constant table, so a
 * format is described in a single row. Nothing here asks the device, and no call fails: a format
 * without a row gets the values of unknownFormat.
 */
#include "core/formatinfo.h"

#include <algorithm>
#include <iterator>

namespace renderer {

namespace {

// The format is a plain integer because the table also lists formats by number; the DXT ones are
// four-character codes and far larger than the rest.
struct FormatInfo {
    uint32_t format;
    std::string_view name;  // with "[L]" for depth formats that can be locked
    // An average for the DXT formats, which store blocks of 4 by 4 texels: 8 bytes for a DXT1
    // block make 64 / 16 = 4 bits, and 16 bytes for the others make 8.
    uint8_t bits;
    bool alpha;
};

// clang-format off
constexpr FormatInfo formats[] = {
    {0,             "unknown",          0, false},
    {20,            "R8G8B8",          24, false},
    {21,            "A8R8G8B8",        32, true},
    {22,            "X8R8G8B8",        32, false},
    {23,            "R5G6B5",          16, false},
    {24,            "X1R5G5B5",        16, false},
    {25,            "A1R5G5B",         16, true},
    {26,            "A4R4G4B4",        16, true},
    {27,            "R3G3B2",           8, false},
    {28,            "A8",               8, true},
    {29,            "A8R3G3B2",        16, true},
    {30,            "X4R4G4B4",        16, false},
    {31,            "A2B10G10R10",     32, true},
    {32,            "A8B8G8R8",        32, true},
    {33,            "X8B8G8R8",        32, false},
    {34,            "G16R16",          32, false},
    {35,            "A2R10G10B10",     32, true},
    {36,            "A16B16G16R16",    64, true},
    {40,            "A8P8",            16, true},
    {41,            "P8",               8, true},
    {50,            "L8",               8, false},
    {51,            "A8L8",            16, true},
    {52,            "A4L4",            16, true},
    {60,            "V8U8",             0, false},
    {61,            "L6V5U5",           0, false},
    {62,            "X8L8V8U8",         0, false},
    {63,            "Q8W8V8U8",         0, false},
    {64,            "V16U16",           0, false},
    {67,            "A2W10V10U10",      0, true},
    {70,            "D16[L]",           0, false},
    {71,            "D32",              0, false},
    {73,            "D15S1",            0, false},
    {75,            "D24S8",            0, false},
    {77,            "D24X8",            0, false},
    {79,            "D24X4S4",          0, false},
    {80,            "D16",              0, false},
    {81,            "L16",             16, false},
    {82,            "D32[L]",           0, false},
    {83,            "D24FS8",           0, false},
    {101,           "INDEX16",          0, false},
    {102,           "INDEX32",          0, false},
    {110,           "Q16W16V16U16",     0, false},
    {111,           "R16F",            16, false},
    {112,           "G16R16F",         32, false},
    {113,           "A16B16G16R16F",   64, true},
    {114,           "R32F",            32, false},
    {115,           "G32R32F",         64, false},
    {116,           "A32B32G32R32F",  128, true},
    {117,           "CxV8U8",           0, false},
    {D3DFMT_DXT1,   "DXT1",             4, false},
    {D3DFMT_DXT2,   "DXT2",             8, true},
    {D3DFMT_DXT3,   "DXT3",             8, true},
    {D3DFMT_DXT4,   "DXT4",             8, true},
    {D3DFMT_DXT5,   "DXT5",             8, true},
};
// clang-format on

constexpr FormatInfo unknownFormat{0, "n/a", 0, false};

// Searches from the front, so rows need no order. The reference is to constant data and stays
// valid. Format 0 has a row of its own and is "unknown", while a number without a row is "n/a".
const FormatInfo& findFormat(D3DFORMAT format) {
    const auto found = std::ranges::find(formats, static_cast<uint32_t>(format), &FormatInfo::format);
    return found == std::end(formats) ? unknownFormat : *found;
}

}  // namespace

// The text is a literal, so the view may be kept for as long as the program runs.
std::string_view formatName(D3DFORMAT format) {
    return findFormat(format).name;
}

// False for DXT1, although its blocks can mark texels as transparent, and true for P8, whose alpha
// can come only from the palette.
bool formatHasAlpha(D3DFORMAT format) {
    return findFormat(format).alpha;
}

// Divide by 8 only after multiplying by the texels, as DXT1 has less than a byte for each: 64 by
// 64 texels make 4096 * 4 / 8 = 2048 bytes. A result of 0 means not counted, as for depth formats,
// and must not be used as a divisor.
uint32_t bitsPerTexel(D3DFORMAT format) {
    return findFormat(format).bits;
}

}  // namespace renderer

/*
 * Holds the one table that ties each Direct3D format to its OpenGL storage, transfer format and
 * type, to what its channels read as, to its layout in memory and to its uses. The rest of the
 * code finds a format here and passes on pointers to its entry. The byte count is for a texel, but
 * for a block in the DXT entries, where DXT1 has 8 and the other two 16. X8R8G8B8 shares its
 * storage with A8R8G8B8 and differs in reading alpha as 1.
 */
#include "image/pixelformat.h"

#include <epoxy/gl.h>

#include <algorithm>
#include <iterator>

namespace image {

namespace {

// For colour formats that can be drawn to as well as sampled. R8G8B8, A8, A8L8 and the DXT formats
// are sampled only.
constexpr uint8_t target = sampled | drawn;
// Of the depth formats only D24S8 has stencil bits too; D16 and D24X8 carry the depth flag alone.
constexpr uint8_t both = depth | stencil;

// Transfer format 0 marks blocks.
#define FORMAT(name, bytes, storage, transferFormat, transferType, reads, layout, uses) \
    { D3DFMT_##name, #name, bytes, transferFormat == 0, storage, transferFormat, transferType, reads, layout, uses }

// clang-format off
constexpr PixelFormat table[] = {
    FORMAT(R8G8B8,         3, GL_RGB8,     GL_BGR,  GL_UNSIGNED_BYTE,               "rgb1", "b8g8r8",           sampled),
    FORMAT(A8R8G8B8,       4, GL_RGBA8,    GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV,    "rgba", "b8g8r8a8",         target),
    FORMAT(X8R8G8B8,       4, GL_RGBA8,    GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV,    "rgb1", "b8g8r8x8",         target),
    FORMAT(R5G6B5,         2, GL_RGB565,   GL_RGB,  GL_UNSIGNED_SHORT_5_6_5,        "rgb1", "b5g6r5",           target),
    FORMAT(X1R5G5B5,       2, GL_RGB5_A1,  GL_BGRA, GL_UNSIGNED_SHORT_1_5_5_5_REV,  "rgb1", "b5g5r5x1",         target),
    FORMAT(A1R5G5B5,       2, GL_RGB5_A1,  GL_BGRA, GL_UNSIGNED_SHORT_1_5_5_5_REV,  "rgba", "b5g5r5a1",         target),
    FORMAT(A4R4G4B4,       2, GL_RGBA4,    GL_BGRA, GL_UNSIGNED_SHORT_4_4_4_4_REV,  "rgba", "b4g4r4a4",         target),
    FORMAT(A8,             1, GL_R8,       GL_RED,  GL_UNSIGNED_BYTE,               "000r", "r8",               sampled),
    FORMAT(A2B10G10R10,    4, GL_RGB10_A2, GL_RGBA, GL_UNSIGNED_INT_2_10_10_10_REV, "rgba", "r10g10b10a2",      target),
    FORMAT(A8B8G8R8,       4, GL_RGBA8,    GL_RGBA, GL_UNSIGNED_INT_8_8_8_8_REV,    "rgba", "r8g8b8a8",         target),
    FORMAT(X8B8G8R8,       4, GL_RGBA8,    GL_RGBA, GL_UNSIGNED_INT_8_8_8_8_REV,    "rgb1", "r8g8b8x8",         target),
    FORMAT(G16R16,         4, GL_RG16,     GL_RG,   GL_UNSIGNED_SHORT,              "rg11", "r16g16",           target),
    FORMAT(A2R10G10B10,    4, GL_RGB10_A2, GL_BGRA, GL_UNSIGNED_INT_2_10_10_10_REV, "rgba", "b10g10r10a2",      target),
    FORMAT(A16B16G16R16,   8, GL_RGBA16,   GL_RGBA, GL_UNSIGNED_SHORT,              "rgba", "r16g16b16a16",     target),
    FORMAT(L8,             1, GL_R8,       GL_RED,  GL_UNSIGNED_BYTE,               "rrr1", "r8",               target),
    FORMAT(A8L8,           2, GL_RG8,      GL_RG,   GL_UNSIGNED_BYTE,               "rrrg", "r8g8",             sampled),
    FORMAT(L16,            2, GL_R16,      GL_RED,  GL_UNSIGNED_SHORT,              "rrr1", "r16",              target),
    FORMAT(R16F,           2, GL_R16F,     GL_RED,  GL_HALF_FLOAT,                  "r111", "r16f",             target),
    FORMAT(G16R16F,        4, GL_RG16F,    GL_RG,   GL_HALF_FLOAT,                  "rg11", "r16fg16f",         target),
    FORMAT(A16B16G16R16F,  8, GL_RGBA16F,  GL_RGBA, GL_HALF_FLOAT,                  "rgba", "r16fg16fb16fa16f", target),
    FORMAT(R32F,           4, GL_R32F,     GL_RED,  GL_FLOAT,                       "r111", "r32f",             target),
    FORMAT(G32R32F,        8, GL_RG32F,    GL_RG,   GL_FLOAT,                       "rg11", "r32fg32f",         target),
    FORMAT(A32B32G32R32F, 16, GL_RGBA32F,  GL_RGBA, GL_FLOAT,                       "rgba", "r32fg32fb32fa32f", target),

    FORMAT(DXT1,           8, GL_COMPRESSED_RGBA_S3TC_DXT1_EXT, 0, 0, "rgba", "", sampled),
    FORMAT(DXT3,          16, GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, 0, 0, "rgba", "", sampled),
    FORMAT(DXT5,          16, GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, 0, 0, "rgba", "", sampled),

    FORMAT(D16,            2, GL_DEPTH_COMPONENT16, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT,    "rrr1", "", depth),
    FORMAT(D24X8,          4, GL_DEPTH_COMPONENT24, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT,      "rrr1", "", depth),
    FORMAT(D24S8,          4, GL_DEPTH24_STENCIL8,  GL_DEPTH_STENCIL,   GL_UNSIGNED_INT_24_8, "rrr1", "", both),
};
// clang-format on

#undef FORMAT

}  // namespace

// The table is constant and lives as long as the program, so the span and pointers to its entries
// stay valid.
std::span<const PixelFormat> pixelFormats() {
    return table;
}

// Goes through the table from the top and gives null for a format that has no entry. Some callers,
// such as floats() and known(), use the result without a test, so an entry they ask for must not
// be removed from the table.
const PixelFormat* findPixelFormat(D3DFORMAT format) {
    const auto found = std::ranges::find(table, format, &PixelFormat::format);
    return found == std::end(table) ? nullptr : found;
}

}  // namespace image

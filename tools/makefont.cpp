// Writes a bitmap font of the characters of plain text, drawn by a font of this machine. What the file holds:
// src/overlay/bitmapfont.h.

#include "font/typeface.h"
#include "foundation/bytebuffer.h"
#include "usage.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <fstream>

namespace {

constexpr const char* usage = R"(norvane_makefont FACE HEIGHT FILE

Writes a font for IRenderer::loadBitmapFont, with the characters of plain English text:

    norvane_makefont "DejaVu Sans" 16 data/font/dejavu16

  FACE    the name of a font of this machine; fc-list : family shows them all
  HEIGHT  of a line, 4 to 512 pixels
  FILE    is replaced when it exists; games look for it in the folder font of their data
)";

// Fonts of this kind take a texel as its own opacity, which would thin light text on a dark ground. This makes up for
// most of it, and dark text does not get much bolder.
char strengthen(uint8_t coverage) {
    return static_cast<char>(std::lround(255 * std::pow(coverage / 255.0, 0.6)));
}

// A glyph in a cell as high as the line, so that all have the same height.
struct Cell {
    font::Character character;
    int left;
    uint32_t width;
    std::string coverage;  // the lowest row first
};

int wholePixels(font::Fine length) {
    return (length + 32) >> 6;
}

Cell drawCell(font::Typeface& typeface, char32_t code) {
    Cell cell = {typeface.character(code), 0, 0, {}};
    if (!cell.character.visible) return cell;
    const font::Bitmap bitmap = typeface.rasterize(cell.character, 0);
    cell.left = bitmap.left;
    cell.width = bitmap.width;
    for (int row = typeface.height(); row-- > 0;) {
        const int source = row - typeface.ascent() + bitmap.top;
        const bool inside = source >= 0 && source < static_cast<int>(bitmap.height);
        for (uint32_t column = 0; column < bitmap.width; ++column) {
            cell.coverage +=
                inside ? strengthen(bitmap.coverage[source * bitmap.pitch + static_cast<int>(column)]) : '\0';
        }
    }
    return cell;
}

std::string makeFont(font::Typeface& typeface) {
    constexpr char16_t first = u' ', last = u'~';
    CByteBuffer file, pairs;
    std::string bitmaps;
    file.writeValue<int32_t>(typeface.height());
    file.writeValue<int32_t>(typeface.height());
    file.writeValue<uint32_t>(last - first + 1);
    uint32_t pairCount = 0;
    for (char16_t code = first; code <= last; ++code) {
        const Cell cell = drawCell(typeface, code);
        file.writeValue<uint16_t>(code);
        file.writeValue<uint32_t>(cell.width);
        file.writeValue<int32_t>(cell.left);
        file.writeValue<int32_t>(0);
        file.writeValue<int32_t>(wholePixels(cell.character.advance));
        bitmaps += cell.coverage;
        for (char16_t next = first; next <= last; ++next) {
            const int distance = wholePixels(typeface.kerning(cell.character, typeface.character(next)));
            if (distance == 0) continue;
            pairs.writeValue<uint16_t>(code);
            pairs.writeValue<uint16_t>(next);
            pairs.writeValue<int32_t>(distance);
            ++pairCount;
        }
    }
    file.writeValue<uint32_t>(pairCount);
    return file.bytes + pairs.bytes + bitmaps;
}

}  // namespace

int main(int argc, char** argv) {
    if (const auto exitCode = explain(argc, argv, 3, 3, usage)) return *exitCode;
    const int height = std::atoi(argv[2]);
    if (height < 4 || height > 512) {
        std::fprintf(stderr, "The height of a line is 4 to 512 pixels, not %s\n", argv[2]);
        return 2;
    }
    if (!font::isInstalled(argv[1])) {
        std::fprintf(stderr, "There is no font %s on this machine; fc-list : family shows those there are\n", argv[1]);
        return 1;
    }
    try {
        font::Typeface typeface(argv[1], height, 400, false);
        std::ofstream file(argv[3], std::ios::binary);
        file << makeFont(typeface);
        if (file.flush()) return 0;
        std::fprintf(stderr, "can't write %s\n", argv[3]);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
    }
    return 1;
}

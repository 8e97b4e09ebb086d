#pragma once

#include "norvane/base.h"

#include <optional>
#include <span>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace renderer {

// The row that takes a cell, by the free columns of each: one that it fills exactly; else one that keeps room for one
// or two more of its size; else the fullest.
std::optional<uint32_t> findRow(std::span<const uint32_t> free, uint32_t cell);

// Where the glyphs of a font lie in its cache texture: in rows of equal height, side by side from the left.
//
//     | 0 glyph 0 | 0 glyph 0 | ... free |     each between two columns of zeros, which keep filtering clean
class GlyphRows {
public:
    GlyphRows() = default;
    GlyphRows(uint32_t rows, uint32_t width) : width_(width), free_(rows, width) {}

    struct Slot {
        uint32_t row;
        uint32_t x;      // of the glyph itself
        uint32_t width;  // likewise
        uint32_t stamp;  // the time when it came
    };

    static constexpr uint32_t border = 2;  // columns that each glyph takes in addition

    const Slot* find(WChar character) const;

    // Null when no row has room.
    const Slot* add(WChar character, uint32_t width, uint32_t stamp);

    // Columns that move to the left, over the place of a glyph that left.
    struct Move {
        uint32_t row;
        uint32_t from, to, count;
    };

    // Gives up the oldest glyph that makes enough room for one of `width`, sparing the question mark, which stands in
    // for others, and the characters that are about to be drawn. Nothing when there is none.
    std::optional<Move> evict(uint32_t width, std::u16string_view inUse);

    void clear();

private:
    uint32_t width_ = 0;
    std::vector<uint32_t> free_;  // columns at the right end of each row
    std::unordered_map<WChar, Slot> slots_;
};

// A texture for the glyphs of a font.
struct GlyphTexturePlan {
    uint32_t width, height, rows;
};

// `totalWidth` is that of the glyphs which should have room at the same time.
GlyphTexturePlan planGlyphTexture(uint32_t glyphHeight, uint32_t widestGlyph, uint32_t totalWidth);

}  // namespace renderer

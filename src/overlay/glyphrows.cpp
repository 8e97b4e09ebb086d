/*
 * Keeps account of where glyphs lie in a cache texture, without touching its texels.
 * planGlyphTexture chooses the size, add claims a cell in the row that findRow picks, and evict
 * takes one back when room runs out. The slots change at once in evict, so the Move that it
 * returns must be carried out on the texture before the next drawing.
 */
#include "overlay/glyphrows.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace renderer {

std::optional<uint32_t> findRow(std::span<const uint32_t> free, uint32_t cell) {
    std::optional<uint32_t> roomy, tight;
    for (uint32_t row = 0; row < free.size(); ++row) {
        const uint64_t room = free[row];
        if (room == cell) return row;
        // With a cell of 10 and free columns of 35, 24 and 12, row 1 wins: 24 leaves space for
        // another such cell, while 12 would strand 2 columns.
        if (room >= 2ull * cell && room < 3ull * cell && (!roomy || room > free[*roomy])) roomy = row;
        if (room >= cell && (!tight || room < free[*tight])) tight = row;
    }
    return roomy ? roomy : tight;
}

const GlyphRows::Slot* GlyphRows::find(WChar character) const {
    const auto slot = slots_.find(character);
    return slot == slots_.end() ? nullptr : &slot->second;
}

const GlyphRows::Slot* GlyphRows::add(WChar character, uint32_t width, uint32_t stamp) {
    const std::optional<uint32_t> row = findRow(free_, width + border);
    if (!row) return nullptr;
    // The 1 skips the left column of zeros: in an empty row a glyph 10 wide gets x = 1, and the
    // one after it x = 13.
    const Slot slot = {*row, width_ - free_[*row] + 1, width, stamp};
    free_[*row] -= width + border;
    return &slots_.insert_or_assign(character, slot).first->second;
}

std::optional<GlyphRows::Move> GlyphRows::evict(uint32_t width, std::u16string_view inUse) {
    auto oldest = slots_.end();
    for (auto slot = slots_.begin(); slot != slots_.end(); ++slot) {
        const auto& [character, place] = *slot;
        if (character == u'?' || inUse.find(character) != inUse.npos) continue;
        if (place.width + free_[place.row] < width) continue;
        if (oldest == slots_.end() || place.stamp < oldest->second.stamp) oldest = slot;
    }
    if (oldest == slots_.end()) return {};

    const Slot gone = oldest->second;
    const uint32_t cell = gone.width + border, from = gone.x - 1 + cell;
    // The count is that of the used columns behind the gap, so it must be taken before free_
    // grows.
    const Move move = {gone.row, from, gone.x - 1, width_ - free_[gone.row] - from};
    slots_.erase(oldest);
    for (auto& [character, slot] : slots_) {
        if (slot.row == gone.row && slot.x > gone.x) slot.x -= cell;
    }
    free_[gone.row] += cell;
    return move;
}

void GlyphRows::clear() {
    slots_.clear();
    std::ranges::fill(free_, width_);
}

GlyphTexturePlan planGlyphTexture(uint32_t glyphHeight, uint32_t widestGlyph, uint32_t totalWidth) {
    constexpr float reserve = 1.1f;
    const uint32_t cellHeight = glyphHeight + 2;
    // Zero columns would give zero rows, by which the width is divided below.
    const auto cells = static_cast<float>(std::max(totalWidth, 1u));
    const float square = std::sqrt(cells / static_cast<float>(cellHeight));
    const auto wantedRows = static_cast<uint32_t>(std::ceil(square * reserve));
    // Glyphs 16 high with 2000 columns in total want 12 rows of 18: 216 becomes 256, which holds
    // 14 rows.
    const uint32_t height = std::bit_ceil(wantedRows * cellHeight), rows = height / cellHeight;
    const auto wantedWidth = static_cast<uint32_t>(std::ceil(cells / static_cast<float>(rows) * reserve));
    return {std::bit_ceil(std::max(wantedWidth, 2 * widestGlyph + 2 * GlyphRows::border)), height, rows};
}

}  // namespace renderer

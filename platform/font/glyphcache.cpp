/*
 * Rasterizes glyphs on demand and packs them into one texture, remembering each by character
 * number and quarter. A lookup that finds no room returns null; the caller then draws what uses
 * the texture, restarts the cache and asks again. A returned pointer holds only until the next
 * lookup or discard, as the slots may move.
 */
#include "font/glyphcache.h"

#include <algorithm>
#include <bit>

namespace font {
namespace {

constexpr uint32_t smallestEdge = 256, largestEdge = 2048;

}  // namespace

bool GlyphCache::createTexture() {
    if (texture_) return true;
    // Room for some sixty glyphs to start with.
    const uint32_t wanted = std::bit_ceil(static_cast<uint32_t>(typeface_.height()) * 8);
    // A height of 40 gives 320, rounded up to 512. After a restart the doubled edge_ counts if it
    // is greater, up to 2048.
    edge_ = std::clamp(std::max(wanted, edge_), smallestEdge, largestEdge);
    return SUCCEEDED(device_->CreateTexture(edge_, edge_, 1, 0, D3DFMT_A8, D3DPOOL_MANAGED, texture_.put(), nullptr));
}

// In rows from the left, each as high as its highest glyph.
bool GlyphCache::place(Glyph& glyph) {
    if (rowX_ + glyph.width > edge_) {
        rowY_ += rowHeight_;
        rowX_ = rowHeight_ = 0;
    }
    if (glyph.width > edge_ || rowY_ + glyph.height > edge_) return false;
    glyph.x = rowX_;
    glyph.y = rowY_;
    rowX_ += glyph.width;
    rowHeight_ = std::max(rowHeight_, glyph.height);
    return true;
}

const GlyphCache::Glyph* GlyphCache::find(const Character& character, unsigned quarter) {
    if (character.number >= slots_.size()) slots_.resize(character.number + 1);
    Slot& slot = slots_[character.number][quarter];
    if (slot.filled) return &slot.glyph;
    if (!createTexture()) return nullptr;

    const Bitmap bitmap = typeface_.rasterize(character, quarter);
    Glyph glyph = {bitmap.left, bitmap.top, 0, 0, bitmap.width, bitmap.height};
    // A glyph without pixels takes no room but is still marked as filled, so it is not rasterized
    // again.
    if (bitmap.width > 0 && bitmap.height > 0) {
        if (!place(glyph)) return nullptr;
        const RECT area = {static_cast<LONG>(glyph.x), static_cast<LONG>(glyph.y),
                           static_cast<LONG>(glyph.x + glyph.width), static_cast<LONG>(glyph.y + glyph.height)};
        D3DLOCKED_RECT locked;
        if (FAILED(texture_->LockRect(0, &locked, &area, 0))) return nullptr;
        for (uint32_t row = 0; row < bitmap.height; ++row) {
            std::copy_n(bitmap.coverage + static_cast<ptrdiff_t>(row) * bitmap.pitch, bitmap.width,
                        static_cast<uint8_t*>(locked.pBits) + static_cast<ptrdiff_t>(row) * locked.Pitch);
        }
        texture_->UnlockRect(0);
    }
    // Filled only after the copy, so a glyph that failed is tried afresh after a restart.
    slot = {glyph, true};
    return &slot.glyph;
}

void GlyphCache::restart() {
    discard();
    edge_ *= 2;
}

void GlyphCache::discard() {
    texture_.reset();
    slots_.clear();
    rowX_ = rowY_ = rowHeight_ = 0;
}

}  // namespace font

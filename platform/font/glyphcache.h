#pragma once

#include "font/typeface.h"

#include <comptr.h>
#include <d3d9.h>
#include <array>

namespace font {

// The glyphs that were drawn lately, side by side in one texture.
class GlyphCache {
public:
    GlyphCache(Typeface& typeface, IDirect3DDevice9* device) : typeface_(typeface), device_(device) {}

    struct Glyph {
        int left, top;  // see Bitmap
        uint32_t x, y, width, height;
    };

    // Null when the texture has no room left: draw what uses it, then call `restart`.
    const Glyph* find(const Character& character, unsigned quarter);

    // Makes room, with a larger texture as long as that is sensible.
    void restart();

    // Gives the texture back to the device. The next `find` makes a new one.
    void discard();

    IDirect3DTexture9* texture() const { return texture_.get(); }
    uint32_t edge() const { return edge_; }

private:
    struct Slot {
        Glyph glyph;
        bool filled = false;
    };

    bool createTexture();
    bool place(Glyph& glyph);

    Typeface& typeface_;
    ComPtr<IDirect3DDevice9> device_;
    ComPtr<IDirect3DTexture9> texture_;
    uint32_t edge_ = 0;
    uint32_t rowX_ = 0, rowY_ = 0, rowHeight_ = 0;  // the row that is being filled
    std::vector<std::array<Slot, 4>> slots_;        // by the character's number and the quarter
};

}  // namespace font

#pragma once

#include "overlay/fontbase.h"

#include <string>

namespace renderer {

class CFontRegistry;

// A font from a file of the host's folder "font/", little-endian and without gaps:
//
//     line height, glyph height                            int32, pixels
//     number of glyphs                                     uint32
//     for each: character                                  uint16
//               width of its bitmap                        uint32
//               x and y offset of the bitmap, advance      int32 each
//     number of kerning pairs                              uint32
//     for each: first and second character                 uint16 each
//               distance                                   int32
//     the bitmaps in the order of the glyphs, a byte of coverage a texel, the lowest row first
class CBitmapFont final : public CFontBase {
public:
    // Throws std::exception.
    CBitmapFont(CFontRegistry& registry, const WText& name);

    void release() override;
    void addReference() { ++references_; }
    // The renderer ends: from now on the font draws nothing.
    void detach();

private:
    struct Entry {
        Glyph glyph;
        size_t bitmap;  // where it starts in `bitmaps_`
    };

    int32_t fontLineHeight() override { return lineHeight_; }
    uint32_t glyphHeight() override { return glyphHeight_; }
    const Glyph* findGlyph(WChar character) override;
    int32_t getKerning(WChar left, WChar right) override;
    void copyGlyph(WChar character, uint8_t* target, size_t pitch, uint32_t bytesPerTexel) override;

    void load(const std::string& file);

    CFontRegistry* registry_;
    int32_t references_ = 1;
    int32_t lineHeight_ = 0;
    uint32_t glyphHeight_ = 0;
    std::unordered_map<WChar, Entry> glyphs_;
    std::unordered_map<uint32_t, int32_t> kerning_;  // by both characters
    std::vector<uint8_t> bitmaps_;
};

}  // namespace renderer

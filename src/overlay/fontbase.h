#pragma once

#include "core/core.h"
#include "norvane/font.h"
#include "overlay/glyphrows.h"
#include "textures/texturebase.h"

namespace renderer {

class CTextureManager;

// Text from glyph bitmaps: measures it, lays it out, and draws it from a texture that holds the glyphs in use. The
// bitmaps come from the class that derives from it.
class CFontBase : public IFont {
public:
    void* query(uint32_t wanted) override { return wanted == id ? static_cast<IFont*>(this) : nullptr; }
    int32_t getLineHeight() override { return fontLineHeight(); }
    bool hasCharacter(WChar character) override { return findGlyph(character) != nullptr; }
    void getTextExtent(TextSize* size, const WChar* text) override;
    uint32_t fitCharacters(int32_t width, const WChar* text) override;
    void drawTextInRect(uint32_t, uint32_t, const WChar*, const Rect&, const ColorRGBA&) override {}
    void drawText(int32_t x, int32_t y, const WChar* text, Rect* drawn, const ColorRGBA& color) override;

protected:
    struct Glyph {
        uint32_t width;            // of its bitmap; 0 when there is nothing to see
        int32_t xOffset, yOffset;  // from the pen to the bitmap's top left corner
        int32_t advance;
    };

    explicit CFontBase(CTextureManager& textures);

    // For a font that outlives the renderer.
    void stopDrawing();

    // Makes the texture, once the glyphs can be asked for. Throws std::runtime_error when it cannot be had.
    void createGlyphCache(uint32_t widestGlyph, uint32_t totalWidth);

    virtual int32_t fontLineHeight() = 0;
    virtual uint32_t glyphHeight() = 0;                       // of every bitmap
    virtual const Glyph* findGlyph(WChar character) = 0;      // null without one
    virtual int32_t getKerning(WChar left, WChar right) = 0;  // added between the two
    // Writes a bitmap and a column of zeros on either side of it. All bytes of a texel get the coverage.
    virtual void copyGlyph(WChar character, uint8_t* target, size_t pitch, uint32_t bytesPerTexel) = 0;

private:
    struct Pen {
        int32_t x, y;
    };
    struct Shown {
        WChar character;
        const Glyph* glyph;
    };

    Shown show(WChar character);
    Pen drawRun(std::u16string_view run, Pen pen, Pen corner, int32_t& widest);
    uint32_t writeQuads(std::u16string_view run, Pen& pen, Pen corner, int32_t& widest, QuadVertex* vertices);
    bool ensureGlyphsCached(std::u16string_view run);
    bool addGlyphs(std::u16string_view glyphs, std::u16string_view run);

    CTextureManager& textures_;
    Core& core_;
    TexturePtr cache_;
    IDirect3DTexture9* texture_ = nullptr;  // of `cache_`
    uint32_t textureWidth_ = 0, textureHeight_ = 0;
    uint32_t bytesPerTexel_ = 0;
    uint32_t useStamp_ = 0;  // counts the texts that were drawn
    GlyphRows rows_;
};

}  // namespace renderer

/*
 * Draws and measures text with one typeface. Drawing splits the text into lines, walks each from
 * the left, fetches visible characters from the glyph cache and collects their clipped rectangles
 * as vertices. Those hold positions in the cache's texture, so they have to be drawn before that
 * texture is replaced. The measuring functions reach the same typeface through the HDC and need
 * neither cache nor device. Pen positions are 64ths of a pixel.
 */
#include "counted.h"
#include "font/glyphcache.h"
#include "font/textline.h"
#include "mesh/screentriangles.h"

#include <d3dx9.h>

#include <algorithm>
#include <limits>
#include <stdexcept>

// What an HDC points to here. It is a member of the font, so a context from GetDC is valid only as
// long as its font.
struct FontContext {
    font::Typeface typeface;
};

namespace font {
namespace {

// Larger text is a picture; its glyphs would not share a texture.
constexpr int largestHeight = 1024;

// A null text counts as empty whatever the count, and a negative count means that the text ends at
// its first zero.
std::u16string_view viewText(const char16_t* text, INT count) {
    if (!text) return {};
    return count < 0 ? std::u16string_view(text) : std::u16string_view(text, static_cast<size_t>(count));
}

// No picture reaches as far, and no text from there to the last number.
constexpr LONG farthest = 1 << 30;
constexpr RECT everywhere = {std::numeric_limits<LONG>::min(), std::numeric_limits<LONG>::min(),
                             std::numeric_limits<LONG>::max(), std::numeric_limits<LONG>::max()};

class Font final : public platform::Counted<ID3DXFont> {
public:
    Font(IDirect3DDevice9* device, const char* face, INT height, UINT weight, bool italic)
        : context_{Typeface(face, height, weight, italic)}, cache_(context_.typeface, device), triangles_(device) {}

    HDC GetDC() override { return &context_; }
    BOOL GetTextMetricsA(TEXTMETRICA* metrics) override;
    INT DrawTextW(void* sprite, const char16_t* text, INT count, RECT* rect, DWORD format, D3DCOLOR color) override;
    HRESULT OnLostDevice() override;
    HRESULT OnResetDevice() override { return S_OK; }

private:
    void drawLine(std::u16string_view line, int x, int baseline, const RECT& clip, D3DCOLOR color);
    void addGlyph(const GlyphCache::Glyph& glyph, int x, int baseline, const RECT& clip, D3DCOLOR color);
    void flush();

    // Comes before the cache, which is built with a reference to the typeface in it.
    FontContext context_;
    GlyphCache cache_;
    mesh::ScreenTriangles triangles_;
    std::vector<mesh::ScreenVertex> vertices_;  // of glyphs that wait to be drawn
};

BOOL Font::GetTextMetricsA(TEXTMETRICA* metrics) {
    Typeface& typeface = context_.typeface;
    *metrics = {typeface.height(), typeface.ascent(), typeface.height() - typeface.ascent(),
                toPixels(typeface.character(U'x').advance), toPixels(typeface.character(U'W').advance)};
    return TRUE;
}

INT Font::DrawTextW(void* sprite, const char16_t* text, INT count, RECT* rect, DWORD format, D3DCOLOR color) {
    if (sprite || !rect) return 0;
    Typeface& typeface = context_.typeface;
    std::u16string_view rest = viewText(text, count);
    const int left = std::clamp(rect->left, -farthest, farthest), top = std::clamp(rect->top, -farthest, farthest);
    int y = top, width = 0;
    // A break at the very end starts no further line: "a\n" has one line, "a\n\nb" has three. Each
    // pass takes at least one unit, so the loop ends.
    while (!rest.empty()) {
        const std::u16string_view line = takeLine(rest);
        if (format & DT_CALCRECT) {
            width = std::max(width, toPixels(lengthOf(typeface, line)));
        } else {
            drawLine(line, left, y + typeface.ascent(), format & DT_NOCLIP ? everywhere : *rect, color);
        }
        y += typeface.height();
    }
    flush();
    if (format & DT_CALCRECT) {
        rect->right = left + width;
        rect->bottom = y;
    }
    return y - top;
}

void Font::drawLine(std::u16string_view line, int x, int baseline, const RECT& clip, D3DCOLOR color) {
    walkLine(context_.typeface, WrittenLine(context_.typeface, line).fromLeft(),
             [&](const Character& character, Fine pen, size_t) {
                 if (!character.visible) return;
                 // A pen at 60 becomes 68, which is quarter 0 of the next pixel. One at 100
                 // becomes 108, which is quarter 2 of pixel 1, so the glyph stands at 1.5.
                 const Fine place = pen + 8;  // to the nearest quarter of a pixel
                 const unsigned quarter = place / 16 % 4;
                 const GlyphCache::Glyph* glyph = cache_.find(character, quarter);
                 // The cache is full or could not get its texture ready. Waiting vertices need the
                 // old texture, so they are drawn before restart drops it. If the second try fails
                 // too, the character is left out and the line goes on.
                 if (!glyph) {
                     flush();
                     cache_.restart();
                     glyph = cache_.find(character, quarter);
                 }
                 if (glyph) addGlyph(*glyph, x + (place >> 6), baseline, clip, color);
             });
}

// The part of a glyph that lies inside `clip`, texel for pixel.
void Font::addGlyph(const GlyphCache::Glyph& glyph, int x, int baseline, const RECT& clip, D3DCOLOR color) {
    const int left = x + glyph.left, top = baseline - glyph.top;
    const int x0 = std::max(left, clip.left), x1 = std::min(left + static_cast<int>(glyph.width), clip.right);
    const int y0 = std::max(top, clip.top), y1 = std::min(top + static_cast<int>(glyph.height), clip.bottom);
    if (x0 >= x1 || y0 >= y1) return;
    // Texture positions count from the unclipped corner, so a cut glyph keeps its place: with left
    // at 10, clip.left at 12 and glyph.x at 40, x0 is 12 and u starts at texel 42.
    const auto vertex = [&](int cornerX, int cornerY) {
        const float texel = 1.0f / static_cast<float>(cache_.edge());
        // Direct3D 9 has pixel centres at whole coordinates; half a pixel less makes texels and
        // pixels coincide.
        return mesh::ScreenVertex{.x = static_cast<float>(cornerX) - 0.5f,
                                  .y = static_cast<float>(cornerY) - 0.5f,
                                  .color = color,
                                  .u = static_cast<float>(cornerX - left + static_cast<int>(glyph.x)) * texel,
                                  .v = static_cast<float>(cornerY - top + static_cast<int>(glyph.y)) * texel};
    };
    const mesh::ScreenVertex corners[] = {vertex(x0, y0), vertex(x1, y0), vertex(x0, y1), vertex(x1, y1)};
    for (const int corner : {0, 1, 2, 2, 1, 3}) vertices_.push_back(corners[corner]);
}

void Font::flush() {
    if (!vertices_.empty()) triangles_.draw(vertices_, cache_.texture());
    vertices_.clear();
}

// Nothing here is lost with the device, but memory for pictures may be what it is short of.
HRESULT Font::OnLostDevice() {
    cache_.discard();
    return S_OK;
}

}  // namespace
}  // namespace font

HRESULT D3DXCreateFontA(IDirect3DDevice9* device, INT height, UINT, UINT weight, UINT, BOOL italic, DWORD, DWORD, DWORD,
                        DWORD, const char* face, ID3DXFont** font) {
    if (!device || !face || !font || height <= 0 || height > font::largestHeight) return D3DERR_INVALIDCALL;
    // The typeface throws runtime_error when the system has no font that can be read; `font` then
    // stays unwritten.
    try {
        *font = new font::Font(device, face, height, weight, italic != FALSE);
        return S_OK;
    } catch (const std::runtime_error&) {
        return E_FAIL;
    }
}

BOOL GetTextExtentPoint32W(HDC context, const char16_t* text, INT count, SIZE* size) {
    font::Typeface& typeface = context->typeface;
    *size = {font::toPixels(font::lengthOf(typeface, font::viewText(text, count))), typeface.height()};
    return TRUE;
}

BOOL GetTextExtentExPointW(HDC context, const char16_t* text, INT count, INT width, INT* fit, INT* ends, SIZE* size) {
    font::Typeface& typeface = context->typeface;
    INT fitting = 0, known = 0;
    const font::Fine length =
        font::walkLine(typeface, font::WrittenLine(typeface, font::viewText(text, count)).inTurn(),
                       [&](const font::Character& character, font::Fine pen, size_t end) {
                           const INT pixels = font::toPixels(pen + character.advance);
                           // Grows only while everything before has fitted: with ends at 8, 16 and
                           // 24 and a width of 20, fitting stops at 2 while known moves on to 3,
                           // so nothing later can count.
                           if (pixels <= width && fitting == known) fitting = static_cast<INT>(end);
                           // A character of two units, a surrogate pair, writes the same end for
                           // both.
                           while (known < static_cast<INT>(end)) {
                               if (ends) ends[known] = pixels;
                               ++known;
                           }
                       });
    if (fit) *fit = fitting;
    *size = {font::toPixels(length), typeface.height()};
    return TRUE;
}

/*
 * Wraps a D3DX font in a reference-counted object that the registry finds by its key. The
 * constructor creates the font and then registers it for device loss; release takes it out of the
 * registry with the last reference. After detach the object lives on for its holders, which is why
 * measuring and drawing check font_ first.
 */
#include "overlay/windowsfont.h"

#include "foundation/colors.h"
#include "overlay/fontregistry.h"
#include "textures/texturemanager.h"

#include <algorithm>
#include <string_view>
#include <tuple>

namespace renderer {

namespace {

// Changes only A to Z, whatever the locale, so that the order of the keys cannot shift while a map
// uses it.
std::string toLower(std::string text) {
    for (char& letter : text) {
        if (letter >= 'A' && letter <= 'Z') letter = static_cast<char>(letter - 'A' + 'a');
    }
    return text;
}

}  // namespace

bool WindowsFontKey::operator<(const WindowsFontKey& other) const {
    return std::tuple(toLower(face), size, bold, italic) <
           std::tuple(toLower(other.face), other.size, other.bold, other.italic);
}

CWindowsFont::CWindowsFont(CFontRegistry& registry, const WindowsFontKey& key) : registry_(&registry) {
    const HRESULT result = D3DXCreateFontA(registry.textures().core().device(), static_cast<INT>(key.size), 0,
                                           key.bold ? FW_BOLD : FW_NORMAL, 1, key.italic, DEFAULT_CHARSET,
                                           OUT_DEFAULT_PRECIS, ANTIALIASED_QUALITY, 0, key.face.c_str(), font_.put());
    if (FAILED(result)) throw InitError();
    // Comes after the creation has succeeded, because discard and restore use font_ without a
    // check.
    registration_.emplace(registry.textures().core(), this);
}

void* CWindowsFont::query(uint32_t wanted) {
    if (wanted == IFont::id) return static_cast<IFont*>(this);
    if (wanted == IDiscardable::id) return static_cast<IDiscardable*>(this);
    return nullptr;
}

void CWindowsFont::release() {
    if (--references_ > 0) return;
    // The registry needs the object alive here, so this precedes the deletion.
    if (registry_) registry_->remove(*this);
    delete this;
}

void CWindowsFont::detach() {
    registry_ = nullptr;
    // The registration ends before the font goes, for the same reason as it begins after it. The
    // references stay as they are, and holders still have to release theirs.
    registration_.reset();
    font_.reset();
}

int32_t CWindowsFont::getLineHeight() {
    TEXTMETRICA metrics = {};
    if (font_) font_->GetTextMetricsA(&metrics);
    return metrics.tmHeight;
}

void CWindowsFont::getTextExtent(TextSize* size, const WChar* text) {
    *size = {};
    if (!font_) return;
    // The system measures a line at a time.
    for (std::u16string_view rest(text);;) {
        // Without a line break, find returns npos and the rest of the text is the line. "ab\ncd"
        // counts as two lines, "ab\n" as one.
        const size_t end = std::min(rest.find(u'\n'), rest.size());
        SIZE line = {};
        GetTextExtentPoint32W(font_->GetDC(), rest.data(), static_cast<INT>(end), &line);
        *size = {std::max(size->width, line.cx), size->height + line.cy};
        if (end + 1 >= rest.size()) return;  // as they are drawn: no line begins behind the last character
        rest.remove_prefix(end + 1);
    }
}

uint32_t CWindowsFont::fitCharacters(int32_t width, const WChar* text) {
    INT part = 0, fitting = 0;
    // Code that breaks a long text into lines asks again and again for all that is left: most of it need not be read.
    // The part that is may end with half a character.
    for (INT wanted = 64; font_ && fitting + 1 >= part; wanted *= 2) {
        // If 100 of 1000 characters fit, the first pass reads 64 and all fit; the second reads
        // 128, finds 100 and ends the loop. Each pass measures from the start, so the last count
        // is the result.
        const INT known = part;
        while (part < wanted && text[part]) ++part;
        // The text has ended and was measured in full by the pass before, or it is empty and the
        // result is 0.
        if (part == known) break;
        SIZE extent = {};
        GetTextExtentExPointW(font_->GetDC(), text, part, width, &fitting, nullptr, &extent);
    }
    return static_cast<uint32_t>(fitting);
}

void CWindowsFont::drawTextInRect(uint32_t, uint32_t, const WChar* text, const Rect& rect, const ColorRGBA& color) {
    RECT area = {rect.left, rect.top, rect.right, rect.bottom};
    if (font_) font_->DrawTextW(nullptr, text, -1, &area, 0, toARGB(color));
}

void CWindowsFont::drawText(int32_t x, int32_t y, const WChar* text, Rect* drawn, const ColorRGBA& color) {
    // The rectangle is empty, so without DT_NOCLIP nothing would show.
    RECT area = {x, y, x, y};
    if (font_) font_->DrawTextW(nullptr, text, -1, &area, DT_NOCLIP, toARGB(color));
    if (!drawn) return;
    // DT_CALCRECT draws nothing but stretches the area to the text. Without a font the caller gets
    // the empty area at x and y.
    if (font_) font_->DrawTextW(nullptr, text, -1, &area, DT_CALCRECT, toARGB(color));
    *drawn = {area.left, area.top, area.right, area.bottom};
}

}  // namespace renderer

#pragma once

#include "norvane/surface.h"

namespace renderer {

struct TextSize {
    int32_t width = 0, height = 0;
};

// Text in pixels of the current target, from `IRenderer::loadBitmapFont` and `IRenderer::createWindowsFont`. Lines end
// at a newline. The same font asked for twice is one object; each request is released once.
//
// Fonts of the system write Hebrew and Arabic from the right, and join Arabic letters. `x` is the left end of a line
// all the same. The first letter of a line tells from which side it is read as a whole: a Hebrew sentence that begins
// with a Latin word needs U+200F in front.
struct IFont : IGeneric {
    static constexpr uint32_t id = 0x710aa12d;

    virtual int32_t getLineHeight() = 0;
    // Other characters show as a question mark or a sign of their own.
    virtual bool hasCharacter(WChar character) = 0;
    virtual void getTextExtent(TextSize* size, const WChar* text) = 0;
    // How many characters, from the first, fit into a width. What is read from the right is broken into lines like all
    // other text: in the order in which it was written.
    virtual uint32_t fitCharacters(int32_t width, const WChar* text) = 0;
    // Cuts off what reaches out of the rectangle. The first two values are not used, and fonts from files draw nothing.
    virtual void drawTextInRect(uint32_t, uint32_t, const WChar* text, const Rect& rect, const ColorRGBA& color) = 0;
    // `drawn` may be null; it receives the area that the text takes.
    virtual void drawText(int32_t x, int32_t y, const WChar* text, Rect* drawn, const ColorRGBA& color) = 0;
};

}  // namespace renderer

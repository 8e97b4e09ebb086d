#pragma once

#include "font/typeface.h"
#include "font/writtenline.h"

namespace font {

// Walks along a text without line breaks and calls `visit(character, pen, end)` for each character: where it starts,
// and how many units of the text lie before its end. Gives the length of the text.
template <typename Visit>
Fine walkLine(Typeface& typeface, std::u16string_view text, Visit visit) {
    Fine pen = 0;
    const Character* previous = nullptr;
    for (std::u16string_view rest = text; !rest.empty();) {
        const Character& character = typeface.character(takeCharacter(rest));
        if (previous) pen += typeface.kerning(*previous, character);
        visit(character, pen, text.size() - rest.size());
        pen += character.advance;
        previous = &character;
    }
    return pen;
}

inline Fine lengthOf(Typeface& typeface, std::u16string_view text) {
    return walkLine(typeface, WrittenLine(typeface, text).fromLeft(), [](const Character&, Fine, size_t) {});
}

// Takes the next line off a text that is not empty.
inline std::u16string_view takeLine(std::u16string_view& text) {
    const std::u16string_view line = text.substr(0, text.find(u'\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    return line;
}

// Whole pixels that a length needs.
inline int toPixels(Fine length) {
    return (length + 63) >> 6;
}

}  // namespace font

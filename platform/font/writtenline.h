#pragma once

#include <string>
#include <string_view>

namespace font {

class Typeface;

// Takes the next character off a text that is not empty; U+FFFD for half of one.
char32_t takeCharacter(std::u16string_view& text);

// A line as people write it: Arabic letters join, and what is read from the right stands in that order. The first
// letter or direction mark tells from where the line as a whole is read. Other lines stay as they are.
class WrittenLine {
public:
    // A view of the text, which must live as long. Letters join where the typeface has the forms for it.
    WrittenLine(Typeface& typeface, std::u16string_view text);

    // For breaking it: with as many units as the text, in its order.
    std::u16string_view inTurn() const { return isPlain_ ? text_ : inTurn_; }
    // For drawing from the left.
    std::u16string_view fromLeft() const { return isPlain_ ? text_ : fromLeft_; }

private:
    std::u16string_view text_;
    bool isPlain_;
    std::u16string inTurn_, fromLeft_;
};

}  // namespace font

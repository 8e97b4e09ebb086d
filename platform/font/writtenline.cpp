#include "font/writtenline.h"

#include <fribidi.h>

#include <algorithm>
#include <new>
#include <numeric>
#include <utility>
#include <vector>

namespace font {
namespace {

// From Hebrew to Arabic, and the forms of their letters.
bool isReadFromRight(char16_t unit) {
    return (unit >= 0x590 && unit < 0x900) || (unit >= 0xFB1D && unit < 0xFE00) || (unit >= 0xFE70 && unit < 0xFEFF);
}

bool isHalf(FriBidiChar unit) {
    return unit >= 0xD800 && unit < 0xE000;
}

}  // namespace

WrittenLine::WrittenLine(std::u16string_view text)
    : text_(text), isPlain_(std::ranges::none_of(text, isReadFromRight)) {
    if (isPlain_) return;
    const auto count = static_cast<FriBidiStrIndex>(text.size());
    std::vector<FriBidiChar> units(text.begin(), text.end());
    std::vector<FriBidiCharType> types(text.size());
    std::vector<FriBidiBracketType> brackets(text.size());
    std::vector<FriBidiLevel> levels(text.size());
    std::vector<FriBidiArabicProp> joints(text.size());

    fribidi_get_bidi_types(units.data(), count, types.data());
    // Pictures, mostly, which go along with the text around them.
    for (size_t i = 0; i < units.size(); ++i) {
        if (isHalf(units[i])) types[i] = FRIBIDI_TYPE_ON;
    }
    fribidi_get_bracket_types(units.data(), count, types.data(), brackets.data());
    FriBidiParType direction = FRIBIDI_PAR_LTR;
    constexpr FriBidiFlags flags = FRIBIDI_FLAGS_DEFAULT | FRIBIDI_FLAGS_ARABIC;
    if (!fribidi_get_par_embedding_levels_ex(types.data(), brackets.data(), count, &direction, levels.data()))
        throw std::bad_alloc();
    fribidi_get_joining_types(units.data(), count, joints.data());
    fribidi_join_arabic(types.data(), count, levels.data(), joints.data());
    fribidi_shape(flags, levels.data(), count, joints.data(), units.data());
    inTurn_.assign(units.begin(), units.end());

    std::vector<FriBidiStrIndex> origins(text.size());
    std::iota(origins.begin(), origins.end(), 0);
    if (!fribidi_reorder_line(flags, types.data(), count, 0, direction, levels.data(), units.data(), origins.data()))
        throw std::bad_alloc();
    // Both halves of a character keep their order.
    for (size_t i = 1; i < units.size(); ++i) {
        if (origins[i - 1] == origins[i] + 1 && isHalf(units[i - 1]) && units[i] >= 0xD800 && units[i] < 0xDC00)
            std::swap(units[i - 1], units[i]);
    }
    fromLeft_.assign(units.begin(), units.end());
}

}  // namespace font

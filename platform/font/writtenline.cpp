#include "font/writtenline.h"

#include "font/typeface.h"

#include <fribidi.h>

#include <algorithm>
#include <new>
#include <utility>
#include <vector>

namespace font {
namespace {

// clang-format off
constexpr std::pair<char16_t, char16_t> readFromRight[] = {
    {0x0590, 0x08FF}, {0xFB1D, 0xFDFF}, {0xFE70, 0xFEFE},                    // Hebrew to Arabic, and forms of letters
    {0xD802, 0xD803}, {0xD83A, 0xD83B},                                      // first halves: Adlam and ancient scripts
    {0x200F, 0x200F}, {0x202B, 0x202B}, {0x202E, 0x202E}, {0x2067, 0x2067},  // marks that say so
};
// clang-format on

bool isReadFromRight(char16_t unit) {
    return unit >= readFromRight[0].first && std::ranges::any_of(readFromRight, [&](const auto& range) {
               return unit >= range.first && unit <= range.second;
           });
}

std::u16string toUnits(const std::vector<FriBidiChar>& characters) {
    std::u16string units;
    for (const FriBidiChar character : characters) {
        if (character >= 0x10000) units += static_cast<char16_t>(0xD7C0 + (character >> 10));
        units += static_cast<char16_t>(character < 0x10000 ? character : 0xDC00 + character % 0x400);
    }
    return units;
}

// FriBidi uses memory that it has freed where a paragraph ends within a text, and where directions nest deeper than its
// levels reach. Anybody may send such a text: what ends or begins there is left out of account.
void removeTraps(std::vector<FriBidiCharType>& types) {
    constexpr int mostDirections = 60;  // each goes two levels deeper at most, and there are 125
    int directions = 0;
    for (FriBidiCharType& type : types) {
        const bool begins = (FRIBIDI_IS_EXPLICIT(type) || FRIBIDI_IS_ISOLATE(type)) && !FRIBIDI_IS_WEAK(type);
        if (type == FRIBIDI_TYPE_BS || (begins && ++directions > mostDirections)) type = FRIBIDI_TYPE_BN;
    }
}

// Gives letters the forms in which they join their neighbours. All forms take one unit, as the letters do.
void join(Typeface& typeface, const std::vector<FriBidiCharType>& types, const std::vector<FriBidiLevel>& levels,
          std::vector<FriBidiChar>& characters) {
    const auto count = static_cast<FriBidiStrIndex>(characters.size());
    std::vector<FriBidiArabicProp> joints(characters.size());
    fribidi_get_joining_types(characters.data(), count, joints.data());
    fribidi_join_arabic(types.data(), count, levels.data(), joints.data());
    const std::vector<FriBidiChar> letters = characters;
    fribidi_shape(FRIBIDI_FLAG_SHAPE_MIRRORING | FRIBIDI_FLAGS_ARABIC, levels.data(), count, joints.data(),
                  characters.data());
    // Some fonts keep the forms to themselves.
    for (size_t i = 0; i < letters.size(); ++i) {
        if (characters[i] == letters[i] || characters[i] == FRIBIDI_CHAR_FILL) continue;
        if (typeface.character(characters[i]).glyph != 0) continue;
        characters[i] = letters[i];
        // Lam and alef are one form, in the place of the second.
        for (size_t k = i; k-- > 0 && characters[k] == FRIBIDI_CHAR_FILL;) characters[k] = letters[k];
    }
}

}  // namespace

char32_t takeCharacter(std::u16string_view& text) {
    const char32_t unit = text[0];
    text.remove_prefix(1);
    if (unit < 0xD800 || unit >= 0xE000) return unit;
    if (unit >= 0xDC00 || text.empty() || text[0] < 0xDC00 || text[0] >= 0xE000) return 0xFFFD;
    const char32_t character = 0x10000 + ((unit - 0xD800) << 10) + (text[0] - 0xDC00);
    text.remove_prefix(1);
    return character;
}

WrittenLine::WrittenLine(Typeface& typeface, std::u16string_view text)
    : text_(text), isPlain_(std::ranges::none_of(text, isReadFromRight)) {
    if (isPlain_) return;
    std::vector<FriBidiChar> characters;
    while (!text.empty()) characters.push_back(takeCharacter(text));
    const auto count = static_cast<FriBidiStrIndex>(characters.size());
    std::vector<FriBidiCharType> types(characters.size());
    std::vector<FriBidiBracketType> brackets(characters.size());
    std::vector<FriBidiLevel> levels(characters.size());

    fribidi_get_bidi_types(characters.data(), count, types.data());
    removeTraps(types);
    fribidi_get_bracket_types(characters.data(), count, types.data(), brackets.data());
    FriBidiParType direction = FRIBIDI_PAR_ON;
    if (!fribidi_get_par_embedding_levels_ex(types.data(), brackets.data(), count, &direction, levels.data()))
        throw std::bad_alloc();
    join(typeface, types, levels, characters);
    inTurn_ = toUnits(characters);

    // Marks come to stand before their letters, where fonts of these scripts expect them: they do not move the pen.
    if (!fribidi_reorder_line(0, types.data(), count, 0, direction, levels.data(), characters.data(), nullptr))
        throw std::bad_alloc();
    fromLeft_ = toUnits(characters);
}

}  // namespace font

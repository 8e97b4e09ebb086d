/*
 * Converts between UTF-16 and UTF-8 and folds case; malformed input is replaced, not refused.
 */
#include <system.h>

#include <locale.h>
#include <utf8.h>
#include <wctype.h>

#include <iterator>

namespace platform {

std::string toUtf8(std::u16string_view text) {
    std::string result;
    result.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        char32_t character = text[i];
        const bool leads = character >= 0xD800 && character < 0xDC00;
        if (leads && i + 1 < text.size() && text[i + 1] >= 0xDC00 && text[i + 1] < 0xE000) {
            // The pair D83D DE00 gives 0x10000 + 0xF400 + 0x200 = 0x1F600, and ++i skips its
            // second half.
            character = 0x10000 + ((character - 0xD800) << 10) + (text[++i] - 0xDC00);
        } else if (character >= 0xD800 && character < 0xE000) {
            // Half a pair has no UTF-8 form, and append would throw on it.
            character = 0xFFFD;
        }
        utf8::append(character, std::back_inserter(result));
    }
    return result;
}

std::u16string toUtf16(std::string_view text) {
    std::string valid;
    // utf8to16 throws on malformed bytes, so they are replaced first.
    utf8::replace_invalid(text.begin(), text.end(), std::back_inserter(valid));
    return utf8::utf8to16(valid);
}

char16_t foldCase(char16_t letter) {
    // A locale of its own, made once, keeps the result independent of the host's setlocale.
    static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    return static_cast<char16_t>(towlower_l(letter, unicode));
}

}  // namespace platform

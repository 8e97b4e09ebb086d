/*
 * Converts whole texts between UTF-8, UTF-16, Latin-1 and ASCII. The UTF-8 pair leaves checking to
 * the utf8 library, which throws; the Latin-1 pair goes character by character and takes whatever
 * comes.
 */
#include "foundation/text.h"

#include <utf8.h>

#include <iterator>

WText utf8ToWide(std::string_view text) {
    WText result;
    utf8::utf8to16(text.begin(), text.end(), std::back_inserter(result));
    return result;
}

std::string wideToUtf8(std::u16string_view text) {
    std::string result;
    utf8::utf16to8(text.begin(), text.end(), std::back_inserter(result));
    return result;
}

std::string latin1OrUtf8ToUtf8(std::string_view text) {
    return utf8::is_valid(text.begin(), text.end()) ? std::string(text) : wideToUtf8(latin1ToWide(text));
}

bool wideToAscii(std::u16string_view text, std::string& result) {
    // A 0 ends the search too, so the result cannot be cut short when it is used as a C string.
    const auto end = std::ranges::find_if(text, [](char16_t c) { return c == 0 || c > 126; });
    result.assign(text.begin(), end);
    return end == text.end();
}

std::string wideToLatin1(std::u16string_view text) {
    std::string result(text.size(), '?');
    std::ranges::transform(text, result.begin(), [](char16_t c) { return c < 256 ? static_cast<char>(c) : '?'; });
    return result;
}

WText latin1ToWide(std::string_view text) {
    WText result(text.size(), 0);
    // A plain char may be signed: without the cast, byte 0xE9 could become 0xFFE9 instead of
    // 0x00E9.
    std::ranges::transform(text, result.begin(), [](char c) { return static_cast<unsigned char>(c); });
    return result;
}

#pragma once

#include "norvane/base.h"

#include <algorithm>
#include <string_view>

// Texts in their encodings. None of this depends on a locale.

// Data must be valid: anything else raises utf8::exception, "Invalid UTF-8" or "Invalid UTF-16". For texts that only
// people read, platform::toUtf8 and toUtf16 never fail.
WText utf8ToWide(std::string_view text);
std::string wideToUtf8(std::u16string_view text);
// For names that may be from the time before they were UTF-8: what is no valid UTF-8 is Latin-1.
std::string latin1OrUtf8ToUtf8(std::string_view text);

// False at the first character that is 0 or above 126; `result` then holds what stands before it.
bool wideToAscii(std::u16string_view text, std::string& result);

// Latin-1 holds the first 256 characters, a byte each; all others become "?".
std::string wideToLatin1(std::u16string_view text);
WText latin1ToWide(std::string_view text);

// Space, tab, line feed, vertical tab, form feed, carriage return.
template <typename Char>
constexpr bool isSpace(Char character) {
    return character == ' ' || (character >= '\t' && character <= '\r');
}

template <typename Char>
constexpr Char toUpper(Char character) {
    return character >= 'a' && character <= 'z' ? static_cast<Char>(character - 'a' + 'A') : character;
}

// Only the letters A to Z have a case here.
constexpr bool equalIgnoringCase(std::u16string_view a, std::u16string_view b) {
    return std::ranges::equal(a, b, {}, toUpper<char16_t>, toUpper<char16_t>);
}
constexpr bool equalIgnoringCase(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, toUpper<char>, toUpper<char>);
}

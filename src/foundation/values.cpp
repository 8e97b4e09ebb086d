/*
 * Reads values from texts and writes them back. The public reading functions go to parse(), which
 * picks a scan() overload by the type; scan() takes the value from the front of the text, and
 * parse() then looks at what is left and sets the caller's value only on success. The Form handed
 * down decides about white space, blank numbers and overflow. Writing yields plain ASCII, with
 * components in the order in which scanComponents() reads them.
 */
#include "foundation/values.h"

#include "foundation/colors.h"
#include "foundation/text.h"

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <cmath>
#include <limits>
#include <optional>

namespace {

template <typename Char>
using View = std::basic_string_view<Char>;

enum class Form { lenient, strict };

constexpr bool isDigit(char32_t c) {
    return c >= '0' && c <= '9';
}

// 36, which is no digit in any base, for all but digits and letters.
constexpr uint32_t digitValue(char32_t c) {
    if (isDigit(c)) return c - '0';
    const char32_t letter = toUpper(c);
    return letter >= 'A' && letter <= 'Z' ? letter - 'A' + 10 : 36;
}

// The scanner. Each function takes from the front of `rest` what it understands. When it gives false, `rest` may have
// moved and the value may have changed.

template <typename Char>
void skipSpace(View<Char>& rest) {
    while (!rest.empty() && isSpace(rest[0])) rest.remove_prefix(1);
}

template <typename Char>
bool take(View<Char>& rest, std::string_view word) {
    // substr() gives less than asked for when the text is short, so the comparison fails instead
    // of reading past the end. Nothing is taken on failure, which lets callers try one word after
    // another.
    if (!std::ranges::equal(rest.substr(0, word.size()), word)) return false;
    rest.remove_prefix(word.size());
    return true;
}

template <typename Char, std::integral T>
bool scanNumber(View<Char>& rest, T& value, Form form, uint32_t base = 10) {
    using Limits = std::numeric_limits<T>;
    const bool negative = take(rest, "-");
    if (!negative) take(rest, "+");
    // A sign alone is no number.
    if (rest.empty() || digitValue(rest[0]) >= base) return false;

    // The largest magnitude: 2147483647 for an int32_t, but 2147483648 behind a minus. A minus
    // does not change it for unsigned types.
    const uint64_t limit = uint64_t(Limits::max()) + (negative && std::signed_integral<T>);
    uint64_t magnitude = 0;
    bool fits = true;
    for (; !rest.empty() && digitValue(rest[0]) < base; rest.remove_prefix(1)) {
        const uint32_t digit = digitValue(rest[0]);
        // Tests before multiplying, so that the 64 bits cannot wrap unnoticed. For a uint32_t in
        // base 10, 429496729 may be followed by 5, as (4294967295 - 5) / 10 is 429496729, but not
        // by 6, which gives 429496728. After an overflow the loop still takes the remaining
        // digits.
        fits = fits && magnitude <= (limit - digit) / base;
        magnitude = magnitude * base + digit;
    }
    if (fits) {
        value = static_cast<T>(negative ? 0 - magnitude : magnitude);  // an unsigned "-1" is the largest number
    } else {
        value = negative && std::signed_integral<T> ? Limits::min() : Limits::max();
    }
    return fits || form == Form::lenient;
}

// No text stands for infinity: what is too large for a float is no number.
template <typename Char>
bool scanNumber(View<Char>& rest, float& value, Form, uint32_t = 10) {
    std::string number;  // without the letters of "inf" and "nan", which the library would take
    for (const Char c : rest) {
        if (!isDigit(c) && c != '.' && c != '-' && c != '+' && c != 'e' && c != 'E') break;
        number += static_cast<char>(c);
    }
    // In "+-1" the plus stays, so that the library refuses the text; skipping it would let "-1"
    // through.
    const bool plus = number.starts_with('+') && !number.starts_with("+-");  // the library knows no plus in front
    const char* const begin = number.data() + plus;
    const char* const end = number.data() + number.size();

    auto [stop, error] = std::from_chars(begin, end, value);
    if (error == std::errc::result_out_of_range) {
        // The library reports too large and too small alike, so the number is read again as a
        // double: 1e50 is refused, 1e-50 becomes 0. For 1e400 the double fails as well, and
        // HUGE_VAL stays and is refused.
        double precise = HUGE_VAL;
        std::from_chars(begin, end, precise);
        if (std::abs(precise) >= 1) return false;
        value = static_cast<float>(precise);  // too small: practically 0
        error = {};
    }
    // Counted from the start of `number`, so that a skipped plus is taken too. Each character in
    // it stands for one in `rest`.
    rest.remove_prefix(stop - number.data());
    return error == std::errc();
}

// Fills a record of floats, with commas between them.
template <typename Char, typename Record>
bool scanComponents(View<Char>& rest, Record& record) {
    // The record must consist of floats alone, since its size gives their count and their order in
    // memory is the order in the text.
    std::array<float, sizeof(Record) / sizeof(float)> components = {};
    for (size_t i = 0; i < components.size(); ++i) {
        skipSpace(rest);
        if (i > 0 && !take(rest, ",")) return false;
        skipSpace(rest);
        if (!scanNumber(rest, components[i], Form::strict)) return false;
    }
    record = std::bit_cast<Record>(components);
    return true;
}

// A name, or "#" with the number in base 16.
std::optional<uint32_t> parseColorWord(std::string_view word) {
    if (!take(word, "#")) return findNamedColor(word);
    // Keeps out signs, which scanNumber() would accept. A number beyond 32 bits becomes
    // 0xFFFFFFFF, because the form is lenient.
    if (!std::ranges::all_of(word, [](char c) { return digitValue(c) < 16; })) return {};
    uint32_t argb = 0;
    scanNumber(word, argb, Form::lenient, 16);
    return argb;
}

// What values look like: one overload for each kind.

template <typename Char>
bool scan(View<Char>& rest, bool& value, Form form) {
    if (form == Form::strict) skipSpace(rest);
    // Case matters. From "10" this takes the "1" and reports success; parse() then refuses the
    // text because of the "0" left over.
    value = take(rest, "true") || take(rest, "1");
    const bool found = value || take(rest, "false") || take(rest, "0");
    if (form == Form::strict) skipSpace(rest);
    return found;
}

template <typename Char, AnyOf<int32_t, uint32_t, uint64_t, float> Number>
bool scan(View<Char>& rest, Number& value, Form form, uint32_t base = 10) {
    if (form == Form::strict) return scanNumber(rest, value, form, base);

    // Lenient scanning gives true even without a number and puts the text back, so that parse()
    // decides: "" and "  " leave nothing but blanks and count as 0, while "abc" is still there and
    // is refused.
    const View<Char> start = rest;
    skipSpace(rest);
    if (!scanNumber(rest, value, form, base)) {
        value = 0;
        rest = start;  // good if it is blank
    }
    return true;
}

template <typename Char, AnyOf<CVector2, CVector3, CVector4, CQuat, CMatrix> Record>
bool scan(View<Char>& rest, Record& value, Form) {
    return scanComponents(rest, value);
}

template <typename Char, AnyOf<ColorRGB, ColorRGBA> Color>
bool scan(View<Char>& rest, Color& value, Form) {
    skipSpace(rest);
    // A digit in front chooses components; with anything else, a sign or a point included, the
    // text up to the next space is taken as a name or "#" number.
    if (!rest.empty() && isDigit(rest[0])) return scanComponents(rest, value);

    std::string word;
    for (; !rest.empty() && !isSpace(rest[0]); rest.remove_prefix(1)) {
        // Cutting a wide character to its low byte would turn U+0172 into "r".
        word += rest[0] < 128 ? static_cast<char>(rest[0]) : '?';
    }
    const std::optional<uint32_t> argb = parseColorWord(word);
    if (!argb || word.empty()) return false;
    const ColorRGBA color = colorFromARGB(*argb);
    if constexpr (std::same_as<Color, ColorRGBA>) {
        value = color;
    } else {
        value = {color.r, color.g, color.b};
    }
    return true;
}

template <typename Char, TextValue T>
bool parse(View<Char> text, T& value, Form form, auto... base) {
    // Scanning may change its target and fail later, so it works on a value of its own.
    T result = {};
    if (!scan(text, result, form, base...)) return false;
    // A line feed is not among these: "\n5" is read, "5\n" is refused.
    if (form == Form::lenient) {
        while (!text.empty() && (text[0] == '\t' || text[0] == '\r' || text[0] == ' ')) text.remove_prefix(1);
    }
    if (!text.empty()) return false;
    value = result;
    return true;
}

}  // namespace

template <TextValue T>
bool parseLenient(std::u16string_view text, T& value) {
    return parse(text, value, Form::lenient);
}

template <TextValue T>
bool parseLenient(std::string_view text, T& value) {
    return parse(text, value, Form::lenient);
}

template <TextValue T>
bool parseStrict(std::u16string_view text, T& value) {
    return parse(text, value, Form::strict);
}

template <TextValue T>
bool parseStrict(std::string_view text, T& value) {
    return parse(text, value, Form::strict);
}

// Letters of either case count, so "Z" and "z" are 35 and "10" is 36.
bool parseBase36(std::u16string_view text, uint64_t& value) {
    return parse(text, value, Form::lenient, 36u);
}

bool parseHex(std::string_view text, uint32_t& value) {
    return parse(text, value, Form::lenient, 16u);
}

std::string floatToText(float value, int digits) {
    // The result of to_chars is used unchecked, so `digits` must keep the text within 64
    // characters. With 7 digits the longest form, such as "-1.234567e-38", takes 13.
    char text[64];
    return {text, std::to_chars(std::begin(text), std::end(text), value, std::chars_format::general, digits).ptr};
}

template <TextValue T>
std::string toText(const T& value) {
    if constexpr (std::same_as<T, bool>) {
        return value ? "true" : "false";
    } else if constexpr (std::same_as<T, float>) {
        return floatToText(value, 7);
    } else if constexpr (std::integral<T>) {
        return std::to_string(value);
    } else {
        std::string text;
        for (const float component : std::bit_cast<std::array<float, sizeof(T) / sizeof(float)>>(value)) {
            if (!text.empty()) text += ", ";
            text += floatToText(component, 6);
        }
        return text;
    }
}

template <TextValue T>
WText toWideText(const T& value) {
    return latin1ToWide(toText(value));
}

std::string toHex(uint64_t value) {
    char digits[16];
    return {digits, std::to_chars(digits, digits + sizeof digits, value, 16).ptr};
}

std::string uint64ToBase36(uint64_t value) {
    // 36 to the power of 12 is about 4.7e18, less than the largest 64-bit number of about 1.8e19,
    // so a 13th digit is needed.
    std::string text(13, 0);  // the digits of the largest number
    text.resize(std::to_chars(text.data(), text.data() + text.size(), value, 36).ptr - text.data());
    std::ranges::transform(text, text.begin(), toUpper<char>);
    return text;
}

WText uint64ToBase36W(uint64_t value) {
    return latin1ToWide(uint64ToBase36(value));
}

// The templates are defined here and not in the header, so other files can link only the types
// listed below. A type added to TextValue needs a line here and a scan() that takes it.
#define INSTANTIATE(T)                                         \
    template bool parseLenient(std::u16string_view, T& value); \
    template bool parseLenient(std::string_view, T& value);    \
    template bool parseStrict(std::u16string_view, T& value);  \
    template bool parseStrict(std::string_view, T& value);     \
    template std::string toText(const T& value);               \
    template WText toWideText(const T& value);
INSTANTIATE(bool)
INSTANTIATE(int32_t)
INSTANTIATE(uint32_t)
INSTANTIATE(uint64_t)
INSTANTIATE(float)
INSTANTIATE(CVector2)
INSTANTIATE(CVector3)
INSTANTIATE(CVector4)
INSTANTIATE(CQuat)
INSTANTIATE(CMatrix)
INSTANTIATE(ColorRGB)
INSTANTIATE(ColorRGBA)

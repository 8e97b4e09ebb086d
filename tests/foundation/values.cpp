/*
 * Runs the text parsers over tables of input and expected results, then checks writing, base 36,
 * colours and independence from the locale. Each parser has a lenient and a strict form, and check
 * tries both on narrow and on wide text, four calls for each row. The lenient form is not simply
 * the wider one: it forgives blanks and clamps whole numbers, yet refuses some line breaks that
 * the strict form takes. A row without a value means that the parser must return false.
 */
#include "foundation/values.h"
#include "foundation/colors.h"
#include "foundation/text.h"

#include <gtest/gtest.h>

#include <cmath>
#include <locale>
#include <optional>

namespace {

template <typename T>
struct Case {
    std::string text;
    std::optional<T> lenient, strict;
};

// Wide and narrow text go through the same scanner; both must agree with the table.
template <typename T>
void check(const std::vector<Case<T>>& cases) {
    for (const auto& [text, lenient, strict] : cases) {
        // Each call starts from a fresh value, and a refusal becomes an empty optional, so a
        // failure cannot be mistaken for a result of 0.
        const auto read = [](auto parse, auto view) {
            T value = {};
            return parse(view, value) ? std::optional(value) : std::nullopt;
        };
        // A function with several overloads or a template cannot be passed by name alone, so a
        // lambda picks the right one for each kind of view.
        const auto parseL = [](auto view, T& value) { return parseLenient(view, value); };
        const auto parseS = [](auto view, T& value) { return parseStrict(view, value); };
        EXPECT_EQ(read(parseL, std::string_view(text)), lenient) << "lenient: '" << text << "'";
        EXPECT_EQ(read(parseS, std::string_view(text)), strict) << "strict: '" << text << "'";
        // Latin-1 turns each byte into one unit of the same value, so a byte such as 0xb2 in the
        // tables reaches the wide parser as a single character.
        const WText wide = latin1ToWide(text);
        EXPECT_EQ(read(parseL, std::u16string_view(wide)), lenient) << "lenient, wide: '" << text << "'";
        EXPECT_EQ(read(parseS, std::u16string_view(wide)), strict) << "strict, wide: '" << text << "'";
    }
}

constexpr auto none = std::nullopt;

}  // namespace

// clang-format off

TEST(Values, ReadsWholeNumbers) {
    // Lenient reading skips white space in front, allows blanks, tabs and carriage returns behind
    // but no line feed, takes an empty text as 0 and clamps at the limits. Strict reading refuses
    // all of these.
    check<int32_t>({
        {"12",           12,         12},
        {"-7",           -7,         -7},
        {"+7",           7,          7},
        {" \n 7",        7,          none},
        {"12 \t\r",      12,         none},
        {"12\n",         none,       none},
        {"",             0,          none},
        {"  ",           0,          none},
        {"\n",           none,       none},
        {"-",            none,       none},
        {"1.5",          none,       none},
        {"0x10",         none,       none},
        {"2147483647",   INT32_MAX,  INT32_MAX},
        {"-2147483648",  INT32_MIN,  INT32_MIN},
        {"2147483648",   INT32_MAX,  none},
        {"-99999999999999999999999", INT32_MIN, none},
    });
    // A minus sign is allowed even here and wraps round: -1 becomes 2^32 - 1 in both forms.
    check<uint32_t>({
        {"4294967295",   UINT32_MAX, UINT32_MAX},
        {"4294967296",   UINT32_MAX, none},
        {"-1",           UINT32_MAX, UINT32_MAX},
    });
    check<uint64_t>({
        {"18446744073709551615", UINT64_MAX, UINT64_MAX},
        {"18446744073709551616", UINT64_MAX, none},
    });
}

TEST(Values, ReadsFloats) {
    // Numbers too large for a float are refused even by the lenient form, where whole numbers are
    // clamped; those too small become 0. Infinity, NAN and hexadecimal notation do not count as
    // numbers.
    check<float>({
        {"1.5",          1.5f,       1.5f},
        {"+.5",          .5f,        .5f},
        {"-5.",          -5.f,       -5.f},
        {"1e3",          1000.f,     1000.f},
        {" 1.5 ",        1.5f,       none},
        {"",             0.f,        none},
        {"1e5x",         none,       none},
        {"1e",           none,       none},
        {"1,5",          none,       none},
        {"+-1",          none,       none},
        {"3.40282347e+38", 3.40282347e+38f, 3.40282347e+38f},
        {"1e39",         none,       none},
        {"1e999",        none,       none},
        {"1e-60",        0.f,        0.f},
        {"inf",          none,       none},
        {"nan",          none,       none},
        {"0x1p3",        none,       none},
        {"1.5\xb2",      none,       none},
    });
}

TEST(Values, ReadsBools) {
    // Here strict takes the white space around true, line feed included, while lenient refuses it.
    // An empty text is no bool, although it is a number to the lenient form.
    check<bool>({
        {"true",         true,       true},
        {"0",            false,      false},
        {"true ",        true,       true},
        {" true\n",      none,       true},
        {"truex",        none,       none},
        {"TRUE",         none,       none},
        {"10",           none,       none},
        {"",             none,       none},
    });
}

TEST(Values, ReadsVectors) {
    // White space before a number or a comma is fine in both forms; behind the last number only
    // the lenient one takes it. Components must be separated by commas and match the type in
    // number.
    check<CVector3>({
        {"1, 2, 3",      {{1, 2, 3}}, {{1, 2, 3}}},
        {"\n1 ,\n-2,+.5",{{1, -2, .5f}}, {{1, -2, .5f}}},
        {"1,2,3 ",       {{1, 2, 3}}, none},
        {"1 2 3",        none,       none},
        {"1,2",          none,       none},
        {"1,2,",         none,       none},
        {"1,,3",         none,       none},
        {"1,2,3,4",      none,       none},
    });
    check<CVector2>({{"1,2", {{1, 2}}, {{1, 2}}}});
    // The length stays 2: parsing does not normalize.
    check<CQuat>({{"0,0,0,2", {{0, 0, 0, 2}}, {{0, 0, 0, 2}}}});
    const CMatrix matrix = {{{1, 2, 3}, {4, 5, 6}, {7, 8, 9}, {10, 11, 12}}};
    check<CMatrix>({{"1,2,3,4,5,6,7,8,9,10,11,12", matrix, matrix}});
}

TEST(Values, ReadsColors) {
    // Names must be in lower case. Components may exceed 1 but not be negative, and a lone # is
    // black.
    check<ColorRGB>({
        {"red",          {{1, 0, 0}}, {{1, 0, 0}}},
        {" red ",        {{1, 0, 0}}, none},
        {"#00ff00",      {{0, 1, 0}}, {{0, 1, 0}}},
        {"#",            {{0, 0, 0}}, {{0, 0, 0}}},
        {"0.5, 2, 0.5",  {{.5f, 2, .5f}}, {{.5f, 2, .5f}}},
        {"-0.5, 1, 1",   none,       none},
        {"Red",          none,       none},
        {"dark red",     none,       none},
        {"red\n",        none,       none},
        {"#00ff0g",      none,       none},
        {"#-1",          none,       none},
        {"",             none,       none},
    });
    // A name is opaque, but six digits leave the alpha byte at 0, so #FF0000 is a red with alpha
    // 0.
    check<ColorRGBA>({
        {"yellowgreen",  colorFromARGB(0xFF9ACD32), colorFromARGB(0xFF9ACD32)},
        {"#FF0000",      {{1, 0, 0, 0}}, {{1, 0, 0, 0}}},
        {"1,1,1",        none,       none},
    });
    ColorRGB color;
    // Cutting each unit down to a byte would turn this word into red.
    EXPECT_FALSE(parseLenient(u"\u0172ed", color));  // its low byte is an r
}

// clang-format on

TEST(Values, AFailureLeavesTheValueAlone) {
    CVector3 vector = {7, 7, 7};
    // Two components are read before the x fails, so the parser must not store them one by one in
    // the target.
    EXPECT_FALSE(parseLenient("1, 2, x", vector));
    EXPECT_EQ(vector, (CVector3{7, 7, 7}));
    uint32_t number = 7;
    EXPECT_FALSE(parseStrict("99999999999", number));
    EXPECT_EQ(number, 7u);
}

TEST(Values, IdentifiersAreInBase36) {
    uint64_t id = 0;
    EXPECT_TRUE(parseBase36(u"zZ ", id));
    // Digits go up to z = 35 in either case, so zZ is 35 * 36 + 35 = 1295; the blank behind it is
    // ignored.
    EXPECT_EQ(id, 1295u);
    EXPECT_FALSE(parseBase36(u"a-b", id));
    EXPECT_EQ(uint64ToBase36(0), "0");
    EXPECT_EQ(uint64ToBase36(36), "10");
    // The largest value needs 13 digits, the longest text there can be.
    EXPECT_TRUE(parseBase36(uint64ToBase36W(UINT64_MAX), id));
    EXPECT_EQ(id, UINT64_MAX);
    uint32_t code = 0;
    EXPECT_TRUE(parseHex("fF", code));
    EXPECT_EQ(code, 255u);
}

TEST(Values, WritesWhatItReads) {
    EXPECT_EQ(toText(true), "true");
    EXPECT_EQ(toText(INT32_MIN), "-2147483648");
    EXPECT_EQ(toText(0.1f), "0.1");
    // A single float gets seven significant digits here, while the components of a vector get six,
    // as the last line shows.
    EXPECT_EQ(toText(1234.5678f), "1234.568");
    EXPECT_EQ(toText(1e10f), "1e+10");
    EXPECT_EQ(toWideText(CVector3{1, -0.5f, 1234.5678f}), u"1, -0.5, 1234.57");
}

TEST(Values, AHostsDecimalCommaChangesNothing) {
    struct Commas : std::numpunct<char> {
        char do_decimal_point() const override { return ','; }
        char do_thousands_sep() const override { return '.'; }
        // The character with the value 3, not the digit, asks for groups of three: a stream with
        // this facet writes 123456 as 123.456.
        std::string do_grouping() const override { return "\3"; }
    };
    // The locale owns the new facet and deletes it. Streams created from now on use it unless they
    // are given another locale.
    const std::locale before = std::locale::global(std::locale(std::locale::classic(), new Commas));
    float value = 0;
    EXPECT_TRUE(parseStrict("1234.5", value));
    EXPECT_EQ(value, 1234.5f);
    EXPECT_EQ(toText(1234.5f), "1234.5");
    EXPECT_EQ(toText(123456), "123456");
    // The locale belongs to the whole process, so later tests would see the commas if it were not
    // put back.
    std::locale::global(before);
}

TEST(Colors, ArePackedWithRounding) {
    // 0.5 * 255 = 127.5 is rounded up to 0x80, -1 is clamped to 0, and a colour without alpha
    // becomes opaque.
    EXPECT_EQ(toARGB(ColorRGB{1, 0.5f, -1}), 0xFFFF8000);
    // NAN becomes 0, a huge value 255, and 0.25 * 255 = 63.75 is rounded to 0x40.
    EXPECT_EQ(toARGB(ColorRGBA{NAN, 1e20f, 0, 0.25f}), 0x4000FF00u);
    // The factor puts i into all four channels, so each byte value must survive the way to a float
    // and back.
    for (uint32_t i = 0; i < 256; ++i) EXPECT_EQ(toARGB(colorFromARGB(i * 0x01010101)), i * 0x01010101);
}

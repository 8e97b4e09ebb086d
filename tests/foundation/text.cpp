/*
 * Converts text between UTF-8, UTF-16, ASCII and Latin-1, and checks shared strings, holders for
 * values and the wording of errors. A holder passes what it is given through an interface into a
 * variable of the caller, so the tests look at that variable and not at the holder.
 */
#include "foundation/text.h"
#include "foundation/errors.h"
#include "foundation/refstring.h"
#include "foundation/types.h"

#include <gtest/gtest.h>
#include <utf8.h>

#include <cstring>
#include <set>
#include <unordered_map>

TEST(Text, Utf8AndUtf16HoldTheSameCharacters) {
    // One character for each UTF-8 length from one to four bytes; the last takes two units in
    // UTF-16.
    const std::string narrow = "a\u00e9\u20ac\U0001F600";
    const WText wide = u"a\u00e9\u20ac\U0001F600";
    EXPECT_EQ(utf8ToWide(narrow), wide);
    EXPECT_EQ(wideToUtf8(wide), narrow);
}

TEST(Text, DataThatIsNoTextIsRefused) {
    // A character cut after its first byte, a byte that UTF-8 never uses, one cut after two of
    // three bytes, and an encoded surrogate.
    for (const std::string bad : {"\xc3", "\xff", "\xe2\x82", "\xed\xa0\x80"}) {
        EXPECT_THROW(utf8ToWide(bad), utf8::exception) << bad;
    }
    for (const char16_t lone : {char16_t(0xd800), char16_t(0xdc00)}) {
        EXPECT_THROW(wideToUtf8(WText{lone}), utf8::exception) << int(lone);
        EXPECT_THROW(wideToUtf8(WText{lone, u'a'}), utf8::exception) << int(lone);
    }
}

TEST(Text, AsciiStopsAtTheFirstForeignCharacter) {
    std::string result;
    EXPECT_TRUE(wideToAscii(u"wall ~", result));
    EXPECT_EQ(result, "wall ~");
    // The length of 4 keeps the zero inside the text; without it the string would end after ab and
    // pass as ASCII.
    for (const WText& text : {WText(u"ab\u007f"), WText(u"ab\u00e9c"), WText(u"ab\0c", 4)}) {
        EXPECT_FALSE(wideToAscii(text, result));
        EXPECT_EQ(result, "ab");
    }
}

TEST(Text, Latin1KeepsItsCharacters) {
    EXPECT_EQ(wideToLatin1(u"a\u20ac\u00e9"), "a?\xe9");
    EXPECT_EQ(latin1ToWide("a\xe9"), u"a\u00e9");
}

TEST(Text, CaseMattersForLettersOnly) {
    EXPECT_TRUE(equalIgnoringCase(u"Texture_1", u"tEXTURE_1"));
    // These two differ by 0x20 just as A and a do, so ignoring that bit for every character would
    // make them equal.
    EXPECT_FALSE(equalIgnoringCase(u"a[", u"a{"));
    EXPECT_FALSE(equalIgnoringCase("ab", "abc"));
}

TEST(RefString, SharesItsTextAndServesAsKey) {
    CRefString name = "wall";
    const CRefString copy = name;
    EXPECT_EQ(copy.c_str(), name.c_str());
    // The new text lies inside the old one, which copy still shares and which therefore must
    // neither change nor vanish.
    name = std::strchr(copy.c_str(), 'a');
    EXPECT_EQ(name, "all");
    EXPECT_EQ(copy, "wall");
    EXPECT_STREQ(CRefString().c_str(), "");

    std::unordered_map<CRefString, int> table{{"wall", 1}, {"", 2}};
    EXPECT_EQ(table[copy], 1);
    EXPECT_EQ(table[CRefString()], 2);
    EXPECT_EQ(*std::set<CRefStringW>({u"b", u"a"}).begin(), u"a");
}

TEST(RefString, TakesTextsFromOtherComponents) {
    CRefStringW text = u"before";
    CSafeCStringW holder(text);
    auto* out = queryInterface<ISafeStringW>(&holder);
    ASSERT_TRUE(out);
    EXPECT_EQ(holder.query(ISafeString::id), nullptr);
    out->assign(u"abc", 2);
    EXPECT_EQ(text, u"ab");
    out->assign(u"");
    EXPECT_TRUE(text.empty());
}

TEST(SafeOptional, IsAbsentUntilAssigned) {
    std::optional<CVector3> position;
    CSafeOptional<CVector3> holder(position);
    EXPECT_FALSE(position);
    queryInterface<ISafeVar<CVector3>>(&holder)->assign({1, 2, 3});
    EXPECT_EQ(position, (CVector3{1, 2, 3}));
}

TEST(Errors, TextsNameWhatFailed) {
    EXPECT_STREQ(except::cant_open_file("a.dds").what(), "can't open file \"a.dds\"");
    EXPECT_STREQ(except::cant_open_vfs_file(u"\u00e9.dds", u"tex").what(), "can't open file \"tex/\u00e9.dds\"");
    // Rows and columns are stored from 0 and shown from 1.
    EXPECT_STREQ(xml::parse_error(u"unexpected character", {2, 13}).what(),
                 "unexpected character at row: 3, column: 14");
}

struct RecordingSink final : IErrorSink {
    void* query(uint32_t) override { return nullptr; }
    void report(const WChar* text) override { last = text; }
    WText last;
};

TEST(Errors, ReportsAreAlwaysText) {
    RecordingSink sink;
    reportError(&sink, gen_exception("no such file \xe9.dds"));
    // 0xe9 before a dot is not valid UTF-8, so a replacement character takes its place and the
    // rest still arrives.
    EXPECT_EQ(sink.last, u"no such file \ufffd.dds");
    reportError(&sink, std::bad_alloc());
    EXPECT_EQ(sink.last, u"bad allocation");
    reportError(nullptr, read_error());
}

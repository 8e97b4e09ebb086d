/*
 * Turns a document held in memory into tokens, one per call, decoding Latin-1 or UTF-8 into UTF-16
 * on the way. Construction reads the prolog, which settles the encoding and leaves `state_`
 * telling `next` where to go on. From then on `peek` checks and decodes the character at `at_`,
 * `take` also moves past it and keeps row and column, and the other methods are built on these
 * two. Loops that move `at_` themselves do so only over single bytes that are not line breaks,
 * since nothing else would keep the position right. Every fault leaves as an exception carrying a
 * position.
 */
#include "foundation/xmlreader.h"

#include "foundation/text.h"

#include <algorithm>
#include <array>

namespace xml {

namespace {

// What ends a run of ordinary characters within a text or value, as bits.
enum Stop : uint8_t { atLess = 1, atQuote = 2, atApostrophe = 4, inUtf8 = 8, inLatin1 = 16, always = 31 };

// One lookup per byte tells whether a run may go on. The entries with `always` share a bit with
// every mask, whatever the terminator and encoding. Bytes from 0x80 stop a run only in UTF-8,
// where they need decoding; in Latin-1 the byte is already the code. A "<" does not stop a quoted
// value, nor a quote a text.
constexpr std::array<uint8_t, 256> stops = [] {
    std::array<uint8_t, 256> table{};
    for (const unsigned char c : {'\0', '\r', '\n', '&'}) table[c] = always;
    table['<'] = atLess;
    table['"'] = atQuote;
    table['\''] = atApostrophe;
    table[0x7f] = inLatin1;
    std::fill(table.begin() + 0x80, table.end(), inUtf8);
    return table;
}();

constexpr bool isLetter(unsigned char c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

constexpr bool isDigit(unsigned char c) {
    return c >= '0' && c <= '9';
}

// Bytes from 0x80 are never part of a name, so each byte of a name is one character in either
// encoding.
constexpr std::array<bool, 256> inNames = [] {
    std::array<bool, 256> table{};
    for (int c = 0; c < 256; ++c) table[c] = isLetter(c) || isDigit(c) || c == '_' || c == ':';
    return table;
}();

constexpr bool isHighSurrogate(char32_t c) {
    return c >= 0xd800 && c < 0xdc00;
}

constexpr bool isLowSurrogate(char32_t c) {
    return c >= 0xdc00 && c < 0xe000;
}

// Characters from 0x10000 become a surrogate pair. 0xd7c0 is 0xd800 less 0x40, which is 0x10000 >>
// 10. So U+1F600 gives 0xd7c0 + 0x7d = 0xd83d, then 0xdc00 + 0x200 = 0xde00.
void append(WText& text, char32_t c) {
    if (c >= 0x10000) {
        text += static_cast<char16_t>(0xd7c0 + (c >> 10));
        c = 0xdc00 + (c & 0x3ff);
    }
    text += static_cast<char16_t>(c);
}

WText characterText(char32_t c) {
    WText text;
    append(text, c);
    return text;
}

void removeBlanksAtEnd(WText& text) {
    while (!text.empty() && isSpace(text.back())) text.pop_back();
}

}  // namespace

CXmlReader::CXmlReader(std::string_view document)
    : at_(reinterpret_cast<const Byte*>(document.data())), end_(at_ + document.size()), rowStart_(at_) {
    readProlog();
}

bool CXmlReader::next() {
    if (state_ == inFirstTag) return startElement();
    // The caller may have left attributes unread. They are still parsed here, so faults in them
    // are reported, but their values overwrite `text_`.
    while (state_ == inTag) {
        skipBlanks();
        const char32_t c = peek().code;
        if (c == '>') {
            take();
            state_ = inContent;
        } else if (c == '/') {
            // `name_` still holds the name from the start of the element, so "<a/>" gives a start
            // and an end that are both named "a".
            take();
            expect('>');
            state_ = inContent;
            token_ = TokenEnd;
            return true;
        } else {
            std::string_view name;
            readAttribute(name, text_);
        }
    }
    return nextInContent();
}

bool CXmlReader::nextAttribute(std::string_view& name, WText& value, bool* lineBreakBefore) {
    if (state_ != inTag) return false;
    const bool lineBreak = skipBlanks();
    if (lineBreakBefore) *lineBreakBefore = lineBreak;
    // The closing character is left for `next`, which needs it to tell "<a>" from "<a/>". Asking
    // again therefore returns false again.
    if (const char32_t c = peek().code; c == '>' || c == '/') return false;
    readAttribute(name, value);
    return true;
}

bool CXmlReader::nextInContent() {
    for (;;) {
        const TextPosition start = position();
        while (!atEnd() && isSpace(*at_)) take();
        // The only way to report the end of the document; within a tag, comment or value, the end
        // is a fault.
        if (atEnd()) return false;
        if (*at_ != '<') {
            tokenPosition_ = start;
            readData('<', text_);
            removeBlanksAtEnd(text_);
            // A text written only as references to blanks, such as "&#32;", is empty once trimmed
            // and makes no token.
            if (text_.empty()) continue;
            token_ = TokenText;
            return true;
        }

        tokenPosition_ = position();
        ++at_;
        switch (peek().code) {
            case '/':
                take();
                name_ = readName();
                skipBlanks();
                expect('>');
                token_ = TokenEnd;
                return true;
            case '!':
                take();
                expect('-');
                expect('-');
                readComment();
                token_ = TokenComment;
                return true;
            default: return startElement();
        }
    }
}

bool CXmlReader::startElement() {
    name_ = readName();
    // A name is always followed by something, at least ">", so a document that ends here is cut
    // off.
    requireMore();
    token_ = TokenStart;
    state_ = inTag;
    return true;
}

// A third dash does not take part in the end: "--->" is still comment.
void CXmlReader::readComment() {
    text_.clear();
    for (;;) {
        // Nothing is trimmed or replaced in a comment, except that `take` turns each kind of line
        // break into one line feed. In "a-b" the dash is held back until "b" shows that it ends
        // nothing.
        char32_t c = take();
        if (c == '-') {
            c = take();
            if (c == '-') {
                c = take();
                if (c == '>') return;
                text_ += u'-';
            }
            text_ += u'-';
        }
        append(text_, c);
    }
}

// The result points into the document and is not a copy. The first character must be a letter;
// digits, "_" and ":" may only follow.
std::string_view CXmlReader::readName() {
    peek();  // a character that cannot be decoded is a fault of its own, before the name and behind it
    if (!isLetter(*at_)) fail(u"unexpected character");
    const Byte* start = at_;
    while (!atEnd() && inNames[*at_]) ++at_;
    if (!atEnd()) peek();
    return {reinterpret_cast<const char*>(start), static_cast<size_t>(at_ - start)};
}

void CXmlReader::readAttribute(std::string_view& name, WText& value) {
    name = readName();
    skipBlanks();
    expect('=');
    skipBlanks();
    const char32_t quote = take();
    // `failExpecting` adds the outer quotes, so the message reads: expected '"' or '''.
    if (quote != '"' && quote != '\'') failExpecting(u"\"' or ''", characterText(quote));
    readData(static_cast<char>(quote), value);
    // `readData` stops at the closing quote without taking it.
    ++at_;
    requireMore();
}

// Up to the terminator, which stays.
void CXmlReader::readData(char terminator, WText& data) {
    const uint8_t stopping = stops[static_cast<Byte>(terminator)] | (utf8_ ? inUtf8 : inLatin1);
    data.clear();
    bool afterLineBreak = false;
    for (;;) {
        // The line break itself is still unread here, and goes with the blanks behind it. `take`
        // is needed to count the rows. Nothing is put in its place: "a", blank, line break, blank,
        // "b" becomes "ab".
        if (afterLineBreak) {
            while (!atEnd() && isSpace(*at_)) take();
        }
        // Bytes that need no decoding are widened in one go, which is the usual course for most of
        // a text.
        const Byte* run = at_;
        while (!atEnd() && !(stops[*at_] & stopping)) ++at_;
        if (at_ != run) {
            const size_t size = data.size();
            data.resize(size + static_cast<size_t>(at_ - run));
            std::copy(run, at_, data.begin() + static_cast<ptrdiff_t>(size));
        }

        if (atEnd()) {
            const bool blank = std::ranges::all_of(data, isSpace<char16_t>);
            if (terminator == '<' && blank) return;  // blanks may follow the root element
            requireMore();
        }
        if (*at_ == terminator) return;
        afterLineBreak = *at_ == '\n' || *at_ == '\r';
        if (afterLineBreak) {
            removeBlanksAtEnd(data);
        } else if (*at_ == '&') {
            readReference(data);
        } else {
            // Characters of several bytes come here, and also bytes that are not allowed, which
            // `take` rejects.
            append(data, take());
        }
    }
}

void CXmlReader::readReference(WText& data) {
    // Kept so that the fault is reported at the "&", not behind the reference.
    const TextPosition start = position();
    const char32_t c = readReferredCharacter();
    data += static_cast<char16_t>(c);
    bool valid = c != 0 && !isLowSurrogate(c);
    // The second reference must follow at once: "&#xd83d;&#xde00;" is U+1F600. Anything else in
    // its place yields 0 or a code that is no low surrogate, and fails.
    if (isHighSurrogate(c)) {  // characters above U+FFFF are written as two references
        const char32_t low = readReferredCharacter();
        data += static_cast<char16_t>(low);
        valid = isLowSurrogate(low);
    }
    if (!valid) throw parse_error(u"invalid character reference", start);
}

// 0 when it is none.
char32_t CXmlReader::readReferredCharacter() {
    if (take() != '&') return 0;
    char32_t c = take();
    if (c != '#') {
        std::string name;
        for (; c != ';'; c = take()) {
            // No entity has a name longer than four characters, so a stray "&" is given up early
            // instead of collecting the rest of the document.
            if (c > 0x7f || name.size() == 4) return 0;
            name += static_cast<char>(c);
        }
        const auto found = std::ranges::find(entities, name, &Entity::name);
        return found == std::end(entities) ? 0 : static_cast<char32_t>(found->character);
    }

    c = take();
    const uint32_t base = c == 'x' ? 16 : 10;
    if (base == 16) c = take();
    uint32_t code = 0;
    for (; c != ';'; c = take()) {
        const uint32_t lower = c | 0x20;
        // 16 stands for "not a digit", as it is too large for both bases; "a" to "f" are likewise
        // too large for base 10.
        const uint32_t digit = c >= '0' && c <= '9' ? c - '0' : lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : 16;
        code = code * base + digit;
        // Checked after every digit, so `code` cannot overflow however many follow. "&#65;" goes
        // through 6 to 65, which is "A"; "&#;" stays 0 and is thus invalid.
        if (digit >= base || code > 0xffff) return 0;
    }
    return code;
}

// Characters

void CXmlReader::requireMore() const {
    if (atEnd()) fail(u"unexpected end-of-file");
}

// Line breaks of all kinds are one line feed.
inline CXmlReader::Character CXmlReader::peek() const {
    requireMore();
    const Byte first = *at_;
    if (first >= ' ' && first < 0x7f) return {first, 1};
    if (first == '\r') return {'\n', at_ + 1 != end_ && at_[1] == '\n' ? 2u : 1u};
    if (first == 0 || (first == 0x7f && !utf8_)) fail(u"invalid character");
    return first < 0x80 || !utf8_ ? Character{first, 1} : peekUtf8();
}

// The first byte tells how many follow, and the mask keeps its share of the code. For c3 a9 one
// byte follows: 0xc3 & 0x1f is 3, and 3 << 6 | 0x29 is 0xe9. The length is compared before any
// following byte is read, so a character cut off by the end of the document is invalid.
CXmlReader::Character CXmlReader::peekUtf8() const {
    const Byte first = *at_;
    const int following = first < 0xc0 ? 0 : first < 0xe0 ? 1 : first < 0xf0 ? 2 : first < 0xf5 ? 3 : 0;
    bool valid = following > 0 && end_ - at_ > following;
    char32_t code = first & (0x3f >> following);
    for (int i = 1; valid && i <= following; ++i) {
        valid = (at_[i] & 0xc0) == 0x80;
        code = code << 6 | (at_[i] & 0x3f);
    }
    const bool fits = following < 3 ? code != 0 && (code < 0xd800 || code > 0xdfff) : code > 0xffff && code < 0x110000;
    if (!valid || !fits) fail(u"invalid character");
    return {code, static_cast<uint32_t>(following + 1)};
}

inline char32_t CXmlReader::take() {
    const Character c = peek();
    at_ += c.size;
    if (c.code == '\n') {
        ++row_;
        rowStart_ = at_;
    } else {
        // A character of two bytes moves `at_` by two and the start of the row by one, so the
        // column grows by one.
        rowStart_ += c.size - 1;
    }
    return c.code;
}

void CXmlReader::expect(char expected) {
    const char32_t found = peek().code;
    // Found out before taking, so the position is that of the unexpected character.
    if (found != static_cast<char32_t>(expected)) failExpecting(characterText(expected), characterText(found));
    take();
}

// Tells whether there was a line break among them.
bool CXmlReader::skipBlanks() {
    const uint32_t row = row_;
    while (!atEnd() && (*at_ == ' ' || *at_ == '\t' || *at_ == '\n' || *at_ == '\r')) take();
    return row_ != row;
}

void CXmlReader::fail(std::u16string_view message) const {
    throw parse_error(message, position());
}

void CXmlReader::failExpecting(std::u16string_view expected, std::u16string_view found) const {
    fail(u"expected '" + WText(expected) + u"' but found '" + WText(found) + u"'");
}

// The prolog, whose encoding is not known yet, is read byte by byte.

void CXmlReader::readProlog() {
    requireMore();
    if (*at_ == 0xef) {
        if (end_ - at_ < 3 || at_[1] != 0xbb || at_[2] != 0xbf) fail(u"invalid encoding prefix");
        // The prefix does not count as a column.
        rowStart_ = at_ += 3;
        utf8_ = true;
        requireMore();
    }
    if (*at_ != '<') fail(u"invalid character");
    ++at_;
    requireMore();
    if (*at_ == '?') {
        ++at_;
        readDeclaration();
    } else {
        state_ = inFirstTag;
    }
}

// <?xml version="1.0" encoding="utf-8" ?>
void CXmlReader::readDeclaration() {
    requireMore();
    expectRawName("xml");
    skipBlanks();
    expectRawName("version");
    // The version must be there, but its value is not compared with anything.
    readRawValue(".:_");
    skipBlanks();
    requireMore();
    if (*at_ != '?') {
        expectRawName("encoding");
        const auto [encoding, start] = readRawValue("-");
        // Compared exactly, so "UTF-8" in capitals is refused. A declaration without an encoding
        // leaves `utf8_` as the prefix has set it.
        if (encoding != "utf-8") {
            throw parse_error(u"unknown encoding type '" + latin1ToWide(encoding) + u"'", start);
        }
        utf8_ = true;
        skipBlanks();
    }
    expectRaw('?');
    expectRaw('>');
}

void CXmlReader::expectRawName(std::string_view name) {
    // The whole run of letters is read before comparing, so "xmlversion" is not taken for "xml"
    // with something behind it.
    const Byte* start = at_;
    while (!atEnd() && (isLetter(*at_) || *at_ == '_' || *at_ == ':')) ++at_;
    if (at_ == start) fail(u"unexpected character");
    const std::string_view found(reinterpret_cast<const char*>(start), static_cast<size_t>(at_ - start));
    if (found != name) failExpecting(latin1ToWide(name), latin1ToWide(found));
}

void CXmlReader::expectRaw(char expected) {
    requireMore();
    if (*at_ != expected) failExpecting(characterText(expected), characterText(*at_));
    ++at_;
}

// Behind the name of an attribute. Single quotes do not do here.
std::pair<std::string_view, TextPosition> CXmlReader::readRawValue(std::string_view additional) {
    skipBlanks();
    expectRaw('=');
    skipBlanks();
    expectRaw('"');
    const TextPosition position = this->position();
    const Byte* start = at_;
    for (requireMore(); *at_ != '"'; requireMore()) {
        const bool allowed =
            isLetter(*at_) || isDigit(*at_) || additional.find(static_cast<char>(*at_)) != additional.npos;
        if (!allowed) fail(u"unexpected character");
        ++at_;
    }
    // The length is worked out from `at_` before the increment moves it past the closing quote.
    // The position is that of the first character of the value, for messages about it.
    return {{reinterpret_cast<const char*>(start), static_cast<size_t>(at_++ - start)}, position};
}

}  // namespace xml

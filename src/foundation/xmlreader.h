#pragma once

#include "foundation/errors.h"

#include <string_view>
#include <utility>

namespace xml {

// Characters that have a meaning of their own are written as "&name;".
struct Entity {
    std::string_view name;
    char character;
};
inline constexpr Entity entities[] = {{"amp", '&'}, {"apos", '\''}, {"gt", '>'}, {"lt", '<'}, {"quot", '"'}};

// Splits a document into tokens: call `next` for each, and after the start of an element `nextAttribute` for its
// attributes; those that nobody asks for are skipped. What tokens mean together is checked by whoever reads them.
//
// The dialect is a small one: no document types, processing instructions or character-data sections, and no "-" or "."
// in names. Line breaks within a text or value vanish, with the blanks around them. Every fault is a parse_error.
class CXmlReader {
public:
    enum Token { TokenNone, TokenText, TokenStart, TokenEnd, TokenComment };

    // The document must outlive the reader.
    explicit CXmlReader(std::string_view document);

    bool next();  // false at the end of the document
    bool nextAttribute(std::string_view& name, WText& value, bool* lineBreakBefore = nullptr);

    Token token() const { return token_; }
    std::string_view name() const { return name_; }  // of the element that starts or ends
    const WText& text() const { return text_; }      // of a text or comment
    TextPosition tokenPosition() const { return tokenPosition_; }
    TextPosition position() const { return {row_, static_cast<uint32_t>(at_ - rowStart_)}; }

    // Documents that do not say so are in Latin-1.
    bool utf8() const { return utf8_; }

private:
    using Byte = unsigned char;

    struct Character {
        char32_t code;
        uint32_t size;  // in bytes
    };

    void readProlog();
    void readDeclaration();
    void expectRawName(std::string_view name);
    void expectRaw(char expected);
    std::pair<std::string_view, TextPosition> readRawValue(std::string_view additional);

    bool nextInContent();
    bool startElement();
    void readComment();
    std::string_view readName();
    void readAttribute(std::string_view& name, WText& value);
    void readData(char terminator, WText& data);
    void readReference(WText& data);
    char32_t readReferredCharacter();

    bool atEnd() const { return at_ == end_; }
    void requireMore() const;
    Character peek() const;
    Character peekUtf8() const;
    char32_t take();
    void expect(char expected);
    bool skipBlanks();
    [[noreturn]] void fail(std::u16string_view message) const;
    [[noreturn]] void failExpecting(std::u16string_view expected, std::u16string_view found) const;

    const Byte* at_;
    const Byte* end_;
    const Byte* rowStart_;  // moved on by the additional bytes of longer characters: columns count characters
    uint32_t row_ = 0;
    bool utf8_ = false;
    enum { inContent, inTag, inFirstTag } state_ = inContent;  // inFirstTag: behind the "<" of the root element

    Token token_ = TokenNone;
    std::string_view name_;
    WText text_;
    TextPosition tokenPosition_;
};

}  // namespace xml

/*
 * Turns a text into tokens, one for each call of next(). skipSpace() does the work between them:
 * it passes blanks, comments and joined lines, counts the lines, and notes in firstOnLine_ whether
 * the coming token may open a directive. read() then picks by the first character between a name,
 * a number, a string and punctuation, with tables that are filled at compile time. atLineEnd(),
 * restOfLine() and skipToDirective() move the same position at_, so each goes on where the last
 * call stopped.
 */
#include "shader/hlsl/lexer.h"

#include <algorithm>
#include <array>
#include <charconv>

namespace shader::hlsl {

namespace {

// Longer ones first, so that the first match is the right one; in the order of Mark.
constexpr std::string_view punctuation[] = {
    "<<=", ">>=", "...", "++", "--", "+=", "-=", "*=", "/=", "%=", "&=", "|=", "^=", "==", "!=", "<=", ">=",
    "&&",  "||",  "<<",  ">>", "##", "::", "+",  "-",  "*",  "/",  "%",  "=",  "<",  ">",  "!",  "&",  "|",
    "^",   "~",   "?",   ":",  ";",  ",",  ".",  "(",  ")",  "{",  "}",  "[",  "]",  "#",  "\\"};
// A mark is LeftShiftAssign plus the index of its entry here, so an entry added to only one of the
// two lists must not compile.
static_assert(std::size(punctuation) ==
              static_cast<size_t>(Mark::Unknown) - static_cast<size_t>(Mark::LeftShiftAssign));

// Letter and Digit have to stay last: `>= Letter` is the test for a character that can go on in a
// name.
enum CharacterKind : uint8_t { Other, Space, Letter, Digit };

constexpr auto characterKinds = [] {
    std::array<uint8_t, 256> kinds{};
    for (int c = 'a'; c <= 'z'; ++c) kinds[c] = kinds[c - 32] = Letter;
    for (int c = '0'; c <= '9'; ++c) kinds[c] = Digit;
    kinds['_'] = Letter;
    for (const char c : {' ', '\t', '\r', '\v', '\f'}) kinds[c] = Space;
    return kinds;
}();

// For each first character the first entry of `punctuation` that begins with it.
constexpr auto firstPunctuation = [] {
    // Filled backwards so that the lowest index wins. A character that begins no entry keeps the
    // table's size, which ends the search in read() at once.
    std::array<uint8_t, 256> first{};
    first.fill(std::size(punctuation));
    for (size_t i = std::size(punctuation); i-- > 0;) first[static_cast<uint8_t>(punctuation[i][0])] = i;
    return first;
}();

CharacterKind kindOf(char c) {
    return static_cast<CharacterKind>(characterKinds[static_cast<uint8_t>(c)]);
}

}  // namespace

std::string_view spelling(Mark mark) {
    // Marks before LeftShiftAssign wrap to a huge index and get the empty text, like those behind
    // the table.
    const size_t index = static_cast<size_t>(mark) - static_cast<size_t>(Mark::LeftShiftAssign);
    return index < std::size(punctuation) ? punctuation[index] : "";
}

Lexer::Lexer(std::string_view text, uint16_t file, Names& names, Messages& messages)
    : at_(text.data()),
      end_(text.data() + text.size()),
      lineStart_(text.data()),
      tokenEnd_(text.data()),
      file_(file),
      names_(names),
      messages_(messages) {
    if (text.starts_with("\xEF\xBB\xBF")) at_ += 3;
}

Place Lexer::place() const {
    return {line_, static_cast<uint16_t>(std::min<ptrdiff_t>(at_ - lineStart_ + 1, UINT16_MAX)), file_};
}

void Lexer::newLine(const char* next) {
    at_ = lineStart_ = next;
    ++line_;
}

void Lexer::setNextLine(uint32_t line, uint16_t file) {
    line_ = line - 1;
    file_ = file;
}

// False when the text, or without `acrossLines` the line, ends here.
bool Lexer::skipSpace(bool acrossLines) {
    while (at_ != end_) {
        const char c = *at_;
        if (kindOf(c) == Space) {
            ++at_;
        } else if (c == '\n') {
            // The line's end is not consumed, so asking atLineEnd() twice gives the same answer.
            if (!acrossLines) return false;
            newLine(at_ + 1);
            firstOnLine_ = true;
        } else if (c == '\\' && end_ - at_ > 1 && (at_[1] == '\n' || (at_[1] == '\r' && end_ - at_ > 2))) {
            // A backslash before a lone carriage return joins nothing and comes out as
            // punctuation. Joining leaves firstOnLine_ alone: what stood before the backslash
            // decides whether a '#' behind it opens a directive.
            if (at_[1] == '\r' && at_[2] != '\n') return true;
            newLine(at_ + (at_[1] == '\r' ? 3 : 2));
        } else if (c == '/' && end_ - at_ > 1 && at_[1] == '/') {
            at_ = std::find(at_, end_, '\n');
        } else if (c == '/' && end_ - at_ > 1 && at_[1] == '*') {
            const Place start = place();
            for (at_ += 2;; ++at_) {
                // The loop counts on error() not returning, since the next line reads two
                // characters.
                if (end_ - at_ < 2) messages_.error(start, "the comment that begins here has no end");
                if (at_[0] == '*' && at_[1] == '/') break;
                if (*at_ == '\n') {
                    // Not newLine(), as the loop itself moves at_. firstOnLine_ stays as it was,
                    // so a comment over several lines does not make the text behind it a new line.
                    lineStart_ = at_ + 1;
                    ++line_;
                }
            }
            at_ += 2;
        } else if (c == '\0') {
            at_ = end_;  // some callers count the terminating zero
        } else {
            return true;
        }
    }
    return false;
}

bool Lexer::atLineEnd() {
    return !skipSpace(false);
}

std::string_view Lexer::restOfLine() {
    const char* const lineEnd = std::find(at_, end_, '\n');
    std::string_view rest(at_, static_cast<size_t>(lineEnd - at_));
    while (!rest.empty() && kindOf(rest.front()) == Space) rest.remove_prefix(1);
    while (!rest.empty() && kindOf(rest.back()) == Space) rest.remove_suffix(1);
    at_ = lineEnd;
    return rest;
}

bool Lexer::skipToDirective() {
    while (skipSpace(true)) {
        // Stops on the '#' with firstOnLine_ still true, so that next() returns it as the first on
        // its line. Other lines are passed by way of skipSpace(), which keeps a '#' inside a
        // comment from counting.
        if (firstOnLine_ && *at_ == '#') return true;
        firstOnLine_ = false;
        while (skipSpace(false)) ++at_;
    }
    return false;
}

Token Lexer::next() {
    const Token token = read();
    tokenEnd_ = at_;
    return token;
}

Token Lexer::read() {
    Token token;
    const bool more = skipSpace(true);
    token.spaced = at_ != tokenEnd_;
    token.firstOnLine = firstOnLine_;
    token.place = place();
    if (!more) return token;
    firstOnLine_ = false;
    const char c = *at_;
    const CharacterKind kind = kindOf(c);
    if (kind == Letter) {
        const char* const start = at_;
        do ++at_;
        while (at_ != end_ && kindOf(*at_) >= Letter);
        token.mark = Mark::Name;
        token.name = names_.intern({start, static_cast<size_t>(at_ - start)});
        return token;
    }
    if (kind == Digit || (c == '.' && end_ - at_ > 1 && kindOf(at_[1]) == Digit)) return number(token);
    if (c == '"') return string(token);
    const std::string_view rest(at_, static_cast<size_t>(end_ - at_));
    // For "<<1" the search starts at "<<=" (index 0), passes "<=" (15) and stops at "<<" (19),
    // ahead of "<" (29).
    for (size_t i = firstPunctuation[static_cast<uint8_t>(c)]; i < std::size(punctuation); ++i) {
        if (!rest.starts_with(punctuation[i])) continue;
        token.mark = static_cast<Mark>(static_cast<size_t>(Mark::LeftShiftAssign) + i);
        at_ += punctuation[i].size();
        return token;
    }
    token.mark = Mark::Unknown;
    // No error here: the byte is kept in `integer` for whoever gets the token.
    token.integer = static_cast<uint8_t>(c);
    ++at_;
    return token;
}

Token Lexer::number(Token token) {
    const char* const start = at_;
    const auto take = [&](auto&& wanted) {
        while (at_ != end_ && wanted(*at_)) ++at_;
    };
    const auto digit = [](char c) { return kindOf(c) == Digit; };
    if (*at_ == '0' && end_ - at_ > 2 && (at_[1] | 32) == 'x') {
        at_ += 2;
        const auto [stop, fault] = std::from_chars(at_, end_, token.integer, 16);
        if (fault != std::errc()) messages_.error(token.place, "this hexadecimal number has no value");
        at_ = stop;
        token.mark = Mark::Integer;
    } else {
        bool whole = true;
        take(digit);
        // The point of "1.xxx" is not the number's.
        const bool swizzled = end_ - at_ > 1 && std::string_view("xyzwrgba").find(at_[1]) != std::string_view::npos;
        if (at_ != end_ && *at_ == '.' && !swizzled) {
            whole = false;
            ++at_;
            take(digit);
        }
        if (at_ != end_ && (*at_ | 32) == 'e') {
            // The 'e' belongs to the number only with a digit behind it; otherwise it is left for
            // the test at the end, which reports it.
            const char* exponent = at_ + 1;
            if (exponent != end_ && (*exponent == '+' || *exponent == '-')) ++exponent;
            if (exponent != end_ && digit(*exponent)) {
                whole = false;
                at_ = exponent;
                take(digit);
            }
        }
        // A whole number too large for `integer` falls through and becomes a float.
        if (whole && std::from_chars(start, at_, token.integer).ec == std::errc()) {
            token.mark = Mark::Integer;
        } else {
            double value = 0;
            const auto fault = std::from_chars(start, at_, value).ec;
            // Too small a number is 0, too large a one the largest there is.
            if (fault == std::errc::result_out_of_range) {
                const std::string_view text(start, static_cast<size_t>(at_ - start));
                const size_t exponent = text.find_first_of("eE");
                value = exponent != text.npos && text[exponent + 1] == '-' ? 0 : 3.4028234663852886e38;
            }
            // 1e39 fits a double but no float, so it is cut to the largest float here.
            token.number = static_cast<float>(std::min(value, 3.4028234663852886e38));
            token.mark = Mark::Float;
        }
    }
    const char suffix = at_ == end_ ? ' ' : static_cast<char>(*at_ | 32);
    if (suffix == 'f' || suffix == 'h') {
        // "2h" was read as an integer, so its value has to be moved to `number`.
        if (token.mark == Mark::Integer) token.number = static_cast<float>(token.integer);
        token.mark = suffix == 'h' ? Mark::Half : Mark::Float;
        ++at_;
    } else if ((suffix == 'l' || suffix == 'u') && at_ != end_) {
        ++at_;
    }
    if (at_ != end_ && kindOf(*at_) >= Letter) messages_.error(place(), "this number ends in a letter");
    return token;
}

// Backslashes are no escapes: strings are file names.
Token Lexer::string(Token token) {
    const char* const start = ++at_;
    while (at_ != end_ && *at_ != '"' && *at_ != '\n') ++at_;
    if (at_ == end_ || *at_ == '\n') messages_.error(token.place, "this string has no closing quote");
    token.mark = Mark::String;
    token.name = names_.intern({start, static_cast<size_t>(at_ - start)});
    ++at_;
    return token;
}

}  // namespace shader::hlsl

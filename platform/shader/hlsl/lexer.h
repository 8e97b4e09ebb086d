#pragma once

#include <string_view>

#include "shader/hlsl/token.h"

namespace shader::hlsl {

// How punctuation is written.
std::string_view spelling(Mark mark);

// Cuts a text into tokens. Comments and joined lines are gone; directives are the preprocessor's business.
class Lexer {
public:
    Lexer(std::string_view text, uint16_t file, Names& names, Messages& messages);

    Token next();
    // True when the next token stands on a further line, or there is none.
    bool atLineEnd();
    // The rest of the line as it stands, for #error and the like.
    std::string_view restOfLine();
    // Goes to the next line that begins with '#'; false when there is none. What lies between need not be valid text.
    bool skipToDirective();

    // The next line is `line` of `file`.
    void setNextLine(uint32_t line, uint16_t file);
    Place place() const;

private:
    bool skipSpace(bool acrossLines);
    void newLine(const char* next);
    Token read();
    Token number(Token token);
    Token string(Token token);

    const char* at_;
    const char* end_;
    const char* lineStart_;
    const char* tokenEnd_;
    uint32_t line_ = 1;
    uint16_t file_;
    bool firstOnLine_ = true;
    Names& names_;
    Messages& messages_;
};

}  // namespace shader::hlsl

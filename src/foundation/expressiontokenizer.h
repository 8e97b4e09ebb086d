#pragma once

#include <string_view>

// Splits a value expression at its spaces, and at no other blanks. What stands in parentheses is one token, without
// them: "scale (rand 0 1) 2" has the tokens "scale", "rand 0 1" and "2".
//
// Throws std::runtime_error, "no matching ')' found". The text must outlive its tokenizer.
class CExpressionTokenizer {
public:
    explicit CExpressionTokenizer(std::string_view text) : text_(text) { scan(0); }

    // "()" is an empty token, and not the end.
    bool atEnd() const { return start_ == text_.size(); }
    std::string_view token() const { return text_.substr(start_, end_ - start_); }
    void advance() { scan(end_ + 1); }

private:
    void scan(size_t from);

    std::string_view text_;
    size_t start_ = 0, end_ = 0;
};

/*
 * Checks where tokens begin and end, and that unclosed parentheses throw.
 */
#include "foundation/expressiontokenizer.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <vector>

TEST(ExpressionTokenizer, SplitsAtSpacesAndParentheses) {
    const struct {
        std::string text;
        std::vector<std::string> tokens;
    } cases[] = {
        {"", {}},
        {"  a   b ", {"a", "b"}},
        {"scale (rand 0 (1)) 2", {"scale", "rand 0 (1)", "2"}},
        {"a\tb )", {"a\tb", ")"}},
        {"() c", {"", "c"}},
    };
    for (const auto& [text, expected] : cases) {
        std::vector<std::string> tokens;
        // Only the outer parentheses are dropped, a tab does not separate, and a stray closing one
        // is a token.
        for (CExpressionTokenizer t(text); !t.atEnd(); t.advance()) tokens.emplace_back(t.token());
        EXPECT_EQ(tokens, expected) << text;
    }
    for (const char* broken : {"(", "(a", "((a)"}) {
        // The constructor already reads the first token, so it throws by itself.
        EXPECT_THROW(CExpressionTokenizer tokenizer(broken), std::runtime_error) << broken;
    }
}

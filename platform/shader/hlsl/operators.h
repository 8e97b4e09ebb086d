/*
 * Maps operator tokens to binding strength, where the higher number groups first: in `a + b * c`
 * Star gives 10 and Plus 9, so the product is an operand of the sum.
 */
#pragma once

#include "shader/hlsl/token.h"

namespace shader::hlsl {

// How tightly an operator between two values binds; 0 for every other token.
constexpr int precedenceOf(Mark mark) {
    switch (mark) {
        case Mark::Star:
        case Mark::Slash:
        case Mark::Percent: return 10;
        case Mark::Plus:
        case Mark::Minus: return 9;
        case Mark::LeftShift:
        case Mark::RightShift: return 8;
        case Mark::Less:
        case Mark::Greater:
        case Mark::LessEqual:
        case Mark::GreaterEqual: return 7;
        case Mark::Equal:
        case Mark::NotEqual: return 6;
        // `&`, `^` and `|` bind looser than comparisons: `a & b == c` means `a & (b == c)`.
        case Mark::Ampersand: return 5;
        case Mark::Caret: return 4;
        case Mark::Bar: return 3;
        case Mark::And: return 2;
        case Mark::Or: return 1;
        default: return 0;
    }
}

}  // namespace shader::hlsl

#pragma once

#include <cstdint>

#include "shader/hlsl/messages.h"
#include "shader/hlsl/names.h"

namespace shader::hlsl {

// clang-format off
enum class Mark : uint8_t {
    End, Name, Integer, Float, Half, String,
    // punctuation, in the order of `punctuation` in lexer.cpp
    LeftShiftAssign, RightShiftAssign, Ellipsis,
    PlusPlus, MinusMinus, AddAssign, SubtractAssign, MultiplyAssign, DivideAssign, RemainderAssign,
    AndAssign, OrAssign, XorAssign, Equal, NotEqual, LessEqual, GreaterEqual, And, Or, LeftShift, RightShift, Paste, Scope,
    Plus, Minus, Star, Slash, Percent, Assign, Less, Greater, Not, Ampersand, Bar, Caret, Tilde, Question, Colon,
    Semicolon, Comma, Dot, LeftParen, RightParen, LeftBrace, RightBrace, LeftBracket, RightBracket, Hash, Backslash,
    Unknown,
    // only in the bodies of macros
    Parameter, QuotedParameter,
};
// clang-format on

struct Token {
    Mark mark = Mark::End;
    bool spaced = false;  // white space stands before it
    bool firstOnLine = false;
    bool final = false;  // the name of a macro inside its own expansion: stays as it is
    union {
        uint32_t integer = 0;
        float number;
        Name name;  // also of strings, without their quotes
    };
    Place place;

    bool is(Mark other) const { return mark == other; }
};
static_assert(sizeof(Token) == 16);

}  // namespace shader::hlsl

#pragma once

#include "shader/tokens.h"

// Shader programs as assembly text. A program that is written and read again is the same, to the last bit; only its
// comment blocks are lost.
namespace shader {

struct Disassembly {
    std::string_view comment{};  // stands above the program
    bool html = false;           // a page with coloured words
};

std::string disassemble(const Program& program, const Disassembly& form = {});

// None when the text is no valid program; `messages` then says where and why, as "memory(line,column): error: ...".
std::optional<Program> assemble(std::string_view text, std::string* messages = nullptr);

}  // namespace shader

#pragma once

#include <bitset>

#include "shader/glsl.h"

namespace shader {

// The instructions of a program as GLSL: one variable a register, which begins with zeros, and one function for the
// main part and each subroutine. What is read before and handed on after is up to the stage.
class GlslCode {
public:
    // Constants that the code reads are noted in `shader`.
    GlslCode(const Program& program, GlslShader& shader);

    // All that stands after the declarations of the stage. The main part does `beginning` first and `ending` last.
    std::string write(std::string_view beginning, std::string_view ending);

    // A register's variable, which is declared when it is first asked for.
    std::string variable(const Register& reg);
    static std::string letters(uint8_t mask);  // "xz"

private:
    void define(const Instruction& instruction);
    void write(const Instruction& instruction);
    void writeResult(const Instruction& instruction);

    std::string fill(std::string_view pattern, const Instruction& instruction);
    std::string declareSampler(const Register& reg);
    std::string sample(const Instruction& instruction);
    std::string multiplyMatrix(const Instruction& instruction);
    std::string compare(const Instruction& instruction, std::string_view components);

    std::string read(const Source& source, std::string_view components);
    std::string readConstant(const Register& reg);
    std::string readInteger(const Register& reg);
    std::string readCondition(const Source& source, std::string_view components);
    std::string readAddress(const Register& reg);
    static std::string swizzle(const Source& source, std::string_view components);

    void line(std::string_view text);
    void open(std::string_view text);
    void close(std::string_view text);

    const Program& program_;
    GlslShader& shader_;
    const Stage stage_;
    std::string globals_;
    std::string code_;
    int depth_ = 1;
    std::bitset<2048> defined_[3];    // constants that the program brings along: floats, integers, booleans
    std::bitset<2048> declared_[18];  // by kind of register
    bool relative_[18] = {};          // kinds that are arrays, because their numbers are computed
    TextureKind samplers_[16] = {};
};

}  // namespace shader

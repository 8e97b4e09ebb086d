#pragma once

#include <functional>
#include <memory>

#include "shader/tokens.h"

namespace shader {

using Float4 = std::array<float, 4>;

// Runs a program on the CPU, one vertex, pixel or texel at a time, with the results that a device would give. What
// nobody sets is zero. A single pixel has no neighbours: its derivatives are zero.
//
//     Interpreter interpreter(program);
//     interpreter.setInput(D3DDECLUSAGE_TEXCOORD, 0, {0.5, 0.5, 0, 1});
//     if (interpreter.run() == Interpreter::Outcome::done) use(interpreter.output(D3DDECLUSAGE_COLOR, 0));
class Interpreter {
public:
    // The coordinate is divided already, where the program wants it so. Its last component is the level that the
    // program asks for, or how far it wants to be from the usual one; else it is as the program left it.
    using Sampler = std::function<Float4(unsigned sampler, const Float4& coordinate)>;

    // A program that `decode` or `assemble` gave, with any number of registers; of model ps_1_x only one that
    // `upgradePixelShader` accepts, else it gives zeros.
    explicit Interpreter(const Program& program);
    ~Interpreter();

    // Constants that the program defines itself keep their values.
    void setConstant(uint16_t index, const Float4& value);
    void setInteger(uint16_t index, const std::array<int32_t, 4>& value);
    void setBoolean(uint16_t index, bool value);
    void setSampler(Sampler sampler);
    void setInput(uint8_t usage, uint8_t usageIndex, const Float4& value);
    // What a pixel shader knows as vPos and vFace.
    void setPixel(float x, float y, bool front);

    enum class Outcome { done, discarded, tooLong };
    // Gives up after so many instructions.
    Outcome run(uint64_t mostSteps = 1 << 20);
    // How many the last run took.
    uint64_t steps() const;

    // Of a vertex shader by what it is declared as; of the others COLOR0 to 3 and DEPTH0.
    Float4 output(uint8_t usage, uint8_t usageIndex) const;

private:
    class Machine;
    std::unique_ptr<Machine> machine_;
};

}  // namespace shader

/*
 * Turns an HLSL text into tokens, a decoded program and a constant table, once, in the
 * constructor, and runs the program on the CPU as often as asked. The setters only store values by
 * register or semantic. prepare() hands them to a new interpreter for each run, so they last from
 * run to run while the shader's own registers do not.
 */
#include "shaderrunner.h"
#include "folders.h"

#include <bit>
#include <fstream>
#include <iterator>

ShaderRunner::ShaderRunner(const std::string& text, const std::string& profile, DWORD flags) {
    // As the renderer does it: texts ask for their profile.
    const std::string own = "profile_" + profile;
    const D3DXMACRO defines[] = {{own.c_str(), "1"}, {profile[0] == 'p' ? "profile_ps" : "profile_vs", "1"}, {}};
    const shader::hlsl::Result result = shader::hlsl::compile({text, "text", "main", profile, flags, defines, nullptr});
    tokens_ = result.tokens;
    messages_ = result.messages;
    // No tokens means a failed compile: program_ and table_ stay empty and only the messages are
    // of use.
    if (tokens_.empty()) return;
    std::string error;
    program_ = shader::decode(tokens_, &error);
    if (!program_) {
        messages_ += "the tokens are not valid: " + error;
        return;
    }
    // The table is taken from the first comment in the tokens; at() throws if there is none.
    table_ = shader::decodeConstantTable(program_->comments.at(0));
}

const shader::Constant* ShaderRunner::constant(const std::string& name) const {
    if (!table_) return nullptr;
    for (const shader::Constant& constant : table_->constants) {
        if (constant.name == name) return &constant;
    }
    return nullptr;
}

int ShaderRunner::instructions() const {
    const shader::SlotCount slots = shader::countSlots(*program_);
    return slots.arithmetic + slots.texture;
}

void ShaderRunner::set(const std::string& name, const std::vector<Float4>& registers) {
    const shader::Constant* const found = constant(name);
    if (!found) return;
    // Stops at the shorter of the two, so a matrix given whole does not spill into the next
    // constant when the shader keeps only 3 of its 4 registers.
    for (uint16_t i = 0; i < found->registerCount && i < registers.size(); ++i) {
        constants_[static_cast<uint16_t>(found->registerIndex + i)] = registers[i];
    }
}

void ShaderRunner::useDefaults() {
    for (const shader::Constant& constant : table_->constants) {
        for (size_t i = 0; i < constant.defaultValue.size(); ++i) {
            // Four entries fill a register: entry 5 goes to component 1 of the second one.
            Float4& value = constants_[static_cast<uint16_t>(constant.registerIndex + i / 4)];
            value[i % 4] = std::bit_cast<float>(constant.defaultValue[i]);
        }
    }
}

void ShaderRunner::setInput(uint8_t usage, uint8_t index, const Float4& value) {
    inputs_[{usage, index}] = value;
}

void ShaderRunner::prepare(shader::Interpreter& interpreter) const {
    for (const auto& [index, value] : constants_) interpreter.setConstant(index, value);
    for (const auto& [semantic, value] : inputs_) interpreter.setInput(semantic.first, semantic.second, value);
    if (texture_) interpreter.setSampler(texture_);
    interpreter.setPixel(0, 0, front_);
}

ShaderRunner::Float4 ShaderRunner::run(uint8_t usage, uint8_t index) {
    if (!program_) return {-999, -999, -999, -999};
    shader::Interpreter interpreter(*program_);
    prepare(interpreter);
    interpreter.run();
    return interpreter.output(usage, index);
}

bool ShaderRunner::discards() {
    shader::Interpreter interpreter(*program_);
    prepare(interpreter);
    return interpreter.run() == shader::Interpreter::Outcome::discarded;
}

std::string readShader(const std::string& name) {
    // A file that can't be opened gives an empty text, not an error.
    std::ifstream file(std::string(testDataFolder) + "/shaders/" + name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

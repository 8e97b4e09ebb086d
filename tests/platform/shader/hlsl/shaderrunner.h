#pragma once

#include <d3dx9.h>

#include <array>
#include <map>
#include <string>
#include <vector>

#include "shader/constanttable.h"
#include "shader/hlsl/compiler.h"
#include "shader/interpreter.h"

// A text that is compiled and then run on the CPU: what a shader test needs instead of a device.
class ShaderRunner {
public:
    using Float4 = std::array<float, 4>;
    // What texture `sampler` holds at a place.
    using Texture = Float4 (*)(unsigned sampler, const Float4& place);

    ShaderRunner(const std::string& text, const std::string& profile, DWORD flags = 0);

    bool compiled() const { return program_.has_value(); }
    const std::string& messages() const { return messages_; }
    const shader::Program& program() const { return *program_; }
    const std::vector<uint32_t>& tokens() const { return tokens_; }
    const std::vector<shader::Constant>& constants() const { return table_->constants; }
    const shader::Constant* constant(const std::string& name) const;
    int instructions() const;

    // Registers of a constant, as they are uploaded; ignored when the shader does not use it.
    void set(const std::string& name, const std::vector<Float4>& registers);
    // All constants get the values that the text gives them.
    void useDefaults();
    void setInput(uint8_t usage, uint8_t index, const Float4& value);
    void setTexture(Texture texture) { texture_ = texture; }
    void setFront(bool front) { front_ = front; }
    // Results by usage and index.
    Float4 run(uint8_t usage = D3DDECLUSAGE_COLOR, uint8_t index = 0);
    bool discards();

private:
    void prepare(shader::Interpreter& interpreter) const;

    std::vector<uint32_t> tokens_;
    std::string messages_;
    std::optional<shader::Program> program_;
    std::optional<shader::ConstantTable> table_;
    std::map<uint16_t, Float4> constants_;
    std::map<std::pair<uint8_t, uint8_t>, Float4> inputs_;
    Texture texture_ = nullptr;
    bool front_ = true;
};

std::string readShader(const std::string& name);  // of tests/data/shaders

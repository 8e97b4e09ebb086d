#pragma once

#include "effects/nodes/nodeinstance.h"

#include <initializer_list>
#include <string>

namespace renderer {

// A part of a text that a node puts in where the table cannot: %0 to %9.
struct CodeValue {
    CodeValue(uint32_t number) : text(std::to_string(number)) {}
    CodeValue(std::string text) : text(std::move(text)) {}
    CodeValue(const char* text) : text(text) {}

    std::string text;
};

// One node, while it writes its code.
struct NodeCode {
    using Values = std::initializer_list<CodeValue>;

    const CEffectNodeInstance& instance;
    const NodeBindings& bindings;
    CShaderGenContext& context;
    std::string& vertex;
    std::string& pixel;
    std::array<NodeVariable, 4> inputs;    // -1 where nothing is connected
    std::array<NodeVariable, 4>& outputs;  // `atVertex` is for the node to set
    // The values that decide about code: those of the object that is drawn, or the material's, or the node's own.
    const CEffectRenderData::ParamRemap* object = nullptr;
    const CEffectStatParameters* material = nullptr;

    bool isConnected(size_t input) const { return inputs[input].number >= 0; }
    bool areInputsAtVertex() const;
    int32_t choice(size_t parameter) const;

    // Puts in what `NodeKind::code` may have, and the values.
    std::string fill(std::string_view text, Values values = {}) const;
    void toVertex(std::string_view text, Values values = {}) const { vertex += fill(text, values); }
    void toPixel(std::string_view text, Values values = {}) const { pixel += fill(text, values); }
    // Hands a value of the vertex stage on. Gives its name in the pixel stage.
    std::string carry(Interpolator kind, std::string_view value, Values values = {}) const;
    // What people wrote, of "val". Without anything it is that.
    std::string formula(std::string_view setting) const;

private:
    std::string part(char name) const;
    std::string parameter(size_t place) const;
};

void writeNodeCode(NodeCode& code);

std::string_view typeWord(PinType type);  // "half3"

}  // namespace renderer

#pragma once

#include "effects/effect.h"
#include "effects/shadergencontext.h"
#include "foundation/refstring.h"

#include <array>
#include <optional>
#include <string_view>

// Kinds of nodes. Each is one row of a table: what people see, how its values are computed on the CPU, and the code
// that it adds to a shader. docs/effects.md is written from these tables.

namespace renderer {

class CEffectNodeInstance;
struct NodeCode;

enum class Category : uint8_t {
    inputs,
    outputs,
    lighting,
    colorModifiers,
    scalarModifiers,
    normalModifiers,
    bumpUVModifiers,
    uvModifiers,
    mergers,
    splitters,
    switchers,
    other,
    debugging,
};

enum class PinType : uint8_t { none, scalar, rgb, rgba, litRGB, litRGBA, normal, uv, bumpUV };

struct Pin {
    PinType type = PinType::none;
    std::string_view label = {};  // where the type's name won't do
    bool required = true;
    bool isDual = false;  // in the lit twin of the kind it is lit
};

enum class ParameterType : uint8_t { boolean, integer, number, vector, texture };

// A value of a node that materials can set.
struct Parameter {
    ParameterType type = ParameterType::boolean;
    std::string_view name = {};        // none: there is no such parameter
    std::string_view serialName = {};  // in the file, where the name won't do
    CVector3 value = {};               // x for all but vectors
    int32_t min = 0, max = 0;          // both 0: any
    bool isPlace = false;              // a vector that is no colour
    bool selectsCode = false;          // each value has a shader of its own
};

// A value that belongs to the graph.
struct Setting {
    enum Type : uint8_t { flag = 0, integer = 1, string = 5 };

    Type type = flag;
    std::string_view name = {};  // none: there is no such setting
    std::string_view serialName = {};
    int32_t value = 0, min = 0, max = 0;
    std::string_view text = {};                         // the value of a string
    std::span<const std::string_view> valueNames = {};  // from `min` on
};

// Where the code of a kind runs.
enum class Place : uint8_t {
    carried,   // at the vertices when all inputs are there, and then handed on; else in the pixels
    repeated,  // in the pixels, and at the vertices too when all inputs are there
    pixel,
    vertex,
    own,  // its own function writes it
};

// The value of an output on the CPU.
struct UVMap {
    uint32_t set = 0;  // of the texture coordinates
    float transform[6] = {1, 0, 0, 1, 0, 0};
};
struct NodeValue {
    ColorRGBA color;  // a scalar is in r
    UVMap uv;
};
struct Evaluation {
    std::array<const NodeValue*, 4> inputs = {};
    const CEffectNodeInstance* instance = nullptr;
    const CEffectParameters* material = nullptr;
    const IGeneric* data = nullptr;  // what `prepare` has made
    const CEffectSampler::ICoordSource* point = nullptr;
};
using Evaluate = bool (*)(const Evaluation&, NodeValue* outputs);  // false when there is no value

// What an output node renders.
enum class RenderKind : uint8_t { color = 0, planarColor = 1, fog = 2, normal = 3, rBuffer = 4, none = 255 };

struct NodeKind {
    uint32_t typeId;  // the lit twin of a dual kind has the next one
    std::string_view name;
    Category category;
    std::array<Pin, 4> inputs, outputs;
    Place place;
    std::string_view code;  // $A to $D inputs, $0 to $3 outputs, $p to $r parameters, $t the texture
    Evaluate evaluate = nullptr;
    std::array<Parameter, 5> parameters = {};
    std::array<Setting, 4> settings = {};
    uint8_t needs = 0;                   // vectors that the code reads
    bool (*write)(NodeCode&) = nullptr;  // for Place::own; false when the pass cannot have it
};

// A parameter's place in a node: where it takes its value from.
struct Binding {
    static constexpr int32_t own = -1;           // the node's
    static constexpr int32_t firstFixed = 1000;  // from there on, a texture of the effect itself
    int32_t number = own;                        // else the effect's parameter
};

// A value that a node has computed: "output3" where it is defined, "input3" where it is read.
struct NodeVariable {
    int32_t number = -1;
    bool atVertex = false;  // it is also there in the vertex stage
};

// One node, while it writes its code.
struct NodeCode {
    const CEffectNodeInstance& instance;
    CShaderGenContext& context;
    std::string& vertex;
    std::string& pixel;
    std::array<NodeVariable, 4> inputs;   // -1 where nothing is connected
    std::array<NodeVariable, 4> outputs;  // `atVertex` is for the node to set
    // By type, in the order of the kind's parameters of that type.
    std::array<std::span<const Binding>, 5> bindings;
    // The values that decide about code: those of the object that is drawn, or the material's, or none.
    const CEffectStatParameters* material;
    const CEffectRenderData::ParamRemap* remap;

    bool isConnected(size_t input) const { return inputs[input].number >= 0; }
    std::string input(size_t index) const { return "input" + std::to_string(inputs[index].number); }
    std::string output(size_t index) const { return "output" + std::to_string(outputs[index].number); }
    // "half(0.5)" or "FloatValue2"; "half3(1, 0.5, 0)" or "VectorValue0"; "Texture3".
    std::string number(size_t index) const;
    std::string vector(size_t index) const;
    std::string texture(size_t index) const;
    bool switchBool(size_t index) const;
    int32_t switchLong(size_t index) const;
};

// All kinds, in the order of the library: 90 entries, with the twins.
struct RegisteredNode {
    enum Twin : uint8_t { plain, lit, planar };

    const NodeKind* kind;
    Twin twin;
    uint32_t typeId;
};
std::span<const RegisteredNode> registeredNodes();

}  // namespace renderer

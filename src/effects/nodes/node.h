#pragma once

#include "effects/effect.h"
#include "effects/shadergencontext.h"

#include <array>
#include <memory>
#include <string_view>

// Kinds of nodes. Each is one row of a table: what people see, how its values are computed on the CPU, and the code
// that it adds to a shader. docs/effects.md is written from these tables.

namespace renderer {

class CEffectNodeInstance;
class CTextureData;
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

// A lit colour has the light in it already. Inputs of the type anyRGB take both; there are no outputs of it.
enum class PinType : uint8_t { none, scalar, rgb, rgba, anyRGB, litRGB, litRGBA, normal, uv, bumpUV };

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
    int32_t max = 0;                   // of an integer that starts at 0; 0: any
    bool isPlace = false;              // a vector that is no colour
    bool selectsCode = false;          // each value has a shader of its own
    bool isNormalMap = false;
};

// A value that belongs to the graph.
struct Setting {
    enum Type : uint8_t { flag = 0, integer = 1, string = 5 };
    // What it chooses, for whoever looks at the graph. Sets of vertex data are numbered from here on.
    enum Role : uint16_t {
        ofItsOwn,
        textureName,
        projection,
        uvStream = 1000,
        bumpUVStream = 1100,
        colorStream = 2000
    };

    Type type = flag;
    std::string_view name = {};  // none: there is no such setting
    std::string_view serialName = {};
    int32_t value = 0, min = 0, max = 1;
    int32_t offeredMax = 0;                             // what editors offer; 0: they get no range
    std::string_view text = {};                         // the value of a string
    std::span<const std::string_view> valueNames = {};  // from `min` on
    Role role = ofItsOwn;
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
    uint32_t set = 0;                         // of the texture coordinates
    float transform[6] = {1, 0, 0, 1, 0, 0};  // u' = t0 u + t2 v + t4, v' = t1 u + t3 v + t5
};
struct NodeValue {
    ColorRGBA color;  // a scalar is in r
    UVMap uv;
};
// What a node has of its own, with the values of one material.
struct NodeData {
    std::array<CVector3, 5> parameters;  // x for all but vectors
    std::shared_ptr<const CTextureData> texture;
    uint32_t stream = 0;
};
struct Evaluation {
    std::array<const NodeValue*, 4> inputs;  // null where nothing is connected
    const NodeData& data;
    const CEffectSampler::ICoordSource& point;

    const ColorRGBA& color(size_t input) const { return inputs[input]->color; }
    float number(size_t parameter) const { return data.parameters[parameter].x; }
};
using Evaluate = bool (*)(const Evaluation&, NodeValue* outputs);  // false when there is no value

// What an output node gives.
enum class RenderKind : uint8_t {
    color = 0,
    planarColor = 1,  // in mirrors and water
    fog = 2,
    normal = 3,
    rBuffer = 4,
    sampledColor,  // to the CPU
    sampledAlpha,
    none = 255,
};

struct NodeKind {
    uint32_t typeId = 0;  // the lit twin of a dual kind has the next one, the planar twin of an output the one after it
    std::string_view name = {};
    Category category = Category::other;
    std::string_view purpose = {};  // for docs/effects.md
    std::array<Pin, 4> inputs = {}, outputs = {};
    // The code has $A to $D for inputs, $0 to $3 for outputs and $p to $t for parameters. Of the settings there are $k,
    // the number of a stream, $u, its interpolator, $f, a formula, $n, a named texture, and $m, the number of a
    // projection.
    Place place = Place::pixel;
    std::string_view code = {};
    Evaluate evaluate = nullptr;  // null: there is no value on the CPU
    std::array<Parameter, 5> parameters = {};
    std::array<Setting, 4> settings = {};
    uint8_t needs = 0;                   // vectors that the code reads
    void (*write)(NodeCode&) = nullptr;  // for Place::own
    bool readsNormal = false;            // of the vertices
    uint8_t projectionUse = 0;           // 1 the scene, 2 its reflection, 4 its refraction
    RenderKind renders = RenderKind::none;
    std::span<const LightmapType::Kind> bakedLight = {};  // that it adds to the lights of a pass; none: it is not lit
};

// Where a parameter of a node takes its value from.
struct Binding {
    static constexpr int32_t own = -1;           // the node
    static constexpr int32_t firstFixed = 1000;  // from there on, a texture of the effect itself
    int32_t number = own;                        // else the effect's parameter

    bool isMaterials() const { return number >= 0 && number < firstFixed; }
    bool operator==(const Binding&) const = default;
};
using NodeBindings = std::array<Binding, 5>;  // in the order of the kind's parameters

// A value that a node has computed: "output3" where it is defined, "input3" where it is read.
struct NodeVariable {
    int32_t number = -1;
    bool atVertex = false;  // it is also there in the vertex stage
};

}  // namespace renderer

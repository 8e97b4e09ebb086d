#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "shader/hlsl/arena.h"
#include "shader/hlsl/profiles.h"

namespace shader::hlsl {

// The intermediate form: what a shader computes, as single numbers that are made of each other. There are no variables
// and no order in it, and each number exists once: building the same again gives the old one. So code that nobody
// needs, down to single components, is what cannot be reached from the outputs, and common subexpressions never arise.
//
// Vectors come back when instructions are chosen. For that each number remembers its `bundle`, the operation on a
// vector that made it, and its lane there.
//
// The order in which numbers are made shows in the shader, and compilers evaluate the arguments of a call in any order.
// So no more than one of them makes numbers other than literals: then all builds of this code give the same shader.
//
// A Ref is a number's index and, in its lowest bit, a minus sign (for tests: "not"). So signs cost nothing until an
// instruction must take them as a modifier.
using Ref = uint32_t;

constexpr Ref refTo(uint32_t index) {
    return index << 1;
}
constexpr uint32_t indexOf(Ref ref) {
    return ref >> 1;
}
constexpr bool isNegated(Ref ref) {
    return ref & 1;
}
constexpr Ref negatedIf(bool minus, Ref ref) {
    return ref ^ static_cast<Ref>(minus);
}
constexpr Ref negated(Ref ref) {
    return negatedIf(true, ref);
}
constexpr Ref withoutSign(Ref ref) {
    return refTo(indexOf(ref));
}

enum class Op : uint8_t {
    Undefined,  // a variable without a value
    Truth,      // as a test; negated it is false
    Literal,    // data: the bits of a number that is not negative
    Uniform,    // data: the constant's number; d: register * 4 + component, from the constant's first register
    UniformAt,  // the same, with the register moved by a
    Input,      // data: input * 4 + component
    Sampler,    // data: the constant's number
    Face,       // positive on the front side
    Phi,        // data: a value that a loop changes; see Graph::Loop
    Exit,       // data: the same value after the loop

    Vector,  // a, b, c, d: numbers that must stand in one register

    // component by component
    Move,
    Add,
    Multiply,
    MultiplyAdd,
    Minimum,
    Maximum,
    Fraction,
    Absolute,
    Saturate,
    Compare,       // a >= 0 ? b : c
    GreaterEqual,  // a >= b, as 1 or 0; only vertex shaders
    Less,          // likewise
    Ddx,
    Ddy,
    // one number at a time
    Reciprocal,
    ReciprocalRoot,
    Exponent,
    Logarithm,
    Sine,
    Cosine,
    // of vectors a and b
    Dot3,
    Dot4,
    Light,  // the parts 1 and 2 are the diffuse and specular factors of a: (n.l, n.h, -, power); only vertex shaders
    // a texture's colour: a coordinates, b and c gradients; data: the sampler's constant, d: see Reading
    Texture,
    Part,  // component `data` of a, a Texture or Light

    Test,  // a >= b: true or false, not a number
};

enum class TextureRead : uint8_t { Plain, Projected, Biased, Level, Gradient };
enum class TextureShape : uint8_t { Flat = 2, Cube = 3, Volume = 4 };  // as declared in the tokens

// What is known about a number's value.
enum Fact : uint8_t {
    NotNegative = 1,
    Unit = 2,   // 0 to 1
    Whole = 4,  // an integer
    Bit = 8,    // 0 or 1
    Wild = 16,  // may be so large that further steps make it infinite
};

// A bundle's numbers of one step never need each other. Steps are two apart, so that a number which is put in later
// finds its place between them.
constexpr uint32_t stepsPerBundle = 32;
constexpr uint32_t stepDistance = 2;

struct Node {
    Op op;
    uint8_t facts;
    uint8_t lane;
    bool saturated = false;  // the instruction clamps its result to 0..1
    uint32_t bundle;         // times stepsPerBundle, plus the step within it
    Ref a, b, c, d;
    uint32_t data;
    uint32_t loop;  // the innermost loop that changes it; 0 is none
};

// How a Texture is read, as its `d` holds it.
struct Reading {
    TextureShape shape;
    TextureRead read;
    uint16_t sampler;  // of an array of them
};
constexpr uint32_t pack(Reading reading) {
    return static_cast<uint32_t>(reading.sampler) << 16 | static_cast<uint32_t>(reading.read) << 8 |
           static_cast<uint32_t>(reading.shape);
}
constexpr Reading readingOf(const Node& texture) {
    return {static_cast<TextureShape>(texture.d & 0xFF), static_cast<TextureRead>(texture.d >> 8 & 0xFF),
            static_cast<uint16_t>(texture.d >> 16)};
}

// How many of a, b, c, d are numbers.
constexpr int operandCount(Op op) {
    switch (op) {
        case Op::Vector: return 4;
        case Op::MultiplyAdd:
        case Op::Compare:
        case Op::Texture: return 3;
        case Op::Add:
        case Op::Multiply:
        case Op::Minimum:
        case Op::Maximum:
        case Op::GreaterEqual:
        case Op::Less:
        case Op::Dot3:
        case Op::Dot4:
        case Op::Test: return 2;
        default: return op == Op::UniformAt || op >= Op::Move ? 1 : 0;
    }
}

class Graph {
public:
    // The body runs `turns` times, or until `stop` is true at the start of a turn.
    struct Loop {
        uint32_t turns;
        Ref stop;
        uint32_t parent;
        uint32_t test;  // the bundles that `stop` needs end here
        uint32_t last;  // those of the body
    };
    // A number that lives from one turn of a loop to the next.
    struct Carried {
        Ref first;
        Ref next;
        uint32_t loop;
        Ref inside;  // the number itself, as the loop's body sees it
    };

    explicit Graph(const Profile& profile);

    // The first numbers of every graph.
    static constexpr Ref undefined = refTo(0), truth = refTo(1), falsehood = negated(truth), zero = refTo(2),
                         one = refTo(3);
    static constexpr bool isDefined(Ref ref) { return indexOf(ref) != indexOf(undefined); }

    const Node& operator[](Ref ref) const { return nodes_[indexOf(ref)]; }
    std::vector<Node>& nodes() { return nodes_; }
    const std::vector<Node>& nodes() const { return nodes_; }
    const Profile& profile() const { return profile_; }

    // What is built from now on belongs to the next operation on a vector, or to another lane of it.
    void nextBundle() { ++bundle_; }
    void setLane(uint32_t lane) { lane_ = static_cast<uint8_t>(lane & 3); }

    // Whether both stand in one register, or will: because one operation on a vector made them.
    bool areOneVector(Ref a, Ref b) const;

    Ref literal(float value);
    bool isLiteral(Ref ref) const { return nodes_[indexOf(ref)].op == Op::Literal; }
    float valueOf(Ref ref) const;
    Ref leaf(Op op, uint32_t data, uint32_t offset = 0, uint8_t facts = 0);
    Ref uniformAt(uint32_t constant, uint32_t offset, Ref address);

    Ref add(Ref a, Ref b);
    Ref subtract(Ref a, Ref b) { return add(a, negated(b)); }
    Ref multiply(Ref a, Ref b);
    Ref minimum(Ref a, Ref b);
    Ref maximum(Ref a, Ref b);
    Ref saturate(Ref a);
    Ref absolute(Ref a);
    // Fraction, Reciprocal, ReciprocalRoot, Exponent, Logarithm, Sine, Cosine, Ddx or Ddy. Sine and Cosine want
    // -pi..pi.
    Ref function(Op op, Ref a);
    Ref vector(Ref a, Ref b, Ref c, Ref d);
    // `exact`: the same instruction wherever it is written, whatever is known about the operands.
    Ref dot(const Ref* a, const Ref* b, uint32_t size, bool exact);
    Ref texture(Ref sampler, TextureShape shape, TextureRead read, Ref coordinates, Ref dx, Ref dy);
    Ref light(Ref factors) { return make(Op::Light, factors); }
    Ref part(Ref whole, uint32_t component);

    // Tests
    Ref greaterEqual(Ref a, Ref b);
    Ref equal(Ref a, Ref b);
    Ref both(Ref a, Ref b);
    Ref either(Ref a, Ref b) { return negated(both(negated(a), negated(b))); }
    Ref number(Ref test);                // 1 or 0
    Ref select(Ref test, Ref a, Ref b);  // of numbers
    Ref selectTest(Ref test, Ref a, Ref b);

    uint32_t beginLoop(uint32_t turns, uint32_t parent);
    Ref carry(uint32_t loop, Ref first, uint8_t facts);  // the value within the loop
    void stopLoop(uint32_t loop, Ref stop);              // after what `stop` needs, before the body
    void endLoop(uint32_t loop);
    Ref afterLoop(Ref carried);
    std::vector<Loop> loops;  // the first is none
    std::vector<Carried> carried;

    std::string print() const;

private:
    Ref make(Op op, Ref a, Ref b = 0, Ref c = 0, Ref d = 0, uint32_t data = 0, uint8_t facts = 0);
    Ref find(Op op, Ref a, Ref b) const;
    Ref defined(Ref ref) const { return isDefined(ref) ? ref : zero; }
    uint8_t facts(Ref ref) const;
    Ref compare(Ref a, Ref b, Ref c);
    Ref masked(Ref a, Ref flag);
    void growTable();

    const Profile& profile_;
    std::vector<Node> nodes_;
    std::vector<uint32_t> table_;  // by the hash of a node's content; 0 is free
    uint32_t bundle_ = 1;
    uint8_t lane_ = 0;
};

}  // namespace shader::hlsl

#pragma once

#include <optional>
#include <vector>

#include "shader/constanttable.h"
#include "shader/hlsl/ordering.h"
#include "shader/hlsl/registers.h"

namespace shader::hlsl {

// Instructions can be saved with registers, and registers with instructions.
enum class Thrift : uint8_t { None, Some, Most };

// Writes the instructions of a shader: puts numbers that were made together back into vectors, finds registers for them
// and keeps to what the instructions of the profile can read. The order is that of the text, so a value lives from
// where it is made to its last reader.
class Generation {
public:
    Generation(Code& code, Messages& messages, bool validate, Thrift thrift);

    Program run();
    int temporaries() const { return temporaries_.count(); }
    // Of a constant that is left; a count of 0 for others. Samplers have one.
    struct Place {
        int first = -1;
        uint32_t count = 0;
        TextureShape shape = TextureShape::Flat;
    };
    const std::vector<Place>& constants() const { return places_; }

private:
    static constexpr uint32_t none = UINT32_MAX;
    static constexpr size_t mostInstructions = 1 << 16;

    // Numbers that one instruction may compute, or a part of a loop.
    struct Step {
        enum class Kind : uint8_t { Numbers, Enter, Test, Leave } kind;
        uint32_t first;  // in order_, or the loop
        uint32_t count;
    };
    // Where a number can be read.
    struct Operand {
        Register reg{};
        Ref address = 0;      // what moves a constant's register
        uint32_t number = 0;  // which it is
        uint8_t component = 0;
        bool negate = false;
        bool absolute = false;
        bool literal = false;
        float value = 0;

        bool isTemporary() const { return !literal && reg.kind == RegisterKind::temp; }
        bool isConstant() const { return literal || reg.kind == RegisterKind::constant; }
        bool sharesRegister(const Operand& other) const;
    };
    // One component of an instruction.
    struct Lane {
        uint8_t component;
        Operand operands[3];
    };
    struct Lanes {
        int count = 0;
        Lane items[4];

        void add(const Lane& lane) { items[count++] = lane; }
        uint8_t mask() const;
    };
    struct Home {
        static constexpr uint16_t nowhere = 0xFFFF;
        uint16_t index = nowhere;
        uint8_t component = 0;

        bool isKnown() const { return index != nowhere; }
    };
    // Where a number should go, so that it stands beside others that are read with it.
    struct Wish {
        uint32_t group = none;
        uint8_t component = 0;
    };
    struct Group {
        int index = -1;           // the register of its first member
        uint8_t mask = 0;         // the components of all
        uint32_t last = 0;        // the step that makes the last one
        uint32_t texture = none;  // or one that is read with it
    };

    // Preparation
    void takeConstants();
    void checkConstants();
    void checkUsageIndex(uint8_t index);
    void declareInputs();
    void declareSamplers();
    void declareOutputs();
    void arrange();
    void arrangeLoop(uint32_t loop, const std::vector<std::vector<uint64_t>>& teams);
    void measureLives();
    void extend(Ref ref, uint32_t position, uint32_t loop);
    void keepTogether();
    void makeWishes();
    void wish(const Ref* refs, int count, uint32_t position);
    bool isFree(Op op) const { return op == Op::Absolute && profile_.absolute; }
    bool isComputed(uint32_t number) const { return Packing::isComputed(graph_.nodes()[number].op, profile_); }

    // Steps
    void compute(const uint32_t* numbers, int count);
    void computeLanes(const uint32_t* numbers, int count);
    void computeChoice(const uint32_t* numbers, int count);
    void computeFunction(uint32_t number);
    void computeDot(uint32_t number);
    void computeTexture(uint32_t number);
    void computeSine(uint32_t number);
    void computeLight(uint32_t number);
    void enterLoop(uint32_t loop);
    void testLoop(uint32_t loop);
    void leaveLoop(uint32_t loop);
    void moveAll(std::vector<std::pair<Home, Operand>> moves);
    void writeOutputs();

    // Registers
    // Where a step's numbers go.
    struct Target {
        Destination to;
        uint8_t components[4];
        uint32_t output = 0;  // 1 + an output that is written right away; the port tells its components
    };
    Target findTarget(const uint32_t* numbers, int count, bool reuse);
    void settle(const uint32_t* numbers, int count, const Target& target);
    Operand operandOf(Ref ref) const;
    void loadAddress(Register& reg, Ref address);

    // Instructions (emission.cpp)
    // What a vector must be to be read.
    enum class Need : uint8_t {
        Any,          // signs and swizzles are fine
        Coordinates,  // of a texture
        Whole,        // a temporary register as it stands
    };
    Lanes lanesOf(const uint32_t* numbers, int count, const Target& target);
    int split(const Lanes& lanes, int operands, Lanes* pieces) const;
    bool reads(const Operand& operand, uint16_t index, unsigned mask) const;
    bool overwrites(const Lanes* pieces, int count, int operands, uint16_t index) const;
    void emitLanes(Opcode opcode, Destination to, const Lanes& lanes, int operands, uint8_t control = 0);
    void emitPiece(Opcode opcode, Destination to, Lanes& lanes, int operands, uint8_t control);
    void keepPorts(Lanes& lanes, int operands);
    void moveAside(Lanes& lanes, int operand);
    bool copyConstant(const Operand& from);
    Source sourceOf(const Lanes& lanes, int operand, int literals);
    Source vectorOf(Ref vector, Need need);
    uint32_t reservationOf(const Operand& operand) const;
    Source assemble(uint32_t until, const Lanes& parts, Need need);
    Source single(Ref ref);
    Instruction& emit(Opcode opcode, const Destination& to);

    Code& code_;
    Graph& graph_;
    const Profile& profile_;
    Messages& messages_;
    bool validate_;
    Thrift thrift_;
    Selection selection_;
    Packing packing_;
    Ordering ordering_;

    Program program_;
    std::vector<Instruction> declarations_;
    TemporaryFile temporaries_;
    ConstantFile constants_;

    std::vector<uint32_t> order_;
    std::vector<Step> steps_;
    uint32_t position_ = 0;
    std::vector<uint32_t> ends_;   // of loops: the position of their last step
    std::vector<uint32_t> until_;  // by number: the last step that reads it
    std::vector<Home> homes_;
    std::vector<Wish> wishes_;
    std::vector<Group> groups_;
    std::vector<uint32_t> sole_;   // by number: 1 + the output that alone reads it
    std::vector<uint32_t> next_;   // by number: 1 + the loop's value that it becomes
    std::vector<uint8_t> spread_;  // by number: the components of a vector that are all this one
    std::vector<uint32_t> carriedUntil_;
    std::vector<Home> carriedHomes_;
    std::vector<Register> inputs_;
    std::vector<Register> outputs_;
    std::vector<Place> places_;
    struct Assembled {
        Ref vector;
        Source source;
    };
    std::vector<Assembled> assembled_;  // vectors that had to be put together
    std::vector<size_t> loopStarts_;    // how many there were when each open loop began
    Ref addresses_[4] = {};             // what the components of a0 hold
    std::vector<Ref> allAddresses_;
    // Constants that went through a temporary register may still be there.
    struct Aside {
        Operand from;
        Home home;
        uint32_t version;
    };
    std::vector<Aside> asides_;
    std::vector<uint32_t> uniforms_;  // the constants' numbers, once somebody has asked
    uint16_t integers_ = 0;
};

}  // namespace shader::hlsl

#pragma once

#include <d3d9.h>

#include <optional>
#include <vector>

#include "shader/hlsl/messages.h"
#include "shader/hlsl/syntax.h"
#include "shader/hlsl/values.h"

namespace shader::hlsl {

// What a shader's entry function reads and gives.
struct Port {
    uint8_t usage;  // D3DDECLUSAGE
    uint8_t index;
    uint8_t size = 4;
    Ref parts[4] = {};  // of an output
};
constexpr uint8_t usageFace = 0xFE, usagePixel = 0xFF;  // VFACE and VPOS have registers of their own

// A shader as a graph: what is to be computed for each output, and of what.
struct Code {
    explicit Code(const Profile& profile) : graph(profile) {}

    Graph graph;
    std::vector<Port> inputs;
    std::vector<Port> outputs;
    std::vector<Ref> kills;
    std::vector<Variable*> constants;  // by their number in the graph
    std::vector<uint32_t> declared;    // those numbers in the order of the text
    bool hasLoops = false;
};

// Runs the entry function on values that are not known yet, and notes what it does. Calls and loops are gone after
// that, and conditions have become choices between two results.
class Lowering {
public:
    // `keepLoops`: loops stay loops where they can.
    Lowering(Code& code, Arena& arena, const Names& names, Messages& messages, bool keepLoops);

    void run(const Syntax& syntax, Function& entry);

    // Registers that a constant takes, and the place in them (register * 4 + component) of its number `offset`.
    static uint32_t registerCount(const Type* type, bool rowMajor);
    static uint32_t registerPlace(const Type* type, uint32_t offset, bool rowMajor);
    // The numbers of a start value, in the constant's order; empty when they are not known.
    std::vector<float> defaultOf(const Variable& constant);

private:
    // An index that is not known: the place moves by `stride` numbers for each 1.
    struct Index {
        Ref value;
        uint32_t stride;
        uint32_t count;
        uint32_t registers;  // that a constant moves by; 0 within a vector or matrix
    };
    // A variable, part of one, or part of a value.
    struct Access {
        const Variable* variable = nullptr;
        Value value{};
        uint32_t offset = 0;
        std::vector<Index> indices{};
    };
    // What is written to: `count` numbers from a place on, or those that a swizzle picks there.
    struct Target {
        Access to;
        uint32_t count;
        bool picks;
        uint8_t places[4];
    };
    struct Change {
        uint32_t slot;
        Ref before;
        uint32_t stamp;
    };
    struct Region {
        Ref outerRunning;
        uint32_t outerStamp;
        size_t firstChange;
        uint32_t slots;
    };
    struct Frame {
        uint32_t result;
        uint32_t returned;
        size_t exits;  // those outside of the function
        Frame* outer;
    };

    // A variable, or part of one, that a turn of a loop changes for the next.
    struct LoopVariable {
        uint32_t slot;
        bool isTest;
        bool changesInBody;  // and not only in the step of a `for`
        Ref carried;         // the loop's number for it
    };
    struct SlotKind {
        uint8_t lane;  // of its vector
        bool whole;    // holds integers
    };

    // A loop or switch that can be left: the slot tells whether it goes on.
    struct Exit {
        uint32_t slot;
        bool isLoop;
    };

    struct Nesting {
        Nesting(Lowering& lowering, Place place);
        ~Nesting() { --lowering.nesting_; }
        Lowering& lowering;
    };

    Ref read(uint32_t slot) const { return slots_[slot]; }
    void write(uint32_t slot, Ref value);
    uint32_t allocate(const Type* type);
    void release(uint32_t mark) { slots_.resize(mark); }

    void enter(Ref condition);
    std::vector<Change> leave();  // `before` becomes what was written; the slots are as they were
    void merge(Ref condition, const std::vector<Change>& yes, const std::vector<Change>& no);
    Ref choose(Ref condition, Ref a, Ref b);
    bool isTest(Ref ref) const;

    void execute(const Statement* statement);
    void executeAll(const List<Statement*>& statements, uint32_t first);
    void executeIf(const Statement& statement);
    void executeLoop(const Statement& loop);
    void executeSwitch(const Statement& statement);
    bool unroll(const Statement& loop);
    void turn(const Statement& loop);
    void executeBody(const Statement& loop);
    void keep(const Statement& loop);
    std::vector<LoopVariable> findLoopVariables(const Statement& loop);
    std::optional<uint32_t> countTurns(const Statement& loop, const std::vector<LoopVariable>& variables);
    Ref goesOn(const Statement& loop, std::optional<uint32_t> turns);
    void executeBodyAndTest(const Statement& loop);
    void carryIn(LoopVariable& variable);
    void carryOn(const LoopVariable& variable);
    void writeCarried(const LoopVariable& variable, Ref number);
    void forget(const LoopVariable& variable);
    void declare(Variable& variable);

    Value evaluate(const Expression* expression);
    Value call(const Expression& call);
    Value callIntrinsic(const Expression& call);
    Value binary(Operation operation, const Value& a, const Value& b, const Type* type, Place place);
    Value quotient(const Value& a, const Value& b, bool whole);
    Value product(const Expression& expression);
    Value convert(const Value& value, const Type* from, const Type* to);
    Value convertBase(const Value& value, Base from, Base to);

    const Variable* number(Variable& variable);
    Access access(const Expression* expression);
    Value load(const Access& from, const Type* type);
    Ref fetch(const Access& from, uint32_t offset, size_t index);
    Ref constant(const Access& from, uint32_t offset);
    std::vector<Target> locate(const Expression* target);
    void locate(const Expression* target, std::vector<Target>& found);
    Value load(const std::vector<Target>& from, const Type* type);
    void store(const std::vector<Target>& targets, const Value& value);
    void storeAt(const Access& to, uint32_t offset, Ref value, size_t index, Ref condition);

    void readInput(const Type* type, uint32_t slot, const Semantic& semantic, Place place);
    void writeOutput(const Type* type, uint32_t slot, const Semantic& semantic, Place place);
    uint8_t usageOf(const Semantic& semantic, Place place) const;
    void count(Place place);

    Code& code_;
    Graph& graph_;
    Arena& arena_;
    Values on_;
    const Names& names_;
    Messages& messages_;
    bool keepLoops_;

    std::vector<Ref> slots_;
    std::vector<uint32_t> stamps_;  // the region that has noted a slot's change
    std::vector<SlotKind> kinds_;
    std::vector<Change> changes_;
    std::vector<Region> regions_;
    uint32_t stamp_ = 0;
    uint32_t lastStamp_ = 0;
    Frame* frame_ = nullptr;
    std::vector<Exit> exits_;
    std::vector<const Statement*> endless_;  // loops that could not be unrolled: the loops around them come here often
    uint32_t loopDepth_ = 0;                 // of those that stay
    uint32_t keptLoop_ = 0;                  // the innermost of them, as the graph knows it
    bool guesses_ = false;                   // unrolls turns of which nobody knows whether they come
    bool leavesArray_ = false;               // such a turn reads outside of an array
    uint32_t steps_ = 0;
    uint32_t nesting_ = 0;
};

}  // namespace shader::hlsl

/*
 * Runs a shader program on the CPU in two stages. Steps turns the instructions once into a flat
 * list in which registers are places in one array and branches are step numbers; Machine then
 * walks that list as often as it is asked to. Constants, inputs and defaults of outputs go into
 * one set of registers that outlives the runs. A run starts from a copy of it and leaves its
 * results in the copy, where output reads them. Interpreter itself upgrades the program and passes
 * calls on to Machine. Setters therefore have to come before run, and output after it.
 */
#include "shader/interpreter.h"

#include <algorithm>
#include <bit>

#include "shader/arithmetic.h"
#include "shader/interface.h"
#include "shader/upgrade.h"

namespace shader {

namespace {

using Vector [[gnu::vector_size(16)]] = float;

// Sizes the tables that are indexed by kind, so predicate has to stay the last enumerator: a kind
// added after it would index past their ends.
constexpr int registerKinds = static_cast<int>(RegisterKind::predicate) + 1;

// A register as a run finds it: by its place among all, or with a computed number by the place of the first of its kind
// and how many there are.
struct Operand {
    RegisterKind kind = RegisterKind::temp;
    Register::Relative relative = Register::Relative::none;
    Modifier modifier = Modifier::none;
    uint8_t component = 0;
    // Lets load take the register whole instead of picking components through order.
    bool straight = true;  // nothing is swizzled
    std::array<uint8_t, 4> order = {0, 1, 2, 3};
    // As the program writes it. With a computed number it is what gets added; labels and samplers
    // are known by it alone.
    uint16_t index = 0;
    uint16_t count = 0;
    uint32_t place = 0;
};

// One instruction with everything looked up that stays the same between runs. What control means
// depends on the opcode: a comparison for ifc, breakc and setp, for tex whether to project.
struct Step {
    Opcode opcode = Opcode::nop;
    uint8_t control = 0;
    uint8_t mask = 0;
    bool saturate = false;
    bool predicated = false;
    float scale = 1;
    uint32_t target = 0;  // the step that a branch leads to
    Operand destination{};
    Operand predicate{};
    std::array<Operand, 4> sources{};
};

// The kind of register that a computed number comes from.
constexpr RegisterKind addressKind(const auto& reg) {
    return reg.relative == Register::Relative::loop ? RegisterKind::loop : RegisterKind::address;
}

constexpr Vector splat(float x) {
    return Vector{x, x, x, x};
}

template <typename Function>
Vector each(const Vector& x, Function function) {
    return Vector{function(x[0]), function(x[1]), function(x[2]), function(x[3])};
}

// Adds from the first component on; float sums are rounded after each addition, so another order
// could change the last bits.
float dot(const Vector& a, const Vector& b, int components) {
    float sum = a[0] * b[0];
    for (int i = 1; i < components; ++i) sum += a[i] * b[i];
    return sum;
}

// The power counts only if the first two components are both above zero: (0.5, 2, 0, 3) gives (1,
// 0.5, power(2, 3), 1), but (-0.5, 2, 0, 3) gives (1, 0, 0, 1).
Vector light(const Vector& x) {
    const bool shines = x[0] > 0 && x[1] > 0;
    return Vector{1, std::max(x[0], 0.0f), shines ? power(x[1], std::clamp(x[3], -127.9961f, 127.9961f)) : 0, 1};
}

// With a NaN on either side ne alone holds. A number that is no Comparison gives false.
bool holds(uint8_t comparison, float a, float b) {
    switch (static_cast<Comparison>(comparison)) {
        case Comparison::gt: return a > b;
        case Comparison::eq: return a == b;
        case Comparison::ge: return a >= b;
        case Comparison::lt: return a < b;
        case Comparison::ne: return a != b;
        case Comparison::le: return a <= b;
    }
    return false;
}

// A program made ready to run: registers have their places, branches their targets.
class Steps {
public:
    // The order matters: operands copy the places and counts of their kinds, so these have to be
    // final before the first add. Calls get their targets last, because a label may come after the
    // calls that lead to it.
    explicit Steps(const Program& program) : model_(program.model) {
        placeRegisters(program);
        for (const Instruction& instruction : program.instructions) add(instruction);
        // Ends a program that has no ret of its own, and gives branches out of a block at the very
        // end a step to land on.
        steps.push_back({.opcode = Opcode::ret});
        for (Step& step : steps) {
            if (step.opcode == Opcode::call || step.opcode == Opcode::callnz) step.target = labels_[step.target];
        }
    }

    // False for a number beyond the count of its kind; such a register has no place in the array.
    // Whoever takes a register from outside has to ask this before place.
    bool has(const Register& reg) const { return reg.index < counts_[static_cast<int>(reg.kind)]; }
    uint32_t place(const Register& reg) const { return first_[static_cast<int>(reg.kind)] + reg.index; }

    std::vector<Step> steps;
    uint32_t registers = 0;  // how many

private:
    // Counts the registers of each kind up to the highest number in use, then lays the kinds one
    // after another. Gaps count too: a program that reads c7 alone gets eight constants.
    void placeRegisters(const Program& program) {
        // The second source of a matrix instruction names just the first of several rows: c4 with
        // 3 further ones needs a count of 4 + 3 + 1 = 8.
        const auto use = [&](const Register& reg, int further) {
            if (reg.kind == RegisterKind::label || reg.kind == RegisterKind::sampler) return;  // these hold nothing
            uint16_t& count = counts_[static_cast<int>(reg.kind)];
            count = std::max<uint16_t>(count, reg.index + further + 1);
            if (reg.relative == Register::Relative::none) return;
            // A computed number may reach registers that no instruction names, so the kind gets at
            // least as many as registerCount says.
            count = std::max<uint16_t>(count, registerCount(reg.kind, model_));
            // The register that supplies the computed number needs a place as well, even if it is
            // no operand anywhere.
            counts_[static_cast<int>(addressKind(reg))] = 1;
        };
        for (const Instruction& instruction : program.instructions) {
            const InstructionInfo& info = describe(instruction, model_);
            if (info.hasDestination()) use(instruction.destination.reg, 0);
            for (int i = 0; i < info.sources(); ++i) {
                use(instruction.sources[i].reg, i == 1 ? countFurtherRows(info.opcode) : 0);
            }
        }
        // Kinds with counts of 2, 0 and 5 begin at 0, 2 and 2, and the total is 7.
        for (int kind = 0; kind < registerKinds; ++kind) {
            first_[kind] = registers;
            registers += counts_[kind];
        }
    }

    // Appends one step or none. Until then here is the number of the next step, whichever
    // instruction will give it.
    void add(const Instruction& instruction) {
        const InstructionInfo& info = describe(instruction, model_);
        const auto here = static_cast<uint32_t>(steps.size());
        switch (instruction.opcode) {
            // These leave no step and cost nothing in a run; the values of definitions come in
            // through Machine::define.
            case Opcode::nop:
            case Opcode::dcl:
            case Opcode::def:
            case Opcode::defi:
            case Opcode::defb: return;
            case Opcode::label: labels_[instruction.sources[0].reg.index] = here; return;
            case Opcode::endif:
                // On top is the if, or its else if it had one; either skips to what follows the
                // block.
                steps[open_.back()].target = here;
                open_.pop_back();
                return;
            default: break;
        }

        const Destination& to = instruction.destination;
        Step step{.opcode = instruction.opcode, .control = instruction.control};
        if (info.hasDestination()) {
            step.mask = to.mask;
            step.saturate = to.saturate;
            // A shift of 1 doubles the result, one of -1 halves it.
            step.scale = std::ldexp(1.0f, to.shift);
            step.destination = makeOperand({to.reg});
        }
        for (int i = 0; i < info.sources(); ++i) step.sources[i] = makeOperand(instruction.sources[i]);
        step.predicated = instruction.predicate.has_value();
        if (step.predicated) step.predicate = makeOperand(*instruction.predicate);
        // From version 2 on both give one value in all components; below that compute keeps their
        // four separate results.
        if (describe(model_).major >= 2) {  // these two were approximations once
            if (step.opcode == Opcode::expp) step.opcode = Opcode::exp;
            if (step.opcode == Opcode::logp) step.opcode = Opcode::log;
        }
        // Has to come before the push, since connect may write the target into this step, which is
        // then copied.
        connect(step, here);
        steps.push_back(step);
    }

    // Most blocks are left towards steps that do not exist yet, so open_ and breaks_ remember who
    // waits for a target until the end of the block supplies it.
    void connect(Step& step, uint32_t here) {
        switch (step.opcode) {
            case Opcode::call:
            case Opcode::callnz: step.target = step.sources[0].index; break;  // the label, until all are known
            case Opcode::if_:
            case Opcode::ifc:
            case Opcode::loop:
            case Opcode::rep: open_.push_back(here); break;
            // With an if at step 3, its else at 6 and step 9 the first after the endif, the if
            // leads to 7 and the else, which the first branch runs into, to 9.
            case Opcode::else_:
                steps[open_.back()].target = here + 1;
                open_.back() = here;
                break;
            case Opcode::break_:
            case Opcode::breakc:
            case Opcode::breakp: breaks_.push_back(here); break;
            case Opcode::endloop:
            case Opcode::endrep:
                // Back to the first step of the body, not to the loop itself, which would begin
                // anew.
                step.target = open_.back() + 1;
                steps[open_.back()].target = here + 1;
                // Breaks with a higher number than the beginning lie inside this loop. Inner loops
                // have taken theirs off already, and lower ones wait for a loop further out.
                while (!breaks_.empty() && breaks_.back() > open_.back()) {
                    steps[breaks_.back()].target = here + 1;
                    breaks_.pop_back();
                }
                open_.pop_back();
                break;
            default: break;
        }
    }

    // Serves labels and samplers too; their place means nothing, and connect and sample go by
    // index.
    Operand makeOperand(const Source& source) const {
        const Register& reg = source.reg;
        Operand operand{.kind = reg.kind,
                        .relative = reg.relative,
                        .modifier = source.modifier,
                        .component = reg.component,
                        .straight = source.swizzle == swizzleNone,
                        .index = reg.index,
                        .count = counts_[static_cast<int>(reg.kind)],
                        .place = place(reg)};
        // With the kind beginning at place 20 and an index of 5, place gave 25 and this goes back
        // to 20. resolve adds the 5 again, so that its clamp covers the whole sum.
        if (reg.relative != Register::Relative::none) operand.place -= reg.index;
        for (int i = 0; i < 4; ++i) operand.order[i] = static_cast<uint8_t>(swizzled(source.swizzle, i));
        return operand;
    }

    const Model model_;
    std::array<uint32_t, registerKinds> first_{};
    std::array<uint16_t, registerKinds> counts_{};
    std::vector<uint32_t> open_;    // the steps that begin the blocks around
    std::vector<uint32_t> breaks_;  // out of loops that have not ended yet
    std::array<uint32_t, 2048> labels_{};
};

}  // namespace

// All registers hold four floats: those for integers, booleans and addresses too, whose values are small enough to be
// exact.
class Interpreter::Machine {
public:
    explicit Machine(const Program& program)
        : code_(program), beginning_(code_.registers), defined_(code_.registers), inputs_(findInputs(program)) {
        for (const Instruction& instruction : program.instructions) define(instruction);
        findResults(program);
        // Lets output find registers to read even before the first run.
        registers_ = beginning_;
    }

    // What the program finds in a register at the beginning of each run.
    void set(const Register& reg, const Float4& value) {
        // Drops values for registers that the program does not have, and for those it defines
        // itself.
        if (code_.has(reg) && !defined_[code_.place(reg)]) beginning_[code_.place(reg)] = value;
    }

    // A semantic may be spread over several registers, so the search goes on after a match. The
    // mask protects semantics that share one: with a mask of 3, x and y are written while z and w
    // stay as another input set them.
    void setInput(uint8_t usage, uint8_t usageIndex, const Float4& value) {
        for (const Binding& input : inputs_) {
            if (input.usage != usage || input.usageIndex != usageIndex) continue;
            for (int i = 0; i < 4; ++i) {
                if (input.mask >> i & 1) beginning_[code_.place(input.reg)][i] = value[i];
            }
        }
    }

    // If several results had the same semantic, the first would count; with none the answer is
    // zeros.
    Float4 output(uint8_t usage, uint8_t usageIndex) const {
        for (const Binding& result : results_) {
            if (result.usage == usage && result.usageIndex == usageIndex) return registers_[code_.place(result.reg)];
        }
        return {};
    }

    // next is already past the current step while that runs, so a branch simply overwrites it and
    // a call saves it as the place to return to.
    Outcome run(uint64_t mostSteps) {
        steps = 0;
        registers_ = beginning_;
        // A run that was discarded or too long may have left loops and calls open.
        loops_.clear();
        calls_.clear();
        uint32_t next = 0;
        while (next < code_.steps.size()) {
            // Looks before it counts: one mov and the closing ret are done with a limit of 2, but
            // too long with 1.
            if (steps == mostSteps) return Outcome::tooLong;
            ++steps;
            const Step& step = code_.steps[next++];
            switch (step.opcode) {
                case Opcode::ret:
                    // Without a call to return from, ret ends the program. A run that ends
                    // otherwise leaves its colors unclamped.
                    if (calls_.empty()) {
                        clampColors();
                        return Outcome::done;
                    }
                    next = calls_.back();
                    calls_.pop_back();
                    break;
                case Opcode::callnz:
                    // The first source is the label, the second the condition.
                    if (!test(step.sources[1], 0)) break;
                    [[fallthrough]];
                case Opcode::call:
                    calls_.push_back(next);
                    next = step.target;
                    break;
                case Opcode::if_:
                    if (!test(step.sources[0], 0)) next = step.target;
                    break;
                case Opcode::ifc:
                    if (!compare(step)) next = step.target;
                    break;
                // Reached when the first branch is over; a failed if leads past this step.
                case Opcode::else_: next = step.target; break;
                case Opcode::loop:
                case Opcode::rep: next = beginLoop(step, next); break;
                case Opcode::endloop:
                case Opcode::endrep: next = endLoop(step, next); break;
                case Opcode::break_: next = leaveLoop(step.target); break;
                case Opcode::breakc:
                    if (compare(step)) next = leaveLoop(step.target);
                    break;
                case Opcode::breakp:
                    if (test(step.sources[0], 0)) next = leaveLoop(step.target);
                    break;
                case Opcode::texkill:
                    if (isNegative(step)) return Outcome::discarded;
                    break;
                // compute has read its sources and returned a copy before store writes, so the
                // destination may be one of them.
                default: store(step, compute(step)); break;
            }
        }
        return Outcome::done;
    }

    Sampler sampler;
    uint64_t steps = 0;  // of the last run

private:
    struct Loop {
        int left;
        float stride;
        // Points into registers_, which keeps its size during a run, so the pointer stays valid.
        Float4* counter;  // aL, and its value outside; null for rep
        float outerCount;
    };

    // The tokens of def are the bits of floats already, while defi and defb convert to the floats
    // that registers hold.
    void define(const Instruction& instruction) {
        const auto& values = instruction.values;
        Float4 value;
        switch (instruction.opcode) {
            case Opcode::def: value = std::bit_cast<Float4>(values); break;
            case Opcode::defi:
                std::ranges::transform(values, value.begin(), [](uint32_t x) { return static_cast<int32_t>(x); });
                break;
            case Opcode::defb: value.fill(values[0] ? 1 : 0); break;
            default: return;
        }
        set(instruction.destination.reg, value);
        // Has to follow set, which refuses registers that are marked here.
        defined_[code_.place(instruction.destination.reg)] = true;
    }

    // Gathers what output can find. Defaults show where the program leaves a component unwritten:
    // colors are white, others (0, 0, 0, 1), while position and point size stay zero.
    void findResults(const Program& program) {
        results_ = findOutputs(program);
        clampsColors_ = describe(program.model).major < 3;
        for (const Binding& output : results_) {
            if (output.usage == D3DDECLUSAGE_POSITION || output.usage == D3DDECLUSAGE_PSIZE) continue;
            set(output.reg, output.usage == D3DDECLUSAGE_COLOR ? Float4{1, 1, 1, 1} : Float4{0, 0, 0, 1});
        }
        // Targets are found by their number: the one with index 2 becomes COLOR2. Those beyond the
        // highest in use are left out.
        for (uint16_t i = 0; i < 4; ++i) {
            const Register target{RegisterKind::colorOut, i};
            if (code_.has(target)) results_.push_back({target, maskAll, D3DDECLUSAGE_COLOR, static_cast<uint8_t>(i)});
        }
        const Register depth{RegisterKind::depthOut};
        if (code_.has(depth)) results_.push_back({depth, maskAll, D3DDECLUSAGE_DEPTH, 0});
    }

    void clampColors() {
        if (!clampsColors_) return;
        for (const Binding& result : results_) {
            if (result.reg.kind != RegisterKind::colorVertexOut) continue;
            for (float& x : registers_[code_.place(result.reg)]) x = std::clamp(x, 0.0f, 1.0f);
        }
    }

    // A computed number is clamped to the registers of its kind: with 256 of them, an index of 10
    // and an address of 250, the sum of 260 becomes 255. Negative sums and NaN are not above zero
    // and give the first one.
    Float4& resolve(const Operand& operand, int row = 0) {
        if (operand.relative == Register::Relative::none) return registers_[operand.place + row];
        const float address = registers_[code_.place({addressKind(operand)})][operand.component];
        const float offset = address + operand.index + row;
        const float last = static_cast<float>(operand.count - 1);
        return registers_[operand.place + static_cast<uint32_t>(offset > 0 ? std::min(offset, last) : 0)];
    }

    // Swizzles first and modifies afterwards. The two divisions take their divisor from the
    // register itself, whatever the swizzle.
    Vector load(const Operand& operand, int row = 0) {
        const Float4& reg = resolve(operand, row);
        const auto& order = operand.order;
        const Vector x = operand.straight ? std::bit_cast<Vector>(reg)
                                          : Vector{reg[order[0]], reg[order[1]], reg[order[2]], reg[order[3]]};
        switch (operand.modifier) {
            case Modifier::none:
            // Left to test, which alone knows conditions.
            case Modifier::not_: break;
            case Modifier::negate: return -x;
            case Modifier::bias: return x - 0.5f;
            case Modifier::biasNegate: return 0.5f - x;
            // Spreads 0 to 1 over -1 to 1: 0.75 becomes 0.5.
            case Modifier::sign: return x * 2.0f - 1.0f;
            case Modifier::signNegate: return 1.0f - x * 2.0f;
            case Modifier::complement: return 1.0f - x;
            case Modifier::x2: return x * 2.0f;
            case Modifier::x2Negate: return x * -2.0f;
            case Modifier::divideZ: return x / reg[2];
            case Modifier::divideW: return x / reg[3];
            case Modifier::absolute: return each(x, [](float f) { return std::abs(f); });
            case Modifier::absoluteNegate: return each(x, [](float f) { return -std::abs(f); });
        }
        return x;
    }

    // A boolean or a component of the predicate.
    bool test(const Operand& condition, int component) const {
        const bool set = registers_[condition.place][condition.order[component]] != 0;
        // Under not_ the answer flips: a set component gives false, a clear one true.
        return set != (condition.modifier == Modifier::not_);
    }

    bool compare(const Step& step) { return holds(step.control, load(step.sources[0])[0], load(step.sources[1])[0]); }

    // texkill names its register as a destination, hence the mask: components outside it cannot
    // discard the pixel. Zero is not negative.
    bool isNegative(const Step& step) {
        const Vector tested = load(step.destination);
        for (int i = 0; i < 4; ++i) {
            if (step.mask >> i & 1 && tested[i] < 0) return true;
        }
        return false;
    }

    // For loop the first source is the counter and the second the numbers; rep has the numbers
    // alone. With (3, 5, 2) the body runs three times, with the counter at 5, 7 and 9.
    uint32_t beginLoop(const Step& step, uint32_t next) {
        const bool counts = step.opcode == Opcode::loop;
        const Float4& numbers = registers_[step.sources[counts ? 1 : 0].place];  // how often, from where, how far
        // Skips past the end of the loop without an entry in loops_, so endLoop does not look for
        // one.
        if (numbers[0] < 1) return step.target;
        Float4* counter = counts ? &registers_[step.sources[0].place] : nullptr;
        // Has to save the counter before the next statement overwrites it. More than 255 rounds
        // are cut to 255.
        loops_.push_back(
            {static_cast<int>(std::min(numbers[0], 255.0f)), numbers[2], counter, counter ? (*counter)[0] : 0});
        if (counter) (*counter)[0] = numbers[1];
        return next;
    }

    uint32_t endLoop(const Step& step, uint32_t next) {
        Loop& loop = loops_.back();
        if (--loop.left == 0) return leaveLoop(next);
        if (loop.counter) (*loop.counter)[0] += loop.stride;
        return step.target;
    }

    // Nested loops share one counter register, so the outer value has to be back before the entry
    // goes. next is handed through for the caller to jump to.
    uint32_t leaveLoop(uint32_t next) {
        const Loop& loop = loops_.back();
        if (loop.counter) (*loop.counter)[0] = loop.outerCount;
        loops_.pop_back();
        return next;
    }

    // Computes without regard to the mask, which store applies. Vectors written here with fewer
    // than four values have zeros in the rest.
    Vector compute(const Step& step) {
        const auto source = [&](int i) { return load(step.sources[i]); };
        const auto dotRow = [&](int row, int components) {
            return dot(source(0), load(step.sources[1], row), components);
        };
        switch (step.opcode) {
            case Opcode::mov: {
                // Rounds down for an address register, while mova rounds to the nearest: 1.7
                // becomes 1 here and 2 there.
                const bool address = step.destination.kind == RegisterKind::address;
                return address ? each(source(0), [](float x) { return std::floor(x); }) : source(0);
            }
            case Opcode::mova: return each(source(0), [](float x) { return std::nearbyint(x); });
            case Opcode::add: return source(0) + source(1);
            case Opcode::sub: return source(0) - source(1);
            case Opcode::mul: return source(0) * source(1);
            case Opcode::mad: return source(0) * source(1) + source(2);
            // With 0.25, 8 and 4 this is 0.25 * (8 - 4) + 4 = 5; a factor of 0 gives the third
            // source.
            case Opcode::lrp: {
                const Vector other = source(2);
                return source(0) * (source(1) - other) + other;
            }
            case Opcode::rcp: return splat(reciprocal(source(0)[0]));
            case Opcode::rsq: return splat(reciprocalRoot(source(0)[0]));
            case Opcode::exp: return splat(exponential(source(0)[0]));
            case Opcode::log: return splat(logarithm(source(0)[0]));
            case Opcode::pow: return splat(power(source(0)[0], source(1)[0]));
            case Opcode::dp3: return splat(dotRow(0, 3));
            case Opcode::dp4: return splat(dotRow(0, 4));
            case Opcode::dp2add: return splat(dotRow(0, 2) + source(2)[0]);
            case Opcode::m4x4: return Vector{dotRow(0, 4), dotRow(1, 4), dotRow(2, 4), dotRow(3, 4)};
            case Opcode::m4x3: return Vector{dotRow(0, 4), dotRow(1, 4), dotRow(2, 4)};
            case Opcode::m3x4: return Vector{dotRow(0, 3), dotRow(1, 3), dotRow(2, 3), dotRow(3, 3)};
            case Opcode::m3x3: return Vector{dotRow(0, 3), dotRow(1, 3), dotRow(2, 3)};
            case Opcode::m3x2: return Vector{dotRow(0, 3), dotRow(1, 3)};
            // Chooses for each component by itself. A NaN on either side makes the comparison
            // false and so gives b, in max too.
            case Opcode::min: {
                const Vector a = source(0), b = source(1);
                return a < b ? a : b;
            }
            case Opcode::max: {
                const Vector a = source(0), b = source(1);
                return a >= b ? a : b;
            }
            case Opcode::slt: return source(0) < source(1) ? splat(1) : splat(0);
            case Opcode::sge: return source(0) >= source(1) ? splat(1) : splat(0);
            // Zero and minus zero take the second source, NaN the third.
            case Opcode::cmp: return source(0) >= splat(0) ? source(1) : source(2);
            // Counts up from the next lower integer, so -0.25 gives 0.75.
            case Opcode::frc: return each(source(0), [](float x) { return x - std::floor(x); });
            case Opcode::abs: return each(source(0), [](float x) { return std::abs(x); });
            case Opcode::sgn: return each(source(0), [](float x) { return static_cast<float>((x > 0) - (x < 0)); });
            case Opcode::lit: return light(source(0));
            case Opcode::dst: {
                const Vector a = source(0), b = source(1);
                return Vector{1, a[1] * b[1], a[2], b[3]};
            }
            case Opcode::crs: {
                const Vector a = source(0), b = source(1);
                return Vector{a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
            }
            // The length comes from three components, yet all four are scaled, the last included.
            case Opcode::nrm: {
                const Vector a = source(0);
                return a * reciprocalRoot(dot(a, a, 3));
            }
            case Opcode::sincos: {
                const float angle = source(0)[0];
                return Vector{std::cos(angle), std::sin(angle)};
            }
            // For 2.5 the first two are 4 and 0.5: the power of the whole part, and the fraction.
            case Opcode::expp: {
                const float x = source(0)[0];
                return Vector{std::exp2(std::floor(x)), x - std::floor(x), exponential(x), 1};
            }
            // For 10, whose logarithm lies between 3 and 4, the first two are 3 and 10 / 8 = 1.25.
            case Opcode::logp: {
                const float x = source(0)[0], exponent = std::floor(logarithm(x));
                return Vector{exponent, std::abs(x) / std::exp2(exponent), logarithm(x), 1};
            }
            case Opcode::setp: {
                const Vector a = source(0), b = source(1);
                Vector result;
                for (int i = 0; i < 4; ++i) result[i] = holds(step.control, a[i], b[i]);
                return result;
            }
            case Opcode::tex:
            case Opcode::texldl:
            case Opcode::texldd: return sample(step);
            default: return splat(0);  // derivatives
        }
    }

    // The last component is the divisor and itself goes to the sampler undivided. The swizzle of
    // the sampler's register applies to the texel, not to the coordinate. Without a sampler the
    // texel is zero.
    Vector sample(const Step& step) {
        const Vector place = load(step.sources[0]);
        Float4 coordinate{place[0], place[1], place[2], place[3]};
        if (step.opcode == Opcode::tex && step.control == texProjected) {
            for (int i = 0; i < 3; ++i) coordinate[i] /= place[3];
        }
        const Float4 texel = sampler ? sampler(step.sources[1].index, coordinate) : Float4{};
        const auto& order = step.sources[1].order;
        return Vector{texel[order[0]], texel[order[1]], texel[order[2]], texel[order[3]]};
    }

    // Scales before it saturates: 0.75 doubled is 1.5 and ends as 1. The other way round it would
    // stay 1.5.
    void store(const Step& step, Vector value) {
        if (step.scale != 1) value *= step.scale;
        // NaN is not above zero and so becomes 0.
        if (step.saturate) value = each(value, [](float x) { return x > 0 ? std::min(x, 1.0f) : 0; });
        Float4& to = resolve(step.destination);
        if (step.mask == maskAll && !step.predicated) {
            to = std::bit_cast<Float4>(value);
            return;
        }
        // Components that the mask or the predicate leaves out keep their old values.
        for (int i = 0; i < 4; ++i) {
            if (step.mask >> i & 1 && (!step.predicated || test(step.predicate, i))) to[i] = value[i];
        }
    }

    // Has to stay ahead of the vectors below, whose sizes the constructor takes from it.
    const Steps code_;
    std::vector<Float4> beginning_;
    std::vector<Float4> registers_;
    std::vector<bool> defined_;  // constants that the program brings along
    std::vector<Binding> inputs_, results_;
    std::vector<Loop> loops_;
    std::vector<uint32_t> calls_;  // where to go on after each
    bool clampsColors_ = false;
};

// Machine keeps no reference to the program, so the temporary may go. The empty program that
// stands in for a refused one is a closing ret without registers: constants are dropped and a run
// ends at once.
Interpreter::Interpreter(const Program& program) {
    const auto current = upgradePixelShader(program);
    machine_ = std::make_unique<Machine>(current ? *current : Program{.model = Model::ps2x});
}

// Has to stand here, where Machine is complete; unique_ptr could not delete it in the header.
Interpreter::~Interpreter() = default;

void Interpreter::setConstant(uint16_t index, const Float4& value) {
    machine_->set({RegisterKind::constant, index}, value);
}

// Floats hold integers exactly up to 16777216; 16777217 would become the same number.
void Interpreter::setInteger(uint16_t index, const std::array<int32_t, 4>& value) {
    Float4 exact;
    std::ranges::copy(value, exact.begin());
    machine_->set({RegisterKind::integer, index}, exact);
}

// Fills the four components, so that test finds the value whichever it looks at.
void Interpreter::setBoolean(uint16_t index, bool value) {
    Float4 exact;
    exact.fill(value ? 1 : 0);
    machine_->set({RegisterKind::boolean, index}, exact);
}

void Interpreter::setSampler(Sampler sampler) {
    machine_->sampler = std::move(sampler);
}

void Interpreter::setInput(uint8_t usage, uint8_t usageIndex, const Float4& value) {
    machine_->setInput(usage, usageIndex, value);
}

// These go in by register, not by semantic. The face fills four components, so a swizzle makes no
// difference.
void Interpreter::setPixel(float x, float y, bool front) {
    const float face = front ? 1 : -1;
    machine_->set({RegisterKind::misc, vPos}, {x, y, 0, 0});
    machine_->set({RegisterKind::misc, vFace}, {face, face, face, face});
}

Interpreter::Outcome Interpreter::run(uint64_t mostSteps) {
    return machine_->run(mostSteps);
}

// Includes the closing ret and steps such as else and endloop, but no declarations or labels.
uint64_t Interpreter::steps() const {
    return machine_->steps;
}

Float4 Interpreter::output(uint8_t usage, uint8_t usageIndex) const {
    return machine_->output(usage, usageIndex);
}

}  // namespace shader

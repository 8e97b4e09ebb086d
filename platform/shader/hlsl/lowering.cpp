/*
 * Runs a shader's syntax tree with symbolic values and leaves behind a graph of single numbers.
 * Each variable owns a row of slots_, one Ref for each number. A condition that is not known opens
 * a region with enter(), leave() undoes the region's writes and returns them, and merge() puts
 * them back as choices between two values. Calls are executed in place, loops are unrolled or kept
 * as loops of the graph, and `break`, `continue` and `return` only clear truth slots that later
 * statements ask for. run() ties this together: globals, inputs, body, then outputs.
 */
#include "shader/hlsl/lowering.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <utility>

namespace shader::hlsl {

namespace {

// Bounds for texts that would compute for ever, or fill the memory.
constexpr uint32_t mostSteps = 1 << 20;
// Bounds both the nodes of the graph and the slots of the variables.
constexpr size_t mostNumbers = 1 << 17;
constexpr uint32_t deepestNesting = 3000;  // of the functions here
constexpr uint32_t mostTurns = 4096;
constexpr uint32_t mostInputs = 256;
// An unrolled loop that has grown so far stays a loop where the profile has them: it would not fit anyway.
constexpr size_t mostUnrolledNumbers = 8000;
// Without loops, one that grows so far while nobody knows its end has none: better to say so than to go on.
constexpr size_t mostUndecidedNumbers = 16000;
constexpr uint32_t longestLoop = 255;  // what one `rep` can count

constexpr uint32_t running = 0;  // the slot that tells whether the statement at hand is reached

constexpr struct {
    std::string_view name;
    uint8_t usage;
} usages[] = {
    {"POSITION", D3DDECLUSAGE_POSITION},
    {"BLENDWEIGHT", D3DDECLUSAGE_BLENDWEIGHT},
    {"BLENDINDICES", D3DDECLUSAGE_BLENDINDICES},
    {"NORMAL", D3DDECLUSAGE_NORMAL},
    {"PSIZE", D3DDECLUSAGE_PSIZE},
    {"TEXCOORD", D3DDECLUSAGE_TEXCOORD},
    {"TANGENT", D3DDECLUSAGE_TANGENT},
    {"BINORMAL", D3DDECLUSAGE_BINORMAL},
    {"TESSFACTOR", D3DDECLUSAGE_TESSFACTOR},
    {"POSITIONT", D3DDECLUSAGE_POSITIONT},
    {"COLOR", D3DDECLUSAGE_COLOR},
    {"FOG", D3DDECLUSAGE_FOG},
    {"DEPTH", D3DDECLUSAGE_DEPTH},
    {"SAMPLE", D3DDECLUSAGE_SAMPLE},
    {"VFACE", usageFace},
    {"VPOS", usagePixel},
    // what newer texts call them
    {"SV_POSITION", D3DDECLUSAGE_POSITION},
    {"SV_TARGET", D3DDECLUSAGE_COLOR},
    {"SV_DEPTH", D3DDECLUSAGE_DEPTH},
};

// Hands out each scalar and vector of an input or output, with the semantic under which it travels. One on something
// larger counts on from part to part; what comes after the last part is returned.
template <class Use>
Semantic forEachPort(const Type* type, uint32_t slot, Semantic semantic, Place place, const Use& use) {
    // A member with its own semantic leaves the count of the others alone. Under TEXCOORD0, {
    // float2 a; float4 b : COLOR0; float2 c; } gives a TEXCOORD0, b COLOR0 and c TEXCOORD1. Arrays
    // of structures must go to the next branch, hence the test for an element.
    if (type->structure && !type->element) {
        for (const Member& member : type->structure->members) {
            const Semantic& first = member.semantic.name ? member.semantic : semantic;
            const Semantic next = forEachPort(member.type, slot + member.offset, first, member.place, use);
            if (!member.semantic.name) semantic = next;
        }
    } else if (type->element || type->rows) {
        // A matrix travels row by row: a float4x4 on TEXCOORD1 has size 16 and parts of 4, so it
        // takes TEXCOORD1 to TEXCOORD4, and 5 is returned.
        const Type* const part = type->element ? type->element : vectorType(type->base, type->columns);
        for (uint32_t offset = 0; offset < type->size; offset += part->size)
            semantic = forEachPort(part, slot + offset, semantic, place, use);
    } else {
        use(type, slot, semantic, place);
        ++semantic.index;
    }
    return semantic;
}

}  // namespace

// Stands in everything that calls itself: the stack is limited, and so is the time.
Lowering::Nesting::Nesting(Lowering& lowering, Place place) : lowering(lowering) {
    lowering.count(place);
    if (++lowering.nesting_ > deepestNesting)
        lowering.messages_.error(place, "functions and expressions are nested too deeply");
}

Lowering::Lowering(Code& code, Arena& arena, const Names& names, Messages& messages, bool keepLoops)
    : code_(code),
      graph_(code.graph),
      arena_(arena),
      on_(code.graph, arena),
      names_(names),
      messages_(messages),
      keepLoops_(keepLoops) {}

void Lowering::run(const Syntax& syntax, Function& entry) {
    // call() takes `active` for "is being executed now", so the flags must be down at the start,
    // whatever an earlier run left in them.
    for (Function* function : syntax.functions) function->active = false;
    // Slot 0 is `running`. slots_, stamps_ and kinds_ are indexed alike and must each have an
    // entry for it before anything is allocated.
    slots_ = {Graph::truth};
    stamps_ = {0};
    kinds_.assign(1, {});
    if (!entry.body) messages_.error(entry.place, "the function has no body");
    // The frame is needed before the globals, whose initial values are evaluated below and may
    // contain calls. Its result slot is still a filler and is set before the body runs.
    Frame frame{0, allocate(vectorType(Base::Bool, 1)), 0, nullptr};
    slots_[frame.returned] = Graph::falsehood;
    frame_ = &frame;
    for (Variable* global : syntax.globals) {
        global->slot = noSlot;
        // A uniform that the shader assigns to becomes an ordinary variable. The copy has to be
        // made before the storage changes, so that `source` still is the uniform. In a later run
        // the storage is Static already and the same `source` serves again.
        if (global->storage == Storage::Uniform && global->written) {
            global->source = arena_.make<Variable>(*global);
            global->storage = Storage::Static;
        }
        if (global->storage != Storage::Static || !global->used) continue;
        if (!global->source) {
            declare(*global);
            continue;
        }
        global->source->slot = noSlot;
        // The variable starts with the uniform's value. Its slots are filled directly, not by
        // write(), because no region is open that would have to undo it.
        const Value start = load({.variable = number(*global->source)}, global->type);
        global->slot = allocate(global->type);
        std::copy_n(start.refs, start.count, slots_.begin() + global->slot);
    }
    const auto input = [this](const auto&... port) { readInput(port...); };
    const auto output = [this](const auto&... port) { writeOutput(port...); };
    for (Variable* parameter : entry.parameters) {
        parameter->slot = noSlot;
        if (parameter->uniform) {
            parameter->storage = Storage::Uniform;
            continue;
        }
        parameter->slot = allocate(parameter->type);
        // A parameter that is only written stays undefined until the body assigns it.
        if (parameter->input) {
            forEachPort(parameter->type, parameter->slot, parameter->semantic, parameter->place, input);
        }
    }
    frame.result = allocate(entry.result);
    execute(entry.body);
    // A result of size 0 has no ports. The function's result comes before the parameters, which
    // fixes the order of code_.outputs.
    if (entry.result->size) forEachPort(entry.result, frame.result, entry.semantic, entry.place, output);
    for (const Variable* parameter : entry.parameters) {
        if (parameter->output) {
            forEachPort(parameter->type, parameter->slot, parameter->semantic, parameter->place, output);
        }
    }
    code_.kills = on_.kills;
    // Has to come after the body: slots of uniforms were reset to noSlot above, so one that has a
    // slot now got it while the shader was lowered. A written uniform is listed by its `source`.
    const auto declare = [&](const Variable* variable) {
        if (variable->source) variable = variable->source;
        if (variable->storage == Storage::Uniform && variable->slot != noSlot) code_.declared.push_back(variable->slot);
    };
    std::ranges::for_each(syntax.globals, declare);
    std::ranges::for_each(entry.parameters, declare);
    frame_ = nullptr;
}

void Lowering::count(Place place) {
    if (++steps_ > mostSteps || graph_.nodes().size() > mostNumbers) {
        messages_.error(place, "the shader takes too long to compile");
    }
}

// Inputs and outputs

uint8_t Lowering::usageOf(const Semantic& semantic, Place place) const {
    const std::string_view name = names_.text(semantic.name);
    const auto found = std::ranges::find(usages, name, [](const auto& row) { return row.name; });
    if (found == std::end(usages)) {
        messages_.error(place,
                        name.empty() ? "a semantic is missing" : "there is no semantic '" + std::string(name) + "'");
    }
    return found->usage;
}

void Lowering::readInput(const Type* type, uint32_t slot, const Semantic& semantic, Place place) {
    if (!type->isNumeric()) messages_.error(place, "textures and samplers are no inputs");
    const uint8_t usage = usageOf(semantic, place);
    // Two parameters with the same semantic share one port, unlike outputs, where that is an
    // error.
    const auto known = std::ranges::find_if(
        code_.inputs, [&](const Port& port) { return port.usage == usage && port.index == semantic.index; });
    const uint32_t input = static_cast<uint32_t>(known - code_.inputs.begin());
    if (known == code_.inputs.end()) {
        if (code_.inputs.size() == mostInputs) messages_.error(place, "there are too many inputs");
        code_.inputs.push_back(
            {usage, static_cast<uint8_t>(std::min(semantic.index, 255u)), static_cast<uint8_t>(type->columns)});
    }
    for (uint32_t i = 0; i < type->columns; ++i) {
        // Four numbers are set aside for each port, however few it has: the third component of
        // port 2 is 2 * 4 + 2 = 10.
        const Ref number = usage == usageFace
                               ? graph_.leaf(Op::Face, 0)
                               : graph_.leaf(Op::Input, input * 4 + i, 0, type->base == Base::Int ? Whole : 0);
        // A truth value from outside is a number first. For the face its sign counts, so it is
        // true from 0 upwards; elsewhere anything but 0 is true.
        slots_[slot + i] = type->base != Base::Bool ? number
                           : usage == usageFace     ? graph_.greaterEqual(number, Graph::zero)
                                                    : negated(graph_.equal(number, Graph::zero));
    }
}

void Lowering::writeOutput(const Type* type, uint32_t slot, const Semantic& semantic, Place place) {
    if (!type->isNumeric()) messages_.error(place, "textures and samplers are no outputs");
    Port port{usageOf(semantic, place), static_cast<uint8_t>(std::min(semantic.index, 255u)),
              static_cast<uint8_t>(type->columns)};
    if (port.usage >= usageFace) {
        messages_.error(place, "'" + std::string(names_.text(semantic.name)) + "' can only be read");
    }
    for (const Port& other : code_.outputs) {
        if (other.usage == port.usage && other.index == port.index) {
            messages_.error(place, "two outputs have the semantic '" + std::string(names_.text(semantic.name)) +
                                       std::to_string(semantic.index) + "'");
        }
    }
    if (code_.outputs.size() == mostInputs) messages_.error(place, "there are too many outputs");
    bool any = false;
    for (uint32_t i = 0; i < type->columns; ++i) {
        port.parts[i] = read(slot + i);
        any = any || port.parts[i] != Graph::undefined;
        // Tests can't leave the shader as they are, so they go out as numbers.
        if (isTest(port.parts[i])) port.parts[i] = graph_.number(port.parts[i]);
    }
    if (!any) {
        messages_.warning(place, "the output '" + std::string(names_.text(semantic.name)) +
                                     std::to_string(semantic.index) + "' never gets a value");
    }
    // A colour and a position are whole, whatever the text says about them.
    if (any && port.usage == (graph_.profile().isPixel() ? D3DDECLUSAGE_COLOR : D3DDECLUSAGE_POSITION)) {
        // A float3 colour of a pixel shader thus gets a fourth part of 1. Parts inside the type
        // that were not assigned are filled too, with 0 for the first three.
        port.size = 4;
        for (uint32_t i = 0; i < 4; ++i) {
            if (!Graph::isDefined(port.parts[i])) port.parts[i] = i == 3 ? Graph::one : Graph::zero;
        }
    }
    code_.outputs.push_back(port);
}

// Variables

uint32_t Lowering::allocate(const Type* type) {
    const uint32_t first = static_cast<uint32_t>(slots_.size());
    // This is the slot behind the last one, not the variable's own size.
    const uint32_t size = first + type->size;
    if (size > mostNumbers) messages_.error({}, "the shader's variables are too large");
    slots_.resize(size, Graph::undefined);
    // These two grow by doubling and may be longer than slots_; only entries below slots_.size()
    // belong to living variables.
    if (stamps_.size() < size) {
        stamps_.resize(size * 2);
        kinds_.resize(size * 2);
    }
    // Which lane of its vector each number is, for the instructions that will choose between two values.
    for (uint32_t i = 0; i < type->size;) {
        uint32_t offset = i;
        const Type* part = type;
        while (part->element || part->structure) part = partAt(part, offset);
        // Lanes start anew with each vector: { float3 a; float2 b; } gets 0 1 2 0 1. Samplers and
        // textures count as a single column.
        const uint32_t columns = part->isNumeric() ? part->columns : 1;
        for (uint32_t k = 0; k < part->size; ++k, ++i) {
            kinds_[first + i] = {static_cast<uint8_t>(k % columns), part->base == Base::Int};
        }
    }
    return first;
}

void Lowering::declare(Variable& variable) {
    // Evaluated before the slots exist. They are then filled without write(): no outer region
    // knows a slot this new, so there is no earlier value to restore.
    const Value value = variable.initial ? evaluate(variable.initial) : Value();
    variable.slot = allocate(variable.type);
    for (uint32_t i = 0; i < value.count; ++i) slots_[variable.slot + i] = value.refs[i];
}

// Notes the old value at the first write to a slot in each region; further writes in the same
// region find its stamp and only replace the value. Outside of regions nothing is noted, as
// nothing will be undone. What must be undone by leave() has to go through here.
void Lowering::write(uint32_t slot, Ref value) {
    if (!regions_.empty() && stamps_[slot] != stamp_) {
        changes_.push_back({slot, slots_[slot], stamps_[slot]});
        stamps_[slot] = stamp_;
    }
    slots_[slot] = value;
}

// Conditions

bool Lowering::isTest(Ref ref) const {
    const Op op = graph_[ref].op;
    return op == Op::Test || op == Op::Truth;
}

// An undefined side gives way to the other, so a variable that only one branch assigns needs no
// selection. Whether `a` is a test decides for both, so the two must be of one kind.
Ref Lowering::choose(Ref condition, Ref a, Ref b) {
    if (a == b) return a;
    if (b == Graph::undefined) return a;
    if (a == Graph::undefined) return b;
    return isTest(a) ? graph_.selectTest(condition, a, b) : graph_.select(condition, a, b);
}

// Until `leave`, what happens is only true when `condition` is.
void Lowering::enter(Ref condition) {
    // Remembers how far the list of changes and the slots reach, so that leave() knows what
    // belongs to the region. The stamp is a fresh one and not the outer plus one, since a closed
    // region may have used that number. Each enter() needs its leave().
    regions_.push_back({on_.running, stamp_, changes_.size(), static_cast<uint32_t>(slots_.size())});
    stamp_ = ++lastStamp_;
    on_.running = graph_.both(on_.running, condition);
}

std::vector<Lowering::Change> Lowering::leave() {
    const Region region = regions_.back();
    regions_.pop_back();
    std::vector<Change> changes;
    // Stamps are put back even for variables that are gone, because their slot numbers are handed
    // out again.
    for (size_t i = changes_.size(); i-- > region.firstChange;) {
        Change& change = changes_[i];
        stamps_[change.slot] = change.stamp;
        if (change.slot >= region.slots) continue;  // the variable is gone
        // In the returned list `before` holds the value at the region's end; the one from before
        // goes back into the slot. So the second branch of an `if` starts from the same values as
        // the first.
        changes.push_back({change.slot, slots_[change.slot], 0});
        slots_[change.slot] = change.before;
    }
    changes_.resize(region.firstChange);
    std::ranges::sort(changes, {}, &Change::slot);
    // Restored before the caller merges, so that the merged values are written, and noted, in the
    // outer region.
    stamp_ = region.outerStamp;
    on_.running = region.outerRunning;
    return changes;
}

// Both lists are sorted, so that the components of a vector follow each other.
void Lowering::merge(Ref condition, const std::vector<Change>& yes, const std::vector<Change>& no) {
    uint32_t last = 0;
    for (size_t i = 0, k = 0; i < yes.size() || k < no.size();) {
        const bool first = i < yes.size() && (k == no.size() || yes[i].slot <= no[k].slot);
        const uint32_t slot = first ? yes[i].slot : no[k].slot;
        // A slot that only one list has keeps its earlier value on the other side: after "if (c) x
        // = 1;" this is a choice between 1 and the old x. Both sides must be read before write()
        // replaces the slot.
        const Ref a = first ? yes[i++].before : read(slot);
        const Ref b = k < no.size() && no[k].slot == slot ? no[k++].before : read(slot);
        // Slots 5, 6, 7 with lanes 0, 1, 2 form one bundle. A gap, or lane 0 of the next vector,
        // begins another.
        if (slot != last + 1 || kinds_[slot].lane == 0) graph_.nextBundle();
        graph_.setLane(kinds_[slot].lane);
        last = slot;
        write(slot, choose(condition, a, b));
    }
}

// Statements

void Lowering::execute(const Statement* statement) {
    if (!statement) return;
    const Nesting nesting(*this, statement->place);
    switch (statement->kind) {
        case StatementKind::Expression: evaluate(statement->expression); break;
        case StatementKind::Declare: declare(*statement->variable); break;
        // Unlike a block, several declarations in one statement release nothing: the variables
        // live on in the block around.
        case StatementKind::Declarations: executeAll(statement->parts, 0); break;
        case StatementKind::Block: {
            const uint32_t mark = static_cast<uint32_t>(slots_.size());
            executeAll(statement->parts, 0);
            release(mark);
            break;
        }
        case StatementKind::If: executeIf(*statement); break;
        case StatementKind::Loop: executeLoop(*statement); break;
        case StatementKind::Return: {
            if (statement->expression) {
                const Value value = evaluate(statement->expression);
                for (uint32_t i = 0; i < value.count; ++i) write(frame_->result + i, value.refs[i]);
            }
            // `returned` outlives the loops and switches, which set `running` again at their end
            // and have to ask whether the function is over. Of the exits only those opened in this
            // function are cleared, so a loop of the caller goes on.
            write(frame_->returned, Graph::truth);
            for (size_t i = frame_->exits; i < exits_.size(); ++i) write(exits_[i].slot, Graph::falsehood);
            write(running, Graph::falsehood);
            break;
        }
        case StatementKind::Switch: executeSwitch(*statement); break;
        case StatementKind::Case: break;
        case StatementKind::Break:
        case StatementKind::Continue: {
            const bool ends = statement->kind == StatementKind::Break;
            // Looks only at the exits of this function. A `break` can leave a loop or a switch, a
            // `continue` needs a loop.
            const bool possible = std::any_of(exits_.begin() + static_cast<ptrdiff_t>(frame_->exits), exits_.end(),
                                              [&](const Exit& exit) { return ends || exit.isLoop; });
            if (!possible) messages_.error(statement->place, "there is no loop here to leave");
            // A `continue` leaves the exit's slot alone: it ends this turn, and executeBody() sets
            // `running` again for the next.
            if (ends) write(exits_.back().slot, Graph::falsehood);
            write(running, Graph::falsehood);
            break;
        }
        case StatementKind::Discard: on_.kill(on_.negate(on_.literal(1))); break;
    }
}

// After a `return` that only some pixels reach, what follows counts for the others.
void Lowering::executeAll(const List<Statement*>& statements, uint32_t first) {
    for (uint32_t i = first; i < statements.count; ++i) {
        execute(statements[i]);
        const Ref reached = read(running);
        if (reached == Graph::truth) continue;
        // With no statement left there is nothing to make conditional, and `running` keeps its
        // condition for the caller to see.
        if (reached == Graph::falsehood || i + 1 == statements.count) return;
        enter(reached);
        // Within the region the condition is taken for granted. After "if (c) return; x = 1;"
        // `reached` is the opposite of c, x is written in its region, and the merge makes it a
        // choice between 1 and the old value.
        write(running, Graph::truth);
        executeAll(statements, i + 1);
        merge(reached, leave(), {});
        return;
    }
}

void Lowering::executeIf(const Statement& statement) {
    const Ref condition = evaluate(statement.expression)[0];
    // A condition known here costs nothing: one branch is executed in the region at hand, and the
    // other does not get into the graph.
    if (condition == Graph::truth) return execute(statement.body);
    if (condition == Graph::falsehood) return execute(statement.other);
    const uint32_t mark = static_cast<uint32_t>(slots_.size());
    std::vector<Change> changes[2];
    const Statement* const branches[] = {statement.body, statement.other};
    for (int i = 0; i < 2; ++i) {
        if (!branches[i]) continue;
        enter(i == 0 ? condition : negated(condition));
        execute(branches[i]);
        // The branch's own variables go first; leave() skips their slots by comparing with the
        // size that enter() noted.
        release(mark);
        changes[i] = leave();
    }
    merge(condition, changes[0], changes[1]);
}

// Code that has found its case runs on into the next ones until a `break`.
void Lowering::executeSwitch(const Statement& statement) {
    const uint32_t mark = static_cast<uint32_t>(slots_.size());
    const Ref value = evaluate(statement.expression)[0];
    std::vector<Ref> matches;
    Ref others = Graph::truth;
    for (const Statement* part : statement.parts) {
        // `default` has no value to match. It stands as false here so that it does not disturb
        // `others`, which stays true for those that no case matches, wherever `default` stands.
        matches.push_back(part->expression ? graph_.equal(value, evaluate(part->expression)[0]) : Graph::falsehood);
        others = graph_.both(others, negated(matches.back()));
    }
    exits_.push_back({allocate(vectorType(Base::Bool, 1)), false});
    const uint32_t inside = exits_.back().slot;
    slots_[inside] = Graph::truth;
    write(running, Graph::falsehood);
    for (uint32_t i = 0; i < statement.parts.count; ++i) {
        const Statement* const part = statement.parts[i];
        // Reached by running on from the case before or by an own match. With "case 0: a(); case
        // 1: b(); break;" the value 0 is still running after a(), so b() is reached for 0 and for
        // 1.
        const Ref reached = graph_.either(read(running), part->expression ? matches[i] : others);
        if (reached == Graph::falsehood) continue;
        // Who does not reach this case is not running, so a plain false can stand outside the
        // region, and merge() takes it for them.
        write(running, Graph::falsehood);
        enter(reached);
        write(running, Graph::truth);
        execute(part->body);
        merge(reached, leave(), {});
    }
    // Those who left by a `break` and those without a case go on; a `continue` belongs to the loop around.
    const Ref without = std::ranges::any_of(statement.parts, [](const Statement* part) { return !part->expression; })
                            ? Graph::falsehood
                            : others;
    // A `return` clears the slot `inside` as a `break` does, which is why the next line excludes
    // those that have returned. After a `continue` the slot is still true and `running` false, so
    // these stay stopped up to the end of the loop's body.
    const Ref ended = graph_.either(negated(read(inside)), without);
    write(running, graph_.both(graph_.either(read(running), ended), negated(read(frame_->returned))));
    exits_.pop_back();
    release(mark);
}

// Loops

void Lowering::executeLoop(const Statement& loop) {
    const uint32_t mark = static_cast<uint32_t>(slots_.size());
    code_.hasLoops = true;
    execute(loop.first);
    const uint32_t kept = static_cast<uint32_t>(slots_.size());  // the counter can be read behind the loop
    exits_.push_back({allocate(vectorType(Base::Bool, 1)), true});
    slots_[exits_.back().slot] = Graph::truth;
    const bool canKeep = loopDepth_ < graph_.profile().loopDepth;
    // [loop] is a wish: a profile that can't leave a loop early may be unable to fulfil it.
    const bool canLeave = findInstruction(Opcode::breakc, 1, graph_.profile().model);
    const bool wantsToKeep = canKeep && (keepLoops_ || (loop.keep && canLeave) || std::ranges::count(endless_, &loop));
    if (wantsToKeep || !unroll(loop)) {
        // Remembered, so that a loop met again, as in the next turn of an unrolled outer one, is
        // kept at once and not unrolled in vain.
        if (!wantsToKeep) endless_.push_back(&loop);
        if (!canKeep) {
            messages_.error(loop.place,
                            "this loop can't be unrolled, and the profile has no loops: how often it turns "
                            "must be known");
        }
        keep(loop);
    }
    exits_.pop_back();
    release(loop.first ? kept : mark);
    // A return in the loop ends what follows it, a break does not.
    write(running, negated(read(frame_->returned)));
}

// One turn; what follows it is for those that go on.
void Lowering::turn(const Statement& loop) {
    executeBody(loop);
    if (loop.step) evaluate(loop.step);
}

// False when it never ends, or grows too long for a profile that could keep it; nothing has happened then.
bool Lowering::unroll(const Statement& loop) {
    const size_t numbers = graph_.nodes().size();
    const uint32_t looping = exits_.back().slot;
    const bool canKeep = loopDepth_ < graph_.profile().loopDepth;
    // What follows a turn that may be the last one happens within its condition: there the counter is still known.
    std::vector<Ref> conditions = {Graph::truth};
    // This outermost region lets a failed attempt be undone. From here on `conditions` has one
    // entry for each open region, and the two must be opened and closed together.
    enter(Graph::truth);
    const auto require = [&](Ref condition) {
        if (condition == Graph::truth) return;
        conditions.push_back(condition);
        enter(condition);
        // The region's condition already says that the loop goes on, so inside of it the slot can
        // be plainly true again.
        write(looping, Graph::truth);
    };
    for (uint32_t turns = 0;; ++turns) {
        count(loop.place);
        const size_t known = conditions.size();
        if (read(looping) == Graph::falsehood) break;
        require(read(looping));
        // A loop that tests last has its test here too, at the start of each turn but the first.
        if (loop.expression && !(loop.testsLast && turns == 0)) {
            const Ref holds = evaluate(loop.expression)[0];
            if (holds == Graph::falsehood) break;
            require(holds);
        }
        // For "for (i = 0; i < 3; ++i)" each test is known, no condition is added and the turns
        // follow each other without choices. For "i < n" with n unknown, each turn opens a region
        // within the last: 0 < n, then 1 < n, and so on.
        const size_t most = canKeep ? mostUnrolledNumbers : conditions.size() > 1 ? mostUndecidedNumbers : mostNumbers;
        if (turns == mostTurns || graph_.nodes().size() > numbers + most) {
            while (!conditions.empty()) {
                leave();
                conditions.pop_back();
            }
            return false;
        }
        // "for (i = 0; i < count; ++i) sum += weights[i]": the array tells how large the count can be. A turn that
        // would leave it never comes, and none after it.
        const size_t kills = on_.kills.size();
        // `guesses_` says that the turn, or one around it, hangs on a condition nobody knows yet;
        // only a turn that added such a condition itself may be dropped below.
        const bool outerGuess = std::exchange(guesses_, guesses_ || conditions.size() > known);
        const bool outerLeaves = std::exchange(leavesArray_, false);
        turn(loop);
        guesses_ = outerGuess;
        const bool leaves = std::exchange(leavesArray_, outerLeaves);
        // With four weights and an unknown count, turns 0 to 3 stay. Turn 4 reads weights[4], so
        // its regions are left without a merge, its kills are cut off, and the loop ends as if the
        // test had failed.
        if (leaves && conditions.size() > known) {
            for (; conditions.size() > known; conditions.pop_back()) leave();
            on_.kills.resize(kills);
            break;
        }
        // This turn added no condition of its own, so the loop around is told.
        leavesArray_ = leavesArray_ || leaves;
    }
    // From the innermost region outwards, since each merge writes into the region around it.
    while (!conditions.empty()) {
        const Ref condition = conditions.back();
        conditions.pop_back();
        merge(condition, leave(), {});
    }
    return true;
}

// A loop that stays one. What its turns change is carried from one to the next.
void Lowering::keep(const Statement& loop) {
    std::vector<LoopVariable> variables = findLoopVariables(loop);
    const std::optional<uint32_t> turns = countTurns(loop, variables);
    if (turns == 0) return;
    const bool counted = turns && *turns <= mostTurns;
    // The smallest number that divides the turns and brings the count to 255 or less: 600 turns
    // give 3 copies and 200 rounds, as 1 and 2 would leave 600 and 300. A prime such as 257 ends
    // with 257 copies and one round.
    uint32_t copies = 1;  // of the body in one turn
    while (counted && (*turns % copies || *turns / copies > longestLoop)) ++copies;

    const uint32_t number = graph_.beginLoop(counted ? *turns / copies : longestLoop, keptLoop_);
    const uint32_t outer = std::exchange(keptLoop_, number);
    ++loopDepth_;
    enter(Graph::truth);
    // The carried numbers have to replace the starting values before goesOn() evaluates the
    // condition, or it would be that of the first turn only.
    for (LoopVariable& variable : variables) carryIn(variable);
    graph_.stopLoop(number, negated(goesOn(loop, turns)));
    for (uint32_t i = 0; i < copies; ++i) {
        executeBodyAndTest(loop);
        if (loop.step) evaluate(loop.step);
    }
    // Before leave(), which puts the slots back to what they held ahead of the loop. The values
    // for afterwards are written below, in the region around.
    for (const LoopVariable& variable : variables) carryOn(variable);
    leave();
    graph_.endLoop(number);
    --loopDepth_;
    keptLoop_ = outer;
    for (const LoopVariable& variable : variables) writeCarried(variable, graph_.afterLoop(variable.carried));
}

// The loop happens for nothing, with values that nobody knows, until no more variables come up that a turn changes.
std::vector<Lowering::LoopVariable> Lowering::findLoopVariables(const Statement& loop) {
    const size_t kills = on_.kills.size();
    std::vector<LoopVariable> variables;
    for (bool more = true; more;) {
        enter(Graph::truth);
        std::vector<Ref> before;
        for (const LoopVariable& variable : variables) {
            // A known starting value can hide a change. With a = 0 and the body "if (a > 0) b = 1;
            // a = a + 1;" the first pass finds only a, the second, with a unknown, also b, and the
            // third finds nothing new and ends the search.
            forget(variable);
            before.push_back(read(variable.slot));
        }
        if (loop.expression && !loop.testsLast) evaluate(loop.expression);
        executeBodyAndTest(loop);
        for (size_t i = 0; i < variables.size(); ++i) {
            // Asked before the step, so that a counter which only the step changes is not marked;
            // countTurns() relies on this.
            variables[i].changesInBody = read(variables[i].slot) != before[i];
        }
        if (loop.step) evaluate(loop.step);
        std::vector<Change> changes = leave();
        // `running` is true again at the end of each turn, so there is nothing to carry.
        std::erase_if(changes, [](const Change& change) { return change.slot == running; });
        on_.kills.resize(kills);
        more = changes.size() > variables.size();
        variables.resize(changes.size());
        for (size_t i = 0; i < changes.size(); ++i) {
            variables[i].slot = changes[i].slot;
            variables[i].isTest = isTest(changes[i].before);
        }
    }
    return variables;
}

// Known when the loop's condition does not depend on its body. Whatever is over `mostTurns` is too much.
std::optional<uint32_t> Lowering::countTurns(const Statement& loop, const std::vector<LoopVariable>& variables) {
    if (!loop.expression || loop.testsLast) return std::nullopt;
    enter(Graph::truth);
    for (const LoopVariable& variable : variables) {
        // What only the step changes keeps its starting value, so the loop can be counted with
        // test and step alone: "for (i = 0; i < 10; ++i)" gives 10. If the body assigns i, the
        // test is unknown and so is the count.
        if (variable.changesInBody) forget(variable);
    }
    uint32_t turns = 0;
    const auto holds = [&] {
        count(loop.place);
        return evaluate(loop.expression)[0];
    };
    Ref another = holds();
    for (; another == Graph::truth && turns <= mostTurns; another = holds()) {
        if (loop.step) evaluate(loop.step);
        ++turns;
    }
    leave();
    // A loop that is still going at `mostTurns` + 1 returns that number, which the callers take
    // for "too many" and not for a count.
    if (another != Graph::falsehood && turns <= mostTurns) return std::nullopt;
    return turns;
}

// Whether there is another turn, where `rep` does not count them or something may end the loop earlier.
Ref Lowering::goesOn(const Statement& loop, std::optional<uint32_t> turns) {
    Ref result = read(exits_.back().slot);
    // An empty optional compares as less than any number, so an unknown count is not too long.
    const bool tooLong = turns > mostTurns;
    if (tooLong && result == Graph::truth) {  // nothing ends it earlier, and a `rep` would end it far too early
        messages_.error(loop.place, "this loop turns more than " + std::to_string(mostTurns) + " times");
    }
    const bool counted = turns && !tooLong;
    // Where the turns are counted the condition is left out, as the loop's own count does its
    // work. One that tests last has put its test into the exit's slot already.
    if (!counted && loop.expression && !loop.testsLast) result = graph_.both(result, evaluate(loop.expression)[0]);
    if (result != Graph::truth && !findInstruction(Opcode::breakc, 1, graph_.profile().model)) {
        messages_.error(loop.place, "how often this loop turns must be known for the profile");
    }
    return result;
}

void Lowering::executeBody(const Statement& loop) {
    const uint32_t mark = static_cast<uint32_t>(slots_.size());
    execute(loop.body);
    release(mark);
    // Whoever left the body by a `continue` must still get to the step and the test. That a
    // `break` or `return` ended the loop stays visible in the exit's slot.
    write(running, Graph::truth);
}

void Lowering::executeBodyAndTest(const Statement& loop) {
    executeBody(loop);
    if (!loop.testsLast) return;
    const uint32_t looping = exits_.back().slot;
    // Joined to the slot, so that a test that holds can't revive a loop that has been left.
    write(looping, graph_.both(read(looping), evaluate(loop.expression)[0]));
}

// Into a loop, and from one turn to the next.

void Lowering::carryIn(LoopVariable& variable) {
    const Ref before = read(variable.slot);
    const SlotKind kind = kinds_[variable.slot];
    graph_.nextBundle();
    graph_.setLane(kind.lane);
    if (variable.isTest) {
        // An undefined test can't be turned into a number, so it starts as 0, which is false.
        variable.carried = graph_.carry(keptLoop_, Graph::isDefined(before) ? graph_.number(before) : Graph::zero, Bit);
    } else {
        variable.carried = graph_.carry(keptLoop_, before, kind.whole ? Whole : 0);
    }
    // From here on the body reads the carried number in place of the value from outside.
    writeCarried(variable, variable.carried);
}

void Lowering::carryOn(const LoopVariable& variable) {
    const Ref after = read(variable.slot);
    graph_.nextBundle();
    graph_.setLane(kinds_[variable.slot].lane);
    // `next` is what the following turn starts with. A test has to become a number here, as it did
    // in carryIn().
    graph_.carried[graph_[variable.carried].data].next = isTest(after) ? graph_.number(after) : after;
}

// Tests are carried as 1 or 0.
void Lowering::writeCarried(const LoopVariable& variable, Ref number) {
    // "Not 0 >= number" is number > 0: the carried 1 becomes true, 0 false.
    write(variable.slot, variable.isTest ? negated(graph_.greaterEqual(Graph::zero, number)) : number);
}

void Lowering::forget(const LoopVariable& variable) {
    // Counting down from the largest number gives each slot an unknown of its own.
    writeCarried(variable, graph_.leaf(Op::Phi, UINT32_MAX - variable.slot));  // of no loop: nobody knows it
}

// Functions

Value Lowering::call(const Expression& call) {
    Function& function = *call.function;
    if (!function.body) {
        messages_.error(call.place, "the function '" + std::string(names_.text(function.name)) + "' has no body");
    }
    if (function.active) {
        messages_.error(call.place,
                        "'" + std::string(names_.text(function.name)) + "' calls itself: shaders can't do that");
    }
    std::vector<Value> arguments(call.arguments.count);
    std::vector<std::vector<Target>> targets(call.arguments.count);
    for (uint32_t i = 0; i < arguments.size(); ++i) {
        const Variable& parameter = *function.parameters[i];
        const Expression* const argument = call.arguments[i];
        // Located once, before the call, and used for reading and for storing, so an index in the
        // argument is evaluated only one time.
        if (parameter.output) targets[i] = locate(argument);
        if (!parameter.input) continue;
        const Value value = parameter.output ? load(targets[i], argument->type) : evaluate(argument);
        arguments[i] = convert(value, argument->type, parameter.type);
    }
    // Parameters get their slots only after all arguments are evaluated. The slot is kept in the
    // function itself, so in f(f(x)) the inner call would otherwise overwrite that of the outer.
    const uint32_t mark = static_cast<uint32_t>(slots_.size());
    for (uint32_t i = 0; i < arguments.size(); ++i) {
        Variable& parameter = *function.parameters[i];
        parameter.slot = allocate(parameter.type);
        for (uint32_t k = 0; k < arguments[i].count; ++k) slots_[parameter.slot + k] = arguments[i].refs[k];
    }
    // The number of exits so far marks where this function's own begin: its `return` and `break`
    // reach no loop of the caller.
    Frame frame{allocate(function.result), allocate(vectorType(Base::Bool, 1)), exits_.size(), frame_};
    slots_[frame.returned] = Graph::falsehood;
    frame_ = &frame;
    function.active = true;
    execute(function.body);
    function.active = false;
    frame_ = frame.outer;
    // A `return` ended the callee only. The caller was running when it made the call, so it runs
    // on.
    write(running, Graph::truth);

    // Result and outputs are read before release() gives up the slots they stand in.
    const Value result = on_.make(function.result->size, function.result->columns);
    for (uint32_t i = 0; i < result.count; ++i) result.refs[i] = read(frame.result + i);
    std::vector<Value> outputs(arguments.size());
    for (uint32_t i = 0; i < arguments.size(); ++i) {
        const Variable& parameter = *function.parameters[i];
        if (parameter.output) outputs[i] = load({.variable = &parameter}, parameter.type);
    }
    release(mark);
    for (uint32_t i = 0; i < arguments.size(); ++i) {
        if (!function.parameters[i]->output) continue;
        // Stored only after all outputs have been read, and in the order of the parameters: if one
        // variable is given for two of them, the later one stays.
        store(targets[i], convert(outputs[i], function.parameters[i]->type, call.arguments[i]->type));
    }
    return result;
}

}  // namespace shader::hlsl

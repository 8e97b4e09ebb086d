/*
 * Turns the graph of numbers into the instructions of a vertex or pixel shader. After its
 * preparations, run goes through the steps in order: rows of numbers are computed, loops are
 * entered, tested and left, and at the end the outputs are written. A computation typically looks
 * up its operands, finds a register for the result, records that home and only then emits, because
 * the lookup may itself emit moves that must come first. homes_ tells where a number is and until_
 * how long it is needed, both counted against position_, which grows with every step.
 */
#include "shader/hlsl/generation.h"

#include <algorithm>
#include <bit>
#include <span>
#include <string>

namespace shader::hlsl {

namespace {

// Puts a minus in front of what the modifier already does, so absolute becomes the negative of the
// absolute value. Anything besides the first three cases becomes absolute, so only these four
// modifiers may come in.
Modifier opposite(Modifier modifier) {
    switch (modifier) {
        case Modifier::none: return Modifier::negate;
        case Modifier::negate: return Modifier::none;
        case Modifier::absolute: return Modifier::absoluteNegate;
        default: return Modifier::absolute;
    }
}

}  // namespace

Generation::Generation(Code& code, Messages& messages, bool validate, Thrift thrift)
    : code_(code),
      graph_(code.graph),
      profile_(code.graph.profile()),
      messages_(messages),
      validate_(validate),
      thrift_(thrift),
      selection_(code),
      packing_(code, selection_, thrift == Thrift::Most),
      ordering_(code, selection_, packing_, thrift == Thrift::None) {}

Program Generation::run() {
    const size_t numbers = graph_.nodes().size();
    program_.model = profile_.model;
    // These tables are indexed by the number of a node and sized once. writeOutputs adds nodes
    // later and has to extend until_ itself.
    until_.resize(numbers);
    homes_.resize(numbers);
    wishes_.resize(numbers);
    sole_.resize(numbers);
    next_.resize(numbers);
    spread_.resize(numbers);
    carriedUntil_.resize(graph_.carried.size());
    carriedHomes_.resize(graph_.carried.size());
    takeConstants();
    declareSamplers();
    declareInputs();
    declareOutputs();
    arrange();
    keepTogether();
    measureLives();
    makeWishes();
    for (const Step& step : steps_) {
        // Counted before the step, so the first step and the outputs, which get a position of
        // their own after the loop, are told apart from the values around them.
        ++position_;
        switch (step.kind) {
            // For numbers, first is an index into order_ and count the length of the row; for the
            // loop steps, first is the number of the loop.
            case Step::Kind::Numbers: compute(&order_[step.first], static_cast<int>(step.count)); break;
            case Step::Kind::Enter: enterLoop(step.first); break;
            case Step::Kind::Test: testLoop(step.first); break;
            case Step::Kind::Leave: leaveLoop(step.first); break;
        }
    }
    ++position_;
    writeOutputs();
    checkConstants();  // with the numbers of the text

    // Collected at the very end, since computing still adds to both lists: computeSine holds its
    // series as constants, and enterLoop declares its counts. Definitions and declarations then go
    // ahead of the code.
    std::vector<Instruction> all = constants_.definitions();
    all.reserve(all.size() + declarations_.size() + program_.instructions.size());
    all.insert(all.end(), declarations_.begin(), declarations_.end());
    all.insert(all.end(), program_.instructions.begin(), program_.instructions.end());
    program_.instructions = std::move(all);
    // The program is moved out, which leaves this object empty: run is good for one call.
    return std::move(program_);
}

// Steps

void Generation::compute(const uint32_t* numbers, int count) {
    // The numbers of a row share the operation of the first. The cases that pass on numbers[0]
    // alone expect a row of one.
    const Op op = graph_.nodes()[numbers[0]].op;
    switch (op) {
        case Op::Dot3:
        case Op::Dot4: return computeDot(numbers[0]);
        case Op::Texture: return computeTexture(numbers[0]);
        case Op::Light: return computeLight(numbers[0]);
        case Op::Sine:
        case Op::Cosine: return computeSine(numbers[0]);
        case Op::Reciprocal:
        case Op::ReciprocalRoot:
        case Op::Exponent:
        case Op::Logarithm: return computeFunction(numbers[0]);
        case Op::Compare:
            // A pixel shader has cmp for this and goes on to computeLanes; a vertex shader has to
            // build the choice from a predicate.
            if (!profile_.isPixel()) return computeChoice(numbers, count);
            break;
        case Op::Ddx:
        case Op::Ddy:
            if (!profile_.gradients) messages_.limit(std::string(profile_.name) + " has no ddx and ddy");
            break;
        case Op::Fraction:
            if (profile_.model == Model::vs11) {  // writes only y
                // Each number gets an instruction and a y of its own, with the mask 1 << 1 = 2. It
                // is settled before the next one looks for a place, so that the two don't meet.
                for (int i = 0; i < count; ++i) {
                    const uint8_t y = 1;
                    const TemporaryFile::Spot spot = temporaries_.find(&y, 1, position_, i + 1 == count, false);
                    const Target target{{.reg = {RegisterKind::temp, spot.index}, .mask = 1 << y}, {y}};
                    const Lanes lanes = lanesOf(&numbers[i], 1, target);
                    settle(&numbers[i], 1, target);
                    emitLanes(Opcode::frc, target.to, lanes, 1);
                }
                return;
            }
            break;
        default: break;
    }
    computeLanes(numbers, count);
}

void Generation::computeLanes(const uint32_t* numbers, int count) {
    const Node& node = graph_.nodes()[numbers[0]];
    static constexpr struct {
        Op op;
        Opcode opcode;
    } opcodes[] = {
        {Op::Move, Opcode::mov},        {Op::Add, Opcode::add},          {Op::Multiply, Opcode::mul},
        {Op::MultiplyAdd, Opcode::mad}, {Op::Minimum, Opcode::min},      {Op::Maximum, Opcode::max},
        {Op::Fraction, Opcode::frc},    {Op::Absolute, Opcode::abs},     {Op::Saturate, Opcode::mov},
        {Op::Compare, Opcode::cmp},     {Op::GreaterEqual, Opcode::sge}, {Op::Less, Opcode::slt},
        {Op::Ddx, Opcode::dsx},         {Op::Ddy, Opcode::dsy},
    };
    // The result of find is used unchecked, so an operation that reaches this function needs a row
    // in the table.
    Opcode opcode = std::ranges::find(opcodes, node.op, [](const auto& row) { return row.op; })->opcode;
    int operands = operandCount(node.op);
    const bool viaMaximum = node.op == Op::Absolute && profile_.model == Model::vs11;

    Target target = findTarget(numbers, count, true);
    Lanes lanes = lanesOf(numbers, count, target);
    if (viaMaximum) {
        opcode = Opcode::max;
        operands = 2;
        for (int i = 0; i < lanes.count; ++i) {
            // Without abs, the absolute value is the larger of x and -x: for -3 that is max(-3, 3)
            // = 3.
            lanes.items[i].operands[1] = lanes.items[i].operands[0];
            lanes.items[i].operands[1].negate = !lanes.items[i].operands[0].negate;
        }
    }
    Lanes pieces[4];
    const int parts = split(lanes, operands, pieces);
    // A single instruction reads before it writes, but several may not share a register with their
    // operands. If r0.xy = r0.yx came in two pieces, the first would destroy what the second
    // reads. A new target is sought then; the operands stay and only the components change.
    if (!target.output && parts > 1 && overwrites(pieces, parts, operands, target.to.reg.index)) {
        target = findTarget(numbers, count, false);
        for (int i = 0; i < count; ++i) lanes.items[i].component = target.components[i];
    }
    target.to.saturate = node.saturated || node.op == Op::Saturate;
    settle(numbers, count, target);
    emitLanes(opcode, target.to, lanes, operands);
}

// A choice of a vertex shader: the second value is written first, and the other over it where the predicate holds.
void Generation::computeChoice(const uint32_t* numbers, int count) {
    // No sharing with the operands here: the target is written by the first mov, before the second
    // one reads its value.
    Target target = findTarget(numbers, count, false);
    target.to.saturate = graph_.nodes()[numbers[0]].saturated;
    const Lanes lanes = lanesOf(numbers, count, target);
    settle(numbers, count, target);
    const auto pick = [&](int operand) {
        Lanes chosen = lanes;
        for (int i = 0; i < lanes.count; ++i) chosen.items[i].operands[0] = lanes.items[i].operands[operand];
        return chosen;
    };
    Lanes question = pick(0);
    // The predicate is set where the first operand is at least 0. With -1 in x and 2 in y, x keeps
    // the third operand and y gets the second.
    for (int i = 0; i < question.count; ++i) question.items[i].operands[1] = operandOf(Graph::zero);
    emitLanes(Opcode::setp, {.reg = {RegisterKind::predicate, 0}}, question, 2, static_cast<uint8_t>(Comparison::ge));
    emitLanes(Opcode::mov, target.to, pick(2), 1);
    const size_t first = program_.instructions.size();
    emitLanes(Opcode::mov, target.to, pick(1), 1);
    // The second emitLanes may put out more than the final move, for instance a load. Only what
    // writes the chosen components of the target gets the predicate, so that helpers run
    // unconditionally.
    for (size_t i = first; i < program_.instructions.size(); ++i) {
        Instruction& instruction = program_.instructions[i];
        const Destination& to = instruction.destination;
        if (to.reg == target.to.reg && (to.mask & question.mask())) {
            instruction.predicate = Source{{RegisterKind::predicate, 0}};
        }
    }
}

void Generation::computeFunction(uint32_t number) {
    const Node& node = graph_.nodes()[number];
    const Opcode opcode = node.op == Op::Reciprocal       ? Opcode::rcp
                          : node.op == Op::ReciprocalRoot ? Opcode::rsq
                          : node.op == Op::Exponent       ? Opcode::exp
                                                          : Opcode::log;
    // Looked up before the target is chosen, so that the target may take the register of an
    // operand that ends here.
    const Source source = single(node.a);
    Target target = findTarget(&number, 1, true);
    target.to.saturate = node.saturated;
    settle(&number, 1, target);
    emit(opcode, target.to).sources[0] = source;
}

void Generation::computeDot(uint32_t number) {
    const Node& node = graph_.nodes()[number];
    Source left = vectorOf(node.a, Need::Any);
    // Two constants, or two inputs, are more than an instruction can read. The first one goes aside before the second
    // is looked up: that may load another address.
    const Operand other = operandOf(graph_[node.b].a);
    const RegisterKind kind = other.literal ? RegisterKind::constant : other.reg.kind;
    // Constants have as many ports as the profile says, the other limited kinds one. Temporaries
    // are not limited at all.
    const int ports = kind == RegisterKind::constant ? profile_.constantPorts : 1;
    const bool limited = kind == RegisterKind::constant || kind == RegisterKind::input || kind == RegisterKind::texture;
    // A vector multiplied with itself is exempt, as both sides are the same read. Otherwise the
    // three or four parts of the left side are copied to a temporary, which leaves the port to the
    // right side.
    if (node.a != node.b && limited && left.reg.kind == kind && ports == 1) {
        const Node& vector = graph_[node.a];
        const Ref refs[] = {vector.a, vector.b, vector.c, vector.d};
        Lanes parts;
        for (uint8_t i = 0; i < (node.op == Op::Dot3 ? 3 : 4); ++i) parts.add({i, {operandOf(refs[i])}});
        moveAside(parts, 0);
        left = sourceOf(parts, 0, -1);
    }
    const Source right = node.a == node.b ? left : vectorOf(node.b, Need::Any);
    if (isNegated(node.a)) left.modifier = opposite(left.modifier);
    Target target = findTarget(&number, 1, true);
    target.to.saturate = node.saturated;
    settle(&number, 1, target);
    // Both sources are complete by now. The reference points into the list of instructions, so
    // nothing may be emitted while it is in use.
    Instruction& instruction = emit(node.op == Op::Dot3 ? Opcode::dp3 : Opcode::dp4, target.to);
    instruction.sources[0] = left;
    instruction.sources[1] = right;
}

void Generation::computeTexture(uint32_t number) {
    const Node& node = graph_.nodes()[number];
    const Reading reading = readingOf(node);
    const TextureRead read = reading.read;
    if (!profile_.isPixel() && read != TextureRead::Level) {
        messages_.limit("a vertex shader reads textures with tex2Dlod");
    }
    // Reading at a given level needs model 3, gradients need a profile that has them, and the
    // remaining ways belong to pixel shaders.
    const bool possible = read == TextureRead::Level      ? profile_.major >= 3
                          : read == TextureRead::Gradient ? profile_.gradients
                                                          : profile_.isPixel();
    if (!possible) messages_.limit(std::string(profile_.name) + " can't read textures in this way");
    const bool exact = profile_.major < 3;
    const Source coordinates = vectorOf(node.a, Need::Coordinates);
    Source gradients[2];
    if (read == TextureRead::Gradient) {
        gradients[0] = vectorOf(node.b, Need::Coordinates);
        gradients[1] = vectorOf(node.c, Need::Coordinates);
    }
    // The parts follow the texture in the graph. Below 3.0 the whole register is written.
    const std::vector<Node>& nodes = graph_.nodes();
    uint8_t wanted[4];
    int count = 0;
    // Part i has the number number + 1 + i. From 3.0 on, components that nobody uses are left out
    // of the mask, which leaves their places to other values.
    for (uint32_t i = 0; i < 4; ++i) {
        if (exact || selection_.isUsed(number + 1 + i)) wanted[count++] = static_cast<uint8_t>(i);
    }
    const TemporaryFile::Spot spot = temporaries_.find(wanted, count, position_, true, false);
    uint8_t mask = 0;
    for (int i = 0; i < count; ++i) {
        const uint32_t part = number + 1 + wanted[i];
        mask |= static_cast<uint8_t>(1 << wanted[i]);
        // An unused part is still written by the instruction, so its place is held at least for
        // this position. If its last use is recorded as 0 and this is position 7, it is held until
        // 7.
        temporaries_.hold(spot.index, wanted[i], std::max(position_, until_[part]));
        homes_[part] = {spot.index, static_cast<uint8_t>(nodes[part].data)};
    }
    homes_[number] = {spot.index, 0};
    const Destination to{.reg = {RegisterKind::temp, spot.index}, .mask = mask};
    // The register is the first one of the sampler plus the offset that the reading asks for, so
    // neighbouring samplers can be reached from one place.
    const Source sampler{{RegisterKind::sampler, static_cast<uint16_t>(places_[node.data].first + reading.sampler)}};
    Instruction& instruction = emit(read == TextureRead::Gradient ? Opcode::texldd
                                    : read == TextureRead::Level  ? Opcode::texldl
                                                                  : Opcode::tex,
                                    to);
    instruction.control = read == TextureRead::Projected ? texProjected
                          : read == TextureRead::Biased  ? texBiased
                                                         : texPlain;
    instruction.sources = {coordinates, sampler, gradients[0], gradients[1]};
}

// One instruction gives both, the cosine in x and the sine in y.
void Generation::computeSine(uint32_t number) {
    // The partner of the pair was computed earlier and has already given this number its home.
    if (homes_[number].isKnown()) return;
    const std::vector<Node>& nodes = graph_.nodes();
    uint32_t both[2] = {none, none};
    for (const uint32_t other : order_) {
        const Node& node = nodes[other];
        // Sine and cosine are paired only within the same loop: a value computed inside a loop is
        // no substitute for one needed outside, nor the reverse.
        if (node.a == nodes[number].a && (node.op == Op::Sine || node.op == Op::Cosine) &&
            node.loop == nodes[number].loop) {
            // The comparison serves as an index: 0, and so x, for the cosine, and 1, and so y, for
            // the sine.
            both[node.op == Op::Sine] = other;
        }
    }
    const Source source = single(nodes[number].a);
    // A register of its own: the instruction must not write what it reads.
    const uint8_t whole[] = {0, 1, 2, 3};
    const TemporaryFile::Spot spot = temporaries_.find(whole, 4, position_, false, false);
    uint8_t mask = 0;
    for (uint8_t i = 0; i < 2; ++i) {
        if (both[i] == none) continue;
        mask |= static_cast<uint8_t>(1 << i);
        homes_[both[i]] = {spot.index, i};
        spread_[both[i]] = 0;
        // Four components were asked for, but only x and y are held, and each just as long as its
        // own value is needed.
        temporaries_.hold(spot.index, i, until_[both[i]]);
    }
    Instruction& instruction = emit(Opcode::sincos, {.reg = {RegisterKind::temp, spot.index}, .mask = mask});
    instruction.sources[0] = source;
    if (profile_.major >= 3) return;
    // The series that the older models want to be given.
    constexpr float series[2][4] = {{-1.5500992e-6f, -2.1701389e-5f, 0.0026041667f, 0.00026041668f},
                                    {-0.020833334f, -0.125f, 1.0f, 0.5f}};
    for (int i = 0; i < 2; ++i) {
        // The components are fixed to x, y, z and w in this order, as the instruction reads the
        // constants without a swizzle.
        const int index = constants_.holdAt(series[i], whole, 4);
        // back() must still be the sincos, so nothing may be emitted since. The two constants
        // become its second and third source.
        program_.instructions.back().sources[static_cast<size_t>(i + 1)] = {
            {RegisterKind::constant, static_cast<uint16_t>(index)}};
    }
}

void Generation::computeLight(uint32_t number) {
    const Source source = vectorOf(graph_.nodes()[number].a, Need::Any);
    // lit puts its two computed values into y and z, hence the components 1 and 2 and the mask 2 +
    // 4 = 6. Its x and w are 1 and not wanted.
    const uint8_t wanted[] = {1, 2};
    const TemporaryFile::Spot spot = temporaries_.find(wanted, 2, position_, true, false);
    for (uint8_t i = 0; i < 2; ++i) {
        const uint32_t part = number + 1 + i;
        temporaries_.hold(spot.index, wanted[i], std::max(position_, until_[part]));
        homes_[part] = {spot.index, wanted[i]};
    }
    emit(Opcode::lit, {.reg = {RegisterKind::temp, spot.index}, .mask = 6}).sources[0] = source;
}

// Loops

void Generation::enterLoop(uint32_t loop) {
    // Values of one vector get one register.
    std::vector<std::pair<Home, Operand>> moves;
    std::vector<uint32_t> row;
    const auto place = [&] {
        if (row.empty()) return;
        uint8_t wanted[4];
        for (size_t i = 0; i < row.size(); ++i) wanted[i] = graph_[graph_.carried[row[i]].inside].lane;
        const TemporaryFile::Spot spot =
            temporaries_.find(wanted, static_cast<int>(row.size()), position_, false, profile_.anySwizzle);
        for (size_t i = 0; i < row.size(); ++i) {
            const Home home{spot.index, spot.components[i]};
            carriedHomes_[row[i]] = home;
            temporaries_.hold(home.index, home.component, carriedUntil_[row[i]]);
            moves.emplace_back(home, operandOf(graph_.carried[row[i]].first));
        }
        row.clear();
    };
    for (uint32_t i = 0; i < graph_.carried.size(); ++i) {
        const Graph::Carried& carried = graph_.carried[i];
        // leaveLoop skips by the same test. The two must agree, because a skipped value has no
        // entry in carriedHomes_.
        if (carried.loop != loop || !selection_.isUsed(indexOf(carried.inside))) continue;
        // A lane that doesn't go up starts a new vector: the lanes 0, 1, 2, 0, 1 give one register
        // with three values and one with two. As lanes are components, a row can't exceed four.
        if (!row.empty() && graph_[carried.inside].lane <= graph_[graph_.carried[row.back()].inside].lane) place();
        row.push_back(i);
    }
    place();
    moveAll(std::move(moves));
    // Each loop takes a fresh integer register and none is given back, so loops that merely follow
    // one another count toward the limit too.
    const uint16_t index = integers_++;
    if (index >= registerCount(RegisterKind::integer, profile_.model)) messages_.limit("the shader has too many loops");
    Instruction& count = declarations_.emplace_back();
    count.opcode = Opcode::defi;
    count.destination.reg = {RegisterKind::integer, index};
    count.values = {graph_.loops[loop].turns, 0, 0, 0};
    emit(Opcode::rep, {}).sources[0] = Source{{RegisterKind::integer, index}};
    // From the second turn on, the body begins with what its own end left behind. Addresses and
    // copies loaded before the loop can't be relied on inside, so they are forgotten.
    std::ranges::fill(addresses_, 0);
    asides_.clear();
    // Remembers the length of assembled_, as a stack for nested loops; leaveLoop cuts back to it,
    // so that nothing put together inside is used outside.
    loopStarts_.push_back(assembled_.size());
}

void Generation::testLoop(uint32_t loop) {
    const Ref stop = graph_.loops[loop].stop;
    const Node& test = graph_[stop];
    Lanes lanes;
    lanes.add({0, {operandOf(test.a), operandOf(test.b)}});
    // Leaves the loop when a >= b, or when a < b if the reference to the test is negated. The
    // moves of leaveLoop are then skipped, so the carried homes keep the values this turn began
    // with.
    emitLanes(Opcode::breakc, {}, lanes, 2, static_cast<uint8_t>(isNegated(stop) ? Comparison::lt : Comparison::ge));
}

void Generation::leaveLoop(uint32_t loop) {
    std::vector<std::pair<Home, Operand>> moves;
    for (uint32_t i = 0; i < graph_.carried.size(); ++i) {
        const Graph::Carried& carried = graph_.carried[i];
        if (carried.loop != loop || !selection_.isUsed(indexOf(carried.inside))) continue;
        moves.emplace_back(carriedHomes_[i], operandOf(carried.next));
    }
    // Before endrep, so that each completed turn does it. The moves count as one, because a new
    // value may be read from the home of another, as when two variables are exchanged.
    moveAll(std::move(moves));
    emit(Opcode::endrep, {});
    std::ranges::fill(addresses_, 0);
    asides_.clear();
    assembled_.resize(loopStarts_.back());
    loopStarts_.pop_back();
}

// Moves that happen at once: nothing is overwritten before it is read.
void Generation::moveAll(std::vector<std::pair<Home, Operand>> moves) {
    // A value that already lies in its home needs no move, but a negated or absolute one does,
    // even from the same place.
    std::erase_if(moves, [](const auto& move) {
        const auto& [home, from] = move;
        return from.isTemporary() && !from.negate && !from.absolute && from.reg.index == home.index &&
               from.component == home.component;
    });
    while (!moves.empty()) {
        Lanes ready;
        uint16_t index = Home::nowhere;
        for (size_t i = 0; i < moves.size();) {
            const Home home = moves[i].first;
            // A move waits while another one still reads its destination. Reading its own
            // destination is no obstacle, since an instruction reads before it writes.
            const bool blocked = std::ranges::any_of(moves, [&](const auto& other) {
                return &other != &moves[i] && reads(other.second, home.index, 1u << home.component);
            });
            // Moves to one register are gathered, up to four lanes. After an erase, i stays where
            // it is, as the next move has slid into its place.
            if (blocked || ready.count == 4 || (index != Home::nowhere && index != home.index)) {
                ++i;
                continue;
            }
            index = home.index;
            ready.add({home.component, {moves[i].second}});
            moves.erase(moves.begin() + static_cast<ptrdiff_t>(i));
        }
        if (ready.count == 0) {  // they wait for each other
            // To exchange r0.x and r1.x, the source of the first move, r1.x, is copied aside.
            // Nobody reads r1.x any more, so it can take r0.x, and then r0.x takes the copy.
            ready.add({0, {moves[0].second}});
            moveAside(ready, 0);
            moves[0].second = ready.items[0].operands[0];
            continue;
        }
        // Lanes that were ready one after the other may still read each other's places: one piece at a time.
        Lanes pieces[4];
        const int parts = split(ready, 1, pieces);
        if (parts > 1 && overwrites(pieces, parts, 1, index)) {
            // The order of the items is the right one: each was ready only when no move left
            // behind it read its destination.
            for (int i = 0; i < ready.count; ++i) {
                Lanes one;
                one.add(ready.items[i]);
                emitLanes(Opcode::mov, {.reg = {RegisterKind::temp, index}}, one, 1);
            }
            continue;
        }
        emitLanes(Opcode::mov, {.reg = {RegisterKind::temp, index}}, ready, 1);
    }
}

void Generation::writeOutputs() {
    if (!code_.kills.empty() && profile_.stage != Stage::pixel) messages_.limit("only a pixel shader can discard");
    for (const Ref kill : code_.kills) {
        // texkill takes a bare register, without swizzle or sign, so the vector must lie in one as
        // it is.
        emit(Opcode::texkill, {.reg = vectorOf(kill, Need::Whole).reg});
    }
    const bool whole = profile_.writesWholeOutputs();
    for (size_t i = 0; i < code_.outputs.size(); ++i) {
        const Port& port = code_.outputs[i];
        if (whole) {
            // Depth is one number, so the other three parts are undefined and cost nothing to put
            // together.
            const bool depth = port.usage == D3DDECLUSAGE_DEPTH;
            const Ref all = depth ? graph_.vector(port.parts[0], Graph::undefined, Graph::undefined, Graph::undefined)
                                  : graph_.vector(port.parts[0], port.parts[1], port.parts[2], port.parts[3]);
            // vector may have added nodes to the graph. They get this position as their last use,
            // so that lookups in until_ stay within bounds.
            until_.resize(graph_.nodes().size(), position_);
            const Operand first = operandOf(port.parts[0]);
            // A depth that lies unchanged in a temporary is moved from there. Otherwise it is
            // first put together as a vector, and its x is repeated in all components.
            const bool ready = depth && first.isTemporary() && !first.negate && !first.absolute;
            Source source = ready ? single(port.parts[0]) : vectorOf(all, Need::Whole);
            if (depth && !ready) source.swizzle = makeSwizzle(0, 0, 0, 0);
            emit(Opcode::mov, {.reg = outputs_[i]}).sources[0] = source;
            continue;
        }
        Lanes lanes;
        for (uint8_t k = 0; k < port.size; ++k) {
            // Undefined parts need no write. If no lane remains, the output gets no instruction at
            // all.
            if (!Graph::isDefined(port.parts[k]) || sole_[indexOf(port.parts[k])]) continue;
            lanes.add({k, {operandOf(port.parts[k])}});
        }
        if (lanes.count) emitLanes(Opcode::mov, {.reg = outputs_[i]}, lanes, 1);
    }
}

}  // namespace shader::hlsl

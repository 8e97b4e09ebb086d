#include "shader/hlsl/generation.h"

#include <algorithm>
#include <bit>
#include <span>
#include <string>

namespace shader::hlsl {

namespace {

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
        ++position_;
        switch (step.kind) {
            case Step::Kind::Numbers: compute(&order_[step.first], static_cast<int>(step.count)); break;
            case Step::Kind::Enter: enterLoop(step.first); break;
            case Step::Kind::Test: testLoop(step.first); break;
            case Step::Kind::Leave: leaveLoop(step.first); break;
        }
    }
    ++position_;
    writeOutputs();

    std::vector<Instruction> all = constants_.definitions();
    all.reserve(all.size() + declarations_.size() + program_.instructions.size());
    all.insert(all.end(), declarations_.begin(), declarations_.end());
    all.insert(all.end(), program_.instructions.begin(), program_.instructions.end());
    program_.instructions = std::move(all);
    return std::move(program_);
}

// What the shader reads and writes

void Generation::takeConstants() {
    places_.resize(code_.constants.size());
    std::vector<uint32_t> used(code_.constants.size());  // registers, as far as the code reads them
    const std::vector<Node>& nodes = graph_.nodes();
    for (uint32_t i = 0; i < nodes.size(); ++i) {
        if (!selection_.isUsed(i) || (nodes[i].op != Op::Uniform && nodes[i].op != Op::UniformAt)) continue;
        used[nodes[i].data] = std::max(used[nodes[i].data], nodes[i].d / 4 + 1);
        if (nodes[i].op == Op::UniformAt && !std::ranges::count(allAddresses_, nodes[i].a)) {
            allAddresses_.push_back(nodes[i].a);
        }
    }
    for (const bool explicitly : {true, false}) {
        for (const uint32_t constant : code_.declared) {
            const Variable& variable = *code_.constants[constant];
            if (!used[constant] || (variable.registerIndex >= 0) != explicitly) continue;
            // Arrays keep their length: who fills them counts on it.
            const uint32_t count = variable.type->isNumeric()
                                       ? used[constant]
                                       : Lowering::registerCount(variable.type, code_.rowMajor || variable.rowMajor);
            places_[constant] = {constants_.take(variable.registerIndex, count), count};
            if (places_[constant].first < 0) messages_.error(variable.place, "another constant has this register");
        }
    }
    if (validate_ && constants_.count() > profile_.constants) {
        messages_.limit("the constants take " + std::to_string(constants_.count()) + " registers, " +
                        std::string(profile_.name) + " has " + std::to_string(profile_.constants));
    }
}

void Generation::declareSamplers() {
    const std::vector<Node>& nodes = graph_.nodes();
    for (uint32_t i = 0; i < nodes.size(); ++i) {
        if (!selection_.isUsed(i) || nodes[i].op != Op::Texture) continue;
        Place& place = places_[nodes[i].data];
        const TextureShape shape = static_cast<TextureShape>(nodes[i].d & 0xFF);
        if (place.count && place.shape != shape) {
            messages_.error(code_.constants[nodes[i].data]->place, "this sampler is read as two kinds of texture");
        }
        place.count = 1;
        place.shape = shape;
    }
    uint32_t taken = 0;
    uint32_t next = 0;
    for (const bool explicitly : {true, false}) {
        for (const uint32_t constant : code_.declared) {
            const Variable& variable = *code_.constants[constant];
            Place& place = places_[constant];
            if (!variable.type->isSampler() || !place.count || (variable.registerIndex >= 0) != explicitly) continue;
            if (!explicitly) {
                while (next < 32 && taken & 1u << next) ++next;
            }
            const uint32_t index = explicitly ? static_cast<uint32_t>(variable.registerIndex) : next++;
            if (index >= profile_.samplers) {
                messages_.limit(profile_.samplers ? "the shader has more samplers than " + std::string(profile_.name)
                                                  : std::string(profile_.name) + " can't read textures");
            }
            if (taken & 1u << index) messages_.error(variable.place, "another sampler has this register");
            taken |= 1u << index;
            place.first = static_cast<int>(index);
            Instruction& declaration = declarations_.emplace_back();
            declaration.opcode = Opcode::dcl;
            declaration.destination.reg = {RegisterKind::sampler, static_cast<uint16_t>(index)};
            declaration.declaration.texture = static_cast<TextureKind>(place.shape);
        }
    }
}

void Generation::declareInputs() {
    std::vector<uint8_t> masks(code_.inputs.size());
    bool face = false;
    const std::vector<Node>& nodes = graph_.nodes();
    for (uint32_t i = 0; i < nodes.size(); ++i) {
        if (!selection_.isUsed(i)) continue;
        if (nodes[i].op == Op::Input) masks[nodes[i].data / 4] |= static_cast<uint8_t>(1 << nodes[i].data % 4);
        face = face || nodes[i].op == Op::Face;
    }
    const bool old = profile_.stage == Stage::pixel && profile_.major < 3;
    inputs_.resize(code_.inputs.size());
    uint16_t next = 0;
    int coordinates = 0, colors = 0;
    const auto declare = [&](Register reg, uint8_t mask, uint8_t usage, uint8_t index) {
        Instruction& declaration = declarations_.emplace_back();
        declaration.opcode = Opcode::dcl;
        declaration.destination.reg = reg;
        declaration.destination.mask = mask;
        declaration.declaration = {usage, index, TextureKind::none};
    };
    for (size_t i = 0; i < inputs_.size(); ++i) {
        const Port& port = code_.inputs[i];
        if (!masks[i]) continue;
        if (port.usage == usagePixel) {
            inputs_[i] = {RegisterKind::misc, vPos};
            if (old) messages_.limit("VPOS needs ps_3_0");
            declare(inputs_[i], masks[i], 0, 0);
        } else if (!old) {
            inputs_[i] = {RegisterKind::input, next++};
            declare(inputs_[i], profile_.isPixel() ? masks[i] : maskAll, port.usage, port.index);
        } else {
            const bool color = port.usage == D3DDECLUSAGE_COLOR;
            if (!color && port.usage != D3DDECLUSAGE_TEXCOORD) {
                messages_.limit("a pixel shader below ps_3_0 reads only TEXCOORD and COLOR");
            }
            inputs_[i] = {color ? RegisterKind::input : RegisterKind::texture, port.index};
            int& largest = color ? colors : coordinates;
            largest = std::max(largest, port.index + 1);
            const uint8_t upTo = static_cast<uint8_t>((1 << std::bit_width(masks[i])) - 1);
            declare(inputs_[i], upTo, 0, 0);
        }
    }
    if (face) {
        if (profile_.stage != Stage::pixel || old) messages_.limit("VFACE needs ps_3_0");
        declare({RegisterKind::misc, vFace}, maskAll, 0, 0);
    }
    if (!validate_) return;
    if (next > profile_.inputs || coordinates > profile_.inputs || (old && colors > profile_.colorInputs)) {
        messages_.limit("the shader reads more inputs than " + std::string(profile_.name) + " has");
    }
}

void Generation::declareOutputs() {
    const bool sharesOne = profile_.model == Model::vs30;
    uint16_t next = 0;
    for (uint32_t i = 0; i < code_.outputs.size(); ++i) {
        Port& port = code_.outputs[i];
        uint8_t mask = 0;
        for (uint32_t k = 0; k < port.size; ++k) {
            if (port.parts[k] >= 2) mask |= static_cast<uint8_t>(1 << k);
        }
        std::optional<Register> reg;
        if (profile_.isPixel()) {
            if (port.usage == D3DDECLUSAGE_COLOR && port.index < profile_.outputs)
                reg = {RegisterKind::colorOut, port.index};
            if (port.usage == D3DDECLUSAGE_DEPTH && profile_.stage == Stage::pixel) reg = {RegisterKind::depthOut, 0};
        } else if (sharesOne) {
            reg = {RegisterKind::output, next++};
        } else if (port.usage == D3DDECLUSAGE_TEXCOORD && port.index < profile_.outputs) {
            reg = {RegisterKind::texcoordOut, port.index};
        } else if (port.usage == D3DDECLUSAGE_COLOR && port.index < 2) {
            reg = {RegisterKind::colorVertexOut, port.index};
        } else if (port.index == 0) {
            if (port.usage == D3DDECLUSAGE_POSITION) reg = {RegisterKind::rasterizerOut, oPos};
            if (port.usage == D3DDECLUSAGE_FOG) reg = {RegisterKind::rasterizerOut, oFog};
            if (port.usage == D3DDECLUSAGE_PSIZE) reg = {RegisterKind::rasterizerOut, oPts};
        }
        if (!reg) messages_.limit("an output has a semantic that " + std::string(profile_.name) + " does not have");
        outputs_.push_back(*reg);
        if (sharesOne && mask) {
            Instruction& declaration = declarations_.emplace_back();
            declaration.opcode = Opcode::dcl;
            declaration.destination.reg = *reg;
            declaration.destination.mask = mask;
            declaration.declaration = {port.usage, port.index, TextureKind::none};
        }
        // What nobody else reads is computed right into the output.
        const bool writable = !profile_.isPixel() || profile_.major >= 3;
        for (uint32_t k = 0; writable && k < port.size; ++k) {
            const Ref part = port.parts[k];
            const uint32_t number = indexOf(part);
            const Op op = graph_[part].op;
            const bool sameSign = isNegated(part) == selection_.isFlipped(number);
            uint32_t readers = 0;
            for (uint32_t other = 0; other < port.size; ++other) readers += port.parts[other] == part;
            if (op < Op::Move || op == Op::Part || isFree(op) || op == Op::Texture || !sameSign) continue;
            if (op == Op::Sine || op == Op::Cosine || op == Op::Light || graph_[part].loop) continue;
            if (op == Op::Fraction && profile_.model == Model::vs11) continue;
            if (selection_.uses(number) == readers) sole_[number] = i + 1;
        }
    }
    if (validate_ && next > profile_.outputs) {
        messages_.limit("the shader writes more outputs than " + std::string(profile_.name) + " has");
    }
}

// The order of the steps

void Generation::arrange() {
    std::vector<std::vector<uint64_t>> teams(graph_.loops.size());
    for (uint32_t i = 0; i < packing_.teams().size(); ++i) {
        const Packing::Team& team = packing_.teams()[i];
        if (packing_.sizeOf(i)) teams[team.loop].push_back(static_cast<uint64_t>(team.time) << 32 | i);
    }
    for (std::vector<uint64_t>& row : teams) std::ranges::sort(row);
    ends_.resize(graph_.loops.size());
    arrangeLoop(0, teams);
}

void Generation::arrangeLoop(uint32_t loop, const std::vector<std::vector<uint64_t>>& teams) {
    bool tested = loop == 0 || graph_.loops[loop].stop == Graph::falsehood;
    uint32_t inner = loop + 1;
    const auto before = [&](uint32_t time) {
        if (!tested && time > graph_.loops[loop].test) {
            steps_.push_back({Step::Kind::Test, loop, 0});
            tested = true;
        }
        for (; inner < graph_.loops.size(); ++inner) {
            if (graph_.loops[inner].parent != loop) continue;
            if (graph_.loops[inner].last >= time) return;
            if (!selection_.isLoopUsed(inner)) continue;
            steps_.push_back({Step::Kind::Enter, inner, 0});
            arrangeLoop(inner, teams);
            steps_.push_back({Step::Kind::Leave, inner, 0});
            ends_[inner] = static_cast<uint32_t>(steps_.size());
        }
    };
    for (const uint64_t entry : teams[loop]) {
        before(static_cast<uint32_t>(entry >> 32));
        Step step{Step::Kind::Numbers, static_cast<uint32_t>(order_.size()), 0};
        for (const uint32_t member : packing_.teams()[static_cast<uint32_t>(entry)].members) {
            if (member == Packing::none || !selection_.isUsed(member)) continue;
            order_.push_back(member);
            ++step.count;
        }
        steps_.push_back(step);
    }
    before(UINT32_MAX);
}

// An output is written directly only by a whole step: a part of one would cost a second instruction.
void Generation::keepTogether() {
    for (const Step& step : steps_) {
        if (step.kind != Step::Kind::Numbers) continue;
        const auto numbers = std::span(order_).subspan(step.first, step.count);
        const uint32_t output = sole_[numbers[0]];
        if (std::ranges::all_of(numbers, [&](uint32_t number) { return sole_[number] == output; })) continue;
        for (const uint32_t number : numbers) sole_[number] = 0;
    }
}

// Until when each number is needed. What a loop reads from outside must last for all its turns.
void Generation::extend(Ref ref, uint32_t position, uint32_t loop) {
    const uint32_t number = indexOf(ref);
    const Node& node = graph_.nodes()[number];
    for (uint32_t at = loop; at != node.loop && at != 0; at = graph_.loops[at].parent) {
        position = std::max(position, ends_[at]);
    }
    until_[number] = std::max(until_[number], position);
    if (node.op == Op::Exit) carriedUntil_[node.data] = std::max(carriedUntil_[node.data], position);
    if (node.op == Op::UniformAt || isFree(node.op)) extend(node.a, position, loop);
    if (node.op == Op::Vector) {
        for (const Ref part : {node.a, node.b, node.c, node.d}) extend(part, position, loop);
    }
}

void Generation::measureLives() {
    const auto readers = [&](const Node& node, uint32_t position) {
        const Ref operands[] = {node.a, node.b, node.c, node.d};
        for (int i = 0; i < operandCount(node.op); ++i) extend(operands[i], position, node.loop);
    };
    const std::vector<Node>& nodes = graph_.nodes();
    uint32_t position = 0;
    for (const Step& step : steps_) {
        ++position;
        if (step.kind == Step::Kind::Numbers) {
            for (uint32_t i = 0; i < step.count; ++i) readers(nodes[order_[step.first + i]], position);
            continue;
        }
        const Graph::Loop& loop = graph_.loops[step.first];
        if (step.kind == Step::Kind::Test) {
            const Node& test = graph_[loop.stop];
            extend(test.a, position, step.first);
            extend(test.b, position, step.first);
            continue;
        }
        for (uint32_t i = 0; i < graph_.carried.size(); ++i) {
            const Graph::Carried& carried = graph_.carried[i];
            if (carried.loop != step.first || !selection_.isUsed(indexOf(carried.inside))) continue;
            if (step.kind == Step::Kind::Enter) {
                extend(carried.first, position, loop.parent);
            } else {
                extend(carried.next, position, step.first);
                carriedUntil_[i] = std::max(carriedUntil_[i], position);
                if (isNegated(carried.next) == selection_.isFlipped(indexOf(carried.next))) {
                    next_[indexOf(carried.next)] = i + 1;
                }
            }
        }
    }
    ++position;
    for (const Port& port : code_.outputs) {
        for (uint32_t i = 0; i < port.size; ++i) {
            if (!sole_[indexOf(port.parts[i])]) extend(port.parts[i], position, 0);
        }
    }
    for (const Ref kill : code_.kills) extend(kill, position, 0);
}

// Numbers that are read together should stand together. Who can't do without comes first.
void Generation::makeWishes() {
    const std::vector<Node>& nodes = graph_.nodes();
    std::vector<uint32_t> positions(nodes.size());
    uint32_t position = 0;
    for (const Step& step : steps_) {
        ++position;
        for (uint32_t i = 0; i < step.count; ++i) positions[order_[step.first + i]] = position;
    }
    const auto wishVector = [&](Ref vector, uint32_t reader) {
        const Node& node = graph_[vector];
        const Ref parts[] = {node.a, node.b, node.c, node.d};
        wish(parts, 4, reader);
    };
    const auto spread = [&](const Ref* parts, int count) {
        for (int i = 0; i < count; ++i) {
            uint8_t mask = 0;
            for (int k = 0; k < count; ++k) mask |= static_cast<uint8_t>((parts[k] == parts[i]) << k);
            if (mask & (mask - 1) && isComputed(indexOf(parts[i]))) spread_[indexOf(parts[i])] = mask;
        }
    };
    std::vector<uint32_t> neighbourhoods;  // the group of each
    for (const uint32_t number : order_) {
        const uint32_t neighbourhood = ordering_.neighbourhoodOf(packing_.teamOf(number));
        if (neighbourhood == Packing::none) continue;
        if (neighbourhood >= neighbourhoods.size()) neighbourhoods.resize(neighbourhood + 1, none);
        if (neighbourhoods[neighbourhood] == none) {
            neighbourhoods[neighbourhood] = static_cast<uint32_t>(groups_.size());
            groups_.emplace_back();
        }
        wishes_[number] = {neighbourhoods[neighbourhood], packing_.componentOf(number)};
    }
    const bool whole = profile_.isPixel() && profile_.major < 3;
    for (const Port& port : code_.outputs) {
        if (whole) spread(port.parts, static_cast<int>(port.size));
        wish(port.parts, static_cast<int>(port.size), whole ? position + 1 : 0);
    }
    for (const Ref kill : code_.kills) {
        const Node& node = graph_[kill];
        const Ref parts[] = {node.a, node.b, node.c, node.d};
        spread(parts, 4);
        wishVector(kill, position + 1);
    }
    for (const uint32_t number : order_) {
        if (nodes[number].op == Op::Texture) wishVector(nodes[number].a, positions[number]);
    }
    for (const uint32_t number : order_) {
        const Node& node = nodes[number];
        if (node.op != Op::Dot3 && node.op != Op::Dot4 && node.op != Op::Light) continue;
        wishVector(node.a, positions[number]);
        if (node.op != Op::Light) wishVector(node.b, positions[number]);
    }
    for (const Step& step : steps_) {
        if (step.kind != Step::Kind::Numbers || step.count < 2) continue;
        Ref parts[3][4] = {};
        for (uint32_t i = 0; i < step.count; ++i) {
            const Node& node = nodes[order_[step.first + i]];
            const Ref operands[] = {node.a, node.b, node.c};
            for (int k = 0; k < operandCount(node.op); ++k)
                parts[k][packing_.componentOf(order_[step.first + i])] = operands[k];
        }
        for (const auto& operand : parts) wish(operand, 4, 0);
    }
    for (const uint32_t number : order_) {
        const Wish& wish = wishes_[number];
        if (wish.group == none) continue;
        groups_[wish.group].mask |= static_cast<uint8_t>(1 << wish.component);
        groups_[wish.group].last = std::max(groups_[wish.group].last, positions[number]);
    }
}

// Constants among them are moved there only for the reader at `position`; their places are kept free until then.
void Generation::wish(const Ref* refs, int count, uint32_t position) {
    const std::vector<Node>& nodes = graph_.nodes();
    uint32_t group = none;
    uint32_t texture = none;
    int members = 0;
    uint8_t constants = 0;
    for (int i = 0; i < count; ++i) {
        const uint32_t number = indexOf(refs[i]);
        const Node& node = nodes[number];
        if (node.op == Op::Part && node.data == static_cast<uint32_t>(i)) texture = indexOf(node.a);
        members += isComputed(number) || node.op == Op::Part;
        if (position && refs[i] >= 2 && !isComputed(number) && node.op != Op::Part) {
            constants |= static_cast<uint8_t>(1 << i);
        }
        // Join what is there already when the places agree.
        if (wishes_[number].group != none && wishes_[number].component == i) group = wishes_[number].group;
    }
    if (members < (constants ? 1 : 2)) return;
    if (group == none) {
        group = static_cast<uint32_t>(groups_.size());
        groups_.emplace_back();
    }
    if (constants) {
        groups_[group].mask |= constants;
        groups_[group].last = std::max(groups_[group].last, position);
    }
    if (texture != none) groups_[group].texture = texture;
    for (int i = 0; i < count; ++i) {
        const uint32_t number = indexOf(refs[i]);
        if (isComputed(number) && wishes_[number].group == none) wishes_[number] = {group, static_cast<uint8_t>(i)};
    }
}

// Steps

void Generation::compute(const uint32_t* numbers, int count) {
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
            if (!profile_.isPixel()) return computeChoice(numbers, count);
            break;
        case Op::Ddx:
        case Op::Ddy:
            if (!profile_.gradients) messages_.limit(std::string(profile_.name) + " has no ddx and ddy");
            break;
        case Op::Fraction:
            if (profile_.model == Model::vs11) {  // writes only y
                for (int i = 0; i < count; ++i) {
                    const uint8_t y = 1;
                    const TemporaryFile::Spot spot = temporaries_.find(&y, 1, position_, i + 1 == count, false);
                    const Target target{{.reg = {RegisterKind::temp, spot.index}, .mask = 2}, {1}};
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
    Opcode opcode = std::ranges::find(opcodes, node.op, [](const auto& row) { return row.op; })->opcode;
    int operands = operandCount(node.op);
    const bool viaMaximum = node.op == Op::Absolute && profile_.model == Model::vs11;

    Target target = findTarget(numbers, count, true);
    Lanes lanes = lanesOf(numbers, count, target);
    if (viaMaximum) {
        opcode = Opcode::max;
        operands = 2;
        for (int i = 0; i < lanes.count; ++i) {
            lanes.items[i].operands[1] = lanes.items[i].operands[0];
            lanes.items[i].operands[1].negate = !lanes.items[i].operands[0].negate;
        }
    }
    Lanes pieces[4];
    const int parts = split(lanes, operands, pieces);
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
    const Target target = findTarget(numbers, count, false);
    const Lanes lanes = lanesOf(numbers, count, target);
    settle(numbers, count, target);
    const auto pick = [&](int operand) {
        Lanes chosen = lanes;
        for (int i = 0; i < lanes.count; ++i) chosen.items[i].operands[0] = lanes.items[i].operands[operand];
        return chosen;
    };
    Lanes question = pick(0);
    for (int i = 0; i < question.count; ++i) question.items[i].operands[1] = operandOf(Graph::zero);
    emitLanes(Opcode::setp, {.reg = {RegisterKind::predicate, 0}}, question, 2, static_cast<uint8_t>(Comparison::ge));
    emitLanes(Opcode::mov, target.to, pick(2), 1);
    const size_t first = program_.instructions.size();
    emitLanes(Opcode::mov, target.to, pick(1), 1);
    for (size_t i = first; i < program_.instructions.size(); ++i) {
        Instruction& instruction = program_.instructions[i];
        if (instruction.destination.reg == target.to.reg) instruction.predicate = Source{{RegisterKind::predicate, 0}};
    }
}

void Generation::computeFunction(uint32_t number) {
    const Node& node = graph_.nodes()[number];
    const Opcode opcode = node.op == Op::Reciprocal       ? Opcode::rcp
                          : node.op == Op::ReciprocalRoot ? Opcode::rsq
                          : node.op == Op::Exponent       ? Opcode::exp
                                                          : Opcode::log;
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
    const int ports = kind == RegisterKind::constant ? profile_.constantPorts : 1;
    const bool limited = kind == RegisterKind::constant || kind == RegisterKind::input || kind == RegisterKind::texture;
    if (node.a != node.b && limited && left.reg.kind == kind && ports == 1) {
        const uint8_t wanted[] = {0, 1, 2, 3};
        const int size = node.op == Op::Dot3 ? 3 : 4;
        const TemporaryFile::Spot spot = temporaries_.find(wanted, size, position_, false, false);
        for (int i = 0; i < size; ++i) temporaries_.hold(spot.index, i, position_);
        const Register aside{RegisterKind::temp, spot.index};
        const uint8_t mask = size == 3 ? 7 : 15;
        emit(Opcode::mov, {.reg = aside, .mask = mask}).sources[0] = left;
        left = {aside};
    }
    const Source right = node.a == node.b ? left : vectorOf(node.b, Need::Any);
    if (isNegated(node.a)) left.modifier = opposite(left.modifier);
    Target target = findTarget(&number, 1, true);
    target.to.saturate = node.saturated;
    settle(&number, 1, target);
    Instruction& instruction = emit(node.op == Op::Dot3 ? Opcode::dp3 : Opcode::dp4, target.to);
    instruction.sources[0] = left;
    instruction.sources[1] = right;
}

void Generation::computeTexture(uint32_t number) {
    const Node& node = graph_.nodes()[number];
    const TextureRead read = static_cast<TextureRead>(node.d >> 8);
    if (!profile_.isPixel() && read != TextureRead::Level)
        messages_.limit("a vertex shader reads textures with tex2Dlod");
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
    for (uint32_t i = 0; i < 4; ++i) {
        if (exact || selection_.isUsed(number + 1 + i)) wanted[count++] = static_cast<uint8_t>(i);
    }
    const TemporaryFile::Spot spot = temporaries_.find(wanted, count, position_, true, false);
    uint8_t mask = 0;
    for (int i = 0; i < count; ++i) {
        const uint32_t part = number + 1 + wanted[i];
        mask |= static_cast<uint8_t>(1 << wanted[i]);
        temporaries_.hold(spot.index, wanted[i], std::max(position_, until_[part]));
        homes_[part] = {spot.index, static_cast<uint8_t>(nodes[part].data)};
    }
    homes_[number] = {spot.index, 0};
    const Destination to{.reg = {RegisterKind::temp, spot.index}, .mask = mask};
    const Source sampler{{RegisterKind::sampler, static_cast<uint16_t>(places_[node.data].first)}};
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
    if (homes_[number].index != 0xFFFF) return;
    const std::vector<Node>& nodes = graph_.nodes();
    uint32_t both[2] = {none, none};
    for (const uint32_t other : order_) {
        const Node& node = nodes[other];
        if (node.a == nodes[number].a && (node.op == Op::Sine || node.op == Op::Cosine) &&
            node.loop == nodes[number].loop) {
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
        temporaries_.hold(spot.index, i, until_[both[i]]);
    }
    Instruction& instruction = emit(Opcode::sincos, {.reg = {RegisterKind::temp, spot.index}, .mask = mask});
    instruction.sources[0] = source;
    if (profile_.major >= 3) return;
    // The series that the older models want to be given.
    constexpr float series[2][4] = {{-1.5500992e-6f, -2.1701389e-5f, 0.0026041667f, 0.00026041668f},
                                    {-0.020833334f, -0.125f, 1.0f, 0.5f}};
    for (int i = 0; i < 2; ++i) {
        const int index = constants_.holdAt(series[i], whole, 4);
        program_.instructions.back().sources[static_cast<size_t>(i + 1)] = {
            {RegisterKind::constant, static_cast<uint16_t>(index)}};
    }
}

void Generation::computeLight(uint32_t number) {
    const Source source = vectorOf(graph_.nodes()[number].a, Need::Any);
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
        if (carried.loop != loop || !selection_.isUsed(indexOf(carried.inside))) continue;
        if (!row.empty() && graph_[carried.inside].lane <= graph_[graph_.carried[row.back()].inside].lane) place();
        row.push_back(i);
    }
    place();
    moveAll(std::move(moves));
    const uint16_t index = integers_++;
    if (index >= registerCount(RegisterKind::integer, profile_.model)) messages_.limit("the shader has too many loops");
    Instruction& count = declarations_.emplace_back();
    count.opcode = Opcode::defi;
    count.destination.reg = {RegisterKind::integer, index};
    count.values = {graph_.loops[loop].turns, 0, 0, 0};
    emit(Opcode::rep, {}).sources[0] = Source{{RegisterKind::integer, index}};
    std::ranges::fill(addresses_, 0);
    asides_.clear();
    loopStarts_.push_back(assembled_.size());
}

void Generation::testLoop(uint32_t loop) {
    const Ref stop = graph_.loops[loop].stop;
    const Node& test = graph_[stop];
    Lanes lanes;
    lanes.add({0, {operandOf(test.a), operandOf(test.b)}});
    emitLanes(Opcode::breakc, {}, lanes, 2, static_cast<uint8_t>(isNegated(stop) ? Comparison::lt : Comparison::ge));
}

void Generation::leaveLoop(uint32_t loop) {
    std::vector<std::pair<Home, Operand>> moves;
    for (uint32_t i = 0; i < graph_.carried.size(); ++i) {
        const Graph::Carried& carried = graph_.carried[i];
        if (carried.loop != loop || !selection_.isUsed(indexOf(carried.inside))) continue;
        moves.emplace_back(carriedHomes_[i], operandOf(carried.next));
    }
    moveAll(std::move(moves));
    emit(Opcode::endrep, {});
    std::ranges::fill(addresses_, 0);
    asides_.clear();
    assembled_.resize(loopStarts_.back());
    loopStarts_.pop_back();
}

// Moves that happen at once: nothing is overwritten before it is read.
void Generation::moveAll(std::vector<std::pair<Home, Operand>> moves) {
    std::erase_if(moves, [](const auto& move) {
        const auto& [home, from] = move;
        return from.isTemporary() && !from.negate && !from.absolute && from.reg.index == home.index &&
               from.component == home.component;
    });
    const auto reads = [](const Operand& from, const Home& home) {
        return from.isTemporary() && from.reg.index == home.index && from.component == home.component;
    };
    while (!moves.empty()) {
        Lanes ready;
        uint16_t index = 0xFFFF;
        for (size_t i = 0; i < moves.size();) {
            const Home home = moves[i].first;
            const bool blocked = std::ranges::any_of(
                moves, [&](const auto& other) { return &other != &moves[i] && reads(other.second, home); });
            if (blocked || ready.count == 4 || (index != 0xFFFF && index != home.index)) {
                ++i;
                continue;
            }
            index = home.index;
            ready.add({home.component, {moves[i].second}});
            moves.erase(moves.begin() + static_cast<ptrdiff_t>(i));
        }
        if (ready.count == 0) {  // they wait for each other
            ready.add({0, {moves[0].second}});
            moveAside(ready, 0);
            moves[0].second = ready.items[0].operands[0];
            continue;
        }
        // Lanes that were ready one after the other may still read each other's places: one piece at a time.
        Lanes pieces[4];
        const int parts = split(ready, 1, pieces);
        if (parts > 1 && overwrites(pieces, parts, 1, index)) {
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
        emit(Opcode::texkill, {.reg = vectorOf(kill, Need::Whole).reg});
    }
    const bool whole = profile_.isPixel() && profile_.major < 3;
    for (size_t i = 0; i < code_.outputs.size(); ++i) {
        const Port& port = code_.outputs[i];
        if (whole) {
            const bool depth = port.usage == D3DDECLUSAGE_DEPTH;
            const Ref all = depth ? graph_.vector(port.parts[0], Graph::undefined, Graph::undefined, Graph::undefined)
                                  : graph_.vector(port.parts[0], port.parts[1], port.parts[2], port.parts[3]);
            until_.resize(graph_.nodes().size(), position_);
            const Operand first = operandOf(port.parts[0]);
            const bool ready = depth && first.isTemporary() && !first.negate && !first.absolute;
            Source source = ready ? single(port.parts[0]) : vectorOf(all, Need::Whole);
            if (depth && !ready) source.swizzle = makeSwizzle(0, 0, 0, 0);
            emit(Opcode::mov, {.reg = outputs_[i]}).sources[0] = source;
            continue;
        }
        Lanes lanes;
        for (uint8_t k = 0; k < port.size; ++k) {
            if (port.parts[k] < 2 || sole_[indexOf(port.parts[k])]) continue;
            lanes.add({k, {operandOf(port.parts[k])}});
        }
        if (lanes.count) emitLanes(Opcode::mov, {.reg = outputs_[i]}, lanes, 1);
    }
}

}  // namespace shader::hlsl

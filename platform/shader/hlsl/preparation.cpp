/*
 * Turns the selected nodes of the graph into tables: registers for constants, samplers, inputs and
 * outputs, a list of steps, how long numbers are needed, and where they should stand in a
 * register. Nodes that selection_ doesn't use ask for no register. declareOutputs notes in sole_
 * which numbers could go straight into an output, arrange fills steps_, order_ and ends_, and
 * keepTogether then clears sole_ where a step is mixed. measureLives and makeWishes both walk the
 * finished steps and count positions from 1; measureLives also needs ends_ and the cleared sole_.
 */
#include <algorithm>
#include <bit>
#include <span>
#include <string>

#include "shader/assemblywords.h"
#include "shader/hlsl/generation.h"

// The part of the generation that comes before the first instruction: registers for what the shader reads and writes,
// the order of the steps, and which numbers should stand beside each other.
namespace shader::hlsl {

// What the shader reads and writes

void Generation::takeConstants() {
    // places_ is indexed by the same number as code_.constants. declareSamplers writes into it too
    // and doesn't size it, so this has to come first.
    places_.resize(code_.constants.size());
    std::vector<uint32_t> used(code_.constants.size());  // registers, as far as the code reads them
    const std::vector<Node>& nodes = graph_.nodes();
    for (uint32_t i = 0; i < nodes.size(); ++i) {
        if (!selection_.isUsed(i) || (nodes[i].op != Op::Uniform && nodes[i].op != Op::UniformAt)) continue;
        // d counts components, four to a register, and the farthest one read decides: reading
        // components 2 and 9 gives 9 / 4 + 1 = 3 registers. A constant that nobody reads stays at
        // 0 and gets no place below.
        used[nodes[i].data] = std::max(used[nodes[i].data], nodes[i].d / 4 + 1);
        if (nodes[i].op == Op::UniformAt && !std::ranges::count(allAddresses_, nodes[i].a)) {
            allAddresses_.push_back(nodes[i].a);
        }
    }
    // Constants with a register of their own go first. If the others were placed before them, an
    // automatic choice could land on a register that a later declaration insists on.
    for (const bool explicitly : {true, false}) {
        for (const uint32_t constant : code_.declared) {
            const Variable& variable = *code_.constants[constant];
            if (!used[constant] || (variable.registerIndex >= 0) != explicitly) continue;
            // Arrays keep their length: who fills them counts on it.
            const uint32_t count =
                variable.type->isNumeric() ? used[constant] : Lowering::registerCount(variable.type, variable.rowMajor);
            places_[constant] = {constants_.take(variable.registerIndex, count), count};
            if (places_[constant].first < 0) messages_.error(variable.place, "another constant has this register");
        }
    }
    checkConstants();
}

// With validate_ set, the profile's own number of constants is the limit, otherwise mostRegisters.
// Temporaries are held to mostRegisters in both cases.
void Generation::checkConstants() {
    constexpr int mostRegisters = 2048;  // that tokens have numbers for
    if (constants_.count() > (validate_ ? profile_.constants : mostRegisters)) {
        messages_.limit("the constants take " + std::to_string(constants_.count()) + " registers, " +
                        std::string(profile_.name) + " has " + std::to_string(profile_.constants));
    }
    if (temporaries_.count() > mostRegisters) messages_.limit("the shader is far too long");
}

// Works in two rounds. The reads in the graph first tell how many registers a sampler needs and of
// which shape; then the registers are handed out, fixed ones before automatic ones, with one
// declaration for each register.
void Generation::declareSamplers() {
    const std::vector<Node>& nodes = graph_.nodes();
    for (uint32_t i = 0; i < nodes.size(); ++i) {
        if (!selection_.isUsed(i) || nodes[i].op != Op::Texture) continue;
        Place& place = places_[nodes[i].data];
        const Reading reading = readingOf(nodes[i]);
        // count is still 0 at the first read of a sampler, so shapes are compared from the second
        // read on.
        if (place.count && place.shape != reading.shape) {
            messages_.error(code_.constants[nodes[i].data]->place, "this sampler is read as two kinds of texture");
        }
        // The highest element read decides, because the elements stay in a row: reading element 2
        // alone still takes 3 registers.
        place.count = std::max(place.count, reading.sampler + 1u);
        place.shape = reading.shape;
    }
    // One bit for each register that is given away.
    uint32_t taken = 0;
    uint32_t next = 0;
    for (const bool explicitly : {true, false}) {
        for (const uint32_t constant : code_.declared) {
            const Variable& variable = *code_.constants[constant];
            Place& place = places_[constant];
            if (!variable.type->isSamplers() || !place.count || (variable.registerIndex >= 0) != explicitly) continue;
            // The lowest count bits, 0b111 for three samplers. Shifting a 32-bit number by 32 is
            // undefined, so from 32 on the full mask is used directly.
            const uint32_t registers = place.count < 32 ? (1u << place.count) - 1 : UINT32_MAX;
            // Looks for a gap that is wide enough. With register 1 fixed (taken is 0b10) and an
            // array of two (registers is 0b11), the places 0 and 1 both touch register 1, so the
            // array starts at 2.
            if (!explicitly) {
                while (next < 32 && taken & registers << next) ++next;
            }
            const uint32_t index = explicitly ? static_cast<uint32_t>(variable.registerIndex) : next;
            if (index + place.count > profile_.samplers) {
                messages_.limit(profile_.samplers ? "the shader has more samplers than " + std::string(profile_.name)
                                                  : std::string(profile_.name) + " can't read textures");
            }
            if (taken & registers << index) messages_.error(variable.place, "another sampler has this register");
            taken |= registers << index;
            place.first = static_cast<int>(index);
            for (uint32_t i = 0; i < place.count; ++i) {
                Instruction& declaration = declarations_.emplace_back();
                declaration.opcode = Opcode::dcl;
                declaration.destination.reg = {RegisterKind::sampler, static_cast<uint16_t>(index + i)};
                declaration.declaration.texture = static_cast<TextureKind>(place.shape);
            }
        }
    }
}

// A declaration has four bits for it. Code that only asks what a shader reads may go on in the four after them.
void Generation::checkUsageIndex(uint8_t index) {
    if (index > 15 && validate_) messages_.limit("semantics are numbered from 0 to 15");
}

// inputs_ runs parallel to code_.inputs; an input of which no component is read gets no
// declaration, and its entry stays as resize made it. Pixel shaders below 3.0 take the register
// number from the semantic's index, the other profiles count up through next.
void Generation::declareInputs() {
    std::vector<uint8_t> masks(code_.inputs.size());
    bool face = false;
    const std::vector<Node>& nodes = graph_.nodes();
    for (uint32_t i = 0; i < nodes.size(); ++i) {
        if (!selection_.isUsed(i)) continue;
        // data is the input's number times four plus the component: 6 is component 2 of input 1,
        // so masks[1] gets the bit 0b0100.
        if (nodes[i].op == Op::Input) masks[nodes[i].data / 4] |= static_cast<uint8_t>(1 << nodes[i].data % 4);
        face = face || nodes[i].op == Op::Face;
    }
    const bool old = profile_.stage == Stage::pixel && profile_.major < 3;
    inputs_.resize(code_.inputs.size());
    uint16_t next = 0;
    int coordinates = 0, colors = 0;
    const auto declare = [&](Register reg, uint8_t mask, uint8_t usage, uint8_t index) {
        checkUsageIndex(index);
        Instruction& declaration = declarations_.emplace_back();
        declaration.opcode = Opcode::dcl;
        declaration.destination.reg = reg;
        declaration.destination.mask = mask;
        declaration.declaration = {usage, index, TextureKind::none};
    };
    for (size_t i = 0; i < inputs_.size(); ++i) {
        const Port& port = code_.inputs[i];
        if (!masks[i]) continue;
        // The position has a register of its own and so doesn't use up one of those counted by
        // next.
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
            // COLOR1 becomes input register 1 and TEXCOORD3 texture register 3. What is held
            // against the profile is therefore the largest index plus one, not the number of
            // inputs.
            inputs_[i] = {color ? RegisterKind::input : RegisterKind::texture, port.index};
            int& largest = color ? colors : coordinates;
            largest = std::max(largest, port.index + 1);
            // Fills the mask from x up to the highest component read: y alone is 0b0010, its
            // bit_width is 2, and the declared mask is 0b0011.
            const uint8_t upTo = static_cast<uint8_t>((1 << std::bit_width(masks[i])) - 1);
            declare(inputs_[i], upTo, 0, 0);
        }
    }
    if (face) {
        if (profile_.stage != Stage::pixel || old) messages_.limit("VFACE needs ps_3_0");
        declare({RegisterKind::misc, vFace}, maskAll, 0, 0);
    }
    // The declarations are complete here. Without validate_ just the comparison with the profile's
    // limits is left out.
    if (!validate_) return;
    if (next > profile_.inputs || coordinates > profile_.inputs || (old && colors > profile_.colorInputs)) {
        messages_.limit("the shader reads more inputs than " + std::string(profile_.name) + " has");
    }
}

// Picks a register for each output, declares it for vs_3_0, and marks the numbers that can be
// computed in place. outputs_ gets one entry per output, undefined ones included, so that it can
// share its index with code_.outputs.
void Generation::declareOutputs() {
    const bool sharesOne = profile_.model == Model::vs30;
    uint16_t next = 0;
    for (uint32_t i = 0; i < code_.outputs.size(); ++i) {
        Port& port = code_.outputs[i];
        uint8_t mask = 0;
        for (uint32_t k = 0; k < port.size; ++k) {
            if (Graph::isDefined(port.parts[k])) mask |= static_cast<uint8_t>(1 << k);
        }
        std::optional<Register> reg;
        // vs_3_0 takes any semantic and counts up. The other profiles accept just the semantics
        // they have a matching register for, and reg stays empty for the rest.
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
        // reg is dereferenced right after this, so limit must not return from here.
        if (!reg) {
            messages_.limit(std::string(profile_.name) + " has no output with the semantic '" +
                            std::string(usageNames[port.usage]) + std::to_string(port.index) + "'");
        }
        outputs_.push_back(*reg);
        if (sharesOne && mask) {
            checkUsageIndex(port.index);
            Instruction& declaration = declarations_.emplace_back();
            declaration.opcode = Opcode::dcl;
            declaration.destination.reg = *reg;
            declaration.destination.mask = mask;
            declaration.declaration = {port.usage, port.index, TextureKind::none};
        }
        // What nobody else reads is computed right into the output.
        for (uint32_t k = 0; !profile_.writesWholeOutputs() && k < port.size; ++k) {
            const Ref part = port.parts[k];
            const uint32_t number = indexOf(part);
            const Op op = graph_[part].op;
            // An output holds the number with the sign it was computed with. Writing it directly
            // works when the output wants that same sign: a negated read of a flipped number, or a
            // plain read of one that isn't flipped.
            const bool sameSign = isNegated(part) == selection_.isFlipped(number);
            uint32_t readers = 0;
            // One number may fill several components of the same output. If x and y both read it,
            // readers is 2, and it qualifies when its uses are 2 as well. A third use elsewhere
            // would have to read it back from the output.
            for (uint32_t other = 0; other < port.size; ++other) readers += port.parts[other] == part;
            if (op < Op::Move || op == Op::Part || isFree(op) || op == Op::Texture || !sameSign) continue;
            if (op == Op::Sine || op == Op::Cosine || op == Op::Light || graph_[part].loop) continue;
            if (op == Op::Fraction && profile_.model == Model::vs11) continue;
            // The output's index is stored plus one, because 0 means that the number goes directly
            // to no output.
            if (selection_.uses(number) == readers) sole_[number] = i + 1;
        }
    }
    if (validate_ && next > profile_.outputs) {
        messages_.limit("the shader writes more outputs than " + std::string(profile_.name) + " has");
    }
}

// The order of the steps

void Generation::arrange() {
    // Sorts the teams of each loop by time and then lets arrangeLoop walk the loops from the
    // outermost inwards. Time and team share one 64-bit key, time on top: time 5 and team 3 give 5
    // << 32 | 3, so teams of the same time stand in the order of their indices. Teams of size 0
    // get no step.
    std::vector<std::vector<uint64_t>> teams(graph_.loops.size());
    for (uint32_t i = 0; i < packing_.teams().size(); ++i) {
        const Packing::Team& team = packing_.teams()[i];
        if (packing_.sizeOf(i)) teams[team.loop].push_back(static_cast<uint64_t>(team.time) << 32 | i);
    }
    for (std::vector<uint64_t>& row : teams) std::ranges::sort(row);
    ends_.resize(graph_.loops.size());
    arrangeLoop(0, teams);
}

// Merges three things by time: the loop's own teams, its exit test, and the loops inside it, for
// which it calls itself. The search for those starts at loop + 1, so a loop must have a larger
// index than its parent.
void Generation::arrangeLoop(uint32_t loop, const std::vector<std::vector<uint64_t>>& teams) {
    // The outermost level has no test to put out, and neither has a loop whose stop is falsehood.
    bool tested = loop == 0 || graph_.loops[loop].stop == Graph::falsehood;
    uint32_t inner = loop + 1;
    const auto before = [&](uint32_t time) {
        if (!tested && time > graph_.loops[loop].test) {
            steps_.push_back({Step::Kind::Test, loop, 0});
            tested = true;
        }
        // inner lives outside the lambda, so each call goes on where the last one stopped, and no
        // loop is entered twice.
        for (; inner < graph_.loops.size(); ++inner) {
            if (graph_.loops[inner].parent != loop) continue;
            // This loop isn't over before the given time and has to wait. Returning leaves inner
            // on it for the next call.
            if (graph_.loops[inner].last >= time) return;
            if (!selection_.isLoopUsed(inner)) continue;
            steps_.push_back({Step::Kind::Enter, inner, 0});
            arrangeLoop(inner, teams);
            steps_.push_back({Step::Kind::Leave, inner, 0});
            // The number of steps after the Leave is also the position of that Leave in
            // measureLives, which counts from 1. extend uses it as the end of the loop.
            ends_[inner] = static_cast<uint32_t>(steps_.size());
        }
    };
    for (const uint64_t entry : teams[loop]) {
        before(static_cast<uint32_t>(entry >> 32));
        Step step{Step::Kind::Numbers, static_cast<uint32_t>(order_.size()), 0};
        // The cast drops the time from the key and leaves the team's index.
        for (const uint32_t member : packing_.teams()[static_cast<uint32_t>(entry)].members) {
            if (member == Packing::none || !selection_.isUsed(member)) continue;
            order_.push_back(member);
            ++step.count;
        }
        steps_.push_back(step);
    }
    // No team follows that would bring them out, so a test or inner loops later than the last team
    // are added here.
    before(UINT32_MAX);
}

// An output is written directly only by a whole step: a part of one would cost a second instruction.
void Generation::keepTogether() {
    // Needs sole_ from declareOutputs and the steps from arrange, and must come before
    // measureLives, which skips the output's read for numbers still in sole_. Reading numbers[0]
    // relies on a step of this kind having at least one member.
    for (const Step& step : steps_) {
        if (step.kind != Step::Kind::Numbers) continue;
        const auto numbers = std::span(order_).subspan(step.first, step.count);
        const uint32_t output = sole_[numbers[0]];
        // If x and y go to output 0 (both have 1) and z of the same step goes to none (0), they
        // differ, and all three are set to 0.
        if (std::ranges::all_of(numbers, [&](uint32_t number) { return sole_[number] == output; })) continue;
        for (const uint32_t number : numbers) sole_[number] = 0;
    }
}

// Until when each number is needed. What a loop reads from outside must last for all its turns.
void Generation::extend(Ref ref, uint32_t position, uint32_t loop) {
    // For each loop between the reader and the number's own loop, the position is raised to that
    // loop's end. A number from loop 0, read at position 5 in loop 2 within loop 1, with ends at 9
    // and 14, lasts until 14, because the next turn reads it again.
    const uint32_t number = indexOf(ref);
    const Node& node = graph_.nodes()[number];
    for (uint32_t at = loop; at != node.loop && at != 0; at = graph_.loops[at].parent) {
        position = std::max(position, ends_[at]);
    }
    until_[number] = std::max(until_[number], position);
    // An Exit stands for a carried value, so the carried value has to last as long as the Exit is
    // read.
    if (node.op == Op::Exit) carriedUntil_[node.data] = std::max(carriedUntil_[node.data], position);
    // The operand of these is needed for as long as they are read themselves, so the same read is
    // counted for it too, and for a Vector it is counted for its four parts.
    if (node.op == Op::UniformAt || isFree(node.op)) extend(node.a, position, loop);
    if (node.op == Op::Vector) {
        for (const Ref part : {node.a, node.b, node.c, node.d}) extend(part, position, loop);
    }
}

// Goes through the steps in order and calls extend for what they read. position is the step's
// index plus one, the same count that ends_ uses.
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
            // Such a step has the loop's index in first and no numbers in order_, so the two
            // compared values come from the loop's stop.
            const Node& test = graph_[loop.stop];
            extend(test.a, position, step.first);
            extend(test.b, position, step.first);
            continue;
        }
        for (uint32_t i = 0; i < graph_.carried.size(); ++i) {
            const Graph::Carried& carried = graph_.carried[i];
            if (carried.loop != step.first || !selection_.isUsed(indexOf(carried.inside))) continue;
            if (step.kind == Step::Kind::Enter) {
                // The first value is read once, before the loop begins, so the read belongs to the
                // parent. The next value is read at the end of a turn and belongs to the loop
                // itself.
                extend(carried.first, position, loop.parent);
            } else {
                extend(carried.next, position, step.first);
                // A carried value last read early in a turn is still held to the end of the loop,
                // so that nothing else takes its place between two turns.
                carriedUntil_[i] = std::max(carriedUntil_[i], position);
                // Only with a matching sign is the number, as computed, already the next value.
                // The index is stored plus one, as in sole_.
                if (isNegated(carried.next) == selection_.isFlipped(indexOf(carried.next))) {
                    next_[indexOf(carried.next)] = i + 1;
                }
            }
        }
    }
    // Outputs and kills are read after the last step: with ten steps, at position 11. Numbers in
    // sole_ stand in their output already and needn't last until then.
    ++position;
    for (const Port& port : code_.outputs) {
        for (uint32_t i = 0; i < port.size; ++i) {
            if (!sole_[indexOf(port.parts[i])]) extend(port.parts[i], position, 0);
        }
    }
    for (const Ref kill : code_.kills) extend(kill, position, 0);
}

// Numbers that are read together should stand together. Those that can't do without come first.
void Generation::makeWishes() {
    // The order of the parts below is their priority, since wish leaves a number where it is once
    // it has a group: first the places fixed by ordering_, then outputs, kills, texture
    // coordinates, light and dot products, and last the operands of shared steps.
    const std::vector<Node>& nodes = graph_.nodes();
    std::vector<uint32_t> positions(nodes.size());
    uint32_t position = 0;
    for (const Step& step : steps_) {
        ++position;
        // Steps that enter, test or leave a loop have a count of 0 and just move the position on.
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
            // Collects the components in which the same number stands: for a, b, a, a the mask of
            // a is 0b1101. mask & (mask - 1) is zero for a single bit, so b gets no entry.
            for (int k = 0; k < count; ++k) mask |= static_cast<uint8_t>((parts[k] == parts[i]) << k);
            if (mask & (mask - 1) && isComputed(indexOf(parts[i]))) spread_[indexOf(parts[i])] = mask;
        }
    };
    std::vector<uint32_t> neighbourhoods;  // the group of each
    for (const uint32_t number : order_) {
        const uint32_t neighbourhood = ordering_.neighbourhoodOf(packing_.teamOf(number));
        if (neighbourhood == Packing::none) continue;
        if (neighbourhood >= neighbourhoods.size()) neighbourhoods.resize(neighbourhood + 1, none);
        // The group is opened by the first number of a neighbourhood; the later ones find its
        // index here and join it.
        if (neighbourhoods[neighbourhood] == none) {
            neighbourhoods[neighbourhood] = static_cast<uint32_t>(groups_.size());
            groups_.emplace_back();
        }
        wishes_[number] = {neighbourhoods[neighbourhood], packing_.componentOf(number)};
    }
    const bool whole = profile_.writesWholeOutputs();
    for (const Port& port : code_.outputs) {
        if (whole) spread(port.parts, static_cast<int>(port.size));
        // An output written as a whole is read after the last step, with its constants in place by
        // then. Position 0 tells wish to leave constants out.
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
        // Operands are laid out by the component of the result they belong to. For x = a * b and y
        // = c * d the first row is a, c and the second b, d, which wishes for a beside c and b
        // beside d.
        Ref parts[3][4] = {};
        for (uint32_t i = 0; i < step.count; ++i) {
            const Node& node = nodes[order_[step.first + i]];
            const Ref operands[] = {node.a, node.b, node.c};
            for (int k = 0; k < operandCount(node.op); ++k)
                parts[k][packing_.componentOf(order_[step.first + i])] = operands[k];
        }
        for (const auto& operand : parts) wish(operand, 4, 0);
    }
    // Done when no wish can change any more. A group's components stay reserved at least until its
    // last member has been computed.
    for (const uint32_t number : order_) {
        const Wish& wish = wishes_[number];
        if (wish.group == none) continue;
        groups_[wish.group].mask |= static_cast<uint8_t>(1 << wish.component);
        groups_[wish.group].last = std::max(groups_[wish.group].last, positions[number]);
    }
}

// Constants among them are moved there only for the reader at `position`; their places are kept free until then.
void Generation::wish(const Ref* refs, int count, uint32_t position) {
    // Asks for refs[i] to stand in component i of a common group. Numbers that have a place
    // already keep it, even if it is another one.
    const std::vector<Node>& nodes = graph_.nodes();
    uint32_t group = none;
    uint32_t texture = none;
    int members = 0;
    uint8_t constants = 0;
    for (int i = 0; i < count; ++i) {
        const uint32_t number = indexOf(refs[i]);
        const Node& node = nodes[number];
        // A Part that is wanted in the component it has in the texture's result could stay where
        // the read puts it, so the group remembers that read.
        if (node.op == Op::Part && node.data == static_cast<uint32_t>(i)) texture = indexOf(node.a);
        members += isComputed(number) || node.op == Op::Part;
        if (position && Graph::isDefined(refs[i]) && !isComputed(number) && node.op != Op::Part) {
            constants |= static_cast<uint8_t>(1 << i);
        }
        // Join what is there already when the places agree.
        if (wishes_[number].group != none && wishes_[number].component == i) group = wishes_[number].group;
    }
    // A number alone gains nothing from a group. With constants one is enough, as room beside it
    // must be kept: for a number in x and a constant in y at position 7, constants is 0b0010 and
    // the group lasts at least until 7.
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

}  // namespace shader::hlsl

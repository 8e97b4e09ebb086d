/*
 * Turns numbers of the graph into instructions with real registers. findTarget chooses where
 * results go, lanesOf pairs each written component with its operands, emitLanes splits them into
 * what single instructions can do, and settle records the new homes that operandOf reads later. On
 * the way operands may be copied to temporaries, literals put into constants and addresses loaded,
 * and these extra instructions have to come before the one that needs them. The methods share
 * position_, until_ and temporaries_, which together decide whether a component may be
 * overwritten.
 */
#include <algorithm>
#include <bit>
#include <string>

#include "shader/hlsl/generation.h"

// The part of the generation that deals with single instructions: where operands stand, and what the profile lets an
// instruction read at once.
namespace shader::hlsl {

// A source has one register, one sign and one absolute flag for all its components, so these must
// agree, while the component may differ: r1.x and r1.y go together, r1.x and -r1.y don't. Literals
// have no register yet and can always be put into a common one.
bool Generation::Operand::sharesRegister(const Operand& other) const {
    if (literal || other.literal) return literal && other.literal;
    return reg == other.reg && address == other.address && negate == other.negate && absolute == other.absolute;
}

// Components 0 and 2 give 1 | 4 = 5.
uint8_t Generation::Lanes::mask() const {
    uint8_t mask = 0;
    for (int i = 0; i < count; ++i) mask |= static_cast<uint8_t>(1 << items[i].component);
    return mask;
}

// The reference is meant to be filled in at once: the next emit may move the instructions in
// memory.
Instruction& Generation::emit(Opcode opcode, const Destination& to) {
    if (program_.instructions.size() > mostInstructions) messages_.limit("the shader is far too long");
    Instruction& instruction = program_.instructions.emplace_back();
    instruction.opcode = opcode;
    instruction.destination = to;
    return instruction;
}

// Registers

Generation::Operand Generation::operandOf(Ref ref) const {
    const uint32_t number = indexOf(ref);
    const Node& node = graph_.nodes()[number];
    // A flipped number stands in its register with the opposite sign, so two reversals cancel out:
    // the negated reading of a flipped number is a plain one.
    const bool negate = isNegated(ref) != selection_.isFlipped(number);
    Operand result;
    result.negate = negate;
    result.number = number;
    switch (node.op) {
        case Op::Undefined: return operandOf(Graph::zero);
        case Op::Literal:
            result.literal = true;
            result.value = graph_.valueOf(ref);
            // The value is asked for with the sign of ref, so a modifier on top would negate it
            // twice.
            result.negate = false;
            return result;
        case Op::Uniform:
        case Op::UniformAt:
            // d counts single components from the start of the uniform. With first 10 and d 6 this
            // is constant register 11, component 2.
            result.reg = {RegisterKind::constant,
                          static_cast<uint16_t>(places_[node.data].first + static_cast<int>(node.d / 4))};
            result.component = static_cast<uint8_t>(node.d % 4);
            result.address = node.a;
            return result;
        case Op::Input:
            result.reg = inputs_[node.data / 4];
            result.component = static_cast<uint8_t>(node.data % 4);
            return result;
        case Op::Face: result.reg = {RegisterKind::misc, vFace}; return result;
        case Op::Absolute:
            // Where the absolute value costs nothing, it is a modifier on the inner operand and
            // has no register of its own. The inner sign is dropped, since |-x| is |x|, and only
            // the outer one stays.
            if (!isFree(Op::Absolute)) break;
            result = operandOf(node.a);
            result.absolute = true;
            result.negate = negate;
            return result;
        default: break;
    }
    // A number carried through a loop has one home for all turns, found by its index among the
    // carried ones and not by its node.
    const Home home = node.op == Op::Phi || node.op == Op::Exit ? carriedHomes_[node.data] : homes_[number];
    result.reg = {RegisterKind::temp, home.index};
    result.component = home.component;
    return result;
}

// Tries the places in order of what they save: the output itself, the register of a carried
// number, all components where one number is wanted, and last a temporary that suits the group and
// the packing. Nothing is held for the numbers here; settle does that. With several numbers in a
// temporary, the mask names only the first one's component, and emitPiece sets the full mask from
// the lanes.
Generation::Target Generation::findTarget(const uint32_t* numbers, int count, bool reuse) {
    Target target;
    // sole_ holds the output's index plus one, so 0 means that the number goes to a register
    // first.
    if (sole_[numbers[0]]) {
        target.output = sole_[numbers[0]];
        target.to.reg = outputs_[target.output - 1];
        target.to.mask = 0;
        const Port& port = code_.outputs[target.output - 1];
        for (uint32_t k = 0; k < port.size; ++k) {
            // An output can take the same number more than once: parts n, m, n, m give the mask 5
            // for n.
            if (indexOf(port.parts[k]) == numbers[0]) target.to.mask |= static_cast<uint8_t>(1 << k);
        }
        return target;
    }
    target.to.reg.kind = RegisterKind::temp;
    // What a loop carries on goes right where the old value is, when that has been read for the last time.
    bool follows = true;
    for (int i = 0; i < count; ++i) {
        const uint32_t value = next_[numbers[i]];
        const uint32_t inside = value ? indexOf(graph_.carried[value - 1].inside) : 0;
        // One instruction writes one register, so all the numbers must be carried to the same one,
        // in the loop they are computed in. The old value must have had its last reading before
        // this position, or at it if the instruction may write over what it reads. The first round
        // fails when numbers[0] isn't carried, so next_[numbers[0]] - 1 is never used with 0.
        follows = follows && value && (until_[inside] < position_ || (reuse && until_[inside] == position_)) &&
                  graph_.nodes()[numbers[i]].loop == graph_.carried[value - 1].loop &&
                  carriedHomes_[value - 1].index == carriedHomes_[next_[numbers[0]] - 1].index;
    }
    if (follows) {
        for (int i = 0; i < count; ++i) target.components[i] = carriedHomes_[next_[numbers[i]] - 1].component;
        target.to.reg.index = carriedHomes_[next_[numbers[0]] - 1].index;
        target.to.mask = static_cast<uint8_t>(1 << target.components[0]);
        return target;
    }
    // A number that is read in several places of one vector is written to all of them.
    if (count == 1 && spread_[numbers[0]]) {
        uint8_t wanted[4];
        int places = 0;
        for (uint8_t i = 0; i < 4; ++i) {
            if (spread_[numbers[0]] & 1 << i) wanted[places++] = i;
        }
        // The components are fixed here, since readers expect the copies exactly there. A spread
        // of binary 0101 asks for components 0 and 2 of one register.
        const TemporaryFile::Spot spot = temporaries_.find(wanted, places, position_, reuse, false);
        target.to.reg.index = spot.index;
        target.to.mask = spread_[numbers[0]];
        std::copy_n(wanted, 4, target.components);
        return target;
    }
    const uint32_t group = wishes_[numbers[0]].group;
    int preferred = -1;
    if (group != none) {
        const Group& wish = groups_[group];
        // A group that already has a register keeps to it. Before that, the home of the number in
        // texture is the best guess, if it has one.
        preferred = wish.index;
        if (preferred < 0 && wish.texture != none && homes_[wish.texture].isKnown()) {
            preferred = homes_[wish.texture].index;
        }
    }
    uint8_t wanted[4];
    unsigned taken = 0;
    for (int i = 0; i < count; ++i) {
        const Wish& wish = wishes_[numbers[i]];
        // With few swizzles, those who share an instruction must stay where it can read for them.
        const bool free = group != none && wish.group == group && (count == 1 || profile_.anySwizzle);
        wanted[i] = free ? wish.component : packing_.componentOf(numbers[i]);
        // Two numbers may want the same component, and the later one gets the lowest that is left.
        // With 0, 1 and 3 taken, taken is binary 1011 and countr_one gives 2. With at most four
        // numbers the result stays below 4.
        if (taken & 1u << wanted[i]) wanted[i] = static_cast<uint8_t>(std::countr_one(taken));
        taken |= 1u << wanted[i];
    }
    const bool movable = count == 1 || profile_.anySwizzle;
    if (group != none && preferred < 0 && thrift_ == Thrift::None && groups_[group].last > position_) {
        // The first of several that come one after the other looks for a place where all have room.
        uint8_t all[4];
        int members = 0;
        for (uint8_t i = 0; i < 4; ++i) {
            if ((groups_[group].mask | taken) & 1u << i) all[members++] = i;
        }
        const TemporaryFile::Spot spot = temporaries_.find(all, members, position_, reuse, false);
        // The reservation carries group + 1, as 0 stands for no group. Members pass the same
        // number to find and get in, while others are kept out until the group's last position.
        for (int i = 0; i < members; ++i) temporaries_.reserve(spot.index, all[i], group + 1, groups_[group].last);
        preferred = spot.index;
    }
    const TemporaryFile::Spot spot =
        temporaries_.find(wanted, count, position_, reuse, movable, preferred, group == none ? 0 : group + 1);
    target.to.reg.index = spot.index;
    std::copy_n(spot.components, 4, target.components);
    target.to.mask = static_cast<uint8_t>(1 << target.components[0]);
    return target;
}

// Makes a choice of findTarget binding. It has to run before operandOf is asked for these numbers,
// and it must see the position at which they are written. Outputs are left out, as they have no
// temporary to hold.
void Generation::settle(const uint32_t* numbers, int count, const Target& target) {
    if (target.output) return;
    for (int i = 0; i < count; ++i) {
        const uint32_t number = numbers[i];
        homes_[number] = {target.to.reg.index, target.components[i]};
        // From here on spread_ names only the copies that were really written, and vectorOf relies
        // on that when it reads one in place. Numbers that share an instruction have no copies.
        spread_[number] &= count == 1 ? target.to.mask : 0;
        for (uint8_t component = 0; component < 4; ++component) {
            if (component != target.components[i] && !(spread_[number] & target.to.mask & 1 << component)) continue;
            // A number that is never read later is still held at its own position, because the
            // instruction writes there all the same.
            temporaries_.hold(target.to.reg.index, component, std::max(position_, until_[number]));
        }
        const Wish& wish = wishes_[number];
        // The first member that got the component it wished for fixes the register for the rest of
        // the group. One that had to move aside would draw the others to a place that doesn't suit
        // them.
        if (wish.group != none && groups_[wish.group].index < 0 && wish.component == target.components[i]) {
            groups_[wish.group].index = target.to.reg.index;
        }
    }
}

// Those that stand beside the wanted address come along: one instruction loads all four.
void Generation::loadAddress(Register& reg, Ref address) {
    reg.relative = Register::Relative::address;
    // addresses_ is indexed by the component of the address register, so the place of an entry is
    // also the component to read.
    auto known = std::ranges::find(addresses_, address);
    if (known == std::end(addresses_)) {
        const bool old = profile_.model == Model::vs11;  // only a0.x, and no instruction of its own
        const Operand from = operandOf(address);
        Lanes lanes;
        lanes.add({old || !from.isTemporary() ? uint8_t(0) : from.component, {from}});
        // Entered before the search for companions, so that the address counts as loaded and isn't
        // added a second time. An older address in this component is forgotten, and would be
        // loaded again when it is next needed.
        addresses_[lanes.items[0].component] = address;
        for (const Ref other : allAddresses_) {
            if (old || !from.isTemporary() || lanes.count == 4 || std::ranges::count(addresses_, other)) continue;
            // A computed number without a home hasn't been written yet, so operandOf would give a
            // place that means nothing.
            if (isComputed(indexOf(other)) && !homes_[indexOf(other)].isKnown()) continue;
            const Operand beside = operandOf(other);
            // Companions must come from the same register with the same sign, keep their component
            // and still be read at this position or later. If the address is in r2.x and another
            // one in r2.z, one instruction loads both.
            if (!beside.sharesRegister(from) || lanes.mask() & 1 << beside.component ||
                until_[indexOf(other)] < position_) {
                continue;
            }
            lanes.add({beside.component, {beside}});
            addresses_[beside.component] = other;
        }
        emitLanes(old ? Opcode::mov : Opcode::mova, {.reg = {RegisterKind::address, 0}}, lanes, 1);
        known = std::ranges::find(addresses_, address);
    }
    reg.component = static_cast<uint8_t>(known - addresses_);
}

// Instructions that work on each component by itself

Generation::Lanes Generation::lanesOf(const uint32_t* numbers, int count, const Target& target) {
    Lanes lanes;
    const auto add = [&](uint32_t number, uint8_t component) {
        const Node& node = graph_.nodes()[number];
        const Ref refs[] = {node.a, node.b, node.c};
        Lane lane{component, {}};
        for (int i = 0; i < operandCount(node.op); ++i) lane.operands[i] = operandOf(refs[i]);
        lanes.add(lane);
    };
    if (!target.output) {
        if (count == 1) {
            for (uint8_t i = 0; i < 4; ++i) {
                if (target.to.mask & 1 << i) add(numbers[0], i);
            }
            return lanes;
        }
        for (int i = 0; i < count; ++i) add(numbers[i], target.components[i]);
        return lanes;
    }
    const Port& port = code_.outputs[target.output - 1];
    for (uint8_t k = 0; k < port.size; ++k) {
        const uint32_t number = indexOf(port.parts[k]);
        if (std::find(numbers, numbers + count, number) != numbers + count) add(number, k);
    }
    return lanes;
}

// Into groups that one instruction can do: each operand comes from one register, with a swizzle that there is.
int Generation::split(const Lanes& lanes, int operands, Lanes* pieces) const {
    int count = 0;
    bool done[4] = {};
    for (int i = 0; i < lanes.count; ++i) {
        if (done[i]) continue;
        Lanes& piece = pieces[count++];
        piece = {};
        piece.add(lanes.items[i]);
        for (int k = i + 1; k < lanes.count; ++k) {
            if (done[k]) continue;
            const Lane& lane = lanes.items[k];
            bool fits = true;
            for (int operand = 0; fits && operand < operands; ++operand) {
                fits = lane.operands[operand].sharesRegister(piece.items[0].operands[operand]);
                if (!fits || profile_.anySwizzle || lane.operands[operand].literal) continue;
                uint8_t to[4], from[4];
                // A swizzle that suits each lane alone may not exist for them together, so the
                // whole piece is tried with the new lane. Literals skip this, because their values
                // can be placed to match the components written.
                Lanes both = piece;
                both.add(lane);
                for (int part = 0; part < both.count; ++part) {
                    to[part] = both.items[part].component;
                    from[part] = both.items[part].operands[operand].component;
                }
                fits = findSwizzle(to, from, both.count, false).has_value();
            }
            if (!fits) continue;
            piece.add(lane);
            done[k] = true;
        }
    }
    return count;
}

// Whether the operand, or the address that it is found by, stands in one of these components.
bool Generation::reads(const Operand& operand, uint16_t index, unsigned mask) const {
    // Only uniforms carry an address, and they are constants themselves, so for them the address
    // is the one thing that can stand in a temporary.
    const Operand from = operand.address ? operandOf(operand.address) : operand;
    return from.isTemporary() && from.reg.index == index && mask & 1u << from.component;
}

// Whether a piece writes what a later one still wants to read.
bool Generation::overwrites(const Lanes* pieces, int count, int operands, uint16_t index) const {
    for (int later = 1; later < count; ++later) {
        uint8_t written = 0;
        for (int i = 0; i < later; ++i) written |= pieces[i].mask();
        for (int i = 0; i < pieces[later].count; ++i) {
            for (int operand = 0; operand < operands; ++operand) {
                if (reads(pieces[later].items[i].operands[operand], index, written)) return true;
            }
        }
    }
    return false;
}

// Doesn't ask overwrites, so whoever calls this with a target that the lanes also read must have
// done so.
void Generation::emitLanes(Opcode opcode, Destination to, const Lanes& lanes, int operands, uint8_t control) {
    Lanes pieces[4];
    const int count = split(lanes, operands, pieces);
    for (int i = 0; i < count; ++i) emitPiece(opcode, to, pieces[i], operands, control);
}

// Changes the lanes it is given: keepPorts may turn operands into temporaries, and that has to be
// settled before literals are counted and sources are built.
void Generation::emitPiece(Opcode opcode, Destination to, Lanes& lanes, int operands, uint8_t control) {
    keepPorts(lanes, operands);
    // All literals in one register, where they fit and any of its components can be read.
    float values[12];
    int count = 0;
    bool joint = true;
    for (int operand = 0; operand < operands; ++operand) {
        const Operand& first = lanes.items[0].operands[operand];
        if (!first.literal) continue;
        for (int i = 0; i < lanes.count; ++i) {
            const float value = lanes.items[i].operands[operand].value;
            // Without free swizzles a register can still be read with one component repeated, so
            // an operand may join only if all its lanes have the same value.
            joint = joint && (profile_.anySwizzle || value == first.value);
            if (std::find(values, values + count, value) == values + count) values[count++] = value;
        }
    }
    // The values 1, 2, 1 in one operand and 0.5 in another are three different ones and fit one
    // register. Above four, or when they can't be joined, -1 makes sourceOf find a place for each
    // operand on its own.
    const int literals = joint && count > 0 && count <= 4 ? constants_.hold(values, count) : -1;
    Source sources[3];
    // The sources come before emit, because sourceOf may emit the loading of an address, which
    // must stand ahead of this instruction.
    for (int operand = 0; operand < operands; ++operand) sources[operand] = sourceOf(lanes, operand, literals);
    to.mask = lanes.mask();
    Instruction& instruction = emit(opcode, to);
    instruction.control = control;
    std::copy_n(sources, operands, instruction.sources.begin());
}

// An instruction can read only so many different constants, and one input of each kind. The others go through a
// temporary register.
void Generation::keepPorts(Lanes& lanes, int operands) {
    for (;;) {
        int constants = 0, last = -1;
        const Operand* seen[3];
        float literals[12];
        int values = 0, literalOperands = 0;
        for (int operand = 0; operand < operands; ++operand) {
            const Operand& from = lanes.items[0].operands[operand];
            if (from.literal) {
                ++literalOperands;
                last = operand;
                for (int i = 0; i < lanes.count; ++i) {
                    const float value = lanes.items[i].operands[operand].value;
                    if (std::find(literals, literals + values, value) == literals + values) literals[values++] = value;
                }
            } else if (from.isConstant()) {
                const bool known = std::any_of(seen, seen + constants, [&](const Operand* other) {
                    // The same constant read twice needs one port, but the same register with
                    // another address is a different constant.
                    return other->reg == from.reg && other->address == from.address;
                });
                if (!known) {
                    seen[constants++] = &from;
                    last = operand;
                }
            } else if (from.reg.kind == RegisterKind::input || from.reg.kind == RegisterKind::texture) {
                for (int other = 0; other < operand; ++other) {
                    const Operand& before = lanes.items[0].operands[other];
                    if (before.literal || before.reg.kind != from.reg.kind || before.reg == from.reg) continue;
                    // Two different inputs of one kind can't be read together, while the same one
                    // twice can. The counts so far are out of date after the move, so everything
                    // starts again.
                    moveAside(lanes, operand);
                    return keepPorts(lanes, operands);
                }
            }
        }
        // Up to four values share one register if it can be read freely. Otherwise each literal
        // operand needs a register of its own.
        const int literalRegisters = values <= 4 && profile_.anySwizzle ? literalOperands > 0 : literalOperands;
        if (constants + literalRegisters <= profile_.constantPorts) return;
        moveAside(lanes, last);
    }
}

// Replaces one operand by a temporary in all lanes. It looks for copies made earlier, then tries
// to copy more of the constant at once, and only then makes a copy for this use.
void Generation::moveAside(Lanes& lanes, int operand) {
    const auto holds = [&](const Operand& from, uint16_t index) {
        return [&, index](const Aside& aside) {
            return aside.home.index == index && aside.from.sharesRegister(from) &&
                   aside.from.component == from.component && aside.from.value == from.value &&
                   aside.version == temporaries_.version(aside.home.index, aside.home.component);
        };
    };
    for (const Aside& first : asides_) {
        Aside* there[4];
        uint8_t to[4], from[4];
        int found = 0;
        for (; found < lanes.count; ++found) {
            const auto known =
                std::ranges::find_if(asides_, holds(lanes.items[found].operands[operand], first.home.index));
            // All lanes must find their copy in the same register, the one that first names,
            // because a source reads only one.
            if (known == asides_.end()) break;
            there[found] = &*known;
            to[found] = lanes.items[found].component;
            from[found] = known->home.component;
        }
        if (found < lanes.count || !findSwizzle(to, from, found, profile_.anySwizzle)) continue;
        for (int i = 0; i < lanes.count; ++i) {
            const Home home = there[i]->home;
            temporaries_.hold(home.index, home.component, position_);
            // The version is taken again after hold, so that the entry still matches and the copy
            // can be used once more. The new operand has no sign or absolute flag, as the copy was
            // made with them applied.
            there[i]->version = temporaries_.version(home.index, home.component);
            lanes.items[i].operands[operand] = {.reg = {RegisterKind::temp, home.index}, .component = home.component};
        }
        return;
    }
    // A success has added entries to asides_, so the second call can find them in the search
    // above.
    if (copyConstant(lanes.items[0].operands[operand])) return moveAside(lanes, operand);
    Lanes moved;
    uint8_t wanted[4];
    for (int i = 0; i < lanes.count; ++i) wanted[i] = lanes.items[i].component;
    const TemporaryFile::Spot spot =
        temporaries_.find(wanted, lanes.count, position_, false, profile_.anySwizzle || lanes.count == 1);
    for (int i = 0; i < lanes.count; ++i) {
        Operand& from = lanes.items[i].operands[operand];
        const Home home{spot.index, spot.components[i]};
        // Others will want it too: it stays as long as there is room for everything.
        const bool stays = thrift_ == Thrift::None && !from.literal && selection_.uses(from.number) > 1;
        // Held before the move is emitted, so that the register isn't given away in between. A
        // literal, or anything while registers are scarce, is kept for this instruction only.
        temporaries_.hold(home.index, home.component, stays ? std::max(position_, until_[from.number]) : position_);
        // The entry takes the original operand, so it must be made before from is replaced below.
        // A temporary isn't remembered, because its register may hold another number later.
        if (!from.isTemporary()) asides_.push_back({from, home, temporaries_.version(home.index, home.component)});
        moved.add({home.component, {from}});
        from = {.reg = {RegisterKind::temp, home.index}, .component = home.component};
    }
    emitLanes(Opcode::mov, {.reg = {RegisterKind::temp, spot.index}}, moved, 1);
}

// Where more of a constant's components will have to go aside, all of them go at once.
bool Generation::copyConstant(const Operand& from) {
    if (thrift_ != Thrift::None || profile_.isPixel() || from.literal || from.negate || from.absolute) return false;
    const std::vector<Node>& nodes = graph_.nodes();
    const Node& node = nodes[from.number];
    if (node.op != Op::Uniform) return false;
    // The list is built at the first need and then kept, which saves a walk through all nodes at
    // each call.
    if (uniforms_.empty()) {
        for (uint32_t i = 0; i < nodes.size(); ++i) {
            if (nodes[i].op == Op::Uniform) uniforms_.push_back(i);
        }
    }
    Lanes whole;
    uint8_t wanted[4];
    for (const uint32_t other : uniforms_) {
        const Node& beside = nodes[other];
        // Each component of a uniform must have just one node in the graph, because there is room
        // for four here.
        if (beside.data != node.data || beside.d / 4 != node.d / 4 || until_[other] < position_) continue;
        wanted[whole.count] = static_cast<uint8_t>(beside.d % 4);
        whole.add({wanted[whole.count], {operandOf(refTo(other))}});
    }
    // A single component gains nothing over the ordinary move, so moveAside does that itself.
    if (whole.count < 2) return false;
    const TemporaryFile::Spot spot = temporaries_.find(wanted, whole.count, position_, false, false);
    for (int i = 0; i < whole.count; ++i) {
        const Operand& part = whole.items[i].operands[0];
        const Home home{spot.index, wanted[i]};
        temporaries_.hold(home.index, home.component, until_[part.number]);
        asides_.push_back({part, home, temporaries_.version(home.index, home.component)});
    }
    emitLanes(Opcode::mov, {.reg = {RegisterKind::temp, spot.index}}, whole, 1);
    return true;
}

// `literals` is a register that holds all numbers of the text that the instruction reads, or below 0.
Source Generation::sourceOf(const Lanes& lanes, int operand, int literals) {
    const Operand& first = lanes.items[0].operands[operand];
    uint8_t to[4], from[4];
    Source source{first.reg};
    for (int i = 0; i < lanes.count; ++i) {
        to[i] = lanes.items[i].component;
        from[i] = lanes.items[i].operands[operand].component;
    }
    if (first.literal) {
        float values[4];
        for (int i = 0; i < lanes.count; ++i) values[i] = lanes.items[i].operands[operand].value;
        if (literals < 0) {
            // Each value is put at the component that it is written to, so the swizzle is straight
            // and exists in every profile.
            literals = constants_.holdAt(values, to, lanes.count);
            std::copy_n(to, lanes.count, from);
        } else {
            for (int i = 0; i < lanes.count; ++i) from[i] = constants_.componentOf(literals, values[i]);
        }
        source.reg = {RegisterKind::constant, static_cast<uint16_t>(literals)};
    } else if (first.reg.kind == RegisterKind::constant && first.address) {
        loadAddress(source.reg, first.address);
    }
    // Some instructions want to be told the one component that they read, and the others don't mind.
    source.swizzle =
        lanes.count == 1 ? makeSwizzle(from[0], from[0], from[0], from[0]) : *findSwizzle(to, from, lanes.count, true);
    source.modifier = first.absolute ? (first.negate ? Modifier::absoluteNegate : Modifier::absolute)
                      : first.negate ? Modifier::negate
                                     : Modifier::none;
    return source;
}

// A number that is read by itself.
Source Generation::single(Ref ref) {
    Lanes lanes;
    lanes.add({0, {operandOf(ref)}});
    const Operand& operand = lanes.items[0].operands[0];
    return sourceOf(lanes, 0, operand.literal ? constants_.hold(&operand.value, 1) : -1);
}

// Vectors that must stand in one register

Source Generation::vectorOf(Ref vector, Need need) {
    vector = withoutSign(vector);  // a sign is the reader's business
    const auto known = std::ranges::find(assembled_, vector, &Assembled::vector);
    if (known != assembled_.end()) return known->source;
    const Node& node = graph_[vector];
    const Ref refs[] = {node.a, node.b, node.c, node.d};
    Lanes parts;
    for (uint8_t i = 0; i < 4; ++i) {
        if (!Graph::isDefined(refs[i])) continue;
        parts.add({i, {operandOf(refs[i])}});
        // When a copy was written at the very component where it is wanted, that one is read,
        // which makes a straight reading more likely.
        if (spread_[indexOf(refs[i])] & 1 << i) parts.items[parts.count - 1].operands[0].component = i;
    }
    // A vector with no defined part still needs a source, so it reads zero.
    if (parts.count == 0) parts.add({0, {operandOf(Graph::zero)}});
    Lanes pieces[4];
    if (split(parts, 1, pieces) == 1) {
        const Operand& first = parts.items[0].operands[0];
        const bool plain = !first.literal && !first.negate && !first.absolute;
        bool straight = true;
        for (int i = 0; i < parts.count; ++i) {
            straight = straight && parts.items[i].component == parts.items[i].operands[0].component;
        }
        const bool old = profile_.major < 3;
        const bool readable =
            first.isTemporary() || first.reg.kind == (old ? RegisterKind::texture : RegisterKind::input);
        // Any takes what one source can express. Coordinates wants no modifier and a register of a
        // readable kind, and before version 3 also each part at its own component. Whole wants a
        // plain temporary with each part in place.
        if (need == Need::Any || (need == Need::Coordinates && plain && readable && (straight || !old)) ||
            (need == Need::Whole && plain && straight && first.isTemporary())) {
            float values[4];
            for (int i = 0; i < parts.count; ++i) values[i] = parts.items[i].operands[0].value;
            const bool hold = first.literal && profile_.anySwizzle;
            return sourceOf(parts, 0, hold ? constants_.hold(values, parts.count) : -1);
        }
    }
    // Held up to the last reading of the vector, so the entry in assembled_ stays usable until
    // then.
    const uint32_t until = std::max(position_, until_[indexOf(vector)]);
    const Source source = assemble(until, parts, need);
    assembled_.push_back({vector, source});
    return source;
}

// What the number's neighbours have reserved around it is free for them.
uint32_t Generation::reservationOf(const Operand& operand) const {
    const Wish& wish = wishes_[operand.number];
    return wish.group == none ? 0 : wish.group + 1;
}

// Completes the register where most parts are, or moves all into one.
Source Generation::assemble(uint32_t until, const Lanes& parts, Need need) {
    const bool movable =
        profile_.anySwizzle && (need == Need::Any || (need == Need::Coordinates && profile_.major >= 3));
    int best = -1, most = 0;
    for (int i = 0; i < parts.count; ++i) {
        const Operand& base = parts.items[i].operands[0];
        // The register is read with one set of modifiers. An absolute one would spoil the parts
        // that are moved in, and a sign is accepted only by readers that take anything.
        if (!base.isTemporary() || base.absolute || (base.negate && need != Need::Any)) continue;
        const uint32_t group = reservationOf(base);
        int there = 0, missing = 0, free = 0;
        bool fits = true;
        for (int k = 0; k < parts.count; ++k) {
            const Lane& part = parts.items[k];
            if (part.operands[0].sharesRegister(base) && (movable || part.operands[0].component == part.component)) {
                ++there;
            } else {
                ++missing;
                fits =
                    fits && (movable || temporaries_.isFree(base.reg.index, part.component, position_, false, group));
            }
        }
        for (int component = 0; component < 4; ++component) {
            free += temporaries_.isFree(base.reg.index, component, position_, false, group);
        }
        // There must be room for everything that is missing, even where the parts may stand in any
        // order. Of two registers with equally many parts in place the first one wins.
        if (!fits || free < missing || there <= most) continue;
        best = i;
        most = there;
    }
    Lanes result, moved;
    uint16_t index = 0;
    if (best < 0) {
        uint8_t wanted[4];
        for (int i = 0; i < parts.count; ++i) wanted[i] = parts.items[i].component;
        const TemporaryFile::Spot spot = temporaries_.find(wanted, parts.count, position_, false, movable);
        index = spot.index;
        for (int i = 0; i < parts.count; ++i) {
            moved.add({spot.components[i], {parts.items[i].operands[0]}});
            result.add(
                {parts.items[i].component, {{.reg = {RegisterKind::temp, index}, .component = spot.components[i]}}});
        }
    } else {
        const Operand base = parts.items[best].operands[0];
        const uint32_t group = reservationOf(base);
        index = base.reg.index;
        unsigned taken = 0;
        for (int k = 0; k < parts.count; ++k) {
            const Lane& part = parts.items[k];
            if (part.operands[0].sharesRegister(base) && (movable || part.operands[0].component == part.component)) {
                result.add(part);
                continue;
            }
            uint8_t component = part.component;
            // Tries the part's own component and then 0 to 3. Component 3 is taken without a test
            // when the others fail, which holds because free was at least missing and so one
            // usable place is left.
            for (uint8_t other = 0; movable && other < 4; ++other) {
                const auto usable = [&](uint8_t place) {
                    return !(taken & 1u << place) && temporaries_.isFree(index, place, position_, false, group);
                };
                if (usable(component)) break;
                component = other;
            }
            taken |= 1u << component;
            // The register is read with one sign for all.
            Operand from = part.operands[0];
            if (from.literal) {
                // When the base is read negated, a part is stored with the opposite sign to cancel
                // that: a literal 2 is written as -2 and read as 2.
                from.value = base.negate ? -from.value : from.value;
            } else {
                from.negate = from.negate != base.negate;
            }
            moved.add({component, {from}});
            Operand there = base;
            there.component = component;
            result.add({part.component, {there}});
        }
    }
    // Must come before emitLanes, which may look for temporaries of its own and could otherwise be
    // given these components.
    for (int i = 0; i < moved.count; ++i) temporaries_.hold(index, moved.items[i].component, until);
    emitLanes(Opcode::mov, {.reg = {RegisterKind::temp, index}}, moved, 1);
    // Literals have been moved into the register by now, so there is none left to find a constant
    // for.
    return sourceOf(result, 0, -1);
}

}  // namespace shader::hlsl

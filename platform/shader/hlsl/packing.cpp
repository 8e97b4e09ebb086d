/*
 * Groups the numbers of a shader into teams, where one instruction computes a team of up to four
 * components. The constructor starts from the bundles of the text, then gather asks for vectors
 * that are read together: imitate rewrites their parts to one kind, and gatherKind brings them
 * into a team that exists (join) or a new one (meet), both through take. Unless thrifty, mergeAll
 * then joins whole teams with equal signatures. Time binds the steps: a team reads what earlier
 * teams made, so firstReader_ must follow whenever a member moves. teamOf_, firstReader_ and
 * components_ run parallel to the graph's nodes and grow with them.
 */
#include "shader/hlsl/packing.h"

#include <algorithm>

#include "shader/hlsl/registers.h"

namespace shader::hlsl {

// Relies on the order of Op, where what comes before Move has no instruction. Part and Test are
// read through their operands, and so is Absolute where the profile has it; such numbers get no
// team, and teamOf_ stays none for them.
bool Packing::isComputed(Op op, const Profile& profile) {
    return op >= Op::Move && op != Op::Part && op != Op::Test && !(op == Op::Absolute && profile.absolute);
}

Packing::Packing(Code& code, Selection& selection, bool thrifty)
    : graph_(code.graph),
      selection_(selection),
      teamOf_(code.graph.nodes().size(), none),
      firstReader_(code.graph.nodes().size(), none),
      components_(code.graph.nodes().size()) {
    // Must come first, since gather and its helpers look up the team and the first reader of each
    // number.
    makeTeams();
    for (Port& port : code.outputs) {
        gather(port.parts, static_cast<int>(port.size), graph_.profile().writesWholeOutputs());
    }
    // Indices of constants are loaded together.
    Ref addresses[4] = {};
    // One register has four components, so up to four different indices are gathered; a fifth
    // stays in the team it has.
    int indexed = 0;
    for (uint32_t i = 0; i < graph_.nodes().size(); ++i) {
        const Node& node = graph_.nodes()[i];
        if (!selection_.isUsed(i) || node.op != Op::UniformAt || indexed == 4) continue;
        if (std::find(addresses, addresses + indexed, node.a) == addresses + indexed) addresses[indexed++] = node.a;
    }
    gather(addresses, indexed, false);
    // Vectors that must stand in one register, then operands that would be nicer there.
    const uint32_t numbers = static_cast<uint32_t>(graph_.nodes().size());
    // The count is taken before the loop, because gather can add nodes. Those are doubles or
    // rewritten arithmetic and no vectors, so they need no visit.
    for (uint32_t i = 0; i < numbers; ++i) {
        if (!selection_.isUsed(i) || graph_.nodes()[i].op != Op::Vector) continue;
        // A copy, because nodes that gather adds can move the whole array. For the same reason the
        // node is looked up again before the new parts are written back.
        const Node vector = graph_.nodes()[i];
        Ref parts[] = {vector.a, vector.b, vector.c, vector.d};
        gather(parts, 4, true);
        Node& changed = graph_.nodes()[i];
        changed.a = parts[0];
        changed.b = parts[1];
        changed.c = parts[2];
        changed.d = parts[3];
    }
    // The size is asked anew in each round, so teams that gather makes on the way have their
    // operands gathered too. Operands go in by component: for a team with x and z, refs[0] and
    // refs[2] are set and the other two stay empty.
    for (uint32_t team = 0; team < teams_.size(); ++team) {
        if (sizeOf(team) < 2) continue;
        for (int operand = 0; operand < 3; ++operand) {
            Ref refs[4] = {};
            for (int i = 0; i < 4; ++i) {
                const uint32_t member = teams_[team].members[i];
                if (member == none) continue;
                const Node& node = graph_.nodes()[member];
                const Ref operands[] = {node.a, node.b, node.c};
                if (operand < operandCount(node.op)) refs[i] = operands[operand];
            }
            // Merely wished for: join and meet give up when canMove refuses a number that would
            // have to move.
            gather(refs, 4, false);
        }
    }
    if (!thrifty) mergeAll();
}

// Takes two passes over the used numbers that have an instruction: the first forms teams bundle by
// bundle, with the bundle as their time, and the second finds out when each operand is first read.
void Packing::makeTeams() {
    const std::vector<Node>& nodes = graph_.nodes();
    std::vector<uint64_t> order;
    for (uint32_t i = 0; i < nodes.size(); ++i) {
        components_[i] = nodes[i].lane;
        if (selection_.isUsed(i) && isComputed(nodes[i].op, graph_.profile())) {
            // Sorts by bundle and then by number: bundle 3 and number 17 give 3 * 2^32 + 17, and
            // the low half gives the number back.
            order.push_back(static_cast<uint64_t>(nodes[i].bundle) << 32 | i);
        }
    }
    std::ranges::sort(order);
    size_t bundle = 0;  // the first team of the bundle at hand
    for (size_t i = 0; i < order.size(); ++i) {
        const uint32_t number = static_cast<uint32_t>(order[i]);
        const Node& node = nodes[number];
        if (i == 0 || order[i] >> 32 != order[i - 1] >> 32) bundle = teams_.size();
        uint32_t team = none;
        // Searches the teams of this bundle, which start at `bundle`. An operation that isn't per
        // component skips the search and gets a team for itself.
        for (size_t k = bundle; isPerComponent(node.op) && k < teams_.size(); ++k) {
            const uint32_t* const members = teams_[k].members;
            // A team has at least one member here. If the first three places are empty, the end of
            // the search points at the fourth, which must then be the one that is set.
            const uint32_t mate = *std::find_if(members, members + 3, [](uint32_t member) { return member != none; });
            const Node& other = nodes[mate];
            // The lane must be free as well: two results of one bundle that both stand in x go to
            // two teams.
            if (other.op != node.op || other.saturated != node.saturated || other.loop != node.loop ||
                members[node.lane] != none) {
                continue;
            }
            team = static_cast<uint32_t>(k);
            break;
        }
        if (team == none) {
            team = static_cast<uint32_t>(teams_.size());
            teams_.push_back({.time = node.bundle, .loop = node.loop});
        }
        put(number, team, node.lane);
    }
    // The entries are in the order of their bundles, so later reports about an operand end at once
    // in noteReader.
    for (const uint64_t entry : order) {
        const Node& node = nodes[static_cast<uint32_t>(entry)];
        const Ref operands[] = {node.a, node.b, node.c, node.d};
        for (int i = 0; i < operandCount(node.op); ++i) noteReader(indexOf(operands[i]), node.bundle);
    }
}

// Lowers the time of the first reader. A number without an instruction is read when its reader
// runs, so the time is handed on to its operands: a Part read at 6 means that its source is read
// at 6. Where an equal or earlier time is known, the walk stops.
void Packing::noteReader(uint32_t number, uint32_t time) {
    if (firstReader_[number] <= time) return;
    firstReader_[number] = time;
    const Node& node = graph_.nodes()[number];
    if (isComputed(node.op, graph_.profile())) return;
    const Ref operands[] = {node.a, node.b, node.c, node.d};
    for (int i = 0; i < operandCount(node.op); ++i) noteReader(indexOf(operands[i]), time);
}

// Members that the selection no longer uses keep their place but don't count, so a team can hold
// entries and still have size 0.
int Packing::sizeOf(uint32_t team) const {
    return static_cast<int>(std::ranges::count_if(
        teams_[team].members, [&](uint32_t member) { return member != none && selection_.isUsed(member); }));
}

// Doesn't clear the place that the number had before. Who moves a number must do that, or it would
// stand in two teams.
void Packing::put(uint32_t number, uint32_t team, uint8_t component) {
    teamOf_[number] = team;
    components_[number] = component;
    teams_[team].members[component] = number;
}

// The time of the last instruction that a number needs before it can be read.
uint32_t Packing::readyAt(Ref ref) const {
    const Node& node = graph_[ref];
    // What a loop hands out is ready when the loop's last instruction has run, whichever
    // instruction made it.
    if (node.op == Op::Exit) return graph_.loops[graph_.carried[node.data].loop].last;
    if (isComputed(node.op, graph_.profile())) return teams_[teamOf_[indexOf(ref)]].time;
    // Numbers with neither an instruction nor operands are ready at 0. With several operands the
    // latest counts: 2 and 5 give 5.
    uint32_t latest = 0;
    const Ref operands[] = {node.a, node.b, node.c, node.d};
    for (int i = 0; i < operandCount(node.op); ++i) latest = std::max(latest, readyAt(operands[i]));
    return latest;
}

// An operand must be ready strictly before `time`, as members of one instruction can't read each
// other's results. At time 0 a number with an operand is refused, since readyAt gives at least 0.
bool Packing::canRunAt(uint32_t number, uint32_t time) const {
    const Node& node = graph_.nodes()[number];
    const Ref operands[] = {node.a, node.b, node.c, node.d};
    for (int i = 0; i < operandCount(node.op); ++i) {
        if (readyAt(operands[i]) >= time) return false;
    }
    return true;
}

// Whether nobody is left behind in the old team, and nobody waits for the number before.
bool Packing::canMove(uint32_t number, uint32_t time) const {
    // A reader at `time` itself is too early as well: with a first reader at 5, a number can move
    // to 4 but not to 5.
    return sizeOf(teamOf_[number]) == 1 && firstReader_[number] > time;
}

// Makes parts of one kind of those that could be: a coordinate that is moved in x alone takes 0 times the step in y.
void Packing::imitate(Ref* places, int count) {
    const Node* model = nullptr;
    int kinds = 0;
    for (int i = 0; i < count; ++i) {
        if (!Graph::isDefined(places[i])) continue;
        const Node& node = graph_[places[i]];
        // If this stays below 2, no part differs from the model in its operation.
        kinds += !model || node.op != model->op;
        const bool usable = node.op == Op::MultiplyAdd || node.op == Op::Add || node.op == Op::Multiply;
        // MultiplyAdd is preferred as the model, since a sum or a single value can be written in
        // its form.
        if (usable && !node.saturated && (!model || node.op == Op::MultiplyAdd)) model = &node;
    }
    if (!model) return;
    Node like = *model;
    const bool known = graph_.isLiteral(like.b);
    if (kinds < 2) {
        // Sums that add here and subtract there are of one kind only as products with 1 and -1.
        bool alike = like.op != Op::Add || known;
        for (int i = 0; i < count && !alike; ++i) {
            if (!Graph::isDefined(places[i])) continue;
            const Node& node = graph_[places[i]];
            if (!readTogether(node.a, like.a) || !readTogether(node.b, like.b)) break;
            alike = i + 1 == count || !Graph::isDefined(places[i + 1]);
        }
        if (alike) return;
    }
    if (!known && like.op == Op::Add && graph_.profile().constantPorts > 1) {
        // Written as a product with 1, so that others can have one with 0.
        const Ref factor = withoutSign(like.b);
        // For example, u + s becomes s * 1 + u: the second operand is the factor, and writeLike
        // puts its sign into the 1 or -1.
        like = {Op::MultiplyAdd, 0, like.lane, false, like.bundle, factor, Graph::one, like.a, 0, 0, like.loop};
    } else if (!known) {
        // The second operand is no literal here, so a part couldn't put its own 0, 1 or -1 in its
        // place.
        return;
    }
    // The first part that can't be written this way ends the attempt. Those before it stay
    // rewritten, with the same values as before.
    for (int i = 0; i < count; ++i) {
        if (Graph::isDefined(places[i]) && graph_[places[i]].op != like.op && !writeLike(like, places[i])) return;
    }
}

// Writes the number at `place` in the model's form and keeps its value: place * 1 for Multiply,
// place + 0 for Add, and for MultiplyAdd either factor * 1 + rest or model.a * 0 + place. The
// operands must be readable together with the model's, or the two couldn't share an instruction.
// On false, `place` is unchanged.
bool Packing::writeLike(const Node& model, Ref& place) {
    const Node from = graph_[place];
    Node node{model.op, 0, 0, false, model.bundle, place, Graph::one, 0, 0, 0, std::max(model.loop, from.loop)};
    if (from.op == Op::Literal || from.op == Op::Vector || from.loop != model.loop) return false;
    switch (model.op) {
        case Op::Multiply:
            if (!readTogether(model.a, place)) return false;
            break;
        case Op::Add:
            if (!readTogether(model.a, place)) return false;
            node.b = Graph::zero;
            break;
        default: {
            // A sum that is saturated or negated as a whole can't be taken apart, since that step
            // would be lost.
            const bool sum =
                from.op == Op::Add && !from.saturated && !isNegated(place) && !selection_.isFlipped(indexOf(place));
            // Both orders of the sum are tried. With a model t * 1 + v, the sum u - s becomes s *
            // -1 + u if s can be read with t, and u with v.
            if (sum && readTogether(model.a, withoutSign(from.a)) && readTogether(model.c, from.b)) {
                node.a = withoutSign(from.a);
                node.b = negatedIf(isNegated(from.a), Graph::one);
                node.c = from.b;
            } else if (sum && readTogether(model.a, withoutSign(from.b)) && readTogether(model.c, from.a)) {
                node.a = withoutSign(from.b);
                node.b = negatedIf(isNegated(from.b), Graph::one);
                node.c = from.a;
            } else if (readTogether(model.c, place)) {
                node.a = model.a;
                node.b = Graph::zero;
                node.c = place;
            } else {
                return false;
            }
        }
    }
    // The new node may read the old number itself, so it runs after it: with a model in bundle 5
    // and the old number in bundle 7 it gets 8.
    node.bundle = std::max(model.bundle, from.bundle + 1);
    place = selection_.replace(place, node);
    // Gives the new node its entries in the arrays beside the graph and a team of its own, from
    // which gatherKind can move it.
    teamOf_.push_back(static_cast<uint32_t>(teams_.size()));
    components_.push_back(0);
    firstReader_.push_back(none);
    teams_.push_back({.time = node.bundle, .loop = node.loop});
    put(indexOf(place), teamOf_.back(), 0);
    return true;
}

// `places` are read as one vector: whoever needs them needs them in one register, with `needed` at any price.
void Packing::gather(Ref* places, int count, bool needed) {
    // Can replace references in `places`, so it has to come before they are sorted by kind.
    if (needed) imitate(places, count);
    bool done[4] = {};
    for (int i = 0; i < count; ++i) {
        const Node& first = graph_[places[i]];
        if (done[i] || !isPerComponent(first.op) || !isComputed(first.op, graph_.profile())) continue;
        Lane lanes[4];
        int kind = 0;
        // Collects the parts that could share an instruction with `first`. The index in `places`
        // becomes the component, so places[2] wants to stand in z.
        for (int k = i; k < count; ++k) {
            const Node& node = graph_[places[k]];
            if (node.op != first.op || node.saturated != first.saturated || node.loop != first.loop) continue;
            done[k] = true;
            lanes[kind++] = {static_cast<uint8_t>(k), &places[k]};
        }
        if (kind > 1) gatherKind(lanes, kind, needed);
    }
}

void Packing::gatherKind(const Lane* lanes, int count, bool needed) {
    // Nothing to do for those who are together already, and for one number that is read several times.
    bool together = true, one = true;
    for (int i = 0; i < count; ++i) {
        const uint32_t number = indexOf(*lanes[i].place);
        together = together && teamOf_[number] == teamOf_[indexOf(*lanes[0].place)];
        one = one && number == indexOf(*lanes[0].place);
        for (int k = 0; k < i; ++k) {
            if (indexOf(*lanes[k].place) == number) return;  // two places at once
        }
    }
    if (together || one) {
        // Being fixed keeps merge from giving these numbers other components when the team goes
        // over into another.
        if (together && needed) teams_[teamOf_[indexOf(*lanes[0].place)]].fixed = true;
        return;
    }
    uint32_t numbers[4];
    uint8_t components[4];
    for (int i = 0; i < count; ++i) {
        numbers[i] = indexOf(*lanes[i].place);
        components[i] = lanes[i].component;
    }
    if (!standTogether(numbers, components, count)) return;
    for (int i = 0; i < count; ++i) {
        // Existing teams are tried first, because a new one may cost one more instruction.
        if (join(lanes, count, teamOf_[numbers[i]], needed)) return;
    }
    meet(lanes, count, needed);
}

// Whether two operands can be read as parts of one register.
bool Packing::readTogether(Ref a, Ref b) const {
    // Comes before the switch, so that a Phi, an Exit or a Vector can be read together with
    // itself.
    if (a == b) return true;
    const Node &x = graph_[a], &y = graph_[b];
    const bool literals = x.op == Op::Literal && y.op == Op::Literal;
    if (literals) return true;
    if (isNegated(a) != isNegated(b) || x.op != y.op) return false;
    switch (x.op) {
        // Four components make a register: d of 5 and 7 are both in register 1, while 3 and 4 are
        // in registers 0 and 1.
        case Op::Uniform: return x.data == y.data && x.d / 4 == y.d / 4;
        case Op::UniformAt: return x.data == y.data && x.d / 4 == y.d / 4 && x.a == y.a;
        case Op::Input: return x.data / 4 == y.data / 4;
        case Op::Part: return x.a == y.a;
        case Op::Phi:
        case Op::Exit:
        case Op::Vector: return false;
        case Op::Absolute:
            if (graph_.profile().absolute) return readTogether(withoutSign(x.a), withoutSign(y.a));
            break;
        default: break;
    }
    return teamOf_[indexOf(a)] == teamOf_[indexOf(b)];
}

// Gives the component within the register that readTogether compares, so both must divide alike: a
// uniform's d of 6 is register 1, component 2, which is z.
uint8_t Packing::sourceComponent(Ref ref) const {
    const Node& node = graph_[ref];
    switch (node.op) {
        case Op::Uniform:
        case Op::UniformAt: return node.d % 4;
        case Op::Input: return node.data % 4;
        case Op::Part: return static_cast<uint8_t>(node.data);
        case Op::Absolute:
            if (graph_.profile().absolute) return sourceComponent(node.a);
            break;
        default: break;
    }
    return components_[indexOf(ref)];
}

// Whether one instruction could compute all of them, each in its component.
bool Packing::standTogether(const uint32_t* numbers, const uint8_t* components, int count) const {
    // The first member's operation speaks for the others, so callers must pass numbers of one
    // kind. Operands are compared by position: the first ones must come from one register, then
    // the second ones, and so on.
    const Node& first = graph_.nodes()[numbers[0]];
    for (int operand = 0; operand < operandCount(first.op); ++operand) {
        Ref refs[4];
        uint8_t from[4];
        for (int i = 0; i < count; ++i) {
            const Node& node = graph_.nodes()[numbers[i]];
            refs[i] = operand == 0 ? node.a : operand == 1 ? node.b : node.c;
            from[i] = sourceComponent(refs[i]);
            if (!readTogether(refs[0], refs[i])) return false;
        }
        // Where the profile can't reorder components freely, one swizzle must bring from[i] to
        // components[i] for the whole list. Literals are let off.
        if (graph_.profile().anySwizzle || graph_[refs[0]].op == Op::Literal) continue;
        if (!findSwizzle(components, from, count, false)) return false;
    }
    return true;
}

// The lane's number becomes a member. One that others still need where it is gets a double.
void Packing::take(const Lane& lane, uint32_t team) {
    uint32_t number = indexOf(*lane.place);
    if (teamOf_[number] == team && components_[number] == lane.component) return;
    const uint32_t time = teams_[team].time;
    if (teamOf_[number] != team && canMove(number, time)) {
        // canMove has seen that the number was alone, so its old team now has size 0 and mergeAll
        // passes it by.
        teams_[teamOf_[number]].members[components_[number]] = none;
    } else {
        *lane.place = selection_.duplicate(*lane.place);
        // The reader that asked gets the double through the lane's place, and the others keep the
        // old number. The step after this one is the earliest that could read it.
        number = indexOf(*lane.place);
        teamOf_.push_back(none);
        components_.push_back(0);
        firstReader_.push_back(time + 1);
    }
    put(number, team, lane.component);
    const Node node = graph_.nodes()[number];
    const Ref operands[] = {node.a, node.b, node.c, node.d};
    // The operands are now read at `time`, perhaps earlier than before, and canMove must know that
    // when it is asked about them.
    for (int i = 0; i < operandCount(node.op); ++i) noteReader(indexOf(operands[i]), time);
}

// Everybody comes into a team that exists.
bool Packing::join(const Lane* lanes, int count, uint32_t team, bool needed) {
    const Team host = teams_[team];
    for (int i = 0; i < count; ++i) {
        const uint32_t number = indexOf(*lanes[i].place);
        const uint32_t there = host.members[lanes[i].component];
        if (there == number) continue;
        // A place held by a number out of use counts as free. What the newcomer reads must be made
        // before the host runs.
        if ((there != none && selection_.isUsed(there)) || !canRunAt(number, host.time)) return false;
        // A double costs nothing here, as the instruction is there; but only who must have the vector gains by it.
        if (!needed && (teamOf_[number] == team || !canMove(number, host.time))) return false;
    }
    uint32_t numbers[8];
    uint8_t components[8];
    int members = 0;
    // Newcomers are checked along with the members already there, as one instruction must serve
    // them all. No component comes twice, so no more than four entries are filled.
    for (uint8_t i = 0; i < 4; ++i) {
        if (host.members[i] == none || !selection_.isUsed(host.members[i])) continue;
        numbers[members] = host.members[i];
        components[members++] = i;
    }
    for (int i = 0; i < count; ++i) {
        if (host.members[lanes[i].component] == indexOf(*lanes[i].place)) continue;
        numbers[members] = indexOf(*lanes[i].place);
        components[members++] = lanes[i].component;
    }
    if (!standTogether(numbers, components, members)) return false;
    for (int i = 0; i < count; ++i) take(lanes[i], team);
    teams_[team].fixed |= needed;
    return true;
}

// A new team, as soon as the last of them can be computed.
bool Packing::meet(const Lane* lanes, int count, bool needed) {
    // At the latest of their times the operands of all lanes are ready: teams at 3 and 5 meet at
    // 5. A needed number that is read earlier than that gets a double in take.
    uint32_t time = 0;
    for (int i = 0; i < count; ++i) time = std::max(time, teams_[teamOf_[indexOf(*lanes[i].place)]].time);
    for (int i = 0; i < count; ++i) {
        if (!needed && !canMove(indexOf(*lanes[i].place), time)) return false;
    }
    const uint32_t team = static_cast<uint32_t>(teams_.size());
    teams_.push_back({.time = time, .loop = graph_[*lanes[0].place].loop, .fixed = needed});
    for (int i = 0; i < count; ++i) take(lanes[i], team);
    return true;
}

// Instructions of one kind that read the same registers become one, wherever they stand.

uint32_t Packing::mateIn(uint32_t team) const {
    for (const uint32_t member : teams_[team].members) {
        if (member != none && selection_.isUsed(member)) return member;
    }
    return none;
}

// Equal for teams that may go together; 0 for those that never do.
uint64_t Packing::signatureOf(uint32_t team) const {
    const uint32_t mate = mateIn(team);
    if (mate == none || sizeOf(team) == 4) return 0;
    const Node& node = graph_.nodes()[mate];
    if (!isPerComponent(node.op)) return 0;
    // Mixes operation, saturation and the source register of each operand. Components are left
    // out, so equal signatures don't tell whether a swizzle exists; merge asks standTogether about
    // that.
    uint64_t signature = static_cast<uint64_t>(node.op) * 2 + node.saturated + 1;
    const Ref operands[] = {node.a, node.b, node.c};
    for (int i = 0; i < operandCount(node.op); ++i) {
        const Node& from = graph_[operands[i]];
        // Goes by register: a uniform with data 2 and d 6 gives 2 * 4096 + 1 = 8193. Literals give
        // 0, since readTogether accepts two of them whatever their values.
        uint64_t source = from.op == Op::Uniform || from.op == Op::UniformAt ? from.data * 4096ull + from.d / 4
                          : from.op == Op::Input                             ? from.data / 4
                          : from.op == Op::Part                              ? from.a
                          : from.op == Op::Literal                           ? 0
                          : teamOf_[indexOf(operands[i])] == none            ? operands[i]
                                                                             : teamOf_[indexOf(operands[i])];
        source = source * 64 + static_cast<uint64_t>(from.op == Op::Literal ? Op::Literal : from.op);
        signature = (signature ^ source) * 0x9E3779B97F4A7C15u;
        signature ^= signature >> 29;
    }
    // The lowest bit keeps a real signature apart from 0, which stands for a team that stays as it
    // is.
    return signature | 1;
}

// Goes through the teams by time and keeps them in `open` as partners for later ones. The newest
// come first, and at most 64 entries are looked at for one team, whether their signatures fit or
// not, which bounds the work in long shaders.
void Packing::mergeAll() {
    std::vector<uint64_t> order;
    for (uint32_t team = 0; team < teams_.size(); ++team) {
        if (sizeOf(team)) order.push_back(static_cast<uint64_t>(teams_[team].time) << 32 | team);
    }
    std::ranges::sort(order);
    constexpr size_t window = 64;
    struct Candidate {
        uint64_t signature;
        uint32_t team;
    };
    std::vector<Candidate> open;
    for (const uint64_t entry : order) {
        const uint32_t team = static_cast<uint32_t>(entry);
        const uint64_t signature = signatureOf(team);
        if (!signature) continue;
        bool merged = false;
        for (size_t i = open.size(), tries = 0; i-- > 0 && tries < window && !merged; ++tries) {
            if (open[i].signature != signature) continue;
            merged = merge(team, open[i].team);
            // If the later team can't run earlier, the earlier one may wait for it. The team then
            // goes on searching and can take in more. The last entry fills the gap; it has had its
            // turn, as the search runs downwards.
            if (!merged && merge(open[i].team, team)) open[i] = open.back(), open.pop_back();
        }
        if (!merged) open.push_back({signature, team});
    }
}

// All members of `from` go over, when they can run there and fit.
bool Packing::merge(uint32_t from, uint32_t into) {
    const Team guests = teams_[from];
    const Team host = teams_[into];
    if (guests.loop != host.loop || sizeOf(from) + sizeOf(into) > 4) return false;
    uint32_t numbers[4];
    uint8_t components[4];
    int count = 0;
    unsigned taken = 0;
    for (uint8_t i = 0; i < 4; ++i) {
        if (host.members[i] == none || !selection_.isUsed(host.members[i])) continue;
        numbers[count] = host.members[i];
        components[count++] = i;
        taken |= 1u << i;
    }
    const int hosts = count;
    for (uint8_t i = 0; i < 4; ++i) {
        const uint32_t member = guests.members[i];
        if (member == none || !selection_.isUsed(member)) continue;
        // At the host's time a guest must still come before its first reader and after its
        // operands.
        if (firstReader_[member] <= host.time || !canRunAt(member, host.time)) return false;
        numbers[count] = member;
        components[count] = i;
        // A guest keeps its component if that works. Otherwise, unless its team is fixed, the
        // components are tried in turn: with x and y taken (mask 3), a guest from x can go to z,
        // and the mask becomes 7.
        bool fits = !(taken & 1u << i) && standTogether(numbers, components, count + 1);
        for (uint8_t other = 0; !fits && !guests.fixed && other < 4; ++other) {
            components[count] = other;
            fits = !(taken & 1u << other) && standTogether(numbers, components, count + 1);
        }
        // No team has been changed up to here, so a refusal leaves both as they were.
        if (!fits) return false;
        taken |= 1u << components[count++];
    }
    std::ranges::fill(teams_[from].members, none);
    for (int i = hosts; i < count; ++i) {
        put(numbers[i], into, components[i]);
        const Node node = graph_.nodes()[numbers[i]];
        const Ref operands[] = {node.a, node.b, node.c, node.d};
        for (int k = 0; k < operandCount(node.op); ++k) noteReader(indexOf(operands[k]), host.time);
    }
    teams_[into].fixed |= guests.fixed;
    return true;
}

void Packing::relocate(uint32_t from, uint32_t into, const std::vector<std::pair<uint32_t, uint8_t>>& places) {
    // Cleared first, so that `from` and `into` can be one team whose members change their
    // components. First readers and times aren't touched here.
    std::ranges::fill(teams_[from].members, none);
    for (const auto& [member, component] : places) put(member, into, component);
}

}  // namespace shader::hlsl

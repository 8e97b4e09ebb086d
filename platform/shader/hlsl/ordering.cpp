/*
 * Joins teams of equal operations into wider ones, then numbers the teams in the order they are to
 * run. The constructor does it all: it marks teams that outputs read, has mergeAll offer teams to
 * earlier ones through merge, and ends with arrange. Joining may also move single values, so that
 * one operand can read them from one register; teams brought together this way share a
 * neighbourhood, whose entry in taken_ tells which components are occupied. The times in packing_
 * must already put producers before their readers.
 */
#include "shader/hlsl/ordering.h"

#include <algorithm>

#include "shader/hlsl/registers.h"

namespace shader::hlsl {

namespace {

constexpr uint32_t none = Packing::none;

}  // namespace

Ordering::Ordering(const Code& code, const Selection& selection, Packing& packing, bool merge)
    : graph_(code.graph), selection_(selection), packing_(packing) {
    if (graph_.loops.size() > 1) return;  // loops stay where they are
    places_.resize(packing_.teams().size());
    const bool whole = graph_.profile().writesWholeOutputs();
    for (const Port& port : code.outputs) {
        for (uint32_t i = 0; i < port.size; ++i) {
            const uint32_t team = packing_.teamOf(indexOf(port.parts[i]));
            if (team == none || packing_.sizeOf(team) > 1) continue;
            // A one-value team becomes Output at its first use and, where the profile writes whole
            // outputs, Everywhere at the second. Output only keeps comeTogether from moving it;
            // Everywhere also keeps mergeAll from joining it.
            places_[team] = whole && places_[team] != Place::Any ? Place::Everywhere : Place::Output;
        }
    }
    if (merge) mergeAll();
    arrange(code);
}

// The teams whose numbers are read by reading `ref`.
template <class Function>
void Ordering::forProducers(Ref ref, Function function) const {
    const Node& node = graph_[ref];
    // A node without a team is looked through, down to the operands that have one. The same team
    // may reach `function` more than once, which producersOf filters out.
    if (packing_.teamOf(indexOf(ref)) != none) return function(packing_.teamOf(indexOf(ref)));
    const Ref operands[] = {node.a, node.b, node.c, node.d};
    for (int i = 0; i < operandCount(node.op); ++i) forProducers(operands[i], function);
}

std::vector<uint32_t> Ordering::producersOf(uint32_t team) const {
    std::vector<uint32_t> producers;
    for (const uint32_t member : packing_.teams()[team].members) {
        if (member == none || !selection_.isUsed(member)) continue;
        const Node& node = graph_.nodes()[member];
        const Ref operands[] = {node.a, node.b, node.c, node.d};
        for (int i = 0; i < operandCount(node.op); ++i) {
            forProducers(operands[i], [&](uint32_t producer) {
                if (std::ranges::find(producers, producer) == producers.end()) producers.push_back(producer);
            });
        }
    }
    std::ranges::sort(producers, {}, [&](uint32_t producer) { return packing_.teams()[producer].time; });
    return producers;
}

// Whoever is equally far from the inputs never needs the other, so both can run at once. A team may wait until just
// before the first one that reads it.
void Ordering::mergeAll() {
    const std::vector<Packing::Team>& teams = packing_.teams();
    neighbourhoods_.assign(teams.size(), none);
    std::vector<uint64_t> order;
    for (uint32_t team = 0; team < teams.size(); ++team) {
        if (packing_.sizeOf(team)) order.push_back(static_cast<uint64_t>(teams[team].time) << 32 | team);
    }
    std::ranges::sort(order);
    std::vector<uint32_t> depths(teams.size()), latest(teams.size(), none);
    std::vector<uint64_t> byDepth;
    for (size_t i = 0; i < order.size(); ++i) {
        const uint32_t team = static_cast<uint32_t>(order[i]);
        const std::vector<uint32_t> producers = producersOf(team);
        // The depth is the longest chain of producers behind a team, and latest the deepest level
        // at which a producer can still run: one read at depths 3 and 5 ends with 2. Going by time
        // makes the producers' depths final before they are used.
        for (const uint32_t producer : producers) depths[team] = std::max(depths[team], depths[producer] + 1);
        for (const uint32_t producer : producers) latest[producer] = std::min(latest[producer], depths[team] - 1);
        byDepth.push_back(static_cast<uint64_t>(depths[team]) << 32 | i);
    }
    std::ranges::sort(byDepth);
    constexpr size_t window = 64;
    std::vector<uint32_t> open[static_cast<size_t>(Op::Test) + 1];  // those that still take company, by operation
    for (const uint64_t entry : byDepth) {
        const uint32_t depth = static_cast<uint32_t>(entry >> 32);
        const uint32_t team = static_cast<uint32_t>(order[static_cast<uint32_t>(entry)]);
        const Op op = graph_.nodes()[packing_.mateIn(team)].op;
        if (!Packing::isPerComponent(op) || packing_.sizeOf(team) == 4 || places_[team] == Place::Everywhere) continue;
        std::vector<uint32_t>& hosts = open[static_cast<size_t>(op)];
        // Depths only rise in this loop, so a host whose first reader is at this depth or before
        // can't take anyone again.
        std::erase_if(hosts, [&](uint32_t host) { return latest[host] < depth || packing_.sizeOf(host) == 4; });
        if (hosts.size() > window) hosts.erase(hosts.begin());
        // merge changes the packing only when it returns true, and find_if stops there, so a team
        // joins at most one host.
        const auto host = std::ranges::find_if(hosts, [&](uint32_t candidate) { return merge(team, candidate); });
        if (host == hosts.end()) {
            hosts.push_back(team);
        } else {
            latest[*host] = std::min(latest[*host], latest[team]);
        }
    }
}

unsigned Ordering::takenBeside(uint32_t team, const std::vector<Arrival>& arrivals) const {
    // One bit per component: used members 0 and 2 give 5, and a planned arrival at component 1
    // makes it 7. Arrivals are counted here because packing_ doesn't know of them yet.
    unsigned taken = 0;
    const uint32_t neighbourhood = neighbourhoods_[team];
    if (neighbourhood != none) {
        taken = taken_[neighbourhood];
    } else {
        for (unsigned i = 0; i < 4; ++i) {
            const uint32_t member = packing_.teams()[team].members[i];
            if (member != none && selection_.isUsed(member)) taken |= 1u << i;
        }
    }
    for (const Arrival& arrival : arrivals) {
        if (arrival.host == team || (neighbourhood != none && neighbourhoods_[arrival.host] == neighbourhood)) {
            taken |= 1u << arrival.component;
        }
    }
    return taken;
}

// Whether `here` can stand beside `there`, which an instruction reads for its components hereAt and thereAt.
bool Ordering::comeTogether(Ref there, uint8_t thereAt, Ref here, uint8_t hereAt,
                            std::vector<Arrival>& arrivals) const {
    const uint32_t host = packing_.teamOf(indexOf(there)), guest = packing_.teamOf(indexOf(here));
    if (host == none || guest == none || host == guest) return false;
    if (isNegated(there) != isNegated(here) ||
        selection_.isFlipped(indexOf(there)) != selection_.isFlipped(indexOf(here))) {
        return false;
    }
    const bool any = graph_.profile().anySwizzle;
    if (!any && packing_.componentOf(indexOf(there)) != thereAt) return false;
    if (neighbourhoods_[host] != none && neighbourhoods_[host] == neighbourhoods_[guest]) {
        return any || packing_.componentOf(indexOf(here)) == hereAt;
    }
    for (const Arrival& arrival : arrivals) {
        // A guest that an earlier operand already plans to move must keep that host and, without
        // free swizzles, suit this component too. A team about to move takes no new guests.
        if (arrival.team == guest) return arrival.host == host && (any || arrival.component == hereAt);
        if (arrival.team == host) return false;
    }
    // A team already in a neighbourhood was put there for other operands, and moving it again
    // would undo that.
    if (neighbourhoods_[guest] != none || places_[guest] != Place::Any || packing_.teams()[guest].fixed ||
        packing_.sizeOf(guest) != 1)
        return false;
    // One that writes certain components alone can't be moved.
    const Op op = graph_[here].op;
    if (op == Op::Sine || op == Op::Cosine || op == Op::Texture || op == Op::Light) return false;
    const unsigned taken = takenBeside(host, arrivals);
    uint8_t component = hereAt;
    // With hereAt 1 and components 0 and 1 taken, the search goes through 0 and 1 and settles on
    // 2. Without free swizzles hereAt is the only choice.
    for (uint8_t other = 0; taken & 1u << component; ++other) {
        if (!any || other == 4) return false;
        component = other;
    }
    arrivals.push_back({guest, host, component});
    return true;
}

// First each used member of `from` gets a component, and its operands are checked against those of
// the guide, the first used member of `into`. Moves are only noted until the last check has
// passed, so a refusal changes nothing and mergeAll can try the next host.
bool Ordering::merge(uint32_t from, uint32_t into) {
    const Packing::Team guests = packing_.teams()[from];
    const Packing::Team host = packing_.teams()[into];
    if (guests.fixed || packing_.sizeOf(from) + packing_.sizeOf(into) > 4 || neighbourhoods_[from] != none)
        return false;
    uint32_t guide = none;
    uint8_t guideAt = 0;
    unsigned taken = takenBeside(into, {});
    for (uint8_t i = 0; i < 4 && guide == none; ++i) {
        if (host.members[i] == none || !selection_.isUsed(host.members[i])) continue;
        guide = host.members[i];
        guideAt = i;
    }
    const Node& model = graph_.nodes()[guide];
    const Ref modelOperands[] = {model.a, model.b, model.c};
    std::vector<Arrival> arrivals;
    std::vector<std::pair<uint32_t, uint8_t>> places;
    for (uint8_t i = 0; i < 4; ++i) {
        const uint32_t member = guests.members[i];
        if (member == none || !selection_.isUsed(member)) continue;
        const Node& node = graph_.nodes()[member];
        if (node.op != model.op || node.saturated != model.saturated || !Packing::isPerComponent(node.op)) return false;
        uint8_t component = i;
        // A member keeps its component if that is free, or else takes the lowest free one: a guest
        // at 0 moves to 1 if the host uses only 0.
        for (uint8_t other = 0; taken & 1u << component; ++other) {
            if (other == 4) return false;
            component = other;
        }
        const Ref operands[] = {node.a, node.b, node.c};
        for (int k = 0; k < operandCount(node.op); ++k) {
            // Operands that can already be read together need only a swizzle that serves both the
            // guide's component and the new one, and literals not even that. For others,
            // comeTogether must plan a move into one register.
            if (packing_.readTogether(modelOperands[k], operands[k])) {
                const uint8_t to[] = {guideAt, component};
                const uint8_t source[] = {packing_.sourceComponent(modelOperands[k]),
                                          packing_.sourceComponent(operands[k])};
                const bool literal = graph_[operands[k]].op == Op::Literal;
                if (!literal && !findSwizzle(to, source, 2, graph_.profile().anySwizzle)) return false;
                continue;
            }
            if (!comeTogether(modelOperands[k], guideAt, operands[k], component, arrivals)) return false;
        }
        taken |= 1u << component;
        places.emplace_back(member, component);
    }
    for (const Arrival& arrival : arrivals) {
        // The first arrival founds the neighbourhood: its number is an index into taken_, and its
        // mask begins with what the host occupies.
        if (neighbourhoods_[arrival.host] == none) {
            const unsigned beside = takenBeside(arrival.host, {});
            neighbourhoods_[arrival.host] = static_cast<uint32_t>(taken_.size());
            taken_.push_back(static_cast<uint8_t>(beside));
        }
        neighbourhoods_[arrival.team] = neighbourhoods_[arrival.host];
        taken_[neighbourhoods_[arrival.host]] |= static_cast<uint8_t>(1 << arrival.component);
        packing_.relocate(arrival.team, arrival.team, {{packing_.mateIn(arrival.team), arrival.component}});
    }
    packing_.relocate(from, into, places);
    // The joined members must enter the shared mask too, or a later arrival could be given one of
    // their components.
    if (neighbourhoods_[into] != none) {
        for (const auto& [member, component] : places)
            taken_[neighbourhoods_[into]] |= static_cast<uint8_t>(1 << component);
    }
    return true;
}

// Each team comes right before the first one that reads it.
void Ordering::arrange(const Code& code) {
    std::vector<uint32_t> roots;
    const auto need = [&](Ref ref) { forProducers(ref, [&](uint32_t team) { roots.push_back(team); }); };
    for (const Port& port : code.outputs) {
        for (uint32_t i = 0; i < port.size; ++i) need(port.parts[i]);
    }
    // Kills are roots of their own, since what they read need not lead to any output.
    for (const Ref kill : code.kills) need(kill);
    std::ranges::stable_sort(roots, {}, [&](uint32_t team) { return packing_.teams()[team].time; });
    struct Visit {
        uint32_t team;
        std::vector<uint32_t> producers;
        size_t next = 0;
    };
    std::vector<uint32_t> order;
    std::vector<bool> seen(packing_.teams().size());
    std::vector<Visit> open;
    for (const uint32_t root : roots) {
        if (seen[root]) continue;
        seen[root] = true;
        open.push_back({root, producersOf(root)});
        // A team is listed once all its producers are. If C reads B and A, which read nothing and
        // had times 3 and 5, the order is B, A, C, with new times 1, 2 and 3.
        while (!open.empty()) {
            Visit& visit = open.back();
            if (visit.next == visit.producers.size()) {
                order.push_back(visit.team);
                open.pop_back();
                continue;
            }
            // Taken before push_back, which may move the entries and leave `visit` dangling.
            const uint32_t producer = visit.producers[visit.next++];
            if (seen[producer]) continue;
            seen[producer] = true;
            open.push_back({producer, producersOf(producer)});
        }
    }
    // Teams that no root reaches keep the time they had.
    for (uint32_t i = 0; i < order.size(); ++i) packing_.setTime(order[i], i + 1);
}

}  // namespace shader::hlsl

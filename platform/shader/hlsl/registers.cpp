/*
 * Hands out register space: components of temporaries for a span of positions, and constant
 * registers for good. For a temporary, find only names a place; nothing counts as used there until
 * hold is called. Constants taken by number and those for literals share one list, so a literal
 * gets a register that is not taken yet. Later requests with the same numbers share a literal's
 * register, and definitions turns these registers into instructions.
 */
#include "shader/hlsl/registers.h"

#include <algorithm>
#include <bit>

namespace shader::hlsl {

namespace {

// What ps_2_0 can read besides the components in their order and one for all.
constexpr uint8_t limitedSwizzles[] = {makeSwizzle(1, 2, 0, 3), makeSwizzle(2, 0, 1, 3), makeSwizzle(3, 2, 1, 0)};

}  // namespace

// `until` is the last position that needs the component: held until 5, it is free at 6, and at 5
// only with `reuse`. A reservation shuts out other groups up to and including its last position,
// but does not let its own group overwrite a value still held.
bool TemporaryFile::isFree(int index, int component, uint32_t position, bool reuse, uint32_t group) const {
    const Component& part = registers_[static_cast<size_t>(index)][static_cast<size_t>(component)];
    if (part.reservedUntil >= position && part.group != group) return false;
    return part.until < position || (reuse && part.until == position);
}

// Replaces an earlier reservation. `until` and the version stay, as no value is there yet.
void TemporaryFile::reserve(uint16_t index, int component, uint32_t group, uint32_t until) {
    Component& part = registers_[index][static_cast<size_t>(component)];
    part.group = group;
    part.reservedUntil = until;
}

// Tries every register and one that does not exist yet, and keeps the cheapest that fits. With x
// and y wanted, movable, and y, z, w free, y keeps its place and x goes to z at a cost of 3 * 2 +
// 3 = 9; a new register would cost 4 * 2 + 20 = 28. The preferred one wins whenever it fits, since
// 100 outweighs all else.
TemporaryFile::Spot TemporaryFile::find(const uint8_t* wanted, int count, uint32_t position, bool reuse, bool movable,
                                        int preferred, uint32_t group) {
    Spot best{};
    int lowest = 1000;
    for (int index = 0; index <= this->count(); ++index) {
        const bool fresh = index == this->count();
        Spot spot{static_cast<uint16_t>(index), {}};
        unsigned free = 0, taken = 0;
        for (int component = 0; component < 4; ++component) {
            if (fresh || isFree(index, component, position, reuse, group)) free |= 1u << component;
        }
        // Tight places first, so that whole registers stay for those who need them.
        int cost = std::popcount(free) * 2 + (fresh ? 20 : 0) - (index == preferred ? 100 : 0);
        bool fits = std::popcount(free) >= count;
        for (int i = 0; fits && i < count; ++i) {
            spot.components[i] = wanted[i];
            if (free & ~taken & 1u << wanted[i]) {
                taken |= 1u << wanted[i];
            } else {
                // 4 marks a number without a place. It gets one after the loop, so that it cannot
                // take a component that a later number wants.
                spot.components[i] = 4;
                fits = movable;
                cost += 3;
            }
        }
        if (!fits) continue;
        for (int i = 0; i < count; ++i) {
            if (spot.components[i] < 4) continue;
            spot.components[i] = static_cast<uint8_t>(std::countr_zero(free & ~taken));
            taken |= 1u << spot.components[i];
        }
        if (cost >= lowest) continue;
        lowest = cost;
        best = spot;
    }
    if (best.index == registers_.size()) registers_.emplace_back();
    return best;
}

// An earlier end never shortens a later one, but the version grows in any case.
void TemporaryFile::hold(uint16_t index, int component, uint32_t until) {
    Component& part = registers_[index][static_cast<size_t>(component)];
    part.until = std::max(part.until, until);
    ++part.version;
}

int ConstantFile::take(int first, uint32_t count) {
    if (first < 0) {
        first = 0;
        for (uint32_t run = 0, i = 0; run < count; ++i) {
            // With 0, 1 and 3 taken and two wanted, the run breaks at 3 and is complete at 5, so
            // `first` is 4. Registers past the end of the list count as free.
            run = i < taken_.size() && taken_[i] ? 0 : run + 1;
            first = static_cast<int>(i + 1 - run);
        }
    }
    const size_t end = static_cast<size_t>(first) + count;
    if (taken_.size() < end) taken_.resize(end);
    for (size_t i = static_cast<size_t>(first); i < end; ++i) {
        if (taken_[i]) return -1;
        taken_[i] = true;
    }
    return first;
}

// Unused components contain 0 as well, so without `used` a request for 0 would match them.
bool ConstantFile::holds(const Literals& literals, float value) {
    for (int i = 0; i < 4; ++i) {
        if (literals.used & 1 << i && literals.values[i] == value) return true;
    }
    return false;
}

ConstantFile::Literals& ConstantFile::add() {
    literals_.push_back({static_cast<uint16_t>(take(-1, 1))});
    return literals_.back();
}

// Picks the register that lacks the fewest numbers and has room for them, the first one on a tie.
// If one holds 1 and 2, a request for 2, 3, 3 lacks one number, and 3 goes to its z.
int ConstantFile::hold(const float* values, int count) {
    const auto missing = [&](const Literals& literals) {
        float absent[4];
        int number = 0;
        for (int i = 0; i < count; ++i) {
            if (holds(literals, values[i])) continue;
            if (std::find(absent, absent + number, values[i]) != absent + number) continue;
            if (number == 4) return 5;
            absent[number++] = values[i];
        }
        return number;
    };
    Literals* best = nullptr;
    int fewest = 5;
    for (Literals& literals : literals_) {
        const int number = missing(literals);
        if (std::popcount(literals.used) + number > 4 || number >= fewest) continue;
        best = &literals;
        fewest = number;
    }
    if (!best) best = &add();
    for (int i = 0; i < count; ++i) {
        if (holds(*best, values[i])) continue;
        // The lowest unused component. holdAt can leave gaps, so this need not equal the number of
        // used ones.
        const int free = std::countr_one(best->used);
        best->values[free] = values[i];
        best->used |= static_cast<uint8_t>(1 << free);
    }
    return best->index;
}

// A component suits when it is unused or has the same number already: x = 1 and y = 2 can share a
// register, x = 1 and x = 2 cannot.
int ConstantFile::holdAt(const float* values, const uint8_t* components, int count) {
    const auto fits = [&](const Literals& literals) {
        for (int i = 0; i < count; ++i) {
            if (literals.used & 1 << components[i] && literals.values[components[i]] != values[i]) return false;
        }
        return true;
    };
    const auto found = std::ranges::find_if(literals_, fits);
    Literals& literals = found != literals_.end() ? *found : add();
    for (int i = 0; i < count; ++i) {
        literals.values[components[i]] = values[i];
        literals.used |= static_cast<uint8_t>(1 << components[i]);
    }
    return literals.index;
}

// `index` must come from hold or holdAt, and `value` must be one that was asked for there, since 0
// also means x.
uint8_t ConstantFile::componentOf(int index, float value) const {
    const auto literals = std::ranges::find(literals_, index, &Literals::index);
    for (uint8_t i = 0; i < 4; ++i) {
        if (literals->used & 1 << i && literals->values[i] == value) return i;
    }
    return 0;
}

std::vector<Instruction> ConstantFile::definitions() const {
    std::vector<Instruction> result;
    for (const Literals& literals : literals_) {
        Instruction& definition = result.emplace_back();
        definition.opcode = Opcode::def;
        definition.destination.reg = {RegisterKind::constant, literals.index};
        for (size_t i = 0; i < 4; ++i) definition.values[i] = std::bit_cast<uint32_t>(literals.values[i]);
    }
    return result;
}

// The swizzles that need no `any` come first: z, x read for x, y is found as zxyw. With `any`,
// components that are not asked for get from[0], so w, x for x, y becomes wxww.
std::optional<uint8_t> findSwizzle(const uint8_t* to, const uint8_t* from, int count, bool any) {
    const auto reads = [&](uint8_t swizzle) {
        for (int i = 0; i < count; ++i) {
            if (swizzled(swizzle, to[i]) != from[i]) return false;
        }
        return true;
    };
    if (reads(swizzleNone)) return swizzleNone;
    const uint8_t all = makeSwizzle(from[0], from[0], from[0], from[0]);
    if (reads(all)) return all;
    for (const uint8_t swizzle : limitedSwizzles) {
        if (reads(swizzle)) return swizzle;
    }
    if (!any) return std::nullopt;
    int parts[4] = {from[0], from[0], from[0], from[0]};
    for (int i = 0; i < count; ++i) parts[to[i]] = from[i];
    return makeSwizzle(parts[0], parts[1], parts[2], parts[3]);
}

}  // namespace shader::hlsl

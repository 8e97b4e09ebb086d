/*
 * Gives each distinct text one number, counting from 0, through a hash table with linear probing
 * whose slots refer to a list of texts.
 */
#include "shader/hlsl/names.h"

#include <cstring>

namespace shader::hlsl {

namespace {

uint32_t hashOf(std::string_view text) {
    uint32_t hash = 2166136261u;
    for (const char c : text) hash = (hash ^ static_cast<uint8_t>(c)) * 16777619u;
    // The table looks only at the low bits at first, so the high ones are mixed in.
    return hash ^ hash >> 15;
}

}  // namespace

Names::Names() : slots_(2048) {
    texts_.reserve(1024);
}

Names::Names(const Names& known) : slots_(known.slots_) {
    texts_.reserve(known.texts_.size() + 1024);
    texts_ = known.texts_;
}

Name Names::intern(std::string_view text) {
    const uint32_t hash = hashOf(text);
    // The mask needs a power of two, hence 2048 slots that only ever double.
    const uint32_t mask = static_cast<uint32_t>(slots_.size()) - 1;
    uint32_t at = hash & mask;
    while (slots_[at].name) {
        if (slots_[at].hash == hash && texts_[slots_[at].name - 1] == text) return slots_[at].name - 1;
        at = (at + 1) & mask;
    }
    char* copy = static_cast<char*>(arena_.allocate(text.size() + 1));
    std::memcpy(copy, text.data(), text.size());
    texts_.emplace_back(copy, text.size());
    slots_[at] = {hash, count()};
    // At least half the slots stay free, so every probe ends; the 1025th text turns 2048 slots
    // into 4096.
    if (texts_.size() * 2 > slots_.size()) grow();
    return count() - 1;
}

void Names::grow() {
    std::vector<Slot> old(slots_.size() * 2);
    old.swap(slots_);
    const uint32_t mask = static_cast<uint32_t>(slots_.size()) - 1;
    for (const Slot& slot : old) {
        if (!slot.name) continue;
        uint32_t at = slot.hash & mask;
        while (slots_[at].name) at = (at + 1) & mask;
        slots_[at] = slot;
    }
}

}  // namespace shader::hlsl

#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "shader/hlsl/arena.h"

namespace shader::hlsl {

// The number of a word. All stages compare and look words up by it, never by their text.
using Name = uint32_t;

class Names {
public:
    Names();
    // Begins with the words of `known`, which must live longer. They keep their numbers.
    explicit Names(const Names& known);
    Names(Names&&) = default;

    Name intern(std::string_view text);
    std::string_view text(Name name) const { return texts_[name]; }
    uint32_t count() const { return static_cast<uint32_t>(texts_.size()); }

private:
    struct Slot {
        uint32_t hash;
        Name name;  // less one; 0 is free
    };

    void grow();

    std::vector<std::string_view> texts_;
    std::vector<Slot> slots_;
    Arena arena_;
};

}  // namespace shader::hlsl

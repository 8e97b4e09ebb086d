#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "shader/tokens.h"

namespace shader::hlsl {

// The components of temporary registers and until when each is needed. Positions are those of the steps of a program.
class TemporaryFile {
public:
    struct Spot {
        uint16_t index;
        uint8_t components[4];
    };

    // Room for `count` numbers side by side, free from `position` on; what is read there for the last time counts as
    // free with `reuse`. They get the wanted components, unless `movable`. Prefers a register that is given.
    // What `group` has reserved is free for it alone; 0 is no group.
    Spot find(const uint8_t* wanted, int count, uint32_t position, bool reuse, bool movable, int preferred = -1,
              uint32_t group = 0);
    void hold(uint16_t index, int component, uint32_t until);
    // For a number that is made later, so that it comes beside others.
    void reserve(uint16_t index, int component, uint32_t group, uint32_t until);
    bool isFree(int index, int component, uint32_t position, bool reuse, uint32_t group = 0) const;
    int count() const { return static_cast<int>(registers_.size()); }
    // Changes whenever something else is put there.
    uint32_t version(uint16_t index, int component) const {
        return registers_[index][static_cast<size_t>(component)].version;
    }

private:
    struct Component {
        uint32_t until = 0;
        uint32_t group = 0;
        uint32_t reservedUntil = 0;
        uint32_t version = 0;
    };
    std::vector<std::array<Component, 4>> registers_;
};

// The constant registers: which are taken, and the numbers that the text itself contains.
class ConstantFile {
public:
    // `first` below 0: wherever there is room. Answers the first register, or -1 when one is taken already.
    int take(int first, uint32_t count);

    // A register that holds all of these numbers, at most four different ones, in any components.
    int hold(const float* values, int count);
    // One that holds each in the component given.
    int holdAt(const float* values, const uint8_t* components, int count);
    // Where a number is in such a register.
    uint8_t componentOf(int index, float value) const;

    int count() const { return static_cast<int>(taken_.size()); }
    std::vector<Instruction> definitions() const;

private:
    struct Literals {
        uint16_t index;
        uint8_t used = 0;
        float values[4] = {};
    };

    static bool holds(const Literals& literals, float value);
    Literals& add();

    std::vector<bool> taken_;
    std::vector<Literals> literals_;
};

// The swizzle that reads component from[i] for component to[i], where the model has one.
std::optional<uint8_t> findSwizzle(const uint8_t* to, const uint8_t* from, int count, bool any);

}  // namespace shader::hlsl

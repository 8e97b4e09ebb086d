#pragma once

#include <d3d9.h>

#include <array>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "shader/instructions.h"

// Token streams of Direct3D 9 shaders as plain data, and back.
namespace shader {

// A register; with `relative`, as many registers further as the address says: c[a0.x + 5], v[aL + 1].
struct Register {
    enum class Relative : uint8_t { none, address, loop };

    RegisterKind kind = RegisterKind::temp;
    uint16_t index = 0;
    Relative relative = Relative::none;
    uint8_t component = 0;  // of a0

    bool operator==(const Register&) const = default;
};

constexpr uint8_t maskAll = 0xF;  // x is bit 0

struct Destination {
    Register reg;
    uint8_t mask = maskAll;
    int8_t shift = 0;  // ps_1_x: the result times 2 to this power, -3 to 3
    bool saturate = false;
    bool partialPrecision = false;
    bool centroid = false;

    bool operator==(const Destination&) const = default;
};

// The numbers are those in the token stream.
enum class Modifier : uint8_t {
    none = 0,
    negate = 1,
    bias = 2,  // x - 0.5
    biasNegate = 3,
    sign = 4,  // (x - 0.5) * 2
    signNegate = 5,
    complement = 6,  // 1 - x
    x2 = 7,
    x2Negate = 8,
    divideZ = 9,  // the first two components by the third, of texture coordinates in ps_1_4
    divideW = 10,
    absolute = 11,
    absoluteNegate = 12,
    not_ = 13,  // of a predicate or a boolean
};

// Two bits a component, x lowest.
constexpr uint8_t makeSwizzle(int x, int y, int z, int w) {
    return static_cast<uint8_t>(x | y << 2 | z << 4 | w << 6);
}
constexpr int swizzled(uint8_t swizzle, int component) {
    return swizzle >> 2 * component & 3;
}
constexpr uint8_t swizzleNone = makeSwizzle(0, 1, 2, 3);

struct Source {
    Register reg;
    uint8_t swizzle = swizzleNone;
    Modifier modifier = Modifier::none;

    bool operator==(const Source&) const = default;
};

enum class TextureKind : uint8_t { none = 0, plane = 2, cube = 3, volume = 4 };

// What a register of inputs or outputs carries, or what kind of texture a sampler reads.
struct Declaration {
    uint8_t usage = D3DDECLUSAGE_POSITION;
    uint8_t usageIndex = 0;
    TextureKind texture = TextureKind::none;

    bool operator==(const Declaration&) const = default;
};

// One instruction, definition or declaration. Which of the fields count, its row in the table says: as many sources as
// the row has.
struct Instruction {
    Opcode opcode = Opcode::nop;
    uint8_t control = 0;                // a Comparison, or how `tex` reads
    bool coissue = false;               // ps_1_x: runs together with the instruction before it
    std::optional<Source> predicate{};  // writes only the components where it is true
    Destination destination{};
    std::array<Source, 4> sources{};
    Declaration declaration{};
    std::array<uint32_t, 4> values{};  // of a definition: the bits of four floats, four integers, or one boolean

    bool operator==(const Instruction&) const = default;
};

constexpr size_t longestComment = 0x7FFF;

struct Program {
    Model model = Model::vs11;
    std::vector<std::vector<uint32_t>> comments{};  // each begins with its four letters; they stand before all else
    std::vector<Instruction> instructions{};
};

const InstructionInfo& describe(const Instruction& instruction, Model model);

// "c7", "oPos". Without what it is relative to.
std::string nameRegister(const Register& reg);

// How many registers a matrix instruction reads after the one that its second source names.
int countFurtherRows(Opcode opcode);

// How deep blocks may stand in each other, and loops among them.
constexpr int maximumNesting = 24;
constexpr int maximumLoopNesting = 4;

// Null for a stream that is not valid; `error` then says why. A program that comes out is sound: every instruction and
// register exists in its model, blocks are closed, subroutines are there and never call themselves. The numbers of
// registers and semantics may be beyond what devices have, and so may the length: see `findExcess`.
std::optional<Program> decode(std::span<const uint32_t> tokens, std::string* error = nullptr);

// The instructions must exist in the program's model.
std::vector<uint32_t> encode(const Program& program);

// How many tokens a stream of unknown length has, end token included; 0 when it stops making sense before its end, or
// has none within a million tokens. The shader calls of the device are given no length.
size_t measure(const uint32_t* tokens);

// The first register that the model has not got so many of, or that is declared with a semantic above 15; none when the
// program is within the limits.
std::optional<Register> findExcess(const Program& program);

struct SlotCount {
    int arithmetic = 0;  // all instructions, where the model does not tell the kinds apart
    int texture = 0;
};
SlotCount countSlots(const Program& program);

}  // namespace shader

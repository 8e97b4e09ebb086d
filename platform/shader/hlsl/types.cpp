/*
 * Holds the shared type objects and answers questions about how a type is laid out as a row of
 * numbers. Numeric types come from one constant table, which lets `sameType` settle them by
 * address. `baseAt` goes down through arrays and structs by repeated calls of `partAt`, each of
 * which narrows the offset to the part it enters.
 */
#include "shader/hlsl/types.h"

#include <algorithm>
#include <array>

namespace shader::hlsl {

namespace {

// Ordered by base, then rows 0 to 4, then columns 1 to 4. A float4x3 has base 3 and stands at (3 *
// 5 + 4) * 4 + 3 - 1 = 78 of 80, with size 12; a float3 has rows 0 and size 3.
constexpr auto numericTypes = [] {
    std::array<Type, 4 * 5 * 4> types{};
    for (uint8_t base = 0; base < 4; ++base) {
        for (uint8_t rows = 0; rows < 5; ++rows) {
            for (uint8_t columns = 1; columns < 5; ++columns) {
                types[(base * 5 + rows) * 4 + columns - 1] = {static_cast<Base>(base), rows, columns,
                                                              static_cast<uint32_t>((rows ? rows : 1) * columns)};
            }
        }
    }
    return types;
}();

}  // namespace

// These have external linkage only because the header declares them `extern` first; `constexpr`
// alone would keep them local to this file.
constexpr Type voidType{Base::Void, 0, 0, 0};
constexpr Type samplerType{Base::Sampler, 0, 0, 1};
constexpr Type textureType{Base::Texture, 0, 0, 1};
constexpr Type stringType{Base::String, 0, 0, 0};

// Nothing is checked: `base` must be `Float` or below, `rows` at most 4 and `columns` 1 to 4, or
// the index leaves the table or hits another type.
const Type* numericType(Base base, uint32_t rows, uint32_t columns) {
    return &numericTypes[(static_cast<size_t>(base) * 5 + rows) * 4 + columns - 1];
}

const Member* Struct::find(Name member) const {
    for (const Member& candidate : members) {
        if (candidate.name == member) return &candidate;
    }
    return nullptr;
}

// Only for arrays and structs, with an offset inside the type; a numeric type has no `structure`
// to look into.
const Type* partAt(const Type* type, uint32_t& offset) {
    if (type->element) {
        offset %= type->element->size;
        return type->element;
    }
    const List<Member>& members = type->structure->members;
    // Finds the first member that starts beyond the offset; the one before it holds the number.
    // With members at 0, 3 and 4, offset 3 finds the third, so the second is returned and the
    // offset becomes 0. Members must be sorted by offset, the first at 0.
    const Member* const after = std::upper_bound(members.begin(), members.end(), offset,
                                                 [](uint32_t at, const Member& member) { return at < member.offset; });
    offset -= after[-1].offset;
    return after[-1].type;
}

Base baseAt(const Type* type, uint32_t offset) {
    while (type->element || type->structure) type = partAt(type, offset);
    return type->base;
}

// Arrays are compared by size and then by element, since equal ones may be separate objects.
// Structs are equal only if they share one `Struct`; the same members are not enough.
bool sameType(const Type* a, const Type* b) {
    if (a == b) return true;
    if (a->element && b->element) return a->size == b->size && sameType(a->element, b->element);
    return !a->element && !b->element && a->structure && a->structure == b->structure;
}

// Lengths are gathered from the outermost array inwards, so two arrays of three floats read
// "float[2][3]". The list of names follows the order of `Base` and has none for `Struct`, whose
// name comes from `structure`.
std::string describe(const Type* type, const Names& names) {
    constexpr const char* bases[] = {"bool", "int", "half", "float", "void", "sampler", "texture", "string"};
    std::string lengths;
    for (; type->element; type = type->element) lengths += '[' + std::to_string(type->count()) + ']';
    std::string text =
        type->structure ? std::string(names.text(type->structure->name)) : bases[static_cast<size_t>(type->base)];
    if (type->isNumeric() && type->rows) text += std::to_string(type->rows) + 'x';
    if (type->isNumeric() && (type->rows || type->columns > 1)) text += std::to_string(type->columns);
    return text + lengths;
}

}  // namespace shader::hlsl

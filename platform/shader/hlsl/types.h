#pragma once

#include <cstdint>
#include <string>

#include "shader/hlsl/messages.h"
#include "shader/hlsl/names.h"

namespace shader::hlsl {

// In the order in which mixed operands are widened. Half has float's precision, but is a type of its own: functions are
// chosen by it.
enum class Base : uint8_t { Bool, Int, Half, Float, Void, Sampler, Texture, String, Struct };

struct Struct;

// A value of any type is a row of numbers: a vector's components, a matrix row by row, the members or elements in turn.
struct Type {
    Base base;
    uint8_t rows;                   // 0 for scalars and vectors
    uint8_t columns;                // 1 for a scalar
    uint32_t size;                  // how many numbers
    const Type* element = nullptr;  // of an array
    const Struct* structure = nullptr;

    bool isArray() const { return element; }
    bool isNumeric() const { return base <= Base::Float && !element; }
    bool isScalar() const { return isNumeric() && size == 1; }
    bool isVector() const { return isNumeric() && rows == 0; }  // scalars among them
    bool isMatrix() const { return isNumeric() && rows != 0; }
    bool isSampler() const { return base == Base::Sampler && !element; }
    bool isSamplers() const { return isSampler() || (element && element->isSamplers()); }
    uint32_t count() const { return size / element->size; }
    // A struct has one even when all its members are gone: texts leave out what they don't need.
    bool hasValue() const { return size || (structure && !element); }
};

struct Semantic {
    Name name = 0;  // upper case, without its number; 0 for none
    uint32_t index = 0;
};

struct Member {
    Name name;
    const Type* type;
    uint32_t offset;
    Semantic semantic;
    bool rowMajor;
    Place place;
};

struct Struct {
    Name name;
    List<Member> members;

    const Member* find(Name member) const;
};

// There is one object for each numeric type, so that equal types have equal addresses.
const Type* numericType(Base base, uint32_t rows, uint32_t columns);
inline const Type* vectorType(Base base, uint32_t size) {
    return numericType(base, 0, size);
}
extern const Type voidType, samplerType, textureType, stringType;

// The member or element that holds the number `offset` of an array or struct; `offset` becomes its place in there.
const Type* partAt(const Type* type, uint32_t& offset);
// What kind of number, or sampler, stands at `offset`.
Base baseAt(const Type* type, uint32_t offset);

bool sameType(const Type* a, const Type* b);
// As an author would write it: "float4x3", "half2[4]".
std::string describe(const Type* type, const Names& names);

}  // namespace shader::hlsl

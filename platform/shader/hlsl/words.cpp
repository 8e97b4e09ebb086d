/*
 * Fills the table of known names in a fixed order, so that a name's number alone tells what it is.
 * The language's words come first, then 21 names for each numeric base, then the intrinsics.
 * Finding a numeric type is therefore arithmetic on the number.
 */
#include "shader/hlsl/words.h"

#include <cassert>
#include <iterator>
#include <string>

#include "shader/hlsl/intrinsics.h"

namespace shader::hlsl {

namespace {

// clang-format off
constexpr const char* words[] = {
    "",
    "const", "static", "uniform", "extern", "volatile", "shared", "inline", "nointerpolation", "precise", "unsigned", "in", "out", "inout", "row_major", "column_major",
    "struct", "typedef", "if", "else", "for", "while", "do", "switch", "case", "default", "return", "break", "continue", "discard", "true", "false", "register",
    "sampler", "sampler1D", "sampler2D", "sampler3D", "samplerCUBE", "sampler_state",
    "texture", "texture1D", "texture2D", "texture3D", "textureCUBE", "string", "void", "vector", "matrix", "technique", "Technique", "Texture", "VertexShader", "PixelShader", "vertexshader", "pixelshader", "mul",
    "dword", "DWORD", "VECTOR", "MATRIX",
    "loop", "unroll", "branch", "flatten", "fastopt", "main",
};
// This compares the lengths alone. The order must match the enum as well, since a word's place
// here becomes its number.
static_assert(std::size(words) == Word::Count);

// Doubles are computed as floats, like everything else here.
constexpr struct { const char* name; Base base; } numbers[] = {
    {"bool", Base::Bool}, {"int", Base::Int}, {"uint", Base::Int}, {"half", Base::Half}, {"float", Base::Float}, {"double", Base::Float},
};
// clang-format on

constexpr Name shapes = 1 + 4 + 16;  // float, float1 to float4, float1x1 to float4x4

}  // namespace

const Names& knownWords() {
    static const Names known = [] {
        Names names;
        for (const char* word : words) names.intern(word);
        for (const auto& [name, base] : numbers) {
            names.intern(name);
            for (char columns = '1'; columns <= '4'; ++columns) names.intern(std::string(name) + columns);
            for (char rows = '1'; rows <= '4'; ++rows) {
                for (char columns = '1'; columns <= '4'; ++columns) {
                    names.intern(std::string(name) + rows + 'x' + columns);
                }
            }
        }
        // Has to come before the intrinsics add their names. A spelling that occurred twice would
        // be interned once, leave the count short and shift the numbers after it.
        assert(names.count() == Word::Count + std::size(numbers) * shapes);
        internIntrinsics(names);
        return names;
    }();
    return known;
}

// Undoes the numbering of knownWords(). For "float4x3" the base is entry 4 and the shape 5 + 3 * 4
// + 2 = 19, so the index is 4 * 21 + 19 = 103. Division and remainder give 4 and 19 back, and 14 /
// 4 + 1 and 14 % 4 + 1 make four rows of three columns. Shape 0, the bare name, gives the same
// type as shape 1.
const Type* findNumericType(Name name) {
    if (name < Word::Count || name >= Word::Count + std::size(numbers) * shapes) return nullptr;
    const Name index = name - Word::Count;
    const Base base = numbers[index / shapes].base;
    const Name shape = index % shapes;
    if (shape < 5) return vectorType(base, shape ? shape : 1);
    return numericType(base, (shape - 5) / 4 + 1, (shape - 5) % 4 + 1);
}

}  // namespace shader::hlsl

#pragma once

#include <string_view>

#include "shader/tokens.h"

// The words that assembler and disassembler share, beside those in the tables of instructions and registers.
namespace shader {

// By the number of the usage, the comparison and the kind of texture.
constexpr std::string_view usageNames[] = {"position", "blendweight", "blendindices", "normal",     "psize",
                                           "texcoord", "tangent",     "binormal",     "tessfactor", "positiont",
                                           "color",    "fog",         "depth",        "sample"};
constexpr std::string_view comparisonNames[] = {"", "gt", "eq", "ge", "lt", "ne", "le"};
constexpr std::string_view textureNames[] = {"", "", "2d", "cube", "volume"};

// What follows the instruction's name, for the bits of its result.
struct ResultSuffix {
    std::string_view text;
    int8_t shift;
    bool Destination::*flag;
};
constexpr ResultSuffix resultSuffixes[] = {
    {"x2", 1, nullptr},
    {"x4", 2, nullptr},
    {"x8", 3, nullptr},
    {"d2", -1, nullptr},
    {"d4", -2, nullptr},
    {"d8", -3, nullptr},
    {"sat", 0, &Destination::saturate},
    {"pp", 0, &Destination::partialPrecision},
    {"centroid", 0, &Destination::centroid},
};

// What stands before and after a source register, by the modifier's number.
struct SourceAffix {
    std::string_view before, after;
};
constexpr SourceAffix sourceAffixes[] = {
    {"", ""},    {"-", ""},    {"", "_bias"}, {"-", "_bias"}, {"", "_bx2"}, {"-", "_bx2"}, {"1-", ""},
    {"", "_x2"}, {"-", "_x2"}, {"", "_dz"},   {"", "_dw"},    {"", "_abs"}, {"-", "_abs"}, {"!", ""},
};

}  // namespace shader

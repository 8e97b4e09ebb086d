#pragma once

#include "shader/hlsl/types.h"

namespace shader::hlsl {

// The language's own words: the first names of every compilation, so that a comparison with a constant finds them.
// clang-format off
namespace Word {
enum : Name {
    None,
    Const, Static, Uniform, Extern, Volatile, Shared, Inline, NoInterpolation, Precise, Unsigned, In, Out, InOut, RowMajor, ColumnMajor,
    Struct, Typedef, If, Else, For, While, Do, Switch, Case, Default, Return, Break, Continue, Discard, True, False, Register,
    Sampler, Sampler1D, Sampler2D, Sampler3D, SamplerCube, SamplerState,
    Texture, Texture1D, Texture2D, Texture3D, TextureCube, String, Void, Vector, Matrix, Technique, CapitalTechnique, CapitalTexture, VertexShader, PixelShader, SmallVertexShader, SmallPixelShader, Mul,
    SmallDword, Dword, CapitalVector, CapitalMatrix,
    Loop, Unroll, Branch, Flatten, FastOpt, Main,
    Count,
};
}
// clang-format on

// Knows the words above, the names of the numeric types and those of the intrinsic functions.
const Names& knownWords();
// Null for a name that is none of a numeric type: "float4x3", "half".
const Type* findNumericType(Name name);

}  // namespace shader::hlsl

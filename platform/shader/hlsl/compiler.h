#pragma once

#include <d3dx9.h>

#include <string>
#include <string_view>
#include <vector>

// Compiles HLSL, the shading language of Direct3D 9, to token streams. The stages, each in files of its own:
//
//   preprocessor   text to tokens, macros and included files
//   parser         tokens to functions whose expressions know their types (expressions, intrinsics)
//   lowering       the entry function to a graph of numbers: calls, loops and conditions are gone
//   selection      which numbers are computed, and by what instructions
//   generation     the order of the instructions and their registers
namespace shader::hlsl {

struct Request {
    std::string_view text;
    std::string_view file;  // what messages call the text
    std::string_view entry = "main";
    std::string_view profile;
    DWORD flags = 0;  // D3DXSHADER_*
    const D3DXMACRO* defines = nullptr;
    ID3DXInclude* include = nullptr;
    std::string* stages = nullptr;  // gets what the stages between text and tokens made, for people to read
};

struct Result {
    std::vector<uint32_t> tokens;  // empty when the text did not compile
    std::string messages;
};

Result compile(const Request& request);

}  // namespace shader::hlsl

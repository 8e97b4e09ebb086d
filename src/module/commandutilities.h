#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace renderer {

// Utilities for developers, which run without a host. They report every problem as a warning (platform::showWarning).

// The arguments of a command line by the rules of the system that these utilities come from: blanks separate them,
// except between quotes; a quote after an odd number of backslashes is a character like any other. Backslashes stand
// for themselves elsewhere, as in paths.
std::vector<std::string> splitCommandLine(std::string_view text);

// "FILE PROFILE": compiles an HLSL file, and writes to the current folder its assembly text (shader.cod), its byte code
// (shader.bin) and that as an array in C++ (shader.cpp).
void writeShaderCode(std::string_view commandLine);

// "OUT SOURCE": turns the six pictures SOURCE_ft.dds, _bk, _lt, _rt, _up and _dn (+Z, -Z, +X, -X, +Y, -Y) into one that
// goes around the horizon, 512 x 256 texels, and saves it as OUT.
void writeSphereMap(std::string_view commandLine);

}  // namespace renderer

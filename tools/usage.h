#pragma once

#include <cstdio>
#include <optional>
#include <string_view>

// Explains a program that is asked to with --help, which is no fault, or called with a wrong number of arguments. Gives
// the program's exit code then, and nothing when it is to work.
inline std::optional<int> explain(int argc, char** argv, int least, int most, const char* text) {
    const bool asked = argc > 1 && std::string_view(argv[1]) == "--help";
    const int given = argc - 1;
    if (!asked && given >= least && given <= most) return std::nullopt;
    std::fputs(text, asked ? stdout : stderr);
    return asked ? 0 : 2;
}

// Runs a utility of a module from a shell.

#include "usage.h"

#include <system.h>

#include <cstdio>

constexpr const char* usage = R"(norvane_runexport MODULE FUNCTION "ARGUMENTS"

Runs a function that a module has for developers, and ends with 1 when it reported a problem:

    norvane_runexport Norvane.so shcode "water.hlsl ps_3_0"

  MODULE     a library; without a folder, one beside this program
  FUNCTION   of Norvane.so:
               shcode "FILE PROFILE"    compiles an HLSL file into this folder: shader.cod is its assembly, shader.bin
                                        its byte code, shader.cpp the same as an array in C++
               sphereMap "OUT SOURCE"   joins SOURCE_ft.dds, _bk, _lt, _rt, _up and _dn to a picture that goes around
                                        the horizon
  ARGUMENTS  all in one; names with blanks in quotes of their own
)";

int main(int argc, char** argv) {
    if (const auto exitCode = explain(argc, argv, 3, 3, usage)) return *exitCode;
    // A module without a folder lies beside this program.
    const std::filesystem::path path(argv[1]);
    std::string reason;
    // "Norvane.so" has no parent path and is looked for beside the program, while "./Norvane.so"
    // has the parent "." and stays relative to the current folder.
    const platform::SharedLibrary module(path.has_parent_path() ? path : platform::programFolder() / path, &reason);
    using Utility = void (*)(uint32_t window, void* module, const char* arguments, int show);
    // The cast can't check a signature, so a function named on the command line must have exactly
    // these four parameters.
    const auto run = reinterpret_cast<Utility>(module.find(argv[2]));
    // Both a library that did not load and a name that it lacks end here; the module's own state
    // tells which message fits. The 2 keeps this apart from a problem that the function reported.
    if (!run) {
        std::fprintf(stderr, "%s\n", module ? "There is no such function: --help lists them." : reason.c_str());
        return 2;
    }
    bool reported = false;
    // The function returns nothing, so a warning is the one sign of a problem, and the hook has to
    // be in place before the call.
    platform::setWarningHook([&](std::u16string_view, std::u16string_view) { reported = true; });
    run(0, nullptr, argv[3], 0);
    return reported ? 1 : 0;
}

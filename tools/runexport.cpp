// norvane_runexport MODULE FUNCTION "ARGUMENTS"
//
// Runs a utility of a module from a shell, as in: norvane_runexport Norvane.so shcode "water.hlsl ps_3_0"
// Ends with 1 when the utility reported a problem.

#include <system.h>

#include <cstdio>

int main(int argc, char** argv) {
    if (argc != 4) {
        std::fprintf(stderr, "Usage: norvane_runexport MODULE FUNCTION \"ARGUMENTS\"\n");
        return 2;
    }
    // A module without a folder lies beside this program.
    const std::filesystem::path path(argv[1]);
    std::string reason;
    const platform::SharedLibrary module(path.has_parent_path() ? path : platform::programFolder() / path, &reason);
    using Utility = void (*)(uint32_t window, void* module, const char* arguments, int show);
    const auto run = reinterpret_cast<Utility>(module.find(argv[2]));
    if (!run) {
        std::fprintf(stderr, "%s\n", module ? "There is no such function." : reason.c_str());
        return 2;
    }
    bool reported = false;
    platform::setWarningHook([&](std::u16string_view, std::u16string_view) { reported = true; });
    run(0, nullptr, argv[3], 0);
    return reported ? 1 : 0;
}

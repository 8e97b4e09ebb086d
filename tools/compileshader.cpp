// Shows what the shader compiler makes of a text.

#include "shader/assembly.h"
#include "shader/constanttable.h"
#include "shader/hlsl/compiler.h"
#include "usage.h"

#include <cstdio>
#include <fstream>

constexpr const char* usage = R"(norvane_compileshader PROFILE FILE [stages]

Shows the assembly of a shader, the registers of its constants and the number of its instructions:

    norvane_compileshader ps_2_0 effect/blur.hlsl

  PROFILE  vs_1_1, vs_2_0, vs_3_0, ps_2_0 or ps_3_0
  FILE     HLSL text with a function main
  stages   shows the steps in between too, for who works on the compiler
)";

// The listing goes to standard output and the compiler's messages to standard error, so either can
// be redirected alone. The exit code is 1 when the file can't be opened or the result holds no
// program.
int main(int argc, char** argv) {
    if (const auto exitCode = explain(argc, argv, 2, 3, usage)) return *exitCode;
    std::ifstream file(argv[2], std::ios::binary);
    if (!file) {
        std::fprintf(stderr, "can't open %s\n", argv[2]);
        return 1;
    }
    const std::string text(std::istreambuf_iterator<char>(file), {});
    const std::string profile = std::string("profile_") + argv[1];
    // For ps_2_0 the text sees profile_ps_2_0 and profile_ps, both as 1. A profile that doesn't
    // begin with p counts as a vertex shader. The empty entry ends the list, and "profile" must
    // live until compile returns, because the list points into it.
    const D3DXMACRO defines[] = {{profile.c_str(), "1"}, {argv[1][0] == 'p' ? "profile_ps" : "profile_vs", "1"}, {}};
    std::string stages;
    const shader::hlsl::Result result = shader::hlsl::compile({.text = text,
                                                               .file = argv[2],
                                                               .profile = argv[1],
                                                               .defines = defines,
                                                               .stages = argc > 3 ? &stages : nullptr});
    // Stages and messages come out before the check below, so a text that fails to compile still
    // shows why.
    std::fputs(stages.c_str(), stdout);
    std::fputs(result.messages.c_str(), stderr);
    const auto program = shader::decode(result.tokens);
    if (!program) return 1;
    std::fputs(shader::disassemble(*program).c_str(), stdout);
    // The table is expected in the first comment of the program.
    if (const auto table = shader::decodeConstantTable(program->comments.at(0))) {
        for (const shader::Constant& constant : table->constants) {
            // The register set picks a letter: 0 is b, 1 is i, 2 is c and 3 is s. Set 2 with index
            // 4 prints c4.
            std::printf("// %s: %c%d, %d registers\n", constant.name.c_str(), "bics"[constant.set],
                        constant.registerIndex, constant.registerCount);
        }
    }
    const shader::SlotCount slots = shader::countSlots(*program);
    std::printf("// %d arithmetic and %d texture instructions\n", slots.arithmetic, slots.texture);
    return 0;
}

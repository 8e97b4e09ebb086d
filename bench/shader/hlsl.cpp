/*
 * Times how long ten shader texts take to become byte code here, against glslang, which parses,
 * links and writes SPIR-V from the same texts. The list is read from disk on first use and kept.
 * Both sides define the same two profile macros, so the same preprocessor branches are compiled.
 * The figure first remarks on the time and instruction count of each text, which also loads the
 * list before the ratio is taken. The process-wide state of glslang must be set up before its
 * first shader and is given back after the last.
 */
#include <glslang/Public/ResourceLimits.h>
#include <glslang/Public/ShaderLang.h>
#include <glslang/SPIRV/GlslangToSpv.h>

#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <vector>

#include "figure.h"
#include "shader/hlsl/compiler.h"
#include "shader/tokens.h"

// How long a material takes from its text to byte code, beside another compiler of the same language that does not
// optimise. That one knows no shader models: it sees the texts as the oldest profile that they fit.
namespace {

struct Text {
    const char* name;
    const char* profile;
    std::string text{};
};

std::vector<Text>& texts() {
    static std::vector<Text> all = [] {
        std::vector<Text> list = {
            {"diffuse.ps", "ps_2_0"},         {"diffuse.vs", "vs_2_0"},          {"diffuse_skinned.vs", "vs_2_0"},
            {"specular.ps", "ps_2_0"},        {"specular_clipped.ps", "ps_2_b"}, {"shadow_receiver.ps", "ps_2_0"},
            {"shadow_receiver.vs", "vs_2_0"}, {"composer_colors.ps", "ps_2_0"},  {"plant.vs", "vs_2_0"},
            {"depth_skinned.vs", "vs_2_0"},
        };
        for (Text& text : list) {
            std::ifstream file(std::string(SHADER_TEXTS "/generated/") + text.name, std::ios::binary);
            text.text.assign(std::istreambuf_iterator<char>(file), {});
            // A stream that could not open its file yields no characters and does not throw, so a
            // missing file ends here as an empty one does.
            if (text.text.empty()) throw std::runtime_error(std::string("there is no text ") + text.name);
        }
        return list;
    }();
    return all;
}

bool isPixel(const Text& text) {
    // The first letter decides: "ps_2_b" is a pixel profile, "vs_2_0" is not.
    return text.profile[0] == 'p';
}

std::vector<uint32_t> compile(const Text& text) {
    // Needs a name of its own, since the macro list below holds a bare pointer into it.
    const std::string own = std::string("profile_") + text.profile;
    // For "ps_2_b" these are profile_ps_2_b and profile_ps, both 1. The empty entry ends the list.
    const D3DXMACRO defines[] = {{own.c_str(), "1"}, {isPixel(text) ? "profile_ps" : "profile_vs", "1"}, {}};
    const shader::hlsl::Result result =
        shader::hlsl::compile({text.text, text.name, "main", text.profile, 0, defines, nullptr});
    if (result.tokens.empty()) throw std::runtime_error(text.name + (": " + result.messages));
    return result.tokens;
}

void compileElsewhere(const Text& text) {
    const EShLanguage stage = isPixel(text) ? EShLangFragment : EShLangVertex;
    const std::string defines = std::string("#define profile_") + text.profile + " 1\n#define profile_" +
                                (isPixel(text) ? "ps" : "vs") + " 1\n";
    const char* const source = text.text.data();
    const int length = static_cast<int>(text.text.size());
    glslang::TShader shader(stage);
    shader.setStringsWithLengths(&source, &length, 1);
    // The shader keeps pointers to the source, its length and this preamble, so all three must
    // live until the parse.
    shader.setPreamble(defines.c_str());
    shader.setEntryPoint("main");
    shader.setEnvInput(glslang::EShSourceHlsl, stage, glslang::EShClientVulkan, 100);
    shader.setEnvClient(glslang::EShClientVulkan, glslang::EShTargetVulkan_1_0);
    shader.setEnvTarget(glslang::EShTargetSpv, glslang::EShTargetSpv_1_0);
    shader.setAutoMapBindings(true);
    shader.setAutoMapLocations(true);
    const auto rules = static_cast<EShMessages>(EShMsgSpvRules | EShMsgVulkanRules | EShMsgReadHlsl);
    // Declared after the shader and so destroyed before it, as the program refers to the shader
    // that was added.
    glslang::TProgram program;
    std::vector<unsigned> code;
    if (shader.parse(GetDefaultResources(), 100, false, rules)) {
        program.addShader(&shader);
        if (program.link(rules)) {
            glslang::SpvOptions options;
            options.disableOptimizer = true;
            glslang::GlslangToSpv(*program.getIntermediate(stage), code, &options);
        }
    }
    // A failed parse or link leaves the code empty, so both arrive here.
    if (code.empty()) throw std::runtime_error(std::string(text.name) + ": " + shader.getInfoLog());
}

}  // namespace

FIGURE("shader.compile", 1.5) {
    glslang::InitializeProcess();
    for (const Text& text : texts()) {
        const std::vector<uint32_t> tokens = compile(text);
        const shader::SlotCount slots = shader::countSlots(*shader::decode(tokens));
        const double time = bench::milliseconds([&] { compile(text); }, 25);
        // Five characters of the number are enough: 1.234567 is shown as 1.234.
        bench::remark(std::string(text.name) + " for " + text.profile + ": " + std::to_string(time).substr(0, 5) +
                      " ms, " + std::to_string(slots.arithmetic + slots.texture) + " instructions");
    }
    const double result = bench::ratio(
        [] {
            for (const Text& text : texts()) compile(text);
        },
        [] {
            for (const Text& text : texts()) compileElsewhere(text);
        });
    glslang::FinalizeProcess();
    return result;
}

/*
 * Builds a pair of shaders and their vertex layout from one text, which declares inputs, then has
 * the code for vertices and, after a line "#", that for pixels. The text is split, wrapped in the
 * structures and globals that the code relies on, and compiled, pixels first, because their
 * profile decides which ones the vertices may use. One compiler serves both, so constants,
 * samplers and code of the first must be read before the second is compiled. What comes out tells
 * others where each named value belongs, in registers and in a vertex.
 */
#include "particles/particleshader.h"

#include "core/profile.h"
#include "foundation/values.h"
#include "particles/valuegenerators.h"
#include "shaders/shadercompiler.h"

namespace renderer {
namespace {

using Function = CPSysShader::Function;

constexpr uint8_t positionSize = 3;  // floats

struct Parameter {
    std::string name;  // as the shader knows it
    uint8_t size;
    Semantic semantic;
    uint32_t line;
};

// Every text begins with its line in the file, so that the compiler's messages count as the artist does.
struct Description {
    std::vector<Parameter> parameters;
    std::string auxiliaries;  // members of what goes from one shader to the other
    std::string vertexCode, pixelCode;
};

std::string lineMark(uint32_t line) {
    return "#line " + std::to_string(line) + '\n';
}

std::string quoted(std::string_view text) {
    return "\"" + std::string(text) + "\"";
}

std::string_view trimmed(std::string_view text) {
    constexpr std::string_view blanks = " \t\r\n\v\f";
    const size_t first = text.find_first_not_of(blanks);
    // Text of blanks alone gives an empty view; otherwise both ends lose their blanks and the
    // middle keeps them.
    return first == text.npos ? "" : text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

// "size@1:TEXCOORD1"
Parameter parseParameter(std::string_view text, uint32_t line) {
    // The example splits at the colon into "size@1" and "TEXCOORD1", and the first part at "@"
    // into the name "size" and the size 1. Blanks around each piece are dropped.
    const size_t colon = text.find(':');
    if (colon == text.npos) throw ParticleError("no semantic specified in parameter " + quoted(text));
    Parameter parameter;
    try {
        parameter.semantic = parseSemantic(trimmed(text.substr(colon + 1)));
    } catch (const std::runtime_error& error) {
        throw ParticleError(error.what());
    }

    const std::string_view value = trimmed(text.substr(0, colon));
    const size_t at = value.find('@');
    if (at == value.npos) throw ParticleError("no size specified in parameter " + quoted(text));
    uint32_t size = 0;
    // Sizes count floats, and a vertex element has room for one to four.
    if (!parseStrict(trimmed(value.substr(at + 1)), size) || size < 1 || size > 4)
        throw ParticleError("invalid size in parameter " + quoted(text));
    parameter.name = trimmed(value.substr(0, at));
    parameter.size = static_cast<uint8_t>(size);
    parameter.line = line;
    return parameter;
}

// The code of the vertices ends at a line "#", that of the pixels follows.
Description parseDescription(std::string_view text) {
    constexpr std::string_view parameterMark = "#param ", auxiliaryMark = "#aux ";
    Description result;
    result.vertexCode = lineMark(1);
    for (uint32_t number = 1;; ++number) {
        // The text ran out before a line "#" came. The current number is one past the last line
        // read.
        if (text.empty()) throw ParticleError("error reading vertex shader at line " + std::to_string(number - 1));
        const size_t end = std::min(text.find('\n'), text.size());
        const std::string_view whole = text.substr(0, end), line = trimmed(whole);
        // The last line may lack its line break, so the step must not go past the end.
        text.remove_prefix(std::min(end + 1, text.size()));
        if (line == "#") {
            result.pixelCode = lineMark(number + 1).append(text);
            break;
        }
        if (line.starts_with(parameterMark)) {
            result.parameters.push_back(parseParameter(line.substr(parameterMark.size()), number));
        } else if (line.starts_with(auxiliaryMark)) {
            result.auxiliaries.append(lineMark(number)).append(line.substr(auxiliaryMark.size())).append(";\n");
        } else {
            result.vertexCode += whole;
        }
        // Lines taken out above still leave an empty one here, so that the numbers of those after
        // them stay right.
        result.vertexCode += '\n';
    }
    constexpr size_t mostInputs = 16;
    if (result.parameters.size() > mostInputs)
        throw ParticleError("too many inputs (" + std::to_string(result.parameters.size()) + ")");
    return result;
}

std::string pixelText(const Description& description) {
    // The code for pixels has to define `calcColor`; the entry point that calls it is added here.
    return "struct PS_INPUT {\n" + description.auxiliaries + "};\n\n" + description.pixelCode +
           "\nhalf4 main(const PS_INPUT inp): COLOR {\nhalf4 color = calcColor(inp);\nreturn color;\n}\n";
}

std::string vertexText(const Description& description) {
    std::string text = "struct VS_INPUT {\nfloat4 Position: POSITION;\n";
    for (const auto& [name, size, semantic, line] : description.parameters) {
        // A size of 1 gives plain "float", a size of 3 gives "float3". The mark before it lets a
        // message about this input name its own line.
        text += lineMark(line) + "float" + (size == 1 ? "" : std::to_string(size)) + " " + name + ": " +
                semanticName(semantic.usage, semantic.usageIndex) + ";\n";
    }
    return text + "};\n\nstruct VS_OUTPUT {\nfloat4 Position: POSITION;\n" + description.auxiliaries +
           "};\n\nfloat4x4 FullTransform;\nfloat3 CameraPos;\nfloat3 DirVector;\nfloat3 RightVector;\n"
           "float3 UpVector;\n\n" +
           description.vertexCode;
}

std::pair<std::string, Function> splitFunction(const std::string& name) {
    // "sin_angle" gives "angle" with the sine, so a shader can ask for a function of a value by
    // the name alone. Names without a prefix are copied as they are.
    if (name.starts_with("sin_")) return {name.substr(4), Function::sine};
    if (name.starts_with("cos_")) return {name.substr(4), Function::cosine};
    return {name, Function::copy};
}

// What the compiler has to say about a text that fits no profile.
[[noreturn]] void reportCompilation(CShaderCompiler& compiler, const std::string& text, const char* profile,
                                    const std::string& message) {
    try {
        // The search for a profile ended without a message, so the text is compiled once more,
        // with one fixed profile, to get it. Should that go well, the plain message below is
        // thrown.
        compiler.compileOrThrow(text, profile);
    } catch (const CShaderCompiler::CompileError& error) {
        const std::string_view all = error.what();
        // Only what comes before "Shader body" is kept; without those words it is the whole
        // message.
        throw ParticleError(message + ": " + std::string(trimmed(all.substr(0, all.find("Shader body")))));
    }
    throw ParticleError(message);
}

bool isPlainSampler(const CShaderCompiler::Constant& constant) {
    // In D3DX the kinds of samplers follow D3DXPT_SAMPLER in the enumeration. Those for volumes
    // and cubes do not count as plain, so `readConstants` refuses them.
    return constant.type >= D3DXPT_SAMPLER && !constant.isVolumeOrCubeSampler();
}

CPSysShader::ConstantBlock readConstants(const CShaderCompiler& compiler, bool mayHaveSamplers) {
    CPSysShader::ConstantBlock block;
    // The first pass finds the span of registers in use and refuses other types; the second needs
    // the start of that span to place each constant.
    uint32_t first = UINT32_MAX, end = 0;
    for (const auto& [name, places] : compiler.constants()) {
        for (const CShaderCompiler::Constant& place : places) {
            if (mayHaveSamplers && isPlainSampler(place)) continue;
            if (place.type != D3DXPT_FLOAT) throw ParticleError("invalid parameter '" + name + "' type");
            first = std::min(first, place.registerIndex);
            end = std::max(end, place.registerIndex + place.registerCount);
        }
    }
    // A register in use makes the end at least 1, so 0 means that there are no float constants.
    if (end == 0) return block;
    block.firstRegister = first;
    // Gaps count, too: four registers from 2 on and one at 8 give a block of seven from 2 on. The
    // constant at 8 then starts at float (8 - 2) * 4 = 24.
    block.registerCount = end - first;
    for (const auto& [name, places] : compiler.constants()) {
        const auto [plainName, function] = splitFunction(name);
        for (const CShaderCompiler::Constant& place : places) {
            // Only samplers can be skipped here, as the first pass threw for the rest.
            if (place.type != D3DXPT_FLOAT) continue;
            block.constants.push_back({plainName, function, static_cast<uint16_t>((place.registerIndex - first) * 4),
                                       static_cast<uint8_t>(place.registerCount)});
        }
    }
    return block;
}

template <typename Shader>
ComPtr<Shader> createShader(Core& core, std::span<const DWORD> code, const char* message,
                            HRESULT (IDirect3DDevice9::*create)(const DWORD*, Shader**)) {
    ComPtr<Shader> shader;
    // The method is a pointer to a member, so that shaders of both kinds take the same way through
    // the recovery.
    const HRESULT result = core.createWithRecovery(RendererDevice::Recovery::final, {"psysshader", 1},
                                                   [&] { return (core.device()->*create)(code.data(), shader.put()); });
    if (FAILED(result)) throw ParticleError(message);
    return shader;
}

// Why the device refuses a layout. The position of a vertex has a semantic, too.
std::string describeClash(const CVertexDeclarationDesc& layout) {
    const auto semantic = [](const D3DVERTEXELEMENT9& element) { return std::pair(element.Usage, element.UsageIndex); };
    for (const D3DVERTEXELEMENT9& element : layout.elements()) {
        // Usage and index must both agree to clash. Without a clash the text is empty, and the
        // caller's message stands alone.
        if (std::ranges::count(layout.elements(), semantic(element), semantic) > 1)
            return ": several inputs have the semantic " + semanticName(element.Usage, element.UsageIndex);
    }
    return {};
}

}  // namespace

CPSysShader::CPSysShader(Core& core, std::string_view description) {
    const Description parts = parseDescription(description);
    const CProfile& profile = core.getProfile();
    CShaderCompiler compiler(core, core.vfs());
    // Set before the first compilation, so that both shaders see it.
    if (profile.variant() != CProfile::plain) compiler.addMacro("hdr_enabled", "1");

    const std::string pixels = pixelText(parts);
    const auto pixelProfile = compiler.choosePixelProfile(pixels, profile);
    if (!pixelProfile) reportCompilation(compiler, pixels, profile.pixelProfile2x(), "can't compile pixel shader");
    const bool isModel3 = pixelProfile->level > 0;
    // Only pixel shaders may have samplers here; in the code for vertices one ends in an
    // exception.
    pixelConstants_ = readConstants(compiler, true);
    for (const auto& [name, places] : compiler.constants()) {
        for (const CShaderCompiler::Constant& place : places) {
            if (isPlainSampler(place)) samplers_.push_back({name, static_cast<uint8_t>(place.registerIndex)});
        }
    }
    pixelShader_ =
        createShader(core, compiler.code(), "can't create pixel shader", &IDirect3DDevice9::CreatePixelShader);

    // Shaders of model 3 go with their like alone.
    const std::string vertices = vertexText(parts);
    using enum CShaderCompiler::VertexSkip;
    // With pixels of model 3 only vs_3_0 is left to choose, otherwise everything but that.
    if (!compiler.chooseVertexProfile(vertices, profile, isModel3 ? skipVS11 | skipVS2x : unsigned{skipVS30})) {
        reportCompilation(compiler, vertices, isModel3 ? "vs_3_0" : profile.vertexProfile2x(),
                          "can't compile vertex shader");
    }
    vertexConstants_ = readConstants(compiler, false);
    vertexShader_ =
        createShader(core, compiler.code(), "can't create vertex shader", &IDirect3DDevice9::CreateVertexShader);

    // Layouts have room for sixteen elements. What the code does not read needs none.
    CVertexDeclarationDesc layout;
    layout.addElement(0, D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION, 0);
    // Counted in floats, behind the three of the position.
    uint8_t offset = positionSize;
    for (const auto& [name, size, semantic, line] : parts.parameters) {
        if (compiler.hasInputSemantic(static_cast<D3DDECLUSAGE>(semantic.usage), semantic.usageIndex)) {
            layout.addElement(static_cast<uint16_t>(offset * sizeof(float)),
                              static_cast<D3DDECLTYPE>(D3DDECLTYPE_FLOAT1 + size - 1),
                              static_cast<D3DDECLUSAGE>(semantic.usage), static_cast<uint8_t>(semantic.usageIndex));
        }
        const auto [plainName, function] = splitFunction(name);
        inputs_.push_back({plainName, function, offset, size});
        // Inputs that the code does not read take their room in the vertex all the same. With
        // sizes 1 and 2 the inputs start at floats 3 and 4, and a vertex has 6 floats, or 24
        // bytes. Sixteen inputs of four floats end at 67, which fits the type.
        offset = static_cast<uint8_t>(offset + size);
    }
    vertexSize_ = offset * static_cast<uint32_t>(sizeof(float));
    declaration_ = core.vertexDeclarations().getDeclaration(layout);
    if (!declaration_.get()) throw ParticleError("can't create vertex declaration" + describeClash(layout));
}

bool CPSysShader::isLit() const {
    // Compares names without their prefix, and exactly, upper and lower case included.
    return std::ranges::find(inputs_, "Lighting", &Input::name) != inputs_.end();
}

}  // namespace renderer

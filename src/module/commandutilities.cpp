#include "module/commandutilities.h"

#include "core/shadercompiler.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "foundation/text.h"

#include <system.h>
#include <cstdio>

namespace renderer {

std::vector<std::string> splitCommandLine(std::string_view text) {
    std::vector<std::string> arguments;
    bool inArgument = false, quoted = false;
    size_t backslashes = 0;  // just before the current character
    for (const char character : text) {
        if (isSpace(character) && !quoted) {
            inArgument = false;
            backslashes = 0;
            continue;
        }
        if (!inArgument) arguments.emplace_back();
        inArgument = true;
        std::string& argument = arguments.back();
        if (character == '"') {
            argument.resize(argument.size() - (backslashes + 1) / 2);
            backslashes % 2 ? void(argument += '"') : void(quoted = !quoted);
        } else {
            argument += character;
        }
        backslashes = character == '\\' ? backslashes + 1 : 0;
    }
    return arguments;
}

namespace {

// A problem that is reported with its own words.
struct Report : std::runtime_error {
    using runtime_error::runtime_error;
};

std::string textOf(const ComPtr<ID3DXBuffer>& messages) {
    return messages ? static_cast<const char*>(messages->GetBufferPointer()) : "";
}

void writeFile(const char* name, std::string_view bytes) {
    File file = openFile(latin1ToWide(name), "wb");
    if (!file) throw except::cant_open_file(name);
    CWriteStream stream(std::move(file));
    stream.write(bytes.data(), static_cast<uint32_t>(bytes.size()));
    stream.finish();
}

std::string arrayText(std::span<const DWORD> tokens) {
    std::string text = "const DWORD ShaderCode[] = {";
    for (size_t i = 0; i < tokens.size(); ++i) {
        char number[16];
        std::snprintf(number, sizeof number, "0x%08x,", tokens[i]);
        text += i % 6 ? " " : "\n\t";
        text += number;
    }
    return text + "\n};\n";
}

void compileFile(const std::vector<std::string>& arguments) {
    if (arguments.size() != 2) throw Report("Usage: shcode filename profile");
    ComPtr<ID3DXBuffer> code, messages;
    D3DXCompileShaderFromFileA(arguments[0].c_str(), nullptr, nullptr, "main", arguments[1].c_str(), 0, code.put(),
                               messages.put(), nullptr);
    if (!code) throw Report("Error while compiling shader:\n" + textOf(messages));
    const auto assembly = disassembleShader(tokensOf(*code), false);
    if (!assembly) throw Report("Can't dissasemble shader");
    writeFile("shader.cod", *assembly);

    D3DXAssembleShader(assembly->data(), static_cast<UINT>(assembly->size()), nullptr, nullptr, 0, code.put(),
                       messages.put());
    if (!code) throw Report("Error while assembling shader:\n" + textOf(messages));
    const std::span<const DWORD> tokens = tokensOf(*code);
    writeFile("shader.bin", {reinterpret_cast<const char*>(tokens.data()), tokens.size_bytes()});
    writeFile("shader.cpp", arrayText(tokens));
}

}  // namespace

void writeShaderCode(std::string_view commandLine) {
    try {
        compileFile(splitCommandLine(commandLine));
    } catch (const Report& report) {
        platform::showWarning(u"ShaderCode", platform::toUtf16(report.what()));
    } catch (const std::exception& error) {
        platform::showWarning(u"ShaderCode", u"Error: " + errorTextToWide(error));
    }
}

}  // namespace renderer

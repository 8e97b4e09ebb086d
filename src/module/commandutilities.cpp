/*
 * Two utilities for developers, driven by a command line: one compiles a shader and writes it in
 * three forms, the other turns six cube faces into one panorama. run() is the way into both: it
 * splits the line, calls the utility and shows what it throws as a warning, so problems travel as
 * exceptions up to there. A Report is shown as it is; other exceptions get "Error: " in front.
 */
#include "module/commandutilities.h"

#include "foundation/colors.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "shaders/shadercompiler.h"
#include "textures/texturedata.h"

#include <system.h>
#include <cmath>
#include <cstdio>
#include <numbers>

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
        // An argument starts at its first character, even if that is a quote, so "" gives an empty
        // argument.
        if (!inArgument) arguments.emplace_back();
        inArgument = true;
        std::string& argument = arguments.back();
        if (character == '"') {
            // Half of the backslashes go, rounded up, which includes the one that escapes the
            // quote when their number is odd. Three before a quote: two go, one stays and the
            // quote is added. Two before a quote: one goes, one stays and quoting switches.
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
    // D3DX ends its messages with a zero, and leaves the buffer null when there are none.
    return messages ? static_cast<const char*>(messages->GetBufferPointer()) : "";
}

void writeFile(const char* name, std::string_view bytes) {
    File file = openFile(platform::toUtf16(name), "wb");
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
        // The remainder is 0 for tokens 0, 6 and 12, which start a new line.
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

    // Assembles the text just written instead of keeping the tokens of the HLSL step, so
    // shader.bin and shader.cpp match shader.cod. When this fails, shader.cod is already there and
    // the other two are not touched.
    D3DXAssembleShader(assembly->data(), static_cast<UINT>(assembly->size()), nullptr, nullptr, 0, code.put(),
                       messages.put());
    if (!code) throw Report("Error while assembling shader:\n" + textOf(messages));
    const std::span<const DWORD> tokens = tokensOf(*code);
    writeFile("shader.bin", {reinterpret_cast<const char*>(tokens.data()), tokens.size_bytes()});
    writeFile("shader.cpp", arrayText(tokens));
}

// A device of its own, which draws nothing: enough to load and save textures with.
ComPtr<IDirect3DDevice9> openScratchDevice() {
    ComPtr<IDirect3DDevice9> device;
    const auto direct3D = ComPtr<IDirect3D9>::adopt(Direct3DCreate9(D3D_SDK_VERSION));
    D3DPRESENT_PARAMETERS parameters = {};
    parameters.BackBufferWidth = 640;
    parameters.BackBufferHeight = 480;
    parameters.BackBufferCount = 1;
    parameters.SwapEffect = D3DSWAPEFFECT_COPY;
    parameters.Windowed = TRUE;
    if (!direct3D || FAILED(direct3D->CreateDevice(D3DADAPTER_DEFAULT, D3DDEVTYPE_NULLREF, 0,
                                                   D3DCREATE_SOFTWARE_VERTEXPROCESSING, &parameters, device.put())))
        throw std::runtime_error("can't create Direct3D device");
    return device;
}

ComPtr<IDirect3DSurface9> loadFace(IDirect3DDevice9& device, const std::string& name) {
    const File file = openFile(platform::toUtf16(name), "rb");
    if (!file) throw except::cant_open_file(name);
    const std::string bytes = fileToMemory(file.get());
    ComPtr<IDirect3DTexture9> texture;
    // Keeps the picture's own size, which need not be a power of two, and a single mip level.
    // Textures in the scratch pool are not bound by what the device can do.
    if (FAILED(D3DXCreateTextureFromFileInMemoryEx(
            &device, bytes.data(), static_cast<UINT>(bytes.size()), D3DX_DEFAULT_NONPOW2, D3DX_DEFAULT_NONPOW2, 1, 0,
            D3DFMT_FROM_FILE, D3DPOOL_SCRATCH, D3DX_DEFAULT, D3DX_DEFAULT, 0, nullptr, nullptr, texture.put())))
        throw std::runtime_error("error loading file \"" + name + "\"");
    ComPtr<IDirect3DSurface9> surface;
    texture->GetSurfaceLevel(0, surface.put());
    return surface;
}

// Columns go around the horizon, starting at +X; rows go down from 45 degrees above it to 45 degrees below.
CVector3 sphereMapDirection(UINT x, UINT y) {
    constexpr float pi = std::numbers::pi_v<float>;
    // 512 columns make the full circle: column 128 gives pi / 2, which is +Z, and column 256 gives
    // pi, which is -X.
    const float around = static_cast<float>(x) * pi / 256;
    // Rows 0 and 255 give cos(pi / 257) and cos(256 pi / 257), just inside 1 and -1. The
    // horizontal part has length 1, so these are almost 45 degrees up and down. The direction is
    // not normalized.
    const float down = static_cast<float>(y + 1) * pi / 257;
    return {std::cos(around), std::cos(down), std::sin(around)};
}

void mapSphere(const std::vector<std::string>& arguments) {
    if (arguments.size() != 2) throw Report("Usage: sphereMap out source");
    const ComPtr<IDirect3DDevice9> device = openScratchDevice();
    // sampleCube() gets the faces by their position in the list, so this order must stay.
    static constexpr const char* suffixes[] = {"_ft", "_bk", "_lt", "_rt", "_up", "_dn"};
    std::vector<CTextureData> faces;  // of any sizes: the ground often has less to show than the sky
    for (const char* suffix : suffixes) faces.emplace_back(*loadFace(*device, arguments[1] + suffix + ".dds"));

    constexpr UINT width = 512, height = 256;
    ComPtr<IDirect3DTexture9> texture;
    D3DLOCKED_RECT locked;
    if (FAILED(device->CreateTexture(width, height, 1, 0, D3DFMT_X8R8G8B8, D3DPOOL_SCRATCH, texture.put(), nullptr)) ||
        FAILED(texture->LockRect(0, &locked, nullptr, 0)))
        throw std::runtime_error("can't create the sphere map");
    for (UINT y = 0; y < height; ++y) {
        // Pitch counts bytes and may exceed the 2048 that 512 texels take, so the row is found in
        // bytes before the cast to texels.
        auto* row = reinterpret_cast<D3DCOLOR*>(static_cast<char*>(locked.pBits) + size_t{y} * locked.Pitch);
        for (UINT x = 0; x < width; ++x) row[x] = toARGB(sampleCube(faces, sphereMapDirection(x, y)));
    }
    // The texture must be unlocked before D3DX can read it for saving.
    texture->UnlockRect(0);
    if (FAILED(D3DXSaveTextureToFileW(platform::toUtf16(arguments[0]).c_str(), D3DXIFF_DDS, texture.get(), nullptr)))
        throw std::runtime_error("error saving texture to file \"" + arguments[0] + "\"");
}

void run(const WText& title, void (*utility)(const std::vector<std::string>&), std::string_view commandLine) {
    try {
        utility(splitCommandLine(commandLine));
    } catch (const Report& report) {
        // Caught before std::exception, from which Report derives, or usage texts would get the
        // prefix below as well.
        platform::showWarning(title, platform::toUtf16(report.what()));
    } catch (const std::exception& error) {
        platform::showWarning(title, u"Error: " + errorTextToWide(error));
    }
}

}  // namespace

void writeShaderCode(std::string_view commandLine) {
    run(u"ShaderCode", compileFile, commandLine);
}

void writeSphereMap(std::string_view commandLine) {
    run(u"SphereMap", mapSphere, commandLine);
}

}  // namespace renderer

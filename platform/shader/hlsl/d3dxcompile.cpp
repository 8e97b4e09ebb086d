/*
 * Offers the D3DX functions that compile HLSL on top of hlsl::compile. Both entry points check
 * their arguments and pass a request to compileText, which turns the result into buffers and a
 * constant table. Compiling from a file also finds includes in that file's folder when the caller
 * brings no handler. Each call of compileText raises one atomic counter, which
 * devicehooks::takeCompilations empties.
 */
#include <d3dx9.h>
#include <devicehooks.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <span>

#include "databuffer.h"
#include "shader/hlsl/compiler.h"

using namespace shader;

namespace {

std::atomic<unsigned> compilations;  // tools may compile with several threads

HRESULT compileText(const hlsl::Request& request, ID3DXBuffer** code, ID3DXBuffer** messages,
                    ID3DXConstantTable** constants) {
    // Cleared first, so that a failed compilation leaves null behind and not an old pointer.
    if (code) *code = nullptr;
    if (messages) *messages = nullptr;
    if (constants) *constants = nullptr;
    ++compilations;
    const hlsl::Result result = hlsl::compile(request);
    // This comes before the tokens are checked, so the caller gets messages with a success as well
    // as with a failure. detach leaves the reference to the caller.
    if (messages && !result.messages.empty()) *messages = platform::makeBuffer(result.messages).detach();
    if (result.tokens.empty()) return D3DXERR_INVALIDDATA;
    if (code) *code = platform::makeBuffer(std::as_bytes(std::span(result.tokens))).detach();
    return constants ? D3DXGetShaderConstantTable(result.tokens.data(), constants) : D3D_OK;
}

// Included files of a text that is a file itself stand beside it.
class FolderInclude final : public ID3DXInclude {
public:
    explicit FolderInclude(std::filesystem::path folder) : folder_(std::move(folder)) {}

    HRESULT Open(D3DXINCLUDE_TYPE, const char* fileName, const void*, const void** data, UINT* bytes) override {
        std::ifstream file(folder_ / fileName, std::ios::binary);
        if (!file) return E_FAIL;
        const std::string text(std::istreambuf_iterator<char>(file), {});
        // make_unique fills the array with zeros, so the extra byte ends the text, though it isn't
        // counted in bytes. Even an empty file gives a pointer that isn't null. Ownership passes
        // to the reader until Close.
        auto copy = std::make_unique<char[]>(text.size() + 1);
        text.copy(copy.get(), text.size());
        *bytes = static_cast<UINT>(text.size());
        *data = copy.release();
        return S_OK;
    }
    HRESULT Close(const void* data) override {
        delete[] static_cast<const char*>(data);
        return S_OK;
    }

private:
    std::filesystem::path folder_;
};

}  // namespace

unsigned devicehooks::takeCompilations() {
    // Reads and resets in one step, so a compilation that another thread counts meanwhile isn't
    // lost.
    return compilations.exchange(0);
}

HRESULT D3DXCompileShader(const char* text, UINT length, const D3DXMACRO* defines, ID3DXInclude* include,
                          const char* entry, const char* profile, DWORD flags, ID3DXBuffer** code,
                          ID3DXBuffer** messages, ID3DXConstantTable** constants) {
    if (!text || !entry || !profile) return D3DERR_INVALIDCALL;
    return compileText({{text, length}, "memory", entry, profile, flags, defines, include}, code, messages, constants);
}

HRESULT D3DXCompileShaderFromFileA(const char* path, const D3DXMACRO* defines, ID3DXInclude* include, const char* entry,
                                   const char* profile, DWORD flags, ID3DXBuffer** code, ID3DXBuffer** messages,
                                   ID3DXConstantTable** constants) {
    if (!path || !entry || !profile) return D3DERR_INVALIDCALL;
    std::ifstream file(path, std::ios::binary);
    if (!file) {
        if (messages) *messages = platform::makeBuffer("can't open " + std::string(path) + '\n').detach();
        return D3DXERR_INVALIDDATA;
    }
    const std::string text(std::istreambuf_iterator<char>(file), {});
    // For "fx/a.hlsl" an include of "b.hlsl" opens fx/b.hlsl. For plain "a.hlsl" the folder is
    // empty, and the name counts from the current directory.
    FolderInclude folder(std::filesystem::path(path).parent_path());
    return compileText({text, path, entry, profile, flags, defines, include ? include : &folder}, code, messages,
                       constants);
}

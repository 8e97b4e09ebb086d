/*
 * Each function turns its input into a program with assemble or decode, works on that and reports
 * the outcome as an HRESULT. Token streams arrive without a length, so measure finds one before
 * decode looks at them. Buffers and tables go out through detached pointers, whose reference then
 * belongs to the caller, and those out pointers are nulled first so that a failure leaves null
 * behind.
 */
#include <algorithm>

#include "databuffer.h"
#include "shader/assembly.h"
#include "shader/constanttable.h"
#include "shader/interface.h"
#include "shader/upgrade.h"

using namespace shader;

HRESULT D3DXAssembleShader(const char* text, UINT length, const D3DXMACRO* defines, ID3DXInclude*, DWORD,
                           ID3DXBuffer** code, ID3DXBuffer** messages) {
    if (code) *code = nullptr;
    if (messages) *messages = nullptr;
    // A list of macros ends with an entry without a name, so an empty list passes and one real
    // definition is refused.
    if (!text || (defines && defines->Name)) return D3DERR_INVALIDCALL;
    std::string error;
    const auto program = assemble({text, length}, &error);
    if (!program) {
        if (messages) *messages = platform::makeBuffer(error).detach();
        return D3DXERR_INVALIDDATA;
    }
    const std::vector<uint32_t> tokens = encode(*program);
    if (code) *code = platform::makeBuffer(std::as_bytes(std::span(tokens))).detach();
    return D3D_OK;
}

HRESULT D3DXDisassembleShader(const DWORD* tokens, BOOL colorCode, const char* comments, ID3DXBuffer** text) {
    if (!text) return D3DERR_INVALIDCALL;
    *text = nullptr;
    const auto program = decode({tokens, measure(tokens)});
    if (!program) return D3DXERR_INVALIDDATA;
    *text =
        platform::makeBuffer(disassemble(*program, {.comment = comments ? comments : "", .html = colorCode != FALSE}))
            .detach();
    return D3D_OK;
}

HRESULT D3DXGetShaderConstantTable(const DWORD* tokens, ID3DXConstantTable** constants) {
    if (!constants) return D3DERR_INVALIDCALL;
    *constants = nullptr;
    const auto program = decode({tokens, measure(tokens)});
    if (!program) return D3DXERR_INVALIDDATA;
    for (const std::vector<uint32_t>& comment : program->comments) {
        // The first comment that decodes as a table ends the search; others are passed over.
        if (auto table = decodeConstantTable(comment)) {
            *constants = makeConstantTable(std::move(*table)).detach();
            return D3D_OK;
        }
    }
    return D3DXERR_INVALIDDATA;
}

HRESULT D3DXGetShaderInputSemantics(const DWORD* tokens, D3DXSEMANTIC* semantics, UINT* count) {
    const auto program = decode({tokens, measure(tokens)});
    const auto current = program ? upgradePixelShader(*program) : std::nullopt;
    if (!current) return D3DXERR_INVALIDDATA;
    const std::vector<Binding> inputs = findInputs(*current);
    // What exceeds MAXD3DXSEMANTICS is dropped, and the count given back is the number after that
    // cut.
    const auto number = static_cast<UINT>(std::min<size_t>(inputs.size(), MAXD3DXSEMANTICS));
    if (semantics) {
        std::transform(inputs.begin(), inputs.begin() + number, semantics, [](const Binding& input) {
            return D3DXSEMANTIC{input.usage, input.usageIndex};
        });
    }
    if (count) *count = number;
    return D3D_OK;
}

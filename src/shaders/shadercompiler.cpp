/*
 * Compiles HLSL with D3DX and gathers what a caller needs to store a shader: the code, the
 * registers of its constants, and its vertex inputs. The public compile and choose methods all end
 * in `compile`, which replaces these results only when it succeeds. Afterwards `findConstant`
 * gives the places of a name, and the write functions turn them into lists for the drawing side.
 * The spans handed out point into the compiler object, so they must be used before the next
 * successful compilation.
 */
#include "shaders/shadercompiler.h"

#include "core/profile.h"
#include "foundation/bytebuffer.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "foundation/text.h"

#include <algorithm>
#include <deque>

namespace renderer {

namespace {

// Gives the compiler the files that a text includes, and keeps them until it is done.
class CInclude final : public ID3DXInclude {
public:
    explicit CInclude(IVfs& vfs) : vfs_(vfs) {}

    // Names are looked up from "effects/" even when an included file includes another, since the
    // parent's data is ignored. D3DX keeps using the returned pointer after this call, so the text
    // has to outlive it.
    HRESULT Open(D3DXINCLUDE_TYPE, const char* fileName, const void*, const void** data, UINT* bytes) override {
        const WText path = u"effects/" + latin1ToWide(fileName);
        const ReleasePtr<IVfsReader> file(vfs_.openReader(path.c_str()));
        if (!file) return E_FAIL;
        try {
            const std::string& text = texts_.emplace_back(fileToMemory(*file));
            *data = text.data();
            *bytes = static_cast<UINT>(text.size());
            return S_OK;
        } catch (const except::cant_read_file&) {
            // The exception must not travel through D3DX, so an unreadable file becomes a failed
            // compilation like a missing one.
            return E_FAIL;
        }
    }
    // Nothing to free here: the texts go with the object.
    HRESULT Close(const void*) override { return S_OK; }

private:
    IVfs& vfs_;
    // A deque, because growing it leaves its elements where they are. A vector would move the
    // strings, and short ones hold their characters inside themselves, so pointers already given
    // out would dangle.
    std::deque<std::string> texts_;
};

std::string errorText(const std::string& messages, std::string_view profile, std::string_view text) {
    return messages + "\n\nShader body (" + std::string(profile) + "):\n" + std::string(text);
}

// Without the table of constants, which the code does not need to run.
ComPtr<ID3DXBuffer> reassemble(ID3DXBuffer& code, DWORD flags) {
    // The table is a comment in the code, and the assembler drops comments. The text must be
    // plain, without colours, to be assembled again. If assembling fails, the result is null and
    // `compile` reports failure.
    const std::string text = disassembleShader(tokensOf(code), false).value_or("");
    ComPtr<ID3DXBuffer> result;
    D3DXAssembleShader(text.data(), static_cast<UINT>(text.size()), nullptr, nullptr, flags, result.put(), nullptr);
    return result;
}

// Calls `write` for each place, and tells it whether another one follows.
template <typename Write>
void writeList(CByteBuffer& program, std::span<const CShaderCompiler::Constant> places, Write&& write) {
    if (places.empty()) program.writeValue<uint8_t>(0);
    // The last place is recognised by its address, so `place` must stay a reference. Two places
    // give `write(a, true)` and `write(b, false)`; none gives the single 0.
    for (const CShaderCompiler::Constant& place : places) write(place, &place != &places.back());
}

}  // namespace

std::span<const DWORD> tokensOf(ID3DXBuffer& code) {
    // The span does not keep the buffer alive.
    return {static_cast<const DWORD*>(code.GetBufferPointer()), code.GetBufferSize() / sizeof(DWORD)};
}

std::optional<std::string> disassembleShader(std::span<const DWORD> code, bool colorCode) {
    ComPtr<ID3DXBuffer> text;
    if (code.empty() || FAILED(D3DXDisassembleShader(code.data(), colorCode, nullptr, text.put()))) return {};
    // The buffer counts the closing zero, which does not belong in the string.
    return std::string(static_cast<const char*>(text->GetBufferPointer()), text->GetBufferSize() - 1);
}

bool CShaderCompiler::compile(std::string_view text, std::string_view profile, Flags flags, std::string& messages) {
    // D3DX wants strings that end in a zero, which a `string_view` does not promise. The macros
    // below keep only pointers, so both strings have to live until the call is over.
    const std::string profileName(profile), profileMacro = "profile_" + profileName;
    const bool vertex = profile.starts_with("vs_");
    // Here `messages` stays as it was, so a caller gets no reason for the failure.
    if (!vertex && !profile.starts_with("ps_")) return false;

    std::vector<D3DXMACRO> macros;
    for (const auto& [name, value] : macros_) macros.push_back({name.c_str(), value.c_str()});
    macros.push_back({profileMacro.c_str(), "1"});
    macros.push_back({vertex ? "profile_vs" : "profile_ps", "1"});
    // The array is passed without a length; the pair of nulls ends it.
    macros.push_back({nullptr, nullptr});

    // Puts each column of a matrix into one register, which is the order in which `setConstant`
    // sends them.
    DWORD options = flags.extra | D3DXSHADER_PACKMATRIX_COLUMNMAJOR;
    if (device_->options().legacyShaderCompiler) {
        // No optimization level is passed in this case; `optimize` then only decides about the
        // reassembling below.
        options |= D3DXSHADER_USE_LEGACY_D3DX9_31_DLL;
    } else {
        options |= flags.optimize ? D3DXSHADER_OPTIMIZATION_LEVEL3 : D3DXSHADER_OPTIMIZATION_LEVEL0;
    }
    if (profile == "ps_3_0") options |= D3DXSHADER_PREFER_FLOW_CONTROL;

    CInclude include(*vfs_);
    ComPtr<ID3DXBuffer> code, errors;
    ComPtr<ID3DXConstantTable> table;
    const HRESULT result =
        D3DXCompileShader(text.data(), static_cast<UINT>(text.size()), macros.data(), &include, "main",
                          profileName.c_str(), options, code.put(), errors.put(), table.put());
    // There can be messages after a success too, such as warnings. The size includes the closing
    // zero.
    if (errors) messages.assign(static_cast<const char*>(errors->GetBufferPointer()), errors->GetBufferSize() - 1);
    if (FAILED(result) || !code) return false;
    // The table of constants was already handed out as an object of its own, so losing it from the
    // code does no harm.
    if (flags.optimize) code = reassemble(*code, flags.extra);
    if (!code) return false;

    // Every failure has returned by now without touching the members, so the last good result was
    // still whole.
    code_ = std::move(code);
    constants_.clear();
    D3DXCONSTANTTABLE_DESC tableDesc;
    table->GetDesc(&tableDesc);
    for (UINT i = 0; i < tableDesc.Constants; ++i) {
        D3DXCONSTANT_DESC desc;
        // Goes in as the room for descriptions and comes out as the number found. Places are
        // appended by name, so one that the table lists for two register sets ends with two, and
        // later with two entries in its list.
        UINT count = 1;
        if (FAILED(table->GetConstantDesc(table->GetConstant(nullptr, i), &desc, &count)) || count == 0) continue;
        constants_[desc.Name].push_back({desc.RegisterSet, desc.Type, desc.RegisterIndex, desc.RegisterCount});
    }
    // Starts with room for the maximum and is cut to the real number. If the inputs can't be read
    // there are none, but the compilation still counts as a success.
    UINT semanticCount = MAXD3DXSEMANTICS;
    semantics_.resize(semanticCount);
    if (FAILED(D3DXGetShaderInputSemantics(this->code().data(), semantics_.data(), &semanticCount))) semanticCount = 0;
    semantics_.resize(semanticCount);
    return true;
}

void CShaderCompiler::compileOrThrow(std::string_view text, const char* profile) {
    std::string messages;
    if (!compile(text, profile, {.optimize = true, .extra = 0}, messages))
        throw CompileError(errorText(messages, profile, text));
}

bool CShaderCompiler::tryCompile(std::string_view text, const char* profile) {
    std::string messages;
    return compile(text, profile, {.optimize = true, .extra = 0}, messages);
}

bool CShaderCompiler::compileForMaxPixelProfile(std::string_view text, bool throwOnError) {
    std::string messages;
    // Without validation, limits of the hardware don't make a correct text fail. Without
    // `optimize` the code is not reassembled either.
    if (compile(text, "ps_3_0", {.optimize = false, .extra = D3DXSHADER_SKIPVALIDATION}, messages)) return true;
    if (throwOnError) throw CompileError(errorText(messages, "max. ps_3_0", text));
    return false;
}

std::optional<CShaderCompiler::ChosenProfile> CShaderCompiler::choosePixelProfile(std::string_view text,
                                                                                  const CProfile& profile,
                                                                                  unsigned skip) {
    // Weakest first, as the first success wins. A null name leaves a candidate out: with `skip` =
    // 1 only "ps_3_0" can remain, at level 1.
    const ChosenProfile candidates[] = {
        {skip & skipPS2x ? nullptr : profile.pixelProfile2x(), 0},
        {skip & skipPS30 || !profile.allowsPS30() ? nullptr : "ps_3_0", 1},
    };
    // The search stops at once, so `code()` and the constants belong to the returned profile. If
    // none fits, they are still those of an earlier success.
    for (const ChosenProfile& candidate : candidates)
        if (candidate.name && tryCompile(text, candidate.name)) return candidate;
    return {};
}

std::optional<CShaderCompiler::ChosenProfile> CShaderCompiler::chooseVertexProfile(std::string_view text,
                                                                                   const CProfile& profile,
                                                                                   unsigned skip) {
    // The same for three levels: `skip` = 1 + 2 = 3 leaves at most "vs_3_0", at level 2.
    const ChosenProfile candidates[] = {
        {skip & skipVS11 ? nullptr : "vs_1_1", 0},
        {skip & skipVS2x ? nullptr : profile.vertexProfile2x(), 1},
        {skip & skipVS30 || !profile.allowsVS30() ? nullptr : "vs_3_0", 2},
    };
    for (const ChosenProfile& candidate : candidates)
        if (candidate.name && tryCompile(text, candidate.name)) return candidate;
    return {};
}

std::span<const DWORD> CShaderCompiler::code() const {
    return code_ ? tokensOf(*code_) : std::span<const DWORD>();
}

std::span<const CShaderCompiler::Constant> CShaderCompiler::findConstant(std::string_view name) const {
    // The map compares with `std::less<>`, so the lookup needs no `std::string`.
    const auto found = constants_.find(name);
    return found == constants_.end() ? std::span<const Constant>() : found->second;
}

bool CShaderCompiler::hasInputSemantic(D3DDECLUSAGE usage, uint32_t index) const {
    return std::ranges::any_of(semantics_, [&](const D3DXSEMANTIC& semantic) {
        return semantic.Usage == static_cast<UINT>(usage) && semantic.UsageIndex == index;
    });
}

void writeRegisterList(CByteBuffer& program, std::span<const CShaderCompiler::Constant> constant) {
    writeList(program, constant, [&](const CShaderCompiler::Constant& place, bool more) {
        program.writeTaggedShort(place.registerSet, static_cast<uint16_t>(place.registerIndex), more);
    });
}

void writeMatrixRegisterList(CByteBuffer& program, std::span<const CShaderCompiler::Constant> matrix) {
    writeList(program, matrix, [&](const CShaderCompiler::Constant& place, bool more) {
        // The additional count byte means that only a reader that expects counts can follow this
        // list.
        program.writeTaggedShortByte(place.registerSet, static_cast<uint16_t>(place.registerIndex),
                                     static_cast<uint8_t>(place.registerCount), more);
    });
}

void writeSamplerList(CByteBuffer& program, std::span<const CShaderCompiler::Constant> samplers) {
    writeList(program, samplers, [&](const CShaderCompiler::Constant& place, bool more) {
        program.writeFlaggedIndex(place.registerIndex, more);
    });
}

void writeTextureSamplerList(CByteBuffer& program, std::span<const CShaderCompiler::Constant> samplers) {
    writeList(program, samplers, [&](const CShaderCompiler::Constant& place, bool more) {
        // True for volumes as well as cubes. The mark shares the byte with the sampler number:
        // `forEachTextureSampler` reads 0x43 as sampler 2 with the mark, while `forEachSampler`
        // would make it sampler 66. The two kinds of list must not be mixed up.
        program.writeFlaggedRegisterByte(place.isVolumeOrCubeSampler(), place.registerIndex, more);
    });
}

}  // namespace renderer

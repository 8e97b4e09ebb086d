/*
 * Reads the list of static shaders, compiles their HLSL on request and hands out device shaders
 * together with the constants that users may set. The constructor fills one map of entries for
 * each stage; `create` looks an entry up there, shares the shader if it is still in use, and
 * otherwise compiles it. `CStaticShader` then gathers the constants and writes their registers
 * into one string. `CStaticShaderConstants::apply` reads that string back in step with its values,
 * so both must keep the same order: bools, longs, floats, colors.
 */
#include "shaders/staticshaders.h"

#include "core/contentplace.h"
#include "core/profile.h"
#include "foundation/bytebuffer.h"
#include "foundation/math.h"
#include "foundation/streams.h"
#include "foundation/text.h"
#include "foundation/xmldocument.h"
#include "shaders/shadercompiler.h"

#include <d3dx9.h>
#include <system.h>
#include <algorithm>
#include <cstring>

namespace renderer {

namespace {

// What the list may ask for, and which shader models that allows. The best one that the device has is taken.
struct ProfileRule {
    ShaderStage stage;
    std::u16string_view name;
    bool model1, model2, model3;
};

// clang-format off
constexpr ProfileRule profileRules[] = {
    {ShaderStage::vertex, u"vs_1_1",  true,  false, false},
    {ShaderStage::vertex, u"vs_2_0",  false, true,  false},
    {ShaderStage::vertex, u">vs_2_0", false, true,  true},
    {ShaderStage::vertex, u"vs_3_0",  false, false, true},
    {ShaderStage::pixel,  u"ps_2_0",  false, true,  false},
    {ShaderStage::pixel,  u">ps_2_0", false, true,  true},
    {ShaderStage::pixel,  u"ps_3_0",  false, false, true},
};
// clang-format on

// Null when the list asks for something unknown, or for more than there is.
const char* resolveProfile(ShaderStage stage, std::u16string_view wanted, const CProfile& profile) {
    const bool vertex = stage == ShaderStage::vertex;
    // The name decides the rule, the device's profile the result. With ">vs_2_0" a profile that
    // allows model 3 gets "vs_3_0", another one gets its 2.x profile. With "vs_3_0" there is
    // nothing to fall back to, and the result is null.
    for (const ProfileRule& rule : profileRules) {
        if (rule.stage != stage || rule.name != wanted) continue;
        if (rule.model3 && vertex && profile.allowsVS30()) return "vs_3_0";
        if (rule.model3 && !vertex && profile.allowsPS30()) return "ps_3_0";
        if (rule.model2) return vertex ? profile.vertexProfile2x() : profile.pixelProfile2x();
        return rule.model1 ? "vs_1_1" : nullptr;
    }
    return nullptr;
}

// "A;B=2": names, and what they stand for.
std::map<std::string, std::string> parseDefines(std::string_view text) {
    std::map<std::string, std::string> defines;
    while (!text.empty()) {
        const std::string_view entry = text.substr(0, text.find(';'));
        // The last entry has no semicolon after it, so the length is capped at what is left.
        text.remove_prefix(std::min(entry.size() + 1, text.size()));
        // For "A;B=2" the first entry has no equals sign: `equals` becomes 1, its size, and A gets
        // an empty value. The second splits at 1 into B and "2". Empty entries are skipped, and a
        // name that comes twice keeps its last value.
        const size_t equals = std::min(entry.find('='), entry.size());
        if (!entry.empty())
            defines[std::string(entry.substr(0, equals))] = entry.substr(std::min(equals + 1, entry.size()));
    }
    return defines;
}

// What a constant starts with, from the bits of its register.
float readDefault(const D3DXCONSTANT_DESC& desc, size_t component) {
    // A constant without an initial value in the shader's text starts at 0.
    if (!desc.DefaultValue) return 0;
    const char* bits = static_cast<const char*>(desc.DefaultValue) + component * 4;
    float number;
    int32_t integer;
    std::memcpy(&number, bits, 4);
    std::memcpy(&integer, bits, 4);
    // The register set decides how the bits are read, not the declared type: an int that lives in
    // a float register is stored as a float.
    return desc.RegisterSet == D3DXRS_FLOAT4 ? number : static_cast<float>(integer);
}

}  // namespace

// A shader

CStaticShader::CStaticShader(ShaderStage stage, ID3DXConstantTable& table) : stage(stage) {
    // The table may mix the types, while `apply` goes through them type by type. So registers are
    // gathered by type first and joined at the end.
    CByteBuffer lists[4];  // in the order of the members
    D3DXCONSTANTTABLE_DESC tableDesc;
    table.GetDesc(&tableDesc);
    for (UINT i = 0; i < tableDesc.Constants; ++i) {
        D3DXCONSTANT_DESC descs[2];
        // Goes in as the room in `descs` and comes back as the number of descriptions. Room for
        // two makes a constant with several of them show, and that one is skipped below.
        UINT count = 2;
        table.GetConstantDesc(table.GetConstant(nullptr, i), descs, &count);
        const D3DXCONSTANT_DESC& desc = descs[0];
        // A leading underscore marks what users may set. Matrices, arrays and other things that
        // need more than one register are left out.
        if (count != 1 || desc.Name[0] != '_' || desc.Rows > 1 || desc.RegisterCount != 1) continue;

        // Users see the name without its underscore: "_Gloss" becomes "Gloss".
        const std::string name = desc.Name + 1;
        const float value = readDefault(desc, 0);
        size_t list;
        // Three floats are taken for a color, whatever the name says.
        if (desc.Columns == 3 && desc.Type == D3DXPT_FLOAT) {
            colors.push_back({name, {value, readDefault(desc, 1), readDefault(desc, 2)}});
            list = 3;
        } else if (desc.Columns == 1 && desc.Type == D3DXPT_FLOAT) {
            floats.push_back({name, value});
            list = 2;
        } else if (desc.Columns == 1 && desc.Type == D3DXPT_INT) {
            longs.push_back({name, truncToInt(value)});
            list = 1;
        } else if (desc.Columns == 1 && desc.Type == D3DXPT_BOOL) {
            bools.push_back({name, value != 0});
            list = 0;
        } else {
            // Must skip the write below as well: a register without a value would shift all
            // constants after it.
            continue;
        }
        lists[list].writeTaggedShort(desc.RegisterSet, static_cast<uint16_t>(desc.RegisterIndex), false);
    }
    for (const CByteBuffer& list : lists) registers += list.bytes;
}

void CStaticShaderConstants::apply(IDirect3DDevice9& device) const {
    // One reader for all four tables. It moves on with each constant that is set, so no table may
    // be left out or change places.
    RegisterListReader registers(shader_->registers);
    const auto set = [&](const auto& table) {
        for (const auto& constant : table.constants) setConstant(device, shader_->stage, registers, constant.value);
    };
    set(bools_);
    set(longs_);
    set(floats_);
    set(colors_);
}

// The list

CStaticShaderDB::CStaticShaderDB(RendererDevice& device, IVfs& vfs) : device_(device), vfs_(vfs) {
    // Without the list there is no object: the constructor throws.
    const ReleasePtr<IVfsReader> file(vfs.openReader(u"effect/static.xml"));
    if (!file) throw std::runtime_error("can't open effect/static.xml");
    const ContentPlace place(device, "effect/static.xml");
    const xml::CXmlDocumentData document = xml::parseText(fileToMemory(*file));

    constexpr std::pair<ShaderStage, std::u16string_view> sections[] = {{ShaderStage::vertex, u"Vertex"},
                                                                        {ShaderStage::pixel, u"Pixel"}};
    for (const auto& [stage, name] : sections) {
        const int32_t index = document.root ? document.root->findChildElement(-1, name) : -1;
        // A list that lacks a section leaves that stage without shaders, which is no error.
        if (index < 0) continue;
        for (const auto& child : document.root->children[index]->asElement()->children)
            if (const xml::CXmlNodeElement* element = child->asElement()) addEntry(stage, *element);
    }
}

// An element that says something wrong is no shader, and nobody hears of it until one is missed.
void CStaticShaderDB::addEntry(ShaderStage stage, const xml::CXmlNodeElement& element) {
    const WText* fileName = element.findNamedEntry(u"Filename");
    const WText* wanted = element.findNamedEntry(u"Profile");
    const WText* definesText = element.findNamedEntry(u"Defines");
    // Settled while loading, so an entry that needs more than the profile allows is never added,
    // and `hasPixelShader` denies it.
    const char* profile = wanted ? resolveProfile(stage, *wanted, device_.getProfile()) : nullptr;
    std::string name, defines;
    if (!fileName || !profile || !wideToAscii(element.name, name)) return;
    if (definesText && !wideToAscii(*definesText, defines)) return;
    // The element's own name is the shader's name. If it comes twice in a section, the first one
    // stays. The stage is the index into `entries_`, so its values must be 0 and 1.
    entries_[static_cast<size_t>(stage)].try_emplace(name, Entry{*fileName, profile, parseDefines(defines), {}});
}

ComPtr<ID3DXBuffer> CStaticShaderDB::compile(const Entries::value_type& item) const {
    const auto& [name, entry] = item;
    // Logs the reason and gives the null that `compile` returns. Newlines at the end of the
    // compiler's messages are cut off.
    const auto fail = [&, &name = name, &entry = entry](std::string reason) {
        while (reason.ends_with('\n')) reason.pop_back();
        device_.log("Static shader " + name + " (" + entry.profile + "): " + reason, LogLevel::error);
        return nullptr;
    };
    const ReleasePtr<IVfsReader> file(vfs_.openReader((u"effect/" + entry.fileName).c_str()));
    if (!file) return fail("can't open " + platform::toUtf8(entry.fileName));
    std::string text;
    try {
        text = fileToMemory(*file);
    } catch (const except::cant_read_file& error) {
        // A file that cannot be read costs this one shader; the exception goes no further.
        return fail(error.what());
    }

    std::vector<D3DXMACRO> macros;
    // The macros point into the strings of the entry, which outlive the call of the compiler.
    for (const auto& [macro, value] : entry.defines) macros.push_back({macro.c_str(), value.c_str()});
    // D3DX finds the end of the list by this pair of nulls.
    macros.push_back({nullptr, nullptr});
    ComPtr<ID3DXBuffer> code, messages;
    D3DXCompileShader(text.data(), static_cast<UINT>(text.size()), macros.data(), nullptr, "main", entry.profile, 0,
                      code.put(), messages.put(), nullptr);
    // The code itself is the test for success. Messages that come along with code, such as
    // warnings, are not logged.
    if (!code) return fail(messages ? static_cast<const char*>(messages->GetBufferPointer()) : "no code");
    return code;
}

// Asking for shaders

template <typename Shader>
std::shared_ptr<const StaticShader<Shader>> CStaticShaderDB::create(ShaderStage stage, std::string_view name,
                                                                    unsigned line) {
    Entries& entries = entries_[static_cast<size_t>(stage)];
    const auto found = entries.find(name);
    if (found == entries.end()) return nullptr;
    // The cast holds because each stage has its own map, and the callers below pair the pixel
    // stage with pixel shaders and the vertex stage with vertex shaders.
    if (const auto live = found->second.live.lock()) return std::static_pointer_cast<const StaticShader<Shader>>(live);

    const ComPtr<ID3DXBuffer> code = compile(*found);
    // A failure isn't remembered: the next request compiles, and logs, again.
    if (!code) return nullptr;
    // Points into the buffer of `code`, which therefore has to live until the shader and its
    // constant table are made.
    const DWORD* tokens = tokensOf(*code).data();
    ComPtr<ID3DXConstantTable> table;
    ComPtr<Shader> shader;
    const auto createShader = [&] {
        if constexpr (std::is_same_v<Shader, IDirect3DVertexShader9>)
            return device_.device()->CreateVertexShader(tokens, shader.put());
        else
            return device_.device()->CreatePixelShader(tokens, shader.put());
    };
    // The table comes first, so nothing is made on the device when its constants cannot be read.
    if (FAILED(D3DXGetShaderConstantTable(tokens, table.put())) ||
        FAILED(device_.createWithRecovery(RendererDevice::Recovery::final, {"staticshaderdb", line}, createShader)))
        return nullptr;
    auto result = std::make_shared<const StaticShader<Shader>>(stage, *table, std::move(shader));
    // A weak pointer: the entry doesn't keep the shader alive. Once the last user lets go, the
    // next request compiles it anew.
    found->second.live = result;
    return result;
}

std::shared_ptr<const CStaticPixelShader> CStaticShaderDB::createPixelShader(std::string_view name) {
    return create<IDirect3DPixelShader9>(ShaderStage::pixel, name, 170);
}

std::shared_ptr<const CStaticVertexShader> CStaticShaderDB::getBillboardShader() {
    // Null if the list has no vertex shader with this name.
    return create<IDirect3DVertexShader9>(ShaderStage::vertex, "Billboard", 147);
}

bool CStaticShaderDB::hasPixelShader(std::string_view name) const {
    // Says that there is an entry, not that it compiles; `createPixelShader` may still return
    // null.
    return shadersOf(ShaderStage::pixel).contains(name);
}

// For tools

const CStaticShaderDB::Entries::value_type* CStaticShaderDB::at(ShaderStage stage, uint32_t index) const {
    // The index is checked before the walk, since going past the end of a map is undefined. The
    // map is sorted, so index 0 is the first name.
    return index < count(stage) ? &*std::next(shadersOf(stage).begin(), index) : nullptr;
}

std::string CStaticShaderDB::getName(ShaderStage stage, uint32_t index) const {
    const auto* entry = at(stage, index);
    return entry ? entry->first : std::string();
}

std::optional<std::string> CStaticShaderDB::disassemble(ShaderStage stage, uint32_t index, bool colorCode) const {
    const auto* entry = at(stage, index);
    // Compiles each time, even for a shader in use, since entries keep no byte code. Nothing is
    // made on the device.
    const ComPtr<ID3DXBuffer> code = entry ? compile(*entry) : nullptr;
    return code ? disassembleShader(tokensOf(*code), colorCode) : std::nullopt;
}

}  // namespace renderer

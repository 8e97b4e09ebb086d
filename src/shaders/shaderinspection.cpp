#include "shaders/shaderinspection.h"

#include "core/profile.h"
#include "core/renderer.h"
#include "foundation/values.h"
#include "shaders/cachefiles.h"
#include "shaders/cachekeys.h"
#include "shaders/effectscache.h"
#include "shaders/shadercompiler.h"
#include "shaders/shaderdatabase.h"
#include "shaders/staticshaders.h"

#include <system.h>

namespace renderer {

namespace {

// By the codes that stand for them in keys.
constexpr const char* fogNames[] = {"none", "ranged linear", "ranged exponential", "height linear",
                                    "height exponential"};
constexpr const char* transformationNames[] = {"biased", "bones"};
constexpr const char* renderTypeNames[] = {"normal", "projection"};
constexpr const char* specialPassNames[] = {"Render to R-Buffer", "Render without color"};

constexpr const char* countNames[] = {
    "Directional/Point lights: ", "Dynamic point lights: ", "Per-Texel Lightmaps: ", "Per-Vertex Lightmaps: "};

// The text for a field's code; null when the field is missing or has no text.
template <size_t size>
const char* nameOf(const CEffectDescription& key, const char* const (&names)[size]) {
    const auto code = key.readCodeField();
    return code && *code < size ? names[*code] : nullptr;
}

void assign(ISafeString* result, const std::string& text) {
    result->assign(text.data(), static_cast<uint32_t>(text.size()));
}

// The enumerator of a cache that `find` gives; null without one, and when its files cannot be read.
template <typename Find>
auto enumerate(const RendererDevice& device, Find&& find) -> decltype(find()->enumerate().release()) {
    try {
        auto* cache = find();
        return cache ? cache->enumerate().release() : nullptr;
    } catch (const std::runtime_error& error) {
        device.log(error.what(), LogLevel::error);
        return nullptr;
    }
}

}  // namespace

std::optional<std::string> describeEffectKey(std::string_view text, const EffectNames* effects) {
    std::string result;
    const auto add = [&](const char* label, const std::string& value) { result += label + value + "\n"; };
    CEffectDescription key(text);

    const auto identifier = key.readUIntField();
    if (!identifier) return {};
    const auto effect = effects ? effects->findEffectByShortIdentifier(*identifier) : std::nullopt;
    add("Effect: ", effect ? effect->name + " (" + uint64ToBase36(effect->identifier) + ")" : "unknown");

    if (!key.nextField()) return {};
    const bool special = key.readTextField() == "*";
    if (special) key.nextField();
    const char* const first = special ? nameOf(key, specialPassNames) : nameOf(key, fogNames);
    if (!first) return {};
    add(special ? "" : "Fog: ", first);

    key.nextField();
    const char* const transformation = nameOf(key, transformationNames);
    if (!transformation) return {};
    add("Transformation: ", transformation);
    if (special) return result;

    key.nextField();
    const char* const renderType = nameOf(key, renderTypeNames);
    if (!renderType) return {};
    add("Render type: ", renderType);

    for (const char* const name : countNames) {
        key.nextField();
        const auto count = key.readCodeField();
        if (!count) return {};
        if (*count) add(name, std::to_string(*count));
    }

    key.nextField();
    const auto lowQuality = key.readFlagField();
    if (!lowQuality) return {};
    if (*lowQuality) add("Low quality rendering", "");

    key.nextField();
    const auto options = key.readCodeField();
    if (!options) return {};
    if (*options & 1) add("Distance to alpha", "");
    if (*options & 2) add("Rendering of back side", "");
    return result;
}

// The renderer's operations

bool CRenderer::describeEffect(const char* key, ISafeString* text) {
    const auto description = describeEffectKey(key, effectNames_);
    if (description) assign(text, *description);
    return description.has_value();
}

CDBEffects* CRenderer::getEffectsDB(uint32_t cacheIndex) {
    if (cacheIndex >= effectCaches_.size()) return nullptr;
    std::unique_ptr<CDBEffects>& cache = effectCaches_[cacheIndex];
    if (!cache) cache = std::make_unique<CDBEffects>(*this, vfs(), getAllProfiles()[cacheIndex].shortName());
    return cache.get();
}

IDBEffectEnum* CRenderer::createEffectEnumerator(uint8_t cacheIndex) {
    return enumerate(*this, [&] {
        const platform::FileLock lock(cacheFolder(vfs()));  // that of another profile may be new
        return getEffectsDB(cacheIndex);
    });
}

ShaderDatabase* CRenderer::shaderDatabase(uint32_t kind) {
    if (kind < vertexShaders_.size()) return vertexShaders_[kind].get();
    kind -= static_cast<uint32_t>(vertexShaders_.size());
    return kind < pixelShaders_.size() ? pixelShaders_[kind].get() : nullptr;
}

IDBShaderEnum* CRenderer::createShaderEnumerator(uint32_t kind) {
    return enumerate(*this, [&] { return shaderDatabase(kind); });
}

void CRenderer::disassembleCachedShader(uint32_t kind, uint32_t index, bool colorCode, ISafeString* text) {
    ShaderDatabase* database = shaderDatabase(kind);
    const std::vector<DWORD> code = database ? database->readCode(index + 1) : std::vector<DWORD>();
    if (const auto assembly = disassembleShader(code, colorCode)) assign(text, *assembly);
}

uint32_t CRenderer::getStaticVertexShaderCount() {
    return staticShaders().count(ShaderStage::vertex);
}

void CRenderer::getStaticVertexShaderName(uint32_t index, ISafeString* name) {
    assign(name, staticShaders().getName(ShaderStage::vertex, index));
}

bool CRenderer::disassembleStaticVertexShader(uint32_t index, bool colorCode, ISafeString* text) {
    const auto assembly = staticShaders().disassemble(ShaderStage::vertex, index, colorCode);
    if (assembly) assign(text, *assembly);
    return assembly.has_value();
}

uint32_t CRenderer::getStaticPixelShaderCount() {
    return staticShaders().count(ShaderStage::pixel);
}

void CRenderer::getStaticPixelShaderName(uint32_t index, ISafeString* name) {
    assign(name, staticShaders().getName(ShaderStage::pixel, index));
}

bool CRenderer::disassembleStaticPixelShader(uint32_t index, bool colorCode, ISafeString* text) {
    const auto assembly = staticShaders().disassemble(ShaderStage::pixel, index, colorCode);
    if (assembly) assign(text, *assembly);
    return assembly.has_value();
}

}  // namespace renderer

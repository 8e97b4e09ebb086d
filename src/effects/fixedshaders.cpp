#include "effects/fixedshaders.h"

#include "effects/effects.h"
#include "effects/transformprovider.h"
#include "foundation/bytebuffer.h"
#include "foundation/streams.h"
#include "shaders/shadercompiler.h"

namespace renderer {

namespace {

struct PassText {
    uint32_t cacheKind;
    std::string_view pixelShader;
};

// By FixedPass.
constexpr PassText passTexts[] = {
    {2, "half4 Color: register(c0);\nhalf4 main(): COLOR {\nreturn Color;\n}\n"},
};

std::string writeVertexShader(const CTransformProvider::Texts& transform) {
    std::string text = "struct VS_INPUT {\nfloat4 Position: POSITION;\n";
    (text += transform.inputMembers) += "};\nfloat4x4 FullTransform: register(c0);\n";
    (text += transform.declarations) += "float4 CalcPosition(const VS_INPUT inp) {\n";
    (text += transform.position) += "}\nfloat4 main(VS_INPUT inp): POSITION {\n{\n";
    (text += transform.setUp) += "}\nreturn mul(CalcPosition(inp), FullTransform);\n}\n";
    return text;
}

// In the cache, with the program for the transformation behind it.
struct ShaderNumbers {
    uint32_t vertexLevel = 0, vertexShader = 0;
    uint32_t pixelLevel = 0, pixelShader = 0;
};

std::string generate(Effects& effects, const PassText& pass, const CTransformProvider& transform) {
    Core& core = effects.core();
    CShaderCompiler vertexShader(core, core.vfs()), pixelShader(core, core.vfs());
    // Pixel shaders of the second model take no vertex shaders of the third.
    const auto profile = vertexShader.chooseVertexProfile(writeVertexShader(transform.texts), core.getProfile(),
                                                          CShaderCompiler::skipVS30);
    pixelShader.compileOrThrow(pass.pixelShader, "ps_2_0");

    ShaderNumbers numbers = {.vertexLevel = profile.value().level};
    effects.shaders().vertexShaders(numbers.vertexLevel).addShader(vertexShader.code(), &numbers.vertexShader);
    effects.shaders().pixelShaders(numbers.pixelLevel).addShader(pixelShader.code(), &numbers.pixelShader);
    CByteBuffer record;
    record.writeValue<ShaderNumbers>(numbers);
    transform.writeProgram(record, vertexShader);
    return record.bytes;
}

// None for a record that is damaged, or names a shader that is gone.
std::optional<FixedShaders::Pair> load(Shaders& shaders, std::string_view record) {
    constexpr uint8_t vertexLevels = 3, pixelLevels = 2;
    if (record.size() < sizeof(ShaderNumbers)) return {};
    CMemoryReadStream stream(record);
    const auto numbers = CStreamReader(stream).readValue<ShaderNumbers>();
    if (numbers.vertexLevel >= vertexLevels || numbers.pixelLevel >= pixelLevels) return {};
    FixedShaders::Pair pair = {shaders.vertexShaders(numbers.vertexLevel).getShader(numbers.vertexShader),
                               shaders.pixelShaders(numbers.pixelLevel).getShader(numbers.pixelShader),
                               std::string(record.substr(sizeof(ShaderNumbers)))};
    return pair.vertexShader && pair.pixelShader ? std::optional(std::move(pair)) : std::nullopt;
}

}  // namespace

const FixedShaders::Pair& FixedShaders::get(FixedPass pass, uint32_t transformProvider) {
    std::optional<Pair>& pair = pairs_[{pass, transformProvider}];
    if (pair) return *pair;

    const PassText& text = passTexts[static_cast<size_t>(pass)];
    const std::string key = std::to_string(transformProvider);
    Shaders& shaders = effects_.shaders();
    CDBCustom& cache = shaders.customCache();
    if (const std::string* record = cache.find(text.cacheKind, key)) pair = load(shaders, *record);
    if (!pair) {
        const std::string record = generate(effects_, text, effects_.transformProvider(transformProvider));
        pair = load(shaders, *cache.replaceEntry(text.cacheKind, key, record));
    }
    return pair.value();
}

}  // namespace renderer

/*
 * Builds the shader pairs of passes that look the same for all materials: one colour, depths,
 * depths in a fog, shadow maps and the shadows that fall on an object. The vertex shader is put
 * together from a pass's own pieces and the text of a transform provider, and a PairSource carries
 * both shaders with their place in the cache. From there `findOrMake` reads a stored record or
 * compiles a new one, and `FixedShaders` keeps the result by pass or by shadows. A record starts
 * with the shaders' numbers, followed by the program of the transform and then that of the
 * shadows, and the constants have to be read in this order. The functions at the end set the
 * constants of the passes that write depths.
 */
#include "effects/fixedshaders.h"

#include "core/profile.h"
#include "effects/effects.h"
#include "effects/shadowreceivershader.h"
#include "effects/transformprovider.h"
#include "foundation/bytebuffer.h"
#include "foundation/streams.h"
#include "shaders/cachekeys.h"
#include "shaders/shadercompiler.h"
#include "shaders/shaders.h"

#include <algorithm>

namespace renderer {

// A depth in a fog runs from 0 to 32. Two channels hold it: one the whole part, one the rest.
constexpr std::string_view fogDepthPixels = R"(half4 main(half4 Depth: TEXCOORD0): COLOR {
half depth = clamp(Depth.x, 0, 32);
return half4(floor(depth), frac(depth) * 32, floor(depth), frac(depth) * 32) / 256;
}
)";

namespace {

// What a vertex shader contains beside the code of its transform provider.
struct VertexCode {
    // Placed at file scope before VS_OUTPUT, so it may also hold types that the interpolators use.
    std::string_view constants;
    std::string_view interpolators;  // members of VS_OUTPUT
    std::string_view main;           // sets `result`, from `position`
};

// The matrix fills c0 to c3, which is why the next variant has its own constant in c4.
constexpr VertexCode plainVertices = {
    .constants = "float4x4 FullTransform: register(c0);\n",
    .interpolators = "",
    .main = "result.Position = mul(position, FullTransform);\n",
};
// Depth is a scalar product assigned to a float4, so each channel carries the same value and the
// pixel shader can use any of them.
constexpr VertexCode verticesWithDepth = {
    .constants = "float4x4 FullTransform: register(c0);\nfloat4 ZTransform: register(c4);\n",
    .interpolators = "float4 Depth: TEXCOORD0;\n",
    .main = "result.Position = mul(position, FullTransform);\nresult.Depth = dot(position, ZTransform);\n",
};
// A float4x3 takes three registers, c0 to c2. With w set to 1 there is no division by perspective,
// and the depth written is z as the transform gives it.
constexpr VertexCode verticesInShadowMap = {
    .constants = "float4x3 CoordTransform: register(c0);\n",
    .interpolators = "float4 Depth: TEXCOORD0;\n",
    .main = "result.Position = float4(mul(position, CoordTransform), 1);\nresult.Depth = result.Position.z;\n",
};
// Depth and Coord are taken before z is scaled. The pixel shader compares Depth with the texel of
// the first map, which holds an unscaled z, so scaling earlier would compare different units.
constexpr VertexCode verticesInSecondMap = {
    .constants = R"(float4x3 CoordTransform: register(c0);
float4 CoordOffset: register(c3);
float InvMaxDist: register(c4);
)",
    .interpolators = "float4 Depth: TEXCOORD0;\nfloat2 Coord: TEXCOORD1;\n",
    .main = R"(result.Position = float4(mul(position, CoordTransform), 1);
result.Coord = result.Position.xy * CoordOffset.xy + CoordOffset.zw;
result.Depth = result.Position.z;
result.Position.z *= InvMaxDist;
)",
};

// The colour is not part of the shader or of its key: whoever draws sets it in c0.
constexpr std::string_view colorPixels = R"(half4 Color: register(c0);
half4 main(): COLOR {
return Color;
}
)";
constexpr std::string_view depthPixels = R"(float4 main(float4 Depth: TEXCOORD0): COLOR {
return Depth;
}
)";
// VFACE is negative on back faces. A depth of 10.25 is encoded as 10/256 and 8/256; a back face
// puts the two in red and green, a front face in blue and alpha, and the other two channels stay
// 0.
constexpr std::string_view fogDepthBySidePixels = R"(half4 main(half4 Depth: TEXCOORD0, half vFace: VFACE): COLOR {
half depth = clamp(Depth.x, 0, 32);
half2 encoded = half2(floor(depth), frac(depth) * 32) / 256;
return vFace < 0 ? half4(encoded, 0, 0) : half4(0, 0, encoded);
}
)";
// Drops what does not lie behind the caster's front. Beside the caster nothing is dropped: texels are read together,
// and at its edge a depth of nothing would let the shadow through.
constexpr std::string_view secondMapPixels = R"(sampler ShadowTex: register(s0);
half4 main(float4 Depth: TEXCOORD0, float2 Coord: TEXCOORD1): COLOR {
half front = (half)tex2D(ShadowTex, Coord).r;
clip((half)Depth.x - (front < (half)0.99 ? front : (half)0));
return (half4)Depth + 0.01;
}
)";

// Holds a reference and views, so what it names has to be static, as the constants above are.
struct PassKind {
    // The plain pass and the shadow receivers both use kind 2. Their entries stay apart by the
    // key, which for receivers goes on with the text of the shadows and the number of the pass.
    uint32_t cacheKind;
    const VertexCode& vertexCode;
    std::string_view pixelShader;
    // Keeps a pass off model 3 unless its row says otherwise. The pass by side skips 2.x instead,
    // because it reads VFACE as a number with a sign.
    unsigned skippedPixelProfiles = CShaderCompiler::skipPS30;
};

// By FixedPass.
constexpr PassKind passKinds[] = {
    {2, plainVertices, colorPixels},        {5, verticesWithDepth, depthPixels},
    {3, verticesWithDepth, fogDepthPixels}, {4, verticesWithDepth, fogDepthBySidePixels, CShaderCompiler::skipPS2x},
    {0, verticesInShadowMap, depthPixels},  {1, verticesInSecondMap, secondMapPixels},
};
// Checks the length only. A new FixedPass also needs its row at the same position, since the
// enum's value is the index.
static_assert(std::size(passKinds) == static_cast<size_t>(FixedPass::count));
constexpr uint32_t shadowReceiverKind = 2;

// The order of the pieces matters to HLSL: constants come before the code that uses them, and
// VS_OUTPUT before `main`. The provider's set-up gets braces of its own, so its locals cannot
// collide with `result` or `position`.
std::string writeVertexShader(const VertexCode& code, const CTransformProvider::Texts& transform) {
    std::string text = "struct VS_INPUT {\nfloat4 Position: POSITION;\n";
    text.append(transform.inputMembers).append("};\n").append(code.constants);
    text.append("struct VS_OUTPUT {\nfloat4 Position: POSITION;\n").append(code.interpolators).append("};\n");
    text.append(transform.declarations);
    text.append("float4 CalcPosition(const VS_INPUT inp) {\n").append(transform.position).append("}\n");
    text.append("VS_OUTPUT main(VS_INPUT inp) {\nVS_OUTPUT result;\n{\n").append(transform.setUp).append("}\n");
    // `code.main` relies on the two names made here, `position` and `result`, and has to fill
    // every member of `result` that its interpolators add.
    text.append("float4 position = CalcPosition(inp);\n").append(code.main).append("return result;\n}\n");
    return text;
}

// A pair of shaders that has to be there: where the cache has it, and how it is made.
struct PairSource {
    uint32_t cacheKind;
    std::string key;
    std::string vertexShader, pixelShader;
    unsigned skippedPixelProfiles = 0;
    // Empty for the passes of FixedPass. `generate` writes a shadow program only when it is not.
    ShadowPass shadows = {};
};

// The key holds the profile and the provider but not the pass, which the cache's kind tells apart.
// A change to the shader texts does not change the key, so records stored earlier would still be
// found.
PairSource sourceOf(FixedPass pass, const Effects& effects, const CProfile& profile, uint32_t transformProvider) {
    const PassKind& kind = passKinds[static_cast<size_t>(pass)];
    CEffectIDB key(profile, pass != FixedPass::plain);
    key.appendNumber(transformProvider);
    return {kind.cacheKind, std::string(key.text()),
            writeVertexShader(kind.vertexCode, effects.transformProvider(transformProvider).texts),
            std::string(kind.pixelShader), kind.skippedPixelProfiles};
}

// Wraps the receiver's code in the plain vertex shader. The pixel shader declares the same
// interpolators in PS_INPUT as the vertex shader does in VSSG_OUTPUT, both from one string, so
// that they match.
PairSource sourceOf(const ShadowPass& shadows, const Effects& effects, uint32_t transformProvider, std::string key) {
    const ShadowReceiverCode code = writeShadowReceiverCode(shadows, 0);
    // Goes in with the constants because VS_OUTPUT has a member of type VSSG_OUTPUT, which must be
    // declared before it.
    const std::string constants =
        std::string(plainVertices.constants) + "struct VSSG_OUTPUT {\n" + code.interpolators + "};\n" + code.vertex;
    const std::string main = std::string(plainVertices.main) + "SetSGCoords(position, result.SGOutput);\n";
    // Only views `constants` and `main`, so both strings have to live until writeVertexShader has
    // copied them.
    const VertexCode vertexCode = {constants, "VSSG_OUTPUT SGOutput;\n", main};
    return {shadowReceiverKind,
            std::move(key),
            writeVertexShader(vertexCode, effects.transformProvider(transformProvider).texts),
            "struct PS_INPUT {\n" + code.interpolators + "};\n" + code.pixel +
                "half4 main(PS_INPUT inp): COLOR {\nreturn CalculateShadow(inp);\n}\n",
            0,
            shadows};
}

// Gives one source for each pass that the shadows are divided into. The passes share a key up to
// their number, which starts at 0.
std::vector<PairSource> sourcesOf(std::span<const uint32_t> shadowsOfBatches, const Effects& effects,
                                  const CProfile& profile, uint32_t transformProvider) {
    // Compares the text of the profile's name, not the pointer. A profile limited to ps_2_0 gets
    // at most 6 shadows in a pass, the others 8.
    const bool isSmall = !profile.allowsPS30() && profile.pixelProfile2x() == std::string_view("ps_2_0");
    const uint32_t shadowsPerPass = isSmall ? 6 : 8;
    CEffectIDB key(profile, true);
    key.appendNumber(transformProvider);
    key.appendText(shadowReceiverKey(shadowsOfBatches));
    const size_t keyLength = key.text().size();

    std::vector<PairSource> sources;
    for (const ShadowPass& pass : divideShadows(shadowsOfBatches, shadowsPerPass)) {
        key.appendNumber(static_cast<uint32_t>(sources.size()));
        sources.push_back(sourceOf(pass, effects, transformProvider, std::string(key.text())));
        // Takes the pass's number off again; otherwise the second key would end with both 0 and 1.
        key.truncate(keyLength);
    }
    return sources;
}

// What the cache holds of a pair, with its program behind it.
struct ShaderNumbers {
    // These four numbers are stored as raw bytes at the start of each record, and readPair reads
    // them back the same way. Another layout would misread the records that a cache already holds.
    uint32_t vertexShader, pixelShader;
    uint32_t vertexLevel, pixelLevel;
};

// Compiles for the profile it is given rather than the device's, which lets `pregenerate` fill the
// cache for all of them. The pixel shader is chosen first because its level limits the choice for
// the vertex shader: level 1 leaves only vs_3_0, level 0 rules it out.
std::string generate(Effects& effects, const CProfile& profile, uint32_t transformProvider, const PairSource& source) {
    Core& core = effects.core();
    CShaderCompiler vertexShader(core, core.vfs()), pixelShader(core, core.vfs());
    const auto pixelProfile =
        pixelShader.choosePixelProfile(source.pixelShader, profile, source.skippedPixelProfiles).value();
    // Both have to be of model 3, or none.
    const unsigned skippedVertexProfiles =
        pixelProfile.level == 1 ? CShaderCompiler::skipVS11 | CShaderCompiler::skipVS2x : CShaderCompiler::skipVS30;
    const auto vertexProfile =
        vertexShader.chooseVertexProfile(source.vertexShader, profile, skippedVertexProfiles).value();

    Shaders& shaders = effects.shaders();
    CByteBuffer record;
    record.writeValue<ShaderNumbers>(
        {.vertexShader = shaders.vertexShaders(vertexProfile.level).findOrAddCode(vertexShader.code()),
         .pixelShader = shaders.pixelShaders(pixelProfile.level).findOrAddCode(pixelShader.code()),
         .vertexLevel = vertexProfile.level,
         .pixelLevel = pixelProfile.level});
    // The order of writing is the order of reading: setVertices takes the transform's part and
    // leaves the reader at the shadows' part.
    effects.transformProvider(transformProvider).writeProgram(record, vertexShader);
    if (!source.shadows.empty()) writeShadowProgram(record, source.shadows, vertexShader, pixelShader);
    return record.bytes;
}

// None for a record that is damaged, or names a shader that is gone.
std::optional<FixedShaders::Pair> readPair(Effects& effects, std::string_view record) {
    // The levels pick a table of shaders, so they are checked before they are used. They have to
    // grow along with the tables.
    constexpr uint32_t vertexLevels = 3, pixelLevels = 2;
    if (record.size() < sizeof(ShaderNumbers)) return {};
    CMemoryReadStream stream(record);
    const auto numbers = CStreamReader(stream).readValue<ShaderNumbers>();
    if (numbers.vertexLevel >= vertexLevels || numbers.pixelLevel >= pixelLevels) return {};

    Shaders& shaders = effects.shaders();
    FixedShaders::Pair pair = {
        .vertexShader = shaders.vertexShaders(numbers.vertexLevel).getShader(numbers.vertexShader),
        .pixelShader = shaders.pixelShaders(numbers.pixelLevel).getShader(numbers.pixelShader),
        .program = std::string(record.substr(sizeof(ShaderNumbers))),
        .key = nullptr};
    // A number without a shader makes the whole record useless, and findOrMake then generates it
    // anew.
    if (!pair.vertexShader || !pair.pixelShader) return {};
    pair.key = effects.renderKeys().get({pair.vertexShader, pair.pixelShader});
    return pair;
}

// `source` has to be made for the current profile, since that is the one used for compiling here;
// otherwise the key would name another profile than the code.
FixedShaders::Pair findOrMake(Effects& effects, uint32_t transformProvider, const PairSource& source) {
    CDBCustom& cache = effects.shaders().customCache();
    if (const std::string* known = cache.find(source.cacheKind, source.key)) {
        if (std::optional<FixedShaders::Pair> pair = readPair(effects, *known)) return std::move(*pair);
    }
    const std::string record = generate(effects, effects.core().getProfile(), transformProvider, source);
    // Reads back what was just stored, so a new pair and a cached one come about in the same way.
    return readPair(effects, *cache.replaceEntry(source.cacheKind, source.key, record)).value();
}

// Calls `use` for each way to take so many shadows from batches, of which none has more than the one before.
void forEachDivision(uint32_t shadows, std::vector<uint32_t>& batches, const auto& use) {
    // All shadows are placed. `use` gets the working vector itself, which changes after the call,
    // so it must not keep a view of it.
    if (shadows == 0) return use(batches);
    // Starting at the size of the batch before keeps the sizes from growing, so each division
    // comes once. Three shadows give {3}, {2, 1} and {1, 1, 1}, but not {1, 2}.
    for (uint32_t count = batches.empty() ? shadows : std::min(shadows, batches.back()); count > 0; --count) {
        batches.push_back(count);
        forEachDivision(shadows - count, batches, use);
        batches.pop_back();
    }
}

}  // namespace

// `transformProvider` is an index and has to be below transformProviderCount. The pair stays in
// the member array, so the reference holds as long as this object does.
const FixedShaders::Pair& FixedShaders::get(FixedPass pass, uint32_t transformProvider) {
    std::optional<Pair>& pair = pairs_[static_cast<size_t>(pass)][transformProvider];
    if (!pair) {
        const CProfile& profile = effects_.core().getProfile();
        pair = findOrMake(effects_, transformProvider, sourceOf(pass, effects_, profile, transformProvider));
    }
    return *pair;
}

const std::vector<FixedShaders::Pair>& FixedShaders::getShadowPasses(CShadowReceiverGroup& shadows,
                                                                     uint32_t transformProvider) {
    // The map never moves its entries when others are added, so the references returned earlier
    // stay valid.
    auto& known = shadowPasses_[transformProvider];
    const auto found = known.find(shadows.key());
    if (found != known.end()) return found->second;

    // Only the sizes of the batches, in their order, go into the generated code and its key. Which
    // shadows they hold matters when the constants are set.
    std::vector<uint32_t> counts;
    for (const CShadowReceiverGroup::Batch& batch : shadows.batches())
        counts.push_back(static_cast<uint32_t>(batch.shadows.size()));
    std::vector<Pair> passes;
    for (const PairSource& source : sourcesOf(counts, effects_, effects_.core().getProfile(), transformProvider))
        passes.push_back(findOrMake(effects_, transformProvider, source));
    return known.emplace(shadows.key(), std::move(passes)).first->second;
}

// Sets the transform's constants and the vertex declaration, but no shaders. `pair` has to be made
// for the material's own provider, because setConstants reads what that provider wrote into the
// program.
RegisterListReader FixedShaders::setVertices(const Pair& pair, CEffectParameters& material, CEffectRenderData& object) {
    IDirect3DDevice9& device = *effects_.core().device();
    const auto [provider, bones] = material.getTransformProvider();
    RegisterListReader program(pair.program);
    effects_.transformProvider(provider).setConstants(device, program, bones, object);
    device.SetVertexDeclaration(material.getVertexDeclaration().layout.get());
    return program;
}

void FixedShaders::pregenerate() {
    // Only divisions of exactly eight shadows are generated here; other numbers are made when an
    // object needs them.
    constexpr uint32_t shadowsOfReceiver = 8;
    CDBCustom& cache = effects_.shaders().customCache();
    for (const CProfile& profile : getAllProfiles()) {
        for (uint32_t provider = 0; provider < transformProviderCount; ++provider) {
            const auto add = [&](const PairSource& source) {
                // An entry that exists is left alone, even if its record cannot be read.
                // findOrMake replaces such a record on first use.
                if (!cache.find(source.cacheKind, source.key))
                    cache.addEntry(source.cacheKind, source.key, generate(effects_, profile, provider, source));
            };
            for (size_t pass = 0; pass < std::size(passKinds); ++pass) {
                // A pass that skips 2.x would have no pixel profile left where model 3 is not
                // allowed.
                if (profile.allowsPS30() || !(passKinds[pass].skippedPixelProfiles & CShaderCompiler::skipPS2x))
                    add(sourceOf(static_cast<FixedPass>(pass), effects_, profile, provider));
            }
            std::vector<uint32_t> batches;
            forEachDivision(shadowsOfReceiver, batches, [&](std::span<const uint32_t> counts) {
                for (const PairSource& source : sourcesOf(counts, effects_, profile, provider)) add(source);
            });
        }
    }
}

namespace {

// Vectors are rows, so the world matrix comes first.
CMatrix toView(IMaterialRenderChunkView& chunk, const CViewRenderInfo& view) {
    CMatrix world;
    chunk.getWorldMatrix(&world);
    return multiplyAffineMatrix(world, view.view);
}

// What gives a vertex its depth by their scalar product.
CVector4 depthAxis(const CMatrix& toView, float begin) {
    // Takes the z column of the matrix. With (x, y, z, 1) the scalar product is the depth in view
    // space less `begin`: without rotation, an origin at z 5 and a begin of 2, a vertex at z 4
    // gets 4 + 5 - 2 = 7.
    const auto& [x, y, z, origin] = toView.rows;
    return {x.z, y.z, z.z, origin.z - begin};
}

void setDepthConstants(IDirect3DDevice9& device, IMaterialRenderChunkView& chunk, const CVector4& axis) {
    setVertexShaderMatrix(device, chunk.getWorldViewProjection());
    // Register c4 is ZTransform in `verticesWithDepth`; the matrix before it belongs in c0 to c3.
    device.SetVertexShaderConstantF(4, &axis.x, 1);
}

}  // namespace

// Scales the offset together with the direction, so `near` gives 0 and `far` gives 32. For a fog
// from 10 to 74 the factor is 0.5, and a depth of 31 becomes 10.5. Depths outside the fog are
// clamped in the pixel shader. `near` and `far` must differ, as their difference is a divisor.
CVector4 fogDepthAxis(const CMatrix& view, const FogVolume& fog) {
    return depthAxis(view, fog.near) * (encodedFogDepth / (fog.far - fog.near));
}

void setDepthConstants(IDirect3DDevice9& device, IMaterialRenderChunkView& chunk, const CViewRenderInfo& view) {
    // With a begin of 0 and no scale, the depth counts from the camera's plane.
    setDepthConstants(device, chunk, depthAxis(toView(chunk, view), 0));
}

void setFogDepthConstants(IDirect3DDevice9& device, IMaterialRenderChunkView& chunk, const CViewRenderInfo& view,
                          const FogVolume& fog) {
    // The chunk's world matrix is included because these vertices are in the object's space.
    setDepthConstants(device, chunk, fogDepthAxis(toView(chunk, view), fog));
}

}  // namespace renderer

/*
 * Writes HLSL text for a plant pass, has it compiled and gives back the two Direct3D 9 shaders
 * with the registers that they need. A compiled pair is kept in the custom cache as a byte record,
 * under a key made of the profile, the kind of meadow and the pass. Cached and newly made records
 * go through the same reader, so the writer and the reader of a record have to agree on its
 * layout.
 */
#include "detailed/plantshaders.h"

#include "core/core.h"
#include "core/profile.h"
#include "effects/effects.h"
#include "effects/fixedshaders.h"
#include "effects/fogproviders.h"
#include "foundation/bytebuffer.h"
#include "foundation/streams.h"
#include "shaders/cachekeys.h"
#include "shaders/shadercompiler.h"
#include "shaders/shaders.h"

#include <optional>

namespace renderer {

namespace {

// Looking up and replacing have to use the same number, or a record that was stored would not be
// found again.
constexpr uint32_t cacheKind = 10;

// Either text is the whole body of CalcPosAnimator, so it has to return the position itself.
constexpr std::string_view stillPosition = "return pos;\n";
// Turns the plant by a quaternion about AnimDirection. The angle is the sine of half of what it leans.
constexpr std::string_view swayingPosition =
    "float angle = inp.Angle;\n"
    "float sangle = angle;\n"
    "float cangle = sqrt(1 - angle * angle);\n"
    "float4 rotation = normalize(float4(AnimDirection * sangle, cangle));\n"
    "float3 v2 = rotation * 2;"
    "float3 xv = rotation.x * v2;"
    "float3 wv = rotation.w * v2;"
    "float2 yv = rotation.y * float2(v2.y, v2.z);"
    "float zz = rotation.z * v2.z;"
    "float3x3 m;"
    "m._11 = 1.0f - (yv.x + zz);"
    "m._12 = xv.y - wv.z;"
    "m._13 = xv.z + wv.y;"
    "m._21 = xv.y + wv.z;"
    "m._22 = 1.0f - (xv.x + zz);"
    "m._23 = yv.y - wv.x;"
    "m._31 = xv.z - wv.y;"
    "m._32 = yv.y + wv.x;"
    "m._33 = 1.0f - (xv.x + yv.x);"
    "return mul(pos, m);\n";

// The levels of both shaders, a byte each, and their identifiers; then the program.
std::string generate(Effects& effects, const PlantShaderKind& kind, PlantPass pass) {
    Core& core = effects.core();
    const CProfile& profile = core.getProfile();
    const CFogProvider& fog = effects.fogProvider(static_cast<uint32_t>(kind.fog));
    CShaderCompiler vertexShader(core, core.vfs()), pixelShader(core, core.vfs());
    const std::string pixels =
        pass == PlantPass::fogDepth ? std::string(fogDepthPixels) : writePlantPixelShader(fog, pass);
    // The pixel profile is chosen first because its level decides which vertex profiles are
    // skipped: level 1 leaves out VS11 and VS2x, any other level leaves out VS30.
    const auto pixelProfile = pixelShader.choosePixelProfile(pixels, profile).value();
    // Both have to be of model 3, or none.
    const unsigned skipped =
        pixelProfile.level == 1 ? CShaderCompiler::skipVS11 | CShaderCompiler::skipVS2x : CShaderCompiler::skipVS30;
    const auto vertexProfile =
        vertexShader.chooseVertexProfile(writePlantVertexShader(fog, kind.sways, pass), profile, skipped).value();

    Shaders& shaders = effects.shaders();
    CByteBuffer record;
    // The levels go first because the reader needs them to pick the collections in which the two
    // identifiers are looked up.
    record.writeValue<uint8_t>(vertexProfile.level);
    record.writeValue<uint8_t>(pixelProfile.level);
    record.writeValue<uint32_t>(shaders.vertexShaders(vertexProfile.level).findOrAddCode(vertexShader.code()));
    record.writeValue<uint32_t>(shaders.pixelShaders(pixelProfile.level).findOrAddCode(pixelShader.code()));
    // The text gives CameraPosition no fixed register, unlike the matrices, so its place is known
    // only once the shader is compiled. The order from here on is that of PlantShaders::program.
    writeRegisterList(record, vertexShader.findConstant("CameraPosition"));
    fog.writeVertexProgram(record, vertexShader);
    fog.writePixelProgram(record, pixelShader);
    return record.bytes;
}

// None for a record that is damaged, or names a shader that is gone.
std::optional<PlantShaders> readShaders(Effects& effects, std::string_view record) {
    constexpr uint32_t vertexLevels = 3, pixelLevels = 2;
    constexpr size_t numbersSize = 2 * sizeof(uint8_t) + 2 * sizeof(uint32_t);
    // The numbers take 2 * 1 + 2 * 4 = 10 bytes. A record of 10 bytes or fewer has no program
    // behind them and counts as damaged.
    if (record.size() <= numbersSize) return {};
    CMemoryReadStream stream(record);
    CStreamReader reader(stream);
    // Declarators are evaluated from left to right, so the vertex level is read first, as it was
    // written.
    const auto vertexLevel = reader.readValue<uint8_t>(), pixelLevel = reader.readValue<uint8_t>();
    if (vertexLevel >= vertexLevels || pixelLevel >= pixelLevels) return {};

    Shaders& shaders = effects.shaders();
    PlantShaders result;
    result.vertexShader = shaders.vertexShaders(vertexLevel).getShader(reader.readValue<uint32_t>());
    result.pixelShader = shaders.pixelShaders(pixelLevel).getShader(reader.readValue<uint32_t>());
    if (!result.vertexShader || !result.pixelShader) return {};
    // This copies the bytes, so the result does not depend on how long the cache keeps its record.
    result.program = record.substr(numbersSize);
    result.key = effects.renderKeys().get({result.vertexShader, result.pixelShader});
    return result;
}

}  // namespace

std::string writePlantVertexShader(const CFogProvider& fog, bool sways, PlantPass pass) {
    const CFogProvider::TexcoordCode code = fog.writeShaderCodeTexcoord();
    const bool isDepth = pass == PlantPass::fogDepth;
    std::string text = "struct VS_OUTPUT {\nfloat4 Position: POSITION;\n";
    text += isDepth ? "float4 Depth: TEXCOORD0;\n"
                    : "float2 TexCoord: TEXCOORD0;\nfloat3 Color: TEXCOORD1;\n" + code.vertexMember;
    text +=
        "};\n\nstruct VS_INPUT {\nfloat4 Position: POSITION0;\nfloat2 TexCoord: TEXCOORD0;\n"
        "float3 Center: POSITION1;\nfloat3 Color: COLOR0;\n";
    // The one input that differs between meadows. It is a sine, so it has to lie between -1 and 1
    // for the square root in the swaying code.
    if (sways) text += "float Angle: TEXCOORD2;\n";
    text += "};\n\nfloat4x4 FullTransform: register(c0);\n";
    // Register c4 holds ZTransform in the depth pass and Ambient in the others, so constants have
    // to be set to suit the pass.
    text += isDepth ? "float4 ZTransform: register(c4);\n" : "float3 Ambient: register(c4);\nfloat3 CameraPosition;\n";
    if (sways) text += "float3 AnimDirection: register(c10);\n";
    if (!isDepth) text += code.vertexDeclarations;
    text += "\nfloat3 CalcPosAnimator(const VS_INPUT inp, float3 pos) {\n";
    // The turn comes before Center is added, so a plant turns about its own centre. An Angle of
    // 0.5 is the sine of 30 degrees, the cosine becomes 0.866, and the plant leans by 60 degrees
    // if AnimDirection has unit length.
    text += sways ? swayingPosition : stillPosition;
    text +=
        "}\n\nfloat3 CalcPosTransformer(const VS_INPUT inp, float3 pos) {\nreturn pos.xyz;\n}\n\n"
        "VS_OUTPUT main(const VS_INPUT inp) {\nVS_OUTPUT result;\n"
        "float3 pos = CalcPosAnimator(inp, CalcPosTransformer(inp, inp.Position.xyz));\n"
        "float4 position = float4(pos + inp.Center, inp.Position.w);\n"
        "result.Position = mul(position, FullTransform);\n";
    text += isDepth ? "result.Depth = dot(position, ZTransform);\n"
                    : "result.TexCoord = inp.TexCoord;\nresult.Color = inp.Color + Ambient;\n" + code.vertex;
    return text + "return result;\n}\n";
}

std::string writePlantPixelShader(const CFogProvider& fog, PlantPass pass) {
    // The vertex shader takes its fog members from the same call, which keeps the outputs of one
    // and the inputs of the other in step.
    const CFogProvider::TexcoordCode code = fog.writeShaderCodeTexcoord();
    std::string text = "struct PS_INPUT {\nfloat2 TexCoord: TEXCOORD0;\nfloat3 Color: TEXCOORD1;\n";
    text += code.pixelMember;
    text += "};\nsampler Texture: register(s0);\n";
    text += code.pixelDeclarations;
    text += "\nhalf3 calcFog(half3 color, const PS_INPUT inp) {\n";
    text += code.calcFog;
    text += "}\n\nhalf4 main(const PS_INPUT inp): COLOR {\nhalf4 color = tex2D(Texture, inp.TexCoord);\n";
    // Light is multiplied in before the fog is applied, so it does not tint the fog. Alpha is that
    // of the texture in both passes.
    text += pass == PlantPass::colors ? "color.rgb *= inp.Color;\nreturn half4(calcFog(color.rgb, inp), color.a);\n"
                                      : "return half4(0, 0, 0, color.a);\n";
    return text + "}\n";
}

PlantShaders getPlantShaders(Effects& effects, const PlantShaderKind& kind, PlantPass pass) {
    CEffectIDB key(effects.core().getProfile(), true);
    key.addCode(static_cast<uint8_t>(kind.fog));
    // Whether plants sway is not in the key. The animator's code stands for it, so animators that
    // differ in this need different codes.
    key.addCode(kind.transformer);
    key.addCode(kind.animator);
    // Keeps the three passes apart: a star for the fog depth, else a flag that is set for alpha
    // and clear for colours.
    pass == PlantPass::fogDepth ? key.appendStar() : key.appendFlag(pass == PlantPass::alpha);

    CDBCustom& cache = effects.shaders().customCache();
    if (const std::string* known = cache.find(cacheKind, key.text())) {
        // An unreadable record falls through to the line below, which compiles anew and replaces
        // it under the same key.
        if (std::optional<PlantShaders> shaders = readShaders(effects, *known)) return std::move(*shaders);
    }
    // The new record is read back like a cached one; if even that yields nothing, value() throws.
    return readShaders(effects, *cache.replaceEntry(cacheKind, key.text(), generate(effects, kind, pass))).value();
}

}  // namespace renderer

/*
 * Keeps account of what the nodes of one pass ask for and writes the vertex code that serves these
 * requests. A stream, a vertex lightmap or a projection gets a number when it is first asked for
 * and keeps it, so nodes share it without knowing of each other. As requests fill the tables,
 * `writeStreamAndPVLightmapCode` has to run after the last of them.
 */
#include "effects/shadergencontext.h"

#include <algorithm>

namespace renderer {

std::string interpolatorName(Interpolator kind, uint32_t number) {
    return interpolatorKinds[static_cast<size_t>(kind)].name + std::to_string(number);
}

std::string interpolatorGuard(Interpolator kind, uint32_t number) {
    return interpolatorKinds[static_cast<size_t>(kind)].disableName + std::to_string(number);
}

// The inputs, the profile and the pass are kept by reference and must outlive the context.
// Lightmaps have their 2D interpolators reserved here: two of them with three inputs each take 0
// to 5, and the first stream that a node reads gets 6.
CShaderGenContext::CShaderGenContext(const Inputs& inputs, const CProfile& profile, const CPassDesc& pass)
    : inputs_(inputs),
      profile_(profile),
      pass_(pass),
      vertexLights_(pass.counts.vertexLightmaps * inputs.lightInputs.size(), unread) {
    // The coordinates of lightmaps come before all that nodes ask for.
    counts_[static_cast<size_t>(Interpolator::two)] =
        pass.counts.lightmaps * static_cast<uint32_t>(inputs.lightInputs.size());
}

// An input that is not in the list gives the list's size, which is no column of a lightmap's row.
uint32_t CShaderGenContext::findLightInput(const LightInput& input) const {
    return static_cast<uint32_t>(std::ranges::find(inputs_.lightInputs, input) - inputs_.lightInputs.begin());
}

// Input 2 of lightmap 1, with three inputs, is 1 * 3 + 2 = 5.
uint32_t CShaderGenContext::lightInterpolator2D(uint32_t lightmap, uint32_t input) const {
    return lightmap * static_cast<uint32_t>(inputs_.lightInputs.size()) + input;
}

std::string CShaderGenContext::lightInterpolator2DName(uint32_t lightmap, const LightInput& input) const {
    return interpolatorName(Interpolator::two, lightInterpolator2D(lightmap, findLightInput(input)));
}

std::string CShaderGenContext::lightInterpolator3DName(uint32_t lightmap, const LightInput& input) {
    uint32_t& number = vertexLights_.at(lightmap * inputs_.lightInputs.size() + findLightInput(input));
    // Allocated on the first request only, so vertex light that no node reads costs no
    // interpolator and no code.
    if (number == unread) number = allocate(Interpolator::three);
    return interpolatorName(Interpolator::three, number);
}

std::optional<uint32_t> CShaderGenContext::customTexture(std::string_view name) const {
    const auto found = inputs_.customTextures.find(name);
    if (found == inputs_.customTextures.end()) return {};
    // With two fixed textures, the custom texture of index 1 becomes "Texture1003".
    return firstExtraTexture + inputs_.fixedTextureCount + found->second;
}

// Entries are numbered in the order of their first request, and asking again gives the same
// number.
uint32_t CShaderGenContext::projectionSampler(uint32_t entry) {
    const auto found = std::ranges::find(projections_, entry);
    const auto number = static_cast<uint32_t>(found - projections_.begin());
    if (found == projections_.end()) projections_.push_back(entry);
    return number;
}

uint32_t CShaderGenContext::textureUse(uint32_t sampler) const {
    const auto found = textureUses_.find(sampler);
    return found == textureUses_.end() ? 0 : found->second;
}

uint32_t CShaderGenContext::streamInterpolator(StreamMap& streams, uint32_t stream) {
    // The new element is a placeholder until the next line. Ordinary and bump coordinates have
    // separate maps, so stream 0 of each gets its own interpolator.
    const auto [place, isNew] = streams.try_emplace(stream);
    if (isNew) place->second = allocate(Interpolator::two);
    return place->second;
}

void CShaderGenContext::writeStreamAndPVLightmapCode(std::string& vertexCode) const {
    const auto writeStreams = [&](const StreamMap& streams, const char* member) {
        for (const auto& [stream, number] : streams)
            vertexCode += "set" + interpolatorName(Interpolator::two, number) + "(inp." + member +
                          std::to_string(stream) + ");\n";
    };
    writeStreams(uvStreams_, "StreamUV");
    writeStreams(bumpUVStreams_, "StreamBumpUV");

    const size_t inputCount = inputs_.lightInputs.size();
    // The position in the table gives the name of the vertex member: with three inputs, i = 4 is
    // "inp.PVLightmap1_1". Without inputs the table is empty, so nothing is divided by zero.
    for (size_t i = 0; i < vertexLights_.size(); ++i) {
        const uint32_t number = vertexLights_[i];
        if (number == unread) continue;
        const std::string source =
            "inp.PVLightmap" + std::to_string(i / inputCount) + "_" + std::to_string(i % inputCount);
        // The guard skips the decoding when no pixel reads the value. The braces let each block
        // declare its own `pvresult`.
        vertexCode += "#ifndef " + interpolatorGuard(Interpolator::three, number) + "\n{\nhalf3 pvresult;\n" +
                      emitLightmapSampleCode(inputs_.lightInputs[i % inputCount].type, "pvresult", source) + "set" +
                      interpolatorName(Interpolator::three, number) + "(pvresult);\n}\n#endif\n";
    }
}

// With `hdr_enabled`, the alpha of a lightmap is an exponent: 0 scales the colour by 1 and 1 by
// about 960. Otherwise colours are doubled. The biased versions first map 0..1 to -1..1. Normal
// maps hold x in alpha and y in green; z is rebuilt from them, and `saturate` keeps the root from
// a negative argument. In `MakeBinormal`, a tangent's w of 0 keeps the direction and 1 flips it.
// `SRScale` is 1 / 1.2, about 0.83.
const std::string_view shaderPrelude = R"(struct BumpUV {
half2 coord_;
half3 tangent_, binormal_;
half3 wtangent_, wbinormal_;
half3 camera_;
};
half2 bx2(half2 val) { return val * 2 - 1; }
half3 bx2(half3 val) { return val * 2 - 1; }
half3 sampleLightmap(sampler s, half2 coord) {
#ifdef hdr_enabled
half4 c = tex2D(s, coord);
return c.rgb * (half)pow(1.0273h, (half)(c.a * 255.0h));
#else
return tex2D(s, coord).rgb * 2;
#endif
}
half3 sampleLightmapPV(half4 val) {
#ifdef hdr_enabled
return val.rgb * (half)pow(1.0273h, (half)(val.a * 255.0h));
#else
return val.rgb * 2;
#endif
}
half3 sampleLightmapBiased(sampler s, half2 coord) {
#ifdef hdr_enabled
half4 c = tex2D(s, coord);
return bx2(c.rgb) * (half)pow(1.0273h, (half)(c.a * 255.0h));
#else
return bx2((half3)tex2D(s, coord).rgb) * 2;
#endif
}
half3 sampleLightmapBiasedPV(half4 val) {
#ifdef hdr_enabled
return bx2(val.rgb) * (half)pow(1.0273h, (half)(val.a * 255.0h));
#else
return bx2(val.rgb) * 2;
#endif
}
half3 sampleNormalMap(sampler s, half2 coord) {
half4 c = tex2D(s, coord);
half2 xy = bx2(half2(c.a, c.g));
return half3(xy.x, xy.y, sqrt(1.0h - saturate(dot(xy, xy))));
}
half3 MakeBinormal(half3 norm, half4 tangent) {
return cross(norm, tangent.xyz) * (1 - tangent.w * 2);
}
half CalcAttenuation(half dist, half atten) {
return 1 / (1 + dist * dist * atten);
}
static const float LightingScale = 1.0f;
static const float SRGrow = 0.1f;
static const float SRScale = 1 / (1 + 2 * SRGrow);
)";

}  // namespace renderer

/*
 * Decides whether a stored program may be run, by taking the same path through it as a draw, with
 * a checker in place of the device. Failures are gathered in one flag while the walk goes on, so
 * the verdict holds only after visitProgram has returned. ProgramShape supplies the counts that
 * the bytes leave out; a shape other than the writer's would make the lists be read as something
 * else.
 */
#include "effects/passes/renderprogram.h"

#include "effects/fogproviders.h"
#include "effects/transformprovider.h"

#include <d3dx9.h>

namespace renderer {

namespace {

constexpr uint32_t samplerCount = 16;

// Goes through a program and looks at its numbers only.
class ProgramChecker {
public:
    ProgramChecker(std::string_view program, const LightCounts& lights) : program_(program), lights_(lights) {}

    // Bytes left over are as wrong as missing ones: both mean that the program was written for
    // another shape.
    bool isSound() const { return isSound_ && program_.atEnd() && !program_.isCut(); }
    const LightCounts& taken() const { return taken_; }

    uint32_t lightCount(uint32_t LightCounts::*kind, const CPassDesc&) { return taken_.*kind = count(0); }
    uint32_t count(uint32_t) {
        const uint32_t count = program_.readListCount();
        require(count <= 0xFF);  // of anything that a pass has
        // Zero after a failure keeps the loops over lightmaps from running on numbers that mean
        // nothing.
        return isSound_ ? count : 0;
    }
    void constant(ShaderStage, const ConstantName&, const NumberedValue&) { registerList(false); }
    void matrix(ShaderStage, const ConstantName&, const NumberedValue&) { registerList(true); }
    void array(ShaderStage, const ConstantName&, const NumberedValue& first) {
        const bool isPoint = first.value == PassValue::pointPosition || first.value == PassValue::pointColor;
        const uint32_t limit = isPoint ? lights_.pointLights : lights_.lights;
        // One register holds one light, counted from the pass's first: with first 2, three
        // registers need five lights.
        forEachRegisters(program_, true, [&](const ListedRegisters& registers) {
            require(registers.set == D3DXRS_FLOAT4 && first.number + registers.count <= limit);
        });
    }

    // A fog has one list for each of its constants, without counts, in the stage asked for.
    void fog(ShaderStage stage, const CFogProvider& fog) {
        const bool isPixel = stage == ShaderStage::pixel;
        const uint32_t count = isPixel ? fog.countPixelConstants() : fog.countVertexConstants();
        for (uint32_t i = 0; i < count; ++i) registerList(false);
    }
    void transform(const CTransformProvider& transform) { transform.skipProgram(program_); }
    void lightmap(uint32_t lightmap, uint32_t, uint32_t) {
        // The index already includes the pass's offset, so it is compared with the lights of the
        // whole variant.
        require(lightmap < lights_.lightmaps);
        samplerList();
    }
    // Takes no bytes: a vertex lightmap has no sampler, and its colors follow as constants.
    void vertexLightmap(uint32_t lightmap, uint32_t) { require(lightmap < lights_.vertexLightmaps); }

    // The length lets a reader jump over the sampler lists. It must lead to the very byte where
    // reading them one by one ends, or the two ways would go on from different places.
    void samplers(const ProgramShape& shape) {
        const uint32_t length = program_.readListCount();
        RegisterListReader behind = program_;
        behind.skip(length);
        visitSamplers(*this, shape);
        require(program_ == behind);
    }
    void texture(uint32_t) { textureList(); }
    void extraTexture(uint32_t) { textureList(); }
    void normalizationCube() { textureList(); }
    bool beginProjection() { return program_.readListCount() != 0; }
    void projection(const ProjectionPicture&) { samplerList(); }
    void sceneImage() {
        // A sampler below 16, or 0xFF for none; the values between are refused.
        const uint8_t sampler = program_.readListByte();
        require(sampler < samplerCount || sampler == noSceneImage);
    }

private:
    // Once false, the flag stays false.
    void require(bool condition) { isSound_ &= condition; }
    void registerList(bool hasCounts) {
        forEachRegisters(program_, hasCounts,
                         [&](const ListedRegisters& registers) { require(registers.set == D3DXRS_FLOAT4); });
    }
    void samplerList() {
        forEachSampler(program_, [&](uint32_t sampler) { require(sampler < samplerCount); });
    }
    void textureList() {
        forEachTextureSampler(program_, [&](uint32_t sampler, bool) { require(sampler < samplerCount); });
    }

    RegisterListReader program_;
    const LightCounts& lights_;
    LightCounts taken_;
    bool isSound_ = true;
};

uint32_t countOf(const auto& list) {
    return static_cast<uint32_t>(list.size());
}

}  // namespace

// Without pixel constants the fog becomes null, and visitProgram then leaves out its part in both
// stages. Fixed and custom textures are counted together, as one run of extra textures.
ProgramShape::ProgramShape(const EffectValues& values, const EffectSummary& summary, const CFogProvider& fog,
                           const CTransformProvider& transform, bool isFirst, bool hasDistancePlane)
    : bools(countOf(values.bools.list)),
      longs(countOf(values.longs.list)),
      floats(countOf(values.floats.list)),
      vectors(countOf(values.vectors.list)),
      textures(countOf(values.textures.list)),
      extraTextures(countOf(values.fixedTextures) + countOf(summary.customTextures)),
      lightInputs(countOf(summary.lightInputs)),
      fog(fog.countPixelConstants() != 0 ? &fog : nullptr),
      transform(transform.texts.declarations.empty() ? nullptr : &transform),
      isFirst(isFirst),
      hasDistancePlane(hasDistancePlane) {}

std::optional<LightCounts> checkProgram(std::string_view program, const ProgramShape& shape,
                                        const LightCounts& lights) {
    ProgramChecker checker(program, lights);
    // The pass may be empty: the checker takes counts and offsets from the program itself.
    visitProgram(checker, shape, {});
    return checker.isSound() ? std::optional(checker.taken()) : std::nullopt;
}

}  // namespace renderer

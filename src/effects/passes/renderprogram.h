#pragma once

#include "effects/effectsummary.h"
#include "shaders/registerlist.h"

// A render program tells a pass which registers and samplers of its shaders take what. The names are looked up when the
// shaders are compiled; a draw goes through the bytes and finds numbers. The lists are those of shaders/registerlist.h:
//
//   counts          of the lightmaps and vertex lightmaps that the pass has
//   samplers        with their length in front: they are read once, when the pass is put together
//   pixel shader    its constants, then those of the fog
//   vertex shader   its constants, then those of the transformation and of the fog
//   lightmaps, vertex lightmaps, distance plane, where the pass has them
//
// Code that writes a program and code that reads it go through the functions below, so that they cannot disagree. Each
// is a `Side` with the operations that the functions call: the writer looks at the names, the reader at what they stand
// for.

namespace renderer {

class CFogProvider;
class CTransformProvider;

// What a program does not say itself.
struct ProgramShape {
    ProgramShape(const EffectValues& values, const EffectSummary& summary, const CFogProvider& fog,
                 const CTransformProvider& transform, bool isFirst, bool hasDistancePlane = false);

    uint32_t bools, longs, floats, vectors, textures;  // of the material
    uint32_t extraTextures;                            // of the effect itself
    uint32_t lightInputs;
    const CFogProvider* fog;  // these are null when they have no constants
    const CTransformProvider* transform;
    bool isFirst;  // with the ambient light
    bool hasDistancePlane;
};

// What stands for a sampler where a shader does not read the scene's image.
inline constexpr uint8_t noSceneImage = 0xFF;

// How many lights a program from a file takes, out of `lights`. None for what is no program of this shape: it must not
// be run.
std::optional<LightCounts> checkProgram(std::string_view program, const ProgramShape& shape, const LightCounts& lights);

// What a constant shows. Positions are those in the space of the object.
enum class PassValue : uint8_t {
    inverseWorld,
    world,
    worldView,
    worldViewProjection,
    eye,
    boolValue,
    longValue,
    floatValue,
    vectorValue,
    ambientColor,
    lightPosition,
    lightColor,
    pointPosition,
    pointColor,
    lightmapColor,
    vertexLightmapColor,
    distancePlane,
};
struct NumberedValue {
    NumberedValue(PassValue value, uint32_t number = 0) : value(value), number(number) {}

    PassValue value;
    uint32_t number;  // where there are several of the kind
};

struct ConstantName {
    ConstantName(const char* text) : text(text) {}
    ConstantName(const char* text, uint32_t number) : text(text), number(static_cast<int64_t>(number)) {}

    const char* text;
    int64_t number = -1;  // none
};

// What the samplers of a projection can show. The uses are those of CEffectParameters::getSceneRenderTexture.
struct ProjectionPicture {
    const char* sampler;
    uint32_t use;
};
inline constexpr ProjectionPicture projectionPictures[] = {
    {"SceneRender", 1}, {"SceneRenderScaled", 2}, {"SceneRenderRefract", 4}};

template <typename Side>
void visitSamplers(Side& side, const ProgramShape& shape) {
    for (uint32_t i = 0; i < shape.textures; ++i) side.texture(i);
    for (uint32_t i = 0; i < shape.extraTextures; ++i) side.extraTexture(i);
    side.normalizationCube();
    while (side.beginProjection())
        for (const ProjectionPicture& picture : projectionPictures) side.projection(picture);
    side.sceneImage();
}

template <typename Side>
void visitShader(Side& side, ShaderStage stage, const ProgramShape& shape, const CPassDesc& pass) {
    using enum PassValue;
    side.matrix(stage, "InvWorldTransform", inverseWorld);
    side.matrix(stage, "WorldTransform", world);
    side.matrix(stage, "WorldViewTransform", worldView);
    side.matrix(stage, "FullTransform", worldViewProjection);
    side.constant(stage, "CameraPosition", eye);

    for (uint32_t i = 0; i < shape.bools; ++i) side.constant(stage, {"BoolValue", i}, {boolValue, i});
    for (uint32_t i = 0; i < shape.longs; ++i) side.constant(stage, {"IntValue", i}, {longValue, i});
    for (uint32_t i = 0; i < shape.floats; ++i) side.constant(stage, {"FloatValue", i}, {floatValue, i});
    for (uint32_t i = 0; i < shape.vectors; ++i) side.constant(stage, {"VectorValue", i}, {vectorValue, i});

    if (shape.isFirst) side.constant(stage, "AmbientColor", ambientColor);
    if (side.lightCount(&LightCounts::lights, pass) != 0) {
        const uint32_t first = side.count(pass.offsets.lights);
        side.array(stage, "LightDirectionOrPosition", {lightPosition, first});
        side.array(stage, "LightColor", {lightColor, first});
    }
    if (side.lightCount(&LightCounts::pointLights, pass) != 0) {
        const uint32_t first = side.count(pass.offsets.pointLights);
        side.array(stage, "DynPointLightPositions", {pointPosition, first});
        side.array(stage, "DynPointLightColors", {pointColor, first});
    }
}

template <typename Side>
void visitProgram(Side& side, const ProgramShape& shape, const CPassDesc& pass) {
    using enum PassValue;
    const uint32_t lightmaps = side.lightCount(&LightCounts::lightmaps, pass);
    const uint32_t vertexLightmaps = side.lightCount(&LightCounts::vertexLightmaps, pass);
    side.samplers(shape);
    visitShader(side, ShaderStage::pixel, shape, pass);
    if (shape.fog) side.fog(ShaderStage::pixel, *shape.fog);
    visitShader(side, ShaderStage::vertex, shape, pass);
    if (shape.transform) side.transform(*shape.transform);
    if (shape.fog) side.fog(ShaderStage::vertex, *shape.fog);

    if (lightmaps != 0) {
        const uint32_t first = side.count(pass.offsets.lightmaps);
        for (uint32_t i = 0; i < lightmaps; ++i)
            for (uint32_t input = 0; input < shape.lightInputs; ++input) {
                side.lightmap(first + i, i, input);
                side.constant(ShaderStage::pixel, {"LightmapColor", i}, {lightmapColor, first + i});
            }
    }
    if (vertexLightmaps != 0) {
        const uint32_t first = side.count(pass.offsets.vertexLightmaps);
        for (uint32_t i = 0; i < vertexLightmaps; ++i)
            for (uint32_t input = 0; input < shape.lightInputs; ++input) {
                side.vertexLightmap(first + i, input);
                for (const ShaderStage stage : {ShaderStage::vertex, ShaderStage::pixel})
                    side.constant(stage, {"PVLightmapColor", i}, {vertexLightmapColor, first + i});
            }
    }
    if (shape.hasDistancePlane) side.constant(ShaderStage::vertex, "DistancePlane", distancePlane);
}

}  // namespace renderer

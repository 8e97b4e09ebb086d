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
// Who writes a program and who runs it go through the functions below, so that they cannot disagree. Each is a `Side`
// with the operations that the functions call: the writer looks at the names and numbers, the runner at the values, for
// which the side itself is asked.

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
    side.matrix(
        stage, "InvWorldTransform", [](auto& draw) -> auto& { return draw.inverseWorld(); });
    side.matrix(
        stage, "WorldTransform", [](auto& draw) -> auto& { return draw.world(); });
    side.matrix(stage, "WorldViewTransform", [](auto& draw) { return draw.worldView(); });
    side.matrix(
        stage, "FullTransform", [](auto& draw) -> auto& { return draw.worldViewProjection(); });
    side.constant(stage, "CameraPosition", [](auto& draw) { return draw.eye(); });

    for (uint32_t i = 0; i < shape.bools; ++i)
        side.constant(stage, {"BoolValue", i}, [i](auto& draw) { return draw.boolValue(i); });
    for (uint32_t i = 0; i < shape.longs; ++i)
        side.constant(stage, {"IntValue", i}, [i](auto& draw) { return draw.longValue(i); });
    for (uint32_t i = 0; i < shape.floats; ++i)
        side.constant(stage, {"FloatValue", i}, [i](auto& draw) { return draw.floatValue(i); });
    for (uint32_t i = 0; i < shape.vectors; ++i)
        side.constant(stage, {"VectorValue", i}, [i](auto& draw) { return draw.vectorValue(i); });

    if (shape.isFirst) side.constant(stage, "AmbientColor", [](auto& draw) { return draw.ambientColor(); });
    if (side.lightCount(&LightCounts::lights, pass) != 0) {
        const uint32_t first = side.count(pass.offsets.lights);
        side.array(stage, "LightDirectionOrPosition",
                   [=](auto& draw, uint32_t i) { return draw.lightPosition(first + i); });
        side.array(stage, "LightColor", [=](auto& draw, uint32_t i) { return draw.lightColor(first + i); });
    }
    if (side.lightCount(&LightCounts::pointLights, pass) != 0) {
        const uint32_t first = side.count(pass.offsets.pointLights);
        side.array(stage, "DynPointLightPositions",
                   [=](auto& draw, uint32_t i) { return draw.pointPosition(first + i); });
        side.array(stage, "DynPointLightColors", [=](auto& draw, uint32_t i) { return draw.pointColor(first + i); });
    }
}

template <typename Side>
void visitProgram(Side& side, const ProgramShape& shape, const CPassDesc& pass) {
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
                side.constant(ShaderStage::pixel, {"LightmapColor", i},
                              [=](auto& draw) { return draw.lightmapColor(first + i); });
            }
    }
    if (vertexLightmaps != 0) {
        const uint32_t first = side.count(pass.offsets.vertexLightmaps);
        for (uint32_t i = 0; i < vertexLightmaps; ++i)
            for (uint32_t input = 0; input < shape.lightInputs; ++input) {
                side.vertexLightmap(first + i, input);
                for (const ShaderStage stage : {ShaderStage::vertex, ShaderStage::pixel})
                    side.constant(stage, {"PVLightmapColor", i},
                                  [=](auto& draw) { return draw.vertexLightmapColor(first + i); });
            }
    }
    if (shape.hasDistancePlane)
        side.constant(ShaderStage::vertex, "DistancePlane", [](auto& draw) { return draw.distancePlane(); });
}

}  // namespace renderer

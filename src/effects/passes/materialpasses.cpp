/*
 * Builds the passes that draw a material on an object. A request becomes a variant, the variant's
 * records become passes, and each pass gets the shape that belongs to its place in the list. Lit
 * materials can get an extra pass for point lights, made from the same variant with other lights.
 */
#include "effects/passes/materialpasses.h"

#include "effects/effectcustom.h"
#include "effects/effects.h"
#include "effects/passes/passcache.h"

#include <algorithm>

namespace renderer {

namespace {

// Names of variants have a byte for each count.
uint32_t countOf(const auto& lights) {
    // A count above 255 becomes 255, so 300 lights count as 255 instead of wrapping round to 44.
    return static_cast<uint32_t>(std::min<size_t>(lights.size(), 0xFF));
}

PassVariant variantOf(const DrawnMaterial& material, const PassRequest& request) {
    return {.effect = material.effect,
            .profile = material.effect.effects().core().getProfile(),
            .summary = material.effect.summary(),
            .request = request,
            .transformProvider = material.material.getTransformProvider().provider,
            .material = material.material,
            .object = material.object.getRemap(),
            .switches = material.switches};
}

// None when one of them cannot be drawn: vertices have only so many sets of texture coordinates.
PassList makePasses(const DrawnMaterial& material, const PassVariant& variant) {
    // The size before adding is the index of the new pass, so the first record gets shape 0. One
    // pass that cannot be drawn discards the whole list.
    PassList passes;
    for (auto& record : findRecords(variant)) {
        passes.emplace_back(material, std::move(record), variant.shapeOf(passes.size()));
        if (passes.back().canBeDrawn()) continue;
        material.effect.effects().core().log(material.object.getName() + " has no room for the light of its effect",
                                             LogLevel::error);
        return {};
    }
    return passes;
}

std::optional<CEffectPass> makeSinglePass(const DrawnMaterial& material, const PassVariant& variant) {
    PassList passes = makePasses(material, variant);
    return passes.empty() ? std::nullopt : std::optional(std::move(passes.front()));
}

}  // namespace

MaterialPasses findPasses(const DrawnMaterial& material, const PassRequest& request) {
    PassVariant variant = variantOf(material, request);
    // A negative output means that there is nothing to draw for this request; it has to be ruled
    // out before colorOutput is used.
    if (variant.output() < 0) return {};
    const bool isLit = variant.colorOutput().usesLighting;
    const DrawnLights& lights = material.lights;
    if (isLit)
        variant.lights = {.lights = countOf(lights.lights),
                          .lightmaps = countOf(lights.lightmaps),
                          .vertexLightmaps = countOf(lights.vertexLightmaps)};
    MaterialPasses result = {makePasses(material, variant), {}};
    if (!isLit || lights.points.empty() || result.passes.empty()) return result;

    // This replaces all the counts, so the other lights are not in this pass, nor is the ambient
    // light. If it cannot be drawn, pointPass stays null and the passes made before remain.
    variant.lights = {.pointLights = 1};
    variant.hasAmbient = false;
    if (auto pass = makeSinglePass(material, variant))
        result.pointPass = std::make_unique<CEffectPass>(std::move(*pass));
    return result;
}

std::optional<CEffectPass> findSinglePass(const DrawnMaterial& material, SinglePass kind, const PassRequest& request) {
    PassVariant variant = variantOf(material, request);
    variant.singlePass = kind;
    variant.request.isPlanar = variant.request.hasDistancePlane = false;  // it is the same in all views
    return variant.output() < 0 ? std::nullopt : makeSinglePass(material, variant);
}

}  // namespace renderer

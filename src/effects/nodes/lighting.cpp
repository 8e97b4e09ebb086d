#include "effects/nodes/kindtables.h"

// Light on a surface: that of a pass, or one light that the node describes itself.

namespace renderer::kinds {

namespace {

constexpr Pin diffuse = labelled(rgb, "RGB (Diffuse)"), specular = labelled(rgb, "RGB (Specular)"),
              ownDiffuse = optional(labelled(rgb, "RGB (N; L)")), ownSpecular = optional(labelled(rgb, "RGB (N; H)")),
              map = labelled(rgb, "RGB (Normal Map)");

constexpr Parameter power = number("Power", 8);

// What people make of the cosine, `val`, between the normal and the light, and of that with the half vector.
constexpr Setting lightFormula = formula("(N; L)", "NLFunc", "val"), halfFormula = formula("(N; H)", "NHFunc", "val"),
                  clips = flag("NClip");

constexpr LightmapType::Kind plainLight[] = {LightmapType::normalColor},
                             specularLight[] = {LightmapType::normalColor, LightmapType::allColor,
                                                LightmapType::direction},
                             bumpLight[] = {LightmapType::normalColor, LightmapType::tangentColor,
                                            LightmapType::binormalColor},
                             specularBumpLight[] = {LightmapType::normalColor, LightmapType::tangentColor,
                                                    LightmapType::binormalColor, LightmapType::allColor,
                                                    LightmapType::tangentDirection};

// clang-format off
constexpr NodeKind table[] = {
    {.typeId = 147, .name = "Specular Highlights", .category = Category::lighting,
     .inputs = {rgb, labelled(rgb, "RGB (Direction)"), optional(map), optional(bumpUV)}, .outputs = {rgb},
     .evaluate = firstInput, .parameters = {power}, .readsNormal = true},
    {.typeId = 150, .name = "Lighting: Diffuse", .category = Category::lighting,
     .inputs = {rgb, ownDiffuse}, .outputs = {litRGB}, .evaluate = firstInput,
     .settings = {flag("Opposite"), lightFormula, clips}, .readsNormal = true, .bakedLight = plainLight},
    {.typeId = 154, .name = "Lighting: Specular", .category = Category::lighting,
     .inputs = {diffuse, specular, ownDiffuse, ownSpecular}, .outputs = {litRGB}, .evaluate = firstInput,
     .parameters = {power}, .settings = {lightFormula, halfFormula, clips}, .readsNormal = true,
     .bakedLight = specularLight},
    {.typeId = 155, .name = "Lighting: Bump-mapping", .category = Category::lighting,
     .inputs = {rgb}, .outputs = {litRGB}, .evaluate = firstInput,
     .parameters = {normalMap}, .settings = {bumpUVStream}, .readsNormal = true, .bakedLight = bumpLight},
    {.typeId = 156, .name = "Lighting: Specular Bump", .category = Category::lighting,
     .inputs = {diffuse, specular, ownDiffuse, ownSpecular}, .outputs = {litRGB}, .evaluate = firstInput,
     .parameters = {power, normalMap}, .settings = {bumpUVStream, lightFormula, halfFormula, clips},
     .readsNormal = true, .bakedLight = specularBumpLight},
    {.typeId = 157, .name = "Light: Point (Specular Bump)", .category = Category::lighting,
     .inputs = {optional(diffuse), optional(specular), map, bumpUV}, .outputs = {rgb}, .evaluate = constant<0>,
     .parameters = {power, place("Position", {})}, .readsNormal = true},
    {.typeId = 158, .name = "Light: Directional (Specular Bump)", .category = Category::lighting,
     .inputs = {optional(diffuse), optional(specular), map, bumpUV}, .outputs = {rgb}, .evaluate = constant<0>,
     .parameters = {power, place("Direction", {})}, .readsNormal = true},
    {.typeId = 159, .name = "Light: Point (Specular Bump, Attenuated)", .category = Category::lighting,
     .inputs = {optional(diffuse), optional(specular), map, bumpUV}, .outputs = {rgb}, .evaluate = constant<0>,
     .parameters = {power, number("Attenuation", 0.01f), place("Position", {})}, .readsNormal = true},
};
// clang-format on

}  // namespace

std::span<const NodeKind> lighting() {
    return table;
}

}  // namespace renderer::kinds

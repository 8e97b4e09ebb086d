#include "effects/nodes/kindtables.h"
#include "foundation/math.h"
#include "textures/texturedata.h"

// Where values come from: vertices, textures, the view, or people.

namespace renderer::kinds {

namespace {

constexpr CVector3 xAxis{1, 0, 0}, yAxis{0, 1, 0};

// Values on the CPU

bool sampleTexture(const Evaluation& in, NodeValue* outputs) {
    if (!in.data.texture) return false;
    const UVMap& map = in.inputs[0]->uv;
    CVector2 uv;
    if (!in.point.getUV(map.set, &uv)) return false;
    const float* t = map.transform;
    // Texels lie at their corners there, and shaders see their centres.
    const CVector2 toCorner{0.5f / static_cast<float>(in.data.texture->width()),
                            0.5f / static_cast<float>(in.data.texture->height())};
    const CVector2 mapped{t[0] * uv.x + t[2] * uv.y + t[4], t[1] * uv.x + t[3] * uv.y + t[5]};
    outputs[0].color = in.data.texture->sample(wrapUV(mapped - toCorner));
    return true;
}

bool sampleAndSplit(const Evaluation& in, NodeValue* outputs) {
    if (!sampleTexture(in, outputs)) return false;
    outputs[1].color.r = outputs[0].color.a;
    return true;
}

bool colorParameter(const Evaluation& in, NodeValue* outputs) {
    const CVector3& value = in.data.parameters[0];
    outputs[0].color = {value.x, value.y, value.z, 0};
    return true;
}

bool numberParameter(const Evaluation& in, NodeValue* outputs) {
    outputs[0].color.r = in.number(0);
    return true;
}

bool vertexColor(const Evaluation& in, NodeValue* outputs) {
    ColorRGB color;
    if (!in.point.getColor(in.data.stream, &color)) return false;
    outputs[0].color = {color.r, color.g, color.b, 0};
    return true;
}

bool coordinates(const Evaluation& in, NodeValue* outputs) {
    outputs[0].uv = {.set = in.data.stream};
    return true;
}

bool whiteAndOne(const Evaluation&, NodeValue* outputs) {
    outputs[0].color = outputs[1].color = {1, 1, 1, 1};
    return true;
}

constexpr Setting projection{.type = Setting::integer,
                             .name = "Projection",
                             .serialName = "ProjIndex",
                             .value = 1,
                             .min = 1,
                             .max = 65536,
                             .offeredMax = 100,
                             .role = Setting::projection};

// clang-format off
constexpr NodeKind table[] = {
    {.typeId = 1, .name = "RGB sampler", .category = Category::inputs, .inputs = {uv}, .outputs = {rgb},
     .evaluate = sampleTexture, .parameters = {texture("Texture")}},
    {.typeId = 2, .name = "RGB source", .category = Category::inputs, .outputs = {rgb},
     .evaluate = colorParameter, .parameters = {color("Color", {})}},
    {.typeId = 3, .name = "RGBA sampler", .category = Category::inputs, .inputs = {uv}, .outputs = {rgba},
     .evaluate = sampleTexture, .parameters = {texture("Texture")}},
    {.typeId = 4, .name = "Scalar source", .category = Category::inputs, .outputs = {scalar},
     .evaluate = numberParameter, .parameters = {number("Alpha", 1)}},
    {.typeId = 5, .name = "Distance to camera", .category = Category::inputs, .outputs = {scalar},
     .evaluate = constant<1>, .parameters = {number("Near Distance", 0, "Near"), number("Far Distance", 1, "Far")}},
    {.typeId = 6, .name = "RGBA sampler (split)", .category = Category::inputs, .inputs = {uv},
     .outputs = {rgb, scalar}, .evaluate = sampleAndSplit, .parameters = {texture("Texture")}},
    {.typeId = 7, .name = "Vertex Color source", .category = Category::inputs, .outputs = {rgb},
     .evaluate = vertexColor, .settings = {colorStream}},
    {.typeId = 8, .name = "SR Color", .category = Category::inputs, .outputs = {rgb}, .evaluate = constant<1>,
     .settings = {projection}, .projectionUse = 1},
    {.typeId = 9, .name = "Custom Texture", .category = Category::inputs, .outputs = {rgba}, .evaluate = constant<0>,
     .settings = {uvStream, textureName("")}},
    {.typeId = 11, .name = "Cubemap sampler", .category = Category::inputs, .outputs = {rgb, scalar},
     .evaluate = whiteAndOne, .parameters = {texture("Cubemap")}, .settings = {flag("Low quality", "LowQuality")},
     .readsNormal = true},
    {.typeId = 12, .name = "Input Normal", .category = Category::inputs, .outputs = {normal}},
    {.typeId = 13, .name = "Fresnel", .category = Category::inputs, .outputs = {scalar}, .evaluate = constant<0>,
     .settings = {textureName("fresnel_water")}, .readsNormal = true},
    {.typeId = 14, .name = "UV", .category = Category::inputs, .outputs = {uv}, .evaluate = coordinates,
     .settings = {uvStream}},
    {.typeId = 15, .name = "Normal Map", .category = Category::inputs, .inputs = {bumpUV}, .outputs = {rgb},
     .evaluate = constant<0>, .parameters = {normalMap}},
    {.typeId = 16, .name = "BumpUV", .category = Category::inputs, .outputs = {bumpUV}, .evaluate = coordinates,
     .settings = {bumpUVStream}, .readsNormal = true},
    {.typeId = 17, .name = "Cubemap sampler (refracted)", .category = Category::inputs, .inputs = {rgb, bumpUV},
     .outputs = {rgb, scalar}, .evaluate = whiteAndOne, .parameters = {texture("Cubemap")}, .readsNormal = true},
    {.typeId = 18, .name = "UV Planar", .category = Category::inputs, .outputs = {uv},
     .parameters = {place("Position", {}), place("XDirection", xAxis), place("YDirection", yAxis)}},
    {.typeId = 132, .name = "Depth: Sphere", .category = Category::inputs, .outputs = {scalar},
     .evaluate = constant<1>, .parameters = {number("Radius", 1), number("Density", 1), number("Power", 1)}},
    {.typeId = 141, .name = "Reflect Render", .category = Category::other, .inputs = {rgb}, .outputs = {rgb},
     .evaluate = constant<1>, .parameters = {number("Ripples", 0.01f)}, .settings = {projection}, .projectionUse = 2},
    {.typeId = 142, .name = "Refract Render", .category = Category::other, .inputs = {rgb}, .outputs = {rgb},
     .evaluate = constant<0>, .parameters = {number("Ripples", 0.01f)}, .settings = {projection}, .projectionUse = 4},
    {.typeId = 148, .name = "View Angle", .category = Category::other, .outputs = {scalar}, .evaluate = constant<0>,
     .readsNormal = true},
};
// clang-format on

}  // namespace

std::span<const NodeKind> inputs() {
    return table;
}

}  // namespace renderer::kinds

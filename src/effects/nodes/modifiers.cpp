#include "effects/nodes/kindtables.h"
#include "foundation/math.h"

// What makes new values of others: colours, scalars, normals and texture coordinates.

namespace renderer::kinds {

namespace {

// Values on the CPU. A scalar is the first channel of a colour, so most do for both.

bool add(const Evaluation& in, NodeValue* outputs) {
    outputs[0].color = in.color(0) + in.color(1);
    return true;
}
bool subtract(const Evaluation& in, NodeValue* outputs) {
    outputs[0].color = in.color(0) - in.color(1);
    return true;
}
bool multiply(const Evaluation& in, NodeValue* outputs) {
    outputs[0].color = in.color(0) * in.color(1);
    return true;
}
bool multiplyByScalar(const Evaluation& in, NodeValue* outputs) {
    outputs[0].color = in.color(0) * in.color(1).r;
    return true;
}
bool multiplyByParameter(const Evaluation& in, NodeValue* outputs) {
    outputs[0].color = in.color(0) * in.number(0);
    return true;
}

ColorRGBA blend(const ColorRGBA& a, const ColorRGBA& b, const ColorRGBA& share) {
    return eachComponent([](float x, float y, float t) { return std::lerp(x, y, std::clamp(t, 0.0f, 1.0f)); }, a, b,
                         share);
}
bool interpolate(const Evaluation& in, NodeValue* outputs) {
    const float share = in.color(2).r;
    outputs[0].color = blend(in.color(0), in.color(1), {share, share, share, share});
    return true;
}
bool interpolateEach(const Evaluation& in, NodeValue* outputs) {
    outputs[0].color = blend(in.color(0), in.color(1), in.color(2));
    return true;
}

bool invert(const Evaluation& in, NodeValue* outputs) {
    outputs[0].color.r = 1 - std::clamp(in.color(0).r, 0.0f, 1.0f);
    return true;
}
bool replicate(const Evaluation& in, NodeValue* outputs) {
    const float value = in.color(0).r;
    outputs[0].color = {value, value, value, value};
    return true;
}
bool weigh(const Evaluation& in, NodeValue* outputs) {
    const ColorRGBA& color = in.color(0);
    outputs[0].color.r = dot(CVector3{color.r, color.g, color.b}, in.data.parameters[0]);
    return true;
}

bool merge(const Evaluation& in, NodeValue* outputs) {
    outputs[0].color = in.color(0);
    outputs[0].color.a = in.color(1).r;
    return true;
}
bool splitAlpha(const Evaluation& in, NodeValue* outputs) {
    outputs[0].color = in.color(0);
    outputs[1].color.r = in.color(0).a;
    return true;
}
bool splitChannels(const Evaluation& in, NodeValue* outputs) {
    outputs[0].color.r = in.color(0).r;
    outputs[1].color.r = in.color(0).g;
    outputs[2].color.r = in.color(0).b;
    return true;
}

bool choose(const Evaluation& in, NodeValue* outputs) {
    outputs[0] = *in.inputs[in.number(0) != 0];
    return true;
}

bool scaleUV(const Evaluation& in, NodeValue* outputs) {
    outputs[0] = *in.inputs[0];
    for (float& element : outputs[0].uv.transform) element *= in.number(0);
    return true;
}
bool offsetUV(const Evaluation& in, NodeValue* outputs) {
    outputs[0] = *in.inputs[0];
    outputs[0].uv.transform[4] += in.number(0);
    outputs[0].uv.transform[5] += in.number(0);
    return true;
}

constexpr Pin factor = labelled(scalar, "Alpha (Factor)");
constexpr float third = 1.0f / 3;

constexpr Parameter twoWays{.type = ParameterType::boolean, .name = "Switch", .selectsCode = true};
constexpr Parameter ways(int32_t count) {
    return {.type = ParameterType::integer, .name = "Switch", .max = count - 1, .selectsCode = true};
}

// clang-format off
constexpr NodeKind table[] = {
    // Colours
    {.typeId = 102, .name = "Color modulate by alpha", .category = Category::colorModifiers,
     .inputs = {dual(rgb), scalar}, .outputs = {dual(rgb)}, .evaluate = multiplyByScalar},
    {.typeId = 104, .name = "Color modulate", .category = Category::colorModifiers,
     .inputs = {dual(rgb), rgb}, .outputs = {dual(rgb)}, .evaluate = multiply},
    {.typeId = 112, .name = "RGB interpolator", .category = Category::colorModifiers,
     .inputs = {dual(rgb), dual(rgb), factor}, .outputs = {dual(rgb)}, .evaluate = interpolate},
    {.typeId = 114, .name = "RGBA interpolator", .category = Category::colorModifiers,
     .inputs = {dual(rgba), dual(rgba), factor}, .outputs = {dual(rgba)}, .evaluate = interpolate},
    {.typeId = 120, .name = "RGB interpolator (sep.)", .category = Category::colorModifiers,
     .inputs = {dual(rgb), dual(rgb), labelled(rgb, "RGB (Factor)")}, .outputs = {dual(rgb)},
     .evaluate = interpolateEach},
    {.typeId = 122, .name = "Color add", .category = Category::colorModifiers,
     .inputs = {dual(rgb), dual(rgb)}, .outputs = {dual(rgb)}, .evaluate = add},
    {.typeId = 124, .name = "Color subtract", .category = Category::colorModifiers,
     .inputs = {dual(rgb), dual(rgb)}, .outputs = {dual(rgb)}, .evaluate = subtract},
    {.typeId = 130, .name = "Color modulate (HDR)", .category = Category::colorModifiers,
     .inputs = {dual(rgb)}, .outputs = {dual(rgb)}, .evaluate = multiplyByParameter,
     .parameters = {number("Value", 0)}},
    {.typeId = 302, .name = "To LitRGB", .category = Category::colorModifiers,
     .inputs = {rgb}, .outputs = {litRGB}, .evaluate = firstInput},

    // Scalars
    {.typeId = 116, .name = "Scalar interpolator", .category = Category::scalarModifiers,
     .inputs = {scalar, scalar, factor}, .outputs = {scalar}, .evaluate = interpolate},
    {.typeId = 126, .name = "Scalar modulate", .category = Category::scalarModifiers,
     .inputs = {scalar, scalar}, .outputs = {scalar}, .evaluate = multiply},
    {.typeId = 127, .name = "Scalar add", .category = Category::scalarModifiers,
     .inputs = {scalar, scalar}, .outputs = {scalar}, .evaluate = add},
    {.typeId = 128, .name = "Scalar subtract", .category = Category::scalarModifiers,
     .inputs = {scalar, scalar}, .outputs = {scalar}, .evaluate = subtract},
    {.typeId = 129, .name = "Scalar invert", .category = Category::scalarModifiers,
     .inputs = {scalar}, .outputs = {scalar}, .evaluate = invert},
    {.typeId = 139, .name = "Scalar threshold", .category = Category::scalarModifiers,
     .inputs = {scalar, scalar}, .outputs = {scalar}, .evaluate = constant<0>},
    {.typeId = 149, .name = "Scalar transform", .category = Category::scalarModifiers,
     .inputs = {scalar}, .outputs = {scalar}, .evaluate = constant<0>, .settings = {formula("Function", "", "")}},

    // From one type to another
    {.typeId = 100, .name = "RGBA splitter", .category = Category::splitters,
     .inputs = {dual(rgba)}, .outputs = {dual(rgb), scalar}, .evaluate = splitAlpha},
    {.typeId = 110, .name = "Color merger", .category = Category::mergers,
     .inputs = {dual(rgb), scalar}, .outputs = {dual(rgba)}, .evaluate = merge},
    {.typeId = 118, .name = "Scalar replicate", .category = Category::other,
     .inputs = {scalar}, .outputs = {rgb}, .evaluate = replicate},
    {.typeId = 119, .name = "Intensity", .category = Category::other,
     .inputs = {rgb}, .outputs = {scalar}, .evaluate = weigh, .parameters = {color("Weights", {third, third, third})}},
    {.typeId = 134, .name = "Color Decompose", .category = Category::splitters,
     .inputs = {rgb}, .outputs = {scalar, scalar, scalar}, .evaluate = splitChannels},
    {.typeId = 140, .name = "Sprout", .category = Category::other,
     .inputs = {scalar}, .outputs = {scalar}, .evaluate = constant<0>,
     .parameters = {number("Threshold", 0), number("Fade", 3)}},
    {.typeId = 301, .name = "BumpUV to Color", .category = Category::debugging,
     .inputs = {bumpUV}, .outputs = {labelled(rgb, "RGB (Tangent)"), labelled(rgb, "RGB (Binormal)"),
                                     labelled(scalar, "Scalar (Tangent dot Normal)"),
                                     labelled(rgb, "RGB (Determinant)")}},

    // Switchers
    {.typeId = 106, .name = "RGB switcher", .category = Category::switchers,
     .inputs = {dual(rgb), dual(rgb)}, .outputs = {dual(rgb)}, .evaluate = choose, .parameters = {twoWays}},
    {.typeId = 108, .name = "RGBA switcher", .category = Category::switchers,
     .inputs = {dual(rgba), dual(rgba)}, .outputs = {dual(rgba)}, .evaluate = choose, .parameters = {twoWays}},
    {.typeId = 117, .name = "Scalar switcher", .category = Category::switchers,
     .inputs = {scalar, scalar}, .outputs = {scalar}, .evaluate = choose, .parameters = {twoWays}},
    {.typeId = 135, .name = "RGB switcher (3)", .category = Category::switchers,
     .inputs = {dual(rgb), dual(rgb), dual(rgb)}, .outputs = {dual(rgb)}, .evaluate = constant<0>,
     .parameters = {ways(3)}},
    {.typeId = 137, .name = "RGB switcher (4)", .category = Category::switchers,
     .inputs = {dual(rgb), dual(rgb), dual(rgb), dual(rgb)}, .outputs = {dual(rgb)}, .evaluate = constant<0>,
     .parameters = {ways(4)}},

    // Normals and texture coordinates
    {.typeId = 133, .name = "Noised normal", .category = Category::normalModifiers,
     .inputs = {normal}, .outputs = {normal},
     .parameters = {number("Radius", 1), number("Time", 0), number("Amplitude", 0.012f)}, .settings = {uvStream}},
    {.typeId = 143, .name = "UV Scale", .category = Category::uvModifiers,
     .inputs = {uv}, .outputs = {uv}, .evaluate = scaleUV, .parameters = {number("Scale", 1)}},
    {.typeId = 144, .name = "UV Offset", .category = Category::uvModifiers,
     .inputs = {uv}, .outputs = {uv}, .evaluate = offsetUV, .parameters = {number("Offset", 1)}},
    {.typeId = 145, .name = "BumpUV Scale", .category = Category::bumpUVModifiers,
     .inputs = {bumpUV}, .outputs = {bumpUV}, .evaluate = scaleUV, .parameters = {number("Scale", 1)}},
    {.typeId = 146, .name = "BumpUV Offset", .category = Category::bumpUVModifiers,
     .inputs = {bumpUV}, .outputs = {bumpUV}, .evaluate = offsetUV, .parameters = {number("Offset", 1)}},
    {.typeId = 300, .name = "UV Clamp", .category = Category::uvModifiers, .inputs = {uv}, .outputs = {uv}},
};
// clang-format on

}  // namespace

std::span<const NodeKind> modifiers() {
    return table;
}

}  // namespace renderer::kinds

/*
 * Computes new node values from old ones, and many rows do it twice: by a function on the CPU and
 * by a text of HLSL that ends up in the shader. The two have to change together, or the CPU's
 * value no longer matches the picture. Order within a row ties them: the first input is
 * in.color(0) and $A, the first parameter in.number(0) and $p. Rows of Place::own name a write
 * function, which adds to the vertex and pixel texts through NodeCode and has to set atVertex of
 * its output itself.
 */
#include "effects/nodes/kindtables.h"
#include "effects/nodes/nodecode.h"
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
    // A scalar is only sure to be in r: invert and weigh, for example, write no other channel. So
    // r alone is the factor for the whole colour, where a product of channel by channel would mix
    // in whatever g and b hold.
    outputs[0].color = in.color(0) * in.color(1).r;
    return true;
}
bool multiplyByParameter(const Evaluation& in, NodeValue* outputs) {
    outputs[0].color = in.color(0) * in.number(0);
    return true;
}

// Each channel goes from a to b by its own share. The share is clamped first, since std::lerp goes
// on past both ends: from 0.2 to 0.6, a share of 0.25 gives 0.3, while 1.5 counts as 1 and gives
// 0.6 instead of 0.8. The HLSL of the rows has saturate($C) for the same reason.
ColorRGBA blend(const ColorRGBA& a, const ColorRGBA& b, const ColorRGBA& share) {
    return eachComponent([](float x, float y, float t) { return std::lerp(x, y, std::clamp(t, 0.0f, 1.0f)); }, a, b,
                         share);
}
bool interpolate(const Evaluation& in, NodeValue* outputs) {
    // One scalar steers all channels, so it is read from r and spread over four places. That also
    // serves Scalar interpolator, where only r of the result counts.
    const float share = in.color(2).r;
    outputs[0].color = blend(in.color(0), in.color(1), {share, share, share, share});
    return true;
}
bool interpolateEach(const Evaluation& in, NodeValue* outputs) {
    // The channels of the third input are the shares: (0, 0.5, 1) keeps r of the first colour,
    // takes g halfway and b from the second one.
    outputs[0].color = blend(in.color(0), in.color(1), in.color(2));
    return true;
}

bool invert(const Evaluation& in, NodeValue* outputs) {
    // Clamped before the subtraction, like saturate in the row's code, so the result stays from 0
    // to 1: 1.4 gives 0 and -0.5 gives 1.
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
    // The weights are a whole vector, so this reads parameters[0] itself and not just its x, as
    // in.number would. Alpha takes no part. With weights of a third each, (0.3, 0.6, 0.9) gives
    // 0.1 + 0.2 + 0.3 = 0.6. Nothing normalises them: weights that add up to 2 double the
    // brightness of a grey.
    outputs[0].color.r = dot(CVector3{color.r, color.g, color.b}, in.data.parameters[0]);
    return true;
}

bool merge(const Evaluation& in, NodeValue* outputs) {
    outputs[0].color = in.color(0);
    // This has to follow the copy, which would otherwise put the first input's own alpha back.
    outputs[0].color.a = in.color(1).r;
    return true;
}
// The alpha becomes a scalar and so lands in r of the second output; the first one is a full copy
// and still has it in a. The caller's array needs room for both.
bool splitAlpha(const Evaluation& in, NodeValue* outputs) {
    outputs[0].color = in.color(0);
    outputs[1].color.r = in.color(0).a;
    return true;
}
// Three scalars, each in r of its own output, in the order of $0, $1 and $2 in the row's code.
bool splitChannels(const Evaluation& in, NodeValue* outputs) {
    outputs[0].color.r = in.color(0).r;
    outputs[1].color.r = in.color(0).g;
    outputs[2].color.r = in.color(0).b;
    return true;
}

bool choose(const Evaluation& in, NodeValue* outputs) {
    // The comparison gives false or true, used as index 0 or 1, so any number but 0 takes the
    // second input. Only the chosen input is read, and it must be connected. The whole NodeValue
    // is copied, which lets one function serve colours and scalars.
    outputs[0] = *in.inputs[in.number(0) != 0];
    return true;
}

bool scaleUV(const Evaluation& in, NodeValue* outputs) {
    outputs[0] = *in.inputs[0];
    // All six elements are scaled, the offsets in 4 and 5 too, because the shader multiplies the
    // finished coordinate: u' = 2u + 0.5 scaled by 3 becomes 6u + 1.5. Scaling only the first four
    // would leave the texture shifted against the picture.
    for (float& element : outputs[0].uv.transform) element *= in.number(0);
    return true;
}
bool offsetUV(const Evaluation& in, NodeValue* outputs) {
    outputs[0] = *in.inputs[0];
    // Only the constant terms change, both by the same number, as the shader adds one number to
    // both coordinates. The order of nodes matters: an offset of 0.5 and then a scale of 2 leaves
    // 1 here, the other way round it leaves 0.5.
    outputs[0].uv.transform[4] += in.number(0);
    outputs[0].uv.transform[5] += in.number(0);
    return true;
}

// Code

constexpr std::string_view tangentSpaceAsColors = R"(half3 $0 = $A.tangent_ / 2 + 0.5;
half3 $1 = $A.binormal_ / 2 + 0.5;
half $2 = dot($A.tangent_, normal);
half3 $3 = 0;
{
half det = dot(cross($A.tangent_, $A.binormal_), normal);
if (det < 0)
$3.g = -det / 2;
else
$3.r = det / 2;
}
)";

// Two waves run over the surface; their slopes tilt the normal.
constexpr std::string_view noisedNormal = R"(float3 $0;
{
float time = $q;
float alpha = inp.StreamUV$k.x;
float beta = inp.StreamUV$k.y;
float du = 0, dv = 0;
float a = $r / 1.5f;
float l = 5 / $p;
du += -2 * a * l * sin(2 * l * alpha + 2 * time) * sin(l * beta + 2 * time);
dv += a * l * cos(2 * l * alpha + 2 * time) * cos(l * beta + 2 * time);
a = $r;
l = 3 / $p;
du += -2 * a * l * sin(2 * l * alpha + time) * sin(l * beta + time);
dv += a * l * cos(2 * l * alpha + time) * cos(l * beta + time);
float3 basis1 = normalize(cross($A, float3(0, 1, 0)));
float3 basis2 = cross($A, basis1);
$0 = normalize($A + basis1 * du + basis2 * dv);
}
)";

// Writes a plain copy of one input, so the shader has no branch and the choice is fixed in its
// text. That is why the parameters of the switchers have selectsCode: another value needs other
// code.
void writeSwitch(NodeCode& code) {
    // The choice may come from an object or a material, so it is held to the inputs that the node
    // has. With three inputs last is 2: a choice of 5 takes the third one and -1 the first. There
    // must be at least one input, as std::clamp needs its upper bound not to be below 0.
    const auto last = static_cast<int32_t>(code.instance.node().inputCount()) - 1;
    const NodeVariable chosen = code.inputs[std::clamp(code.choice(0), 0, last)];
    // Which input it is turns out only here, so its number goes in as %1 and not by a letter such
    // as $A. For output 7 of type rgb and chosen input 4 this gives "half3 output7 = input4;". All
    // marks are replaced by now, so the text is appended below as it is, without toVertex or
    // toPixel.
    const std::string statement =
        code.fill("%0 $0 = input%1;\n",
                  {std::string(typeWord(code.instance.kind().outputs[0].type)), static_cast<uint32_t>(chosen.number)});
    // Only the chosen input decides; the others may be missing at the vertices without forcing
    // this output into the pixels.
    code.outputs[0].atVertex = chosen.atVertex;
    if (chosen.atVertex) code.vertex += statement;
    code.pixel += statement;
}

// What is no light counts once, however many passes add to it.
void writeToLit(NodeCode& code) {
    const bool isFirst = code.context.pass().isFirst;
    // The 0 keeps the sum right: over three passes a colour of 0.4 adds up to 0.4 and not to 1.2.
    const char* statement = isFirst ? "half3 $0 = $A;\n" : "half3 $0 = 0;\n";
    // A zero reads no input, so after the first pass the output can be there at the vertices even
    // when the input is not. The flag has to agree with what the vertex text defines, since later
    // nodes rely on it to read the value there.
    code.outputs[0].atVertex = !isFirst || code.inputs[0].atVertex;
    if (code.outputs[0].atVertex) code.toVertex(statement);
    code.toPixel(statement);
}

// Pixels stay off the border, where a repeating texture blends with its other side.
void writeClamp(NodeCode& code) {
    code.outputs[0].atVertex = code.inputs[0].atVertex;
    // This one is for nodes that go on at the vertices; it is not carried over. The pixels clamp
    // $A anew, because clamping at the corners and then interpolating is not the same: on an edge
    // from u = 0 to u = 2 the middle would get 0.5, but clamped in the pixel it gets 0.9999.
    if (code.inputs[0].atVertex) code.toVertex("half2 $0 = saturate($A);\n");
    code.toPixel("half2 $0 = clamp($A, 0.0001h, 0.9999h);\n");
}

// The code of the kind changes the coordinates; the tangents stay.
void writeBumpUVModifier(NodeCode& code) {
    // A statement that changes $0.coord_ in place, so in either stage $0 has to be declared as a
    // copy of $A before it.
    const std::string_view change = code.instance.kind().code;
    code.outputs[0].atVertex = code.inputs[0].atVertex;
    code.toPixel("BumpUV $0 = $A;\n");
    // Without the input at the vertices, the change is made on the pixel's copy and no
    // interpolator is used.
    if (!code.inputs[0].atVertex) return code.toPixel(change);
    code.toVertex("BumpUV $0 = $A;\n");
    code.toVertex(change);
    // carry appends its call to the vertex text, so it has to come after the change there, or the
    // old coordinates would be handed on. In the pixels the carried pair then replaces the coord_
    // copied from $A, while the rest of the copy stays.
    code.toPixel("$0.coord_ = %0;\n", {code.carry(Interpolator::two, "$0.coord_")});
}

constexpr Pin factor = labelled(scalar, "Alpha (Factor)");
// Three of these add up to 1, so by default Intensity leaves the value of a grey as it is.
constexpr float third = 1.0f / 3;

constexpr Parameter twoWays{.type = ParameterType::boolean, .name = "Switch", .selectsCode = true};
// Values count from 0, so ways(3) allows 0 to 2, in step with the three inputs of its row. A max
// of 0 means no limit, so the count has to be 2 or more.
constexpr Parameter ways(int32_t count) {
    return {.type = ParameterType::integer, .name = "Switch", .max = count - 1, .selectsCode = true};
}

// clang-format off
constexpr NodeKind table[] = {
    // Colours
    {.typeId = 102, .name = "Color modulate by alpha", .category = Category::colorModifiers,
     .purpose = "a colour times a number",
     .inputs = {dual(rgb), scalar}, .outputs = {dual(rgb)},
     .place = Place::carried, .code = "half3 $0 = $A * $B;\n",
     .evaluate = multiplyByScalar},
    {.typeId = 104, .name = "Color modulate", .category = Category::colorModifiers,
     .purpose = "a colour times another one",
     .inputs = {dual(rgb), rgb}, .outputs = {dual(rgb)},
     .place = Place::carried, .code = "half3 $0 = $A * $B;\n",
     .evaluate = multiply},
    {.typeId = 112, .name = "RGB interpolator", .category = Category::colorModifiers,
     .purpose = "from the first colour to the second one, by a factor from 0 to 1",
     .inputs = {dual(rgb), dual(rgb), factor}, .outputs = {dual(rgb)},
     .place = Place::carried, .code = "half3 $0 = lerp($A, $B, saturate($C));\n",
     .evaluate = interpolate},
    {.typeId = 114, .name = "RGBA interpolator", .category = Category::colorModifiers,
     .purpose = "the same for colours with alpha",
     .inputs = {dual(rgba), dual(rgba), factor}, .outputs = {dual(rgba)},
     .place = Place::repeated, .code = "half4 $0 = lerp($A, $B, saturate($C));\n",
     .evaluate = interpolate},
    {.typeId = 120, .name = "RGB interpolator (sep.)", .category = Category::colorModifiers,
     .purpose = "the same with a factor for each channel",
     .inputs = {dual(rgb), dual(rgb), labelled(rgb, "RGB (Factor)")}, .outputs = {dual(rgb)},
     .place = Place::carried, .code = "half3 $0 = lerp($A, $B, saturate($C));\n",
     .evaluate = interpolateEach},
    {.typeId = 122, .name = "Color add", .category = Category::colorModifiers,
     .purpose = "the sum of two colours",
     .inputs = {dual(rgb), dual(rgb)}, .outputs = {dual(rgb)},
     .place = Place::carried, .code = "half3 $0 = $A + $B;\n",
     .evaluate = add},
    {.typeId = 124, .name = "Color subtract", .category = Category::colorModifiers,
     .purpose = "the first colour less the second one",
     .inputs = {dual(rgb), dual(rgb)}, .outputs = {dual(rgb)},
     .place = Place::carried, .code = "half3 $0 = $A - $B;\n",
     .evaluate = subtract},
    {.typeId = 130, .name = "Color modulate (HDR)", .category = Category::colorModifiers,
     .purpose = "a colour times a value, which may be above 1",
     .inputs = {dual(rgb)}, .outputs = {dual(rgb)},
     .place = Place::carried, .code = "half3 $0 = $A * $p;\n",
     .evaluate = multiplyByParameter, .parameters = {number("Value", 0)}},
    {.typeId = 302, .name = "To LitRGB", .category = Category::colorModifiers,
     .purpose = "a colour that needs no light: it shines by itself",
     .inputs = {rgb}, .outputs = {litRGB},
     .place = Place::own, .evaluate = firstInput, .write = writeToLit},

    // Scalars
    {.typeId = 116, .name = "Scalar interpolator", .category = Category::scalarModifiers,
     .purpose = "from the first number to the second one, by a factor from 0 to 1",
     .inputs = {scalar, scalar, factor}, .outputs = {scalar},
     .place = Place::carried, .code = "half $0 = lerp($A, $B, saturate($C));\n",
     .evaluate = interpolate},
    {.typeId = 126, .name = "Scalar modulate", .category = Category::scalarModifiers,
     .purpose = "the product of two numbers",
     .inputs = {scalar, scalar}, .outputs = {scalar},
     .place = Place::carried, .code = "half $0 = $A * $B;\n",
     .evaluate = multiply},
    {.typeId = 127, .name = "Scalar add", .category = Category::scalarModifiers,
     .purpose = "the sum of two numbers",
     .inputs = {scalar, scalar}, .outputs = {scalar},
     .place = Place::carried, .code = "half $0 = $A + $B;\n",
     .evaluate = add},
    {.typeId = 128, .name = "Scalar subtract", .category = Category::scalarModifiers,
     .purpose = "the first number less the second one",
     .inputs = {scalar, scalar}, .outputs = {scalar},
     .place = Place::carried, .code = "half $0 = $A - $B;\n",
     .evaluate = subtract},
    {.typeId = 129, .name = "Scalar invert", .category = Category::scalarModifiers,
     .purpose = "1 less the number",
     .inputs = {scalar}, .outputs = {scalar},
     .place = Place::carried, .code = "half $0 = 1 - saturate($A);\n",
     .evaluate = invert},
    {.typeId = 139, .name = "Scalar threshold", .category = Category::scalarModifiers,
     .purpose = "1 where the first number reaches the second one, else 0",
     .inputs = {scalar, scalar}, .outputs = {scalar},
     .place = Place::carried, .code = "half $0 = half($A >= $B);\n",
     .evaluate = constant<0>},
    {.typeId = 149, .name = "Scalar transform", .category = Category::scalarModifiers,
     .purpose = "a formula of HLSL, in which `val` is the number",
     .inputs = {scalar}, .outputs = {scalar},
     .place = Place::carried, .code = "half $0;\n{\nhalf val = $A;\n$0 = ($f);\n}\n",
     .evaluate = constant<0>, .settings = {formula("Function", "", "")}},

    // From one type to another
    {.typeId = 100, .name = "RGBA splitter", .category = Category::splitters,
     .purpose = "takes a colour and its alpha apart",
     .inputs = {dual(rgba)}, .outputs = {dual(rgb), scalar},
     .place = Place::repeated, .code = "half3 $0 = $A.rgb;\nhalf $1 = $A.a;\n",
     .evaluate = splitAlpha},
    {.typeId = 110, .name = "Color merger", .category = Category::mergers,
     .purpose = "puts a colour and an alpha together",
     .inputs = {dual(rgb), scalar}, .outputs = {dual(rgba)},
     .place = Place::repeated, .code = "half4 $0 = half4($A, $B);\n",
     .evaluate = merge},
    {.typeId = 118, .name = "Scalar replicate", .category = Category::other,
     .purpose = "a number as a grey",
     .inputs = {scalar}, .outputs = {rgb},
     .place = Place::carried, .code = "half3 $0 = $A;\n",
     .evaluate = replicate},
    {.typeId = 119, .name = "Intensity", .category = Category::other,
     .purpose = "the brightness of a colour",
     .inputs = {rgb}, .outputs = {scalar},
     .place = Place::carried, .code = "half $0 = dot($A, $p);\n",
     .evaluate = weigh, .parameters = {color("Weights", {third, third, third})}},
    {.typeId = 134, .name = "Color Decompose", .category = Category::splitters,
     .purpose = "the three channels of a colour",
     .inputs = {rgb}, .outputs = {scalar, scalar, scalar},
     .place = Place::repeated, .code = "half $0 = $A.r;\nhalf $1 = $A.g;\nhalf $2 = $A.b;\n",
     .evaluate = splitChannels},
    {.typeId = 140, .name = "Sprout", .category = Category::other,
     .purpose = "1 from the threshold on, and fading out below it",
     .inputs = {scalar}, .outputs = {scalar},
     .place = Place::pixel, .code = "half $0 = $A < $p ? saturate(1 - ($p - $A) * $q) : 1;\n",
     .evaluate = constant<0>, .parameters = {number("Threshold", 0), number("Fade", 3)}},
    {.typeId = 301, .name = "BumpUV to Color", .category = Category::debugging,
     .purpose = "the tangents of the mesh as colours, to look for mistakes",
     .inputs = {bumpUV},
     .outputs = {labelled(rgb, "RGB (Tangent)"), labelled(rgb, "RGB (Binormal)"), labelled(scalar, "Scalar (Tangent dot Normal)"), labelled(rgb, "RGB (Determinant)")},
     .place = Place::repeated, .code = tangentSpaceAsColors, .needs = needsNormal},

    // Switchers
    {.typeId = 106, .name = "RGB switcher", .category = Category::switchers,
     .purpose = "one of two colours: each choice has shaders of its own",
     .inputs = {dual(rgb), dual(rgb)}, .outputs = {dual(rgb)},
     .place = Place::own, .evaluate = choose, .parameters = {twoWays}, .write = writeSwitch},
    {.typeId = 108, .name = "RGBA switcher", .category = Category::switchers,
     .purpose = "the same for colours with alpha",
     .inputs = {dual(rgba), dual(rgba)}, .outputs = {dual(rgba)},
     .place = Place::own, .evaluate = choose, .parameters = {twoWays}, .write = writeSwitch},
    {.typeId = 117, .name = "Scalar switcher", .category = Category::switchers,
     .purpose = "one of two numbers",
     .inputs = {scalar, scalar}, .outputs = {scalar},
     .place = Place::own, .evaluate = choose, .parameters = {twoWays}, .write = writeSwitch},
    {.typeId = 135, .name = "RGB switcher (3)", .category = Category::switchers,
     .purpose = "one of three colours",
     .inputs = {dual(rgb), dual(rgb), dual(rgb)}, .outputs = {dual(rgb)},
     .place = Place::own, .evaluate = constant<0>, .parameters = {ways(3)}, .write = writeSwitch},
    {.typeId = 137, .name = "RGB switcher (4)", .category = Category::switchers,
     .purpose = "one of four colours",
     .inputs = {dual(rgb), dual(rgb), dual(rgb), dual(rgb)}, .outputs = {dual(rgb)},
     .place = Place::own, .evaluate = constant<0>, .parameters = {ways(4)}, .write = writeSwitch},

    // Normals and texture coordinates
    {.typeId = 133, .name = "Noised normal", .category = Category::normalModifiers,
     .purpose = "lets waves run over the surface",
     .inputs = {normal}, .outputs = {normal},
     .place = Place::vertex, .code = noisedNormal,
     .parameters = {number("Radius", 1), number("Time", 0), number("Amplitude", 0.012f)}, .settings = {uvStream}},
    {.typeId = 143, .name = "UV Scale", .category = Category::uvModifiers,
     .purpose = "repeats a texture more often, or less",
     .inputs = {uv}, .outputs = {uv},
     .place = Place::carried, .code = "half2 $0 = $A * $p;\n",
     .evaluate = scaleUV, .parameters = {number("Scale", 1)}},
    {.typeId = 144, .name = "UV Offset", .category = Category::uvModifiers,
     .purpose = "moves a texture",
     .inputs = {uv}, .outputs = {uv},
     .place = Place::carried, .code = "half2 $0 = $A + $p;\n",
     .evaluate = offsetUV, .parameters = {number("Offset", 1)}},
    {.typeId = 145, .name = "BumpUV Scale", .category = Category::bumpUVModifiers,
     .purpose = "repeats a bumped texture more often, or less",
     .inputs = {bumpUV}, .outputs = {bumpUV},
     .place = Place::own, .code = "$0.coord_ *= $p;\n",
     .evaluate = scaleUV, .parameters = {number("Scale", 1)}, .write = writeBumpUVModifier},
    {.typeId = 146, .name = "BumpUV Offset", .category = Category::bumpUVModifiers,
     .purpose = "moves a bumped texture",
     .inputs = {bumpUV}, .outputs = {bumpUV},
     .place = Place::own, .code = "$0.coord_ += $p;\n",
     .evaluate = offsetUV, .parameters = {number("Offset", 1)}, .write = writeBumpUVModifier},
    {.typeId = 300, .name = "UV Clamp", .category = Category::uvModifiers,
     .purpose = "shows a texture once: its border goes on",
     .inputs = {uv}, .outputs = {uv},
     .place = Place::own, .write = writeClamp},
};
// clang-format on

}  // namespace

// The table is static, so the span stays valid for the whole run. A dual row also takes the typeId
// after its own, for its lit twin: 102 uses 103 too, and a new row has to keep clear of both.
std::span<const NodeKind> modifiers() {
    return table;
}

}  // namespace renderer::kinds

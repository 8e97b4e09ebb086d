/*
 * Describes the kinds of nodes that bring values into an effect graph. An entry of the table holds
 * shader text or, with Place::own, a function that writes it, and in many cases a function that
 * computes a value on the CPU as well. In the text $0 and $1 are the outputs, $A and $B the
 * inputs, and $p, $q and $r the parameters in the order of the entry. inputs() hands the table to
 * makeNodes, which wraps the entries as nodes; GraphShaders::writeCode later has a node's code
 * written through writeNodeCode.
 */
#include "effects/nodes/kindtables.h"
#include "effects/nodes/nodecode.h"
#include "foundation/math.h"
#include "textures/texturedata.h"

// Where values come from: vertices, textures, the view, or people.

namespace renderer::kinds {

namespace {

constexpr CVector3 xAxis{1, 0, 0}, yAxis{0, 1, 0};

// Values on the CPU

bool sampleTexture(const Evaluation& in, NodeValue* outputs) {
    // Without a texture, or without the set of coordinates that the map names, there is no value:
    // the result is false and the outputs stay untouched.
    if (!in.data.texture) return false;
    // A UV value holds no coordinates, but the number of a set and a transform; the point's own
    // coordinates are read only here. Input 0 must be there, since it is used unchecked.
    const UVMap& map = in.inputs[0]->uv;
    CVector2 uv;
    if (!in.point.getUV(map.set, &uv)) return false;
    const float* t = map.transform;
    // Texels lie at their corners there, and shaders see their centres.
    const CVector2 toCorner{0.5f / static_cast<float>(in.data.texture->width()),
                            0.5f / static_cast<float>(in.data.texture->height())};
    // The transform is a matrix of two by two, stored by columns, with the shift behind it. With
    // {2, 0, 0, 2, 0.5, 0} the coordinates (0.25, 0.5) become (1, 1).
    const CVector2 mapped{t[0] * uv.x + t[2] * uv.y + t[4], t[1] * uv.x + t[3] * uv.y + t[5]};
    // The half texel comes off after the transform, because it is measured in the texture and must
    // not be scaled: at a width of 4, u = 0.375 is the centre of texel 1 and becomes 0.25, its
    // corner. The difference can be negative, so wrapping has to come last.
    outputs[0].color = in.data.texture->sample(wrapUV(mapped - toCorner));
    return true;
}

bool sampleAndSplit(const Evaluation& in, NodeValue* outputs) {
    if (!sampleTexture(in, outputs)) return false;
    // Numbers travel in the r of a colour, as in numberParameter, so the alpha is copied there for
    // the scalar output.
    outputs[1].color.r = outputs[0].color.a;
    return true;
}

bool colorParameter(const Evaluation& in, NodeValue* outputs) {
    // Colours are kept as vectors among the parameters, with x, y, z for r, g, b.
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
    // The stream set on the node selects the vertex colour. A point that lacks it gives no value,
    // and the result is false.
    if (!in.point.getColor(in.data.stream, &color)) return false;
    outputs[0].color = {color.r, color.g, color.b, 0};
    return true;
}

bool coordinates(const Evaluation& in, NodeValue* outputs) {
    // Only the set is chosen here, and the transform keeps its default. sampleTexture applies both
    // when it reads the point.
    outputs[0].uv = {.set = in.data.stream};
    return true;
}

bool whiteAndOne(const Evaluation&, NodeValue* outputs) {
    // All four channels are 1, so the first output is white and the second, read as a number from
    // r, is 1.
    outputs[0].color = outputs[1].color = {1, 1, 1, 1};
    return true;
}

// Code

constexpr std::string_view refractedCubemap = R"(half3 $0;
half $1;
{
half3x3 TangentSpace;
TangentSpace._11_12_13 = $B.wtangent_;
TangentSpace._21_22_23 = $B.wbinormal_;
TangentSpace._31_32_33 = wnormal;
half4 c = texCUBE($p, reflect(hwivector, mul($A, TangentSpace)));
$0 = c.rgb;
$1 = c.a;
}
)";

constexpr std::string_view planarUV = R"(half2 $0;
{
float3 pos = mul(position, WorldTransform) - $p;
$0 = half2(dot(pos, $q), dot(pos, -$r));
}
)";

// The way through a sphere around the object's middle.
constexpr std::string_view depthOfSphere = R"(half $0;
{
half r0r0 = dot(position, position);
half r0d = dot(position, ivector);
half t = max(-r0d + sqrt(r0d - (r0r0 - $p * $p)), 0);
$0 = saturate(pow(t, $r) * $q);
}
)";

// The alpha of these pictures says how far ripples may reach.
constexpr std::string_view reflection = R"(half3 $0;
{
half2 offset = $A.xy * $p * tex2Dprojected(SceneRenderScaled$m, ScreenSUV).a;
$0 = tex2Dprojected(SceneRenderScaled$m, ScreenSUV + half4(offset * SRScale, 0, 0)).rgb;
}
)";
// Works like the reflection above, but shifts the other way. The picture is read twice: first at
// the unmoved place for the alpha that limits the ripple, then at the moved one for the colour.
// With Ripples at 0.01, a normal x of 0.5 and an alpha of 1, the shift is 0.005 before SRScale.
// Only x and y of the screen coordinates are moved.
constexpr std::string_view refraction = R"(half3 $0;
{
half2 offset = $A.xy * $p * tex2Dprojected(SceneRenderRefract$m, ScreenSUV).a;
$0 = tex2Dprojected(SceneRenderRefract$m, ScreenSUV - half4(offset * SRScale, 0, 0)).rgb;
}
)";

// Declares $0 in both stages under the same name, and atVertex marks that the vertex stage has the
// value too. carry asks for an interpolator and returns the text that takes the place of %0 in the
// pixel code.
void writeVertexColor(NodeCode& code) {
    code.outputs[0].atVertex = true;
    code.toVertex("half3 $0 = inp.VColor$k;\n");
    code.toPixel("half3 $0 = %0;\n", {code.carry(Interpolator::color, "$0")});
}

// All nodes that read a stream share its interpolator, which is filled behind them.
void writeUV(NodeCode& code) {
    code.outputs[0].atVertex = true;
    code.toVertex("half2 $0 = inp.StreamUV$k.xy;\n");
    // $u reads the interpolator of the stream. A carry here would ask for another one for each
    // node.
    code.toPixel("half2 $0 = $u;\n");
}

// Builds the tangent frame at the vertex. Tangent, binormal and normal are the columns of
// TangentSpace, so multiplying the row vector to the camera by it gives its dot product with each,
// which is the direction in tangent space. refractedCubemap sets the world vectors as rows
// instead, and its product leads the other way, from tangent space to the world.
void writeBumpUV(NodeCode& code) {
    code.outputs[0].atVertex = true;
    code.toVertex(R"(BumpUV $0;
{
$0.coord_ = inp.StreamBumpUV$k.xy;
$0.tangent_ = CalcTangent(inp.Tangent$k.xyz);
$0.binormal_ = MakeBinormal(normal, half4($0.tangent_, inp.Tangent$k.w));
float3x3 TangentSpace;
TangentSpace._11_21_31 = $0.tangent_;
TangentSpace._12_22_32 = $0.binormal_;
TangentSpace._13_23_33 = normal;
$0.wtangent_ = mul($0.tangent_, (float3x3)WorldTransform);
$0.wbinormal_ = mul($0.binormal_, (float3x3)WorldTransform);
$0.camera_ = mul(CameraPosition.xyz - position.xyz, TangentSpace);
}
)");
    // The pixel stage starts with an empty structure, and each member must be filled before other
    // nodes read it: the coordinates from the stream's interpolator, the rest by the loop below.
    code.toPixel("BumpUV $0;\n$0.coord_ = $u;\n");
    // Asks for five vectors of three for each node, more than half of the eight registers that
    // model 2 has beside colours. CInterpolatorPacker::dropUnread can take out those that the
    // pixel shader does not read.
    for (const char* member : {"tangent_", "binormal_", "wtangent_", "wbinormal_", "camera_"})
        code.toPixel("$0.%0 = %1;\n", {member, code.carry(Interpolator::three, "$0.%0", {member})});
}

void writeCubemap(NodeCode& code) {
    // The setting is looked up by its name, so this text must match the flag in the table entry.
    const bool isFast = code.instance.number("Low quality") != 0;
    // What is required must match the variable in the text below: the fast way reads a finished
    // reflection vector, hrvector, while the other reflects the view about the normal for each
    // pixel and needs both in world space. $0c takes its name from the output, which keeps the
    // helper apart from those of other nodes.
    code.context.require(isFast ? needsReflection : needsWorldNormal | needsWorldIVector);
    code.toPixel("half4 $0c = texCUBE($p, %0);\nhalf3 $0 = $0c.rgb;\nhalf $1 = $0c.a;\n",
                 {isFast ? "hrvector" : "reflect(hwivector, wnormal)"});
}

// As offeredMax is not 0, makeSettingInfo gives editors a range from 1 to 100, although max is far
// higher.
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
    {.typeId = 1, .name = "RGB sampler", .category = Category::inputs,
     .purpose = "the colour of a texture",
     .inputs = {uv}, .outputs = {rgb},
     .place = Place::pixel, .code = "half3 $0 = tex2D($p, $A).rgb;\n",
     .evaluate = sampleTexture, .parameters = {texture("Texture")}},
    {.typeId = 2, .name = "RGB source", .category = Category::inputs,
     .purpose = "one colour all over",
     .outputs = {rgb},
     .place = Place::repeated, .code = "half3 $0 = $p;\n",
     .evaluate = colorParameter, .parameters = {color("Color", {})}},
    {.typeId = 3, .name = "RGBA sampler", .category = Category::inputs,
     .purpose = "the colour and the alpha of a texture",
     .inputs = {uv}, .outputs = {rgba},
     .place = Place::pixel, .code = "half4 $0 = tex2D($p, $A);\n",
     .evaluate = sampleTexture, .parameters = {texture("Texture")}},
    {.typeId = 4, .name = "Scalar source", .category = Category::inputs,
     .purpose = "one number all over",
     .outputs = {scalar},
     .place = Place::repeated, .code = "half $0 = $p;\n",
     .evaluate = numberParameter, .parameters = {number("Alpha", 1)}},
    {.typeId = 5, .name = "Distance to camera", .category = Category::inputs,
     .purpose = "how far away the surface is: 0 at the near distance, 1 at the far one",
     .outputs = {scalar},
     .place = Place::carried, .code = "half $0 = (mul(position, WorldViewTransform).z - $p) / ($q - $p);\n",
     .evaluate = constant<1>, .parameters = {number("Near Distance", 0, "Near"), number("Far Distance", 1, "Far")}},
    {.typeId = 6, .name = "RGBA sampler (split)", .category = Category::inputs,
     .purpose = "the colour and the alpha of a texture, each for itself",
     .inputs = {uv}, .outputs = {rgb, scalar},
     .place = Place::pixel, .code = "half3 $0 = tex2D($p, $A).rgb;\nhalf $1 = tex2D($p, $A).a;\n",
     .evaluate = sampleAndSplit, .parameters = {texture("Texture")}},
    {.typeId = 7, .name = "Vertex Color source", .category = Category::inputs,
     .purpose = "the colour that the vertices have",
     .outputs = {rgb},
     .place = Place::own, .evaluate = vertexColor, .settings = {colorStream}, .write = writeVertexColor},
    {.typeId = 8, .name = "SR Color", .category = Category::inputs,
     .purpose = "the picture of another view of the scene, at the same place on the screen",
     .outputs = {rgb},
     .place = Place::pixel, .code = "half3 $0 = tex2Dprojected(SceneRender$m, ScreenUV).rgb;\n",
     .evaluate = constant<1>, .settings = {projection}, .projectionUse = 1},
    {.typeId = 9, .name = "Custom Texture", .category = Category::inputs,
     .purpose = "a computed texture, by its name in `tex/procedural.xml`",
     .outputs = {rgba},
     .place = Place::pixel, .code = "half4 $0 = tex2D($n, $u);\n",
     .evaluate = constant<0>, .settings = {uvStream, textureName("")}},
    {.typeId = 11, .name = "Cubemap sampler", .category = Category::inputs,
     .purpose = "what the surface mirrors of a cube map",
     .outputs = {rgb, scalar},
     .place = Place::own, .evaluate = whiteAndOne, .parameters = {texture("Cubemap")},
     .settings = {flag("Low quality", "LowQuality")}, .write = writeCubemap, .readsNormal = true},
    {.typeId = 12, .name = "Input Normal", .category = Category::inputs,
     .purpose = "the normal of the mesh",
     .outputs = {normal},
     .place = Place::vertex, .code = "float3 $0 = PrecalcNormal(inp);\n"},
    {.typeId = 13, .name = "Fresnel", .category = Category::inputs,
     .purpose = "how much a surface mirrors at the angle of the view, from a computed texture",
     .outputs = {scalar},
     .place = Place::pixel, .code = "half $0 = tex1D($n, -dot(normal, ivector)).a;\n",
     .evaluate = constant<0>, .settings = {textureName("fresnel_water")}, .needs = needsNormal | needsIVector,
     .readsNormal = true},
    {.typeId = 14, .name = "UV", .category = Category::inputs,
     .purpose = "the texture coordinates of the mesh",
     .outputs = {uv},
     .place = Place::own, .evaluate = coordinates, .settings = {uvStream}, .write = writeUV},
    {.typeId = 15, .name = "Normal Map", .category = Category::inputs,
     .purpose = "the bumps of a normal map, for inputs that take them",
     .inputs = {bumpUV}, .outputs = {rgb},
     .place = Place::pixel, .code = "half3 $0 = sampleNormalMap($p, $A.coord_);\n",
     .evaluate = constant<0>, .parameters = {normalMap}},
    {.typeId = 16, .name = "BumpUV", .category = Category::inputs,
     .purpose = "texture coordinates with their tangents, for whatever is bumped",
     .outputs = {bumpUV},
     .place = Place::own, .evaluate = coordinates, .settings = {bumpUVStream}, .write = writeBumpUV,
     .readsNormal = true},
    {.typeId = 17, .name = "Cubemap sampler (refracted)", .category = Category::inputs,
     .purpose = "what a bumped surface mirrors of a cube map",
     .inputs = {rgb, bumpUV}, .outputs = {rgb, scalar},
     .place = Place::pixel, .code = refractedCubemap,
     .evaluate = whiteAndOne, .parameters = {texture("Cubemap")}, .needs = needsWorldNormal | needsWorldIVector,
     .readsNormal = true},
    {.typeId = 18, .name = "UV Planar", .category = Category::inputs,
     .purpose = "texture coordinates on a plane in the world: meshes that stand side by side fit together",
     .outputs = {uv},
     .place = Place::carried, .code = planarUV,
     .parameters = {place("Position", {}), place("XDirection", xAxis), place("YDirection", yAxis)}},
    {.typeId = 132, .name = "Depth: Sphere", .category = Category::inputs,
     .purpose = "how deep the view goes through a sphere around the middle of the object",
     .outputs = {scalar},
     .place = Place::pixel, .code = depthOfSphere,
     .evaluate = constant<1>, .parameters = {number("Radius", 1), number("Density", 1), number("Power", 1)},
     .needs = needsPosition | needsIVector},
    {.typeId = 141, .name = "Reflect Render", .category = Category::other,
     .purpose = "the scene in a mirror or in water, with ripples from a normal map",
     .inputs = {rgb}, .outputs = {rgb},
     .place = Place::pixel, .code = reflection,
     .evaluate = constant<1>, .parameters = {number("Ripples", 0.01f)}, .settings = {projection}, .projectionUse = 2},
    {.typeId = 142, .name = "Refract Render", .category = Category::other,
     .purpose = "the scene below the water, with ripples from a normal map",
     .inputs = {rgb}, .outputs = {rgb},
     .place = Place::pixel, .code = refraction,
     .evaluate = constant<0>, .parameters = {number("Ripples", 0.01f)}, .settings = {projection}, .projectionUse = 4},
    {.typeId = 148, .name = "View Angle", .category = Category::other,
     .purpose = "1 where the surface faces the camera, 0 at the rim",
     .outputs = {scalar},
     .place = Place::pixel, .code = "half $0 = -dot(ivector, normal);\n",
     .evaluate = constant<0>, .needs = needsNormal | needsIVector, .readsNormal = true},
};
// clang-format on

}  // namespace

// The order of the parameters in an entry belongs to its code: "Depth: Sphere" lists Radius,
// Density and Power, which its text reads as $p, $q and $r, so swapping two of them changes the
// shader. The order of the entries themselves does not matter to editors, since makeNodes sorts by
// libraryOrder. A new typeId needs a place in that list, or its node comes last. Nodes keep
// references into the table, which is constant and lives as long as the program.
std::span<const NodeKind> inputs() {
    return table;
}

}  // namespace renderer::kinds

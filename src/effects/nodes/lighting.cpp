/*
 * Writes the shader text of the lighting nodes and lists these nodes in one table, which
 * lighting() hands out. A writer adds statements to the vertex and pixel stages through NodeCode
 * and leaves its result in `$0`. Shared helpers supply pieces of text that rely on variable names
 * declared by the caller, such as `lit_color`, `slit_color`, `nlcolor`, `nhcolor`, `dir` and
 * `color`. Expressions computed at the vertices reach the pixels through carry(), so a writer that
 * opens a block in the vertex stage closes it only after the last carry that needs its variables.
 */
#include "effects/nodes/kindtables.h"
#include "effects/nodes/nodecode.h"

// Light on a surface: that of a pass, or one light that the node describes itself.

namespace renderer::kinds {

namespace {

constexpr std::string_view shadow = "$0 = $0 - $0 * (half)tex2Dprojected(ShadowTex, ScreenUV).a;\n";

// From the vertices on: what a pass has of one of its own point lights.
constexpr std::string_view wayToPoint =
    "(DynPointLightPositions[%0].xyz - position.xyz) * DynPointLightPositions[%0].a";

// What the formulas of the material make of a light of this colour. Without `half`, the cosine with the half vector,
// only the first formula counts.
std::string applyFormulas(const NodeCode& code, const std::string& color, const std::string& cosine,
                          const std::string& half = {}) {
    // The formulas are texts that read `val`, so `val` holds the first cosine and is then
    // overwritten with the half vector's. The second part sits inside the braces of the first:
    // with NClip set, a cosine of -0.2 drops both formulas, even if the half vector gives 0.9.
    // Without NClip the formulas also receive negative values.
    const std::string condition = code.instance.number("NClip") ? "if (val > 0) " : "";
    std::string text = "{\nhalf val = " + cosine + ";\n" + condition + "{\nnlcolor += (" + code.formula("(N; L)") +
                       ") * (" + color + ");\n";
    // `nhcolor` is named only when there is a half vector, so callers that leave it out need to
    // declare `nlcolor` alone.
    if (!half.empty())
        text +=
            "val = " + half + ";\n" + condition + "nhcolor += (" + code.formula("(N; H)") + ") * (" + color + ");\n";
    return text + "}\n}\n";
}

// Baked light in the pixel stage: from a page, or from the vertices.
struct BakedLight {
    NodeCode& code;
    uint32_t number;
    // Pages and vertex sets are numbered separately, each from 0, so `number` identifies a light
    // only together with this flag.
    bool isAtVertices;

    std::string scale() const { return (isAtVertices ? "PVLightmapColor" : "LightmapColor") + std::to_string(number); }
    // Yields an expression for the pixel stage, not a statement. Directions come back ready for a
    // dot product, and colours come back without scale(), which the caller has to multiply in.
    std::string read(LightmapType::Kind kind) const {
        const LightInput input = lightInput(code, kind);
        if (isAtVertices) {
            const std::string value = code.context.lightInterpolator3DName(number, input);
            return input.type.isDirection() ? "normalize(" + value + ")" : value;
        }
        // Joins the sampler name and its coordinates into one argument list. For page 1 and light
        // input 2 it starts with "Lightmap1_2, ", followed by the name of the interpolator.
        const std::string texel = "Lightmap" + std::to_string(number) + "_" +
                                  std::to_string(code.context.findLightInput(input)) + ", " +
                                  code.context.lightInterpolator2DName(number, input);
        if (input.type.isDirection()) return "bx2((half3)tex2D(" + texel + ").rgb)";
        return (input.type.isSigned() ? "sampleLightmapBiased(" : "sampleLightmap(") + texel + ")";
    }

    static LightInput lightInput(const NodeCode& code, LightmapType::Kind kind) {
        const LightmapType type = code.instance.lightmapType(kind);
        // The second member is true only for colours in a pass without HDR. Every lookup of a
        // light input here goes through this function, so that the same kind gives the same input
        // within a pass.
        return {type, !code.context.pass().hdr && !type.isDirection()};
    }
};

void forEachBakedLight(NodeCode& code, const auto& write) {
    const LightCounts& counts = code.context.pass().counts;
    // The BakedLight is a temporary that refers to `code`, so `write` may use it during the call
    // but must not keep it.
    for (uint32_t i = 0; i < counts.lightmaps; ++i) write(BakedLight{code, i, false});
    for (uint32_t i = 0; i < counts.vertexLightmaps; ++i) write(BakedLight{code, i, true});
}

// Light at the vertices, as long as nothing asks for more.
void writeDiffuse(NodeCode& code) {
    const CPassDesc& pass = code.context.pass();
    const LightCounts& counts = pass.counts;
    const Interpolator colorCarrier = pass.hdr ? Interpolator::three : Interpolator::color;
    // At the vertices only the lights of the loop add to `nlcolor`. Without them, or without the
    // second input, it stays zero and no interpolator is spent on it.
    const bool hasFormula = code.isConnected(1) && counts.lights != 0;

    // This block stays open until the end of the function, because the carried expressions `r`,
    // `lit_color` and `nlcolor` are local to it. Opposite turns the normal round for the vertex
    // lights.
    code.toVertex("{\nhalf3 lit_color = 0, nlcolor = 0;\nhalf3 cnormal = %0normal;\n",
                  {code.instance.number("Opposite") ? "-" : ""});
    if (pass.isFirst) code.toVertex("lit_color += AmbientColor;\n");
    // The w component tells the kinds of light apart: with 0 the position drops out and xyz is
    // itself the way to the light, with 1 the result is the way from the vertex to a place. The
    // length is taken before the division, since the attenuation needs it.
    if (counts.lights != 0)
        code.toVertex(R"(for (int i = 0; i < %0; ++i) {
float3 dir = LightDirectionOrPosition[i].xyz - position * LightDirectionOrPosition[i].w;
half dist = length(dir);
dir /= dist;
float dprod = dot(cnormal, dir);
half3 color = LightColor[i].rgb * CalcAttenuation(dist, LightColor[i].a);
%1lit_color += max(color * saturate(dprod), 0);
}
)",
                      {counts.lights, applyFormulas(code, "color", "dprod")});
    const LightInput baked = BakedLight::lightInput(code, LightmapType::normalColor);
    for (uint32_t i = 0; i < counts.vertexLightmaps; ++i)
        code.toVertex("lit_color += sampleLightmapPV(inp.PVLightmap%0_%1) * PVLightmapColor%0;\n",
                      {i, code.context.findLightInput(baked)});

    // If nothing has to be computed per pixel and the first input is known at the vertices, the
    // product is formed there and only the result is carried. One page of baked light or one point
    // light is enough to force the other branch. A second input known only in the pixel stage has
    // its light carried separately and multiplied there.
    if (code.inputs[0].atVertex && counts.lightmaps == 0 && counts.pointLights == 0) {
        code.toVertex("half3 r = $A * lit_color;\n");
        if (hasFormula && code.inputs[1].atVertex) code.toVertex("r += nlcolor * $B;\n");
        code.toPixel("half3 $0 = %0;\n", {code.carry(colorCarrier, "r")});
        if (hasFormula && !code.inputs[1].atVertex)
            code.toPixel("$0 += %0 * $B;\n", {code.carry(Interpolator::three, "nlcolor")});
    } else {
        // `$0` is declared outside the braces so that it outlives them. `lcolor` and `nlcolor` are
        // local copies of the carried light because pages and point lights still add to them. "0"
        // stands in when the vertices have no formula light to carry.
        code.toPixel(
            "half3 $0;\n{\nhalf3 lcolor = %0;\nhalf3 nlcolor = %1;\n",
            {code.carry(colorCarrier, "lit_color"), hasFormula ? code.carry(Interpolator::three, "nlcolor") : "0"});
        for (uint32_t i = 0; i < counts.lightmaps; ++i) {
            const BakedLight light{code, i, false};
            code.toPixel("lcolor += %0 * %1;\n", {light.read(LightmapType::normalColor), light.scale()});
        }
        if (counts.pointLights != 0) code.context.require(needsNormal);
        // The carried way is already multiplied by the light's fourth component, so its squared
        // length serves as the falloff: a scaled length of 0.5 leaves 0.75 of the colour, and from
        // 1 on nothing is left. Normalizing a separate copy keeps `dir` usable for this.
        for (uint32_t i = 0; i < counts.pointLights; ++i)
            code.toPixel(R"({
half3 dir = %1;
half dprod = saturate(dot(hnormal, NormalizeWithTexture(dir)));
half3 color = DynPointLightColors[%0].rgb * saturate(1 - dot(dir, dir));
%2lcolor += color * dprod;
}
)",
                         {i, code.carry(Interpolator::three, wayToPoint, {i}), applyFormulas(code, "color", "dprod")});
        code.toPixel("$0 = $A * lcolor;\n");
        // Asks for the connection rather than `hasFormula`, since point lights add to `nlcolor`
        // here even when the pass has no vertex lights.
        if (code.isConnected(1)) code.toPixel("$0 += nlcolor * $B;\n");
        code.toPixel("}\n");
    }
    code.toPixel(shadow);
    code.toVertex("}\n");
}

// One light on a pixel. `dir`, the way to it, is there.
std::string shine(const NodeCode& code, const std::string& normal, const std::string& toEye,
                  const std::string& color = "color") {
    // HLSL's lit() returns the diffuse part in y and the highlight in z, and the highlight is zero
    // when either cosine is negative. A light behind the surface therefore gives no highlight,
    // whatever the half vector says. The normal, `toEye` and `dir` must share one space, and `dir`
    // must have unit length.
    return code.fill(
        "half4 lt = lit(dot(%0, dir), saturate(dot(%0, normalize(%1 + dir))), $p);\n"
        "lit_color += lt.y * %2;\nslit_color += lt.z * %2;\n",
        {normal, toEye, color});
}

// The highlight of baked light, from where most of it comes.
void shineBaked(const BakedLight& light, LightmapType::Kind direction, const std::string& normal,
                const std::string& toEye) {
    // The baked direction takes the place of a light direction, and the whole baked colour, not
    // the part along the normal, sets the strength. `direction` has to be of a kind in the same
    // space as `normal` and `toEye`. The test skips pow() for a cosine of zero.
    light.code.toPixel(R"({
half3 ldir = %0;
half sdprod = saturate(dot(%1, normalize(%2 + ldir)));
if (sdprod > 0) {
slit_color += %3 * pow(sdprod, (half)$p) * %4;
}
}
)",
                       {light.read(direction), normal, toEye, light.read(LightmapType::allColor), light.scale()});
}

// Opens a block that the caller has to close. All four sums start at zero, so endHighlights() can
// read them even if no light was added.
constexpr std::string_view beginPixels =
    "half3 $0;\n{\nhalf3 lit_color = 0, slit_color = 0;\nhalf3 nlcolor = 0, nhcolor = 0;\n";

void endHighlights(NodeCode& code) {
    code.toPixel("$0 = lit_color * $A + slit_color * $B;\n");
    // The inputs for the formulas are optional, so `$C` and `$D` are written only when something
    // is connected.
    if (code.isConnected(2)) code.toPixel("$0 += nlcolor * $C;\n");
    if (code.isConnected(3)) code.toPixel("$0 += nhcolor * $D;\n");
}

void writeSpecular(NodeCode& code) {
    const CPassDesc& pass = code.context.pass();
    const LightCounts& counts = pass.counts;
    // A pass without lights, such as one with ambient light alone, asks for neither the normal nor
    // the eye vector.
    if (counts != LightCounts()) code.context.require(needsNormal | needsIVector);
    code.toPixel(beginPixels);
    if (pass.isFirst) code.toPixel("lit_color += AmbientColor;\n");
    if (counts.lights != 0) {
        code.context.require(needsPosition);
        // As one variable, the colour would take a register that ps_2_a lacks for many lights.
        code.toPixel(
            R"(for (int i = 0; i < %0; ++i) {
float3 dir = LightDirectionOrPosition[i].xyz - position * LightDirectionOrPosition[i].w;
half dist = length(dir);
dir /= dist;
half attenuation = CalcAttenuation(dist, LightColor[i].a);
%1%2}
)",
            {counts.lights,
             applyFormulas(code, "LightColor[i].rgb * attenuation", "dot(normal, dir)",
                           "dot(normal, normalize(-ivector + dir))"),
             shine(code, "normal", "-ivector", "LightColor[i].rgb * attenuation")});
    }
    // Pages and vertex sets are treated alike, because BakedLight::read() hides where the values
    // come from.
    forEachBakedLight(code, [&](const BakedLight& light) {
        code.toPixel("lit_color += %0 * %1;\n", {light.read(LightmapType::normalColor), light.scale()});
        shineBaked(light, LightmapType::direction, "normal", "-ivector");
    });
    // `way` keeps its scaled length for the falloff, while `dir` is the unit vector that shine()
    // expects under that name.
    for (uint32_t i = 0; i < counts.pointLights; ++i)
        code.toPixel(R"({
half3 way = %1;
half3 dir = normalize(way);
half3 color = DynPointLightColors[%0].rgb * saturate(1 - dot(way, way));
%2%3}
)",
                     {i, code.carry(Interpolator::three, wayToPoint, {i}),
                      applyFormulas(code, "color", "dot(normal, dir)", "dot(normal, normalize(-ivector + dir))"),
                      shine(code, "normal", "-ivector")});
    endHighlights(code);
    code.toPixel(shadow);
    code.toPixel("}\n");
}

// Lights are turned into the space of the surface, where the normal map lies. The formulas know only its own normal.
void writeBumps(NodeCode& code, bool isSpecular) {
    const CPassDesc& pass = code.context.pass();
    code.toPixel(beginPixels);
    if (pass.isFirst) code.toPixel("lit_color += AmbientColor;\n");
    // The letter follows the order of the parameters in the table: the specular node has its power
    // first and the normal map second, the plain one has only the normal map.
    code.toPixel(isSpecular ? "half3 bnormal = sampleNormalMap($q, $u);\n"
                            : "half3 bnormal = sampleNormalMap($p, $u);\n");
    // Tangent, binormal and normal form the columns, so mul(v, TangentSpace) yields the dot
    // products of v with them, which turns v into the space of the surface. The block remains open
    // until the end of the function because the carried expressions below name this matrix.
    code.toVertex(R"({
float3x3 TangentSpace;
TangentSpace._11_21_31 = CalcTangent(inp.Tangent$k.xyz);
TangentSpace._12_22_32 = MakeBinormal(normal, half4(TangentSpace._11_21_31, inp.Tangent$k.w));
TangentSpace._13_23_33 = normal;
)");
    std::string toEye;
    if (isSpecular) {
        code.context.require(needsPosition | needsNormal | needsIVector);
        // Normalized again in the pixel stage, since interpolating between vertices changes the
        // length.
        toEye = "normalize(" + code.carry(Interpolator::three, "mul(CameraPosition.xyz - position.xyz, TangentSpace)") +
                ")";
    }
    const auto add = [&](const std::string& way) {
        // Two spaces meet here. The formulas compare the interpolated `normal` with the unturned
        // `way`, whereas shine() compares `bnormal` with the turned `dir` and `toEye`. Mixing
        // vectors of the two would give meaningless cosines. The plain node has no formulas, so it
        // ignores `way`.
        if (!isSpecular) return std::string("lit_color += color * saturate((half)dot(bnormal, dir));\n");
        const std::string toLight = "normalize(" + way + ")";
        return applyFormulas(code, "color", "dot(normal, " + toLight + ")",
                             "dot(normal, normalize(-ivector + " + toLight + "))") +
               shine(code, "bnormal", toEye);
    };

    // Pixels have no `position` as long as nothing comes of it, so that the name must stand alone there.
    for (uint32_t i = 0; i < pass.counts.lights; ++i) {
        constexpr std::string_view way =
            "LightDirectionOrPosition[%0].xyz - position.xyz * LightDirectionOrPosition[%0].w";
        constexpr std::string_view wayOfPixel =
            "LightDirectionOrPosition[%0].xyz - position * LightDirectionOrPosition[%0].w";
        // Each light spends an interpolator on the turned way, for the direction, and the unturned
        // one is carried too, for the distance. Measuring the unturned way keeps the attenuation
        // independent of the lengths of the tangent vectors.
        const std::string turned = code.carry(Interpolator::three, "mul(%0, TangentSpace)", {code.fill(way, {i})});
        code.toPixel(R"({
half3 dir = normalize(%1);
half3 color = LightColor[%0].rgb * CalcAttenuation(length(%2), LightColor[%0].a);
%3}
)",
                     {i, turned, code.carry(Interpolator::three, way, {i}), add(code.fill(wayOfPixel, {i}))});
    }
    // The bumped normal weights three baked colours. A flat normal (0, 0, 1) leaves just the
    // first. With (-0.6, 0, 0.8), a first colour of 1 and a tangent colour of -0.5, the sum is 0.8
    // + 0.3 = 1.1. The max() keeps the sideways parts from taking light away.
    forEachBakedLight(code, [&](const BakedLight& light) {
        code.toPixel(R"({
half3 c = bnormal.z * %0;
c += max(0, bnormal.x * %1);
c += max(0, bnormal.y * %2);
lit_color += c * %3;
}
)",
                     {light.read(LightmapType::normalColor), light.read(LightmapType::tangentColor),
                      light.read(LightmapType::binormalColor), light.scale()});
        if (isSpecular) shineBaked(light, LightmapType::tangentDirection, "bnormal", toEye);
    });
    for (uint32_t i = 0; i < pass.counts.pointLights; ++i) {
        // This way is not scaled, unlike `wayToPoint`. It serves for directions only, and the
        // falloff comes from the scaled one.
        constexpr std::string_view way = "DynPointLightPositions[%0].xyz - position.xyz";
        const std::string turned = code.carry(Interpolator::three, "mul(%0, TangentSpace)", {code.fill(way, {i})});
        code.toPixel(R"({
half3 dir = normalize(%1);
half3 way = %2;
half3 color = DynPointLightColors[%0].rgb * saturate(1 - dot(way, way));
%3}
)",
                     {i, turned, code.carry(Interpolator::three, wayToPoint, {i}),
                      add(code.fill("DynPointLightPositions[%0].xyz - position", {i}))});
    }

    if (isSpecular)
        endHighlights(code);
    else
        code.toPixel("$0 = lit_color * $A;\n");
    code.toPixel(shadow);
    code.toPixel("}\n");
    // Closes the vertex block with TangentSpace, now that the last way has been carried.
    code.toVertex("}\n");
}
void writeBump(NodeCode& code) {
    writeBumps(code, false);
}
void writeSpecularBump(NodeCode& code) {
    writeBumps(code, true);
}

// A light that the node has itself. `toLight` leads there in the space of the object.
void writeOwnLight(NodeCode& code, std::string_view toLight, std::string_view attenuation) {
    // The tangent vectors come from the bump UV input, not from a stream setting as in
    // writeBumps(). They are columns again, so the multiplication turns the way into the space of
    // the normal map in `$C`.
    code.toVertex(R"({
float3x3 TangentSpace;
TangentSpace._11_21_31 = $D.tangent_;
TangentSpace._12_22_32 = $D.binormal_;
TangentSpace._13_23_33 = normal;
)");
    const std::string way = code.carry(Interpolator::three, "mul(%0, TangentSpace)", {code.fill(toLight)});
    code.toVertex("}\n");
    // `way` stays unnormalized and keeps this name because the attenuation text may refer to it.
    // The attenuation scales all of `lt`, so both the diffuse part and the highlight weaken with
    // it.
    code.toPixel(R"(half3 $0 = 0;
{
float3 way = %0;
half3 dir = normalize(way);
half4 lt = lit(dot($C, dir), saturate(dot($C, normalize(normalize($D.camera_) + dir))), (half)$p) * %1;
)",
                 {way, code.fill(attenuation)});
    // Both colours are optional. With neither connected the result stays at its initial 0.
    if (code.isConnected(0)) code.toPixel("$0 += $A * lt.y;\n");
    if (code.isConnected(1)) code.toPixel("$0 += $B * lt.z;\n");
    code.toPixel("}\n");
    code.toPixel(shadow);
}
void writePointLight(NodeCode& code) {
    // The place is given in the world, while vertex positions are in the space of the object, so
    // the inverse transform brings it over. The 1 in w makes the translation count.
    writeOwnLight(code, "(mul(half4($q, 1), InvWorldTransform) - position.xyz)", "1");
}
void writeDirectionalLight(NodeCode& code) {
    // The parameter says where the light travels, so the sign is reversed to get the way towards
    // it. The cast to float3x3 leaves out the translation, which must not affect a direction.
    writeOwnLight(code, "-mul(normalize($q), (float3x3)InvWorldTransform)", "1");
}
// Stored materials were made with it: a strength that nobody can change counts only when it is next to nothing.
void writeAttenuatedLight(NodeCode& code) {
    // Index 1 is the Attenuation parameter, which the shader text calls `$q`. If it is not bound
    // to the material, a value of 0.01 selects the inverse square, which gives 0.25 at distance 2,
    // and the value itself has no further effect. A value of 0.00005, or any value the material
    // controls, goes to CalcAttenuation().
    const bool isInverseSquare = !code.bindings[1].isMaterials() && code.instance.value(1).x > 0.0001f;
    writeOwnLight(code, "(mul(half4($r, 1), InvWorldTransform) - position.xyz)",
                  isInverseSquare ? "(1 / dot(way, way))" : "CalcAttenuation(length(way), $q)");
}

void writeHighlights(NodeCode& code) {
    code.context.require(needsWorldIVector);
    // The world normal is needed in two cases: as the normal itself when no map is connected, and
    // as the third row of the matrix when both the map and the bump UV are. A map without bump UV
    // is used as it comes.
    if (!code.isConnected(2) || code.isConnected(3)) code.context.require(needsWorldNormal);
    code.toPixel("half3 $0 = 0;\n{\nhalf3 bnormal = %0;\n", {code.isConnected(2) ? code.fill("$C") : "wnormal"});
    // Here the vectors are rows, not columns as at the vertices, so the multiplication goes the
    // other way: it adds up tangent, binormal and normal weighted by x, y and z, and leads from
    // the map's space to the world.
    if (code.isConnected(2) && code.isConnected(3))
        code.toPixel(R"(half3x3 TangentSpace;
TangentSpace._11_12_13 = $D.wtangent_;
TangentSpace._21_22_23 = $D.wbinormal_;
TangentSpace._31_32_33 = wnormal;
bnormal = mul(bnormal, TangentSpace);
)");
    // Ends both the condition and the block opened above. Where the cosine is zero, `$0` keeps its
    // initial 0.
    code.toPixel(R"(half sdprod = saturate(dot(bnormal, normalize(-wivector + bx2($B))));
if (sdprod > 0) {
$0 = $A * pow(sdprod, (half)$p);
}
}
)");
}

constexpr Pin diffuse = labelled(rgb, "RGB (Diffuse)"), specular = labelled(rgb, "RGB (Specular)"),
              ownDiffuse = optional(labelled(rgb, "RGB (N; L)")), ownSpecular = optional(labelled(rgb, "RGB (N; H)")),
              map = labelled(rgb, "RGB (Normal Map)");

// Shared by the nodes with a highlight, which all list it first, because shine() and the other
// texts read the exponent as `$p`.
constexpr Parameter power = number("Power", 8);

// What people make of the cosine, `val`, between the normal and the light, and of that with the half vector.
constexpr Setting lightFormula = formula("(N; L)", "NLFunc", "val"), halfFormula = formula("(N; H)", "NHFunc", "val"),
                  clips = flag("NClip");

// The kinds of baked light a node asks for. Each list has to contain every kind that the node's
// writer reads, so a new read() in a writer needs an entry here as well.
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
     .purpose = "the highlight of a light whose direction is a colour, as in a texture",
     .inputs = {rgb, labelled(rgb, "RGB (Direction)"), optional(map), optional(bumpUV)}, .outputs = {rgb},
     .place = Place::own, .evaluate = firstInput, .parameters = {power}, .write = writeHighlights, .readsNormal = true},
    {.typeId = 150, .name = "Lighting: Diffuse", .category = Category::lighting,
     .purpose = "the light of the scene on a dull surface",
     .inputs = {rgb, ownDiffuse}, .outputs = {litRGB},
     .place = Place::own, .evaluate = firstInput, .settings = {flag("Opposite"), lightFormula, clips},
     .write = writeDiffuse, .readsNormal = true, .bakedLight = plainLight},
    {.typeId = 154, .name = "Lighting: Specular", .category = Category::lighting,
     .purpose = "the light of the scene on a glossy surface",
     .inputs = {diffuse, specular, ownDiffuse, ownSpecular}, .outputs = {litRGB},
     .place = Place::own, .evaluate = firstInput, .parameters = {power}, .settings = {lightFormula, halfFormula, clips},
     .write = writeSpecular, .readsNormal = true, .bakedLight = specularLight},
    {.typeId = 155, .name = "Lighting: Bump-mapping", .category = Category::lighting,
     .purpose = "the light of the scene on a dull surface with bumps",
     .inputs = {rgb}, .outputs = {litRGB},
     .place = Place::own, .evaluate = firstInput, .parameters = {normalMap}, .settings = {bumpUVStream},
     .write = writeBump, .readsNormal = true, .bakedLight = bumpLight},
    {.typeId = 156, .name = "Lighting: Specular Bump", .category = Category::lighting,
     .purpose = "the light of the scene on a glossy surface with bumps",
     .inputs = {diffuse, specular, ownDiffuse, ownSpecular}, .outputs = {litRGB},
     .place = Place::own, .evaluate = firstInput, .parameters = {power, normalMap},
     .settings = {bumpUVStream, lightFormula, halfFormula, clips}, .write = writeSpecularBump, .readsNormal = true,
     .bakedLight = specularBumpLight},
    {.typeId = 157, .name = "Light: Point (Specular Bump)", .category = Category::lighting,
     .purpose = "one light of the material's own, at a place in the world",
     .inputs = {optional(diffuse), optional(specular), map, bumpUV}, .outputs = {rgb},
     .place = Place::own, .evaluate = constant<0>, .parameters = {power, place("Position", {})},
     .write = writePointLight, .readsNormal = true},
    {.typeId = 158, .name = "Light: Directional (Specular Bump)", .category = Category::lighting,
     .purpose = "one light of the material's own, from a direction",
     .inputs = {optional(diffuse), optional(specular), map, bumpUV}, .outputs = {rgb},
     .place = Place::own, .evaluate = constant<0>, .parameters = {power, place("Direction", {})},
     .write = writeDirectionalLight, .readsNormal = true},
    {.typeId = 159, .name = "Light: Point (Specular Bump, Attenuated)", .category = Category::lighting,
     .purpose = "one light of the material's own, weaker with the distance",
     .inputs = {optional(diffuse), optional(specular), map, bumpUV}, .outputs = {rgb},
     .place = Place::own, .evaluate = constant<0>,
     .parameters = {power, number("Attenuation", 0.01f), place("Position", {})}, .write = writeAttenuatedLight,
     .readsNormal = true},
};
// clang-format on

}  // namespace

// The span refers to a constant table with static lifetime, so callers may keep it.
std::span<const NodeKind> lighting() {
    return table;
}

}  // namespace renderer::kinds

/*
 * Turns a graph of nodes into the vertex and pixel shader of one pass and compiles both. The nodes
 * write their code first, and by doing so ask the context for interpolators, vectors and textures;
 * the rest of the texts is built around these requests. A first compilation of the pixel shader
 * shows which interpolators are read, and the packer lays out just those. The vertex shader is
 * written last, from the same packer, so that both stages agree on their registers.
 */
#include "effects/shadergenerator.h"

#include "core/streamdescriptor.h"
#include "effects/fogproviders.h"
#include "effects/interpolatorpacker.h"
#include "effects/transformprovider.h"

#include <algorithm>

namespace renderer {

namespace {

constexpr uint32_t normalStream = 0;

// Sets of texture coordinates that a vertex declaration has room for.
constexpr uint32_t maxTexcoords = 8;

// Vectors that nodes may read in the pixel stage. At the vertices they have the same names.
struct BuiltinVector {
    // Compared with the bits that nodes have set by `require`.
    Needs need;
    bool ofNormal;  // needs the normal of the vertices
    const char* name;
    // An expression for `writeVertexMain`, which declares `position`, `ivector`, `normal` and
    // `rvector` before it is used.
    const char* value;
};
// clang-format off
constexpr BuiltinVector builtinVectors[] = {
    {needsPosition,     false, "position", "position.xyz"},
    {needsIVector,      false, "ivector",  "ivector"},
    {needsWorldIVector, false, "wivector", "mul(ivector, (float3x3)WorldTransform)"},
    {needsNormal,       true,  "normal",   "normal"},
    {needsWorldNormal,  true,  "wnormal",  "mul(normal, (float3x3)WorldTransform)"},
    {needsReflection,   true,  "rvector",  "rvector"},
};
// clang-format on

constexpr std::string_view pixelTools = R"(
#if defined(profile_ps_1_1) || defined(profile_ps_1_2) || defined(profile_ps_1_3)
#define tex2Dprojected tex2D
#define tex3Dprojected tex3D
#else
#define tex2Dprojected tex2Dproj
#define tex3Dprojected tex3Dproj
#endif
sampler BTextureNormalize;
#ifndef profile_ps_3_0
half3 NormalizeWithTexture(half3 val) { return (half3)texCUBE(BTextureNormalize, val).rgb * 2 - 1; }
#else
float3 NormalizeWithTexture(float3 val) { return normalize(val); }
half3 NormalizeWithTexture(half3 val) { return normalize(val); }
#endif
)";

// The place on the screen, for projected textures. The second one leaves a margin around the screen, so that ripples
// can reach beyond its border.
constexpr std::string_view screenPlace =
    "{ half2 coord = half2((result.Position.x + (1 + 0.5 / 1024) * result.Position.w) / 2, "
    "((1 + 0.5 / 1024) * result.Position.w - result.Position.y) / 2);\n";
// k is 0.5 / 0.6, about 0.83, so the right border, where x equals w, lands at (0.83 + 1) / 2,
// about 0.92, and the left one at about 0.08. Both texts open a block that `writeVertexMain`
// closes, and neither divides by w yet.
constexpr std::string_view widerScreenPlace =
    "{ half k = 0.5f / (0.5f + SRGrow);\n"
    "half2 coord = half2((result.Position.x * k + result.Position.w) / 2, "
    "(result.Position.w - result.Position.y * k) / 2);\n";

// "half3 PVLightmapColor0;" and so on, with `end` behind the number.
std::string declareAll(std::string_view start, uint32_t count, std::string_view end = ";\n", uint32_t first = 0) {
    // A count of 2 with `first` at 1000 declares numbers 1000 and 1001; a count of 0 gives no
    // text.
    std::string text;
    for (uint32_t i = first; i < first + count; ++i) text.append(start).append(std::to_string(i)).append(end);
    return text;
}

std::string writeFunction(std::string_view head, std::string_view body) {
    return std::string(head).append(" {\n").append(body).append("}\n");
}

// The setter is a macro with one parameter, so a comma in `value` has to stand inside parentheses,
// as in "mul(a, b)".
std::string fill(Interpolator kind, uint32_t number, std::string_view value) {
    return ("set" + interpolatorName(kind, number) + "(").append(value) + ");\n";
}

template <typename Use>
void forEachInterpolator(const InterpolatorCounts& counts, Use&& use) {
    for (size_t kind = 0; kind < counts.size(); ++kind)
        for (uint32_t number = 0; number < counts[kind]; ++number) use(static_cast<Interpolator>(kind), number);
}

// The texts of a pass. The registers between the stages are settled when the pixel shader has been compiled once, so
// they stand apart.
class PassWriter {
public:
    // Keeps references to all three arguments, which must outlive the writer.
    PassWriter(const ShaderInputs& variant, const ShaderOutput& output, const CPassDesc& pass);

    // Comes first: all texts need what the nodes ask for.
    void writeNodes();

    const CShaderGenContext& context() const { return context_; }
    uint32_t countTexcoords() const;
    std::string writePixelInputs(const CInterpolatorPacker& packer) const;
    std::string writePixelText() const;
    std::string writeVertexText(const CInterpolatorPacker& packer) const;

private:
    // Code of one graph for each stage, in the order in which its nodes run.
    struct NodeTexts {
        std::string vertex, pixel;
    };

    // Appends the code of `target` and of all that it depends on.
    void walk(uint32_t target, NodeTexts& texts);
    NodeVariable readLink(const IShaderNodes::Link& link, const std::array<NodeVariable, 4>& outputs, NodeTexts& texts);
    bool hasNormal() const { return std::ranges::find(variant_.streams, normalStream) != variant_.streams.end(); }

    std::string writeConstants() const;
    std::string writeLights() const;
    std::string writeSamplers() const;
    std::string writePixelMain() const;
    std::string writeVertexInputs() const;
    std::string writeSetters(const CInterpolatorPacker& packer) const;
    std::string writeNormalFunctions() const;
    std::string writeVertexMain(const CInterpolatorPacker& packer) const;

    const ShaderInputs& variant_;
    const ShaderOutput& output_;
    const CPassDesc& pass_;
    CShaderGenContext context_;
    uint32_t lightInputCount_;
    // Interpolators of "ScreenUV" and "ScreenSUV". They are allocated for every pass, and the
    // packer drops them if no pixel reads them.
    uint32_t screenUV_, screenSUV_;
    uint32_t distance_ = 0;
    // Shared by both graphs, so that no two variables get the same number.
    int32_t variableCount_ = 0;
    NodeTexts color_, normal_;
    CFogProvider::Code fog_;
    std::vector<std::pair<const BuiltinVector*, uint32_t>> vectors_;  // with their interpolators
};

// The order of the members matters: `context_` is declared before the two screen interpolators,
// whose initializers allocate from it.
PassWriter::PassWriter(const ShaderInputs& variant, const ShaderOutput& output, const CPassDesc& pass)
    : variant_(variant),
      output_(output),
      pass_(pass),
      context_(variant.inputs, variant.profile, pass),
      lightInputCount_(static_cast<uint32_t>(variant.inputs.lightInputs.size())),
      screenUV_(context_.allocate(Interpolator::four)),
      screenSUV_(context_.allocate(Interpolator::four)) {
    context_.isBackSide = output.isBackSide;
}

// The order is fixed by the requests: the nodes and the fog may call `require`, so the vectors can
// be chosen only after both. A vector that needs the normal is left out when the vertices have
// none, even if it was asked for.
void PassWriter::writeNodes() {
    walk(output_.node, color_);
    if (variant_.normalNode && hasNormal()) walk(*variant_.normalNode, normal_);
    fog_ = variant_.fog.writeShaderCode(context_);
    for (const BuiltinVector& vector : builtinVectors)
        if (context_.needs() & vector.need && (!vector.ofNormal || hasNormal()))
            vectors_.emplace_back(&vector, context_.allocate(Interpolator::three));
    if (output_.hasDistancePlane) distance_ = context_.allocate(Interpolator::one);
}

// All that leads to the target, in the order of the graph.
void PassWriter::walk(uint32_t target, NodeTexts& texts) {
    // Marks backwards from the target what it needs. This relies on links leading to nodes of
    // smaller numbers. If 5 reads 2 and 4, and 4 reads 1, then 5, 4, 2 and 1 are marked, and 0 and
    // 3 write no code.
    std::vector<bool> isNeeded(target + 1);
    isNeeded[target] = true;
    for (uint32_t node = target + 1; node-- > 0;)
        if (isNeeded[node])
            for (const IShaderNodes::Link& link : variant_.nodes.getLinks(node))
                if (link.node >= 0) isNeeded[link.node] = true;

    std::vector<std::array<NodeVariable, 4>> outputs(target + 1);
    // Forwards now, so that the outputs of a node exist before another one reads them.
    for (uint32_t node = 0; node <= target; ++node) {
        if (!isNeeded[node]) continue;
        IShaderNodes::Run run = {.context = context_, .vertex = texts.vertex, .pixel = texts.pixel};
        const auto links = variant_.nodes.getLinks(node);
        // An input without a link keeps its default, and the node has to cope with that.
        for (size_t i = 0; i < links.size(); ++i)
            if (links[i].node >= 0) run.inputs[i] = readLink(links[i], outputs[links[i].node], texts);
        for (uint32_t i = 0; i < variant_.nodes.countOutputs(node); ++i) run.outputs[i].number = variableCount_++;
        variant_.nodes.writeCode(node, run);
        // Copied after `writeCode`, because a change that the node makes to its outputs would
        // otherwise not reach its readers.
        outputs[node] = run.outputs;
        // Ends an unfinished line, since a preprocessor directive of the next node must begin on
        // its own line.
        for (std::string* text : {&texts.vertex, &texts.pixel})
            if (!text->empty() && !text->ends_with('\n')) *text += '\n';
    }
}

NodeVariable PassWriter::readLink(const IShaderNodes::Link& link, const std::array<NodeVariable, 4>& outputs,
                                  NodeTexts& texts) {
    // Passes after the first are added to it, so a link marked for this gets black there;
    // otherwise its colour would count once per pass. A four-part value keeps its alpha: for
    // source 4 and new number 9 the code is "half4 output9 = half4(0, 0, 0, output4.a);". The new
    // number leaves the source as it is for other readers.
    const NodeVariable source = outputs[link.output];
    if (pass_.isFirst || link.becomes == IShaderNodes::Link::asItIs || source.number < 0) return source;
    const NodeVariable black = {.number = variableCount_++, .atVertex = source.atVertex};
    const std::string name = "output" + std::to_string(black.number);
    const std::string code = link.becomes == IShaderNodes::Link::rgb ? "half3 " + name + " = 0;\n"
                                                                     : "half4 " + name + " = half4(0, 0, 0, output" +
                                                                           std::to_string(source.number) + ".a);\n";
    texts.pixel += code;
    // A value computed at the vertices may be read in either stage, so its replacement is declared
    // in both.
    if (source.atVertex) texts.vertex += code;
    return black;
}

// Has to agree with the TEXCOORD members that `writeVertexInputs` adds for streams and lightmaps.
// Two UV streams, a bump stream and one lightmap with three inputs make 3 + 1 * 3 = 6.
uint32_t PassWriter::countTexcoords() const {
    const auto streams = std::ranges::count_if(variant_.streams, [](uint32_t stream) {
        return stream >= CStreamDescriptor::firstUV && stream < CStreamDescriptor::firstColor;
    });
    return static_cast<uint32_t>(streams) + (pass_.counts.lightmaps + pass_.counts.vertexLightmaps) * lightInputCount_;
}

// Depends on the packer's layout and is written again for each one, while the rest of the pixel
// text stays the same. An interpolator that was dropped reads as 0, so code that still names it
// compiles, and its guard is defined.
std::string PassWriter::writePixelInputs(const CInterpolatorPacker& packer) const {
    std::string text = "struct PS_INPUT {\n" + packer.writeMembers();
    forEachInterpolator(context_.counts(), [&](Interpolator kind, uint32_t number) {
        const std::string value = packer.readExpression(kind, number);
        text += "#define " + interpolatorName(kind, number) + " " + (value.empty() ? "0" : value) + "\n";
        if (value.empty()) text += "#define " + interpolatorGuard(kind, number) + " 1\n";
    });
    // The macro comes after the member, so the declaration keeps its name. A macro is not expanded
    // within itself, so a read of `inp.VFace` becomes `inp.VFace * -1`.
    return text +
           "#ifdef profile_ps_3_0\nhalf VFace : VFACE;\n#endif\n};\n"
           "#ifdef mirrored_view\n#define VFace VFace * -1\n#endif\n";
}

std::string PassWriter::writePixelText() const {
    std::string text(pixelTools);
    // From here on these names are macros, so later text must not use them for variables of its
    // own; `shaderPrelude` says `norm` for that reason or to the same effect. "normal" is
    // normalized in each pixel, while "hnormal" is the value as interpolated. A position is no
    // direction and has only the plain form.
    for (const auto& [vector, number] : vectors_) {
        const std::string name = vector->name, value = interpolatorName(Interpolator::three, number);
        if (vector->need == needsPosition) {
            text += "#define position (" + value + ")\n";
        } else {
            text += "#define " + name + " (normalize((half3)" + value + "))\n";
            text += "#define h" + name + " ((half3)" + value + ")\n";
        }
    }
    text += "#define ScreenUV ((half4)" + interpolatorName(Interpolator::four, screenUV_) + ")\n";
    text += "#define ScreenSUV ((half4)" + interpolatorName(Interpolator::four, screenSUV_) + ")\n";
    text += writeSamplers() + writeConstants();
    text += shaderPrelude;
    text += writeLights() + fog_.pixelDeclarations;
    // The nodes' code is the whole body, so the target node has to write the return statement.
    text += writeFunction("half4 calcColor(const PS_INPUT inp)", color_.pixel);
    text += writeFunction("half3 calcFog(half3 color, half fog_alpha, const PS_INPUT inp)", fog_.calcFog);
    return text + writeFunction("half4 main(const PS_INPUT inp): COLOR", writePixelMain());
}

// Samplers are numbered in this order.
std::string PassWriter::writeSamplers() const {
    // Fixed and custom textures share one run of numbers from `firstExtraTexture`, the fixed ones
    // first, just as `customTexture` counts them.
    const uint32_t extraCount =
        variant_.inputs.fixedTextureCount + static_cast<uint32_t>(variant_.inputs.customTextures.size());
    std::string text = declareAll("sampler Texture", variant_.textureCount) +
                       declareAll("sampler Texture", extraCount, ";\n", CShaderGenContext::firstExtraTexture);
    for (uint32_t i = 0; i < pass_.counts.lightmaps; ++i)
        text += declareAll("sampler Lightmap" + std::to_string(i) + "_", lightInputCount_);
    const auto projectionCount = static_cast<uint32_t>(context_.projections().size());
    // Grouped by picture: for two projections, SceneRender0 and SceneRender1 come before
    // SceneRenderScaled0.
    for (const char* const picture : {"sampler SceneRender", "sampler SceneRenderScaled", "sampler SceneRenderRefract"})
        text += declareAll(picture, projectionCount);
    return text + "sampler ShadowTex;\n" + declareAll("half3 LightmapColor", pass_.counts.lightmaps);
}

// That both stages can read.
std::string PassWriter::writeConstants() const {
    // `PVLightmapColor` stands here and not beside `LightmapColor`, because the vertex text takes
    // these constants but not the samplers.
    return "const float4x3 InvWorldTransform;\n"
           "const float4x3 WorldTransform;\n"
           "const float4x3 WorldViewTransform;\n"
           "const float4x4 FullTransform;\n"
           "const float4 CameraPosition;\n" +
           declareAll("const bool BoolValue", variant_.boolCount) +
           declareAll("const int IntValue", variant_.longCount) +
           declareAll("const float FloatValue", variant_.floatCount) +
           declareAll("const float3 VectorValue", variant_.vectorCount) +
           declareAll("half3 PVLightmapColor", pass_.counts.vertexLightmaps);
}

// The lights, and the names by which nodes read each other's values.
std::string PassWriter::writeLights() const {
    std::string text;
    const auto declareArray = [&](const char* name, uint32_t count) {
        // An array without elements is not valid HLSL, so a count of 0 declares nothing.
        if (count) text += name + ("[" + std::to_string(count)) + "];\n";
    };
    if (pass_.isFirst) text += "half4 AmbientColor;\n";
    declareArray("half4 LightDirectionOrPosition", pass_.counts.lights);
    declareArray("half4 LightColor", pass_.counts.lights);
    declareArray("float4 DynPointLightPositions", pass_.counts.pointLights);
    declareArray("half3 DynPointLightColors", pass_.counts.pointLights);
    // The total covers the lights of the whole variant, while the arrays above hold those of this
    // pass.
    const LightCounts& all = variant_.lights;
    text += "static const int TotalLights = " +
            std::to_string(all.lights + all.pointLights + all.lightmaps + all.vertexLightmaps) + ";\n";
    // A node that reads variable 3 writes "input3", which is another name for the "output3" of the
    // node that made it.
    for (int32_t i = 0; i < variableCount_; ++i) {
        const std::string number = std::to_string(i);
        text += "#define input" + number + " output" + number + "\n";
    }
    return text;
}

std::string PassWriter::writePixelMain() const {
    std::string alpha = "color.a";
    // The distance gives alpha 0 up to 0.05, 0.5 at 0.525 and 1 from 1 on.
    if (output_.hasDistancePlane)
        alpha = "smoothstep(0.05h, 1.0h, (half)" + interpolatorName(Interpolator::one, distance_) + ")";
    // Overrides both choices above: a later pass of an opaque surface is added to the first, and
    // must not add to its alpha.
    if (output_.isOpaque && !pass_.isFirst) alpha = "0";
    const std::string text = "half4 color = calcColor(inp);\nhalf outa = " + alpha + ";\n";
    // Returns black before the fog is applied.
    if (output_.isAlphaOnly) return text + "return half4(0, 0, 0, outa);\n";
    return text + "return half4(calcFog(color.rgb, " + (output_.isPremultiplied ? "color.a" : "1") + ", inp), outa);\n";
}

// The order follows from the language: names must be declared before use. The setters take
// VS_OUTPUT, and `main` calls the functions of the transform and the nodes' setters, so it comes
// last.
std::string PassWriter::writeVertexText(const CInterpolatorPacker& packer) const {
    std::string text = writeVertexInputs();
    text += "struct VS_OUTPUT {\nfloat4 Position: POSITION;\n" + packer.writeMembers() + "};\n";
    text += writeSetters(packer) + writeConstants();
    if (output_.hasDistancePlane) text += "float4 DistancePlane;\n";
    text += shaderPrelude;
    text += writeLights();
    text += variant_.transform.texts.declarations;
    text += writeFunction("float4 CalcPosition(const VS_INPUT inp)", variant_.transform.texts.position);
    if (hasNormal()) text += writeNormalFunctions();
    text += writeFunction("half3 CalcTangent(half3 val)", variant_.transform.texts.vector);
    text += fog_.vertexDeclarations;
    return text + writeFunction("VS_OUTPUT main(const VS_INPUT inp)", writeVertexMain(packer));
}

std::string PassWriter::writeVertexInputs() const {
    // One running count per usage numbers the semantics, so the vertex declaration must supply its
    // data in this order. With one UV stream, one bump stream and a lightmap of two inputs, the UV
    // is TEXCOORD0, the bump coordinates are TEXCOORD1, and the lightmap takes 2 and 3.
    uint32_t texcoords = 0, tangents = 0, colors = 0;
    std::string text = "struct VS_INPUT {\nfloat4 Position: POSITION;\n";
    const auto add = [&](const std::string& member, const char* usage, uint32_t& count) {
        text += member + ": " + usage + std::to_string(count++) + ";\n";
    };
    for (const uint32_t stream : variant_.streams) {
        // Tested from the highest range downwards; whatever lies below `firstUV` is taken for the
        // normal.
        if (stream >= CStreamDescriptor::firstColor) {
            add("float4 VColor" + std::to_string(stream - CStreamDescriptor::firstColor), "COLOR", colors);
        } else if (stream >= CStreamDescriptor::firstBump) {
            const std::string number = std::to_string(stream - CStreamDescriptor::firstBump);
            add("float4 StreamBumpUV" + number, "TEXCOORD", texcoords);
            add("float4 Tangent" + number, "TANGENT", tangents);
        } else if (stream >= CStreamDescriptor::firstUV) {
            add("float4 StreamUV" + std::to_string(stream - CStreamDescriptor::firstUV), "TEXCOORD", texcoords);
        } else {
            text += "float4 Normal: NORMAL;\n";
        }
    }
    const auto addLightmaps = [&](const std::string& name, uint32_t count) {
        for (uint32_t i = 0; i < count; ++i)
            for (uint32_t input = 0; input < lightInputCount_; ++input)
                add(name + std::to_string(i) + "_" + std::to_string(input), "TEXCOORD", texcoords);
    };
    addLightmaps("half2 LightmapUV", pass_.counts.lightmaps);
    addLightmaps("half4 PVLightmap", pass_.counts.vertexLightmaps);
    return text.append(variant_.transform.texts.inputMembers) + "};\n";
}

// Nodes fill interpolators without knowing whether any pixel reads them, or where they lie.
std::string PassWriter::writeSetters(const CInterpolatorPacker& packer) const {
    std::string text;
    forEachInterpolator(context_.counts(), [&](Interpolator kind, uint32_t number) {
        const std::string name = "set" + interpolatorName(kind, number);
        const std::string statements = packer.writeStatements(kind, number);
        // The macro of an unread interpolator expands to nothing, so the expression given to it
        // vanishes as well.
        if (statements.empty()) {
            text += "#define " + interpolatorGuard(kind, number) + " 1\n#define " + name + "(val)\n";
            return;
        }
        const std::string width = std::to_string(interpolatorKinds[static_cast<size_t>(kind)].width);
        // A read one becomes a function and a macro: "setInterpolator2D3(v)" turns into "result =
        // setInterpolator2D3Func(result, v)". It therefore works only where a variable `result` is
        // in scope, as in `writeVertexMain`.
        text += writeFunction("VS_OUTPUT " + name + "Func(VS_OUTPUT result, half" + width + " val)",
                              statements + "return result;\n");
        text += "#define " + name + "(val) result = " + name + "Func(result, val)\n";
    });
    return text;
}

std::string PassWriter::writeNormalFunctions() const {
    // With a normal node, the transform's normal moves to `PrecalcNormal`, declared first so that
    // the nodes can call it, and their code becomes the whole of `CalcNormal`. The rest of the
    // shader calls `CalcNormal` in either case.
    constexpr std::string_view calcNormal = "half3 CalcNormal(const VS_INPUT inp)";
    if (!variant_.normalNode) return writeFunction(calcNormal, variant_.transform.texts.normal);
    return writeFunction("half3 PrecalcNormal(const VS_INPUT inp)", variant_.transform.texts.normal) +
           writeFunction(calcNormal, normal_.vertex);
}

std::string PassWriter::writeVertexMain(const CInterpolatorPacker& packer) const {
    // Messages of the compiler count lines from here, where the code of the nodes is.
    std::string text = "VS_OUTPUT result;\n#line 1 \"effect\"\n" + packer.writeOutputClear() + "{\n";
    // In braces of its own, so that its variables do not clash with those below.
    text += variant_.transform.texts.setUp;
    text += "}\nfloat4 position = CalcPosition(inp);\nfloat3 ivector = position.xyz - CameraPosition;\n";
    if (hasNormal())
        text +=
            "float3 normal = CalcNormal(inp);\n"
            "float3 rvector = mul(reflect(normalize(ivector), normal), (float3x3)WorldTransform);\n";
    // In one step, as in all other shaders: passes of one surface must have equal depths.
    text += "result.Position = mul(position, FullTransform);\n";
    for (const auto& [vector, number] : vectors_) text += fill(Interpolator::three, number, vector->value);

    // Both texts read `result.Position`, so they must follow its assignment. The guard skips the
    // arithmetic when no pixel reads the value.
    for (const auto& [number, code] : {std::pair(screenUV_, screenPlace), std::pair(screenSUV_, widerScreenPlace)}) {
        text += "#ifndef " + interpolatorGuard(Interpolator::four, number) + "\n";
        text += code;
        // The last component is w, by which a projected texture read divides; the coordinates are
        // still multiplied by it.
        text += fill(Interpolator::four, number, "half4(coord.x, coord.y, result.Position.w, result.Position.w)");
        text += "}\n#endif\n";
    }
    if (output_.hasDistancePlane) text += fill(Interpolator::one, distance_, "dot(DistancePlane, position)");
    for (uint32_t i = 0; i < pass_.counts.lightmaps; ++i)
        for (uint32_t input = 0; input < lightInputCount_; ++input)
            text += fill(Interpolator::two, context_.lightInterpolator2D(i, input),
                         "inp.LightmapUV" + std::to_string(i) + "_" + std::to_string(input));
    // After all the locals, because nodes may read `position`, `ivector` and `normal` by name.
    text += color_.vertex + fog_.vertex;
    context_.writeStreamAndPVLightmapCode(text);
    return text + "return result;\n";
}

// Leaves the packer as the pixel shader wants it.
bool compilePixelShader(const PassWriter& writer, const CProfile& profile, CInterpolatorPacker& packer,
                        GeneratedPass& pass, bool throwErrors) {
    using Mode = CInterpolatorPacker::Mode;

    const std::string text = writer.writePixelText();
    // Compiled for the largest profile only to learn what the pixels read; with that known, the
    // packer has less to place.
    if (!pass.pixelShader.compileForMaxPixelProfile(writer.writePixelInputs(packer) + text, throwErrors)) return false;
    packer.dropUnread(pass.pixelShader);

    // Lays out the interpolators for one shader model and looks for a profile of it that takes the
    // text. After a success the packer, the text and the profile belong together.
    const auto fits = [&](Mode mode, unsigned skip) {
        if (!packer.pack(mode)) return false;
        pass.pixelText = writer.writePixelInputs(packer) + text;
        const auto chosen = pass.pixelShader.choosePixelProfile(pass.pixelText, profile, skip);
        if (chosen) pass.pixelProfile = *chosen;
        return chosen.has_value();
    };
    const bool allows3 = profile.allowsPS30();
    // Model 3 is preferred where the profile allows it, and model 2 is the fallback. Each call
    // skips the profiles of the other model, since the layout was packed for one.
    if (allows3 && fits(Mode::model3, CShaderCompiler::skipPS2x)) return true;
    if (fits(Mode::model2, CShaderCompiler::skipPS30)) return true;
    if (throwErrors) {
        // The last attempt left the packer laid out for model 2. It is packed again so that the
        // compiler's message refers to the model that was wanted.
        packer.pack(allows3 ? Mode::model3 : Mode::model2);
        pass.pixelShader.compileOrThrow(writer.writePixelInputs(packer) + text,
                                        allows3 ? "ps_3_0" : profile.pixelProfile2x());
    }
    return false;
}

// Both shaders must be of one model.
bool compileVertexShader(const PassWriter& writer, const CProfile& profile, const CInterpolatorPacker& packer,
                         GeneratedPass& pass, bool throwErrors) {
    // The pixel shader has been settled, so the vertex shader follows its model: "ps_3_0" rules
    // out the 2.x profiles, and anything else rules out 3.0. The 1.1 profile is skipped in both
    // cases.
    const bool isModel3 = std::string_view(pass.pixelProfile.name) == "ps_3_0";
    const unsigned otherModel = isModel3 ? CShaderCompiler::skipVS2x : CShaderCompiler::skipVS30;
    const std::string text = writer.writeVertexText(packer);
    const auto chosen = pass.vertexShader.chooseVertexProfile(text, profile, CShaderCompiler::skipVS11 | otherModel);
    if (chosen) pass.vertexProfile = *chosen;
    if (!chosen && throwErrors) pass.vertexShader.compileOrThrow(text, isModel3 ? "vs_3_0" : profile.vertexProfile2x());
    return chosen.has_value();
}

}  // namespace

// No value means that the pass needs too many texture coordinates or that no profile takes one of
// its shaders. With `throwErrors` these cases are reported by an exception instead.
std::optional<GeneratedPass> generatePass(const RendererDevice& device, IVfs& vfs, const ShaderInputs& variant,
                                          const ShaderOutput& output, const CPassDesc& pass, bool throwErrors) {
    PassWriter writer(variant, output, pass);
    writer.writeNodes();
    if (writer.countTexcoords() > maxTexcoords) {
        if (throwErrors) throw CShaderCompiler::CompileError("too many texture coordinates");
        return {};
    }

    CShaderCompiler compiler(device, vfs);
    // Must come before the compiler is copied into the result, once for each stage, so that both
    // copies have the macro.
    if (variant.profile.variant() != CProfile::plain) compiler.addMacro("hdr_enabled", "1");
    GeneratedPass result = {compiler, compiler, {}, {}, {}, {}, {}};
    const CShaderGenContext& context = writer.context();
    // Takes the counts as they are now, so all allocations must have been made in `writeNodes`.
    CInterpolatorPacker packer(context.counts());
    if (!compilePixelShader(writer, variant.profile, packer, result, throwErrors) ||
        !compileVertexShader(writer, variant.profile, packer, result, throwErrors))
        return {};

    // One entry for each material texture, 0 where no node recorded a use.
    for (uint32_t i = 0; i < variant.textureCount; ++i) result.textureUses.push_back(context.textureUse(i));
    // Copied, because the span points into the writer, which ends with this function.
    result.projections.assign(context.projections().begin(), context.projections().end());
    return result;
}

}  // namespace renderer

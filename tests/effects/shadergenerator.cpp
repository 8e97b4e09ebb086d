/*
 * Generates shader passes from small graphs, then checks that they compile or draws them and
 * compares the colour. A test fills a Graph with nodes that write shader text, describes the
 * surroundings in ShaderInputs and lets generatePass put both stages together; draw runs the
 * result with constants given by name. Nodes refer to each other by the numbers that add returns,
 * so a graph is built from its sources to its output.
 */
#include "effects/shadergenerator.h"

#include "core/internalresources.h"
#include "effects/drawpass.h"
#include "effects/fogproviders.h"
#include "effects/transformprovider.h"
#include "testdevice.h"
#include "testfolderhost.h"

#include <gtest/gtest.h>
#include <functional>

using namespace renderer;

namespace {

using Link = IShaderNodes::Link;
using NodeRun = IShaderNodes::Run;

// A graph whose nodes write what the test wants.
struct Graph : IShaderNodes {
    // The write function is called while a pass is generated, and puts its text into run.vertex,
    // run.pixel or both.
    struct Node {
        std::vector<Link> links;
        uint32_t outputCount;
        std::function<void(NodeRun&)> write;
    };

    std::span<const Link> getLinks(uint32_t node) const override { return nodes[node].links; }
    uint32_t countOutputs(uint32_t node) const override { return nodes[node].outputCount; }
    void writeCode(uint32_t node, NodeRun& run) const override { nodes[node].write(run); }

    // Gives its number.
    uint32_t add(std::vector<Link> links, uint32_t outputCount, std::function<void(NodeRun&)> write) {
        // The number is the index in nodes, so nodes must not be removed or reordered once links
        // refer to them.
        nodes.push_back({std::move(links), outputCount, std::move(write)});
        return static_cast<uint32_t>(nodes.size() - 1);
    }
    // Code for the pixels alone, with "$A" for the first input and "$0" for the output.
    uint32_t addPixel(std::vector<Link> links, uint32_t outputCount, const std::string& code) {
        // The names are filled in when the code is written, because the numbers of inputs and
        // outputs come with the run. The text is captured by value to last until then.
        return add(std::move(links), outputCount, [code](NodeRun& run) {
            run.pixel += replace(replace(code, "$A", "input" + std::to_string(run.inputs[0].number)), "$0",
                                 "output" + std::to_string(run.outputs[0].number));
        });
    }

    static std::string replace(std::string text, const std::string& what, const std::string& by) {
        // The search goes on behind the inserted text, so a replacement that contains what is
        // sought cannot keep the loop running.
        for (size_t at = 0; (at = text.find(what, at)) != std::string::npos; at += by.size())
            text.replace(at, what.size(), by);
        return text;
    }

    std::vector<Node> nodes;
};

const CTransformProviderSimple rigid;

// The name must be in the list, as the entry found is dereferenced at once.
const CProfile& profile(std::string_view name) {
    return *std::ranges::find(getAllProfiles(), name, &CProfile::name);
}

// The light node of LitGraph reads through the first input alone. The second one makes the context
// provide for another kind of lightmap as well.
constexpr LightInput lightInputs[] = {{{LightmapType::normalColor, 0}, false}, {{LightmapType::direction, 0}, false}};

// Reads a texture, and all light there is.
struct LitGraph : Graph {
    // A chain from coordinates to texture to light to output: the colour of the texture is the
    // input of the light node, and the light multiplied by it is returned with an alpha of 1.
    LitGraph() {
        const auto uv = static_cast<int32_t>(add({}, 1, [](NodeRun& run) {
            run.pixel += "half2 output" + std::to_string(run.outputs[0].number) + " = " +
                         interpolatorName(Interpolator::two, run.context.uvStream(0)) + ";";
        }));
        const auto texture = static_cast<int32_t>(addPixel({{uv, 0}}, 1, "half3 $0 = tex2D(Texture0, $A).rgb;"));
        const auto light = static_cast<int32_t>(add({{texture, 0}}, 1, writeLight));
        output = addPixel({{light, 0}}, 0, "return half4($A, 1);");
    }

    // The ambient light and the counted lights are summed in the vertex shader and travel in a
    // single colour interpolator. Point lights and both sorts of lightmaps are added in the pixel
    // shader. The loops run here and not in the shader, so the text has a line for each light.
    static void writeLight(NodeRun& run) {
        const LightCounts& counts = run.context.pass().counts;
        const std::string atVertex = interpolatorName(Interpolator::color, run.context.allocate(Interpolator::color));
        run.vertex += "{ half3 light = 0;\n";
        // Later passes are added to the first, so ambient light in them would count more than
        // once.
        if (run.context.pass().isFirst) run.vertex += "light += AmbientColor.rgb;\n";
        for (uint32_t i = 0; i < counts.lights; ++i) {
            const std::string index = "[" + std::to_string(i) + "]";
            run.vertex += "light += saturate(dot(normal, LightDirectionOrPosition" + index + ".xyz)) * LightColor" +
                          index + ".rgb;\n";
        }
        run.vertex += "set" + atVertex + "(light); }";
        run.pixel += "half3 light = " + atVertex + ";\n";
        for (uint32_t i = 0; i < counts.pointLights; ++i) {
            const std::string index = "[" + std::to_string(i) + "]";
            run.pixel += "light += DynPointLightColors" + index + " * CalcAttenuation(length(DynPointLightPositions" +
                         index + ".xyz - position), 1);\n";
            // The line above reads position, which the context has to be asked for.
            run.context.require(needsPosition);
        }
        for (uint32_t i = 0; i < counts.lightmaps; ++i) {
            const std::string number = std::to_string(i);
            run.pixel += "light += sampleLightmap(Lightmap" + number + "_0, " +
                         run.context.lightInterpolator2DName(i, lightInputs[0]) + ") * LightmapColor" + number + ";\n";
        }
        // These are sampled in the vertex shader, so the interpolator holds light and not
        // coordinates.
        for (uint32_t i = 0; i < counts.vertexLightmaps; ++i)
            run.pixel += "light += " + run.context.lightInterpolator3DName(i, lightInputs[0]) + " * PVLightmapColor" +
                         std::to_string(i) + ";\n";
        run.pixel += "half3 output" + std::to_string(run.outputs[0].number) + " = light * input" +
                     std::to_string(run.inputs[0].number) + ";";
    }

    uint32_t output;
};

struct ShaderGenerator : testing::Test {
    // The last argument turns a failure to compile into an exception; without it generatePass
    // returns nothing instead.
    std::optional<GeneratedPass> generate(const ShaderInputs& variant, const ShaderOutput& output,
                                          const CPassDesc& pass = {}) {
        return generatePass(device, host.vfs, variant, output, pass, true);
    }

    // Enough for a graph without streams, textures or lights; tests set those on the result.
    ShaderInputs variantOf(const Graph& graph, const char* profileName = "fx_2_0") {
        return {.nodes = graph, .inputs = inputs, .profile = profile(profileName), .fog = noFog, .transform = rigid};
    }

    D3DCOLOR draw(const GeneratedPass& pass, const std::map<std::string, std::vector<CVector4>>& constants = {}) {
        return drawPass(*device.device(), pass, constants, internals.white());
    }

    TestFolderHost host;
    TestDevice device{RendererOptions()};
    InternalResources internals{device};
    const CFogProvider noFog{FogType::none};
    CShaderGenContext::Inputs inputs;
};

}  // namespace

// Five profiles, three kinds of fog, seven mixes of lights and first or later make 210 passes.
TEST_F(ShaderGenerator, CompilesAllLightsForAllProfiles) {
    const LitGraph graph;
    inputs.lightInputs = lightInputs;
    const uint32_t streams[] = {0, 1000};
    const LightCounts cases[] = {{},           {1, 0, 0, 0}, {4, 0, 0, 0}, {0, 2, 0, 0},
                                 {1, 0, 1, 0}, {0, 0, 0, 2}, {2, 1, 1, 1}};
    for (const char* const name : {"fx_2_0", "fx_2_a", "fx_2_b", "fx_3_0", "fx_3_0hf"})
        for (const FogType fogType : {FogType::none, FogType::linear, FogType::heightExponential})
            for (const LightCounts& counts : cases)
                for (const bool isFirst : {true, false}) {
                    const CFogProvider fog(fogType);
                    const ShaderInputs variant = {.nodes = graph,
                                                  .inputs = inputs,
                                                  .streams = streams,
                                                  .textureCount = 1,
                                                  .profile = profile(name),
                                                  .fog = fog,
                                                  .transform = rigid,
                                                  .lights = counts};
                    const auto result =
                        generate(variant, {.node = graph.output}, {.isFirst = isFirst, .counts = counts});
                    ASSERT_TRUE(result) << name;
                    // Four characters give the shader model without its variant, so ps_2_0, ps_2_a
                    // and ps_2_b would all pass as ps_2.
                    EXPECT_EQ(std::string_view(result->pixelProfile.name).substr(0, 4),
                              variant.profile.allowsPS30() ? "ps_3" : "ps_2");
                    EXPECT_EQ(std::string_view(result->vertexProfile.name).substr(0, 4),
                              variant.profile.allowsPS30() ? "vs_3" : "vs_2");
                }
}

// The constants of a hundred bones leave room for lights.
TEST_F(ShaderGenerator, CompilesForSkinnedMeshes) {
    const LitGraph graph;
    const uint32_t streams[] = {0, 1000};
    const CTransformProviderBones skinned;
    for (const char* const name : {"fx_2_0", "fx_3_0"}) {
        const LightCounts counts = {.lights = 2, .pointLights = 1};
        const ShaderInputs variant = {.nodes = graph,
                                      .inputs = inputs,
                                      .streams = streams,
                                      .textureCount = 1,
                                      .profile = profile(name),
                                      .fog = noFog,
                                      .transform = skinned,
                                      .lights = counts};
        const auto pass = generate(variant, {.node = graph.output}, {.counts = counts});
        ASSERT_TRUE(pass) << name;
        // The compiler leaves unused constants out of its table, so finding this one shows that
        // the bones take part.
        EXPECT_FALSE(pass->vertexShader.findConstant("TransformProviderBones").empty());
    }
}

TEST_F(ShaderGenerator, AddsUpTheLightOfASurface) {
    const LitGraph graph;
    const uint32_t streams[] = {0, 1000};
    inputs.lightInputs = std::span(lightInputs, 1);
    const std::map<std::string, std::vector<CVector4>> lights = {
        {"AmbientColor", {{0.25f, 0, 0, 0}}},
        {"LightDirectionOrPosition", {{0, 0, -1, 0}, {0, 0, 1, 0}}},  // from the front, and from behind
        {"LightColor", {{0.25f, 0.25f, 0, 0}, {1, 1, 1, 0}}},
        {"PVLightmapColor0", {{1, 1, 1, 0}}},  // of a vertex that has a quarter
    };
    for (const char* const name : {"fx_2_0", "fx_3_0"}) {
        ShaderInputs variant = variantOf(graph, name);
        variant.streams = streams;
        variant.textureCount = 1;
        const LightCounts counts = {.lights = 2, .vertexLightmaps = 1};
        const auto first = generate(variant, {.node = graph.output}, {.counts = counts});
        const auto later = generate(variant, {.node = graph.output}, {.isFirst = false, .counts = counts});
        ASSERT_TRUE(first && later);
        // The light in front adds (0.25, 0.25, 0), the one behind is cut to 0 by saturate, and the
        // vertex lightmap adds a quarter to all three. With the ambient 0.25 in red that makes
        // (0.75, 0.5, 0.25), or BF8040; the white texture changes nothing. The later pass lacks
        // the ambient part, so red is 0.5, and its alpha is 0 so that adding it leaves alpha
        // alone.
        EXPECT_EQ(draw(*first, lights), 0xFFBF8040) << name;
        EXPECT_EQ(draw(*later, lights), 0x00808040) << name << ": without the ambient light";
    }
}

// What nodes hand from the vertices to the pixels arrives, wherever it lies on the way.
TEST_F(ShaderGenerator, CarriesValuesBetweenTheStages) {
    // Nine values of three components cannot have one of the eight texture coordinates of ps_2_0
    // each, so some must be split or placed elsewhere.
    const struct {
        const char* profile;
        InterpolatorCounts counts;  // colours, then by width
    } cases[] = {
        {"fx_2_0", {2, 2, 1, 1, 1}},  {"fx_2_0", {0, 0, 5, 0, 0}}, {"fx_2_0", {3, 2, 1, 6, 0}},
        {"fx_2_0", {0, 0, 0, 9, 0}},  {"fx_3_0", {1, 3, 4, 2, 1}}, {"fx_3_0", {0, 0, 1, 10, 0}},
        {"fx_3_0", {1, 0, 0, 10, 0}},
    };
    for (const auto& test : cases) {
        Graph graph;
        const uint32_t output = graph.add({}, 0, [&](NodeRun& run) {
            run.pixel += "half wrong = 0;\n";
            // Components count up through all interpolators, so five of width two carry 1 / 64 to
            // 10 / 64. The values stay below 1, which a colour interpolator can hold, and two that
            // were exchanged would differ by at least 1 / 64, more than the 0.01 allowed below.
            int value = 0;
            for (size_t kind = 0; kind < test.counts.size(); ++kind)
                for (uint32_t i = 0; i < test.counts[kind]; ++i) {
                    const auto type = static_cast<Interpolator>(kind);
                    const std::string name = interpolatorName(type, run.context.allocate(type));
                    std::string expected = "half" + std::to_string(interpolatorKinds[kind].width) + "(";
                    for (uint32_t component = 0; component < interpolatorKinds[kind].width; ++component)
                        expected += (component ? ", " : "") + std::to_string(++value) + " / 64.0h";
                    expected += ")";
                    run.vertex += "set" + name + "(" + expected + ");\n";
                    run.pixel += "wrong += dot(abs(" + name + " - " + expected + "), 1);\n";
                }
            run.pixel += "return wrong < 0.01h ? 1 : 0;";
        });
        const auto pass = generate(variantOf(graph, test.profile), {.node = output});
        ASSERT_TRUE(pass);
        EXPECT_EQ(draw(*pass), 0xFFFFFFFF) << test.profile << ", " << pass->pixelText.substr(0, 1000);
    }
}

// Passes behind the first one are added to it: only light may differ from black there.
TEST_F(ShaderGenerator, AddsNothingTwice) {
    // The value is 80FF8000 as ARGB. In a later pass a link as rgba gives black, while one as it
    // is keeps its colour. Alpha goes to 0 there unless the output is not opaque. An output of
    // alpha alone has black for its colour in both passes.
    const struct {
        Link::Lit becomes;
        ShaderOutput output;
        D3DCOLOR first, later;
    } cases[] = {
        {Link::asItIs, {}, 0x80FF8000, 0x00FF8000},
        {Link::rgba, {}, 0x80FF8000, 0x00000000},
        {Link::rgba, {.isOpaque = false}, 0x80FF8000, 0x80000000},
        {Link::asItIs, {.isAlphaOnly = true}, 0x80000000, 0x00000000},
    };
    for (const auto& test : cases) {
        Graph graph;
        graph.addPixel({}, 1, "half4 $0 = half4(1, 128 / 255.0h, 0, 128 / 255.0h);");
        ShaderOutput output = test.output;
        output.node = graph.addPixel({{.node = 0, .output = 0, .becomes = test.becomes}}, 0, "return $A;");
        const auto first = generate(variantOf(graph), output),
                   later = generate(variantOf(graph), output, {.isFirst = false});
        ASSERT_TRUE(first && later);
        EXPECT_EQ(draw(*first), test.first);
        EXPECT_EQ(draw(*later), test.later);
    }
}

// Planar views take the distance from their plane for the size of ripples.
TEST_F(ShaderGenerator, GivesTheDistanceFromAPlane) {
    Graph graph;
    const ShaderOutput output = {.node = graph.addPixel({}, 0, "return half4(0, 0, 0, 0);"), .hasDistancePlane = true};
    const auto pass = generate(variantOf(graph), output);
    ASSERT_TRUE(pass);
    // The plane has no normal, so its distance is the last component everywhere. The node itself
    // returns an alpha of 0, so what is read here comes from the distance, and a large one stops
    // at 255.
    EXPECT_NEAR(draw(*pass, {{"DistancePlane", {{0, 0, 0, 0.525f}}}}) >> 24, 0x80, 1);
    EXPECT_EQ(draw(*pass, {{"DistancePlane", {{0, 0, 0, 2}}}}) >> 24, 0xFFu);
}

TEST_F(ShaderGenerator, BendsNormals) {
    Graph graph;
    const uint32_t output = graph.add({}, 0, [](NodeRun& run) {
        run.context.require(needsNormal);
        run.pixel += "return half4(normal * 0.5h + 0.5h, 1);";
    });
    // The surface drawn has the normal (0, 0, -1), which shows as 808000. Turned to zxy it is (-1,
    // 0, 0), which shows as 008080.
    const uint32_t bend = graph.add({}, 1, [](NodeRun& run) {
        run.vertex += "float3 output" + std::to_string(run.outputs[0].number) +
                      " = PrecalcNormal(inp).zxy;\nreturn input" + std::to_string(run.outputs[0].number) + ";";
    });
    const uint32_t streams[] = {0};
    ShaderInputs variant = variantOf(graph);
    variant.streams = streams;
    const auto plain = generate(variant, {.node = output});
    variant.normalNode = bend;
    const auto bent = generate(variant, {.node = output});
    ASSERT_TRUE(plain && bent);
    EXPECT_EQ(draw(*plain), 0xFF808000);
    EXPECT_EQ(draw(*bent), 0xFF008080);
}

TEST_F(ShaderGenerator, KnowsTheSidesOfASurfaceInMirrors) {
    Graph graph;
    const uint32_t output =
        graph.addPixel({}, 0, "if (inp.VFace > 0) return half4(1, 0, 0, 1); return half4(0, 0, 1, 1);");
    auto pass = generate(variantOf(graph, "fx_3_0"), {.node = output});
    ASSERT_TRUE(pass);
    EXPECT_EQ(draw(*pass), 0xFFFF0000);
    // Pixel shaders can read the face from model 3.0 on, hence the profile. The macro takes effect
    // when the text is compiled again; the vertex shader stays the same.
    pass->pixelShader.addMacro("mirrored_view", "1");
    pass->pixelShader.compileOrThrow(pass->pixelText, pass->pixelProfile.name);
    EXPECT_EQ(draw(*pass), 0xFF0000FF);
}

TEST_F(ShaderGenerator, TellsWhatDoesNotFit) {
    LitGraph graph;
    const uint32_t streams[] = {0, 1000};
    ShaderInputs variant = variantOf(graph);
    variant.streams = streams;
    inputs.lightInputs = lightInputs;
    variant.textureCount = 1;
    // Calls generatePass itself, because generate would throw.
    const auto fits = [&](const LightCounts& counts) {
        return generatePass(device, host.vfs, variant, {.node = graph.output}, {.counts = counts}).has_value();
    };
    EXPECT_TRUE(fits({.lightmaps = 3}));
    EXPECT_FALSE(fits({.lightmaps = 4})) << "a vertex has 8 texture coordinates";
    EXPECT_FALSE(fits({.pointLights = 100}));
    EXPECT_THROW(generate(variant, {.node = graph.output}, {.counts = {.pointLights = 100}}),
                 CShaderCompiler::CompileError);

    // A path of a graph may be walked once for each of its branches, or once for each node.
    Graph deep;
    // Both inputs of a node come from the one before it, so 2 to the power of 40 paths, about a
    // million million, lead through 41 nodes. Walking each path would not end in useful time.
    deep.addPixel({}, 1, "half $0 = 1;");
    for (int32_t i = 0; i < 40; ++i) deep.addPixel({{i, 0}, {i, 0}}, 1, "half $0 = $A;");
    const uint32_t output = deep.addPixel({{40, 0}}, 0, "return $A;");
    EXPECT_TRUE(generate(variantOf(deep), {.node = output}));
}

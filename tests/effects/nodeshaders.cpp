/*
 * Builds small effect graphs, has a pass generated from each, and checks that the shaders compile,
 * that a pass holds the expected numbers of lights, and that the drawn colour is the right one.
 * Each test fills a SmallEffect and hands it to generate together with a profile and a pass; an
 * exception or an empty result counts as failure. Two tests go on to drawPass and compare the
 * colour it returns, one with a fixed colour, the other with what EffectProgram computes for the
 * same graph.
 */
#include "effects/drawpass.h"
#include "effects/effectsummary.h"
#include "effects/fogproviders.h"
#include "effects/graphshaders.h"
#include "effects/smalleffect.h"
#include "effects/transformprovider.h"
#include "foundation/colors.h"
#include "testdevice.h"
#include "testfolderhost.h"
#include "textures/texturekit.h"

#include <gtest/gtest.h>

using namespace renderer;

namespace {

const CTransformProviderSimple rigid;

struct NodeShaders : testing::Test {
    // Derives everything a pass needs from the graph and the profile, so callers only choose
    // these, the pass and the fog. Exceptions from the generator pass through, which lets the
    // tests with many cases catch them and say which case failed.
    std::optional<GeneratedPass> generate(const EffectGraph& graph, const CProfile& profile, const CPassDesc& pass,
                                          FogType fogType = FogType::linear) {
        const CFogProvider fog(fogType);
        const EffectValues values(graph);
        const EffectSummary summary(graph, profile);
        const GraphShaders nodes(graph, values.bindings);
        const auto size = [](const auto& table) { return static_cast<uint32_t>(table.list.size()); };
        const CShaderGenContext::Inputs inputs = {summary.customTextures, summary.lightInputs,
                                                  static_cast<uint32_t>(values.fixedTextures.size())};
        // The counts come from the same EffectValues whose bindings went to GraphShaders, so both
        // must be built from one object. A negative normal in the summary means that the graph has
        // none, hence the empty optional.
        const ShaderInputs variant = {.nodes = nodes,
                                      .inputs = inputs,
                                      .normalNode = summary.normal < 0 ? std::optional<uint32_t>() : summary.normal,
                                      .streams = summary.streams,
                                      .boolCount = size(values.bools),
                                      .longCount = size(values.longs),
                                      .floatCount = size(values.floats),
                                      .vectorCount = size(values.vectors),
                                      .textureCount = size(values.textures),
                                      .profile = profile,
                                      .fog = fog,
                                      .transform = rigid,
                                      .lights = pass.counts};
        // Takes the output with the highest node number, so an output that is absent must have a
        // lower one, such as -1: from 4, -1 and -1 this picks node 4. A graph passed in here needs
        // at least one output, because a negative result would become a huge index in the cast.
        const int32_t output = std::max({summary.color.node, summary.planarColor.node, summary.rBuffer});
        return generatePass(device, host.vfs, variant, {.node = static_cast<uint32_t>(output)}, pass, true);
    }

    static std::string nameOf(CEffectNode& kind) {
        std::string name;
        CSafeString out(name);
        kind.getDisplayName(&out);
        return name;
    }

    TestFolderHost host;
    TestDevice device{RendererOptions()};
};

}  // namespace

// Every kind, in all ways in which its values can come and go.
TEST_F(NodeShaders, CompileForAllKinds) {
    for (const auto& kind : effectNodes()) {
        const RenderKind renders = kind->renders();
        if (renders == RenderKind::fog || renders == RenderKind::sampledColor || renders == RenderKind::sampledAlpha)
            continue;  // no shader has them
        // Kinds without outputs still get one round, as output 0, since max(0, 1) is 1. A kind
        // with three outputs is tried with 0, 1 and 2.
        for (const bool fromPixels : {false, true})
            for (size_t output = 0; output < std::max<size_t>(kind->outputCount(), 1); ++output)
                for (const size_t profile : {0, 8}) {
                    // A new graph for each combination, so no nodes of the last one remain.
                    SmallEffect effect(fromPixels);
                    effect.use(*kind, output, profile == 8);
                    try {
                        // Only profile 8 is tried with hdr, and use gets the same flag above, so
                        // graph and pass agree.
                        EXPECT_TRUE(generate(effect, getAllProfiles()[profile], {.hdr = profile == 8}));
                    } catch (const std::exception& error) {
                        // Adds a failure without leaving the loop, so one run names all the kinds
                        // that throw.
                        ADD_FAILURE() << nameOf(*kind) << (fromPixels ? " from pixels: " : ": ") << error.what();
                    }
                }
    }
}

TEST_F(NodeShaders, CompileForAllLights) {
    // One light of one kind at a time, so the code for each must compile without the others. The
    // order is that of the columns in FitManyLightsIntoAPass: lights, point lights, lightmaps,
    // vertex lightmaps.
    constexpr LightCounts cases[] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
    for (const uint32_t typeId : {150, 154, 155, 156})
        for (const size_t profile : {0, 4, 6, 8})
            for (const LightCounts& counts : cases)
                for (const bool isFirst : {true, false}) {
                    SmallEffect effect(false);
                    // isFirst goes to use as well as to the pass, so keep the two in step.
                    effect.use(*findEffectNode(typeId), 0, isFirst);
                    try {
                        const CPassDesc pass = {.isFirst = isFirst, .hdr = profile == 8, .counts = counts};
                        EXPECT_TRUE(generate(effect, getAllProfiles()[profile], pass));
                    } catch (const std::exception& error) {
                        ADD_FAILURE() << typeId << " on " << getAllProfiles()[profile].name() << ": " << error.what();
                    }
                }
}

// As many lights of each kind as profiles have room for: each one less in a pass is a pass more.
TEST_F(NodeShaders, FitManyLightsIntoAPass) {
    // The row {154, 0, 2, 3, 2, 1} says that kind 154 on profile 0 has room for 2 lights, or 3
    // point lights, or 2 lightmaps, or 1 vertex lightmap. The test asks only that these numbers
    // fit, so it also passes when there is room for more.
    const struct {
        uint32_t typeId;
        size_t profile;
        uint32_t lights, pointLights, lightmaps, vertexLightmaps;
    } cases[] = {
        {150, 0, 12, 6, 7, 7}, {150, 4, 12, 6, 7, 7}, {150, 6, 12, 8, 7, 7}, {154, 0, 2, 3, 2, 1},
        {154, 2, 12, 5, 2, 1}, {154, 4, 12, 5, 2, 1}, {154, 6, 12, 8, 2, 2}, {155, 0, 3, 3, 2, 2},
        {155, 4, 3, 3, 2, 2},  {155, 6, 4, 4, 2, 2},  {156, 0, 2, 2, 1, 1},  {156, 4, 3, 3, 1, 1},
        {156, 6, 4, 4, 1, 1},
    };
    // Each row gives four passes, each with one kind of light at its number and the others at
    // zero.
    for (const auto& test : cases)
        for (const LightCounts& counts :
             {LightCounts{test.lights, 0, 0, 0}, LightCounts{0, test.pointLights, 0, 0},
              LightCounts{0, 0, test.lightmaps, 0}, LightCounts{0, 0, 0, test.vertexLightmaps}}) {
            SmallEffect effect(false);
            // The colours come from a texture rather than a constant, so the lights have to share
            // the pass with it.
            const EffectLink texture = {effect.add(1, {{effect.add(14)}})};
            std::vector<EffectLink> colors = {texture};
            if (findEffectNode(test.typeId)->inputCount() == 4) colors.push_back(texture);  // highlights
            effect.add(202, {{effect.add(test.typeId, colors)}});
            try {
                EXPECT_TRUE(generate(effect, getAllProfiles()[test.profile], {.counts = counts}));
            } catch (const std::exception& error) {
                ADD_FAILURE() << test.typeId << " on " << getAllProfiles()[test.profile].name() << ": " << error.what();
            }
        }
}

// Hosts may set any number.
TEST_F(NodeShaders, ChooseTheNearestWayThatThereIs) {
    constexpr CVector3 colors[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    constexpr D3DCOLOR red = 0xFFFF0000, green = 0xFF00FF00, blue = 0xFF0000FF;
    // Ways count from 0 to 2. A choice below that range gives the first way and one above it the
    // last, so 3 gives blue just as INT32_MAX does.
    for (const auto& [choice, seen] : {std::pair(INT32_MIN, red), {0, red}, {1, green}, {3, blue}, {INT32_MAX, blue}}) {
        SmallEffect effect(false);
        std::vector<EffectLink> ways;
        for (const CVector3& color : colors) {
            ways.push_back({effect.add(2)});
            // The node just added is the last in the list, so its values are set before another
            // add.
            auto& values = *effect.nodes.back().instance->getVectorParameters();
            values.setValue(0, color);
            values.setDisplayName(0, "");
        }
        // The order of the ways is what the choice counts: 0 is red, 1 green, 2 blue.
        const EffectLink chosen = {effect.add(135, ways)};
        auto& values = *effect.nodes.back().instance->getIntParameters();
        values.setValue(0, choice);
        values.setDisplayName(0, "");
        effect.add(202, {chosen});
        // Without fog, which could change the colour compared below.
        const auto pass = generate(effect, getAllProfiles()[0], {}, FogType::none);
        ASSERT_TRUE(pass);
        EXPECT_EQ(drawPass(*device.device(), *pass), seen) << choice;
    }
}

// Bakers see the colours that people see. A new kind does so too, or stands among the others.
TEST_F(NodeShaders, GiveWhatTheCPUComputes) {
    constexpr uint32_t others[] = {
        1,   3,   6,   7,   9,   11,  14,  17,  18,  143, 144, 300, 301,  // need textures or a mesh
        12,  15,  16,  133, 145, 146, 147, 150, 154, 155, 156,            // make light of normals
        5,   8,   13,  132, 141, 142, 148,                                // depend on the view
        135, 137, 139, 140, 149,                                          // are black to bakers
    };
    TextureKit kit;
    // A place with neither texture coordinates nor vertex colours, enough for the kinds that
    // remain after the list above.
    struct : CEffectSampler::ICoordSource {
        bool getUV(uint32_t, CVector2*) const override { return false; }
        bool getColor(uint32_t, ColorRGB*) const override { return false; }
    } nowhere;
    for (const auto& entry : effectNodes()) {
        CEffectNode& kind = *entry;
        const bool isTwin = kind.getTypeID() != kind.kind().typeId;  // for lit colours, with the same code
        if (isTwin || std::ranges::count(others, kind.getTypeID())) continue;
        // Unlike in CompileForAllKinds, a kind without outputs is passed over, as it has no colour
        // to compare.
        for (size_t output = 0; output < kind.outputCount(); ++output) {
            SmallEffect effect(false);
            effect.use(kind, output);
            // The last node that use leaves takes the tested output as its first input. Node 250
            // gets the same link, so the program for sampledColor starts from the output that the
            // shader draws.
            effect.add(250, {effect.nodes.back().inputs[0]});
            // Each source has values of its own, and all are in the code.
            float value = 0.9f;
            // The numbers shrink from source to source, so inputs that are mixed up tend to show
            // in the result.
            for (EffectGraphNode& node : effect.nodes) {
                if (auto* numbers = node.instance->getFloatParameters()) {
                    numbers->setValue(0, value *= 0.8f);
                    numbers->setDisplayName(0, "");
                }
                if (auto* colors = node.instance->getVectorParameters()) {
                    // Braced lists are evaluated from left to right, so the halves and quarters
                    // use the value already reduced. If this is the first source, it gets 0.72,
                    // 0.36 and 0.18, and a second one 0.576, 0.288 and 0.144.
                    colors->setValue(0, {value *= 0.8f, value / 2, value / 4});
                    colors->setDisplayName(0, "");
                }
            }
            // Made after the loop, once the sources have their values; generate later makes its
            // own from the same graph.
            const EffectValues values(effect);
            CEffectStatParameters material;
            adaptValues(values, nullptr, material, [](uint64_t) { return TexturePtr(); });
            const auto color =
                EffectProgram(effect, RenderKind::sampledColor, values.bindings, material, kit.textures.library())
                    .run(nowhere);
            ASSERT_TRUE(color) << nameOf(kind);
            const auto pass = generate(effect, getAllProfiles()[0], {}, FogType::none);
            ASSERT_TRUE(pass);
            const ColorRGBA drawn = colorFromARGB(drawPass(*device.device(), *pass));
            // The drawn colour has 8 bits a channel and ends at 0 and 1, so a computed 1.4 is
            // compared as 1. The tolerance is about one and a half steps of 1/255.
            EXPECT_NEAR(drawn.r, std::clamp(color->r, 0.0f, 1.0f), 0.006f) << nameOf(kind) << " " << output;
            EXPECT_NEAR(drawn.g, std::clamp(color->g, 0.0f, 1.0f), 0.006f) << nameOf(kind) << " " << output;
            EXPECT_NEAR(drawn.b, std::clamp(color->b, 0.0f, 1.0f), 0.006f) << nameOf(kind) << " " << output;
        }
    }
}

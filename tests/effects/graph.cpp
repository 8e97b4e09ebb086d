/*
 * Follows an effect from its XML to a computed colour: reading and writing the graph, collecting
 * the values that materials may set, summing up what a profile draws, and running the graph on the
 * CPU. Links name nodes by their place in the list and not by their ID, so the order of nodes in
 * the texts matters. Tests of EffectValues build graphs without links in code, the others read
 * XML. The bindings that EffectValues makes are handed to EffectProgram, which finds the
 * material's numbers through them.
 */
#include "effects/effectsummary.h"
#include "textures/texturekit.h"

#include <gtest/gtest.h>

using namespace renderer;

namespace {

// The document is a temporary that is gone once this returns, so the graph must not point into it.
EffectGraph read(std::string_view effect) {
    return readEffectGraph(*xml::parseText(effect).root);
}

// A wall: its texture, lit, in its own view and in mirrors.
constexpr std::string_view bricks = R"(<Effect Name="Bricks" Description="a wall"><Nodes Count="6">
<Node ID="14"><Attributes/></Node>
<Node ID="1"><Attributes><Texture Value="BRICK"/></Attributes><Inputs><Input Node="0" Output="0"/></Inputs></Node>
<Node ID="150"><Attributes/><Inputs><Input Node="1" Output="0"/><Input/></Inputs></Node>
<Node ID="202"><Attributes/><Inputs><Input Node="2" Output="0"/></Inputs></Node>
<Node ID="204"><Attributes/><Inputs><Input Node="1" Output="0"/></Inputs></Node>
<Node ID="250"><Attributes/><Inputs><Input Node="1" Output="0"/></Inputs></Node>
</Nodes></Effect>)";

// Nodes with parameters and nothing else: each is a kind, and the names of its first number.
struct Offered {
    uint32_t typeId;
    float value;
    const char *displayName, *alias;
};
// Works only for kinds that exist and have at least one number, as both lookups are dereferenced
// at once.
EffectGraph offer(std::initializer_list<Offered> nodes) {
    EffectGraph graph;
    for (const Offered& offered : nodes) {
        EffectGraphNode node(*findEffectNode(offered.typeId));
        auto& parameters = *node.instance->getFloatParameters();
        parameters.setValue(0, offered.value);
        parameters.setDisplayName(0, offered.displayName);
        parameters.setAlias(0, offered.alias);
        graph.nodes.push_back(std::move(node));
    }
    return graph;
}

}  // namespace

TEST(EffectGraph, ComesBackFromItsFile) {
    // Places in the list are 0 for the coordinates, 1 for the texture, 2 for the light, 3 and 4
    // for the view and the mirrors. The empty second input of node 2 is kept as a link to nothing.
    const EffectGraph graph = read(bricks);
    ASSERT_EQ(graph.nodes.size(), 6u);
    EXPECT_EQ(graph.nodes[1].inputs[0], (EffectLink{0, 0}));
    EXPECT_FALSE(graph.nodes[2].inputs[1].isConnected());

    const auto write = [](const EffectGraph& written) {
        xml::CXmlDocumentData file;
        file.root = std::make_unique<xml::CXmlNodeElement>(u"Effect");
        writeEffectGraph(written, *file.root);
        return xml::writeDocument(file);
    };
    const std::string text = write(graph);
    EXPECT_NE(text.find(R"(<Texture Value="BRICK" />)"), text.npos) << text;
    // Compares two written texts, since the layout of the source above need not come back.
    EXPECT_EQ(write(read(text)), text);
}

TEST(EffectGraph, SaysWhatIsWrongInItsFile) {
    // Errors inside a node start with its place and the row of its element, counted from 1. A huge
    // count is not an error by itself: reading stops at the first node that is absent, so four
    // billion must not be allocated beforehand.
    const struct {
        const char *text, *error;
    } cases[] = {
        {"<E/>", "invalid effect name"},
        {"<E Name=''/>", "no nodes found"},
        {"<E Name=''><Nodes Count='x'/></E>", "invalid node count"},
        {"<E Name=''><Nodes Count='4000000000'/></E>", "effect node not found"},
        {"<E Name=''><Nodes Count='1'><Node ID='14'/></Nodes></E>", "node 0 (row: 1): invalid effect node"},
        {"<E Name=''>\n<Nodes Count='1'>\n<Node ID='10'><Attributes/></Node></Nodes></E>",
         "node 0 (row: 3): effect node '10' doesn't exist"},
        {"<E Name=''><Nodes Count='1'><Node ID='1'><Attributes/></Node></Nodes></E>",
         "node 0 (row: 1): no effect node inputs specified"},
        {"<E Name=''><Nodes Count='1'><Node ID='1'><Attributes/><Inputs/></Node></Nodes></E>",
         "node 0 (row: 1): effect node input not found"},
        {"<E Name=''><Nodes Count='1'><Node ID='1'><Attributes/><Inputs><Input Node='0' Output='0'/></Inputs></Node>"
         "</Nodes></E>",
         "node 0 (row: 1): invalid effect node input"},  // itself
        {"<E Name=''><Nodes Count='2'><Node ID='14'><Attributes/></Node><Node ID='1'><Attributes/><Inputs>"
         "<Input Node='0' Output='1'/></Inputs></Node></Nodes></E>",
         "node 1 (row: 1): invalid effect node input"},
        {"<E Name=''><Nodes Count='2'><Node ID='2'><Attributes/></Node>\n<Node ID='1'><Attributes/><Inputs>"
         "<Input Node='0' Output='0'/></Inputs></Node></Nodes></E>",
         "node 1 (row: 2): invalid link because input pin doesn't accept output pin"},
    };
    for (const auto& test : cases) {
        try {
            read(test.text);
            // Reached only if reading succeeds, which none of these texts may do.
            ADD_FAILURE() << test.error;
        } catch (const EffectError& error) {
            EXPECT_STREQ(error.what(), test.error);
        }
    }
}

// "Scalar source" (4) and "Color modulate (HDR)" (130) have one number each.
TEST(EffectValues, AreSharedByNodesThatAgree) {
    // The first two nodes have one alias but differ in name and value, so neither is shared. Both
    // Glow nodes agree and become a single entry, though their kinds differ. The last has an alias
    // but no name to show, and stays on its own.
    const EffectGraph graph = offer({{4, 1, "Speed", "speed"},  // disagrees with the next one
                                     {4, 2, "Velocity", "speed"},
                                     {4, 3, "Glow", ""},
                                     {130, 3, "Glow", ""},
                                     {4, 4, "", "hidden"}});
    EffectValues values(graph);
    ASSERT_EQ(values.floats.list.size(), 1u);
    EXPECT_EQ(values.floats.list[0].keyName, "Glow");
    EXPECT_EQ(values.floats.list[0].value, 3);
    // A binding is either own, which leaves the node its value, or the place of the shared value
    // in the list.
    const int32_t expected[] = {Binding::own, Binding::own, 0, 0, Binding::own};
    for (size_t i = 0; i < std::size(expected); ++i) EXPECT_EQ(values.bindings[i][0].number, expected[i]) << i;
}

TEST(EffectValues, KeepTexturesThatMaterialsCannotSet) {
    EffectGraph graph;
    for (const uint64_t texture : {7, 7, 0, 0, 8}) {
        EffectGraphNode node(*findEffectNode(1));
        node.instance->getTextureParameters()->setValue(0, texture);
        node.instance->getTextureParameters()->setDisplayName(0, texture == 8 ? "Skin" : "");
        graph.nodes.push_back(std::move(node));
    }
    const EffectValues values(graph);
    EXPECT_EQ(values.fixedTextures, (std::vector<uint64_t>{7, 0, 0}));
    // Bindings from 1000 on count through the fixed textures, so 1001 is the second of them. The
    // equal 7s share a place, while the zeros get one each. The named texture is one that
    // materials can set, hence the plain 0.
    const int32_t expected[] = {1000, 1000, 1001, 1002, 0};
    for (size_t i = 0; i < std::size(expected); ++i) EXPECT_EQ(values.bindings[i][0].number, expected[i]) << i;
}

TEST(EffectSummary, KnowsWhatIsDrawnAndWhatThatReads) {
    const CProfile &plain = getAllProfiles()[0], &hdr = getAllProfiles()[1];
    EffectGraph graph = read(bricks);
    const EffectSummary summary(graph, plain);
    EXPECT_EQ(summary.color.node, 3);
    EXPECT_TRUE(summary.color.usesLighting);
    EXPECT_EQ(summary.planarColor.node, 4);
    EXPECT_FALSE(summary.planarColor.usesLighting);
    EXPECT_EQ(summary.fog, -1);
    EXPECT_TRUE(summary.rendersOpaque());
    EXPECT_FALSE(summary.rendersBlended());
    // The 1000 is coordinate set 0, which node 14 reads.
    EXPECT_EQ(summary.streams, (std::vector<uint32_t>{0, 1000}));
    EXPECT_EQ(summary.lightInputs, (std::vector<LightInput>{{{LightmapType::normalColor, 0}, true}}));
    EXPECT_EQ(EffectSummary(graph, hdr).lightInputs,
              (std::vector<LightInput>{{{LightmapType::normalColor, 0}, false}}));

    // Summaries follow the links back from the outputs, so the new node changes nothing there. The
    // function getStreams goes by the nodes alone and adds 2000 for its vertex colours.
    graph.nodes.emplace_back(*findEffectNode(7));  // read by nobody
    EXPECT_EQ(EffectSummary(graph, plain).streams, summary.streams);
    EXPECT_EQ(getStreams(graph), (std::vector<uint32_t>{0, 1000, 2000}));
}

// Two links lead from each node to the next: a walk along the links would never end.
TEST(EffectProgram, ComputesEachNodeOnce) {
    std::string text = "<E Name=''><Nodes Count='62'><Node ID='4'><Attributes><Alpha Value='1'/></Attributes></Node>";
    // Node i + 1 adds node i to itself. After 60 steps the first number is doubled 60 times, and
    // following the links one by one would take 2 to the power of 60 visits.
    for (int i = 0; i < 60; ++i) {
        const std::string link = "<Input Node='" + std::to_string(i) + "' Output='0'/>";
        text += "<Node ID='127'><Attributes/><Inputs>" + link + link + "</Inputs></Node>";
    }
    text += "<Node ID='251'><Attributes/><Inputs><Input Node='60' Output='0'/></Inputs></Node></Nodes></E>";
    const EffectGraph graph = read(text);
    const EffectValues values(graph);

    // Has neither coordinates nor colours to give; this graph has to get along without a mesh.
    struct : CEffectSampler::ICoordSource {
        bool getUV(uint32_t, CVector2*) const override { return false; }
        bool getColor(uint32_t, ColorRGB*) const override { return false; }
    } nowhere;
    TextureKit kit;
    CEffectStatParameters material;
    material.floats = {0.5f};  // instead of the node's own 1
    const EffectProgram program(graph, RenderKind::sampledAlpha, values.bindings, material, kit.textures.library());
    const std::optional<ColorRGBA> value = program.run(nowhere);
    ASSERT_TRUE(value);
    // Powers of two are exact in a float, so the sum can be compared without a tolerance.
    EXPECT_EQ(value->r, std::ldexp(0.5f, 60));
    // The graph has an output for alpha only, and a program for a kind without output is empty.
    EXPECT_TRUE(
        EffectProgram(graph, RenderKind::sampledColor, values.bindings, material, kit.textures.library()).isEmpty());
}

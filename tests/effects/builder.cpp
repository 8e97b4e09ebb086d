/*
 * Tests how an effect graph is built: links that reorder nodes, links that are refused, and
 * options that go to XML and back. A node's number is its place in the order, so a link may change
 * it. The new places come back in the fixture's numbers, where entry i belongs to the node that
 * was at i before the link.
 */
#include "effects/effectbuilder.h"
#include "host/reports.h"

#include <gtest/gtest.h>

using namespace renderer;

namespace {

struct EffectBuilder : testing::Test {
    uint32_t add(uint32_t typeId) { return builder.addNode(findEffectNode(typeId)); }
    // What the sink is told, or nothing.
    std::string link(uint32_t target, uint32_t input, uint32_t source) {
        host::ErrorSink sink;
        const bool isLinked = builder.link(target, input, source, 0, numbers, &sink);
        EXPECT_EQ(isLinked, sink.texts.empty());
        return sink.lastText();
    }
    uint32_t sourceOf(uint32_t node, uint32_t input) {
        // 99 stands for no link; it is far above the numbers of the few nodes here.
        uint32_t source = 99, output = 0;
        return builder.getLink(node, input, &source, &output) ? source : 99;
    }

    CEffectBuilder builder{nullptr};
    uint32_t numbers[8] = {};
};

}  // namespace

// Hosts link nodes in any order; each comes to stand behind those that it reads.
TEST_F(EffectBuilder, KeepsNodesBehindTheirSources) {
    const uint32_t sum = add(127);
    add(4);
    const uint32_t inverted = add(129), value = add(4);
    EXPECT_EQ(link(inverted, 0, value), "");  // value moves in front
    // The value goes from 3 to 2 and the inverted node from 2 to 3. The variables keep the old
    // numbers, so from here on the nodes are named by their new places.
    EXPECT_EQ(std::vector(numbers, numbers + 4), (std::vector<uint32_t>{0, 1, 3, 2}));
    IEffectNodeInstance* const sumNode = builder.getNodeInstance(sum);
    EXPECT_EQ(link(sum, 1, 3), "");  // and so do both, in front of the sum
    // The value is now 0, the inverted node 1, the sum 2 and the unlinked node 3.
    EXPECT_EQ(std::vector(numbers, numbers + 4), (std::vector<uint32_t>{2, 3, 0, 1}));
    EXPECT_EQ(builder.findNode(sumNode), 2);
    EXPECT_EQ(sourceOf(2, 1), 1u);
    EXPECT_EQ(sourceOf(1, 0), 0u);
    EXPECT_EQ(sourceOf(2, 0), 99u);
    EXPECT_EQ(builder.countLinksFrom(1, 0), 1u);

    EXPECT_THROW(checkEffectGraph(builder.graph()), EffectError);  // the sum lacks a part
    EXPECT_EQ(link(2, 0, 0), "");
    EXPECT_NO_THROW(checkEffectGraph(builder.graph()));
    // With the value gone the others move down by one: the inverted node is 0 and the sum is 1,
    // without its first source.
    builder.removeNode(0);
    EXPECT_EQ(sourceOf(1, 0), 99u);
    EXPECT_EQ(sourceOf(1, 1), 0u);
}

TEST_F(EffectBuilder, RefusesLinksThatCannotBe) {
    const uint32_t first = add(129), second = add(129), third = add(129), color = add(2);
    ASSERT_EQ(link(second, 0, first), "");
    ASSERT_EQ(link(third, 0, second), "");
    builder.setModified(false);
    EXPECT_EQ(link(first, 9, second), "there is no such pin");
    EXPECT_EQ(link(~0u, 0, second), "there is no such pin");
    EXPECT_EQ(link(first, 0, first), "can't link pins of the same node");
    EXPECT_EQ(link(second, 0, first), "can't link more than one node to input pin");
    EXPECT_EQ(link(first, 0, color), "can't connect pins of these types");
    // Third reads second and second reads first, so first can't read third.
    EXPECT_EQ(link(first, 0, third), "this will create cyclic dependency");
    EXPECT_FALSE(builder.moveLink(second, 9, third, 0, first, 0, numbers, nullptr));
    EXPECT_FALSE(builder.isModified());
    EXPECT_TRUE(builder.moveLink(second, 0, third, 0, first, 0, numbers, nullptr));  // in place of another one
    EXPECT_EQ(sourceOf(second, 0), 99u);
    EXPECT_EQ(sourceOf(third, 0), first);
}

TEST_F(EffectBuilder, HasOptionsThatFilesKeep) {
    IEffectPregen& options = *builder.getPregen();
    EXPECT_EQ(options.getDirLights(), 1u);
    options.resetDirLights();
    EXPECT_FALSE(builder.isModified());
    options.setDirLights(1);  // stays, though it is the default
    options.setPerVertex(false);
    EXPECT_TRUE(builder.isModified());

    xml::CXmlNodeElement effect(u"Effect");
    builder.pregenOptions().write(effect);
    // Only the two options that were set are written, even the one that equals its default.
    ASSERT_EQ(effect.attributes.size(), 2u);
    PregenOptions read;
    read.read(effect);
    EXPECT_EQ(read.dirLights, 1u);
    EXPECT_EQ(read.perVertex, false);
    EXPECT_FALSE(read.fog);
    effect.addAttribute(u"PGFog", u"maybe");
    EXPECT_THROW(read.read(effect), EffectError);
}

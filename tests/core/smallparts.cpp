#include "core/instancearray.h"
#include "core/namedentries.h"
#include "core/valuescale.h"

#include <gtest/gtest.h>

using namespace renderer;

TEST(ValueScale, IsAFactorOrADivisor) {
    struct Case {
        const char* text;
        float factor;  // 0 for texts that are none
    };
    for (const auto& [text, expected] :
         {Case{"", 1}, {"*2.5", 2.5f}, {"/4", 0.25f}, {"/0", 0}, {"*", 0}, {"*2x", 0}, {"2", 0}, {"x", 0}, {"/", 0}}) {
        float factor = -1;
        EXPECT_EQ(parseValueScale(text, factor), expected != 0) << text;
        EXPECT_EQ(factor, expected ? expected : -1) << text;
    }
}

TEST(NamedEntries, KeepTheirNumbers) {
    NamedEntries<int> entries;
    EXPECT_EQ(entries.find("size"), -1);
    EXPECT_EQ(entries.insert("size", 7), 0);
    EXPECT_EQ(entries.insert("", 8), 1);
    EXPECT_EQ(entries.find("size"), 0);
    EXPECT_EQ(entries[entries.find("")], 8);
}

TEST(InstanceArray, FollowsTheSceneRendersThatExist) {
    struct Instance final : IGeneric {
        explicit Instance(uint32_t identifier, int& living) : identifier(identifier), living(living) { ++living; }
        ~Instance() override { --living; }
        void* query(uint32_t) override { return nullptr; }
        uint32_t identifier;
        int& living;
    };
    struct Source final : ISceneRenderSource {
        uint32_t getSceneRenderCount() const override { return count; }
        uint32_t getSceneRenderId(uint32_t index) const override { return 10 + index; }
        CSceneRender* findSceneRender(uint32_t index) const override {
            return index == 1 ? nullptr : reinterpret_cast<CSceneRender*>(const_cast<Source*>(this));
        }
        uint32_t count = 3;
    } source;

    int living = 0;
    InstanceArray<Instance> instances;
    const auto create = [&](uint32_t identifier, CSceneRender&) { return new Instance(identifier, living); };
    instances.rebuild(source, create);
    ASSERT_EQ(instances.size(), 3u);
    EXPECT_EQ(instances[1], nullptr);
    EXPECT_EQ(instances[2]->identifier, 12u);
    EXPECT_EQ(instances[3], nullptr);
    source.count = 1;
    instances.rebuild(source, create);
    EXPECT_EQ(living, 1);
}

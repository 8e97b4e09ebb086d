/*
 * Checks three small helpers without a device: a parser for texts that multiply or divide a value,
 * a table that numbers its names in the order they are inserted, and an array that creates and
 * destroys instances to match a scene render list.
 */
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
        // Starts at a value that no text gives, to show that a refused text leaves the factor
        // alone.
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

TEST(InstanceArray, FollowsWhatAGeometryShows) {
    struct Instance final : IGeneric {
        Instance(uint32_t identifier, uint32_t uses, int& living) : identifier(identifier), uses(uses), living(living) {
            ++living;
        }
        ~Instance() override { --living; }
        void* query(uint32_t) override { return nullptr; }
        uint32_t identifier, uses;
        int& living;
    };
    struct List final : ISceneRenderList {
        void* query(uint32_t) override { return nullptr; }
        uint32_t getSceneRenderCount() override { return count; }
        void setSceneRenderCount(uint32_t value) override { count = value; }
        uint32_t getSceneRender(uint32_t index) override { return 10 + index; }
        void setSceneRender(uint32_t, uint32_t) override {}
        void removeSceneRender(uint32_t) override {}
        // The entry in the middle has no uses, so its slot stays null but still counts towards the
        // size of three.
        uint32_t getUses(uint32_t index) override { return index == 1 ? 0 : 5; }
        uint32_t count = 3;
    } list;

    int living = 0;
    InstanceArray<Instance> instances;
    const auto create = [&](uint32_t identifier, uint32_t uses) { return new Instance(identifier, uses, living); };
    instances.rebuild(list, create);
    ASSERT_EQ(instances.size(), 3u);
    EXPECT_EQ(instances[1], nullptr);
    EXPECT_EQ(instances[2]->identifier, 12u);
    EXPECT_EQ(instances[2]->uses, 5u);
    // An index equal to the size is past the end and gives null.
    EXPECT_EQ(instances[3], nullptr);
    list.count = 1;
    instances.rebuild(list, create);
    // Two instances lived, at 0 and 2. With the list down to one entry a single one is left,
    // whether it was kept or made anew.
    EXPECT_EQ(living, 1);
}

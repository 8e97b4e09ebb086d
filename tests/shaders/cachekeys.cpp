/*
 * Pins the exact text of cache keys and reads such text back. CIDBuilder writes fields from left
 * to right, each begun by a slash unless it is raw, and CEffectIDB begins a key with an optional
 * number and profile. CEffectDescription walks over the fields: its read methods stay where they
 * are, and nextField moves on.
 */
#include "shaders/cachekeys.h"

#include "core/profile.h"

#include <gtest/gtest.h>
#include <functional>

using namespace renderer;

TEST(CacheKey, WritesEachKindOfField) {
    struct Case {
        std::function<void(CIDBuilder&)> append;
        const char* text;
    };
    // Codes are written in hexadecimal and numbers in base 36, so 16 and 36 both give 10. A zero
    // code and a true flag leave the field empty.
    for (const Case& test : {
             Case{[](CIDBuilder& key) { key.addCode(0); }, "/"},
             Case{[](CIDBuilder& key) { key.addCode(16); }, "/10"},
             Case{[](CIDBuilder& key) { key.addCode(255); }, "/ff"},
             Case{[](CIDBuilder& key) { key.appendNumber(0); }, "/0"},
             Case{[](CIDBuilder& key) { key.appendNumber(36); }, "/10"},
             Case{[](CIDBuilder& key) { key.appendNumber(4294967295); }, "/1z141z3"},
             Case{[](CIDBuilder& key) { key.appendFlag(true); }, "/"},
             Case{[](CIDBuilder& key) { key.appendFlag(false); }, "/-"},
             Case{[](CIDBuilder& key) { key.appendText("a"); }, "/a"},
             Case{[](CIDBuilder& key) { key.appendStar(); }, "/*"},
             Case{[](CIDBuilder& key) { key.appendRaw("a"); }, "a"},
         }) {
        CIDBuilder key;
        test.append(key);
        EXPECT_EQ(key.text(), test.text);
    }
}

TEST(CacheKey, BeginsWithTheProfile) {
    const CProfile& profile = getAllProfiles()[1];
    // 100 is 2 * 36 + 28, and 28 is the digit s.
    EXPECT_EQ(CEffectIDB(profile, true, 100).text(), "2s/20h");
    EXPECT_EQ(CEffectIDB(profile, false, 100).text(), "2s");
    EXPECT_EQ(CEffectIDB(profile, true).text(), "20");
    EXPECT_EQ(CEffectIDB(profile, false).text(), "");
}

TEST(CacheKey, HasRoomForAnyGraph) {
    CIDBuilder key;
    key.appendRaw("30");
    for (int i = 0; i < 1000; ++i) key.addCode(255);
    // Two characters, then 1000 times the three of /ff.
    EXPECT_EQ(key.text().size(), 3002u);
    key.truncate(5);
    EXPECT_EQ(key.text(), "30/ff");
}

TEST(CacheKey, IsReadFieldByField) {
    CEffectDescription key("2S//-/100/FF/1Z141Z4/*");
    EXPECT_EQ(key.readUIntField(), 100u);
    ASSERT_TRUE(key.nextField());
    EXPECT_EQ(key.readCodeField(), 0);
    EXPECT_EQ(key.readFlagField(), true);
    ASSERT_TRUE(key.nextField());
    EXPECT_EQ(key.readFlagField(), false);
    EXPECT_EQ(key.readCodeField(), std::nullopt);
    ASSERT_TRUE(key.nextField());
    EXPECT_EQ(key.readCodeField(), std::nullopt) << "256 is no byte";
    EXPECT_EQ(key.readFlagField(), std::nullopt);
    ASSERT_TRUE(key.nextField());
    EXPECT_EQ(key.readCodeField(), 255);
    ASSERT_TRUE(key.nextField());
    // The field is one above the largest 32-bit number, which ends in 3. A number too large is
    // clamped, while a code too large, like 100 for 256 above, is refused.
    EXPECT_EQ(key.readUIntField(), 4294967295u) << "the largest there is";
    ASSERT_TRUE(key.nextField());
    EXPECT_EQ(key.readTextField(), "*");
    EXPECT_EQ(key.readUIntField(), std::nullopt);
    EXPECT_FALSE(key.nextField());
    EXPECT_FALSE(key.nextField());
    EXPECT_EQ(key.readTextField(), std::nullopt);
    EXPECT_EQ(key.readFlagField(), std::nullopt);

    CEffectDescription slash("/");
    // One slash parts two empty fields.
    EXPECT_EQ(slash.readTextField(), "");
    ASSERT_TRUE(slash.nextField());
    EXPECT_EQ(slash.readTextField(), "");
    EXPECT_FALSE(slash.nextField());
}

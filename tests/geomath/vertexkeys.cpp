/*
 * Looks up six keys in one growing list: 0.0005 apart in texCoord they share an index, from about
 * 0.001 they do not, nor with different first numbers.
 */
#include "geomath/vertexkeys.h"

#include <gtest/gtest.h>

TEST(VertexKeys, JoinWhatLiesClose) {
    std::vector<VertexKey> keys;
    const struct {
        VertexKey key;
        uint32_t index;
    } steps[] = {{{7, {0.5f, 0.5f}}, 0},   {{8, {0.5f, 0.5f}}, 1},      {{7, {0.5005f, 0.5f}}, 0},
                 {{7, {0.502f, 0.5f}}, 2}, {{7, {0.501f, 0.5005f}}, 3},  // as far as that from both
                 {{8, {0.5f, 0.4995f}}, 1}};
    for (const auto& [key, index] : steps) EXPECT_EQ(findOrAddVertexIndex(key, keys), index) << key.texCoord.x;
    EXPECT_EQ(keys.size(), 4);
}

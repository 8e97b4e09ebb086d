/*
 * Checks that shortening a long value never splits a two-byte character.
 */
#include "host/description.h"

#include <gtest/gtest.h>

TEST(Description, QuotesLongValuesWithoutHalfACharacter) {
    std::string umlauts;
    for (int i = 0; i < 30; ++i) umlauts += "ä";
    const host::Description sign("<?xml version=\"1.0\" encoding=\"utf-8\"?><Sign text=\"-" + umlauts + "\"/>");
    // The dash and 19 umlauts make 39 bytes; a 40th would be half an ä.
    EXPECT_EQ(sign.root().text(), "<Sign text=\"-" + umlauts.substr(0, 38) + "...\">");
}

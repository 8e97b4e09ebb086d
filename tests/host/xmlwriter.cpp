/*
 * Writes one value of each kind through the XML writer, parses the resulting text, and expects to
 * read back exactly the same values.
 */
#include "host/xmlwriter.h"

#include "foundation/xmlparser.h"
#include "host/owned.h"

#include <gtest/gtest.h>

TEST(XmlWriter, KeepsWhatObjectsWriteForTheirNextStart) {
    host::XmlWriter writer(u"level");
    IXmlWriterNode* const root = writer.root();
    // The highest bit is set, so neither a signed 64-bit number nor a double could hold this
    // exactly.
    constexpr uint64_t identifier = 0xFEDCBA9876543210;
    // Values that lose something when written with too few digits, or, like the last one, become
    // zero without an exponent.
    constexpr CVector3 place{0.1f, 1 / 3.0f, -1e-20f};
    root->setAttributeBool(u"Lit", true);
    root->setAttributeULong(u"Count", 4000000000);
    root->setAttributeUInt64(u"Texture", identifier);
    // Comes to 5592405.5 as a float, which takes eight digits to write.
    root->setAttributeFloat(u"Range", 16777217.0f / 3);
    root->setAttributeVector3(u"Place", place);
    root->setAttributeColor(u"Color", {2.5f, 0.7f, 0});
    // Brackets, quotes and the ampersand have to be escaped, and the umlauts have to survive the
    // encoding.
    root->setAttributeString(u"Name", u"<\"größe\" & 'höhe'>");
    host::owned(root->addChild(u"Corona"))->setText(u"2");
    root->setText(u"old");
    // Replaces the first text instead of adding to it.
    root->setText(u"new");

    CXmlParser parser(writer.text());
    IXmlReaderNode& read = *parser.getRoot();
    const auto attribute = [&](const WChar* name) { return read.findAttribute(name, true); };
    bool lit = false;
    uint32_t count = 0, corona = 0;
    uint64_t texture = 0;
    float range = 0;
    CVector3 vector;
    ColorRGB color;
    WText name;
    CSafeStringW holder(name);
    // The getter runs before the comparison, as && goes from left to right, so the value is
    // already filled in.
    EXPECT_TRUE(read.getAttributeBool(attribute(u"Lit"), &lit) && lit);
    EXPECT_TRUE(read.getAttributeULong(attribute(u"Count"), &count) && count == 4000000000);
    EXPECT_TRUE(read.getAttributeUInt64(attribute(u"Texture"), &texture) && texture == identifier);
    EXPECT_TRUE(read.getAttributeFloat(attribute(u"Range"), &range) && range == 16777217.0f / 3);
    EXPECT_TRUE(read.getAttributeVector3(attribute(u"Place"), &vector) && vector == place);
    EXPECT_TRUE(read.getAttributeColor(attribute(u"Color"), &color) && color == (ColorRGB{2.5f, 0.7f, 0}));
    EXPECT_TRUE(read.getAttributeString(attribute(u"Name"), &holder) && name == u"<\"größe\" & 'höhe'>");
    EXPECT_TRUE(read.getChildULong(u"Corona", &corona) && corona == 2);
    EXPECT_EQ(WText(read.getText()), u"new");
}

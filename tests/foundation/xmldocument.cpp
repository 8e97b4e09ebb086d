/*
 * Checks the XML tree in both directions: text parsed into elements with parents and positions,
 * and trees written back with their layout. Most tests parse, write, or do one after the other and
 * compare whole texts. The last one feeds damaged files through the full cycle, where the second
 * save has to equal the first.
 */
#include "foundation/xmldocument.h"

#include "damage.h"
#include "foundation/text.h"

#include <gtest/gtest.h>

namespace {

const std::string declaration = "\xef\xbb\xbf<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n";

// Gives the message of the parse fault, or an empty text when the document is accepted, so that
// accepted and refused documents fit in one table.
std::string faultOf(std::string_view document) {
    try {
        xml::parseText(document);
        return "";
    } catch (const xml::parse_error& error) {
        return error.what();
    }
}

}  // namespace

TEST(XmlDocument, KeepsElementsAttributesAndTexts) {
    const auto document = xml::parseText("<a x='1'>\n <b/>one<!-- lost --><b y='2'>two</b></a>");
    const xml::CXmlNodeElement& root = *document.root;
    // The comment between the text and the second b takes no place among the children: they are b,
    // the text and b.
    ASSERT_EQ(root.children.size(), 3u);
    EXPECT_EQ(root.children[1]->asText()->text, u"one");
    // The search begins after the given index: from 0 it skips the first b and finds the one at 2,
    // and from 2 nothing is left.
    EXPECT_EQ(root.findChildElement(0, u"b"), 2);
    EXPECT_EQ(root.findChildElement(2, u"b"), -1);
    const xml::CXmlNodeElement* second = root.children[2]->asElement();
    EXPECT_EQ(*second->findNamedEntry(u"y"), u"2");
    EXPECT_EQ(second->findNamedEntry(u"Y"), nullptr);
    // Stored positions count from zero, unlike those in messages. The second row is 1, and 21
    // characters stand before the tag: a blank, 4 of the empty element, 3 of text and 13 of the
    // comment.
    EXPECT_EQ(second->position, (xml::TextPosition{1, 21}));
    EXPECT_EQ(second->parent, document.root.get());
    EXPECT_FALSE(document.utf8);
}

TEST(XmlDocument, FaultsOfStructure) {
    // The fault falls on the 257th start tag, at column 256 * 3 + 1 = 769, so 256 open elements
    // are still accepted.
    const std::string deep = [] {
        std::string text;
        for (int i = 0; i < 257; ++i) text += "<a>";
        return text;
    }();
    const struct {
        std::string document, message;
    } cases[] = {
        {"<?xml version=\"1.0\"?> \n", ""},
        {"<?xml version=\"1.0\"?><!-- --><a/>", "no root element found at row: 1, column: 22"},
        {"<a/><!-- -->", "more than one root element found at row: 1, column: 5"},
        {"<a><b></a>", "invalid ending tag found for element at row: 1, column: 4 at row: 1, column: 7"},
        {"<a>\n<b/>", "no ending tag found for element at row: 1, column: 1 at row: 2, column: 1"},
        {deep, "elements are nested too deeply at row: 1, column: 769"},
    };
    for (const auto& [document, message] : cases) EXPECT_EQ(faultOf(document), message) << document;
}

TEST(XmlDocument, KeepsTheLinesOfAnAttribute) {
    // Raw line breaks in a value are dropped on reading along with the blanks around them, so this
    // value comes back whole only if the writer puts its breaks in another form.
    const WText lines = u"one \r\n  two\n\nthree\r";
    auto root = std::make_unique<xml::CXmlNodeElement>(u"a");
    root->setAttribute(u"x", lines);
    const std::string file = xml::writeDocument({std::move(root)});
    EXPECT_EQ(*xml::parseText(file).root->findNamedEntry(u"x"), lines);
}

TEST(XmlDocument, IsWrittenWithItsLayout) {
    // The sample holds the choices that must survive a save: attributes on lines of their own,
    // blank lines, and the quotes. A value with only double quotes stands in single ones; a value
    // with both kinds stands in double quotes with its own escaped.
    const std::string file = declaration +
                             "<Library Revision=\"3\">\n"
                             "\t<Effect\n"
                             "\t\tID=\"A\"\n"
                             "\t\tName='say \"x\"' Both=\"&quot;it's &amp; &lt;\"\n"
                             "\t>\n"
                             "\t\ttext\n"
                             "\n"
                             "\t\t<!-- -->more\n"
                             "\n"
                             "\t</Effect>\n"
                             "\t<Note>&lt;\xc3\xa9&gt;</Note>\n"
                             "\t<Empty />\n"
                             "</Library>";
    EXPECT_EQ(xml::writeDocument(xml::parseText(file)), file);

    xml::CXmlNodeElement made(u"a");
    // Blanks at the ends are trimmed and the break inside becomes a plain newline, with each line
    // indented one level below the element.
    made.appendChild(std::make_unique<xml::CXmlNodeText>(u"  one\r\ntwo \n"));
    made.setAttribute(u"x", u"1");
    made.setAttribute(u"y", u"2", true);
    // Setting a name again replaces its value and its third argument too, so y ends up on the same
    // line as x, with the value 3.
    made.setAttribute(u"y", u"3", false);
    EXPECT_EQ(xml::writeDocument({std::make_unique<xml::CXmlNodeElement>(made), false}),
              "<a x=\"1\" y=\"3\">\n\tone\n\ttwo\n</a>");
}

TEST(XmlDocument, IsWrittenWithTextsThatHostsCutInHalf) {
    auto root = std::make_unique<xml::CXmlNodeElement>(u"a");
    // The value ends in the first half of a surrogate pair. It is written as the replacement
    // character, so the file stays readable.
    root->setAttribute(u"name", WText{u'x', 0xD83D});
    const std::string file = xml::writeDocument({std::move(root)});
    EXPECT_EQ(*xml::parseText(file).root->findNamedEntry(u"name"), u"x\ufffd");
}

TEST(XmlDocument, WhatCannotBeWrittenIsToldBeforeAFileIsTouched) {
    // Without a declaration this byte is read as a legacy character, but the writer refuses to put
    // it out again.
    const auto document = xml::parseText("<a>\xe9</a>");
    try {
        xml::writeDocument(document);
        FAIL();
    } catch (const std::runtime_error& error) {
        EXPECT_STREQ(error.what(), "character string cannot be expressed in legacy encoding");
    }
}

TEST(XmlDocument, DamagedFilesEndInAnErrorOrInADocumentThatCanBeSaved) {
    const std::string sample = declaration +
                               "<lib r='1' \n s=\"2\"><!-- - --><e t='&#x41;&amp;'>\xc3\xa9 x\n  y</e>"
                               "<f>&#xD83D;&#xDE00;\xf0\x9f\x98\x80</f></lib>";
    forEachDamagedCopy(sample, 20000, [](const std::string& file) {
        xml::CXmlDocumentData document;
        try {
            document = xml::parseText(file);
        } catch (const xml::parse_error&) {
            return;
        }
        // A declaration alone parses without a root, and legacy documents may hold characters that
        // cannot be written; neither has to survive a save.
        if (!document.root || !document.utf8) return;
        const std::string saved = xml::writeDocument(document);
        // The comparison is with the first save, not with the damaged file, whose layout need not
        // be the writer's own.
        EXPECT_EQ(xml::writeDocument(xml::parseText(saved)), saved) << file;
    });
}

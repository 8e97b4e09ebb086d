/*
 * Checks the pull reader that splits XML into starts, ends, texts and comments. One helper drives
 * it to the end of a document, asking for the attributes right after each start, and returns
 * either the tokens as a line or the message of the fault. Two tables then pair documents with
 * what that helper should give: one for accepted input, one for faults with their row and column.
 */
#include "foundation/xmlreader.h"

#include "foundation/text.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

namespace {

// All tokens in one text: "<a x='1'>" for a start with its attributes ("^" before those on a new line), "</a>",
// "[text]",
// "!comment!"; or the message of the fault.
std::string tokens(std::string_view document) {
    // A fault anywhere discards the tokens gathered so far, so the result is either a full list or
    // just the message.
    try {
        std::string result;
        xml::CXmlReader reader(document);
        while (reader.next()) {
            const std::string name(reader.name());
            switch (reader.token()) {
                case xml::CXmlReader::TokenStart: {
                    result += "<" + name;
                    std::string_view attribute;
                    WText value;
                    // Attributes are pulled one at a time until the reader reports that none is
                    // left, before the next token is asked for. The flag tells whether the
                    // attribute began on a new line.
                    for (bool lineBreak; reader.nextAttribute(attribute, value, &lineBreak);) {
                        result += (lineBreak ? " ^" : " ") + std::string(attribute) + "='" + wideToUtf8(value) + "'";
                    }
                    result += ">";
                    break;
                }
                case xml::CXmlReader::TokenEnd: result += "</" + name + ">"; break;
                case xml::CXmlReader::TokenText: result += "[" + wideToUtf8(reader.text()) + "]"; break;
                default: result += "!" + wideToUtf8(reader.text()) + "!"; break;
            }
        }
        return result;
    } catch (const xml::parse_error& error) {
        return error.what();
    }
}

const std::string utf8 = "<?xml version=\"1.0\" encoding=\"utf-8\" ?>";

}  // namespace

TEST(XmlReader, Tokens) {
    // An empty element gives a start and an end, just like a written pair. Blanks at the ends of a
    // text go, even one written as a reference, and a text with nothing left gives no token. A
    // line break inside vanishes with the blanks around it and joins the words, so x, y and z on
    // three lines become xyz, while blanks within a line stay. Attribute values lose their breaks
    // in the same way but keep the blanks at their ends. Two references that form a surrogate pair
    // give one character.
    const struct {
        std::string document, expected;
    } cases[] = {
        {"<a/>", "<a></a>"},
        {"<a></a >", "<a></a>"},
        {"<a x=\"1\" y = ' <>\"2 '/>\n \t", "<a x='1' y=' <>\"2 '></a>"},
        {"<a x='1'\n\ty='2' z='3'/>", "<a x='1' ^y='2' z='3'></a>"},
        {"<a b='1'><c:d_1/>x</a>", "<a b='1'><c:d_1></c:d_1>[x]</a>"},
        {"<a>\n\t<b/>\r\n</a>", "<a><b></b></a>"},
        {"<a>  a  b  </a>", "<a>[a  b]</a>"},
        {"<a>x  \n   y\r\n\n\tz</a>", "<a>[xyz]</a>"},
        {"<a b=' x \n  y '/>", "<a b=' xy '></a>"},
        {"<a>&#x41;&#65;&lt;&gt;&amp;&quot;&apos;</a>", "<a>[AA<>&\"']</a>"},
        {"<a>&#32;</a>", "<a></a>"},
        {"<a><!--x -- - --->y--></a>", "<a>!x -- - --->y!</a>"},
        {"<a>\xe9</a>", "<a>[\xc3\xa9]</a>"},
        {"<?xml version=\"1.0\"?><a>\xe9</a>", "<a>[\xc3\xa9]</a>"},
        {"\xef\xbb\xbf<a>\xc3\xa9 \xe2\x82\xac</a>", "<a>[\xc3\xa9 \xe2\x82\xac]</a>"},
        {utf8 + "<a>\xf0\x9f\x98\x80&#xD83D;&#xDE00;</a>", "<a>[\xf0\x9f\x98\x80\xf0\x9f\x98\x80]</a>"},
        {utf8, ""},
    };
    for (const auto& [document, expected] : cases) EXPECT_EQ(tokens(document), expected) << document;
}

TEST(XmlReader, FaultsAreToldWithTheirPlace) {
    // Rows and columns count from 1, and the encoding prefix takes up no column. Columns count
    // characters, not bytes: after the tag, é, a blank and the euro sign fill columns 4 to 6, so
    // the stray byte is at 7, although ten bytes have passed by then. A carriage return with its
    // newline is one line break, and either alone is one as well. References reach no further than
    // 65535, so larger characters need a pair, and half a pair is refused. The case with a zero
    // byte needs its s suffix, or the text would end there.
    const struct {
        std::string document, message, place;
    } cases[] = {
        {"", "unexpected end-of-file", "1, 1"},
        {" <a/>", "invalid character", "1, 1"},
        {"\xef\xbb<a/>", "invalid encoding prefix", "1, 1"},
        {"\xef\xbb\xbf", "unexpected end-of-file", "1, 1"},
        {"<", "unexpected end-of-file", "1, 2"},
        {"<a", "unexpected end-of-file", "1, 3"},
        {"<a>text", "unexpected end-of-file", "1, 8"},
        {"<a x='1'", "unexpected end-of-file", "1, 9"},
        {"<a x='1", "unexpected end-of-file", "1, 8"},
        {"<?xml version='1.0'?>", "expected '\"' but found '''", "1, 15"},
        {"<?XML version=\"1.0\"?>", "expected 'xml' but found 'XML'", "1, 6"},
        {"<?xml version=\"1.0\" encoding=\"UTF-8\"?>", "unknown encoding type 'UTF-8'", "1, 31"},
        {"<?xml version=\"1.0\" standalone=\"yes\"?>", "expected 'encoding' but found 'standalone'", "1, 31"},
        {"<?xml version=\"1.0\" ?><?x?>", "unexpected character", "1, 24"},
        {"<my-node>", "unexpected character", "1, 4"},
        {"<a></ a>", "unexpected character", "1, 6"},
        {"<a / >", "expected '>' but found ' '", "1, 5"},
        {"<a b\"1\">", "expected '=' but found '\"'", "1, 5"},
        {"<a b=1>", "expected '\"' or ''' but found '1'", "1, 7"},
        {"<a><!DOCTYPE", "expected '-' but found 'D'", "1, 6"},
        {"<a>\r\n\r \n <![CDATA[", "expected '-' but found '['", "4, 4"},
        {"<a>\n ab&nbsp;</a>", "invalid character reference", "2, 4"},
        {"<a>&#0;</a>", "invalid character reference", "1, 4"},
        {"<a>&#65536;</a>", "invalid character reference", "1, 4"},
        {"<a>&#X41;</a>", "invalid character reference", "1, 4"},
        {"<a>&#xD83D;x</a>", "invalid character reference", "1, 4"},
        {"<a>\x7f</a>", "invalid character", "1, 4"},
        {"<a>b\0</a>"s, "invalid character", "1, 5"},
        {utf8 + "\n<a>\xc3\xa9 \xe2\x82\xac\x80</a>", "invalid character", "2, 7"},
        {utf8 + "\n<a>\xed\xa0\x80</a>", "invalid character", "2, 4"},
        {utf8 + "\n<a\xc3", "invalid character", "2, 3"},
    };
    for (const auto& [document, message, place] : cases) {
        // The place is cut at the comma and the blank after it stays with the column, which is why
        // the text put between has none: "2, 7" becomes row: 2, column: 7.
        const size_t comma = place.find(',');
        EXPECT_EQ(tokens(document),
                  message + " at row: " + place.substr(0, comma) + ", column:" + place.substr(comma + 1))
            << document;
    }
}

/*
 * Turns an element tree into text, and that text into the bytes of a file. writeDocument starts
 * the writer at the root, and writeElement calls itself for inner elements, one level deeper each
 * time. Everything is appended to one shared string, so the order of the calls is the order in the
 * file. The encoding is applied last, to the finished text.
 */
#include "foundation/text.h"
#include "foundation/xmldocument.h"
#include "foundation/xmlreader.h"

#include <system.h>

#include <algorithm>

namespace xml {

namespace {

// Lays a document out with a tab for each level. What stood on lines of its own in the file does so again.
class Writer {
public:
    void writeElement(const CXmlNodeElement& element, uint32_t depth) {
        text += u'<' + element.name;
        // Once an attribute stands on a line of its own, the closing bracket gets a line too, at
        // the depth of the element, and a single text child no longer stays beside the tag.
        bool broken = false;
        for (const CXmlAttribute& attribute : element.attributes) {
            if (attribute.lineBreakBefore) {
                startLine(depth + 1);
                broken = true;
            } else {
                text += u' ';
            }
            text += attribute.name + u'=';
            writeValue(attribute.value);
        }

        if (element.children.empty()) {
            if (broken) {
                startLine(depth);
            } else {
                text += u' ';
            }
            text += u"/>";
            return;
        }
        if (broken) startLine(depth);
        text += u'>';
        const CXmlNodeText* onlyText = element.children.size() == 1 ? element.children[0]->asText() : nullptr;
        if (onlyText && !broken) {
            writeOnlyText(onlyText->text, depth);
        } else {
            bool afterText = false;
            for (const auto& child : element.children) {
                startLine(depth + 1);
                if (const CXmlNodeElement* inner = child->asElement()) {
                    writeElement(*inner, depth + 1);
                } else {
                    if (afterText) text += u"<!-- -->";  // a comment was between them, and readers would join them
                    // This line break and the one from the next startLine leave an empty line
                    // after the text.
                    text += prepareText(child->asText()->text, depth + 1) + u'\n';
                }
                // An element resets this, so the comment mark goes only between texts that follow
                // each other directly.
                afterText = child->asText();
            }
            startLine(depth);
        }
        text += u"</" + element.name + u'>';
    }

    WText text;

private:
    void startLine(uint32_t depth) {
        text += u'\n';
        text.append(depth, u'\t');
    }

    void writeOnlyText(std::u16string_view content, uint32_t depth) {
        // Tabs are added only after line breaks, so the depth changes nothing in a text of one
        // line. The count of lines is taken after the ends are trimmed: a break at either end does
        // not make it several.
        const WText prepared = prepareText(content, depth + 1);
        const bool severalLines = prepared.find(u'\n') != prepared.npos;
        if (severalLines) startLine(depth + 1);
        text += prepared;
        if (severalLines) startLine(depth);
    }

    // Between the quotes that occur less often in it.
    void writeValue(std::u16string_view value) {
        // On a tie the double quote wins. A value with two double quotes and no single one goes
        // between single quotes, and then neither of the two has to be replaced.
        const WChar quote = std::ranges::count(value, u'"') <= std::ranges::count(value, u'\'') ? u'"' : u'\'';
        text += quote;
        for (const WChar c : value) {
            if (c == quote || c == u'&' || c == u'<') {
                appendEntity(text, c);
            } else if (c == u'\n' || c == u'\r') {  // readers join lines
                text += c == u'\n' ? u"&#10;" : u"&#13;";
            } else {
                text += c;
            }
        }
        text += quote;
    }

    // Each line begins at the depth of the text; blanks around it are not kept.
    static WText prepareText(std::u16string_view content, uint32_t depth) {
        WText prepared;
        // For content of blanks alone this is the end, and the result is empty.
        const auto start = std::ranges::find_if_not(content, isSpace<WChar>);
        for (const WChar c : std::u16string_view(start, content.end())) {
            if (c == u'\n') {
                prepared += c;
                prepared.append(depth, u'\t');
            } else if (c == u'&' || c == u'<' || c == u'>') {
                appendEntity(prepared, c);
            } else if (c != u'\r') {
                prepared += c;
            }
        }
        while (!prepared.empty() && isSpace(prepared.back())) prepared.pop_back();
        return prepared;
    }

    // The character must be in the table of entities: the result of the search is used without a
    // test for its end.
    static void appendEntity(WText& text, WChar c) {
        const std::string_view name = std::ranges::find(entities, static_cast<char>(c), &Entity::character)->name;
        text += u'&';
        text.append(name.begin(), name.end());
        text += u';';
    }
};

}  // namespace

std::string writeDocument(const CXmlDocumentData& document) {
    Writer writer;
    writer.writeElement(*document.root, 0);
    if (document.utf8) {
        // One broken name must not keep a whole library from being saved.
        return "\xef\xbb\xbf<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n" + platform::toUtf8(writer.text);
    }

    std::string bytes;
    // Here the text goes out without a declaration or byte order mark.
    if (!wideToAscii(writer.text, bytes)) {
        throw std::runtime_error("character string cannot be expressed in legacy encoding");
    }
    return bytes;
}

}  // namespace xml

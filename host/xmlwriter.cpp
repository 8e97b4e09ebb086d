#include "host/xmlwriter.h"

#include "foundation/text.h"
#include "foundation/values.h"

#include <charconv>

namespace host {

namespace {

// As few digits as give exactly these numbers again.
WText join(std::initializer_list<float> numbers) {
    std::string text;
    for (const float number : numbers) {
        char digits[32];
        if (!text.empty()) text += ", ";
        text.append(digits, std::to_chars(digits, std::end(digits), number).ptr);
    }
    return latin1ToWide(text);
}

}  // namespace

IXmlWriterNode* XmlWriter::Node::addChild(const WChar* name) {
    return new Node(*element_.appendChild(std::make_unique<xml::CXmlNodeElement>(name))->asElement());
}

void XmlWriter::Node::setAttributeBool(const WChar* name, bool value) {
    element_.setAttribute(name, toWideText(value));
}

void XmlWriter::Node::setAttributeULong(const WChar* name, uint32_t value) {
    element_.setAttribute(name, toWideText(value));
}

void XmlWriter::Node::setAttributeUInt64(const WChar* name, uint64_t value) {
    element_.setAttribute(name, uint64ToBase36W(value));
}

void XmlWriter::Node::setAttributeFloat(const WChar* name, float value) {
    element_.setAttribute(name, join({value}));
}

void XmlWriter::Node::setAttributeVector3(const WChar* name, const CVector3& value) {
    element_.setAttribute(name, join({value.x, value.y, value.z}));
}

void XmlWriter::Node::setAttributeColor(const WChar* name, const ColorRGB& value) {
    element_.setAttribute(name, join({value.r, value.g, value.b}));
}

void XmlWriter::Node::setAttributeString(const WChar* name, const WChar* value) {
    element_.setAttribute(name, value);
}

// Readers take only what stands before the first element.
void XmlWriter::Node::setText(const WChar* text) {
    auto& children = element_.children;
    if (!children.empty() && children[0]->asText()) {
        children[0]->asText()->text = text;
    } else {
        children.insert(children.begin(), std::make_unique<xml::CXmlNodeText>(text));
    }
}

}  // namespace host

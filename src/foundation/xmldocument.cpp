#include "foundation/xmldocument.h"

#include "foundation/xmlreader.h"

#include <algorithm>

namespace xml {

namespace {

// Trees are written, copied and deleted by functions that call themselves.
constexpr int deepestElement = 256;

std::unique_ptr<CXmlNodeElement> buildElement(CXmlReader& reader, int depth) {
    const std::string_view name = reader.name();
    const TextPosition start = reader.tokenPosition();
    if (depth > deepestElement) throw parse_error(u"elements are nested too deeply", start);

    auto element = std::make_unique<CXmlNodeElement>(WText(name.begin(), name.end()));
    element->position = start;
    CXmlAttribute attribute;
    std::string_view attributeName;
    while (reader.nextAttribute(attributeName, attribute.value, &attribute.lineBreakBefore)) {
        attribute.name.assign(attributeName.begin(), attributeName.end());
        element->attributes.push_back(std::move(attribute));
    }

    while (reader.next()) {
        switch (reader.token()) {
            case CXmlReader::TokenText:
                element->appendChild(std::make_unique<CXmlNodeText>(reader.text()))->position = reader.tokenPosition();
                break;
            case CXmlReader::TokenStart: element->appendChild(buildElement(reader, depth + 1)); break;
            case CXmlReader::TokenEnd:
                if (reader.name() == name) return element;
                throw parse_error(u"invalid ending tag found for element at " + positionText(start),
                                  reader.tokenPosition());
            default: break;  // comments are not kept
        }
    }
    throw parse_error(u"no ending tag found for element at " + positionText(start), reader.tokenPosition());
}

}  // namespace

std::unique_ptr<CXmlNode> CXmlNodeText::clone() const {
    return std::make_unique<CXmlNodeText>(*this);
}

CXmlNodeElement::CXmlNodeElement(const CXmlNodeElement& other)
    : CXmlNode(other), name(other.name), attributes(other.attributes) {
    children.reserve(other.children.size());
    for (const auto& child : other.children) appendChild(child->clone());
}

std::unique_ptr<CXmlNode> CXmlNodeElement::clone() const {
    return std::make_unique<CXmlNodeElement>(*this);
}

const WText* CXmlNodeElement::findNamedEntry(std::u16string_view wanted) const {
    const auto found = std::ranges::find(attributes, wanted, &CXmlAttribute::name);
    return found == attributes.end() ? nullptr : &found->value;
}

void CXmlNodeElement::addAttribute(std::u16string_view newName, std::u16string_view value, bool lineBreakBefore) {
    attributes.push_back({WText(newName), WText(value), lineBreakBefore});
}

void CXmlNodeElement::setAttribute(std::u16string_view wanted, std::u16string_view value,
                                   std::optional<bool> lineBreakBefore) {
    const auto found = std::ranges::find(attributes, wanted, &CXmlAttribute::name);
    if (found == attributes.end()) {
        addAttribute(wanted, value, lineBreakBefore.value_or(false));
        return;
    }
    found->value = value;
    if (lineBreakBefore) found->lineBreakBefore = *lineBreakBefore;
}

int32_t CXmlNodeElement::findChildElement(int32_t after, std::u16string_view wanted) const {
    for (size_t i = static_cast<size_t>(after + 1); i < children.size(); ++i) {
        const CXmlNodeElement* element = children[i]->asElement();
        if (element && element->name == wanted) return static_cast<int32_t>(i);
    }
    return -1;
}

CXmlNode* CXmlNodeElement::appendChild(std::unique_ptr<CXmlNode> node) {
    node->parent = this;
    return children.emplace_back(std::move(node)).get();
}

CXmlDocumentData parseText(std::string_view text) {
    CXmlReader reader(text);
    if (!reader.next()) return {nullptr, reader.utf8()};
    if (reader.token() != CXmlReader::TokenStart) {
        throw parse_error(u"no root element found", reader.tokenPosition());
    }
    CXmlDocumentData document{buildElement(reader, 1), reader.utf8()};
    if (reader.next()) throw parse_error(u"more than one root element found", reader.tokenPosition());
    return document;
}

}  // namespace xml

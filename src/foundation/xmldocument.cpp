/*
 * Builds a tree of elements and texts from XML text, and finds, adds and copies nodes in it.
 * parseText() starts a CXmlReader and hands the root's start tag to Builder, which calls itself
 * for nested elements until their ending tags come. Nodes join a parent through appendChild(),
 * which takes ownership and sets the link back. Lookups compare names exactly and stop at the
 * first match.
 */
#include "foundation/xmldocument.h"

#include "foundation/xmlreader.h"

#include <algorithm>

namespace xml {

namespace {

// Makes the tree of a document. Attributes and children are collected aside, so that each element allocates its lists
// once and in their final size.
class Builder {
public:
    explicit Builder(CXmlReader& reader) : reader_(reader) {}

    // Of the element that has just started.
    std::unique_ptr<CXmlNodeElement> buildElement(uint32_t depth) {
        // This view is compared again at the ending tag, so it must stay valid while the reader
        // goes through the children.
        const std::string_view name = reader_.name();
        const TextPosition start = reader_.tokenPosition();
        // The root has depth 1, so 256 levels pass and the 257th throws. This also bounds the
        // recursion of this function.
        if (depth > deepestElement) throw parse_error(u"elements are nested too deeply", start);

        auto element = std::make_unique<CXmlNodeElement>(WText(name.begin(), name.end()));
        element->position = start;
        readAttributes(*element);
        // The list is shared as a stack. If the outer element has collected 2 children and this
        // one collects 3, they stand at 2 to 4; they are moved out and the list shrinks to 2
        // again, before the outer element adds this one at index 2.
        const size_t firstChild = children_.size();
        while (reader_.next()) {
            switch (reader_.token()) {
                case CXmlReader::TokenText:
                    children_.push_back(std::make_unique<CXmlNodeText>(reader_.text()));
                    children_.back()->position = reader_.tokenPosition();
                    break;
                case CXmlReader::TokenStart: children_.push_back(buildElement(depth + 1)); break;
                case CXmlReader::TokenEnd:
                    if (reader_.name() != name) {
                        throw parse_error(u"invalid ending tag found for element at " + positionText(start),
                                          reader_.tokenPosition());
                    }
                    element->children.reserve(children_.size() - firstChild);
                    for (size_t i = firstChild; i < children_.size(); ++i)
                        element->appendChild(std::move(children_[i]));
                    // Drops the pointers that the loop has emptied; the children of the outer
                    // elements stay.
                    children_.resize(firstChild);
                    return element;
                default: break;  // comments are not kept
            }
        }
        // The text ended while this element was still open.
        throw parse_error(u"no ending tag found for element at " + positionText(start), reader_.tokenPosition());
    }

private:
    void readAttributes(CXmlNodeElement& element) {
        size_t count = 0;
        for (std::string_view name;; ++count) {
            // One entry more than there are attributes gets used, as the reader needs somewhere to
            // write before it can say that there are no more.
            if (count == attributes_.size()) attributes_.emplace_back();
            CXmlAttribute& attribute = attributes_[count];
            if (!reader_.nextAttribute(name, attribute.value, &attribute.lineBreakBefore)) break;
            attribute.name.assign(name.begin(), name.end());
        }
        const auto first = attributes_.begin();
        // Copied and not moved, so that the entries keep their memory. Those behind `count` are
        // left from earlier elements and must stay out.
        element.attributes.assign(first, first + static_cast<ptrdiff_t>(count));
    }

    CXmlReader& reader_;
    std::vector<CXmlAttribute> attributes_;            // of one element; its texts keep their memory for the next one
    std::vector<std::unique_ptr<CXmlNode>> children_;  // of all open elements, the innermost last
};

}  // namespace

std::unique_ptr<CXmlNode> CXmlNodeText::clone() const {
    return std::make_unique<CXmlNodeText>(*this);
}

// The base class leaves position and parent empty. Children are cloned through appendChild(), so
// their parent is the copy and not the original.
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
    // Of several attributes with this name the first changes, the same one that findNamedEntry()
    // reads.
    const auto found = std::ranges::find(attributes, wanted, &CXmlAttribute::name);
    if (found == attributes.end()) {
        addAttribute(wanted, value, lineBreakBefore.value_or(false));
        return;
    }
    found->value = value;
    if (lineBreakBefore) found->lineBreakBefore = *lineBreakBefore;
}

int32_t CXmlNodeElement::findChildElement(int32_t after, std::u16string_view wanted) const {
    // Texts are skipped but counted: the result is an index into `children`.
    for (size_t i = static_cast<size_t>(after + 1); i < children.size(); ++i) {
        const CXmlNodeElement* element = children[i]->asElement();
        if (element && element->name == wanted) return static_cast<int32_t>(i);
    }
    return -1;
}

CXmlNode* CXmlNodeElement::appendChild(std::unique_ptr<CXmlNode> node) {
    node->parent = this;
    // The returned pointer stays good when the list grows, since just the owning pointers move and
    // not the nodes.
    return children.emplace_back(std::move(node)).get();
}

const CXmlNodeElement* CXmlNodeElement::findElement(std::u16string_view wanted) const {
    const int32_t index = findChildElement(-1, wanted);
    // A unique_ptr gives access to a changeable node even in a const method; as_const picks the
    // const asElement().
    return index < 0 ? nullptr : std::as_const(*children[index]).asElement();
}

CXmlNodeElement& CXmlNodeElement::appendElement(WText newName) {
    return *appendChild(std::make_unique<CXmlNodeElement>(std::move(newName)))->asElement();
}

CXmlDocumentData parseText(std::string_view text) {
    CXmlReader reader(text);
    if (!reader.next()) return {nullptr, reader.utf8()};
    if (reader.token() != CXmlReader::TokenStart) {
        throw parse_error(u"no root element found", reader.tokenPosition());
    }
    CXmlDocumentData document{Builder(reader).buildElement(1), reader.utf8()};
    // Whatever token the reader still finds behind the root is refused.
    if (reader.next()) throw parse_error(u"more than one root element found", reader.tokenPosition());
    return document;
}

}  // namespace xml

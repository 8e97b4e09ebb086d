/*
 * Builds an XML tree in memory while objects describe themselves, and turns it into text on
 * request. Nodes are thin wrappers around elements that the document owns, so each call changes
 * the tree at once and nothing has to be closed. Numbers become text on the way in, vectors and
 * colours as one attribute with commas.
 */
#include "host/xmlwriter.h"

#include "foundation/text.h"
#include "foundation/values.h"
#include "foundation/xmldocument.h"

#include <charconv>

namespace host {

namespace {

// As few digits as give exactly these numbers again.
WText join(std::initializer_list<float> numbers) {
    std::string text;
    for (const float number : numbers) {
        // The longest shortest form of a float, such as -1.17549435e-38, has 15 characters, so the
        // conversion cannot run out of room. {0.5, 1, 0} gives "0.5, 1, 0".
        char digits[32];
        if (!text.empty()) text += ", ";
        text.append(digits, std::to_chars(digits, std::end(digits), number).ptr);
    }
    return latin1ToWide(text);
}

class Node final : public IXmlWriterNode {
public:
    explicit Node(xml::CXmlNodeElement& element) : element_(element) {}

    void* query(uint32_t) override { return nullptr; }
    IXmlWriterNode* addChild(const WChar* name) override;
    void setAttributeBool(const WChar* name, bool value) override;
    void setAttributeULong(const WChar* name, uint32_t value) override;
    void setAttributeUInt64(const WChar* name, uint64_t value) override;
    void setAttributeFloat(const WChar* name, float value) override;
    void setAttributeVector3(const WChar* name, const CVector3& value) override;
    void setAttributeColor(const WChar* name, const ColorRGB& value) override;
    void setAttributeString(const WChar* name, const WChar* value) override;
    void setText(const WChar* text) override;

private:
    // Must outlive the node. Deleting a node leaves its element in the tree.
    xml::CXmlNodeElement& element_;
};

IXmlWriterNode* Node::addChild(const WChar* name) {
    return new Node(*element_.appendChild(std::make_unique<xml::CXmlNodeElement>(name))->asElement());
}

void Node::setAttributeBool(const WChar* name, bool value) {
    element_.setAttribute(name, toWideText(value));
}

void Node::setAttributeULong(const WChar* name, uint32_t value) {
    element_.setAttribute(name, toWideText(value));
}

void Node::setAttributeUInt64(const WChar* name, uint64_t value) {
    // In base 36, unlike the 32-bit values, so a reader must parse the two differently.
    element_.setAttribute(name, uint64ToBase36W(value));
}

void Node::setAttributeFloat(const WChar* name, float value) {
    element_.setAttribute(name, join({value}));
}

void Node::setAttributeVector3(const WChar* name, const CVector3& value) {
    element_.setAttribute(name, join({value.x, value.y, value.z}));
}

void Node::setAttributeColor(const WChar* name, const ColorRGB& value) {
    element_.setAttribute(name, join({value.r, value.g, value.b}));
}

void Node::setAttributeString(const WChar* name, const WChar* value) {
    element_.setAttribute(name, value);
}

// Readers take only what stands before the first element.
void Node::setText(const WChar* text) {
    auto& children = element_.children;
    if (!children.empty() && children[0]->asText()) {
        children[0]->asText()->text = text;
    } else {
        // Children may already be there, so the text goes in front of them. A second call finds it
        // at index 0 and replaces it.
        children.insert(children.begin(), std::make_unique<xml::CXmlNodeText>(text));
    }
}

}  // namespace

struct XmlWriter::Document {
    explicit Document(const WText& rootName)
        : data{std::make_unique<xml::CXmlNodeElement>(rootName)}, root(*data.root) {}

    // Must stay before `root`, which is initialised from the element in here.
    xml::CXmlDocumentData data;
    Node root;
};

XmlWriter::XmlWriter(const WText& rootName) : document_(std::make_unique<Document>(rootName)) {}

// Defined here because `unique_ptr` needs the complete `Document` to delete it.
XmlWriter::~XmlWriter() = default;

IXmlWriterNode* XmlWriter::root() {
    return &document_->root;
}

std::string XmlWriter::text() const {
    return xml::writeDocument(document_->data);
}

}  // namespace host

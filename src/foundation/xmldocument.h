#pragma once

#include "foundation/errors.h"

#include <memory>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

// XML documents that are changed and saved again, as the texture and effect libraries are. Code that only reads values
// uses CXmlParser.
namespace xml {

// Trees are written, copied and deleted by functions that call themselves.
inline constexpr uint32_t deepestElement = 256;

class CXmlNodeElement;
class CXmlNodeText;

// An element or a text of a document.
class CXmlNode {
public:
    CXmlNode() = default;
    CXmlNode(const CXmlNode&) {}  // a copy has no place in a file and no parent yet
    CXmlNode& operator=(const CXmlNode&) = delete;
    virtual ~CXmlNode() = default;
    virtual std::unique_ptr<CXmlNode> clone() const = 0;  // with all below it

    virtual const CXmlNodeElement* asElement() const { return nullptr; }
    virtual const CXmlNodeText* asText() const { return nullptr; }
    CXmlNodeElement* asElement() { return const_cast<CXmlNodeElement*>(std::as_const(*this).asElement()); }
    CXmlNodeText* asText() { return const_cast<CXmlNodeText*>(std::as_const(*this).asText()); }

    TextPosition position;  // where it began in the file that it was read from
    CXmlNodeElement* parent = nullptr;
};

class CXmlNodeText final : public CXmlNode {
public:
    explicit CXmlNodeText(WText text) : text(std::move(text)) {}
    std::unique_ptr<CXmlNode> clone() const override;
    const CXmlNodeText* asText() const override { return this; }

    WText text;
};

struct CXmlAttribute {
    WText name, value;
    bool lineBreakBefore = false;  // stands on a line of its own in the file
};

class CXmlNodeElement final : public CXmlNode {
public:
    explicit CXmlNodeElement(WText name) : name(std::move(name)) {}
    CXmlNodeElement(const CXmlNodeElement& other);
    std::unique_ptr<CXmlNode> clone() const override;
    const CXmlNodeElement* asElement() const override { return this; }

    // The value of the first attribute with exactly this name, or null.
    const WText* findNamedEntry(std::u16string_view name) const;
    bool hasAttribute(std::u16string_view name) const { return findNamedEntry(name) != nullptr; }

    // Without looking for one of the same name.
    void addAttribute(std::u16string_view name, std::u16string_view value, bool lineBreakBefore = false);
    // Replaces the value of the first one with this name, or adds one. Its place in the file changes only when given.
    void setAttribute(std::u16string_view name, std::u16string_view value, std::optional<bool> lineBreakBefore = {});

    // The index of the first element with exactly this name behind the child `after`, or -1. Start with -1.
    int32_t findChildElement(int32_t after, std::u16string_view name) const;
    CXmlNode* appendChild(std::unique_ptr<CXmlNode> node);
    const CXmlNodeElement* findElement(
        std::u16string_view name) const;  // the first one with exactly this name, or null
    CXmlNodeElement& appendElement(WText name);

    WText name;
    std::vector<CXmlAttribute> attributes;
    std::vector<std::unique_ptr<CXmlNode>> children;
};

struct CXmlDocumentData {
    std::unique_ptr<CXmlNodeElement> root;
    bool utf8 = true;
};

// Throws parse_error. A document that holds only a declaration has no root.
CXmlDocumentData parseText(std::string_view text);

// The bytes of the file; nothing is to be opened for writing before they are there. Throws when a document that is not
// UTF-8 holds other characters than ASCII.
std::string writeDocument(const CXmlDocumentData& document);

}  // namespace xml

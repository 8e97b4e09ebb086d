#pragma once

#include "foundation/xmldocument.h"
#include "norvane/host.h"

namespace host {

// Collects in one XML document what objects write of themselves when a host saves them. CXmlParser reads it again, with
// exactly the same values.
class XmlWriter {
public:
    explicit XmlWriter(const WText& rootName)
        : document_{std::make_unique<xml::CXmlNodeElement>(rootName)}, root_(*document_.root) {}

    IXmlWriterNode* root() { return &root_; }  // borrowed
    std::string text() const { return xml::writeDocument(document_); }

private:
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
        xml::CXmlNodeElement& element_;
    };

    xml::CXmlDocumentData document_;
    Node root_;
};

}  // namespace host

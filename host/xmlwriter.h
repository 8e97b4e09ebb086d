#pragma once

#include "norvane/host.h"

#include <memory>

namespace host {

// Collects in one XML document what objects write of themselves when a host saves them. CXmlParser reads it again, with
// exactly the same values.
class XmlWriter {
public:
    explicit XmlWriter(const WText& rootName);
    ~XmlWriter();

    IXmlWriterNode* root();  // borrowed
    std::string text() const;

private:
    struct Document;

    std::unique_ptr<Document> document_;
};

}  // namespace host

#pragma once

#include "norvane/host.h"

#include <map>
#include <memory>
#include <string_view>

// XML files as data: nodes whose texts and attributes are read as values. In place of an element
//
//     <refer filename="other.xml" path="lib/item"/>
//
// stands what the element lib/item of the other file holds.

namespace detail {
class CXmlParserNode;
}

class CXmlParser final : public IXmlReader {
public:
    // Of texts, and of all that references have brought into them.
    struct Size {
        uint64_t elements = 0, characters = 0;
        uint64_t passed = 0;  // what the way to what references name took, in comparisons of characters
    };

    // `sourceName` stands in messages. Throws xml::parse_error and, for what is wrong with references,
    // xml::document_error. Texts that are limited together count in one `size`.
    explicit CXmlParser(std::string_view text, IXmlResolver* resolver = nullptr,
                        std::u16string_view sourceName = u"<source>", Size* size = nullptr);
    ~CXmlParser() override;

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    IXmlReaderNode* getRoot() override;

private:
    std::unique_ptr<detail::CXmlParserNode> root_;
};

// Opens the files that one document refers to, and those that they refer to, each from its own folder, and reads each
// of them once. References that lead back to their own file, or to more than anybody would write, fail.
class CStdXmlResolver final : public IXmlResolver {
public:
    CStdXmlResolver(IVfs& files, std::u16string_view baseFolder) : files_(files), folder_(baseFolder) {}

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    IXmlData* open(const WChar* fileName, const WChar* folder, ISafeStringW* reason) override;

private:
    CStdXmlResolver(CStdXmlResolver& parent, const WText& path);

    IVfs& files_;
    WText folder_;
    // For the references of a file that was itself referred to:
    CStdXmlResolver* parent_ = nullptr;
    WText path_;  // the file's
    uint32_t depth_ = 0;
    // Of the whole chain, where it begins:
    uint32_t references_ = 0;
    std::map<WText, std::shared_ptr<CXmlParser>> read_;  // by path
    CXmlParser::Size readSize_;
};

#pragma once

#include "norvane/host.h"

#include <memory>
#include <string>
#include <string_view>
#include <vector>

class CXmlParser;

namespace host {

// Reads the XML files in which people describe content, with errors that tell them where a mistake is:
//
//     const host::Description garden(text);
//     for (const host::Element& tree : garden.root().children("Tree")) plant(tree.get<CVector3>("at"));
//
// What is wrong is a std::runtime_error.
class Element {
public:
    explicit Element(IXmlReaderNode& node) : node_(&node) {}

    std::string name() const;
    bool has(const char* attribute) const;
    std::vector<std::string> attributes() const;  // their names
    std::string text() const;  // as its file has it, by which people find it there; long values are cut

    // An attribute as a number, a bool, a text, a vector, a colour or a matrix. Without a value for those that leave it
    // out, it must be there.
    template <typename T>
    T get(const char* attribute) const;
    template <typename T>
    T get(const char* attribute, const T& otherwise) const {
        return has(attribute) ? get<T>(attribute) : otherwise;
    }
    // Numbers and vectors with semicolons between them.
    template <typename T>
    std::vector<T> getList(const char* attribute) const;

    Element child(std::string_view name) const;                       // which must be there
    std::vector<Element> children(std::string_view name = {}) const;  // all, or those with the name
    IXmlReaderNode& node() const { return *node_; }                   // for objects that read their own description

private:
    std::string read(const char* attribute) const;
    [[noreturn]] void fail(const char* attribute) const;

    IXmlReaderNode* node_;
};

// The document must live as long as its elements are used.
class Description {
public:
    explicit Description(std::string_view text);
    // A file of the renderer's.
    Description(IVfs& files, const std::string& path);
    Description(Description&&) noexcept;
    ~Description();

    Element root() const;

private:
    std::unique_ptr<CXmlParser> parser_;
};

}  // namespace host

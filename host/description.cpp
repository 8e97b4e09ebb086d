/*
 * Turns XML into elements whose attributes are read as typed values. `Description` keeps the
 * parser, while an `Element` is just a pointer to a node, so copying one copies no content. `get`
 * and `getList` take the raw text from `read` and parse it. A missing attribute or a value that
 * does not parse ends in `fail`, which throws with the element's tag in the message.
 */
#include "host/description.h"

#include "foundation/streams.h"
#include "foundation/text.h"
#include "foundation/values.h"
#include "foundation/xmlparser.h"
#include "host/owned.h"

#include <algorithm>
#include <stdexcept>

namespace host {

std::string Element::name() const {
    WText name;
    CSafeStringW out(name);
    node_->getName(&out);
    return wideToUtf8(name);
}

bool Element::has(const char* attribute) const {
    return node_->findAttribute(latin1ToWide(attribute).c_str(), true) >= 0;
}

std::vector<std::string> Element::attributes() const {
    std::vector<std::string> names;
    for (uint32_t i = 0; i < node_->getAttributeCount(); ++i) {
        WText name;
        CSafeStringW out(name);
        node_->getAttributeName(i, &out);
        names.push_back(wideToUtf8(name));
    }
    return names;
}

std::string Element::text() const {
    constexpr size_t longest = 40;
    std::string text = '<' + name();
    for (const std::string& attribute : attributes()) {
        std::string value = read(attribute.c_str());
        if (value.size() > longest) {
            // If a character takes bytes 39 and 40, byte 40 is its second half, so the cut moves
            // back to 39 and drops the whole character. Byte 40 exists, because the value is
            // longer than that.
            size_t end = longest;
            while ((value[end] & 0xC0) == 0x80) --end;  // half a character is no UTF-8
            value.replace(end, value.npos, "...");
        }
        text += ' ' + attribute + "=\"" + value + '"';
    }
    return text + '>';
}

void Element::fail(const char* attribute) const {
    throw std::runtime_error(text() + ": '" + attribute + "' is missing, or has a value of another kind");
}

std::string Element::read(const char* attribute) const {
    // This also keeps a negative index from reaching `getAttributeString` below.
    if (!has(attribute)) fail(attribute);
    WText text;
    CSafeStringW out(text);
    node_->getAttributeString(node_->findAttribute(latin1ToWide(attribute).c_str(), true), &out);
    return wideToUtf8(text);
}

template <typename T>
T Element::get(const char* attribute) const {
    const std::string text = read(attribute);
    // A text is returned as it stands and may be empty; for the other types an empty value is a
    // failure.
    if constexpr (std::same_as<T, std::string>) {
        return text;
    } else {
        T value;
        if (text.empty() || !parseLenient(std::string_view(text), value)) fail(attribute);
        if (std::same_as<T, uint32_t> && text.find('-') != text.npos) fail(attribute);  // else it is four billions
        return value;
    }
}

template <typename T>
std::vector<T> Element::getList(const char* attribute) const {
    const std::string text = read(attribute);
    std::vector<T> values;
    // In "1; 2" the first piece ends at 1, and the search from 2 skips the space, so the next
    // begins at 3. An empty attribute gives an empty list, and a semicolon at the end adds no
    // value.
    for (size_t begin = 0; begin < text.size();) {
        const size_t end = std::min(text.find(';', begin), text.size());
        if (!parseLenient(std::string_view(text).substr(begin, end - begin), values.emplace_back())) fail(attribute);
        begin = std::min(text.find_first_not_of(" \t\r\n", end + 1), text.size());
    }
    return values;
}

// The templates are defined here and not in the header, so other files can link only with the
// types in this list. A new type needs its line here, and a `parseLenient` that takes it.
template bool Element::get(const char*) const;
template int32_t Element::get(const char*) const;
template uint32_t Element::get(const char*) const;
template float Element::get(const char*) const;
template std::string Element::get(const char*) const;
template CVector2 Element::get(const char*) const;
template CVector3 Element::get(const char*) const;
template ColorRGB Element::get(const char*) const;
template CMatrix Element::get(const char*) const;
template std::vector<float> Element::getList(const char*) const;
template std::vector<CVector2> Element::getList(const char*) const;
template std::vector<CVector3> Element::getList(const char*) const;

// When several children have the name, the first one is returned.
Element Element::child(std::string_view name) const {
    const std::vector<Element> found = children(name);
    if (found.empty()) throw std::runtime_error("<" + this->name() + ">: <" + std::string(name) + "> is missing");
    return found.front();
}

std::vector<Element> Element::children(std::string_view name) const {
    std::vector<Element> children;
    for (uint32_t i = 0; i < node_->getChildCount(); ++i) {
        const Element child(*node_->getChild(static_cast<int32_t>(i)));
        if (name.empty() || child.name() == name) children.push_back(child);
    }
    return children;
}

Description::Description(std::string_view text) : parser_(std::make_unique<CXmlParser>(text)) {}

Description::Description(IVfs& files, const std::string& path) {
    const auto reader = owned(files.openReader(utf8ToWide(path).c_str()));
    if (!reader) throw std::runtime_error("there is no file " + path);
    // The parser gets only the content, so the path is put before its message here. Failures while
    // reading the file pass through here too.
    try {
        parser_ = std::make_unique<CXmlParser>(fileToMemory(*reader));
    } catch (const std::exception& error) {
        throw std::runtime_error(path + ": " + error.what());
    }
}

// These two need the whole `CXmlParser` to delete it, and the header only declares that class. A
// description that was moved from has no parser left, so `root` must not be called on it.
Description::Description(Description&&) noexcept = default;
Description::~Description() = default;

Element Description::root() const {
    return Element(*parser_->getRoot());
}

}  // namespace host

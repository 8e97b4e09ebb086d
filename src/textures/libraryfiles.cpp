/*
 * Checks names for the texture library, turns its entries into XML elements, and moves whole files
 * between memory and the virtual file system. The document functions build on the plain file
 * functions.
 */
#include "textures/libraryfiles.h"

#include "foundation/paths.h"
#include "foundation/streams.h"
#include "foundation/values.h"
#include "textures/texturelibrary.h"

#include <system.h>
#include <algorithm>

namespace renderer {

namespace {

// In the order of TextureType. Colours, the first, have no attribute.
constexpr std::u16string_view typeNames[] = {u"", u"HDR", u"Animated", u"Video", u"NormalMap"};

}  // namespace

// The way through UTF-8 and back deals with the halves of characters; then everything below a
// space becomes one, so a tab between two words turns into a space.
WText storableText(std::u16string_view text) {
    WText storable = platform::toUtf16(platform::toUtf8(text));
    std::ranges::replace_if(
        storable, [](WChar c) { return c < u' '; }, u' ');
    return storable;
}

// Refuses what could lead out of a folder: "/a", "C:a" and "a/../b" all fail, "a/b" passes. A name
// that storableText would change is refused too, as it would come back from the XML as another
// one.
bool isTextureName(std::u16string_view name) {
    const std::vector<std::u16string_view> parts = splitPath(name);
    return !parts.empty() && name.front() != u'/' && name.front() != u'\\' && name.find(u':') == name.npos &&
           std::ranges::find(parts, u"..") == parts.end() && storableText(name) == name;
}

std::optional<TextureType> findTextureType(std::u16string_view name) {
    const auto found = std::ranges::find(typeNames, name);
    // An empty name would match the first entry, colours, which are never written as a type.
    if (found == std::end(typeNames) || name.empty()) return {};
    // The position is the value of the type: "Video" is at 3.
    return static_cast<TextureType>(found - std::begin(typeNames));
}

std::unique_ptr<xml::CXmlNodeElement> describeTexture(const CTexInfo& entry, const WText& elementName) {
    auto element = std::make_unique<xml::CXmlNodeElement>(elementName);
    element->addAttribute(u"ID", uint64ToBase36W(entry.identifier));
    if (entry.type != TextureType::color) element->addAttribute(u"Type", typeNames[static_cast<size_t>(entry.type)]);
    element->addAttribute(u"Filename", entry.name);
    if (!entry.category.empty()) element->addAttribute(u"Category", entry.category);
    return element;
}

std::optional<std::string> readFile(IVfs& files, const WText& path) {
    const ReleasePtr<IVfsReader> file(files.openReader(path.c_str()));
    if (!file) return {};
    return fileToMemory(*file);
}

// A file that cannot be read or parsed looks the same to the caller as one that is missing.
std::unique_ptr<xml::CXmlNodeElement> readDocument(IVfs& files, const WText& path) {
    try {
        const std::optional<std::string> text = readFile(files, path);
        return text ? xml::parseText(*text).root : nullptr;
    } catch (const std::exception&) {
        return nullptr;
    }
}

// Only write_error becomes false; other exceptions pass through.
bool writeFile(IVfs& files, const WText& path, std::string_view content) {
    const ReleasePtr<IVfsWriter> file(files.openWriter(path.c_str()));
    if (!file) return false;
    try {
        memoryToFile(*file, content);
        return true;
    } catch (const write_error&) {
        return false;
    }
}

// The tree is used up, even when writing fails.
bool writeDocument(IVfs& files, const WText& path, std::unique_ptr<xml::CXmlNodeElement> root) {
    return writeFile(files, path, xml::writeDocument({.root = std::move(root)}));
}

}  // namespace renderer

#pragma once

#include "foundation/xmldocument.h"
#include "norvane/host.h"
#include "norvane/textures.h"

namespace renderer {

class CTexInfo;

// The files of the texture library: their names, and how they describe an entry.

// Where the originals lie, with what is needed to build the library from them.
inline constexpr const WChar* masterFolder = u"root/working/MasterTextures";

inline WText masterFile(const WText& name, std::u16string_view ending) {
    return (WText(masterFolder) + u'/' + name).append(ending);
}

// The text without what an attribute can't hold: halves of characters and line breaks.
WText storableText(std::u16string_view text);

// Names come from files and hosts, and make paths of files that are replaced and deleted.
bool isTextureName(std::u16string_view name);

// As the attribute "Type" has it.
std::optional<TextureType> findTextureType(std::u16string_view name);

std::unique_ptr<xml::CXmlNodeElement> describeTexture(const CTexInfo& entry, const WText& elementName);

// Nothing when there is no such file. Throws except::cant_read_file.
std::optional<std::string> readFile(IVfs& files, const WText& path);
// The root of an XML file; null when there is none, or it cannot be read.
std::unique_ptr<xml::CXmlNodeElement> readDocument(IVfs& files, const WText& path);

// False when it could not be written; the old file is then still there.
bool writeFile(IVfs& files, const WText& path, std::string_view content);
bool writeDocument(IVfs& files, const WText& path, std::unique_ptr<xml::CXmlNodeElement> root);

}  // namespace renderer

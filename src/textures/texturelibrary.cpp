/*
 * Keeps the registry of named textures: entries by identifier, an index by file name, and the
 * proxies that stand for textures in use. Loading fills it from the library's XML or from the
 * masters, and saving writes the whole of it back. A request finds the entry, loads the content
 * through the texture manager and wraps it in a proxy that the entry remembers, so that later
 * requests share it and a reload can swap its content. Proxies and enumerators are given a link
 * that the destructor sets to null.
 */
#include "textures/texturelibrary.h"

#include "core/contentplace.h"
#include "foundation/errors.h"
#include "foundation/streams.h"
#include "foundation/values.h"
#include "textures/libraryfiles.h"
#include "textures/surfaces.h"
#include "textures/texelinfo.h"
#include "textures/texturedata.h"
#include "textures/texturemanager.h"

#include <system.h>

#include <algorithm>

namespace renderer {

namespace {

constexpr const WChar* libraryFile = u"tex/library.xml";

}  // namespace

CTextureLibrary::CTextureLibrary(CTextureManager& textures, ITextureBuilder* builder, std::function<void()> changed)
    : textures_(textures),
      builder_(builder),
      changed_(std::move(changed)),
      link_(std::make_shared<CTextureLibrary*>(this)) {
    load();
}

// Textures that somebody still holds go on without their library.
CTextureLibrary::~CTextureLibrary() {
    *link_ = nullptr;
}

// Unless it throws, this ends in one of three ways: the entries are read from the file, the
// library is rebuilt from the masters and saved at once, or the rebuilding fails and is logged. In
// the last case no library file is written here.
void CTextureLibrary::load() {
    const RendererDevice& device = textures_.core();
    device.log("Loading texture library...", LogLevel::information);
    IVfs& files = textures_.core().vfs();
    const ContentPlace place(device, "tex/library.xml");
    const std::optional<std::string> text = readFile(files, libraryFile);
    if (!text) {
        // The next saving would replace a library that is there after all.
        if (files.exists(libraryFile)) throw gen_exception("can't open tex/library.xml");
        device.log("Can't open texture library. Recreating from master textures...", LogLevel::setting);
        try {
            recreateFromMasters();
        } catch (const std::exception& error) {
            device.log(std::string("Can't recreate texture library: ") + error.what(), LogLevel::error);
            return;
        }
        device.log("Done recreating texture library", LogLevel::setting);
        saveLibrary(false);
        return;
    }

    const xml::CXmlDocumentData document = xml::parseText(*text);
    if (document.root)
        for (int32_t i = -1; (i = document.root->findChildElement(i, u"Texture")) >= 0;)
            readTextureDecl(*document.root->children[static_cast<size_t>(i)]->asElement());
    if (entries_.empty())
        device.log("No textures loaded", LogLevel::setting);
    else
        device.log("Number of registered textures: " + std::to_string(entries_.size()), LogLevel::information);
    device.log("Texture library loaded", LogLevel::information);
}

// A bad declaration is logged and skipped, and the rest of the library still loads. A missing Type
// stands for a colour texture and a missing Category for an empty one, but a Type that is given
// must be known.
void CTextureLibrary::readTextureDecl(const xml::CXmlNodeElement& element) {
    const RendererDevice& device = textures_.core();
    const WText* identifierText = element.findNamedEntry(u"ID");
    const WText* name = element.findNamedEntry(u"Filename");
    const WText* category = element.findNamedEntry(u"Category");
    const WText* typeText = element.findNamedEntry(u"Type");

    uint64_t identifier = 0;
    const bool identified = identifierText && parseBase36(*identifierText, identifier);
    const std::optional<TextureType> type = typeText ? findTextureType(*typeText) : TextureType::color;
    if (identified && !type) {
        device.log("invalid type of texture '" + uint64ToBase36(identifier) + "'", LogLevel::error);
        return;
    }
    if (!identified || !name || !isTextureName(*name)) {
        device.log("error in texture declaration, row: " + std::to_string(element.position.row + 1), LogLevel::error);
        return;
    }
    if (!addEntry(identifier, *type, *name, category ? *category : WText()))
        device.log("duplicated ID of texture \"" + platform::toUtf8(*name) + "\"", LogLevel::error);
}

// The registry

// Both separators lead to the same file, and so does either case of any letter.
bool CTextureLibrary::SameFile::operator()(std::u16string_view a, std::u16string_view b) const {
    // Used for comparing only: "Walls\Brick" and "walls/brick" are one key, while the entry keeps
    // the spelling it was given.
    const auto folded = [](WChar c) { return c == u'\\' ? u'/' : platform::foldCase(c); };
    return std::ranges::lexicographical_compare(a, b, {}, folded, folded);
}

// The index by name holds views into the name of the entry, not into the argument, which may be
// gone after the call. The entry lives on the heap, so moving its pointer into the map leaves
// these views valid. Whoever removes an entry has to take it out of the index before the entry
// goes.
CTexInfo* CTextureLibrary::addEntry(uint64_t identifier, TextureType type, const WText& name, const WText& category) {
    if (find(identifier) || findByName(name)) return nullptr;
    auto entry = std::make_unique<CTexInfo>(*this, identifier, type, name, category);
    names_.emplace(entry->name, entry.get());
    return entries_.emplace(identifier, std::move(entry)).first->second.get();
}

CTexInfo* CTextureLibrary::find(uint64_t identifier) const {
    const auto found = entries_.find(identifier);
    return found == entries_.end() ? nullptr : found->second.get();
}

CTexInfo* CTextureLibrary::findByName(std::u16string_view name) const {
    const auto found = names_.find(name);
    return found == names_.end() ? nullptr : found->second;
}

uint64_t CTextureLibrary::findTextureID(const WChar* name) {
    const CTexInfo* entry = findByName(name);
    return entry ? entry->identifier : 0;
}

ITextureInfo* CTextureLibrary::getTextureInfo(uint64_t identifier) {
    return find(identifier);
}

// Goes on behind the identifier that it gave last, whatever became of that entry.
class CTextureLibrary::CTexEnum final : public ILibTextureEnum {
public:
    explicit CTexEnum(TextureLibraryLink library) : library_(std::move(library)) {}

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void reset() override { last_.reset(); }
    ITextureInfo* next() override {
        if (!*library_) return nullptr;
        const auto& entries = (*library_)->entries_;
        // With 3, 5 and 9 registered and 5 given last, the next is 9, even if 5 has been removed
        // meanwhile. Keeping a map iterator instead would break when its entry is removed.
        const auto entry = last_ ? entries.upper_bound(*last_) : entries.begin();
        if (entry == entries.end()) return nullptr;
        last_ = entry->first;
        return entry->second.get();
    }

private:
    TextureLibraryLink library_;
    std::optional<uint64_t> last_;
};

ILibTextureEnum* CTextureLibrary::createEnumerator() {
    return new CTexEnum(link_);
}

// Textures

TexturePtr CTextureLibrary::getTexture(uint64_t identifier, bool fallback) {
    if (CTexInfo* entry = find(identifier)) return getTexture(*entry);
    if (!fallback) return {};
    if (identifier != 0)
        textures_.core().log("Texture 'ID:" + uint64ToBase36(identifier) + "' was not found", LogLevel::error);
    return TexturePtr(new CTextureLib(link_, identifier, TexturePtr(&textures_.invalidIdPlaceholder())));
}

TexturePtr CTextureLibrary::getTextureByName(std::u16string_view name) {
    CTexInfo* entry = findByName(name);
    return entry ? getTexture(*entry) : TexturePtr();
}

// The entry's pointer does not own the proxy; it lets callers share one until forgetProxy clears
// it. A file that cannot be loaded gets a proxy too, around a placeholder, so a later reload can
// bring in the real picture without anybody asking for the texture again.
TexturePtr CTextureLibrary::getTexture(CTexInfo& entry) {
    if (!entry.proxy) entry.proxy = new CTextureLib(link_, entry.identifier, loadTexture(entry, true, false));
    return TexturePtr(entry.proxy);
}

TexturePtr CTextureLibrary::loadTexture(const CTexInfo& entry, bool placeholder, bool isPrivate) {
    TexturePtr texture;
    switch (entry.type) {
        case TextureType::animated: texture = textures_.loadAnimatedTexture(entry.name + u".tex", isPrivate); break;
        case TextureType::video: texture = textures_.createVideoTexture(entry.name); break;
        default: texture = textures_.loadTextureFile(entry.name + u".tex", isPrivate);
    }
    if (texture || !placeholder) return texture;
    textures_.core().log("Error loading texture \"" + platform::toUtf8(entry.name) + "\"", LogLevel::error);
    return TexturePtr(&textures_.textureNotFoundPlaceholder());
}

void CTextureLibrary::forgetProxy(CTextureLib& proxy) {
    CTexInfo* entry = find(proxy.getLibraryID());
    // The pointers are compared because getTexture also makes proxies for unregistered
    // identifiers. If such an identifier is registered later, forgetting the old proxy must not
    // clear the pointer to the new one.
    if (entry && entry->proxy == &proxy) entry->proxy = nullptr;
}

// The file first: those who show it then need not read it twice.
void CTextureLibrary::reloadTexture(uint64_t identifier) {
    const CTexInfo* entry = find(identifier);
    if (!entry) return;
    textures_.reloadTexture(entry->name + u".tex");
    if (entry->proxy) entry->proxy->setContent(loadTexture(*entry, true, false));
}

// Colours

ComPtr<IDirect3DBaseTexture9> CTextureLibrary::getReadableTexture(const CTexInfo& entry) {
    // A texture in use already has its content at hand. Otherwise it is loaded privately, so that
    // it does not enter the manager's shared textures, and a failed load gives null and not a
    // placeholder.
    if (entry.proxy) return entry.proxy->getBaseTexture();
    const TexturePtr texture = loadTexture(entry, false, true);
    return texture ? texture->getBaseTexture() : ComPtr<IDirect3DBaseTexture9>();
}

// The entry holds only a weak pointer: callers share one copy while somebody has it, and after the
// last one lets go, the next call reads the surface again.
std::shared_ptr<const CTextureData> CTextureLibrary::getTextureData(uint64_t identifier) {
    CTexInfo* entry = find(identifier);
    if (!entry) return {};
    if (std::shared_ptr<const CTextureData> data = entry->data.lock()) return data;
    const ComPtr<IDirect3DBaseTexture9> texture = getReadableTexture(*entry);
    if (!texture || isCubeTexture(texture.get())) return {};
    auto data = std::make_shared<const CTextureData>(*surfaceOf(*texture, 0, 0));
    entry->data = data;
    return data;
}

std::shared_ptr<const CTextureDataCube> CTextureLibrary::getCubeTextureData(uint64_t identifier) {
    CTexInfo* entry = find(identifier);
    if (!entry) return {};
    if (std::shared_ptr<const CTextureDataCube> data = entry->cubeData.lock()) return data;
    const ComPtr<IDirect3DBaseTexture9> texture = getReadableTexture(*entry);
    if (!isCubeTexture(texture.get())) return {};
    const auto side = [&](D3DCUBEMAP_FACES face) { return surfaceOf(*texture, face, 0); };
    // Direct3D numbers its faces from +X while sampleCube wants +Z first, so the sides are picked
    // by name and not by counting.
    auto data = std::make_shared<const CTextureDataCube>(CTextureDataCube::Faces{
        side(D3DCUBEMAP_FACE_POSITIVE_Z), side(D3DCUBEMAP_FACE_NEGATIVE_Z), side(D3DCUBEMAP_FACE_POSITIVE_X),
        side(D3DCUBEMAP_FACE_NEGATIVE_X), side(D3DCUBEMAP_FACE_POSITIVE_Y), side(D3DCUBEMAP_FACE_NEGATIVE_Y)});
    entry->cubeData = data;
    return data;
}

// Saving

bool CTextureLibrary::saveLibrary(bool writeDescriptions) {
    // A description that was written leaves the list; one that failed stays due and is tried again
    // at the next saving with descriptions.
    if (writeDescriptions) std::erase_if(pending_, [this](const CTexInfo* entry) { return writeMasterDesc(*entry); });

    xml::CXmlDocumentData document{std::make_unique<xml::CXmlNodeElement>(u"Textures")};
    for (const auto& [identifier, entry] : entries_) document.root->appendChild(describeTexture(*entry, u"Texture"));
    const auto reportFailure = [this] { textures_.core().log("Can't write tex/library.xml", LogLevel::error); };
    const ReleasePtr<IVfsWriter> file(textures_.core().vfs().openWriter(libraryFile));
    if (!file) {
        reportFailure();
        return false;
    }
    try {
        memoryToFile(*file, xml::writeDocument(document));
    } catch (const std::exception&) {
        reportFailure();
        // A host that saves at every change would come back here without end.
        if (!std::exchange(tellsOfFailure_, true)) {
            // The host may save again from within this call. If the writing fails there too, it
            // finds the flag set and returns without telling again, so the nesting ends after one
            // round.
            noteLibraryChanged();
            tellsOfFailure_ = false;
        }
        return false;
    }
    // Descriptions that are still due keep the library modified, though its XML is written. They
    // make the result false only when this call was to write them: with one left over, save()
    // gives false and saveLibrary(false) true.
    if (pending_.empty()) modified_ = false;
    return pending_.empty() || !writeDescriptions;
}

void CTextureLibrary::noteLibraryChanged() {
    // Set before the call: a host that saves from within changed_ may clear the flag, and setting
    // it afterwards would mark a saved library as modified.
    modified_ = true;
    changed_();
}

}  // namespace renderer

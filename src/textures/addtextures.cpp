// How the texture library changes: what tools add, replace, remove and build again from the masters.

#include "foundation/identifiers.h"
#include "textures/dxtcompression.h"
#include "textures/libraryfiles.h"
#include "textures/texturelibrary.h"
#include "textures/texturemanager.h"

#include <algorithm>

namespace renderer {

namespace {

// Tools pass on what the builder gave them, which is null for a file that cannot be read.
template <typename Image>
Image& given(Image* image) {
    // The makers call this inside the function they pass to `add`, so a null image is noticed only
    // after the name was checked and a new entry made. That entry then stays, without a file.
    if (!image) throw gen_exception("there is no image");
    return *image;
}

// "can't start process" says neither which, nor where it should be.
void reportMissingTool(const RendererDevice& device) {
    // With the tool in place nothing is logged, so this may be called after any failure, whatever
    // its cause.
    if (!DxtTool().program.empty()) return;
    const std::filesystem::path place = platform::programFolder() / "Tools/Brenmoc";
    device.log("Compressed textures need the program " + place.string(), LogLevel::error);
}

}  // namespace

// Adding

// An entry that is new stays even when its file cannot be made: adding the name again repairs it. One that is known
// keeps its old file and type then.
uint64_t CTextureLibrary::add(TextureType type, const WText& name, const std::function<TextureFile()>& makeFile) {
    // Comes before any change: a bad name leaves neither an entry nor a file behind.
    if (!isTextureName(name)) throw gen_exception(u"invalid texture name \"" + name + u'"');
    CTexInfo* entry = findByName(name);
    const bool known = entry != nullptr;
    if (!known) {
        uint64_t identifier;
        // Draws again while the number belongs to an entry, since `entries_` is keyed by it.
        do identifier = generateUID64Large();
        while (find(identifier));
        entry = addEntry(identifier, type, name, {});
    }
    if (makeFile) {
        try {
            // `makeFile` finishes before `writeFiles` touches anything, so an image that can't be
            // converted leaves the old files alone.
            writeFiles(*entry, makeFile());
        } catch (const std::exception&) {
            reportMissingTool(textures_.core());
            throw;
        }
    } else if (known) {
        // Nothing to make, but the name was in use: its old files must go. This has to happen
        // before the new type is set, because a video's .tex is not deleted. A colour texture that
        // becomes a video would otherwise leave its .tex behind.
        deleteTextureFiles(*entry);
    }
    // Set only now, so that a failure above leaves a known entry with the type that fits its old
    // file.
    entry->type = type;
    // Copied because the entry may be gone by the time of the return.
    const uint64_t identifier = entry->identifier;
    reloadTexture(identifier);  // a new one, too: an image may show a file that was no entry
    describeLater(*entry);      // who hears of it may remove it again
    return identifier;
}

// The lambda refers to the arguments by reference; that holds because `add` calls it before
// returning.
uint64_t CTextureLibrary::addColor(uint32_t format, ITBImage* image, const WChar* name) {
    return add(TextureType::color, name, [&] { return makeColorFile(format, given(image)); });
}

uint64_t CTextureLibrary::addHdrColor(ITBHImage* image, const WChar* name) {
    return add(TextureType::hdrColor, name, [&] { return makeHdrFile(given(image)); });
}

uint64_t CTextureLibrary::addAnimated(uint32_t format, ITBImage* frames, const WChar* name, uint32_t framesPerSecond,
                                      bool interpolate) {
    return add(TextureType::animated, name, [&] {
        return makeAnimatedFile(format, given(frames), {framesPerSecond, interpolate});
    });
}

// The type is the same as for animated colours: the height scale goes into making the file and is
// not kept in the entry.
uint64_t CTextureLibrary::addAnimatedHeightMap(float heightScale, ITBImage* frames, const WChar* name,
                                               uint32_t framesPerSecond, bool interpolate) {
    return add(TextureType::animated, name, [&] {
        return makeAnimatedHeightMapFile(heightScale, given(frames), {framesPerSecond, interpolate});
    });
}

// A null function means that no file is made. A known name loses its .tex, unless it was a video
// already, and its descriptions.
uint64_t CTextureLibrary::addVideo(const WChar* name) {
    return add(TextureType::video, name, nullptr);
}

// The entry becomes a normal map, just as with `addNormalMap`; the two differ only in how the file
// is made.
uint64_t CTextureLibrary::addHeightMap(float heightScale, ITBImage* image, const WChar* name) {
    return add(TextureType::normalMap, name, [&] { return makeHeightMapFile(heightScale, given(image)); });
}

uint64_t CTextureLibrary::addNormalMap(ITBImage* image, const WChar* name) {
    return add(TextureType::normalMap, name, [&] { return makeNormalMapFile(given(image)); });
}

// An unknown identifier is ignored. The category goes through `storableText` first, since it is to
// be written into the description.
void CTextureLibrary::setCategory(uint64_t identifier, const WChar* category) {
    CTexInfo* entry = find(identifier);
    if (!entry) return;
    entry->category = storableText(category);
    describeLater(*entry);
}

// Puts an entry on the waiting list at most once, however often it changes, but reports each
// change. The list holds plain pointers, so an entry must leave it before it is destroyed.
void CTextureLibrary::describeLater(CTexInfo& entry) {
    if (std::ranges::find(pending_, &entry) == pending_.end()) pending_.push_back(&entry);
    noteLibraryChanged();
}

// The order matters: the files and the name index are found through the entry, so it is erased
// last. An unknown identifier does nothing.
void CTextureLibrary::removeTexture(uint64_t identifier) {
    CTexInfo* entry = find(identifier);
    if (!entry) return;
    // Whoever still holds the proxy gets the placeholder from here on instead of the removed
    // texture.
    if (entry->proxy) entry->proxy->setContent(TexturePtr(&textures_.invalidIdPlaceholder()));
    deleteTextureFiles(*entry);
    std::erase(pending_, entry);
    names_.erase(entry->name);
    entries_.erase(identifier);
    noteLibraryChanged();
}

// Files

void CTextureLibrary::writeFiles(const CTexInfo& entry, const TextureFile& file) {
    IVfs& files = textures_.core().vfs();
    const WText path = u"tex/" + entry.name + u".tex";
    // The .tex is written first, and a failure throws, so the old descriptor is not replaced when
    // there is no new texture to go with it.
    if (!writeFile(files, path, file.content)) throw write_error(("can't write " + platform::toUtf8(path)).c_str());
    // Rather no descriptor than one that would make another file than this.
    const WText descriptor = masterFile(entry.name, u".xml");
    if (!writeDocument(files, descriptor, std::make_unique<xml::CXmlNodeElement>(file.descriptor)))
        files.remove(descriptor.c_str());
}

// Removes the .tex, the descriptor and the description, going by the type that the entry has at
// this moment. The .dds master is left, and so is the .tex path of a video.
void CTextureLibrary::deleteTextureFiles(const CTexInfo& entry) {
    IVfs& files = textures_.core().vfs();
    if (entry.type != TextureType::video) files.remove((u"tex/" + entry.name + u".tex").c_str());
    files.remove(masterFile(entry.name, u".xml").c_str());
    files.remove(masterFile(entry.name, u"#desc.xml").c_str());
}

// A failure is logged here, so callers only need the result.
bool CTextureLibrary::writeMasterDesc(const CTexInfo& entry) {
    const WText path = masterFile(entry.name, u"#desc.xml");
    if (writeDocument(textures_.core().vfs(), path, describeTexture(entry, u"TexInfo"))) return true;
    textures_.core().log("Can't write " + platform::toUtf8(path), LogLevel::error);
    return false;
}

// Masters

void CTextureLibrary::recreateFromMasters() {
    IVfs& files = textures_.core().vfs();
    const ReleasePtr<IVfsFileList> list(files.list(masterFolder, u"*#desc.xml"));
    if (!list) throw std::runtime_error("error getting list of files");
    for (uint32_t i = 0; i < list->count(); ++i) {
        WText name;
        CSafeStringW holder(name);
        list->getName(i, &holder);
        // The listed name already ends in "#desc.xml", hence the empty suffix.
        const WText path = masterFile(name, u"");
        if (const auto root = readDocument(files, path))
            readTextureDecl(*root);
        else
            textures_.core().log((files.exists(path.c_str()) ? "Invalid master texture desc-file: "
                                                             : "Can't open master texture desc-file: ") +
                                     platform::toUtf8(name),
                                 LogLevel::error);
    }
}

// Makes the .tex again from the .dds master and the .xml descriptor, then writes the description.
// It doesn't reload the texture. False comes without a log entry if the identifier is unknown,
// there is no builder or it is a video.
bool CTextureLibrary::rebuildFromMaster(uint64_t identifier) {
    IVfs& files = textures_.core().vfs();
    const CTexInfo* entry = find(identifier);
    if (!entry || !builder_ || entry->type == TextureType::video) return false;
    // Logs the reason and gives false, so that each step below can end with `return fail(...)`.
    const auto fail = [&](const WText& reason) {
        textures_.core().log("Can't make the texture \"" + platform::toUtf8(entry->name + u"\" again: " + reason),
                             LogLevel::error);
        return false;
    };
    const WText descriptorPath = masterFile(entry->name, u".xml"), masterPath = masterFile(entry->name, u".dds");
    const auto descriptor = readDocument(files, descriptorPath);
    if (!descriptor) return fail(u"can't read " + descriptorPath);
    WText source;
    CSafeStringW holder(source);
    // The master is passed on as a native path, not as content, so it must have one outside the
    // virtual file system.
    if (!files.getNativePath(masterPath.c_str(), &holder)) return fail(u"there is no " + masterPath);
    const std::optional<TextureFile> file =
        makeFileFromMaster(*descriptor, source, entry->type == TextureType::animated, *builder_);
    if (!file) return fail(u"it can't be made of " + masterPath + u" as " + descriptorPath + u" says");
    // Only a failed write becomes a logged false; other exceptions reach the caller.
    try {
        writeFiles(*entry, *file);
    } catch (const write_error& error) {
        return fail(errorTextToWide(error));
    }
    return writeMasterDesc(*entry);
}

}  // namespace renderer

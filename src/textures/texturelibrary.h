#pragma once

#include "norvane/host.h"
#include "textures/librarytexture.h"
#include "textures/texturefiles.h"

#include <functional>
#include <map>

namespace renderer {

class CTextureData;
class CTextureDataCube;
class CTextureManager;

// An entry of the library.
class CTexInfo final : public ITextureInfo {
public:
    CTexInfo(CTextureLibrary& library, uint64_t identifier, TextureType type, WText name, WText category)
        : library(library), identifier(identifier), name(std::move(name)), type(type), category(std::move(category)) {}

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void getID(uint64_t* value) override { *value = identifier; }
    uint32_t getType() override { return static_cast<uint32_t>(type); }
    void getCategory(ISafeStringW* value) override { value->assign(category.c_str()); }
    void getFilename(ISafeStringW* value) override { value->assign(name.c_str()); }
    ITexAdditionalInfo* getAdditionalInfo() override;

    CTextureLibrary& library;
    const uint64_t identifier;
    const WText name;  // of its files, without an extension
    TextureType type;
    WText category;
    CTextureLib* proxy = nullptr;  // null while nobody has the texture
    std::weak_ptr<const CTextureData> data;
    std::weak_ptr<const CTextureDataCube> cubeData;
};

// The registry of the game's named textures: which file an identifier stands for, and who shows it at the moment.
class CTextureLibrary final : public ITextureLibrary {
public:
    // Reads "tex/library.xml", or builds it from the masters when there is none. Without a builder, nothing
    // can be rebuilt from its original. `changed` hears of every change. Throws for a library that is
    // there but cannot be read.
    CTextureLibrary(CTextureManager& textures, ITextureBuilder* builder, std::function<void()> changed);
    ~CTextureLibrary() override;

    // The texture, loaded when it is not yet. A file that cannot be read is one that says so. Null for an identifier
    // that nobody registered; with `fallback`, a texture that says so.
    TexturePtr getTexture(uint64_t identifier, bool fallback);
    TexturePtr getTextureByName(std::u16string_view name);  // in any letter case; null when there is none

    // The colours of its largest level, kept for as long as somebody has them. Null for textures of the other kind, and
    // for those that cannot be read.
    std::shared_ptr<const CTextureData> getTextureData(uint64_t identifier);
    std::shared_ptr<const CTextureDataCube> getCubeTextureData(uint64_t identifier);

    CTextureManager& textures() const { return textures_; }
    const TextureLibraryLink& link() const { return link_; }
    void forgetProxy(CTextureLib& proxy);

    // Without descriptions, those that are due stay so.
    bool saveLibrary(bool writeDescriptions);

    // ITextureLibrary
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    bool isModified() override { return modified_; }
    uint64_t findTextureID(const WChar* name) override;
    uint64_t addColor(uint32_t format, ITBImage* image, const WChar* name) override;
    uint64_t addHdrColor(ITBHImage* image, const WChar* name) override;
    uint64_t addAnimated(uint32_t format, ITBImage* frames, const WChar* name, uint32_t framesPerSecond,
                         bool interpolate) override;
    uint64_t addAnimatedHeightMap(float heightScale, ITBImage* frames, const WChar* name, uint32_t framesPerSecond,
                                  bool interpolate) override;
    uint64_t addVideo(const WChar* name) override;
    uint64_t addHeightMap(float heightScale, ITBImage* image, const WChar* name) override;
    uint64_t addNormalMap(ITBImage* image, const WChar* name) override;
    void setCategory(uint64_t identifier, const WChar* category) override;
    void removeTexture(uint64_t identifier) override;
    bool hasTexture(uint64_t identifier) override { return entries_.contains(identifier); }
    ITextureInfo* getTextureInfo(uint64_t identifier) override;
    bool rebuildFromMaster(uint64_t identifier) override;
    ILibTextureEnum* createEnumerator() override;
    void reloadTexture(uint64_t identifier) override;
    bool save() override { return saveLibrary(true); }

private:
    class CTexEnum;

    struct SameFile {
        using is_transparent = void;
        bool operator()(std::u16string_view a, std::u16string_view b) const;
    };

    void load();
    void recreateFromMasters();
    void readTextureDecl(const xml::CXmlNodeElement& element);
    // Null when the identifier or the name is taken.
    CTexInfo* addEntry(uint64_t identifier, TextureType type, const WText& name, const WText& category);
    CTexInfo* find(uint64_t identifier) const;
    CTexInfo* findByName(std::u16string_view name) const;

    TexturePtr getTexture(CTexInfo& entry);
    // Null when it cannot be loaded, or with `placeholder` a texture that says so. A private one is shared with nobody.
    TexturePtr loadTexture(const CTexInfo& entry, bool placeholder, bool isPrivate);
    ComPtr<IDirect3DBaseTexture9> getReadableTexture(const CTexInfo& entry);

    uint64_t add(TextureType type, const WText& name, const std::function<TextureFile()>& makeFile);
    void describeLater(CTexInfo& entry);
    void noteLibraryChanged();

    bool writeMasterDesc(const CTexInfo& entry);
    void writeFiles(const CTexInfo& entry, const TextureFile& file);  // throws write_error
    void deleteTextureFiles(const CTexInfo& entry);

    CTextureManager& textures_;
    ITextureBuilder* builder_;
    std::function<void()> changed_;
    TextureLibraryLink link_;
    std::map<uint64_t, std::unique_ptr<CTexInfo>> entries_;
    std::map<std::u16string_view, CTexInfo*, SameFile> names_;  // the names are those of the entries
    std::vector<CTexInfo*> pending_;                            // their descriptions are to be written
    bool modified_ = false;
    bool tellsOfFailure_ = false;  // that it could not be saved
};

}  // namespace renderer

#pragma once

#include "core/core.h"
#include "textures/movingtextures.h"
#include "textures/proceduraltextures.h"

#include <string_view>
#include <unordered_map>

namespace renderer {

class CTextureAnim;

// Makes all textures that texture objects show. Files below "tex/" are loaded once, however many show them.
class CTextureManager {
public:
    // Throws std::runtime_error for a quality option that is no number, and without a list of procedural textures.
    CTextureManager(Core& core, IXmlReaderNode& configuration);
    ~CTextureManager();
    CTextureManager(const CTextureManager&) = delete;
    CTextureManager& operator=(const CTextureManager&) = delete;

    Core& core() const { return core_; }
    const TextureManagerLink& link() const { return link_; }
    // How many of the largest levels lightmap pages leave out.
    uint32_t lightmapQuality() const { return lightmapQuality_; }

    // Empty, for the caller to fill. Null when the device refuses.
    TexturePtr createTexture(uint32_t width, uint32_t height, uint32_t levels, D3DFORMAT format);
    TexturePtr createDynamicTexture(uint32_t width, uint32_t height);

    // From the bytes of an image file; flat or cube. Null when it cannot be read.
    ComPtr<IDirect3DBaseTexture9> createTextureFromMemory(const void* data, uint32_t size);

    // From a file below "tex/". Null when it is missing or cannot be read. A private one is shared with nobody.
    TexturePtr loadTextureFile(const WText& name, bool isPrivate);
    // Reads the file again; all who show it show the new content. A file that cannot be read changes nothing.
    void reloadTexture(const WText& name);

    // By its name in "tex/procedural.xml", made now if nobody asked before. Null for a name that is not there.
    TexturePtr getProceduralTexture(std::string_view name);

    // The same for a file of frames.
    TexturePtr loadAnimatedTexture(const WText& name, bool isPrivate);
    // Of the host's videos. One that cannot be opened is black.
    TexturePtr createVideoTexture(const WText& streamName);
    // Until these are set, textures that move stand still.
    void setMovingTools(MovingTextureTools tools) { movingTools_ = std::move(tools); }
    const MovingTextureTools& movingTools() const { return movingTools_; }

    // Stand-ins that say what is wrong.
    CTextureGeneric& textureNotFoundPlaceholder() { return *notFound_; }
    CTextureGeneric& invalidIdPlaceholder() { return *invalidId_; }
    // For a texture of that kind which is bound as the other.
    CTextureGeneric& getKindMismatchPlaceholder(TextureKind own) { return *kindMismatch_[static_cast<size_t>(own)]; }

    // Bytes of textures from files, of computed ones, and of those that were made for others to fill.
    uint32_t loadedTextureBytes() const { return loadedBytes_; }
    uint32_t proceduralTextureBytes() const { return proceduralBytes_; }
    uint32_t createdTextureBytes() const { return createdBytes_; }

    // Called by textures that end.
    void removeTexture(CTexture& texture);
    void removeTexture(CTextureAnim& texture);
    void forgetCreatedBytes(uint32_t bytes) { createdBytes_ -= bytes; }

private:
    ComPtr<CTextureGeneric> createGenericTexture(const char* title, D3DCOLOR ground);
    ComPtr<IDirect3DBaseTexture9> readTextureFile(const WText& name);
    template <typename Memory>
    ComPtr<IDirect3DBaseTexture9> createFromImage(const Memory& memory, const void* data, uint32_t size);
    template <typename Texture>
    void forget(std::unordered_map<WText, Texture*>& textures, Texture& texture);
    TexturePtr createRaw(CreationSite site, const TextureForm& form);

    Core& core_;
    TextureManagerLink link_;
    uint32_t textureQuality_;
    uint32_t lightmapQuality_;
    std::unordered_map<WText, CTexture*> shared_;
    std::unordered_map<WText, CTextureAnim*> animated_;
    MovingTextureTools movingTools_;
    ProceduralTextures procedural_;
    ComPtr<CTextureGeneric> notFound_, invalidId_, kindMismatch_[2];
    uint32_t loadedBytes_ = 0, proceduralBytes_ = 0, createdBytes_ = 0;
};

}  // namespace renderer

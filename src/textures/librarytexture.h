#pragma once

#include "textures/texture.h"

#include <vector>

namespace renderer {

class CTextureLibrary;

// How library objects reach their library. Hosts may hold them longer than the renderer lives; the library is then
// null.
using TextureLibraryLink = std::shared_ptr<CTextureLibrary*>;

// What the library hands out for an identifier. It stays the same when the texture behind it is loaded again, replaced
// or removed, and whoever has it bound shows the new one.
class CTextureLib final : public CTextureBase {
public:
    CTextureLib(TextureLibraryLink library, uint64_t identifier, TexturePtr content)
        : library_(std::move(library)), identifier_(identifier), content_(std::move(content)) {}

    CTextureBase& content() const { return *content_; }
    void setContent(TexturePtr content);

    uint64_t getLibraryID() override { return identifier_; }
    TextureSourcePtr createInstance() override;
    ComPtr<IDirect3DBaseTexture9> getBaseTexture() override { return content_->getBaseTexture(); }
    uint32_t getMemorySize() override { return content_->getMemorySize(); }

private:
    class CInstance;

    bool onLastRelease() override;

    TextureLibraryLink library_;
    uint64_t identifier_;
    TexturePtr content_;
    std::vector<CInstance*> instances_;
};

}  // namespace renderer

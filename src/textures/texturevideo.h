#pragma once

#include "textures/texture.h"

namespace renderer {

// A video of the host. Everybody who binds it opens it anew, and sees it from its beginning.
class CTextureVideo final : public CTextureBase {
public:
    CTextureVideo(CTextureManager& manager, WText streamName);

    TextureSourcePtr createInstance() override;
    ComPtr<IDirect3DBaseTexture9> getBaseTexture() override;  // plain black
    uint32_t getMemorySize() override { return 0; }

private:
    class CInstance;

    TextureManagerLink manager_;
    WText streamName_;
};

}  // namespace renderer

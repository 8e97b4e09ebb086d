#pragma once

#include "textures/renderimages.h"

#include <vector>

namespace renderer {

// Frames that follow each other at a fixed rate, from a file of the texture library. Everybody who binds it has a clock
// of his own.
class CTextureAnim final : public CTextureBase {
public:
    // `content` is that of the file. Throws read_error for what is no animation. Without a name it is private to
    // whoever asked for it.
    CTextureAnim(CTextureManager& manager, std::string_view content, WText name);

    const WText& name() const { return name_; }
    // Shows the new content to all who have it bound. What throws changes nothing.
    void load(std::string_view content);

    TextureSourcePtr createInstance() override;
    ComPtr<IDirect3DBaseTexture9> getBaseTexture() override { return content_.frames[0].texture; }
    uint32_t getMemorySize() override { return content_.memorySize; }

private:
    class CInstance;
    class CInstanceInterpolated;

    struct Frame {
        ComPtr<IDirect3DBaseTexture9> texture;  // null for a picture that cannot be read
        TextureKind kind;
        ComPtr<CRImageRef> image;  // a flat texture, to blend it
    };
    struct Content {
        std::vector<Frame> frames;  // never empty
        uint32_t period = 0;        // how long each is shown, in nanoseconds; never 0
        bool interpolate = false;
        uint32_t width = 0, height = 0;  // of the largest frame
        uint32_t memorySize = 0;
    };

    Content read(std::string_view file) const;
    bool onLastRelease() override;

    TextureManagerLink manager_;
    WText name_;
    Content content_;
};

}  // namespace renderer

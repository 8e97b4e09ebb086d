#pragma once

#include "core/surface.h"
#include "norvane/image.h"
#include "textures/renderimage.h"
#include "textures/texture.h"

namespace renderer {

// The pictures that hosts hold. Each is a texture at the same time, so that materials can show it: the host and they
// share its references. The first one belongs to whoever made it.
template <typename Interface>
class CRImageBase : public Interface, public CRImageImpl, public CTextureBase {
public:
    explicit CRImageBase(CTextureManager& manager);

    void* query(uint32_t wanted) override;
    void release() override { Release(); }
    void addRef() override { AddRef(); }
    void getSize(uint32_t* width, uint32_t* height) override;  // zeros without a texture
    bool hasAlpha() override;
    void update(uint32_t) override {}
    void readAlpha(uint8_t* alpha, const Rect* area) override;
    void prepare() override {}
    CTextureBase& getTextureBase() override { return *this; }

    TextureSourcePtr createInstance() override;
    ComPtr<IDirect3DBaseTexture9> getBaseTexture() override;
    uint32_t getMemorySize() override;

private:
    // What materials bind. It lives in the picture and is the same for all.
    class CInstance final : public ITextureSource {
    public:
        explicit CInstance(CRImageBase& image) : image_(image) {}

        void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
        void prepare(TextureKind kind) override;
        IDirect3DBaseTexture9* getD3DTexture(TextureKind kind) override;
        CTextureBase* getTextureObject() override { return &image_; }
        void release() override { image_.Release(); }

    private:
        CRImageBase& image_;
    };

    D3DSURFACE_DESC describe();

    TextureManagerLink manager_;
    CInstance source_{*this};
};

// Shows a texture of the library or from a file.
class CRImage final : public CRImageBase<IImage> {
public:
    CRImage(CTextureManager& manager, TexturePtr texture)
        : CRImageBase(manager), texture_(std::move(texture)), source_(texture_->createInstance()) {}

    void update(uint32_t nanoseconds) override { source_->advance(nanoseconds); }
    void prepare() override { source_->prepare(TextureKind::flat); }
    ComPtr<IDirect3DTexture9> getD3DTexture() override;
    uint64_t getLibraryID() override { return texture_->getLibraryID(); }  // materials are saved with it

private:
    TexturePtr texture_;
    TextureSourcePtr source_;
};

// Around a texture that somebody else made.
class CRImageRef final : public CRImageBase<IImage> {
public:
    CRImageRef(CTextureManager& manager, ComPtr<IDirect3DTexture9> texture)
        : CRImageBase(manager), texture_(std::move(texture)) {}

    ComPtr<IDirect3DTexture9> getD3DTexture() override { return texture_; }

private:
    ComPtr<IDirect3DTexture9> texture_;
};

class CRImageCustom final : public CRImageBase<IImageCustom> {
public:
    // Without a texture when the device refuses one.
    CRImageCustom(CTextureManager& manager, uint32_t width, uint32_t height, bool alpha);

    void* query(uint32_t wanted) override;
    ComPtr<IDirect3DTexture9> getD3DTexture() override { return texture_; }
    void* lock(uint32_t* pitch) override;  // null when there is nothing to write to
    void unlock() override;

private:
    ComPtr<IDirect3DTexture9> texture_;
};

class CRImageRT final : public CRImageBase<IImageRT>, public IDiscardable {
public:
    // Without a texture when the device refuses one. A lost device brings it when it is restored.
    CRImageRT(CTextureManager& manager, uint32_t width, uint32_t height, bool alpha);

    void* query(uint32_t wanted) override;
    ComPtr<IDirect3DTexture9> getD3DTexture() override { return texture_; }
    ITargetSurface* getTargetSurface() override { return texture_ ? target_.get() : nullptr; }
    bool isContentLost() override { return contentLost_; }
    void clearContentLost() override { contentLost_ &= !texture_; }
    void ensureDepth() override;

    void discard() override;
    void restore() override;

private:
    ComPtr<IDirect3DTexture9> createContent(CreationSite site);
    void updateTarget();
    ComPtr<IDirect3DSurface9> createDepth(CreationSite site);

    RendererDevice& device_;
    uint32_t width_, height_;
    bool alpha_;
    bool hasDepth_ = false;
    ComPtr<IDirect3DTexture9> texture_;
    // The same for good: hosts may be in the middle of drawing into it when the device is lost.
    const ReleasePtr<CTargetSurface> target_;
    bool contentLost_;
    DiscardableRegistration registration_;
};

// Binds nothing, in tables where others have a texture.
class CEmptySource final : public ITextureSource {
public:
    static CEmptySource& instance();

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void prepare(TextureKind) override {}
    IDirect3DBaseTexture9* getD3DTexture(TextureKind) override { return nullptr; }
    CTextureBase* getTextureObject() override { return nullptr; }
    void release() override {}
};

}  // namespace renderer

/*
 * Shows the host's videos as flat textures. Every createInstance() opens a stream of its own, so
 * two who show the same video do not disturb each other. advance() only notes that a new frame is
 * there; prepare() lets the host write it into an upload texture and draws that through the
 * conversion composer into a render target, which getD3DTexture() hands out. discard() and
 * restore() drop and remake the textures, for a lost device as for a stream that changes its size.
 * Without a manager the instances do nothing and return null.
 */
#include "textures/texturevideo.h"

#include "textures/movingtextures.h"
#include "textures/renderimages.h"
#include "textures/texturemanager.h"

namespace renderer {

// One showing. The host writes each frame into one texture; its colours are computed into another, which has smaller
// levels too.
class CTextureVideo::CInstance final : public ITextureSource, public IDiscardable {
public:
    // registration_ is declared last, so it is made after all that discard() and restore() touch,
    // and goes before any of it is destroyed.
    CInstance(CTextureVideo& texture, CTextureManager& manager)
        : texture_(&texture),
          device_(manager.core()),
          stream_(openStream(manager, texture.streamName_)),
          registration_(device_, this) {
        // The first textures are made the same way as those after a lost device.
        restore();
    }

    void* query(uint32_t wanted) override {
        // The cast to the base has to happen before the pointer becomes void*: the two bases lie
        // at different addresses within the object, and nobody can adjust the pointer later.
        if (wanted == ITextureSource::id) return static_cast<ITextureSource*>(this);
        return wanted == IDiscardable::id ? static_cast<IDiscardable*>(this) : nullptr;
    }
    void prepare(TextureKind kind) override;
    IDirect3DBaseTexture9* getD3DTexture(TextureKind kind) override;
    CTextureBase* getTextureObject() override { return texture_.get(); }
    void release() override { delete this; }
    void advance(uint32_t nanoseconds) override {
        // The flag is set here and never cleared, so three new frames between two calls of
        // prepare() cost one copy, that of the latest.
        if (stream_ && stream_->advance(nanoseconds)) dirty_ = true;
    }

    void discard() override {
        // frame_ refers to the texture of upload_ too, so both must go before it is freed. A
        // texture in D3DPOOL_DEFAULT that is still held, as target_ would be, makes a reset of the
        // device fail.
        frame_.reset();
        upload_.reset();
        target_.reset();
    }
    void restore() override;

private:
    static ReleasePtr<IVideoStream> openStream(const CTextureManager& manager, const WText& name) {
        // A host that offers no IVideoHandler gives a null stream, the same as a video that cannot
        // be opened.
        auto* videos = queryInterface<IVideoHandler>(manager.core().getHandler());
        return ReleasePtr<IVideoStream>(videos ? videos->openStream(name.c_str()) : nullptr);
    }
    // Read through the link at each call and not kept, because the manager can be gone while an
    // instance still lives.
    CTextureManager* manager() const { return *texture_->manager_; }
    bool copyFrame();

    const ComPtr<CTextureVideo> texture_;
    RendererDevice& device_;
    const ReleasePtr<IVideoStream> stream_;
    TexturePtr upload_;         // as the host writes it
    ComPtr<CRImageRef> frame_;  // the same, to draw it
    ComPtr<IDirect3DTexture9> target_;
    uint32_t width_ = 0, height_ = 0;  // of these textures
    // True from the start, so that the first prepare() draws even if advance() was never called.
    bool dirty_ = true;
    DiscardableRegistration registration_;
};

void CTextureVideo::CInstance::restore() {
    if (!stream_ || !manager()) return;
    width_ = stream_->getWidth();
    height_ = stream_->getHeight();
    upload_ = manager()->createDynamicTexture(width_, height_);
    // Without an upload texture frame_ stays null, and prepare() stops before it copies.
    if (upload_) {
        ComPtr<IDirect3DTexture9> texture(static_cast<IDirect3DTexture9*>(upload_->getBaseTexture().get()));
        frame_ = ComPtr(new CRImageRef(*manager(), std::move(texture)));
    }
    // Zero levels asks for the whole chain, and D3DUSAGE_AUTOGENMIPMAP has the smaller levels
    // filled from the largest one that is drawn.
    device_.createTexture(RendererDevice::Recovery::retry, {"texturevideo", 100},
                          {.width = width_,
                           .height = height_,
                           .format = D3DFMT_X8R8G8B8,
                           .usage = D3DUSAGE_RENDERTARGET | D3DUSAGE_AUTOGENMIPMAP,
                           .pool = D3DPOOL_DEFAULT,
                           .levels = 0},
                          target_);
    // The new target has no picture yet, so the present frame is needed again even if the stream
    // has not moved.
    dirty_ = true;
}

bool CTextureVideo::CInstance::copyFrame() {
    const ComPtr<IDirect3DTexture9> texture = frame_->getD3DTexture();
    D3DLOCKED_RECT locked;
    // D3DLOCK_DISCARD lets the driver hand out fresh memory instead of waiting for a draw that
    // still reads the last frame. The old content is lost, so the host has to write the whole
    // picture.
    if (FAILED(texture->LockRect(0, &locked, nullptr, D3DLOCK_DISCARD))) return false;
    // The pitch goes along because rows in locked memory can be longer than the picture is wide.
    stream_->copyFrame(locked.pBits, static_cast<uint32_t>(locked.Pitch));
    texture->UnlockRect(0);
    return true;
}

void CTextureVideo::CInstance::prepare(TextureKind kind) {
    if (!manager()) return;
    // A video is always flat. Bound as another kind, the placeholder takes over here and in
    // getD3DTexture() alike, so what is prepared is also what is shown.
    if (kind != TextureKind::flat) return manager()->getKindMismatchPlaceholder(TextureKind::flat).prepare(kind);
    IImageComposer* conversion = manager()->movingTools().videoConversion.get();
    // Without the conversion dirty_ stays set, so the waiting frame is drawn as soon as the tools
    // are there.
    if (!stream_ || !dirty_ || !conversion) return;
    // The host writes frames of the stream's present size, whatever it was when the textures were made.
    if (stream_->getWidth() != width_ || stream_->getHeight() != height_) {
        discard();
        restore();
    }
    // A failed lock also leaves dirty_ set, and the next prepare() tries again.
    if (!frame_ || !target_ || !copyFrame()) return;
    const IC_IMAGE images[] = {{frame_.get()}};
    composeInto(device_, *target_, *conversion, {.images = images});
    dirty_ = false;
}

IDirect3DBaseTexture9* CTextureVideo::CInstance::getD3DTexture(TextureKind kind) {
    if (!manager()) return nullptr;
    if (kind != TextureKind::flat) return manager()->getKindMismatchPlaceholder(TextureKind::flat).getD3DTexture(kind);
    // Black is for a video that did not open. One with a stream but no target, as between
    // discard() and restore(), gives null.
    return stream_ ? target_.get() : manager()->movingTools().black;
}

CTextureVideo::CTextureVideo(CTextureManager& manager, WText streamName)
    : manager_(manager.link()), streamName_(std::move(streamName)) {}

TextureSourcePtr CTextureVideo::createInstance() {
    if (!*manager_) return TextureSourcePtr(&CEmptySource::instance());
    return TextureSourcePtr(new CInstance(*this, **manager_));
}

ComPtr<IDirect3DBaseTexture9> CTextureVideo::getBaseTexture() {
    return ComPtr<IDirect3DBaseTexture9>(*manager_ ? (*manager_)->movingTools().black : nullptr);
}

}  // namespace renderer

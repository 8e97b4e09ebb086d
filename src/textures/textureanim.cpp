/*
 * Plays a file of frames as a texture, with one shared CTextureAnim for the frames and a separate
 * instance with its own clock for each user. The file is read into a Content, which load replaces
 * as a whole; instances look it up anew, so a reload shows in those already bound. Calls to
 * advance move the clock, prepare gets the picture ready and getD3DTexture hands it out. An
 * interpolating instance renders its blend into a target of its own, which discard gives up and
 * restore makes again.
 */
#include "textures/textureanim.h"

#include "textures/movingtextures.h"
#include "textures/texelinfo.h"
#include "textures/texturefiles.h"
#include "textures/texturemanager.h"

#include <algorithm>

namespace renderer {

// Shows one frame after the other.
class CTextureAnim::CInstance : public ITextureSource {
public:
    explicit CInstance(CTextureAnim& texture) : texture_(&texture), timeLeft_(texture.content_.period) {}

    void* query(uint32_t wanted) override {
        return wanted == ITextureSource::id ? static_cast<ITextureSource*>(this) : nullptr;
    }
    void prepare(TextureKind kind) override {
        if (kind != frame().kind && manager()) manager()->getKindMismatchPlaceholder(frame().kind).prepare(kind);
    }
    IDirect3DBaseTexture9* getD3DTexture(TextureKind kind) override {
        if (kind == frame().kind) return frame().texture.get();
        return manager() ? manager()->getKindMismatchPlaceholder(frame().kind).getD3DTexture(kind) : nullptr;
    }
    CTextureBase* getTextureObject() override { return texture_.get(); }
    void release() override { delete this; }

    // A frame lasts until more than its period has gone.
    void advance(uint32_t nanoseconds) override {
        if (nanoseconds <= timeLeft_) {
            timeLeft_ -= nanoseconds;
            return;
        }
        // The nanosecond that leaves the old frame already counts towards the new one, hence both
        // subtractions of 1. With a period of 100 and 30 left, a step of 31 gives beyond = 0: one
        // frame on, 99 left. A step of 250 gives beyond = 219: 1 + 2 frames on, 99 - 19 = 80 left.
        const uint32_t period = content().period, beyond = nanoseconds - timeLeft_ - 1;
        // The sum is taken in 64 bits so that it can't wrap before the modulo.
        frame_ = static_cast<uint32_t>((uint64_t{frame_} + 1 + beyond / period) % content().frames.size());
        timeLeft_ = period - 1 - beyond % period;
    }

protected:
    const Content& content() const { return texture_->content_; }
    // The one that is shown, or one that follows it. After a reload there may be fewer than before.
    const Frame& frame(uint32_t following = 0) const {
        return content().frames[(frame_ + following) % content().frames.size()];
    }
    // How much of the frame's time has gone, from 0 to 1.
    float progress() const { return 1 - static_cast<float>(timeLeft_) / static_cast<float>(content().period); }
    CTextureManager* manager() const { return *texture_->manager_; }

private:
    // Keeps the shared texture alive for as long as the instance exists.
    const ComPtr<CTextureAnim> texture_;
    uint32_t frame_ = 0;
    uint32_t timeLeft_;
};

// Blends each frame into the next, in a picture of its own.
class CTextureAnim::CInstanceInterpolated final : public CInstance, public IDiscardable {
public:
    // Needs a living manager, which createInstance has tested.
    explicit CInstanceInterpolated(CTextureAnim& texture)
        : CInstance(texture), device_(manager()->core()), registration_(device_, this) {
        restore();
    }

    void* query(uint32_t wanted) override {
        return wanted == IDiscardable::id ? static_cast<IDiscardable*>(this) : CInstance::query(wanted);
    }
    void prepare(TextureKind kind) override;
    IDirect3DBaseTexture9* getD3DTexture(TextureKind kind) override {
        if (kind == TextureKind::flat) return target_.get();
        return manager() ? manager()->getKindMismatchPlaceholder(TextureKind::flat).getD3DTexture(kind) : nullptr;
    }
    void advance(uint32_t nanoseconds) override {
        constexpr uint32_t shortest = 5000;  // that is worth a new picture
        // sinceBlend_ never exceeds shortest, so the subtraction can't wrap. At 3000, a step of
        // 2000 only adds up to 5000, while 2001 asks for a new blend and starts again from 0.
        if (nanoseconds > shortest - sinceBlend_) {
            sinceBlend_ = 0;
            dirty_ = true;
        } else {
            sinceBlend_ += nanoseconds;
        }
        CInstance::advance(nanoseconds);
    }

    // Direct3D can't reset a device while textures of the default pool exist, so the target has to
    // go first.
    void discard() override { target_.reset(); }
    void restore() override;

private:
    RendererDevice& device_;
    ComPtr<IDirect3DTexture9> target_;
    uint32_t sinceBlend_ = 0;  // nanoseconds
    bool dirty_ = true;
    DiscardableRegistration registration_;
};

void CTextureAnim::CInstanceInterpolated::restore() {
    device_.createTexture(RendererDevice::Recovery::retry, {"textureanim", 200},
                          {content().width, content().height, D3DFMT_A8R8G8B8, D3DUSAGE_RENDERTARGET, D3DPOOL_DEFAULT},
                          target_);
    // A new target holds no blend yet.
    dirty_ = true;
}

void CTextureAnim::CInstanceInterpolated::prepare(TextureKind kind) {
    if (!manager()) return;
    if (kind != TextureKind::flat) return manager()->getKindMismatchPlaceholder(TextureKind::flat).prepare(kind);
    IImageComposer* blend = manager()->movingTools().frameBlend.get();
    // dirty_ stays set when something is missing, so that a later call can make up for the blend.
    // Cube frames and unreadable ones have no image.
    if (!dirty_ || !target_ || !blend || !frame(0).image || !frame(1).image) return;
    dirty_ = false;
    const float share = progress();
    const IC_IMAGE images[] = {{frame(0).image.get()}, {frame(1).image.get()}};
    composeInto(device_, *target_, *blend, {.floats = &share, .images = images});
}

// read uses manager_, so that member must be declared, and thereby initialised, before content_.
CTextureAnim::CTextureAnim(CTextureManager& manager, std::string_view content, WText name)
    : manager_(manager.link()), name_(std::move(name)), content_(read(content)) {}

void CTextureAnim::load(std::string_view content) {
    // A throw inside read comes before the assignment, so the old frames stay in place.
    content_ = read(content);
}

CTextureAnim::Content CTextureAnim::read(std::string_view bytes) const {
    const AnimatedFile file = readAnimatedFile(bytes);
    Content content;
    // At 25 frames per second: 1000 / 25 = 40 ms, times 1'000'000 = 40000000 ns.
    content.period = static_cast<uint32_t>(1000.0 / file.framesPerSecond * 1'000'000);
    content.interpolate = file.interpolate;
    for (const std::string_view picture : file.frames) {
        Frame frame;
        frame.texture = (*manager_)->createTextureFromMemory(picture.data(), static_cast<uint32_t>(picture.size()));
        frame.kind = isCubeTexture(frame.texture.get()) ? TextureKind::cube : TextureKind::flat;
        content.memorySize += getTextureMemorySize(frame.texture.get());
        if (frame.texture && frame.kind == TextureKind::flat) {
            auto& texture = static_cast<IDirect3DTexture9&>(*frame.texture);
            D3DSURFACE_DESC desc;
            texture.GetLevelDesc(0, &desc);
            content.width = std::max(content.width, desc.Width);
            content.height = std::max(content.height, desc.Height);
            frame.image = ComPtr(new CRImageRef(**manager_, ComPtr<IDirect3DTexture9>(&texture)));
        }
        // An unreadable picture keeps its place as a flat frame without a texture, so the timing
        // of the others holds.
        content.frames.push_back(std::move(frame));
    }
    return content;
}

TextureSourcePtr CTextureAnim::createInstance() {
    if (content_.interpolate && *manager_) return TextureSourcePtr(new CInstanceInterpolated(*this));
    return TextureSourcePtr(new CInstance(*this));
}

bool CTextureAnim::onLastRelease() {
    if (*manager_) (*manager_)->removeTexture(*this);
    return true;
}

}  // namespace renderer

#pragma once

#include "core/rendererdevice.h"
#include "effects/renderchunks.h"

#include <comptr.h>
#include <array>
#include <memory>
#include <vector>

namespace renderer {

class Core;
struct DBEffectData;

// What the device is set to for a group of draws. Drawing goes from near to far and still changes as little as
// possible: shaders first, then textures, then states.
struct RenderKeyDesc {
    ComPtr<IDirect3DVertexShader9> vertexShader;
    ComPtr<IDirect3DPixelShader9> pixelShader;
    std::array<ComPtr<IDirect3DBaseTexture9>, 4> textures = {};  // of the first stages
    std::shared_ptr<const DBEffectData> states = nullptr;        // applied before, unset after
};

// Keys that are equal are one object. Code that draws something in every frame makes its key once and keeps it.
class RenderKey;
using RenderKeyPtr = std::shared_ptr<const RenderKey>;

class RenderKeys final : IDiscardable {
public:
    using Textures = std::array<IDirect3DBaseTexture9*, 4>;

    explicit RenderKeys(RendererDevice& device);

    RenderKeyPtr get(const RenderKeyDesc& desc);
    // Makes `key` one of these textures. As a rule it is that already, so this can be asked for each draw.
    void setTextures(RenderKeyPtr& key, const Textures& textures);

private:
    friend RenderKey;
    struct Tables;

    void* query(uint32_t wanted) override { return wanted == id ? static_cast<IDiscardable*>(this) : nullptr; }
    // A key keeps what it names, but the device cannot be reset while there are textures of targets.
    void discard() override;
    void restore() override {}

    std::shared_ptr<Tables> tables_;  // keys may outlive this object
    DiscardableRegistration registration_;
};

// The chunks of one pass. It stays with its view from frame to frame and then takes no more memory.
class CRenderQueueSimple {
public:
    explicit CRenderQueueSimple(Core& core);
    CRenderQueueSimple(CRenderQueueSimple&&) noexcept;
    ~CRenderQueueSimple();

    // Everything is borrowed until the queue is cleared. The position, in the world, is what counts for the distance.
    void addItem(const RenderKeyPtr& key, const CVector3& position, IRenderChunkView& chunk,
                 IRenderNormalCallback& callback, const void* data = nullptr);
    bool isEmpty() const;
    // May be repeated, for another eye too. The statistics may be null.
    void render(CViewRenderInfo& view, SCENE_RENDER_STAT* statistics);
    void clear();

private:
    struct State;
    std::unique_ptr<State> state_;
};

// With a second queue for what is tested by its alpha.
class CRenderQueueSimple2 {
public:
    explicit CRenderQueueSimple2(Core& core) : core_(core), main_(core), alphaTested_(core) {}

    CRenderQueueSimple& main() { return main_; }
    CRenderQueueSimple& alphaTested() { return alphaTested_; }
    void render(CViewRenderInfo& view, SCENE_RENDER_STAT* statistics);
    void clear();

private:
    Core& core_;
    CRenderQueueSimple main_, alphaTested_;
};

}  // namespace renderer

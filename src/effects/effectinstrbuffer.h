#pragma once

#include "effects/passes/materialpasses.h"

namespace renderer {

// Draws what bends the picture behind it.
class CEffectCustomInstRBuffer final : private IRenderNormalCallback {
public:
    explicit CEffectCustomInstRBuffer(const DrawnMaterial& drawn) : drawn_(drawn) {}
    CEffectCustomInstRBuffer(const CEffectCustomInstRBuffer&) = delete;
    CEffectCustomInstRBuffer& operator=(const CEffectCustomInstRBuffer&) = delete;

    void submit(const CObb3D& box, IMaterialRenderChunkView& chunk, float opacity, CRenderQueueSimple& queue);
    void forgetPasses() { isFound_ = false; }

private:
    // For what fades.
    void draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void*, SCENE_RENDER_STAT*) override;

    const DrawnMaterial& drawn_;
    std::optional<CEffectPass> pass_;  // none when it cannot be made
    bool isFound_ = false;             // that was tried
    float opacity_ = 1;
};

}  // namespace renderer

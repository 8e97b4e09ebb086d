#pragma once

#include "effects/passes/materialpasses.h"

namespace renderer {

// Draws what bends the picture behind it.
class CEffectCustomInstRBuffer final {
public:
    explicit CEffectCustomInstRBuffer(const DrawnMaterial& drawn) : drawn_(drawn) {}
    CEffectCustomInstRBuffer(const CEffectCustomInstRBuffer&) = delete;
    CEffectCustomInstRBuffer& operator=(const CEffectCustomInstRBuffer&) = delete;

    void submit(const CObb3D& box, IMaterialRenderChunkView& chunk, CRenderQueueSimple& queue);
    void forgetPasses() { isFound_ = false; }

private:
    const DrawnMaterial& drawn_;
    std::optional<CEffectPass> pass_;  // none when it cannot be made
    bool isFound_ = false;             // that was tried
};

}  // namespace renderer

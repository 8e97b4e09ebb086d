#pragma once

#include "effects/passes/surfacepasses.h"

namespace renderer {

// Draws surfaces that one can see through, from the farthest face to the nearest.
class CEffectCustomInstBlend final : private IRenderSortedCallback {
public:
    explicit CEffectCustomInstBlend(const DrawnMaterial& drawn) : drawn_(drawn) {}
    CEffectCustomInstBlend(const CEffectCustomInstBlend&) = delete;
    CEffectCustomInstBlend& operator=(const CEffectCustomInstBlend&) = delete;

    void submit(const CViewRenderInfo& view, const CObb3D& box, IMaterialRenderChunkView& chunk,
                CScenePassQueue& queue);
    void forgetPasses() { passes_.clear(); }

private:
    void enumFaces(IRenderChunkView& chunk, IFacesCallback& callback) override;
    void draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void* passes, uint32_t firstIndex,
              uint32_t triangleCount) override;

    const DrawnMaterial& drawn_;
    KeptPasses passes_;
};

}  // namespace renderer

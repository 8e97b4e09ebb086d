/*
 * Puts surfaces that one can see through into the sorted list and draws them when the list calls
 * back. Each entry names one of two items, which settles whether shadows are told apart by pixel,
 * and points at passes kept here. This object and those passes must therefore last from submission
 * until drawing.
 */
#pragma once

#include "effects/passes/surfacepasses.h"

namespace renderer {

// Draws surfaces that one can see through, from the farthest face to the nearest.
class CEffectCustomInstBlend final {
public:
    explicit CEffectCustomInstBlend(const DrawnMaterial& drawn) : drawn_(drawn) {}
    // Copied items would still refer to the first object and draw with its passes and box.
    CEffectCustomInstBlend(const CEffectCustomInstBlend&) = delete;
    CEffectCustomInstBlend& operator=(const CEffectCustomInstBlend&) = delete;

    void submit(const CViewRenderInfo& view, const CObb3D& box, IMaterialRenderChunkView& chunk,
                CScenePassQueue& queue);
    void forgetPasses() { passes_.clear(); }

private:
    // What is drawn at once.
    struct Faces {
        IMaterialRenderChunkView& chunk;
        CViewRenderInfo& view;
        const MaterialPasses& passes;
        uint32_t firstIndex, triangleCount;
    };
    // What the sorted list calls back, for items of one kind.
    template <void (CEffectCustomInstBlend::*drawItem)(const Faces&)>
    struct Item final : IRenderSortedCallback {
        explicit Item(CEffectCustomInstBlend& instance) : instance(instance) {}
        void enumFaces(IRenderChunkView& chunk, IFacesCallback& callback) override {
            if (IRenderChunkSorted* const faces = instance.drawn_.object.getSortedChunk())
                faces->enumFaces(static_cast<IMaterialRenderChunkView&>(chunk), callback);
        }
        // The untyped pointer is the one that submit gave to the list. It has to be a
        // MaterialPasses, so nothing else may be submitted with these items.
        void draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void* passes, uint32_t firstIndex,
                  uint32_t triangleCount) override {
            (instance.*drawItem)({static_cast<IMaterialRenderChunkView&>(chunk), view,
                                  *static_cast<const MaterialPasses*>(passes), firstIndex, triangleCount});
        }
        CEffectCustomInstBlend& instance;
    };
    void drawLit(const Faces& faces);
    void drawAmongShadows(const Faces& faces);
    void markWhatStandsFree(const Faces& faces);
    void drawPasses(const Faces& faces, IDirect3DBaseTexture9* shadows);
    void drawFaces(const Faces& faces);

    const DrawnMaterial& drawn_;
    KeptPasses passes_;
    // markWhatStandsFree works out from it how far a decal may lie above the ground.
    CObb3D box_;  // of what was submitted last
    Item<&CEffectCustomInstBlend::drawLit> lit_{*this};
    Item<&CEffectCustomInstBlend::drawAmongShadows> amongShadows_{*this};
};

}  // namespace renderer

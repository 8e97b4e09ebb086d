/*
 * Declares the link between one drawn material and the queues that draw it. Colour, alpha and
 * depths are submitted as items, and a queue later calls back either a pass or one of the Item
 * members, which leads to the matching private method. The methods for shadows take no queue and
 * draw before they return.
 */
#pragma once

#include "effects/drawnmaterial.h"
#include "effects/passes/surfacepasses.h"

namespace renderer {

// Draws surfaces that one cannot see through: their picture, their depth, their part in fogs and in shadows.
class CEffectCustomInstNormal final {
public:
    explicit CEffectCustomInstNormal(const DrawnMaterial& drawn) : drawn_(drawn) {}
    // The Item members refer to the instance they were made in, so those of a copy would still
    // draw the original.
    CEffectCustomInstNormal(const CEffectCustomInstNormal&) = delete;
    CEffectCustomInstNormal& operator=(const CEffectCustomInstNormal&) = delete;

    void submit(const CViewRenderInfo& view, const CObb3D& box, IMaterialRenderChunkView& chunk,
                CScenePassQueue& queue);
    void submitAlphaOnly(const CViewRenderInfo& view, const CObb3D& box, IMaterialRenderChunkView& chunk,
                         CScenePassQueue& queue);
    void submitDepth(const CViewRenderInfo& view, const CObb3D& box, IMaterialRenderChunkView& chunk,
                     CRenderQueueSimple2& queue);
    void submitFogDepth(const FogVolume& fog, const CObb3D& box, IMaterialRenderChunkView& chunk,
                        CRenderQueueSimple& queue);
    void submitShadowDepth(CViewRenderInfo& view, const ShadowMapRecord& map, const CMatrix& world);
    void submitSecondDepth(CViewRenderInfo& view, const ShadowMapRecord& map, const CMatrix& world);
    void submitShadowReceiver(CViewRenderInfo& view, IMaterialRenderChunkView& chunk, CShadowReceiverGroup& shadows,
                              bool adds);

    // Leaves alphaPasses_ as they are: they are requested without fog and have no pass for point
    // lights.
    void forgetLitPasses() { passes_.clear(); }
    void forgetPasses();

private:
    // What queues call back, for items of one kind.
    template <void (CEffectCustomInstNormal::*drawItem)(IMaterialRenderChunkView&, CViewRenderInfo&, const void*)>
    struct Item final : IRenderNormalCallback {
        explicit Item(CEffectCustomInstNormal& instance) : instance(instance) {}
        // The cast holds because the submit methods queue these items with material chunks only.
        // What data points to depends on the method: a pass, a fog or nothing.
        void draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void* data, SCENE_RENDER_STAT*) override {
            (instance.*drawItem)(static_cast<IMaterialRenderChunkView&>(chunk), view, data);
        }
        CEffectCustomInstNormal& instance;
    };
    void drawPointLights(IMaterialRenderChunkView& chunk, CViewRenderInfo& view, const void* pass);
    void drawDepth(IMaterialRenderChunkView& chunk, CViewRenderInfo& view, const void*);
    void drawFogDepth(IMaterialRenderChunkView& chunk, CViewRenderInfo& view, const void* fog);
    void drawFaces(IMaterialRenderChunkView& chunk, CViewRenderInfo& view);
    bool hasHoles(const CViewRenderInfo& view) const;
    // The state lasts as long as the returned object, so callers have to keep it in a variable
    // until the faces are drawn.
    ScopedForeignState showSides(const CViewRenderInfo& view) const;
    ScopedForeignState leaveOutHoles(const CViewRenderInfo& view) const;
    void drawWhereSeen(IMaterialRenderChunkView& chunk, CViewRenderInfo& view);

    const FixedShaders::Pair& fixedShaders(FixedPass pass) const;
    void drawIntoShadowMap(CViewRenderInfo& view, const ShadowMapRecord& map, const CMatrix& world, FixedPass pass);

    // Held by reference, so it must outlive this instance.
    const DrawnMaterial& drawn_;
    KeptPasses passes_, alphaPasses_;
    // Queues refer to these members, so the instance has to stay until they have been drawn.
    Item<&CEffectCustomInstNormal::drawPointLights> pointLights_{*this};
    Item<&CEffectCustomInstNormal::drawDepth> depth_{*this};
    Item<&CEffectCustomInstNormal::drawFogDepth> fogDepth_{*this};
};

}  // namespace renderer

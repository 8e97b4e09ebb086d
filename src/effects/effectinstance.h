#pragma once

#include "effects/effectinstblend.h"
#include "effects/effectinstfog.h"
#include "effects/effectinstnormal.h"
#include "effects/effectinstrbuffer.h"
#include "effects/effectsummary.h"

namespace renderer {

// A material on an object whose effect is a graph. For each way in which the graph can be drawn it has an object that
// does so.
class CEffectCustomInstance final : public CEffectInstance {
public:
    CEffectCustomInstance(const CEffectCustomBase& effect, CEffectParameters& material, CEffectRenderData& object);

    void setLights(const CReceiverLightSet& lights, bool perVertex) override;
    void submitSurface(CViewRenderInfo& view, const CObb3D& box, IMaterialRenderChunkView& chunk,
                       CScenePassQueue& queue) override;
    void submitFog(const CObb3D& box, IMaterialRenderChunkView& chunk, float opacity, CScenePassQueue& queue) override;
    void submitAlphaOnly(CViewRenderInfo& view, const CObb3D& box, IMaterialRenderChunkView& chunk,
                         CScenePassQueue& queue) override;
    void submitDepth(CViewRenderInfo& view, const CObb3D& box, IMaterialRenderChunkView& chunk,
                     CRenderQueueSimple2& queue) override;
    void submitFogDepth(CViewRenderInfo& view, const FogVolume& fog, const CObb3D& box, IMaterialRenderChunkView& chunk,
                        CRenderQueueSimple& queue) override;
    void submitRBuffer(const CObb3D& box, IMaterialRenderChunkView& chunk, float opacity,
                       CRenderQueueSimple& queue) override;
    void submitShadowDepth(CViewRenderInfo& view, const ShadowMapRecord& map, const CMatrix& world) override;
    void submitSecondDepth(CViewRenderInfo& view, const ShadowMapRecord& map, const CMatrix& world) override;
    void submitShadowReceiver(CViewRenderInfo& view, IMaterialRenderChunkView& chunk, CShadowReceiverGroup& shadows,
                              bool adds) override;
    bool onBoolChanged(uint32_t index) override;
    bool onLongChanged(uint32_t index) override;
    void onTextureChanged(uint32_t index) override;

private:
    // Null when the view sees nothing of the graph, or something that one can see through.
    CEffectCustomInstNormal* findOpaque(const CViewRenderInfo& view);
    void updateSwitches();
    void forgetPasses();

    DrawnMaterial drawn_;
    // Few have these. Thousands of instances are read in each frame, and should be small.
    std::unique_ptr<CEffectCustomInstFog> fog_;
    std::unique_ptr<CEffectCustomInstBlend> blend_;
    std::unique_ptr<CEffectCustomInstRBuffer> rBuffer_;
    std::optional<CEffectCustomInstNormal> normal_;
};

}  // namespace renderer

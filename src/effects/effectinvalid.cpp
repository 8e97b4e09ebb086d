/*
 * Stands in for a missing effect with a plain shader whose colour is drawn by lot. createInstance
 * makes the object that queues its surface and is called back to draw it; createSampler makes one
 * that answers with black and zero alpha. All instances take their colours from the one generator
 * of the effect that made them.
 */
#include "effects/effectinvalid.h"

#include "core/core.h"
#include "effects/effects.h"

namespace renderer {

namespace {

// Holds references only, so effect, material and object must outlive it. The shaders are looked up
// once, for the material's transform provider at that time.
class Instance final : public CEffectInstance, private IRenderNormalCallback {
public:
    Instance(Effects& effects, RandomGenerator& random, CEffectParameters& material, CEffectRenderData& object)
        : effects_(effects),
          random_(random),
          material_(material),
          object_(object),
          shaders_(effects.fixedShaders().get(FixedPass::plain, material.getTransformProvider().provider)) {}

    void setLights(const CReceiverLightSet&, bool) override {}
    void submitSurface(CViewRenderInfo&, const CObb3D& box, IMaterialRenderChunkView& chunk,
                       CScenePassQueue& queue) override {
        queue.bucket(CScenePassQueue::opaque).addItem(shaders_.key, box.center, chunk, *this);
    }
    void submitAlphaOnly(CViewRenderInfo& view, const CObb3D& box, IMaterialRenderChunkView& chunk,
                         CScenePassQueue& queue) override {
        // There is no alpha to treat apart, so the same item is queued, always as opaque.
        submitSurface(view, box, chunk, queue);
    }

private:
    void draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void*, SCENE_RENDER_STAT*) override;

    Effects& effects_;
    RandomGenerator& random_;
    CEffectParameters& material_;
    CEffectRenderData& object_;
    const FixedShaders::Pair& shaders_;
};

void Instance::draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void*, SCENE_RENDER_STAT*) {
    IRenderChunkNormal* const faces = object_.getNormalChunk();
    if (!faces) return;
    auto& materialChunk = static_cast<IMaterialRenderChunkView&>(chunk);
    IDirect3DDevice9& device = *effects_.core().device();
    // No shaders are set here: the item was queued under the key of shaders_, and the vertices are
    // set for that same pair.
    setVertexShaderMatrix(device, materialChunk.getWorldViewProjection());
    effects_.fixedShaders().setVertices(shaders_, material_, object_);

    // The range keeps each channel away from black and from full brightness. Three numbers are
    // taken at each draw, so the object flickers even when nothing moves.
    const auto randomChannel = [this] { return randomFloatRange(random_, 0.1f, 0.9f); };
    const CVector4 color = {randomChannel(), randomChannel(), randomChannel(), 1};
    device.SetPixelShaderConstantF(0, &color.x, 1);
    faces->draw(materialChunk, view, nullptr);
}

class Sampler final : public CEffectSampler {
public:
    bool isVarying() const override { return true; }
    float sampleAlpha(const ICoordSource&) const override { return 0; }
    ColorRGB sampleColor(const ICoordSource&) const override { return {}; }
};

}  // namespace

std::unique_ptr<CEffectInstance> CEffectInvalid::createInstance(CEffectParameters& material,
                                                                CEffectRenderData& object) {
    return std::make_unique<Instance>(effects_, random_, material, object);
}

std::unique_ptr<CEffectSampler> CEffectInvalid::createSampler(const CEffectParameters&) {
    return std::make_unique<Sampler>();
}

}  // namespace renderer

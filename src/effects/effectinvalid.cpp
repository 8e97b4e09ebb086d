#include "effects/effectinvalid.h"

#include "effects/effects.h"
#include "effects/transformprovider.h"
#include "shaders/registerlist.h"

namespace renderer {

namespace {

class Instance final : public CEffectInstance, private IRenderNormalCallback {
public:
    Instance(Effects& effects, RandomGenerator& random, CEffectParameters& material, CEffectRenderData& object)
        : effects_(effects),
          random_(random),
          material_(material),
          object_(object),
          shaders_(effects.fixedShaders().get(FixedPass::invalidEffect, material.getTransformProvider().provider)),
          key_(effects.renderKeys().get({shaders_.vertexShader, shaders_.pixelShader})) {}

    void setLights(const CReceiverLightSet&, bool) override {}
    void submit(CViewRenderInfo&, const CObb3D& box, IMaterialRenderChunkView& chunk, CScenePassQueue& queue) override {
        queue.bucket(CScenePassQueue::opaque).addItem(key_, box.center, chunk, *this);
    }
    void submitAlphaOnly(CViewRenderInfo& view, const CObb3D& box, IMaterialRenderChunkView& chunk,
                         CScenePassQueue& queue) override {
        submit(view, box, chunk, queue);
    }

private:
    void draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void*, SCENE_RENDER_STAT*) override;

    Effects& effects_;
    RandomGenerator& random_;
    CEffectParameters& material_;
    CEffectRenderData& object_;
    const FixedShaders::Pair& shaders_;
    RenderKeyPtr key_;
};

void Instance::draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void*, SCENE_RENDER_STAT*) {
    IRenderChunkNormal* const faces = object_.getNormalChunk();
    if (!faces) return;
    auto& materialChunk = static_cast<IMaterialRenderChunkView&>(chunk);
    IDirect3DDevice9& device = *effects_.core().device();
    const CMatrix4 columns = transposeMatrix4(materialChunk.getWorldViewProjection());
    device.SetVertexShaderConstantF(0, &columns.m[0][0], 4);
    const CEffectParameters::Transform transform = material_.getTransformProvider();
    RegisterListReader program(shaders_.transformProgram);
    effects_.transformProvider(transform.provider).setConstants(device, program, transform.bones, object_);

    const auto randomChannel = [this] { return randomFloatRange(random_, 0.1f, 0.9f); };
    const CVector4 color = {randomChannel(), randomChannel(), randomChannel(), 1};
    device.SetPixelShaderConstantF(0, &color.x, 1);
    device.SetVertexDeclaration(material_.getVertexDeclaration().layout.get());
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

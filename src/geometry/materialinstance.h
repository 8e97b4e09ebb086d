#pragma once

#include "geometry/materialbase.h"

namespace renderer {

// A material on one object: what its effect asks for, and the instance of the effect that draws it. It stays known to
// its material, which makes it anew when the effect changes and tells it of new values.
//
// Code that makes one calls `rebuild` when the object is ready to be asked.
class CMaterialInstance : public CEffectRenderData {
public:
    explicit CMaterialInstance(CMaterialBase& material);
    ~CMaterialInstance() override;
    CMaterialInstance(const CMaterialInstance&) = delete;
    CMaterialInstance& operator=(const CMaterialInstance&) = delete;

    CMaterialBase& material() const { return material_; }
    CEffectInstance* effect() const { return effect_.get(); }  // null while nothing can draw the material
    void rebuild();
    void clear();
    void advanceTextures(uint32_t nanoseconds);

    // A value that counts here has changed, of the material or of the object itself.
    void onBoolChanged(uint32_t index);
    void onLongChanged(uint32_t index);
    void onFloatChanged(uint32_t index);
    void onVectorChanged(uint32_t index);
    void onTextureChanged(uint32_t index);

    // CEffectRenderData
    std::string getName() const final;
    IRenderChunkNormal* getNormalChunk() override { return material_.getNormalChunk(); }
    IRenderChunkSorted* getSortedChunk() override { return material_.getSortedChunk(); }
    const TextureSourcePtr* getTextureSlot(uint32_t parameter) final;
    LightmapPage getLightmapPage(uint32_t, const LightInput&) override { return {}; }
    CVertexBuffer* getVertexLighting(uint32_t, const LightInput&) override { return nullptr; }
    IDirect3DVertexBuffer9* getDefaultLightmapCoords() final;

protected:
    virtual WText getObjectName() const = 0;
    // There is a new effect instance, which knows no lights: what lights the object has to tell it.
    virtual void requestLights() = 0;
    // The effect may show other scene renders.
    virtual void sceneRenderUsesChanged() {}

private:
    friend class CMaterialBase;

    CMaterialBase& material_;
    size_t index_;  // in the material's list
    std::vector<TextureSourcePtr> textures_;
    std::unique_ptr<CVBManager::CZeroInitVB> zeros_;
    std::unique_ptr<CEffectInstance> effect_;
};

// One on which the object can set values of its own.
class CLocalMaterialInstance : public CMaterialInstance, public CLocalEffectParameters {
public:
    using CMaterialInstance::CMaterialInstance;

private:
    CEffectParameters& getSharedParameters() final { return material(); }
    CEffectRenderData& getRenderData() final { return *this; }
    void onLocalBoolChanged(uint32_t index) final { onBoolChanged(index); }
    void onLocalLongChanged(uint32_t index) final { onLongChanged(index); }
    void onLocalFloatChanged(uint32_t index) final { onFloatChanged(index); }
    void onLocalVectorChanged(uint32_t index) final { onVectorChanged(index); }
    void onLocalTextureChanged(uint32_t index) final {
        if (effect()) effect()->onTextureChanged(index);
    }
};

}  // namespace renderer

#pragma once

#include "effects/effect.h"
#include "foundation/text.h"
#include "norvane/materials.h"

namespace renderer {

class CMaterialInstance;
class Effects;

// An effect that somebody needs as it is: the library does not replace it as long as this points to it.
class EffectUse {
public:
    EffectUse() = default;
    EffectUse(Effects& effects, uint64_t identifier);
    EffectUse(EffectUse&& other) noexcept { swap(other); }
    EffectUse& operator=(EffectUse other) noexcept {
        swap(other);
        return *this;
    }
    ~EffectUse();

    uint64_t identifier() const { return identifier_; }
    CEffectImpl* get() const { return effect_; }  // null when there is none with the identifier

private:
    void swap(EffectUse& other) noexcept {
        std::swap(identifier_, other.identifier_);
        std::swap(effect_, other.effect_);
    }

    uint64_t identifier_ = 0;
    CEffectImpl* effect_ = nullptr;
};

// What the imported mesh behind a material says of it.
struct MaterialSource {
    float area;                     // of its faces
    std::vector<uint32_t> streams;  // what its vertices have
};

// Part of the faces of a geometry, with the effect that draws them and the values of that effect.
//
// Its vertices are put together for one effect, the stream effect. That is the material's own, or the invalid one (0)
// when the mesh lacks something that the material's own effect reads. Each object that has the material draws it with
// an instance of the stream effect: a CMaterialInstance.
class CMaterialBase : public CEffectParameters {
public:
    explicit CMaterialBase(Effects& effects) : effects_(effects), effect_(effects, 0) {}  // the invalid one at first
    CMaterialBase(Effects& effects, CChunkReader& reader);
    ~CMaterialBase() override;

    void write(CChunkWriter& writer) const;

    Effects& effects() const { return effects_; }
    const std::string& name() const { return name_; }
    void rename(std::string_view name) { name_ = latin1OrUtf8ToUtf8(name); }

    uint64_t effectID() const { return effect_.identifier(); }
    CEffectImpl* effect() const { return effect_.get(); }  // null for one that the library does not have
    uint64_t streamEffectID() const { return streamEffect_.identifier(); }
    CEffectImpl* streamEffect() const { return streamEffect_.get(); }

    // Nobody can draw the material from here on until its vertices are made for the new effect.
    void setEffectID(uint64_t effect);
    // The vertices are made for this effect now: all instances begin anew.
    void setStreamEffect(uint64_t effect);
    bool usesStreamType(uint32_t type) const;

    // Reports what is wrong with it, and tells what it uses. The source is null without an imported mesh.
    void validate(engine::IValidator& validator, IUsageCollector& usage, const MaterialSource* source) const;

    // Null where no such faces are kept; see CEffectImpl::RenderKinds.
    virtual IRenderChunkNormal* getNormalChunk() = 0;
    virtual IRenderChunkSorted* getSortedChunk() = 0;
    virtual uint32_t getVertexCount() = 0;  // also that of IMaterial

    // CEffectParameters
    Textures& getTextures() const final;
    CEffectImpl* getEffect() const final { return effect(); }
    Transform getTransformProvider() override { return {}; }
    IDirect3DBaseTexture9* getSceneRenderTexture(uint32_t entry, uint32_t use, IMaterialRenderChunkView& chunk) final;

protected:
    virtual void valuesChanged() {}  // the host has set one

private:
    friend class CMaterialInstance;

    void onBoolChanged(uint32_t index) final;
    void onLongChanged(uint32_t index) final;
    void onFloatChanged(uint32_t index) final;
    void onVectorChanged(uint32_t index) final;
    void onTextureChanged(uint32_t index) final;

    Effects& effects_;
    std::string name_;
    EffectUse effect_, streamEffect_;
    std::vector<CMaterialInstance*> instances_;  // in no order
};

// Of an imported mesh.
class CMaterialStatic : public CMaterialBase, public IMaterialStatic {
public:
    using CMaterialBase::CMaterialBase;

    void* query(uint32_t wanted) override;
    void getName(ISafeString* name) final { name->assign(this->name().c_str()); }
    uint32_t getVertexCount() override = 0;
    IEffectBase* getEffect() final { return effect() ? effect()->getInterface() : nullptr; }
    IEffectParameters* getParameters() final { return this; }
    bool getTextureId(uint64_t*, IGeneric*) override { return false; }
    void setTextureId(const uint64_t*, IGeneric*) override {}
    float getTextureFactor(IGeneric*) override { return 1; }
    void setTextureFactor(float, IGeneric*) override {}
};

}  // namespace renderer

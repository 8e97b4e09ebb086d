#pragma once

#include "effects/effectparameters.h"
#include "effects/scenepassqueue.h"
#include "effects/shadowreceivers.h"

namespace renderer {

// One material on one object: everything that draws it goes through here. The operations put the chunk into a queue;
// those for shadows draw at once.
class CEffectInstance {
public:
    virtual ~CEffectInstance() = default;

    virtual void setLights(const CReceiverLightSet& lights, bool perVertex) = 0;

    // The box is the object's, or the material's, in the world. Of an object that fades, the surface is drawn by
    // itself; its fog, and what bends the picture, weaken with its opacity.
    void submit(CViewRenderInfo& view, const CObb3D& box, IMaterialRenderChunkView& chunk, CScenePassQueue& queue) {
        submitSurface(view, box, chunk, queue);
        if (!view.isPlanar) submitFog(box, chunk, 1, queue);
    }
    virtual void submitSurface(CViewRenderInfo& view, const CObb3D& box, IMaterialRenderChunkView& chunk,
                               CScenePassQueue& queue) = 0;
    virtual void submitFog(const CObb3D&, IMaterialRenderChunkView&, float /*opacity*/, CScenePassQueue&) {}
    virtual void submitAlphaOnly(CViewRenderInfo&, const CObb3D&, IMaterialRenderChunkView&, CScenePassQueue&) {}
    virtual void submitDepth(CViewRenderInfo&, const CObb3D&, IMaterialRenderChunkView&, CRenderQueueSimple2&) {}
    virtual void submitFogDepth(CViewRenderInfo&, const FogVolume&, const CObb3D&, IMaterialRenderChunkView&,
                                CRenderQueueSimple&) {}
    virtual void submitRBuffer(const CObb3D&, IMaterialRenderChunkView&, float /*opacity*/, CRenderQueueSimple&) {}

    // A caster draws itself into its first map, receivers into the second, then their shadows. `adds` keeps what other
    // batches have drawn.
    virtual void submitShadowDepth(CViewRenderInfo&, const ShadowMapRecord&, const CMatrix& /*world*/) {}
    virtual void submitSecondDepth(CViewRenderInfo&, const ShadowMapRecord&, const CMatrix& /*world*/) {}
    virtual void submitShadowReceiver(CViewRenderInfo&, IMaterialRenderChunkView&, CShadowReceiverGroup&,
                                      bool /*adds*/) {}

    // The material's values have changed. True when other shaders are needed.
    virtual bool onBoolChanged(uint32_t) { return false; }
    virtual bool onLongChanged(uint32_t) { return false; }
    virtual void onFloatChanged(uint32_t) {}
    virtual void onVectorChanged(uint32_t) {}
    virtual void onTextureChanged(uint32_t) {}
};

// An effect on the CPU, at a point of a surface.
class CEffectSampler {
public:
    // What the vertices have at the point. False for a set that the mesh does not have.
    struct ICoordSource {
        virtual bool getUV(uint32_t set, CVector2* uv) const = 0;
        virtual bool getColor(uint32_t set, ColorRGB* color) const = 0;

    protected:
        ~ICoordSource() = default;
    };

    virtual ~CEffectSampler() = default;
    virtual bool isVarying() const = 0;  // whether its opacity is
    virtual float sampleAlpha(const ICoordSource& point) const = 0;
    virtual ColorRGB sampleColor(const ICoordSource& point) const = 0;
};

// An effect as materials see it. It is found by its identifier (`CEffectLibrary::findEffect`), or from what the host
// knows of it by a query.
class CEffectImpl {
public:
    static constexpr uint32_t id = 0x528d82a7;

    // Which passes it has. A mesh keeps an index buffer for the opaque ones, which draw it as a whole, and a copy in
    // memory for the blended ones, which sort its faces.
    struct RenderKinds {
        bool opaque;
        bool blended;
    };

    virtual ~CEffectImpl() = default;

    virtual uint64_t getID() const = 0;
    virtual std::string_view name() const = 0;
    virtual IEffectBase* getInterface() = 0;  // null for the invalid effect

    // Sizes the values for this effect. Those that `previous`, the effect that they were for, has under the same name
    // stay.
    virtual void initParameterValues(CEffectStatParameters& values, CEffectImpl* previous,
                                     Textures& textures) const = 0;
    virtual std::unique_ptr<CEffectInstance> createInstance(CEffectParameters& material, CEffectRenderData& object) = 0;
    virtual std::unique_ptr<CEffectSampler> createSampler(const CEffectParameters& material) = 0;

    // Streams of vertices: those that the outputs read, for buffers and declarations, and all of them.
    virtual std::span<const uint32_t> getOutputStreams() const = 0;
    virtual std::span<const uint32_t> getStreams() const = 0;
    virtual RenderKinds getRenderKinds() const = 0;
    virtual std::span<const LightInput> getLightInputs() const = 0;       // lightmaps on pages
    virtual std::span<const LightmapType> getLightInputKeys() const = 0;  // light at the vertices
    virtual uint32_t getProjectionUsage(uint32_t entry) const = 0;        // of a scene-render entry: bits 1, 2, 4

    // Materials count themselves: an effect in use cannot be replaced.
    void addUse() { ++useCount_; }
    void removeUse() { --useCount_; }
    bool isUsed() const { return useCount_ != 0; }

private:
    uint32_t useCount_ = 0;
};

}  // namespace renderer

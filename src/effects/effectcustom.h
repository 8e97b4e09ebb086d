#pragma once

#include "effects/effectpregen.h"
#include "effects/effectsummary.h"

#include <optional>

namespace renderer {

class Effects;
class PassPrograms;

// A material that is written as a graph of nodes. It never changes: what an editor makes of it is another effect.
class CEffectCustomBase : public CEffectImpl, public IEffectBase {
public:
    ~CEffectCustomBase() override;

    Effects& effects() const { return effects_; }
    const EffectGraph& graph() const { return graph_; }
    const EffectValues& values() const { return values_; }
    const EffectSummary& summary() const { return summary_; }  // on the renderer's profile
    uint64_t version() const { return version_; }
    virtual PregenOptions pregenOptions() const = 0;
    // Begins the names of all its shaders in the caches.
    uint32_t shortIdentifier() const;
    // The textures that are no values of materials, as shaders number them from Binding::firstFixed on: those of its
    // nodes, then the computed ones. Loaded when first asked for.
    std::span<const TextureSourcePtr> textures() const;

    // What draws it, whatever the object.
    PassPrograms& passPrograms() const { return *passPrograms_; }

    // CEffectImpl
    uint64_t getID() const override { return identifier_; }
    std::string_view name() const override { return graph_.name; }
    IEffectBase* getInterface() override { return this; }
    void initParameterValues(CEffectStatParameters& values, CEffectImpl* previous, Textures& textures) const override;
    std::unique_ptr<CEffectInstance> createInstance(CEffectParameters& material, CEffectRenderData& object) override;
    std::unique_ptr<CEffectSampler> createSampler(const CEffectParameters& material) override;
    std::span<const uint32_t> getOutputStreams() const override { return summary_.streams; }
    std::span<const uint32_t> getStreams() const override { return streams_; }
    RenderKinds getRenderKinds() const override;
    std::span<const LightInput> getLightInputs() const override { return summary_.lightInputs; }
    std::span<const LightmapType> getLightInputKeys() const override { return lightmapTypes_; }
    uint32_t getProjectionUsage(uint32_t entry) const override;

    // IEffectBase
    void* query(uint32_t wanted) override;
    IEffectLibrary* getLibrary() override;
    uint64_t getID() override { return identifier_; }
    uint64_t getVersionID() override { return version_; }
    void getName(ISafeString* name) override { name->assign(graph_.name.c_str()); }
    void getDescription(ISafeStringW* description) override { description->assign(graph_.description.c_str()); }
    IEffectParametersDesc* getBoolParameters() override { return &values_.bools; }
    IEffectParametersDesc* getLongParameters() override { return &values_.longs; }
    IEffectParametersDesc* getFloatParameters() override { return &values_.floats; }
    IEffectParametersDesc* getVectorParameters() override { return &values_.vectors; }
    IEffectParametersDesc* getTextureParameters() override { return &values_.textures; }
    IEffectIntParamInfo* getIntParamInfo(uint32_t index) override;
    IEffectVectorParamInfo* getVectorParamInfo(uint32_t index) override;
    bool pregenerate() override;
    bool isBlended() override { return summary_.rendersBlended(); }

protected:
    // Throws EffectError.
    CEffectCustomBase(Effects& effects, uint64_t identifier, EffectGraph graph, uint64_t version);

private:
    Effects& effects_;
    uint64_t identifier_, version_;
    EffectGraph graph_;
    EffectValues values_;
    EffectSummary summary_;
    std::vector<uint32_t> streams_;
    std::vector<LightmapType> lightmapTypes_;
    mutable std::optional<uint32_t> shortIdentifier_;
    mutable std::vector<TextureSourcePtr> textures_;
    std::unique_ptr<PassPrograms> passPrograms_;
};

// One of the library's file.
class CEffectCustom final : public CEffectCustomBase, public IEffectCustom {
public:
    // `changed` hears when the options of its shaders change.
    CEffectCustom(Effects& effects, uint64_t identifier, const xml::CXmlNodeElement& element,
                  std::function<void()> changed);
    // A new version. Throws EffectError for a graph that lacks something.
    CEffectCustom(Effects& effects, uint64_t identifier, const EffectGraph& graph, const PregenOptions& options,
                  std::function<void()> changed);

    void save(xml::CXmlNodeElement& element) const;

    PregenOptions pregenOptions() const override { return pregen_.options(); }
    void* query(uint32_t wanted) override;
    IEffectBuilder* edit() override;
    IEffectPregen* getPregen() override { return &pregen_; }

private:
    CEffectPregen pregen_;
};

// The effect that is always there: a texture, and the light on it.
class CEffectDiffuse final : public CEffectCustomBase, public IEffectBuiltin, public IEffectDiffuse {
public:
    static constexpr uint64_t identifier = 1;

    explicit CEffectDiffuse(Effects& effects);

    PregenOptions pregenOptions() const override;
    void* query(uint32_t wanted) override;
    IEffectBuilder* edit() override { return nullptr; }
};

}  // namespace renderer

#pragma once

#include "effects/drawnmaterial.h"
#include "effects/passes/renderprogram.h"
#include "effects/renderqueue.h"
#include "geomath/viewfrustum.h"

namespace renderer {

struct DBEffectData;

// What all objects share that are drawn alike: the shaders and states of a pass, and its render program taken apart.
// Thousands of objects are drawn in a frame, so each brings only what is its own; the rest stays in the processor's
// cache.
class PassProgram final : public IRenderNormalCallback {
public:
    // What a sampler shows: a texture of the material, one that is the same for all, or a picture of the scene.
    struct Sampler {
        enum class Source : uint8_t { nothing, parameter, fixed, projection };

        Source source = Source::nothing;
        TextureKind kind = TextureKind::flat;
        uint32_t number = 0;         // of the parameter, or of the projection's entry
        uint32_t projectionUse = 0;  // see CEffectParameters::getSceneRenderTexture
        ITextureSource* fixed = nullptr;
    };
    struct Draw {
        // Surfaces that one sees through are drawn one by one. For others, a queue has set the shaders and the textures
        // of the key.
        bool isSeenThrough = false;
        IDirect3DBaseTexture9* sceneImage = nullptr;  // for these
        uint32_t firstPoint = 0;                      // of the moving lights that the object has
        const ScreenRect* rectangle = nullptr;        // draws nothing outside of it
    };

    // The record is one of the shape.
    PassProgram(const DrawnMaterial& example, std::shared_ptr<const DBEffectData> record, const ProgramShape& shape);

    // False when its shaders are gone, or the mesh has no room for its lightmaps.
    bool canBeDrawn() const { return vertexShader_ && pixelShader_ && declaration_; }

    // For queues: draws the faces of an object, whose DrawnMaterial is the data.
    void draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void* drawn, SCENE_RENDER_STAT*) override;
    // Sets everything but what the key sets. The scissor test is on behind it when there is a rectangle.
    void upload(const DrawnMaterial& drawn, IMaterialRenderChunkView& chunk, const CViewRenderInfo& view,
                const Draw& draw) const;

    const std::shared_ptr<const DBEffectData>& record() const { return record_; }
    std::span<const Sampler> samplers() const { return samplers_; }
    uint8_t sceneImageSampler() const { return sceneImageSampler_; }
    RenderKeyDesc keyWithoutTextures() const { return {vertexShader_, pixelShader_, {}, record_}; }

private:
    friend class PassPrograms;
    class Reader;
    class Values;

    // Registers that show one value.
    struct Constant {
        ShaderStage stage;
        NumberedValue value;
        uint32_t first, count;
    };
    // Neighbouring registers, which are set at once.
    struct Run {
        ShaderStage stage;
        uint32_t first, count;
        uint32_t constants;
    };
    struct LightPage {
        uint32_t lightmap, input;
        RegisterListReader samplers;
    };

    void findRuns();
    void setTextures(const DrawnMaterial& drawn, IMaterialRenderChunkView& chunk, const Draw& draw) const;
    void setLightmaps(const DrawnMaterial& drawn) const;

    IDirect3DDevice9* device_;
    VDeclManager::Reference declaration_;
    std::vector<Run> runs_;
    std::vector<Constant> constants_;  // in the order of their registers
    bool isFirst_;
    bool setsTextures_ = false;  // besides those of the key
    const CFogProvider* fog_;
    const CTransformProvider* transform_;
    RegisterListReader pixelFog_, vertexFog_, transformRegisters_;  // their parts of the program

    std::vector<Sampler> samplers_;
    uint8_t sceneImageSampler_ = noSceneImage;
    uint32_t firstFreeStream_ = 0;
    std::vector<LightPage> lightPages_, vertexLightPages_;

    std::shared_ptr<const DBEffectData> record_;
    VDeclManager::Reference layout_;  // of the mesh
    ComPtr<IDirect3DVertexShader9> vertexShader_;
    ComPtr<IDirect3DPixelShader9> pixelShader_;
};

// The texture of an object for a sampler. None for a projection, which each view has its own of.
ITextureSource* findTexture(const PassProgram::Sampler& sampler, CEffectRenderData& object);

// Those of one effect, as long as somebody draws with them.
class PassPrograms {
public:
    std::shared_ptr<PassProgram> get(const DrawnMaterial& drawn, std::shared_ptr<const DBEffectData> record,
                                     const ProgramShape& shape);

private:
    std::vector<std::weak_ptr<PassProgram>> known_;
};

}  // namespace renderer

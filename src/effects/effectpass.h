#pragma once

#include "effects/drawnmaterial.h"
#include "effects/renderprogram.h"
#include "effects/renderqueue.h"
#include "geomath/viewfrustum.h"

namespace renderer {

struct DBEffectData;

// One pass of a material on one object: its shaders and states, and where everything that they read comes from. It is
// made once, and stays right until a texture or a light of the material changes.
class CEffectPass final : public IRenderNormalCallback {
public:
    struct Draw {
        bool setsShaders = false;               // else a queue has set them, with the textures of the key
        uint32_t firstPoint = 0;                // of the moving lights that the object has
        const ScreenRect* rectangle = nullptr;  // draws nothing outside of it
    };

    // The record is one of the shape. The material stays where it is for as long as there are passes of it.
    CEffectPass(const DrawnMaterial& material, std::shared_ptr<const DBEffectData> record, const ProgramShape& shape);

    // False when its shaders are gone, or the mesh has no room for its lightmaps.
    bool canBeDrawn() const;

    // To be drawn by a queue.
    void submit(CRenderQueueSimple& queue, const CVector3& position, IMaterialRenderChunkView& chunk,
                IDirect3DBaseTexture9* sceneImage);
    // Textures that move are drawn anew where that is due. Before each frame's first draw.
    void prepareTextures() const;
    // For render queues, which set the shaders, the states and the first four textures. It stays the same for as long
    // as these do.
    const RenderKeyPtr& renderKey(IDirect3DBaseTexture9* sceneImage);
    // Sets everything but what the key sets. The scissor test is on behind it when there is a rectangle.
    void upload(IMaterialRenderChunkView& chunk, const CViewRenderInfo& view, const Draw& draw) const;

    const DBEffectData& record() const { return *record_; }

private:
    class SamplerReader;
    class ProgramRunner;

    // What a sampler shows: a texture, or a picture of the scene.
    struct Sampler {
        ITextureSource* texture = nullptr;
        TextureKind kind = TextureKind::flat;
        uint32_t projectionEntry = 0;
        uint32_t projectionUse = 0;  // 0: it is no projection
    };

    void setTextures(IMaterialRenderChunkView& chunk, bool withFirst) const;
    void draw(IRenderChunkView& chunk, CViewRenderInfo& view, const void* faces, SCENE_RENDER_STAT*) override;

    // What each draw needs comes first.
    IDirect3DDevice9* device_;
    const DrawnMaterial* material_;
    std::shared_ptr<const DBEffectData> record_;
    ProgramShape shape_;
    VDeclManager::Reference declaration_;
    uint32_t firstFreeStream_ = 0;
    uint8_t sceneImageSampler_ = noSceneImage;
    bool setsTextures_ = false;  // besides those of the key
    std::vector<Sampler> samplers_;
    RenderKeyPtr key_;
    ComPtr<IDirect3DVertexShader9> vertexShader_;
    ComPtr<IDirect3DPixelShader9> pixelShader_;
};

// Where a moving light can be seen to fall on something. Nothing when that is nowhere.
std::optional<ScreenRect> findLitRectangle(const EffectPointLight& light, const CViewRenderInfo& view);

}  // namespace renderer

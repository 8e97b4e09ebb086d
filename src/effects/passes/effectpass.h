#pragma once

#include "effects/passes/passprogram.h"

namespace renderer {

// One pass of a material on one object. It is made once, and stays right until a texture or a light of the material
// changes.
class CEffectPass final {
public:
    // The record is one of the shape. The material stays where it is for as long as there are passes of it.
    CEffectPass(const DrawnMaterial& material, std::shared_ptr<const DBEffectData> record, const ProgramShape& shape);

    bool canBeDrawn() const { return program_->canBeDrawn(); }
    bool takesShadows() const { return program_->sceneImageSampler() != noSceneImage; }  // those on the screen

    // Textures that move are drawn anew where that is due. Before each frame's first draw.
    void prepareTextures() const;
    // Puts the object into a queue, which will draw its faces.
    void submit(const CVector3& position, IMaterialRenderChunkView& chunk, IDirect3DBaseTexture9* sceneImage,
                CRenderQueueSimple& queue) {
        prepareTextures();
        queue.addItem(renderKey(sceneImage), position, chunk, *program_, material_);
    }
    // For render queues, which set the shaders, the states and the first four textures. It stays the same for as long
    // as these do.
    const RenderKeyPtr& renderKey(IDirect3DBaseTexture9* sceneImage);
    void upload(IMaterialRenderChunkView& chunk, const CViewRenderInfo& view, const PassProgram::Draw& draw) const {
        program_->upload(*material_, chunk, view, draw);
    }

    const DBEffectData& record() const { return *program_->record(); }

private:
    std::shared_ptr<PassProgram> program_;
    const DrawnMaterial* material_;
    RenderKeyPtr key_;
    boost::container::small_vector<ITextureSource*, 2> textures_;  // by sampler
};

// Where a moving light can be seen to fall on something. Nothing when that is nowhere.
std::optional<ScreenRect> findLitRectangle(const EffectPointLight& light, const CViewRenderInfo& view);

}  // namespace renderer

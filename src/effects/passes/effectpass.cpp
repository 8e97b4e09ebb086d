/*
 * Joins a program from the effect's store with the textures of one material on one object, and
 * keeps the render key under which queues draw them. Textures are looked up once, in the order of
 * the program's samplers, so the same index serves both lists. Moving textures have to be prepared
 * before the key is asked for, as submit does.
 */
#include "effects/passes/effectpass.h"

#include "effects/effectcustom.h"
#include "effects/effects.h"
#include "effects/scissor.h"

#include <algorithm>

namespace renderer {

CEffectPass::CEffectPass(const DrawnMaterial& material, std::shared_ptr<const DBEffectData> record,
                         const ProgramShape& shape)
    : program_(material.effect.passPrograms().get(material, std::move(record), shape)), material_(&material) {
    for (const PassProgram::Sampler& sampler : program_->samplers())
        textures_.push_back(findTexture(sampler, material.object));
}

void CEffectPass::prepareTextures() const {
    for (size_t i = 0; i < textures_.size(); ++i)
        if (textures_[i]) textures_[i]->prepare(program_->samplers()[i].kind);
}

const RenderKeyPtr& CEffectPass::renderKey(IDirect3DBaseTexture9* sceneImage) {
    RenderKeys& keys = material_->effect.effects().renderKeys();
    if (!key_) key_ = keys.get(program_->keyWithoutTextures());
    RenderKeys::Textures textures = {};
    // The key has a fixed number of places; textures of samplers beyond it are left out here.
    // Those without a source stay null.
    for (size_t i = 0; i < std::min(textures.size(), textures_.size()); ++i)
        if (textures_[i]) textures[i] = textures_[i]->getD3DTexture(program_->samplers()[i].kind);
    if (program_->sceneImageSampler() < textures.size()) textures[program_->sceneImageSampler()] = sceneImage;
    keys.setTextures(key_, textures);
    return key_;
}

std::optional<ScreenRect> findLitRectangle(const EffectPointLight& light, const CViewRenderInfo& view) {
    // Written this way round, the test also turns away a range that is not a number.
    if (!(light.range > 0)) return {};
    return findSeenRectangle(obbFromAabb({light.position, {light.range, light.range, light.range}}), view);
}

}  // namespace renderer

/*
 * Joins a material to one object by holding the object's texture instances and the effect instance
 * made from the material's current effect. Construction merely enters the material's list;
 * `rebuild` creates the effect and `clear` drops it with what belongs to it. Changed values are
 * passed on to the effect, if there is one, and its answer to a bool or long change decides
 * whether scene-render uses are looked at again.
 */
#include "geometry/materialinstance.h"

#include "core/core.h"
#include "effects/effects.h"

#include <system.h>

namespace renderer {

CMaterialInstance::CMaterialInstance(CMaterialBase& material)
    : material_(material), index_(material.instances_.size()) {
    material_.instances_.push_back(this);
}

CMaterialInstance::~CMaterialInstance() {
    std::vector<CMaterialInstance*>& all = material_.instances_;
    // The last entry fills the gap, so removal takes constant time but doesn't keep the order.
    // With four entries and index 1 leaving, entry 3 moves to 1 and its `index_` becomes 1. If
    // this is the last entry, it is assigned to itself and then popped.
    all[index_] = all.back();
    all[index_]->index_ = index_;
    all.pop_back();
}

// Another effect has cleared it before. New vertices alone leave the object its own values, which refer to the
// textures.
void CMaterialInstance::rebuild() {
    effect_.reset();
    // The zeros are sized by the vertex count, which may have changed, so they are made again on
    // demand.
    zeros_.reset();
    if (textures_.empty()) {
        for (const TexturePtr& texture : material_.textures)
            textures_.push_back(texture ? texture->createInstance() : TextureSourcePtr());
    }
    // The textures have to be in place by now, because the new effect can ask for them through
    // `getTextureSlot`.
    if (CEffectImpl* const effect = material_.streamEffect()) effect_ = effect->createInstance(material_, *this);
    if (effect_) requestLights();
    sceneRenderUsesChanged();
}

void CMaterialInstance::clear() {
    effect_.reset();
    zeros_.reset();
    dropLocalValues();
    textures_.clear();
}

void CMaterialInstance::advanceTextures(uint32_t nanoseconds) {
    for (uint32_t i = 0; i < textures_.size(); ++i) {
        // A remap replaces textures by index, so it needs an entry for each slot of `textures_`.
        const TextureSourcePtr& shown = getRemap() ? *getRemap()->textures[i] : textures_[i];
        if (shown) shown->advance(nanoseconds);
    }
}

void CMaterialInstance::onBoolChanged(uint32_t index) {
    if (effect_ && effect_->onBoolChanged(index)) sceneRenderUsesChanged();
}

void CMaterialInstance::onLongChanged(uint32_t index) {
    if (effect_ && effect_->onLongChanged(index)) sceneRenderUsesChanged();
}

void CMaterialInstance::onFloatChanged(uint32_t index) {
    if (effect_) effect_->onFloatChanged(index);
}

void CMaterialInstance::onVectorChanged(uint32_t index) {
    if (effect_) effect_->onVectorChanged(index);
}

void CMaterialInstance::onTextureChanged(uint32_t index) {
    if (index < textures_.size()) textures_[index] = material_.textures[index]->createInstance();
    if (effect_) effect_->onTextureChanged(index);
}

std::string CMaterialInstance::getName() const {
    return platform::toUtf8(getObjectName()) + "::" + material_.name();
}

const TextureSourcePtr* CMaterialInstance::getTextureSlot(uint32_t parameter) {
    // Hands out the address of the slot, which stays valid until `textures_` is cleared.
    return parameter < textures_.size() ? &textures_[parameter] : nullptr;
}

IDirect3DVertexBuffer9* CMaterialInstance::getDefaultLightmapCoords() {
    constexpr uint32_t floatsPerVertex = 2;
    if (!zeros_)
        zeros_ = material_.effects().core().vertexBuffers().getZeroInitVB(floatsPerVertex * material_.getVertexCount());
    return zeros_->get();
}

}  // namespace renderer

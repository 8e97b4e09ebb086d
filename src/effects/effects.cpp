/*
 * Builds what all materials share and gives access to it. The library is created last, because it
 * gets this object and may use the rest at once.
 */
#include "effects/effects.h"

#include "effects/effectlibrary.h"
#include "effects/fogproviders.h"
#include "effects/transformprovider.h"

namespace renderer {

Effects::Effects(Core& core, Shaders& shaders, Textures& textures)
    : core_(core),
      shaders_(shaders),
      textures_(textures),
      transformProviders_{std::make_unique<CTransformProviderSimple>(), std::make_unique<CTransformProviderBones>()} {
    for (size_t type = 0; type < fogProviders_.size(); ++type)
        fogProviders_[type] = std::make_unique<CFogProvider>(static_cast<FogType>(type));
    library_ = std::make_unique<CEffectLibrary>(*this);
}

// Defined here, where the classes behind the owning pointers are complete.
Effects::~Effects() = default;

CEffectImpl* Effects::findEffect(uint64_t effect) {
    return library_->findEffect(effect);
}

const TextureSourcePtr& Effects::normalizeTexture() {
    // While no texture is found, each call looks for it again.
    if (!normalizeTexture_)
        if (const TexturePtr texture = textures_.manager().getProceduralTexture("normalize"))
            normalizeTexture_ = texture->createInstance();
    return normalizeTexture_;
}

}  // namespace renderer

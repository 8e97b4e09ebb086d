#pragma once

#include "effects/fixedshaders.h"
#include "effects/renderqueue.h"
#include "textures/textures.h"

#include <set>

namespace renderer {

class CEffectImpl;
class CEffectLibrary;
class CFogProvider;
class CTransformProvider;

// Materials: the library, and what all effects draw with.
class Effects {
public:
    // Throws for a library that cannot be read.
    Effects(Core& core, Shaders& shaders, Textures& textures);
    ~Effects();

    Core& core() const { return core_; }
    Shaders& shaders() const { return shaders_; }
    Textures& textures() const { return textures_; }

    CEffectLibrary& library() { return *library_; }
    // 0 is the invalid effect; null for identifiers without an effect.
    CEffectImpl* findEffect(uint64_t effect);
    RenderKeys& renderKeys() { return renderKeys_; }
    FixedShaders& fixedShaders() { return fixedShaders_; }
    const CFogProvider& fogProvider(uint32_t type) const { return *fogProviders_.at(type); }
    const CTransformProvider& transformProvider(uint32_t index) const { return *transformProviders_.at(index); }
    // The cube behind "BTextureNormalize", made when first asked for. Null without one in the content.
    const TextureSourcePtr& normalizeTexture();
    // Variants of effects that were generated in this run, whether that went well or not: nobody tries it again.
    std::set<std::string, std::less<>>& triedVariants() { return triedVariants_; }

private:
    Core& core_;
    Shaders& shaders_;
    Textures& textures_;
    RenderKeys renderKeys_{core_};
    FixedShaders fixedShaders_{*this};
    std::array<std::unique_ptr<CFogProvider>, 5> fogProviders_;
    std::array<std::unique_ptr<CTransformProvider>, 2> transformProviders_;
    TextureSourcePtr normalizeTexture_;
    std::set<std::string, std::less<>> triedVariants_;
    std::unique_ptr<CEffectLibrary> library_;
};

}  // namespace renderer

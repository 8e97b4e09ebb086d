// Textures whose picture changes. Neither kind is built yet: the library shows in their place that they are missing.

#include "textures/texturemanager.h"

namespace renderer {

TexturePtr CTextureManager::loadAnimatedTexture(const WText&, bool) {
    device_.log("animated textures are not available in this version", 3);
    return {};
}

TexturePtr CTextureManager::createVideoTexture(const WText&) {
    device_.log("video textures are not available in this version", 3);
    return {};
}

}  // namespace renderer

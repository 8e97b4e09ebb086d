/*
 * Creates scenes, scene renders and lens flares with plain new; a scene is given this factory
 * itself, a lens flare just the textures of the effects.
 */
#include "scene/scenes.h"

#include "scene/lensflare.h"
#include "scene/scene.h"
#include "scene/scenerender.h"

namespace renderer {

IScene* Scenes::createScene() {
    return new CScene(*this);
}

ISceneRender* Scenes::createSceneRender(uint32_t identifier) {
    return new CSceneRender(identifier);
}

ILensFlare* Scenes::createLensFlare(const CVector3& position, bool directional) {
    return new CLensFlare(effects_.textures(), position, directional);
}

}  // namespace renderer

#pragma once

#include "effects/drawnmaterial.h"
#include "effects/renderqueue.h"
#include "geomath/viewfrustum.h"

namespace renderer {

struct DBEffectData;

// One pass of a material on one object: its shaders and states, and where everything that they read comes from. It is
// made once, and stays right until a texture or a light of the material changes.
class CEffectPass {
public:
    struct Draw {
        bool setsShaders = false;  // else a queue has set them, with the textures of the key
        bool hasFog = true;
        const CVector4* distancePlane = nullptr;  // for shaders whose alpha is the distance from it
        uint32_t firstPoint = 0;                  // of the moving lights that the object has
        const ScreenRect* rectangle = nullptr;    // draws nothing outside of it
    };

    CEffectPass(const DrawnMaterial& material, std::shared_ptr<const DBEffectData> record, bool isFirst);

    // Textures that move are drawn anew where that is due. Before each frame's first draw.
    void prepareTextures() const;
    // For render queues, which set the first four textures: the chunk's own among them.
    RenderKeyDesc renderKey(IDirect3DBaseTexture9* sceneImage) const;
    // Sets everything but what the key sets. The scissor test is on behind it when there is a rectangle.
    void upload(IMaterialRenderChunkView& chunk, const CViewRenderInfo& view, const Draw& draw) const;

    const DBEffectData& record() const { return *record_; }

private:
    const DrawnMaterial& material_;
    std::shared_ptr<const DBEffectData> record_;
    bool isFirst_;
};

}  // namespace renderer

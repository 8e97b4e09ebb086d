/*
 * Turns a host's calls into atlases and bake scenes. The builder keeps no state of a bake, just
 * references to the shaders and textures, which it hands on to its scenes.
 */
#pragma once

#include "norvane/lighting.h"

#include <span>

namespace renderer {

class Shaders;
class Textures;
struct Charts;

// Where hosts begin a bake.
class CLightmapBuilder final : public ILightmapBuilder {
public:
    // Both are borrowed and have to outlive the builder and the scenes that it creates.
    CLightmapBuilder(Shaders& shaders, Textures& textures) : shaders_(shaders), textures_(textures) {}

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    bool buildAtlas(const AtlasParams& params, IBaseMesh* mesh, CVector2* coords, uint32_t stride,
                    const uint8_t* faceMask, AtlasResult* result) override;
    bool buildAtlasFromSignal(const AtlasParams& params, IBaseMesh* mesh, CVector2* coords, uint32_t stride,
                              const FaceSignal* signals, AtlasResult* result) override;
    ILightmapBuilderScene* createScene(float gridCellSize, uint32_t threads, IErrorSink* sink) override;

private:
    Shaders& shaders_;
    Textures& textures_;
};

}  // namespace renderer

#pragma once

#include "effects/effectparameters.h"

#include <boost/container/small_vector.hpp>
#include <string>

namespace renderer {

class CEffectCustomBase;

// The lights that reach an object, with what its passes need to set them.
struct DrawnLights {
    struct Light {
        const IEffectLightData* light;
        ColorRGB weight;
    };
    // Baked light of one channel of the scene, a page for each light input of the effect.
    struct Lightmap {
        struct Page {
            ComPtr<IDirect3DBaseTexture9> texture;
            ComPtr<IDirect3DVertexBuffer9> coordinates;  // null for `getDefaultLightmapCoords`
        };
        uint32_t channel;
        std::vector<Page> pages;
    };
    // The same, kept at the vertices.
    struct VertexLightmap {
        uint32_t channel;
        std::vector<ComPtr<IDirect3DVertexBuffer9>> colors;
    };

    boost::container::small_vector<Light, 2> lights;
    std::vector<const EffectPointLight*> points;  // that move
    std::vector<Lightmap> lightmaps;
    std::vector<VertexLightmap> vertexLightmaps;
};

// One material on one object, as its shaders see it.
struct DrawnMaterial {
    const CEffectCustomBase& effect;
    CEffectParameters& material;
    CEffectRenderData& object;
    DrawnLights lights = {};
    std::string switches = {};  // the values that choose code, as the names of shaders have them
};

}  // namespace renderer

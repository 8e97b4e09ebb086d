#pragma once

#include "effects/renderqueue.h"

#include <map>
#include <optional>
#include <string>

namespace renderer {

class CEffectParameters;
class CEffectRenderData;
class CShadowReceiverGroup;
class Effects;
class RegisterListReader;

// Passes that draw alike whatever the material is. They have a pair of shaders for each transform provider.
enum class FixedPass : uint8_t {
    plain,  // one colour
    depth,
    fogDepth,
    fogDepthBySide,  // of a surface's front in blue and alpha, of its back in red and green. Takes shader model 3
    shadowDepth,
    secondShadowDepth,
    count
};

// Makes each pair when a first object needs it, and keeps it for all others.
class FixedShaders {
public:
    struct Pair {
        ComPtr<IDirect3DVertexShader9> vertexShader;
        ComPtr<IDirect3DPixelShader9> pixelShader;
        std::string program;  // for CTransformProvider::setConstants, and then for setShadowConstants
        RenderKeyPtr key;     // for queues
    };

    explicit FixedShaders(Effects& effects) : effects_(effects) {}

    const Pair& get(FixedPass pass, uint32_t transformProvider);
    // What draws the shadows that fall on an object: as many passes as they need.
    const std::vector<Pair>& getShadowPasses(CShadowReceiverGroup& shadows, uint32_t transformProvider);

    // Sets how the vertices of a mesh lie, and how they are transformed. What follows in the program is the caller's.
    RegisterListReader setVertices(const Pair& pair, CEffectParameters& material, CEffectRenderData& object);

    // Fills the cache for all profiles.
    void pregenerate();

private:
    static constexpr uint32_t transformProviderCount = 2;

    Effects& effects_;
    std::optional<Pair> pairs_[static_cast<size_t>(FixedPass::count)][transformProviderCount];
    std::map<std::string, std::vector<Pair>, std::less<>> shadowPasses_[transformProviderCount];  // by the shadows' key
};

// The constants of the passes that write depths along the view: in the world, or from 0 to 32 in a fog.
inline constexpr float encodedFogDepth = 32;
void setDepthConstants(IDirect3DDevice9& device, IMaterialRenderChunkView& chunk, const CViewRenderInfo& view);
void setFogDepthConstants(IDirect3DDevice9& device, IMaterialRenderChunkView& chunk, const CViewRenderInfo& view,
                          const FogVolume& fog);
// For vertices that lie in the world, with a shader of one's own: it gives the pixels of a depth in a fog the scalar
// product of its vertex and this, as `Depth: TEXCOORD0`.
CVector4 fogDepthAxis(const CMatrix& view, const FogVolume& fog);
extern const std::string_view fogDepthPixels;

}  // namespace renderer

#pragma once

#include "effects/renderqueue.h"
#include "norvane/fog.h"

#include <string>

namespace renderer {

class CFogProvider;
class Effects;

// Plants are drawn with their colours, or only their outlines into the alpha of the picture, or how deep in a fog they
// stand.
enum class PlantPass : uint8_t { colors, alpha, fogDepth, count };

// What decides about the shaders of a meadow. The transformer only gives them entries of their own in the cache: its
// work is done when the vertices are written.
struct PlantShaderKind {
    FogType fog;
    uint8_t transformer, animator;  // their codes
    bool sways;
};

std::string writePlantVertexShader(const CFogProvider& fog, bool sways, PlantPass pass);
std::string writePlantPixelShader(const CFogProvider& fog, PlantPass pass);

struct PlantShaders {
    ComPtr<IDirect3DVertexShader9> vertexShader;
    ComPtr<IDirect3DPixelShader9> pixelShader;
    std::string program;  // the registers of "CameraPosition", then those of the fog for vertices and for pixels
    RenderKeyPtr key;     // for queues
};

// From the cache, or compiled when it has none or a damaged one.
PlantShaders getPlantShaders(Effects& effects, const PlantShaderKind& kind, PlantPass pass);

}  // namespace renderer

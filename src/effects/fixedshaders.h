#pragma once

#include <comptr.h>
#include <d3d9.h>
#include <map>
#include <optional>
#include <string>

namespace renderer {

class Effects;

// Passes that draw alike whatever the material is. They have a pair of shaders for each transform provider.
enum class FixedPass : uint8_t { invalidEffect };

// Makes each pair when a first object needs it, and keeps it for all others.
class FixedShaders {
public:
    struct Pair {
        ComPtr<IDirect3DVertexShader9> vertexShader;
        ComPtr<IDirect3DPixelShader9> pixelShader;
        std::string transformProgram;  // for CTransformProvider::setConstants
    };

    explicit FixedShaders(Effects& effects) : effects_(effects) {}

    const Pair& get(FixedPass pass, uint32_t transformProvider);

private:
    Effects& effects_;
    std::map<std::pair<FixedPass, uint32_t>, std::optional<Pair>> pairs_;
};

}  // namespace renderer

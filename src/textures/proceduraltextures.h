#pragma once

#include "textures/texture.h"

#include <map>

struct IVfs;

namespace renderer {

class RendererDevice;

// A texture that is known by name and made when somebody first asks for it: computed by a texture shader, or loaded
// from any image file.
struct ProceduralTexture {
    enum class Type { flat, cube, precomputed };

    Type type;
    WText fileName;  // of the shader or image, below "tex/"
    // For the computed ones; all have one level.
    uint32_t width = 0, height = 0;
    D3DFORMAT format = D3DFMT_UNKNOWN;

    // Null until then. One that could not be made has no content, and is not tried again.
    ComPtr<CTextureProcedural> texture = {};
};
using ProceduralTextures = std::map<std::string, ProceduralTexture, std::less<>>;

// From "tex/procedural.xml". Throws a std::runtime_error that says what is wrong with it.
ProceduralTextures loadProceduralTextures(const RendererDevice& device, IVfs& vfs);

// Null when that fails; the reason is logged.
ComPtr<IDirect3DBaseTexture9> createProceduralTexture(RendererDevice& device, IVfs& vfs,
                                                      const ProceduralTexture& declared);

}  // namespace renderer

#pragma once

#include "norvane/base.h"

#include <comptr.h>
#include <d3d9.h>

namespace renderer {

class CTextureBase;

// How the renderer sees an image of the host, whatever its kind.
struct CRImageImpl : IBase {
    static constexpr uint32_t id = 0x65bd93cd;

    virtual void prepare() = 0;                             // before the texture is used in a draw
    virtual ComPtr<IDirect3DTexture9> getD3DTexture() = 0;  // may be null
    virtual CTextureBase& getTextureBase() = 0;             // for materials that show it
};

}  // namespace renderer

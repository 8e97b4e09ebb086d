#pragma once

#include "image/image.h"

namespace device {

// Makes textures of finished images without copying them: the image's memory becomes the texture's own. Each device
// implements this beside IDirect3DDevice9, where a dynamic_cast finds it. Sizes, levels and format are the image's, the
// usage is 0; otherwise the calls are CreateTexture and CreateCubeTexture, and fail as they do.
struct ImageTextures {
    virtual HRESULT createTexture(const image::Image& image, D3DPOOL pool, IDirect3DTexture9** texture) = 0;
    virtual HRESULT createCubeTexture(const image::Image& image, D3DPOOL pool, IDirect3DCubeTexture9** texture) = 0;

protected:
    ~ImageTextures() = default;
};

}  // namespace device

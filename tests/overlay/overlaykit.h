#pragma once

#include "picture.h"
#include "textures/texturekit.h"

// Rooms that draw, unless they are told otherwise, and what is then to be seen.
struct OverlayKit : TextureKit {
    OverlayKit() : OverlayKit({.configuration = drawing}) {}
    explicit OverlayKit(const Settings& settings) : TextureKit(settings) {}

    void clear(D3DCOLOR color = 0xFF000000) {
        ComPtr<IDirect3DSurface9> target;
        core.device()->GetRenderTarget(0, target.put());
        core.device()->ColorFill(target.get(), nullptr, color);
    }

    Picture picture() {
        ComPtr<IDirect3DSurface9> target;
        core.device()->GetRenderTarget(0, target.put());
        Picture picture = takePicture(target.get());
        for (size_t i = 3; i < picture.rgba.size(); i += 4) picture.rgba[i] = 0xFF;  // nobody sees its alpha
        return picture;
    }
};

#pragma once

#include "core/indexbuffers.h"
#include "core/internalresources.h"
#include "core/screenquads.h"
#include "picture.h"
#include "textures/texturekit.h"

// What the overlay stands on. It draws, unless it only records.
struct OverlayKit : TextureKit {
    explicit OverlayKit(const renderer::RendererOptions& options = {}, uint32_t width = 64, uint32_t height = 48)
        : TextureKit(u"<renderer/>", options, {.width = width, .height = height}) {}

    void clear(D3DCOLOR color = 0xFF000000) {
        ComPtr<IDirect3DSurface9> target;
        device.device()->GetRenderTarget(0, target.put());
        device.device()->ColorFill(target.get(), nullptr, color);
    }

    Picture picture() {
        ComPtr<IDirect3DSurface9> target;
        device.device()->GetRenderTarget(0, target.put());
        Picture picture = takePicture(target.get());
        for (size_t i = 3; i < picture.rgba.size(); i += 4) picture.rgba[i] = 0xFF;  // nobody sees its alpha
        return picture;
    }

    renderer::CVBManager vertexBuffers{device};
    renderer::CIBManager indexBuffers{device};
    renderer::VDeclManager declarations{device};
    renderer::InternalResources internals{device};
    renderer::ScreenQuads quads{device, vertexBuffers, declarations, internals};
};

// What the renderer creates and lends of this room.

#include "core/renderer.h"
#include "foundation/errors.h"
#include "textures/builderimage.h"
#include "textures/imagecomposerbuilder.h"
#include "textures/renderimages.h"
#include "textures/texturebuilder.h"
#include "textures/texturelibrary.h"
#include "textures/texturemanager.h"

namespace renderer {

namespace {

// The image takes over the texture's reference, and detach passes the image's own reference to the
// caller.
IImage* toImage(CTextureManager& textures, TexturePtr texture) {
    return ComPtr(new CRImage(textures, std::move(texture))).detach();
}

// A picture that the device refuses is none, unless the device will bring it when it comes back.
template <typename Image>
Image* usable(const RendererDevice& device, ComPtr<Image> image) {
    // The condition is the whole "or": a texture or a lost device lets the image go out. Otherwise
    // the ComPtr releases it on return and the caller gets null.
    return image->getD3DTexture() || device.isDeviceLost() ? image.detach() : nullptr;
}

}  // namespace

ITextureLibrary* CRenderer::getTextureLibrary() {
    return textureLibrary_.get();
}

ITextureBuilder* CRenderer::getTextureBuilder() {
    return textureBuilder_.get();
}

// Works in full screen alone, where the front buffer has the size of the back buffer.
ITBImage* CRenderer::createImageFromFrontBuffer() {
    const D3DPRESENT_PARAMETERS& screen = presentParameters();
    if (screen.Windowed) return nullptr;
    try {
        const auto picture =
            createScratchTexture(*device(), screen.BackBufferWidth, screen.BackBufferHeight, D3DFMT_X8R8G8B8);
        ComPtr<IDirect3DSurface9> front;
        // Direct3D hands out the front buffer only as A8R8G8B8, so the picture passes through this
        // surface and is then copied into the X8R8G8B8 texture.
        if (FAILED(device()->CreateOffscreenPlainSurface(screen.BackBufferWidth, screen.BackBufferHeight,
                                                         D3DFMT_A8R8G8B8, D3DPOOL_SCRATCH, front.put(), nullptr)) ||
            FAILED(device()->GetFrontBufferData(0, front.get())))
            return nullptr;
        // The storage wraps the texture made above, so the copy into its surface 0 fills that
        // texture.
        StoragePtr storage = createImageStorage(ComPtr<IDirect3DBaseTexture9>(picture.get()));
        copyTexels(*front, *storage->getSurface(0));
        return new CTBImage(std::move(storage));
    } catch (const std::exception&) {
        return nullptr;
    }
}

IImageComposerBuilder* CRenderer::createImageComposerBuilder() {
    return new CImageComposerBuilder(*this);
}

IImage* CRenderer::loadImage(const WChar* name, IErrorSink* sink) {
    try {
        TexturePtr texture = textureLibrary_->getTextureByName(name);
        // A name that the library does not know is tried as a file: "stone" becomes "stone.tex".
        if (!texture) texture = textures_->loadTextureFile(WText(name) + u".tex", false);
        // Thrown for the handler below, so that a missing texture is reported like a failure while
        // loading.
        if (!texture) throw gen_exception(u"can't load image \"" + WText(name) + u'"');
        return toImage(*textures_, std::move(texture));
    } catch (const std::exception& error) {
        reportError(sink, error);
        return nullptr;
    }
}

// Unlike loadImage it has no file to fall back on, as an identifier gives no file name.
IImage* CRenderer::createImage(uint64_t identifier, IErrorSink* sink) {
    try {
        TexturePtr texture = textureLibrary_->getTexture(identifier, false);
        if (!texture) throw std::runtime_error("can't load image");
        return toImage(*textures_, std::move(texture));
    } catch (const std::exception& error) {
        reportError(sink, error);
        return nullptr;
    }
}

IImageRT* CRenderer::createImageRT(uint32_t width, uint32_t height, bool alpha) {
    return usable(*this, ComPtr(new CRImageRT(*textures_, this, width, height, alpha)));
}

IImageCustom* CRenderer::createImageCustom(uint32_t width, uint32_t height, bool alpha) {
    return usable(*this, ComPtr(new CRImageCustom(*textures_, width, height, alpha)));
}

}  // namespace renderer

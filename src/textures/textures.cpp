/*
 * Makes the images that hosts ask for: from named or numbered library textures, from picture
 * files, as empty ones to draw or write into, or as a copy of the screen. Each request finds or
 * makes a texture or storage, wraps it in an image object and returns a bare pointer.
 * makeMovingTools() is a separate step after construction, because the conversion tools it hands
 * to the manager are compiled from the shaders and composer nodes.
 */
#include "textures/textures.h"

#include "foundation/errors.h"
#include "foundation/text.h"
#include "textures/builderimage.h"
#include "textures/imagecomposerbuilder.h"
#include "textures/renderimages.h"

namespace renderer {

namespace {

// A picture that the device refuses is none, unless the device will bring it when it comes back.
template <typename Image>
Image* usable(const RendererDevice& device, ComPtr<Image> image) {
    if (!image->getD3DTexture() && !device.isDeviceLost()) throw std::runtime_error("can't create image");
    // detach() gives up the reference without releasing it, so the caller now owns the image. When
    // the line above throws, the ComPtr still holds the image and releases it.
    return image.detach();
}

void check(HRESULT result) {
    if (FAILED(result)) throw std::runtime_error("can't read the screen");
}

}  // namespace

// Members are built in the order the class declares them, not in the order of this list. library_
// takes manager_ and the address of builder_, so both must stay declared before it.
Textures::Textures(Core& core, Shaders& shaders, IXmlReaderNode& configuration)
    : core_(core),
      shaders_(shaders),
      builder_(*core.device()),
      manager_(core, configuration),
      library_(manager_, &builder_, [&core] { core.notifyCallbacks(); }),
      composerNodes_(core, core.vfs()) {}

void Textures::makeMovingTools() {
    manager_.setMovingTools(makeMovingTextureTools(shaders_, composerNodes_));
}

IImage* Textures::loadImage(const WChar* name) {
    // The library is asked first, so its name wins over a file of the same name. For the file,
    // ".tex" is added here: "stone" becomes tex/stone.tex.
    TexturePtr texture = library_.getTextureByName(name);
    if (!texture) texture = manager_.loadTextureFile(WText(name) + u".tex", false);
    if (!texture) {
        core_.log("No texture of the library, nor a picture: tex/" + wideToUtf8(name) + ".tex", LogLevel::error);
        throw gen_exception(u"can't load image \"" + WText(name) + u'"');
    }
    return ComPtr(new CRImage(manager_, std::move(texture))).detach();
}

IImage* Textures::createImage(uint64_t identifier) {
    TexturePtr texture = library_.getTexture(identifier, false);
    if (!texture) throw std::runtime_error("can't load image");
    return ComPtr(new CRImage(manager_, std::move(texture))).detach();
}

IImageRT* Textures::createImageRT(uint32_t width, uint32_t height, bool alpha) {
    return usable(core_, ComPtr(new CRImageRT(manager_, width, height, alpha)));
}

IImageCustom* Textures::createImageCustom(uint32_t width, uint32_t height, bool alpha) {
    return usable(core_, ComPtr(new CRImageCustom(manager_, width, height, alpha)));
}

ITBImage* Textures::createImageFromFrontBuffer() {
    const D3DPRESENT_PARAMETERS& screen = core_.presentParameters();
    // In a window the front buffer is the whole desktop, so a surface of the back buffer's size
    // would not fit it.
    if (screen.Windowed) throw std::runtime_error("only a full screen can be read");
    IDirect3DDevice9& device = *core_.device();
    const auto picture = createScratchTexture(device, screen.BackBufferWidth, screen.BackBufferHeight, D3DFMT_X8R8G8B8);
    ComPtr<IDirect3DSurface9> front;
    // GetFrontBufferData delivers A8R8G8B8 whatever the screen's format is, so the picture without
    // alpha needs this second surface and a copy.
    check(device.CreateOffscreenPlainSurface(screen.BackBufferWidth, screen.BackBufferHeight, D3DFMT_A8R8G8B8,
                                             D3DPOOL_SCRATCH, front.put(), nullptr));
    check(device.GetFrontBufferData(0, front.get()));
    // The storage wraps the picture itself, so the copy into its surface 0 fills the picture.
    StoragePtr storage = createImageStorage(ComPtr<IDirect3DBaseTexture9>(picture.get()));
    copyTexels(*front, *storage->getSurface(0));
    return new CTBImage(std::move(storage));
}

IImageComposerBuilder* Textures::createImageComposerBuilder() {
    return new CImageComposerBuilder(shaders_, composerNodes_);
}

}  // namespace renderer

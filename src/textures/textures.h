#pragma once

#include "shaders/shaders.h"
#include "textures/imagecomposerlibrary.h"
#include "textures/texturebuilder.h"
#include "textures/texturelibrary.h"
#include "textures/texturemanager.h"

namespace renderer {

// Everything that comes from texture files, and the images that hosts make.
class Textures {
public:
    Textures(Core& core, Shaders& shaders, IXmlReaderNode& configuration);

    // Compiles what textures that move draw themselves with, once there are caches.
    void makeMovingTools();

    CTextureManager& manager() { return manager_; }
    CTextureLibrary& library() { return library_; }
    CTextureBuilder& builder() { return builder_; }
    const CImageComposerLibrary& composerNodes() const { return composerNodes_; }

    // As in IRenderer. What cannot be made is an exception.
    IImage* loadImage(const WChar* name);
    IImage* createImage(uint64_t texture);
    IImageRT* createImageRT(uint32_t width, uint32_t height, bool alpha);
    IImageCustom* createImageCustom(uint32_t width, uint32_t height, bool alpha);
    ITBImage* createImageFromFrontBuffer();
    IImageComposerBuilder* createImageComposerBuilder();

private:
    Core& core_;
    Shaders& shaders_;
    CTextureBuilder builder_;
    CTextureManager manager_;
    CTextureLibrary library_;
    CImageComposerLibrary composerNodes_;
};

}  // namespace renderer

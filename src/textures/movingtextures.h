#pragma once

#include "core/rendererdevice.h"
#include "norvane/imagecomposer.h"

namespace renderer {

class CImageComposerLibrary;
class Shaders;

// What textures that move draw themselves with. The renderer has it only after its first textures.
struct MovingTextureTools {
    ReleasePtr<IImageComposer> videoConversion;  // image 0 from luma and chroma to colours
    ReleasePtr<IImageComposer> frameBlend;       // from image 0 to image 1, as far as float 0 says
    IDirect3DTexture9* black = nullptr;          // in place of a video that cannot be opened
};

// Throws std::runtime_error when a composer cannot be built.
MovingTextureTools makeMovingTextureTools(Shaders& shaders, const CImageComposerLibrary& nodes);

// Over all of the texture. The device's targets are as before afterwards.
void composeInto(RendererDevice& device, IDirect3DTexture9& texture, IImageComposer& composer, const IC_PARAMS& values);

}  // namespace renderer

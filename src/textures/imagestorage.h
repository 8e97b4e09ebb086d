#pragma once

#include "norvane/texturebuilder.h"
#include "textures/surfaces.h"

#include <functional>
#include <memory>
#include <string>

namespace renderer {

// What a picture of the texture builder consists of: a texture in system memory, or the frames of an animation. Its
// surfaces can be gone through, whatever it is.
//
// Operations throw std::exception when memory or the device refuses something.
class CTBImageStorage {
public:
    static constexpr uint32_t id = 0xa43d850f;

    virtual ~CTBImageStorage() = default;

    virtual ITBImageBase::Kind getKind() const = 0;
    virtual IBase* getInterface() = 0;  // leads back to the storage by `id`

    // Of a texture all levels of the first side, then those of the next; of an animation those of each frame.
    virtual uint32_t getSurfaceCount() = 0;
    virtual ComPtr<IDirect3DSurface9> getSurface(uint32_t index) = 0;

    virtual void generateMipmaps() = 0;
    // The same in another format, with the same contents or, where those are about to be replaced, with any.
    virtual std::unique_ptr<CTBImageStorage> convert(D3DFORMAT format, bool keepContents) = 0;
    virtual std::unique_ptr<CTBImageStorage> clone() = 0;
    virtual bool saveToStream(IWOStream& stream) = 0;
    virtual bool saveToFile(const WChar* nativePath) = 0;
};

using StoragePtr = std::unique_ptr<CTBImageStorage>;

// Null for pictures that somebody else made.
CTBImageStorage* storageOf(ITBImageBase& image);

// Of a flat or a cube texture in system memory.
StoragePtr createImageStorage(ComPtr<IDirect3DBaseTexture9> texture);
// Copies six pictures, see ITextureBuilder::createCubeImage. Throws std::runtime_error for those that do not fit.
StoragePtr createCubeStorage(ITBImage* const* images);

// An animation without frames, and one from a stream; `load` makes a picture of an image file, or gives null. Throws
// std::runtime_error for a stream that ends early, and for a frame that is no picture.
StoragePtr createPackStorage();
StoragePtr readPackStorage(IReadStream& stream, const std::function<ITBImage*(const std::string& file)>& load);

// Never drawn. Throws std::runtime_error. 0 levels are all of them, down to a single texel.
ComPtr<IDirect3DTexture9> createScratchTexture(IDirect3DDevice9& device, uint32_t width, uint32_t height,
                                               D3DFORMAT format, uint32_t levels = 1);

}  // namespace renderer

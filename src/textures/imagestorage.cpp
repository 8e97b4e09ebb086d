/*
 * Holds flat and cube textures in Direct3D's scratch pool and copies, converts, filters and saves
 * them with D3DX. One base class does the work for both, addressing every surface by a single
 * index made of side and level; the two derived classes add the interface that hosts see.
 * createImageStorage picks the class by the kind of texture. Changes of format or levels go into a
 * new texture, which the old one is copied to surface by surface.
 */
#include "textures/imagestorage.h"

#include "textures/texelinfo.h"

#include <d3dx9.h>
#include <stdexcept>

namespace renderer {

namespace {

using TextureRef = ComPtr<IDirect3DBaseTexture9>;

void check(HRESULT result, const char* text) {
    if (FAILED(result)) throw std::runtime_error(text);
}

TextureRef createCubeTexture(IDirect3DDevice9& device, uint32_t edge, D3DFORMAT format, uint32_t levels) {
    ComPtr<IDirect3DCubeTexture9> texture;
    // Scratch textures can be locked but not bound, and are free of the device's limits on sizes
    // and formats.
    check(device.CreateCubeTexture(edge, levels, 0, format, D3DPOOL_SCRATCH, texture.put(), nullptr),
          "can't create texture");
    return TextureRef(texture.get());
}

// What flat pictures and cubes have in common: nearly everything.
class TextureStorage : public CTBImageStorage {
public:
    explicit TextureStorage(TextureRef texture) : texture_(std::move(texture)) {}

    ITBImageBase::Kind getKind() const override { return isCube() ? ITBImageBase::cube : ITBImageBase::flat; }

    uint32_t getSurfaceCount() override { return sides() * levels(); }
    // The levels of a side lie together. In a cube with 4 levels, index 9 is side 9 / 4 = 2, level
    // 9 % 4 = 1.
    ComPtr<IDirect3DSurface9> getSurface(uint32_t index) override {
        return surfaceOf(*texture_, index / levels(), index % levels());
    }

    // Makes a texture with a full chain (0 levels), copies the top level of each side, and filters
    // the rest from it; an edge of 8 gives levels of 8, 4, 2 and 1. The old lower levels are
    // dropped. texture_ changes last, so a failure leaves the picture as it was, and surfaces
    // fetched earlier belong to the old texture.
    void generateMipmaps() override {
        const TextureRef result = createLike(0, describe(*getSurface(0)).Format);
        for (uint32_t side = 0; side < sides(); ++side)
            copyTexels(*surfaceOf(*texture_, side, 0), *surfaceOf(*result, side, 0));
        check(D3DXFilterTexture(result.get(), nullptr, 0, D3DX_DEFAULT), "can't generate mipmaps");
        texture_ = result;
    }

    StoragePtr convert(D3DFORMAT format, bool keepContents) override {
        // With the same number of levels, an index means the same side and level in both textures.
        StoragePtr result = createImageStorage(createLike(levels(), format));
        for (uint32_t i = 0; keepContents && i < getSurfaceCount(); ++i)
            copyTexels(*getSurface(i), *result->getSurface(i));
        return result;
    }
    // A conversion to the format it already has.
    StoragePtr clone() override { return convert(describe(*getSurface(0)).Format, true); }

    bool saveToStream(IWOStream& stream) override {
        ComPtr<ID3DXBuffer> file;
        // The buffer is only there when D3DX succeeded, so the order of the two conditions
        // matters.
        return SUCCEEDED(D3DXSaveTextureToFileInMemory(file.put(), D3DXIFF_DDS, texture_.get(), nullptr)) &&
               stream.write(file->GetBufferPointer(), file->GetBufferSize());
    }
    bool saveToFile(const WChar* nativePath) override { return save(nativePath, D3DXIFF_DDS); }

protected:
    bool save(const WChar* nativePath, D3DXIMAGE_FILEFORMAT format) const {
        return SUCCEEDED(D3DXSaveTextureToFileW(nativePath, format, texture_.get(), nullptr));
    }

    TextureRef texture_;

private:
    bool isCube() const { return isCubeTexture(texture_.get()); }
    uint32_t sides() const { return isCube() ? 6 : 1; }
    uint32_t levels() const { return texture_->GetLevelCount(); }

    // An empty texture of the same kind, on the same device and with the same top level size. A
    // cube needs just the width, as its sides are square.
    TextureRef createLike(uint32_t levelCount, D3DFORMAT format) {
        const D3DSURFACE_DESC size = describe(*getSurface(0));
        ComPtr<IDirect3DDevice9> device;
        check(texture_->GetDevice(device.put()), "can't create texture");
        if (isCube()) return createCubeTexture(*device, size.Width, format, levelCount);
        return TextureRef(createScratchTexture(*device, size.Width, size.Height, format, levelCount).get());
    }
};

class CTBImageStorage2D final : public TextureStorage, public ITBImage2D {
public:
    using TextureStorage::TextureStorage;

    IBase* getInterface() override { return static_cast<ITBImage2D*>(this); }

    void* query(uint32_t wanted) override {
        // Each base has its own address within the object, so the cast must come before the type
        // is lost in the void pointer.
        if (wanted == CTBImageStorage::id) return static_cast<CTBImageStorage*>(this);
        return wanted == ITBImage2D::id ? static_cast<ITBImage2D*>(this) : nullptr;
    }
    void getSize(uint32_t* width, uint32_t* height) override {
        const D3DSURFACE_DESC desc = describe(*getSurface(0));
        *width = desc.Width;
        *height = desc.Height;
    }
    // Locks a whole level. The pitch is the bytes from one row to the next, which can be more than
    // the texels take; it is left unset when the result is null. Each successful lock needs an
    // unlock of the same level.
    void* lock(uint32_t level, bool readOnly, uint32_t* pitch) override {
        D3DLOCKED_RECT locked;
        if (FAILED(flat().LockRect(level, &locked, nullptr, readOnly ? D3DLOCK_READONLY : 0))) return nullptr;
        *pitch = static_cast<uint32_t>(locked.Pitch);
        return locked.pBits;
    }
    void unlock(uint32_t level) override { flat().UnlockRect(level); }
    bool savePNG(const WChar* nativePath) override { return save(nativePath, D3DXIFF_PNG); }

private:
    // Holds because createImageStorage gives cube textures to the other class.
    IDirect3DTexture9& flat() { return static_cast<IDirect3DTexture9&>(*texture_); }
};

class CTBImageStorageCube final : public TextureStorage, public ITBImageCube {
public:
    using TextureStorage::TextureStorage;

    IBase* getInterface() override { return static_cast<ITBImageCube*>(this); }

    void* query(uint32_t wanted) override {
        if (wanted == CTBImageStorage::id) return static_cast<CTBImageStorage*>(this);
        return wanted == ITBImageCube::id ? static_cast<ITBImageCube*>(this) : nullptr;
    }
};

}  // namespace

CTBImageStorage* storageOf(ITBImageBase& image) {
    return queryInterface<CTBImageStorage>(image.getStorageInterface());
}

StoragePtr createImageStorage(TextureRef texture) {
    if (isCubeTexture(texture.get())) return std::make_unique<CTBImageStorageCube>(std::move(texture));
    return std::make_unique<CTBImageStorage2D>(std::move(texture));
}

// The order of the pictures is that of the cube's sides. All six are checked before the cube is
// made, and only their top levels are copied.
StoragePtr createCubeStorage(ITBImage* const* images) {
    ComPtr<IDirect3DSurface9> sides[6];
    D3DSURFACE_DESC first = {};
    for (size_t i = 0; i < std::size(sides); ++i) {
        CTBImageStorage* storage = images[i] ? storageOf(*images[i]) : nullptr;
        if (!storage || storage->getKind() != ITBImageBase::flat) throw std::runtime_error("image is not 2D");
        sides[i] = storage->getSurface(0);
        const D3DSURFACE_DESC desc = describe(*sides[i]);
        if (i == 0) first = desc;
        // Once each picture is square, comparing widths is enough: 256x128 fails here, 128x128
        // after a first of 256x256 fails on the next line.
        if (desc.Width != desc.Height) throw std::runtime_error("image cannot be rectangular");
        if (desc.Width != first.Width) throw std::runtime_error("images dimensions do not match");
        if (desc.Format != first.Format) throw std::runtime_error("images formats do not match");
    }
    ComPtr<IDirect3DDevice9> device;
    check(sides[0]->GetDevice(device.put()), "can't create texture");
    StoragePtr cube = createImageStorage(createCubeTexture(*device, first.Width, first.Format, 1));
    // The cube has one level, so surface i is side i.
    for (uint32_t i = 0; i < std::size(sides); ++i) copyTexels(*sides[i], *cube->getSurface(i));
    return cube;
}

ComPtr<IDirect3DTexture9> createScratchTexture(IDirect3DDevice9& device, uint32_t width, uint32_t height,
                                               D3DFORMAT format, uint32_t levels) {
    ComPtr<IDirect3DTexture9> texture;
    check(device.CreateTexture(width, height, levels, 0, format, D3DPOOL_SCRATCH, texture.put(), nullptr),
          "can't create texture");
    return texture;
}

}  // namespace renderer

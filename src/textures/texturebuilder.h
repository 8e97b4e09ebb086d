/*
 * Declares the builder behind ITextureBuilder, which turns files, pixels and packs into images. It
 * keeps nothing but the device between calls, so images are handed out as raw pointers that it
 * doesn't track.
 */
#pragma once

#include "norvane/texturebuilder.h"

#include <comptr.h>
#include <d3d9.h>

namespace renderer {

// Makes pictures that tools work on. It needs the device for its memory alone.
class CTextureBuilder final : public ITextureBuilder {
public:
    explicit CTextureBuilder(IDirect3DDevice9& device) : device_(&device) {}

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    ITBImage* loadImageFromMemory(const void* data, uint32_t size, bool* wasDDS) override;
    ITBImage* loadImageFromFile(const WChar* nativePath, bool* wasDDS) override;
    ITBImage* createImageFromPixels(const void* pixels, uint32_t width, uint32_t height, bool hasAlpha) override;
    ITBImage* createCubeImage(ITBImage* const* images) override;
    ITBImage* loadImagePack(IReadStream* stream) override;
    ITBImage* loadImagePackFromFile(const WChar* nativePath) override;
    ITBImage* createImagePack() override;
    ITBHImage* loadHDRImageFromMemory(const void* data, uint32_t size, bool* wasDDS, bool* wasFloat) override;
    ITBHImage* loadHDRImageFromFile(const WChar* nativePath, bool* wasDDS, bool* wasFloat) override;

private:
    // First step of both the plain and the HDR loader. Gives null when the data can't be decoded;
    // wasDDS may be null.
    ComPtr<IDirect3DBaseTexture9> loadScratchTexture(const void* data, uint32_t size, bool* wasDDS);

    // Held by reference count, so the device lasts at least as long as the builder.
    ComPtr<IDirect3DDevice9> device_;
};

}  // namespace renderer

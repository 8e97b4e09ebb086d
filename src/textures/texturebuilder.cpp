/*
 * Builds images for tools from encoded files, raw pixels, other images and packs. Encoded pictures
 * go through loadScratchTexture, which decodes them in the file's own format; the plain loader
 * wraps the result as it is, the HDR loader first converts it to four floats per texel. Variants
 * that take a path only open the file and pass its content on, and a pack sends its pictures
 * through the same decoder. A file that can't be opened gives null, as does a single picture that
 * can't be decoded.
 */
#include "textures/texturebuilder.h"

#include "foundation/errors.h"
#include "foundation/streams.h"
#include "textures/builderimage.h"
#include "textures/texelinfo.h"

#include <d3dx9.h>
#include <cstring>

namespace renderer {

namespace {

// Calls `load` with the bytes of a file.
template <typename Load>
auto withFile(const WChar* nativePath, Load load) -> decltype(load("", 0)) {
    return orNull([&]() -> decltype(load("", 0)) {
        const File file = openFile(nativePath, "rb");
        if (!file) return nullptr;
        const std::string bytes = fileToMemory(file.get());
        // The loaders take a 32-bit size, so larger files are refused instead of cut short.
        return bytes.size() <= UINT32_MAX ? load(bytes.data(), static_cast<uint32_t>(bytes.size())) : nullptr;
    });
}

}  // namespace

// Levels come from DDS files alone; pictures of other kinds have one.
ComPtr<IDirect3DBaseTexture9> CTextureBuilder::loadScratchTexture(const void* data, uint32_t size, bool* wasDDS) {
    D3DXIMAGE_INFO info;
    if (FAILED(D3DXGetImageInfoFromFileInMemory(data, size, &info))) return {};
    const bool isDDS = info.ImageFileFormat == D3DXIFF_DDS;
    // 0 would ask D3DX for a full chain of levels, so a file that names none counts as having one.
    const UINT levels = isDDS ? std::max(info.MipLevels, 1u) : 1;

    ComPtr<IDirect3DTexture9> flat;
    ComPtr<IDirect3DCubeTexture9> cube;
    // The file's own lengths are passed because D3DX_DEFAULT would round them up to powers of two.
    // A failure to decode, like a volume texture, leaves both pointers null, and so the result.
    if (info.ResourceType == D3DRTYPE_TEXTURE)
        D3DXCreateTextureFromFileInMemoryEx(device_.get(), data, size, info.Width, info.Height, levels, 0,
                                            D3DFMT_FROM_FILE, D3DPOOL_SCRATCH, D3DX_DEFAULT, D3DX_DEFAULT, 0, nullptr,
                                            nullptr, flat.put());
    if (info.ResourceType == D3DRTYPE_CUBETEXTURE)
        D3DXCreateCubeTextureFromFileInMemoryEx(device_.get(), data, size, info.Width, levels, 0, D3DFMT_FROM_FILE,
                                                D3DPOOL_SCRATCH, D3DX_DEFAULT, D3DX_DEFAULT, 0, nullptr, nullptr,
                                                cube.put());
    // Written on success only; otherwise the caller's variable stays as it was.
    if (wasDDS && (flat || cube)) *wasDDS = isDDS;
    return flat ? ComPtr<IDirect3DBaseTexture9>(flat.get()) : ComPtr<IDirect3DBaseTexture9>(cube.get());
}

ITBImage* CTextureBuilder::loadImageFromMemory(const void* data, uint32_t size, bool* wasDDS) {
    return orNull([&]() -> ITBImage* {
        auto texture = loadScratchTexture(data, size, wasDDS);
        return texture ? new CTBImage(createImageStorage(std::move(texture))) : nullptr;
    });
}

ITBImage* CTextureBuilder::loadImageFromFile(const WChar* nativePath, bool* wasDDS) {
    return withFile(nativePath,
                    [&](const void* data, uint32_t size) { return loadImageFromMemory(data, size, wasDDS); });
}

ITBHImage* CTextureBuilder::loadHDRImageFromMemory(const void* data, uint32_t size, bool* wasDDS, bool* wasFloat) {
    return orNull([&]() -> ITBHImage* {
        auto texture = loadScratchTexture(data, size, wasDDS);
        if (!texture) return nullptr;
        // Asked before the texture is moved away and converted, since the result is in floats
        // whatever the file held. The formats from R16F to A32B32G32R32F have consecutive values,
        // so two comparisons cover them.
        const D3DFORMAT format = getTextureFormat(texture.get());
        if (wasFloat) *wasFloat = format >= D3DFMT_R16F && format <= D3DFMT_A32B32G32R32F;
        return new CTBHImage(createImageStorage(std::move(texture))->convert(D3DFMT_A32B32G32R32F, true));
    });
}

ITBHImage* CTextureBuilder::loadHDRImageFromFile(const WChar* nativePath, bool* wasDDS, bool* wasFloat) {
    return withFile(nativePath, [&](const void* data, uint32_t size) {
        return loadHDRImageFromMemory(data, size, wasDDS, wasFloat);
    });
}

ITBImage* CTextureBuilder::createImageFromPixels(const void* pixels, uint32_t width, uint32_t height, bool hasAlpha) {
    return orNull([&] {
        const auto texture =
            createScratchTexture(*device_, width, height, hasAlpha ? D3DFMT_A8R8G8B8 : D3DFMT_X8R8G8B8);
        StoragePtr storage = createImageStorage(ComPtr<IDirect3DBaseTexture9>(texture.get()));
        const LockedSurface surface(storage->getSurface(0));
        // Source rows lie close together, while the surface's pitch may be larger, so each row is
        // copied alone. Both formats take 4 bytes per texel: a width of 3 gives rows of 12 bytes.
        const size_t rowSize = size_t{width} * 4;
        for (uint32_t row = 0; row < height; ++row)
            std::memcpy(surface.row(row), static_cast<const char*>(pixels) + row * rowSize, rowSize);
        return new CTBImage(std::move(storage));
    });
}

ITBImage* CTextureBuilder::createCubeImage(ITBImage* const* images) {
    return orNull([&] { return new CTBImage(createCubeStorage(images)); });
}

ITBImage* CTextureBuilder::loadImagePack(IReadStream* stream) {
    const auto load = [this](const std::string& file) {
        return loadImageFromMemory(file.data(), static_cast<uint32_t>(file.size()), nullptr);
    };
    return orNull([&] { return new CTBImage(readPackStorage(*stream, load)); });
}

ITBImage* CTextureBuilder::loadImagePackFromFile(const WChar* nativePath) {
    File file = openFile(nativePath, "rb");
    if (!file) return nullptr;
    // The stream takes over the file and ends with this call, so nothing that outlives the call
    // may hold on to it.
    CReadStream stream(std::move(file));
    return loadImagePack(&stream);
}

ITBImage* CTextureBuilder::createImagePack() {
    return new CTBImage(createPackStorage());
}

}  // namespace renderer

/*
 * Loads pictures from files or memory into textures and saves textures and surfaces as DDS or PNG.
 * Each loading call packs its arguments into a Wish and hands it to load, which opens the content,
 * picks a pixel format, checks the device's size limits, fits the picture and creates the texture.
 * Saving goes the other way: surfaces are locked, converted into an Image, encoded, and written to
 * a path or a buffer. Failures inside leave through require, check or a thrown Failure, and
 * resultOf around each public body supplies the HRESULT. Nothing is remembered from one call to
 * the next.
 */
#include "databuffer.h"
#include "device/imagetextures.h"
#include "image/convert.h"
#include "image/imagefile.h"
#include "image/surfaces.h"

#include <system.h>

#include <algorithm>
#include <fstream>

// The D3DX calls between files and textures.
namespace image {

namespace {

// What the caller of a loading call wants, with D3DX's values for "as in the file" and "you choose".
struct Wish {
    // The entry points fill this struct by position from a braced list, so a change of order here
    // must be made in each of those lists too.
    UINT width, height, levels;
    // Part of the wish so that load can refuse it: anything but 0 is turned down there.
    DWORD usage;
    D3DFORMAT format;
    D3DPOOL pool;
    DWORD filter, mipFilter;
    // Like the usage, colour key and palette are carried along just to be refused by load when
    // they are set.
    D3DCOLOR colorKey;
    const void* palette;
};

// Gives one edge of the texture. For a file edge of 300, a wish of 0 or D3DX_DEFAULT gives 512,
// D3DX_DEFAULT_NONPOW2 and D3DX_FROM_FILE give 300, and a wish of 128 gives 128. An edge of 256
// stays 256 under the default.
UINT edgeFor(UINT wish, UINT edge) {
    if (wish == D3DX_DEFAULT_NONPOW2 || wish == D3DX_FROM_FILE) return edge;
    return wish == 0 || wish == D3DX_DEFAULT ? std::bit_ceil(edge) : wish;
}

// Width and height are those of the finished texture, not of the file, so a picture that is made
// smaller also gets a shorter chain. Too large a wish is cut, not refused: where the full chain
// has 9 levels, 12 gives 9 and 3 gives 3.
UINT levelsFor(UINT wish, const Image& image, UINT width, UINT height) {
    const UINT all = fullLevelCount(width, height);
    if (wish == D3DX_FROM_FILE) return std::min(image.levels, all);
    return wish == 0 || wish == D3DX_DEFAULT ? all : std::min(wish, all);
}

// The file's picture as the caller wants it; the same memory when nothing has to be done.
Image fitted(const Image& image, const Wish& wish, const PixelFormat& format) {
    const UINT width = edgeFor(wish.width, image.width);
    const UINT height = edgeFor(wish.height, image.height);
    const UINT levels = levelsFor(wish.levels, image, width, height);
    const bool sameSize = width == image.width && height == image.height;
    // Formats are compared by address, so this shortcut needs both sides to point at the same
    // PixelFormat object.
    if (sameSize && levels == image.levels && image.format == &format) return image;

    const Image result(format, width, height, levels, image.faces);
    // At the same size the file's own levels are carried over; at another size they no longer fit,
    // so just the largest is resampled. With 4 levels in the file and 9 wanted, kept is 4 at the
    // same size and 1 otherwise.
    const UINT kept = sameSize ? std::min(levels, image.levels) : 1;
    for (UINT face = 0; face < image.faces; ++face) {
        for (UINT level = 0; level < kept; ++level) {
            // Runs even when the sizes agree, because the format may still differ between the two
            // sides.
            resample(image.texels(face, level), result.texels(face, level), filterOf(wish.filter, Filter::triangle),
                     edgesOf(wish.filter));
        }
        // The list starts with the last level that is already filled, as the source for the
        // smaller ones. With kept 4 and 9 levels it holds levels 3 to 8; with nothing left to make
        // it holds a single entry.
        std::vector<Texels> rest;
        for (UINT level = kept - 1; level < levels; ++level) rest.push_back(result.texels(face, level));
        fillLevels(rest, filterOf(wish.mipFilter, Filter::box), edgesOf(wish.mipFilter));
    }
    return result;
}

// Refuses a texture that the device cannot hold before its picture takes memory.
void checkSize(IDirect3DDevice9* device, const Wish& wish, const D3DXIMAGE_INFO& info, UINT skippedLevels) {
    D3DCAPS9 caps;
    check(device->GetDeviceCaps(&caps));
    // The level that will be the largest after skipping, held to the last one in the file.
    // Skipping 2 levels of a 4096 wide picture means that 1024 is compared with the limit, so a
    // file that is too large can still be loaded.
    const UINT top = std::min(skippedLevels, info.MipLevels - 1);
    require(edgeFor(wish.width, levelEdge(info.Width, top)) <= caps.MaxTextureWidth);
    require(edgeFor(wish.height, levelEdge(info.Height, top)) <= caps.MaxTextureHeight);
}

// The count sits in the upper bits of the mip filter. D3DX_DEFAULT has all bits set and would read
// as a large count, so it is singled out first.
UINT skippedLevels(DWORD mipFilter) {
    return mipFilter == D3DX_DEFAULT ? 0 : mipFilter >> D3DX_SKIP_DDS_MIP_LEVELS_SHIFT & D3DX_SKIP_DDS_MIP_LEVELS_MASK;
}

// The format of the texture: the caller's, or the file's; then the nearest that the device has, unless the caller
// insists on the file's.
const PixelFormat& formatFor(IDirect3DDevice9* device, const Wish& wish, D3DFORMAT inFile, bool cube) {
    // UNKNOWN and FROM_FILE both start from the file's format; they part at the next step, where
    // just UNKNOWN may be replaced.
    D3DFORMAT format = wish.format == D3DFMT_UNKNOWN || wish.format == D3DFMT_FROM_FILE ? inFile : wish.format;
    if (wish.format != D3DFMT_FROM_FILE) {
        // The call rewrites format in place. Size and levels are passed as null because edgeFor
        // and levelsFor settle them.
        check(cube ? D3DXCheckCubeTextureRequirements(device, nullptr, nullptr, wish.usage, &format, wish.pool)
                   : D3DXCheckTextureRequirements(device, nullptr, nullptr, nullptr, wish.usage, &format, wish.pool));
    }
    const PixelFormat* found = findPixelFormat(format);
    require(found);
    return *found;
}

FileContent fileAt(const char16_t* path) {
    require(path);
    return loadFile(platform::nativePath(path));
}

// Without memory the result merely points at the caller's bytes, which must then last as long as
// it is used. With memory it also holds a share of their ownership.
FileContent fileIn(const void* data, UINT size, const std::shared_ptr<uint8_t[]>& memory = nullptr) {
    require(data);
    return {{static_cast<const uint8_t*>(data), size}, memory};
}

// This overload and the next differ in the texture's type, which lets the load template call
// either by the same name.
HRESULT create(device::ImageTextures& device, const Image& image, D3DPOOL pool, IDirect3DTexture9** texture) {
    return device.createTexture(image, pool, texture);
}

HRESULT create(device::ImageTextures& device, const Image& image, D3DPOOL pool, IDirect3DCubeTexture9** texture) {
    return device.createCubeTexture(image, pool, texture);
}

// What all loading calls do. `open` gives the file's content.
template <typename Texture, typename Open>
HRESULT load(IDirect3DDevice9* device, Open open, const Wish& wish, D3DXIMAGE_INFO* info, Texture** texture) {
    return resultOf([&] {
        // Wishes that are not supported end the call here instead of being ignored silently.
        require(device && wish.usage == 0 && !wish.colorKey && !wish.palette);
        // Opened inside resultOf, so that a null path or null data ends in a result code as well.
        // The content stays in scope until the texture is created, since the picture may still use
        // its memory.
        const FileContent content = open();
        const ImageFile file = openImage(content);
        // Filled before the checks that follow, so the caller learns about the file even when its
        // kind, format or size is refused.
        if (info) *info = file.info;
        constexpr bool cube = std::is_same_v<Texture, IDirect3DCubeTexture9>;
        // A cube call needs a cube file and a plain call a plain one; a mismatch has its own code,
        // apart from that of require.
        if (file.info.ResourceType != (cube ? D3DRTYPE_CUBETEXTURE : D3DRTYPE_TEXTURE)) {
            throw Failure{D3DXERR_INVALIDDATA};
        }
        const PixelFormat& format = formatFor(device, wish, file.info.Format, cube);
        const UINT skipped = skippedLevels(wish.mipFilter);
        checkSize(device, wish, file.info, skipped);
        // The levels are skipped while reading, so fitted takes the largest remaining level for
        // the file's size.
        const Image image = fitted(file.read(skipped), wish, format);
        // The cast is to a reference and throws std::bad_cast for a device that does not also
        // implement ImageTextures.
        check(create(dynamic_cast<device::ImageTextures&>(*device), image, wish.pool, texture));
    });
}

// All levels of a texture, in memory.
Image imageOf(IDirect3DBaseTexture9* texture) {
    require(texture);
    Image image;
    for (UINT face = 0; face < faceCount(texture); ++face) {
        for (UINT level = 0; level < texture->GetLevelCount(); ++level) {
            const LockedSurface surface(surfaceOf(texture, face, level).get(), LockedSurface::Access::reading);
            const Texels& texels = surface.texels();
            // Size and format are known once the first surface is locked. That is level 0 of face
            // 0, so the image gets the full size and room for all faces and levels at once.
            if (!image.bytes) {
                image =
                    Image(*texels.format, texels.width, texels.height, texture->GetLevelCount(), faceCount(texture));
            }
            convert(texels, image.texels(face, level));
        }
    }
    return image;
}

std::vector<uint8_t> write(D3DXIMAGE_FILEFORMAT format, const Image& image) {
    // The format must be one that can be sampled, whichever file format is asked for.
    require(image.format->uses & sampled);
    require(format == D3DXIFF_DDS || format == D3DXIFF_PNG);
    return format == D3DXIFF_DDS ? writeDds(image) : writePng(image);
}

// An older file stays until the new one is complete.
void save(const char16_t* path, const std::vector<uint8_t>& bytes) {
    require(path);
    platform::UnfinishedFile unfinished(platform::nativePath(path));
    std::ofstream file(unfinished.path(), std::ios::binary);
    file.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    // Closing writes out what is still buffered, and a full disk may show just then, so the stream
    // is tested afterwards. After a failed write finish is not called.
    file.close();
    if (!file || !unfinished.finish()) throw Failure{E_FAIL};
}

}  // namespace

}  // namespace image

using namespace image;

HRESULT D3DXGetImageInfoFromFileInMemory(const void* data, UINT size, D3DXIMAGE_INFO* info) {
    return resultOf([&] {
        // The caller's info is touched once the file was understood; on failure it keeps its old
        // content. A null info merely asks whether the content can be opened.
        const D3DXIMAGE_INFO found = openImage(fileIn(data, size)).info;
        if (info) *info = found;
    });
}

HRESULT D3DXCreateTextureFromFileInMemoryEx(IDirect3DDevice9* device, const void* data, UINT size, UINT width,
                                            UINT height, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                                            DWORD filter, DWORD mipFilter, D3DCOLOR colorKey, D3DXIMAGE_INFO* info,
                                            void* palette, IDirect3DTexture9** texture) {
    return load(
        device, [&] { return fileIn(data, size); },
        {width, height, levels, usage, format, pool, filter, mipFilter, colorKey, palette}, info, texture);
}

HRESULT D3DXCreateTextureFromFileInMemoryEx(IDirect3DDevice9* device, const std::shared_ptr<uint8_t[]>& data, UINT size,
                                            UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format,
                                            D3DPOOL pool, DWORD filter, DWORD mipFilter, D3DCOLOR colorKey,
                                            D3DXIMAGE_INFO* info, void* palette, IDirect3DTexture9** texture) {
    // Passing data a second time, as the owner, lets the content share the memory rather than
    // merely point into it.
    return load(
        device, [&] { return fileIn(data.get(), size, data); },
        {width, height, levels, usage, format, pool, filter, mipFilter, colorKey, palette}, info, texture);
}

HRESULT D3DXCreateTextureFromFileExW(IDirect3DDevice9* device, const char16_t* path, UINT width, UINT height,
                                     UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool, DWORD filter,
                                     DWORD mipFilter, D3DCOLOR colorKey, D3DXIMAGE_INFO* info, void* palette,
                                     IDirect3DTexture9** texture) {
    return load(
        device, [&] { return fileAt(path); },
        {width, height, levels, usage, format, pool, filter, mipFilter, colorKey, palette}, info, texture);
}

HRESULT D3DXCreateCubeTextureFromFileInMemoryEx(IDirect3DDevice9* device, const void* data, UINT size, UINT edge,
                                                UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool, DWORD filter,
                                                DWORD mipFilter, D3DCOLOR colorKey, D3DXIMAGE_INFO* info, void* palette,
                                                IDirect3DCubeTexture9** texture) {
    // The faces of a cube are square, so one edge serves as both width and height.
    return load(
        device, [&] { return fileIn(data, size); },
        {edge, edge, levels, usage, format, pool, filter, mipFilter, colorKey, palette}, info, texture);
}

HRESULT D3DXCreateCubeTextureFromFileInMemoryEx(IDirect3DDevice9* device, const std::shared_ptr<uint8_t[]>& data,
                                                UINT size, UINT edge, UINT levels, DWORD usage, D3DFORMAT format,
                                                D3DPOOL pool, DWORD filter, DWORD mipFilter, D3DCOLOR colorKey,
                                                D3DXIMAGE_INFO* info, void* palette, IDirect3DCubeTexture9** texture) {
    return load(
        device, [&] { return fileIn(data.get(), size, data); },
        {edge, edge, levels, usage, format, pool, filter, mipFilter, colorKey, palette}, info, texture);
}

HRESULT D3DXSaveSurfaceToFileW(const char16_t* path, D3DXIMAGE_FILEFORMAT format, IDirect3DSurface9* surface,
                               const void* palette, const RECT* rect) {
    return resultOf([&] {
        // Just whole surfaces can be saved: a rectangle or a palette is refused.
        require(surface && !palette && !rect);
        const LockedSurface locked(surface, LockedSurface::Access::reading);
        const Image image(*locked.texels().format, locked.texels().width, locked.texels().height);
        convert(locked.texels(), image.texels(0, 0));
        save(path, write(format, image));
    });
}

HRESULT D3DXSaveTextureToFileW(const char16_t* path, D3DXIMAGE_FILEFORMAT format, IDirect3DBaseTexture9* texture,
                               const void* palette) {
    return resultOf([&] {
        require(!palette);
        // A null texture is refused in imageOf, before the path is looked at.
        save(path, write(format, imageOf(texture)));
    });
}

HRESULT D3DXSaveTextureToFileInMemory(ID3DXBuffer** data, D3DXIMAGE_FILEFORMAT format, IDirect3DBaseTexture9* texture,
                                      const void* palette) {
    return resultOf([&] {
        // The pointer behind data is written in the last step, so a failed call leaves it as it
        // was.
        require(data && !palette);
        const std::vector<uint8_t> file = write(format, imageOf(texture));
        require(file.size() <= UINT32_MAX);  // a buffer cannot tell more of its size
        *data = platform::makeBuffer(std::as_bytes(std::span(file))).detach();
    });
}

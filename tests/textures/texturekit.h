/*
 * Makes DDS files in memory for tests and reads one pixel back from a finished texture. The
 * writing side creates a texture in the scratch pool, fills its surfaces and has D3DX save it; the
 * reading side copies a surface into a lockable one of 32 bits a pixel. Both let D3DX convert
 * between formats, so callers give and get colours as 0xAARRGGBB even for compressed textures.
 * Results of the Direct3D calls are not checked, so callers must pass sizes and formats that can
 * be created.
 */
#pragma once

#include "testrooms.h"

#include <d3dx9.h>
#include <functional>

// Rooms, and image files for them.
struct TextureKit : TestRooms {
    using TestRooms::TestRooms;

    // Image files of one colour.
    std::string flatImage(D3DCOLOR color, UINT width = 4, UINT height = 4, UINT levels = 1,
                          D3DFORMAT format = D3DFMT_A8R8G8B8) {
        ComPtr<IDirect3DTexture9> texture;
        core.device()->CreateTexture(width, height, levels, 0, format, D3DPOOL_SCRATCH, texture.put(), nullptr);
        // Asks the texture for its count, because levels may be 0, which makes the full chain down
        // to 1 by 1.
        for (UINT level = 0; level < texture->GetLevelCount(); ++level) {
            ComPtr<IDirect3DSurface9> surface;
            texture->GetSurfaceLevel(level, surface.put());
            fill(*surface, color);
        }
        return save(*texture);
    }
    std::string cubeImage(D3DCOLOR color, UINT edge = 4) {
        ComPtr<IDirect3DCubeTexture9> texture;
        core.device()->CreateCubeTexture(edge, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_SCRATCH, texture.put(), nullptr);
        for (unsigned face = 0; face < 6; ++face) {
            ComPtr<IDirect3DSurface9> surface;
            texture->GetCubeMapSurface(static_cast<D3DCUBEMAP_FACES>(face), 0, surface.put());
            // The number of the face is added to blue, the lowest byte: 0xFF000000 gives
            // 0xFF000005 for face 5. Blue must start at 0xFA or less, or the sum carries into
            // green.
            fill(*surface, color + face);
        }
        return save(*texture);
    }

    // Writes the colour to a plain surface of the same size first and leaves the conversion to
    // D3DX, so the target may have a format that cannot be written pixel by pixel, such as DXT.
    static void fill(IDirect3DSurface9& surface, D3DCOLOR color) {
        D3DSURFACE_DESC desc;
        surface.GetDesc(&desc);
        ComPtr<IDirect3DDevice9> device;
        ComPtr<IDirect3DSurface9> colors;
        surface.GetDevice(device.put());
        device->CreateOffscreenPlainSurface(desc.Width, desc.Height, D3DFMT_A8R8G8B8, D3DPOOL_SCRATCH, colors.put(),
                                            nullptr);
        D3DLOCKED_RECT locked;
        colors->LockRect(&locked, nullptr, 0);
        for (UINT y = 0; y < desc.Height; ++y)
            std::fill_n(reinterpret_cast<D3DCOLOR*>(static_cast<char*>(locked.pBits) + size_t{y} * locked.Pitch),
                        desc.Width, color);
        // The lock must end before D3DX reads the surface. Equal sizes make a filter needless, and
        // the last argument 0 turns the colour key off, so no colour is replaced.
        colors->UnlockRect();
        D3DXLoadSurfaceFromSurface(&surface, nullptr, nullptr, colors.get(), nullptr, nullptr, D3DX_FILTER_NONE, 0);
    }

    // DDS keeps the format with all levels and faces. The bytes are copied into the string, as the
    // buffer is released on return.
    static std::string save(IDirect3DBaseTexture9& texture) {
        ComPtr<ID3DXBuffer> file;
        D3DXSaveTextureToFileInMemory(file.put(), D3DXIFF_DDS, &texture, nullptr);
        return {static_cast<const char*>(file->GetBufferPointer()), file->GetBufferSize()};
    }
};

// An image file, painted pixel by pixel.
inline std::string paintImage(IDirect3DDevice9& device, UINT width, UINT height,
                              const std::function<D3DCOLOR(UINT x, UINT y)>& color) {
    ComPtr<IDirect3DTexture9> texture;
    device.CreateTexture(width, height, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_SCRATCH, texture.put(), nullptr);
    D3DLOCKED_RECT locked;
    texture->LockRect(0, &locked, nullptr, 0);
    // The function is called once for each pixel, row by row from the top. Rows start a pitch
    // apart, counted in bytes, so the offset is added before the cast.
    for (UINT y = 0; y < height; ++y)
        for (UINT x = 0; x < width; ++x)
            reinterpret_cast<D3DCOLOR*>(static_cast<char*>(locked.pBits) + size_t{y} * locked.Pitch)[x] = color(x, y);
    texture->UnlockRect(0);
    return TextureKit::save(*texture);
}

// The first pixel of a texture, as 0xAARRGGBB; 0 without one.
inline D3DCOLOR firstColor(IDirect3DBaseTexture9* texture) {
    if (!texture) return 0;
    ComPtr<IDirect3DSurface9> surface, color;
    // A cube is represented by its first side. Anything else is treated as a flat texture, so
    // volume textures must not be passed.
    if (texture->GetType() == D3DRTYPE_CUBETEXTURE)
        static_cast<IDirect3DCubeTexture9*>(texture)->GetCubeMapSurface(D3DCUBEMAP_FACE_POSITIVE_X, 0, surface.put());
    else
        static_cast<IDirect3DTexture9*>(texture)->GetSurfaceLevel(0, surface.put());
    D3DSURFACE_DESC desc;
    surface->GetDesc(&desc);
    ComPtr<IDirect3DDevice9> device;
    surface->GetDevice(device.put());
    device->CreateOffscreenPlainSurface(desc.Width, desc.Height, D3DFMT_A8R8G8B8, D3DPOOL_SCRATCH, color.put(),
                                        nullptr);
    D3DXLoadSurfaceFromSurface(color.get(), nullptr, nullptr, surface.get(), nullptr, nullptr, D3DX_FILTER_NONE, 0);
    D3DLOCKED_RECT locked;
    color->LockRect(&locked, nullptr, D3DLOCK_READONLY);
    // The first pixel lies at the very start of the locked memory, so the pitch is not needed.
    const D3DCOLOR result = *static_cast<const D3DCOLOR*>(locked.pBits);
    color->UnlockRect();
    return result;
}

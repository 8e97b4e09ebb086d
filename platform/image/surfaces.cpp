/*
 * Brings the texels of Direct3D surfaces into reach of the image functions, and builds the D3DX
 * calls for copying, mip levels and normal maps on that. A LockedSurface keeps a surface locked
 * while it lives and describes its memory as Texels, which the calls pass on to the resampling and
 * filtering code. Failures are thrown inside resultOf, so that locks are released on the way out
 * before the caller gets a result code.
 */
#include "image/surfaces.h"

#include "image/convert.h"

namespace image {

namespace {

// What a target shows, in memory that can be locked.
ComPtr<IDirect3DSurface9> readBack(IDirect3DSurface9* target, const D3DSURFACE_DESC& desc) {
    ComPtr<IDirect3DDevice9> device;
    check(target->GetDevice(device.put()));
    // Declared out here, because the target may point to it until the data has been copied.
    ComPtr<IDirect3DSurface9> resolved;
    // GetRenderTargetData does not take multisampled surfaces, so their samples are first merged
    // into a plain target.
    if (desc.MultiSampleType != D3DMULTISAMPLE_NONE) {
        check(device->CreateRenderTarget(desc.Width, desc.Height, desc.Format, D3DMULTISAMPLE_NONE, 0, FALSE,
                                         resolved.put(), nullptr));
        check(device->StretchRect(target, nullptr, resolved.get(), nullptr, D3DTEXF_NONE));
        target = resolved.get();
    }
    ComPtr<IDirect3DSurface9> copy;
    // The copy must have the size and format of the target and lie in system memory, or the
    // transfer is refused.
    check(device->CreateOffscreenPlainSurface(desc.Width, desc.Height, desc.Format, D3DPOOL_SYSTEMMEM, copy.put(),
                                              nullptr));
    check(device->GetRenderTargetData(target, copy.get()));
    return copy;
}

// A rectangle of a picture, or all of it. That of a compressed one need not keep to its blocks: those that it touches
// are unpacked into memory of its own.
struct Part {
    Part(const Texels& whole, const RECT* wanted) : texels(whole) {
        if (!wanted) return;
        RECT rect = *wanted;
        // Empty and reversed rectangles are refused too. The left and top edges are known to be 0
        // or more before the casts, which makes the other two positive.
        require(rect.left >= 0 && rect.top >= 0 && rect.left < rect.right && rect.top < rect.bottom &&
                static_cast<uint32_t>(rect.right) <= whole.width && static_cast<uint32_t>(rect.bottom) <= whole.height);
        if (whole.format->block) {
            // Moves the corner back to the start of its block. A rectangle from 5 to 10 across
            // starts at 4 and is 6 wide, so two blocks are unpacked; within them it runs from 1 to
            // 6.
            const LONG left = rect.left / 4 * 4, top = rect.top / 4 * 4;
            Texels blocks = whole;
            // In a compressed picture the pitch leads from one row of blocks to the next, and the
            // bytes are those of a block.
            blocks.bytes += static_cast<uint32_t>(top / 4) * whole.pitch +
                            static_cast<uint32_t>(left / 4) * size_t{whole.format->bytes};
            blocks.width = static_cast<uint32_t>(rect.right - left);
            blocks.height = static_cast<uint32_t>(rect.bottom - top);
            unpacked = Image(*findPixelFormat(D3DFMT_A8B8G8R8), blocks.width, blocks.height);
            texels = unpacked.texels(0, 0);
            convert(blocks, texels);
            rect = {rect.left - left, rect.top - top, rect.right - left, rect.bottom - top};
        }
        texels.bytes += static_cast<uint32_t>(rect.top) * texels.pitch +
                        static_cast<uint32_t>(rect.left) * size_t{texels.format->bytes};
        texels.width = static_cast<uint32_t>(rect.right - rect.left);
        texels.height = static_cast<uint32_t>(rect.bottom - rect.top);
    }

    // Owns the memory that the texels point into after unpacking, so a Part has to live as long as
    // its texels are used.
    Image unpacked;
    Texels texels;
};

}  // namespace

LockedSurface::LockedSurface(IDirect3DSurface9* surface, Access access, const RECT* rect) : surface_(surface) {
    D3DSURFACE_DESC desc;
    check(surface_->GetDesc(&desc));
    // From here on the copy is what gets locked. Its size and format are those of the target, so
    // the description and the rectangle still hold.
    if (access == Access::reading && desc.Usage & D3DUSAGE_RENDERTARGET) surface_ = readBack(surface_.get(), desc);
    D3DLOCKED_RECT locked;
    // If this fails, the constructor throws and the destructor does not run, so a surface that was
    // not locked is not unlocked.
    check(surface_->LockRect(&locked, rect, access == Access::reading ? D3DLOCK_READONLY : 0));
    texels_ = {findPixelFormat(desc.Format), desc.Width, desc.Height, static_cast<size_t>(locked.Pitch),
               static_cast<uint8_t*>(locked.pBits)};
    // The locked address already points to the corner of the rectangle; only the size is left to
    // correct.
    if (rect) {
        texels_.width = static_cast<uint32_t>(rect->right - rect->left);
        texels_.height = static_cast<uint32_t>(rect->bottom - rect->top);
    }
}

LockedSurface::~LockedSurface() {
    // A lock that was moved on has no surface here; this happens when the vector in
    // D3DXFilterTexture grows.
    if (surface_) surface_->UnlockRect();
}

ComPtr<IDirect3DSurface9> surfaceOf(IDirect3DBaseTexture9* texture, UINT face, UINT level) {
    ComPtr<IDirect3DSurface9> surface;
    if (texture->GetType() == D3DRTYPE_CUBETEXTURE) {
        auto* cube = static_cast<IDirect3DCubeTexture9*>(texture);
        check(cube->GetCubeMapSurface(static_cast<D3DCUBEMAP_FACES>(face), level, surface.put()));
    } else {
        check(static_cast<IDirect3DTexture9*>(texture)->GetSurfaceLevel(level, surface.put()));
    }
    return surface;
}

UINT faceCount(IDirect3DBaseTexture9* texture) {
    return texture->GetType() == D3DRTYPE_CUBETEXTURE ? 6 : 1;
}

Filter filterOf(DWORD filter, Filter usual) {
    // Must come first: the default has every bit set, and its low byte names no filter.
    if (filter == D3DX_DEFAULT) return usual;
    switch (filter & 0xFF) {
        case D3DX_FILTER_NONE: return Filter::none;
        case D3DX_FILTER_POINT: return Filter::point;
        case D3DX_FILTER_LINEAR: return Filter::linear;
        case D3DX_FILTER_TRIANGLE: return Filter::triangle;
        case D3DX_FILTER_BOX: return Filter::box;
        default: throw Failure{D3DERR_INVALIDCALL};
    }
}

Edges edgesOf(DWORD filter) {
    // The default would also seem to ask for mirroring, so it is excluded. A mirror flag for one
    // direction is enough to mirror in all.
    return filter != D3DX_DEFAULT && filter & D3DX_FILTER_MIRROR ? Edges::mirror : Edges::wrap;
}

}  // namespace image

using namespace image;

HRESULT D3DXLoadSurfaceFromSurface(IDirect3DSurface9* destination, const void* destinationPalette,
                                   const RECT* destinationRect, IDirect3DSurface9* source, const void* sourcePalette,
                                   const RECT* sourceRect, DWORD filter, D3DCOLOR colorKey) {
    return resultOf([&] {
        require(destination && source && !destinationPalette && !sourcePalette && !colorKey);
        const LockedSurface from(source, LockedSurface::Access::reading);
        const LockedSurface to(destination, LockedSurface::Access::writing, destinationRect);
        // The source is locked whole and cut here, since a lock on part of a compressed surface
        // would have to keep to its blocks.
        const Part part(from.texels(), sourceRect);
        resample(part.texels, to.texels(), filterOf(filter, Filter::triangle), edgesOf(filter));
    });
}

HRESULT D3DXFilterTexture(IDirect3DBaseTexture9* texture, const void* palette, UINT level, DWORD filter) {
    return resultOf([&] {
        // The default stands for the top level.
        const UINT first = level == D3DX_DEFAULT ? 0 : level;
        require(texture && !palette && first < texture->GetLevelCount());
        for (UINT face = 0; face < faceCount(texture); ++face) {
            // Both lists belong to one face. The locks must last until its levels are filled, and
            // are released before the next face begins.
            std::vector<LockedSurface> locks;
            std::vector<Texels> levels;
            for (UINT i = first; i < texture->GetLevelCount(); ++i) {
                // The first level is the source of those below it and is not written.
                const auto access = i == first ? LockedSurface::Access::reading : LockedSurface::Access::writing;
                locks.emplace_back(surfaceOf(texture, face, i).get(), access);
                levels.push_back(locks.back().texels());
            }
            fillLevels(levels, filterOf(filter, Filter::box), edgesOf(filter));
        }
    });
}

HRESULT D3DXComputeNormalMap(IDirect3DTexture9* texture, IDirect3DTexture9* source, const void* palette, DWORD flags,
                             DWORD channel, float amplitude) {
    return resultOf([&] {
        // Heights come from luminance alone; other channels, flags and palettes are refused.
        require(texture && source && !palette && !flags && channel == D3DX_CHANNEL_LUMINANCE);
        const LockedSurface heights(surfaceOf(source, 0, 0).get(), LockedSurface::Access::reading);
        const LockedSurface normals(surfaceOf(texture, 0, 0).get(), LockedSurface::Access::writing);
        // Each texel of the source gives one normal, so the top levels must match in size. Lower
        // levels are not touched.
        require(heights.texels().width == normals.texels().width && heights.texels().height == normals.texels().height);
        computeNormals(heights.texels(), normals.texels(), amplitude);
    });
}

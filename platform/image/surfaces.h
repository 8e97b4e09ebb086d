#pragma once

#include "image/filter.h"

#include <comptr.h>
#include <d3dx9.h>

#include <new>
#include <stdexcept>
#include <vector>

// Between the objects of a device and images in memory.
namespace image {

// A result code on its way to the caller.
struct Failure {
    HRESULT result;
};

inline void check(HRESULT result) {
    if (FAILED(result)) throw Failure{result};
}

// Refuses what the caller must not ask for.
inline void require(bool condition) {
    if (!condition) throw Failure{D3DERR_INVALIDCALL};
}

// Runs the work of a D3DX call, and answers as such calls do.
template <typename Work>
HRESULT resultOf(Work work) {
    try {
        work();
        return D3D_OK;
    } catch (const Failure& failure) {
        return failure.result;
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    } catch (const std::runtime_error&) {
        return D3DXERR_INVALIDDATA;
    }
}

// The texels of a surface, for as long as this lives. Render targets are read back, and cannot be written to.
class LockedSurface {
public:
    enum class Access { reading, writing };

    LockedSurface(IDirect3DSurface9* surface, Access access, const RECT* rect = nullptr);
    ~LockedSurface();
    LockedSurface(LockedSurface&&) = default;

    const Texels& texels() const { return texels_; }

private:
    ComPtr<IDirect3DSurface9> surface_;
    Texels texels_;
};

// A level of a texture; the face counts for cubes only.
ComPtr<IDirect3DSurface9> surfaceOf(IDirect3DBaseTexture9* texture, UINT face, UINT level);
UINT faceCount(IDirect3DBaseTexture9* texture);

// The filter that a caller of D3DX names, which may leave the choice to us. Flags for dithering are passed over:
// textures look the same whoever made them.
Filter filterOf(DWORD filter, Filter usual);
Edges edgesOf(DWORD filter);

}  // namespace image

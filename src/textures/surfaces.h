#pragma once

#include <comptr.h>
#include <d3d9.h>
#include <cstddef>
#include <cstdint>

namespace renderer {

// Single levels of textures, as this room reads and writes them on the CPU. What the device refuses is a
// std::runtime_error.

// Of a flat or a cube texture; a flat one has the side 0 alone.
ComPtr<IDirect3DSurface9> surfaceOf(IDirect3DBaseTexture9& texture, uint32_t side, uint32_t level);

D3DSURFACE_DESC describe(IDirect3DSurface9& surface);

// Between equal sizes: only the format may change.
void copyTexels(IDirect3DSurface9& source, IDirect3DSurface9& destination);
// The same picture in another format, in system memory.
ComPtr<IDirect3DSurface9> convertedCopy(IDirect3DSurface9& surface, D3DFORMAT format);

// The texels of a surface, for as long as this lives.
class LockedSurface {
public:
    explicit LockedSurface(ComPtr<IDirect3DSurface9> surface, DWORD flags = 0);
    ~LockedSurface() { surface_->UnlockRect(); }
    LockedSurface(const LockedSurface&) = delete;
    LockedSurface& operator=(const LockedSurface&) = delete;

    uint32_t width() const { return desc_.Width; }
    uint32_t height() const { return desc_.Height; }
    uint32_t pitch() const { return static_cast<uint32_t>(locked_.Pitch); }
    // A row of texels, or of blocks.
    template <typename Texel = char>
    Texel* row(uint32_t index) const {
        return reinterpret_cast<Texel*>(static_cast<char*>(locked_.pBits) + size_t{index} * pitch());
    }

private:
    ComPtr<IDirect3DSurface9> surface_;
    D3DSURFACE_DESC desc_;
    D3DLOCKED_RECT locked_;
};

}  // namespace renderer

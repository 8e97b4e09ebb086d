/*
 * Changes a wished size, level count and format into what the device can create. Both calls lead
 * to fit(), which limits the edges first, then counts the levels that they allow, and last looks
 * for a format. If the device refuses the wished one, the table is searched for the supported
 * format with the least distance. Results go back through the caller's pointers, of which the
 * absent ones are passed over.
 */
#include "image/surfaces.h"

#include <algorithm>

// What a device can make of a wished texture.
namespace image {

namespace {

// Whether the device can make such textures.
class Support {
public:
    Support(IDirect3DDevice9* device, DWORD usage, D3DRESOURCETYPE kind) : usage_(usage), kind_(kind) {
        check(device->GetDirect3D(direct3D_.put()));
        // The check of a format is made against the display mode, so it is asked for once and
        // kept.
        check(device->GetDisplayMode(0, &mode_));
    }

    // The usage is part of the question: a format that can be sampled may still be refused as a
    // render target.
    bool operator()(const PixelFormat& format) const {
        return SUCCEEDED(direct3D_->CheckDeviceFormat(D3DADAPTER_DEFAULT, D3DDEVTYPE_HAL, mode_.Format, usage_, kind_,
                                                      format.format));
    }

private:
    DWORD usage_;
    D3DRESOURCETYPE kind_;
    ComPtr<IDirect3D9> direct3D_;
    D3DDISPLAYMODE mode_;
};

// What a shader can tell of a channel.
Channel channelOf(const PixelFormat& format, int index) {
    // Blocks have no layout, so they count as 8 bits in each channel, alpha included.
    if (format.block) return {0, 8};
    const size_t stored = std::string_view("rgba").find(format.reads[index]);
    return stored < 4 ? format.layout.channels[stored] : Channel{};
}

bool isGrey(const PixelFormat& format) {
    return format.reads.starts_with("rrr");
}

// How badly a format stands in for another: lost channels count most, then lost range, lost precision, and memory.
uint32_t distance(const PixelFormat& wish, const PixelFormat& candidate) {
    // For A8R8G8B8, A1R5G5B5 costs 2 + 1000 * (3 + 3 + 3 + 7) = 16,002, but X8R8G8B8 costs
    // 1,008,004, because it loses alpha. Grey has its own penalty: its one channel is read three
    // times, so no colour would seem to be lost.
    uint32_t result = candidate.bytes + (isGrey(candidate) && !isGrey(wish) ? 1'000'000 : 0);
    for (int i = 0; i < 4; ++i) {
        const Channel wanted = channelOf(wish, i);
        const Channel given = channelOf(candidate, i);
        // What the wish does not have cannot be lost, so a candidate pays for more channels only
        // by its bytes.
        if (!wanted.bits) continue;
        if (!given.bits) result += 1'000'000;
        if (wanted.real && !given.real) result += 100'000;
        if (wanted.bits > given.bits) result += 1000u * (wanted.bits - given.bits);
    }
    return result;
}

D3DFORMAT nearest(D3DFORMAT wish, const Support& isSupported) {
    const PixelFormat* wanted = findPixelFormat(wish == D3DFMT_UNKNOWN ? D3DFMT_A8R8G8B8 : wish);
    require(wanted);
    // The wish itself may be a compressed format; as a substitute such formats are left out below.
    if (isSupported(*wanted)) return wanted->format;
    const PixelFormat* best = nullptr;
    for (const PixelFormat& format : pixelFormats()) {
        if (format.block || !(format.uses & sampled) || !isSupported(format)) continue;
        // Of equally distant formats the first in the table stays.
        if (!best || distance(*wanted, format) < distance(*wanted, *best)) best = &format;
    }
    if (!best) throw Failure{D3DERR_NOTAVAILABLE};
    return best->format;
}

HRESULT fit(IDirect3DDevice9* device, D3DRESOURCETYPE kind, UINT* width, UINT* height, UINT* levels, DWORD usage,
            D3DFORMAT* format, D3DPOOL pool) {
    return resultOf([&] {
        require(device);
        D3DCAPS9 caps;
        check(device->GetDeviceCaps(&caps));
        // Without a wish, 256.
        const auto clamp = [](UINT* edge, UINT most) {
            // The default is not held against the limit. Otherwise 0 becomes 1, and 5000 becomes
            // 4096 where that is the most.
            if (edge) *edge = *edge == D3DX_DEFAULT ? 256 : std::clamp(*edge, 1u, most);
        };
        clamp(width, caps.MaxTextureWidth);
        clamp(height, caps.MaxTextureHeight);
        if (levels) {
            // Uses the edges as limited above, so the order matters. 256 x 64 allows 9 levels. For
            // a cube, which gives no height, the width stands in for it.
            const UINT all = fullLevelCount(width ? *width : 1, height ? *height : width ? *width : 1);
            *levels = *levels == 0 ? all : std::min(*levels, all);
        }
        // The scratch pool takes every format that is known here.
        if (format && pool != D3DPOOL_SCRATCH) *format = nearest(*format, Support(device, usage, kind));
    });
}

}  // namespace

}  // namespace image

HRESULT D3DXCheckTextureRequirements(IDirect3DDevice9* device, UINT* width, UINT* height, UINT* levels, DWORD usage,
                                     D3DFORMAT* format, D3DPOOL pool) {
    return image::fit(device, D3DRTYPE_TEXTURE, width, height, levels, usage, format, pool);
}

// A cube has one edge for both directions; it goes in as the width.
HRESULT D3DXCheckCubeTextureRequirements(IDirect3DDevice9* device, UINT* edge, UINT* levels, DWORD usage,
                                         D3DFORMAT* format, D3DPOOL pool) {
    return image::fit(device, D3DRTYPE_CUBETEXTURE, edge, nullptr, levels, usage, format, pool);
}

/*
 * Answers questions about the default display adapter before a renderer exists. The constructor
 * creates the Direct3D object and reads the capabilities and the identifier once; simple getters
 * and the shader version check use these stored copies, while modes, formats and multisampling are
 * asked of Direct3D at each call. The two enumerations share anyMode, and getMaxAntialiasing
 * builds on multisampleLevels.
 */
#include "module/rendererdesc.h"

#include <system.h>
#include <algorithm>
#include <charconv>
#include <set>
#include <stdexcept>
#include <string>
#include <utility>

namespace renderer {

namespace {

constexpr D3DFORMAT desktopFormat = D3DFMT_X8R8G8B8;

// Calls `visit` with each display mode until it returns true; tells whether it did.
template <typename Visit>
bool anyMode(IDirect3D9& direct3D, Visit&& visit) {
    const UINT count = direct3D.GetAdapterModeCount(D3DADAPTER_DEFAULT, desktopFormat);
    for (UINT i = 0; i < count; ++i) {
        D3DDISPLAYMODE mode;
        // A mode that can't be read is skipped and does not end the search.
        if (SUCCEEDED(direct3D.EnumAdapterModes(D3DADAPTER_DEFAULT, desktopFormat, i, &mode)) && visit(mode))
            return true;
    }
    return false;
}

}  // namespace

CRendererDesc::CRendererDesc() : direct3D_(ComPtr<IDirect3D9>::adopt(Direct3DCreate9(D3D_SDK_VERSION))) {
    if (!direct3D_) throw std::runtime_error("can't initialize Direct3D");
    // The result is not checked: on failure caps_ keeps its zeros, and the version test in
    // isSM3HdrCapable then says no.
    direct3D_->GetDeviceCaps(D3DADAPTER_DEFAULT, D3DDEVTYPE_HAL, &caps_);
    direct3D_->GetAdapterIdentifier(D3DADAPTER_DEFAULT, 0, &adapter_);
    // adapter_ starts zeroed, so a failed query also leaves the description empty and ends here.
    if (!*adapter_.Description) throw std::runtime_error("there is no driver");
}

bool CRendererDesc::enumModes(IModeCallback* callback) {
    std::set<std::pair<UINT, UINT>> reported;
    return anyMode(*direct3D_, [&](const D3DDISPLAYMODE& mode) {
        if (mode.Width % 4 || mode.Height % 4) return false;
        // The adapter lists a size once per refresh rate. With 1024x768 at 60 and 75 Hz, the
        // second emplace inserts nothing, and the callback is not called again.
        return reported.emplace(mode.Width, mode.Height).second && callback->onMode(mode.Width, mode.Height);
    });
}

bool CRendererDesc::enumRefreshRates(IRefreshRateCallback* callback, uint32_t width, uint32_t height) {
    return anyMode(*direct3D_, [&](const D3DDISPLAYMODE& mode) {
        return mode.Width == width && mode.Height == height && callback->onRefreshRate(mode.RefreshRate);
    });
}

// The whole number at the start of a text like "512.0 MB".
uint64_t CRendererDesc::getVideoMemory() {
    const std::string text = platform::displayMemoryText();
    // Without any character but spaces, npos is cut down to the size, the range is empty and value
    // stays 0. For " 512.0 MB" start is 1, and parsing stops at the dot with 512.
    const size_t start = std::min(text.find_first_not_of(' '), text.size());
    uint64_t value = 0;
    std::from_chars(text.data() + start, text.data() + text.size(), value);
    return value;
}

bool CRendererDesc::isSM3HdrCapable() {
    if (caps_.VertexShaderVersion < D3DVS_VERSION(3, 0) || caps_.PixelShaderVersion < D3DPS_VERSION(3, 0)) return false;
    const auto supports = [&](D3DFORMAT format, DWORD usage) {
        return SUCCEEDED(direct3D_->CheckDeviceFormat(D3DADAPTER_DEFAULT, D3DDEVTYPE_HAL, desktopFormat, usage,
                                                      D3DRTYPE_TEXTURE, format));
    };
    return std::ranges::any_of(
        std::initializer_list<D3DFORMAT>{D3DFMT_A16B16G16R16F, D3DFMT_A32B32G32R32F}, [&](D3DFORMAT format) {
            // One format must pass both checks; a target in one and blending in the other is not
            // enough.
            return supports(format, D3DUSAGE_RENDERTARGET) &&
                   supports(format, D3DUSAGE_RENDERTARGET | D3DUSAGE_QUERY_POSTPIXELSHADER_BLENDING);
        });
}

uint32_t CRendererDesc::getMaxAntialiasing(bool hdr) {
    const uint32_t levels =
        hdr ? std::max(multisampleLevels(D3DFMT_A32B32G32R32F), multisampleLevels(D3DFMT_A16B16G16R16F))
            : multisampleLevels(desktopFormat);
    // Never below 1, even where multisampling is missing altogether.
    return std::max(levels, 1u);
}

// As many as the format and the depth buffer that goes with it have; 0 for none.
uint32_t CRendererDesc::multisampleLevels(D3DFORMAT format) const {
    const auto levels = [&](D3DFORMAT checked) {
        DWORD qualities = 0;
        const HRESULT result = direct3D_->CheckDeviceMultiSampleType(D3DADAPTER_DEFAULT, D3DDEVTYPE_HAL, checked, FALSE,
                                                                     D3DMULTISAMPLE_NONMASKABLE, &qualities);
        return SUCCEEDED(result) ? qualities : 0;
    };
    // Color and depth surfaces are used together, so the weaker one decides: 8 and 4 levels give
    // 4.
    return std::min(levels(format), levels(D3DFMT_D24S8));
}

}  // namespace renderer

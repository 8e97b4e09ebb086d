/*
 * Declares the object that answers what the machine's single adapter can do and that creates
 * devices. A device comes back here later: Device passes its capability and display mode queries
 * on to this class. The quality constant is an exclusive bound, so Device accepts multisample
 * qualities 0 to 2.
 */
#pragma once

#include "device/displaymodes.h"

#include <d3d9.h>

#include <optional>

namespace device {

// Qualities of multisampling: one, two and four samples a pixel, which OpenGL promises as well.
constexpr DWORD multiSampleQualities = 3;

// Direct3D's front door: what the machine can do, and how to get a device.
class Adapter final : public IDirect3D9 {
public:
    ULONG AddRef() override { return ++references_; }
    ULONG Release() override;
    UINT GetAdapterCount() override { return 1; }
    HRESULT GetAdapterIdentifier(UINT adapter, DWORD flags, D3DADAPTER_IDENTIFIER9* identifier) override;
    UINT GetAdapterModeCount(UINT adapter, D3DFORMAT format) override;
    HRESULT EnumAdapterModes(UINT adapter, D3DFORMAT format, UINT index, D3DDISPLAYMODE* mode) override;
    // Describes the adapter's own mode. Device::GetDisplayMode starts from this answer and puts
    // the back buffer's size over it in full screen.
    HRESULT GetAdapterDisplayMode(UINT adapter, D3DDISPLAYMODE* mode) override;
    HRESULT GetDeviceCaps(UINT adapter, D3DDEVTYPE type, D3DCAPS9* caps) override;
    HRESULT CheckDeviceFormat(UINT adapter, D3DDEVTYPE type, D3DFORMAT adapterFormat, DWORD usage,
                              D3DRESOURCETYPE resource, D3DFORMAT format) override;
    HRESULT CheckDepthStencilMatch(UINT adapter, D3DDEVTYPE type, D3DFORMAT adapterFormat, D3DFORMAT target,
                                   D3DFORMAT depthStencil) override;
    HRESULT CheckDeviceMultiSampleType(UINT adapter, D3DDEVTYPE type, D3DFORMAT format, BOOL windowed,
                                       D3DMULTISAMPLE_TYPE multiSample, DWORD* qualities) override;
    HRESULT CreateDevice(UINT adapter, D3DDEVTYPE type, HWND focusWindow, DWORD behaviour,
                         D3DPRESENT_PARAMETERS* parameters, IDirect3DDevice9** device) override;

private:
    const DisplayModes& modes();

    // Starts at one, so whoever constructs the adapter already holds a reference.
    ULONG references_ = 1;
    // Empty after construction. modes() hands out a reference, so a value must stay in place while
    // callers use it.
    std::optional<DisplayModes> modes_;
};

}  // namespace device

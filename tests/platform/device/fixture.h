/*
 * Makes the devices that tests draw with, by default with a back buffer of 64 x 64 and a depth and
 * stencil buffer, and resets the device hooks when a test ends.
 */
#pragma once

#include <comptr.h>
#include <d3d9.h>
#include <devicehooks.h>
#include <gtest/gtest.h>

#include <cstring>

inline D3DPRESENT_PARAMETERS inWindow(UINT width, UINT height) {
    // D3DSWAPEFFECT_COPY keeps the back buffer's pixels through Present, so a test can read them
    // afterwards. It allows just one back buffer. The stencil bits of D24S8 are needed by tests
    // that count in them.
    return {.BackBufferWidth = width,
            .BackBufferHeight = height,
            .BackBufferFormat = D3DFMT_UNKNOWN,
            .BackBufferCount = 1,
            .MultiSampleType = D3DMULTISAMPLE_NONE,
            .MultiSampleQuality = 0,
            .SwapEffect = D3DSWAPEFFECT_COPY,
            .hDeviceWindow = 0,
            .Windowed = TRUE,
            .EnableAutoDepthStencil = TRUE,
            .AutoDepthStencilFormat = D3DFMT_D24S8,
            .Flags = 0,
            .FullScreen_RefreshRateInHz = 0,
            .PresentationInterval = D3DPRESENT_INTERVAL_IMMEDIATE};
}

// The parameters are passed by value because CreateDevice may write the values it chose back into
// them.
inline ComPtr<IDirect3DDevice9> makeDevice(D3DDEVTYPE type, D3DPRESENT_PARAMETERS parameters = inWindow(64, 64),
                                           HWND window = 0) {
    const auto direct3D = ComPtr<IDirect3D9>::adopt(Direct3DCreate9(D3D_SDK_VERSION));
    ComPtr<IDirect3DDevice9> device;
    direct3D->CreateDevice(D3DADAPTER_DEFAULT, type, window, D3DCREATE_HARDWARE_VERTEXPROCESSING, &parameters,
                           device.put());
    return device;
}

// Puts the hooks back, so that no test feels another's.
struct HookGuard {
    ~HookGuard() { devicehooks::reset(); }
};

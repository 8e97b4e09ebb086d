#pragma once

#include "norvane/renderer.h"

#include <comptr.h>
#include <d3d9.h>

namespace renderer {

// What the first display adapter is and can do. Opens no device.
class CRendererDesc final : public IRendererDesc {
public:
    // Throws std::runtime_error when there is nothing to draw on.
    CRendererDesc();

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    uint32_t getVendorId() override { return adapter_.VendorId; }
    uint32_t getDeviceId() override { return adapter_.DeviceId; }
    void getDescription(ISafeString* description) override { description->assign(adapter_.Description); }
    bool enumModes(IModeCallback* callback) override;
    bool enumRefreshRates(IRefreshRateCallback* callback, uint32_t width, uint32_t height) override;
    uint64_t getVideoMemory() override;
    bool isSM3HdrCapable() override;
    uint32_t getMaxAntialiasing(bool hdr) override;
    uint32_t getMaxAnisotropy() override { return caps_.MaxAnisotropy; }

private:
    uint32_t multisampleLevels(D3DFORMAT format) const;

    ComPtr<IDirect3D9> direct3D_;
    D3DCAPS9 caps_ = {};
    D3DADAPTER_IDENTIFIER9 adapter_ = {};
};

}  // namespace renderer

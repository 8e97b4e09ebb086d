#pragma once

#include <comptr.h>
#include <d3d9.h>

namespace renderer {

// Puts the device's target, depth surface and viewport back when an off-screen pass ends, however it ends.
class CRenderTargetState {
public:
    explicit CRenderTargetState(IDirect3DDevice9& device) : device_(&device) {
        device.GetRenderTarget(0, target_.put());
        device.GetDepthStencilSurface(depth_.put());
        device.GetViewport(&viewport_);
    }
    ~CRenderTargetState() {
        if (!target_) return;  // moved, or the device was lost
        device_->SetRenderTarget(0, target_.get());
        device_->SetDepthStencilSurface(depth_.get());
        device_->SetViewport(&viewport_);
    }
    CRenderTargetState(CRenderTargetState&&) = default;

private:
    ComPtr<IDirect3DDevice9> device_;
    ComPtr<IDirect3DSurface9> target_;
    ComPtr<IDirect3DSurface9> depth_;
    D3DVIEWPORT9 viewport_ = {};
};

}  // namespace renderer

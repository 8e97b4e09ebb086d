#pragma once

#include <d3d9.h>

namespace renderer {

// A render state for one scope. Afterwards it has the value that the frame's other drawing expects, whatever it was
// before.
class ScopedRenderState {
public:
    // Changes nothing unless it is wanted.
    ScopedRenderState(IDirect3DDevice9& device, D3DRENDERSTATETYPE state, DWORD value, DWORD afterwards,
                      bool wanted = true)
        : device_(wanted ? &device : nullptr), state_(state), afterwards_(afterwards) {
        if (device_) device_->SetRenderState(state_, value);
    }
    ~ScopedRenderState() {
        if (device_) device_->SetRenderState(state_, afterwards_);
    }
    ScopedRenderState(const ScopedRenderState&) = delete;
    ScopedRenderState& operator=(const ScopedRenderState&) = delete;

private:
    IDirect3DDevice9* device_;
    D3DRENDERSTATETYPE state_;
    DWORD afterwards_;
};

// Draws only there, for one scope. A target that is set later brings its own area.
class ScopedScissor {
public:
    ScopedScissor(IDirect3DDevice9& device, const RECT& area) : test_(device, D3DRS_SCISSORTESTENABLE, TRUE, FALSE) {
        device.SetScissorRect(&area);
    }

private:
    ScopedRenderState test_;
};

}  // namespace renderer

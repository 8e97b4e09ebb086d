#pragma once

#include <d3d9.h>

namespace renderer {

// A render state for one scope. Afterwards it has the value that the frame's other drawing expects, whatever it was
// before.
class ScopedRenderState {
public:
    ScopedRenderState(IDirect3DDevice9& device, D3DRENDERSTATETYPE state, DWORD value, DWORD afterwards)
        : device_(device), state_(state), afterwards_(afterwards) {
        device_.SetRenderState(state_, value);
    }
    ~ScopedRenderState() { device_.SetRenderState(state_, afterwards_); }
    ScopedRenderState(const ScopedRenderState&) = delete;
    ScopedRenderState& operator=(const ScopedRenderState&) = delete;

private:
    IDirect3DDevice9& device_;
    D3DRENDERSTATETYPE state_;
    DWORD afterwards_;
};

}  // namespace renderer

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

// Leaves out what is not nearly opaque, for one scope.
class ScopedAlphaTest {
public:
    explicit ScopedAlphaTest(IDirect3DDevice9& device)
        : test_(device, D3DRS_ALPHATESTENABLE, TRUE, FALSE),
          function_(device, D3DRS_ALPHAFUNC, D3DCMP_GREATEREQUAL, D3DCMP_ALWAYS) {}

private:
    ScopedRenderState test_, function_;
};

// Draws into a part of the depth buffer's range, for one scope.
class ScopedDepthRange {
public:
    ScopedDepthRange(IDirect3DDevice9& device, float nearest, float farthest) : device_(device) {
        device_.GetViewport(&before_);
        D3DVIEWPORT9 part = before_;
        part.MinZ = nearest;
        part.MaxZ = farthest;
        device_.SetViewport(&part);
    }
    ~ScopedDepthRange() { device_.SetViewport(&before_); }
    ScopedDepthRange(const ScopedDepthRange&) = delete;
    ScopedDepthRange& operator=(const ScopedDepthRange&) = delete;

private:
    IDirect3DDevice9& device_;
    D3DVIEWPORT9 before_;
};

// A render state for one scope in the middle of other drawing, which gets its own value back.
class ScopedForeignState {
public:
    // Changes nothing unless it is wanted.
    ScopedForeignState(IDirect3DDevice9& device, D3DRENDERSTATETYPE state, DWORD value, bool wanted = true)
        : device_(wanted ? &device : nullptr), state_(state) {
        if (!device_) return;
        device_->GetRenderState(state_, &before_);
        device_->SetRenderState(state_, value);
    }
    ~ScopedForeignState() {
        if (device_) device_->SetRenderState(state_, before_);
    }
    ScopedForeignState(const ScopedForeignState&) = delete;
    ScopedForeignState& operator=(const ScopedForeignState&) = delete;

private:
    IDirect3DDevice9* device_;
    D3DRENDERSTATETYPE state_;
    DWORD before_ = 0;
};

}  // namespace renderer

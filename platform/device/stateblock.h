#pragma once

#include "device/declaration.h"
#include "device/lifetime.h"

#include <string>
#include <vector>

namespace device {

struct State;

// The states that were set while the device recorded, and no others. Small arrays, because blocks are applied thousands
// of times a frame.
class StateBlock final : public Object<IDirect3DStateBlock9> {
public:
    explicit StateBlock(Device& device) : Object(device, AtReset::mustBeGone) {}

    HRESULT Apply() override;

    void recordRender(DWORD state, DWORD value) { renderStates_.push_back({state, value}); }
    void recordSampler(DWORD sampler, DWORD state, DWORD value) { samplerStates_.push_back({sampler, state, value}); }
    void recordDeclaration(VertexDeclaration* declaration) { declaration_ = Held(declaration); }

    // "ZENABLE 0, 1.ADDRESSU 3"
    std::string text() const;

private:
    struct RenderState {
        DWORD state, value;
    };
    struct SamplerState {
        DWORD sampler, state, value;
    };

    std::vector<RenderState> renderStates_;
    std::vector<SamplerState> samplerStates_;
    Held<VertexDeclaration> declaration_;
};

}  // namespace device

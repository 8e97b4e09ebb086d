/*
 * Copies recorded render states, sampler states and a vertex declaration into the device's state
 * through its setters, so entries that equal what is already set mark nothing for the next draw,
 * and lists the same entries as text.
 */
#include "device/stateblock.h"

#include "device/device.h"

namespace device {

HRESULT StateBlock::Apply() {
    if (device().isRecordingStates()) return D3DERR_INVALIDCALL;
    device().noteApply(*this);
    State& state = device().state();
    for (const RenderState& entry : renderStates_) {
        // Recorded numbers have to be ones that findRenderState knows, since null has no change
        // mark to pass on.
        state.setRender(entry.state, entry.value, findRenderState(entry.state)->change);
    }
    for (const SamplerState& entry : samplerStates_) state.setSampler(entry.sampler, entry.state, entry.value);
    if (declaration_) state.setDeclaration(declaration_.get());
    return D3D_OK;
}

std::string StateBlock::text() const {
    std::string text;
    const auto add = [&](std::string name, DWORD value) {
        text += (text.empty() ? "" : ", ") + std::move(name) + " " + std::to_string(value);
    };
    for (const RenderState& entry : renderStates_) add(std::string(findRenderState(entry.state)->name), entry.value);
    for (const SamplerState& entry : samplerStates_) {
        add(std::to_string(entry.sampler) + "." + std::string(samplerStateName(entry.state)), entry.value);
    }
    if (declaration_) add(declaration_->fvf() ? "FVF" : "VertexDeclaration", declaration_->fvf());
    return text;
}

}  // namespace device

#pragma once

#include <d3d9.h>
#include <cstdint>

namespace renderer {

class RendererDevice;

// The base state that the device is in between draws. Code that changes a state puts it back to these values.

constexpr uint8_t noBlendKind = 0xFF;

// Only for the states that the table in defaultstates.cpp names; nobody changes another.
DWORD getDefaultRenderState(D3DRENDERSTATETYPE state);
bool hasDefaultRenderState(D3DRENDERSTATETYPE state);

// The value of a state while effects of a blend kind draw: 0 opaque, 1 adding, 2 alpha-tested, 3 alpha-tested and
// adding, 4 blended by alpha, 5 adding by alpha.
DWORD defaultStateFor(D3DRENDERSTATETYPE state, uint8_t blendKind);

// The filters follow the device's settings.
DWORD getDefaultSamplerState(const RendererDevice& device, D3DSAMPLERSTATETYPE state);

}  // namespace renderer

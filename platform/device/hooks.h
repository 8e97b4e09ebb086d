#pragma once

#include <devicehooks.h>

#include <optional>

// What the test hooks are set to, for the devices to ask.
namespace device::hooks {

// Whether a creation of that kind has to fail now. Counts it.
bool failsCreation(devicehooks::Kind kind);
bool isDirect3DHidden();
const std::vector<D3DDISPLAYMODE>& displayModes();  // empty: the real ones
bool isCardAssumed();
bool isRecordingStopped();
bool isRefused(D3DFORMAT format);
void hideFrom(D3DCAPS9& caps);
// Empty where the real one counts.
const std::string& vertexProfile();
const std::string& pixelProfile();

}  // namespace device::hooks

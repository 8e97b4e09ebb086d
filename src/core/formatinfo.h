#pragma once

#include <d3d9.h>
#include <string_view>

namespace renderer {

// What is told and counted of formats, also of those that this device never has.

// As people read it: "X8R8G8B8"; "n/a" for one that nobody knows.
std::string_view formatName(D3DFORMAT format);
bool formatHasAlpha(D3DFORMAT format);
// As the memory statistics count a texel; 0 for formats that textures do not have.
uint32_t bitsPerTexel(D3DFORMAT format);

}  // namespace renderer

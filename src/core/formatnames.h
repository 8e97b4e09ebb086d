#pragma once

#include <d3d9.h>
#include <string_view>

namespace renderer {

// The format as people read it: "X8R8G8B8"; "n/a" for one that nobody knows.
std::string_view formatName(D3DFORMAT format);

}  // namespace renderer

#pragma once

#include <comptr.h>
#include <d3dx9.h>

#include <span>
#include <string_view>

namespace platform {

// The blocks of memory in which D3DX functions answer.
ComPtr<ID3DXBuffer> makeBuffer(std::span<const std::byte> data);
// A text ends with a zero, and the buffer's size counts it.
ComPtr<ID3DXBuffer> makeBuffer(std::string_view text);

}  // namespace platform

/*
 * Hands out a shader's tokens: a null buffer asks for the size in bytes, and one too small is
 * refused.
 */
#include "device/shader.h"

#include <cstring>

namespace device {

HRESULT Shader::copyTokens(void* tokens, UINT* size) const {
    if (!size) return D3DERR_INVALIDCALL;
    const UINT bytes = static_cast<UINT>(tokens_.size() * sizeof(DWORD));
    if (tokens && *size < bytes) return D3DERR_INVALIDCALL;
    if (tokens) std::memcpy(tokens, tokens_.data(), bytes);
    *size = bytes;
    return D3D_OK;
}

}  // namespace device

/*
 * Defines vertex and pixel shaders, which survive a reset of the device. The shared base copies
 * the tokens, so the caller's array may go away, and owns the driver's program; both classes
 * answer GetFunction through copyTokens.
 */
#pragma once

#include "device/driver.h"
#include "device/lifetime.h"

#include <memory>
#include <span>
#include <vector>

namespace device {

// A vertex or pixel shader: its token stream, and what the driver made of it.
class Shader : public Lifetime {
public:
    Shader(Device& device, std::span<const DWORD> tokens, std::unique_ptr<DriverShader> program)
        : Lifetime(device, AtReset::survives), tokens_(tokens.begin(), tokens.end()), program_(std::move(program)) {}

    // The pointer is followed without a test, so a shader must be constructed with a program.
    DriverShader& program() const { return *program_; }

protected:
    HRESULT copyTokens(void* tokens, UINT* size) const;

private:
    std::vector<DWORD> tokens_;
    std::unique_ptr<DriverShader> program_;
};

class VertexShader final : public Object<IDirect3DVertexShader9, Shader> {
public:
    using Object::Object;
    HRESULT GetFunction(void* tokens, UINT* size) override { return copyTokens(tokens, size); }
};

class PixelShader final : public Object<IDirect3DPixelShader9, Shader> {
public:
    using Object::Object;
    HRESULT GetFunction(void* tokens, UINT* size) override { return copyTokens(tokens, size); }
};

}  // namespace device

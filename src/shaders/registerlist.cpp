/*
 * Feeds shader constants and textures to the device from the byte lists kept with a shader. Each
 * `setConstant` brings its value into vectors of four floats, walks one list, and lets
 * `setRegister` or `setRegisters` convert for the register set of each entry. A call uses up its
 * list even when that is empty, and nothing in the bytes says which value a list is for. So calls
 * have to come in the order in which the lists were written; one left out makes all later ones
 * read the wrong list.
 */
#include "shaders/registerlist.h"

#include "foundation/math.h"

#include <d3dx9.h>
#include <algorithm>
#include <array>
#include <cmath>

namespace renderer {

namespace {

// A value used in both float and integer registers has two entries. Both get the same vector, each
// converted for its own set.
void setInOneRegister(IDirect3DDevice9& device, ShaderStage stage, RegisterListReader& list, const CVector4& value) {
    forEachRegisters(list, false, [&](const ListedRegisters& registers) {
        setRegister(device, stage, registers.set, registers.first, value);
    });
}

void setIntegers(IDirect3DDevice9& device, ShaderStage stage, uint32_t index, const std::array<int32_t, 4>& value) {
    stage == ShaderStage::vertex ? device.SetVertexShaderConstantI(index, value.data(), 1)
                                 : device.SetPixelShaderConstantI(index, value.data(), 1);
}

// `columns` are those that the matrix has; a list cannot ask for more.
void setInColumns(IDirect3DDevice9& device, ShaderStage stage, RegisterListReader& list,
                  std::span<const CVector4> columns) {
    // `true` because entries of matrices carry a count byte. Left unread, it would be taken for
    // the kind of the next entry or for the start of the next list.
    forEachRegisters(list, true, [&](const ListedRegisters& registers) {
        // The count comes from the list, and `first` must not be asked for more than the span
        // holds. With the three columns of a `CMatrix`, an entry of four registers gets three, and
        // the last one keeps what it had.
        const auto count = std::min(registers.count, static_cast<uint32_t>(columns.size()));
        if (registers.set != D3DXRS_BOOL)
            return setRegisters(device, stage, registers.set, registers.first, columns.first(count));
        for (uint32_t i = 0; i < count; ++i) {
            // `setRegister` tests for not 0, so 0.5 would be true. Cut first, 0.5 gives false and
            // 1.5 gives true. A single float is not cut: there 0.5 sets the flag.
            const CVector4 flag = {std::trunc(columns[i].x), 0, 0, 0};  // as the integers would say
            setRegister(device, stage, registers.set, registers.first + i, flag);
        }
    });
}

}  // namespace

void setRegister(IDirect3DDevice9& device, ShaderStage stage, uint32_t registerSet, uint32_t index,
                 const CVector4& value) {
    const bool vertex = stage == ShaderStage::vertex;
    // Only these three sets are handled; with another one, nothing is sent.
    if (registerSet == D3DXRS_FLOAT4) {
        vertex ? device.SetVertexShaderConstantF(index, &value.x, 1)
               : device.SetPixelShaderConstantF(index, &value.x, 1);
    } else if (registerSet == D3DXRS_INT4) {
        const int32_t integers[] = {truncToInt(value.x), truncToInt(value.y), truncToInt(value.z), truncToInt(value.w)};
        vertex ? device.SetVertexShaderConstantI(index, integers, 1)
               : device.SetPixelShaderConstantI(index, integers, 1);
    } else if (registerSet == D3DXRS_BOOL) {
        // A bool register holds one value, so y, z and w are dropped.
        const BOOL flag = value.x != 0;
        vertex ? device.SetVertexShaderConstantB(index, &flag, 1) : device.SetPixelShaderConstantB(index, &flag, 1);
    }
}

void setRegisters(IDirect3DDevice9& device, ShaderStage stage, uint32_t registerSet, uint32_t first,
                  std::span<const CVector4> values) {
    const auto count = static_cast<uint32_t>(values.size());
    // Floats need no conversion and go in one call. This relies on the vectors lying in memory as
    // x, y, z, w without gaps.
    if (registerSet == D3DXRS_FLOAT4) {
        stage == ShaderStage::vertex ? device.SetVertexShaderConstantF(first, &values.data()->x, count)
                                     : device.SetPixelShaderConstantF(first, &values.data()->x, count);
    } else {
        for (uint32_t i = 0; i < count; ++i) setRegister(device, stage, registerSet, first + i, values[i]);
    }
}

void setConstant(IDirect3DDevice9& device, ShaderStage stage, RegisterListReader& list, bool value) {
    setInOneRegister(device, stage, list, {value ? 1.0f : 0.0f, 0, 0, 1});
}

void setConstant(IDirect3DDevice9& device, ShaderStage stage, RegisterListReader& list, int32_t value) {
    forEachRegisters(list, false, [&](const ListedRegisters& registers) {
        // A float has 24 bits of precision: 16777217 would arrive as 16777216. In the other branch
        // a bool register still gets the right answer, as no integer but 0 becomes 0.0.
        if (registers.set == D3DXRS_INT4)
            setIntegers(device, stage, registers.first, {value, 0, 0, 1});  // exact, where a float is not
        else
            setRegister(device, stage, registers.set, registers.first, {static_cast<float>(value), 0, 0, 1});
    });
}

void setConstant(IDirect3DDevice9& device, ShaderStage stage, RegisterListReader& list, float value) {
    setInOneRegister(device, stage, list, {value, 0, 0, 1});
}

void setConstant(IDirect3DDevice9& device, ShaderStage stage, RegisterListReader& list, const CVector4& value) {
    setInOneRegister(device, stage, list, value);
}

void setConstant(IDirect3DDevice9& device, ShaderStage stage, RegisterListReader& list, const CVector3& value) {
    setInOneRegister(device, stage, list, {value.x, value.y, value.z, 1});
}

void setConstant(IDirect3DDevice9& device, ShaderStage stage, RegisterListReader& list, const ColorRGB& value) {
    setInOneRegister(device, stage, list, {value.r, value.g, value.b, 1});
}

void setConstant(IDirect3DDevice9& device, ShaderStage stage, RegisterListReader& list, const CMatrix& value) {
    const auto& [r0, r1, r2, r3] = value.rows;
    // The rows have three components each, so the matrix yields three columns, with the fourth row
    // in their w. A last row of (5, 6, 7) puts 5, 6 and 7 there.
    const CVector4 columns[] = {{r0.x, r1.x, r2.x, r3.x}, {r0.y, r1.y, r2.y, r3.y}, {r0.z, r1.z, r2.z, r3.z}};
    setInColumns(device, stage, list, columns);
}

void setConstant(IDirect3DDevice9& device, ShaderStage stage, RegisterListReader& list, const CMatrix4& value) {
    CVector4 columns[4];
    for (int i = 0; i < 4; ++i) columns[i] = {value.m[0][i], value.m[1][i], value.m[2][i], value.m[3][i]};
    setInColumns(device, stage, list, columns);
}

void setTextureOnSamplers(IDirect3DDevice9& device, RegisterListReader& list, IDirect3DBaseTexture9* texture) {
    // One texture may be read through several samplers, and each of them gets it. The numbers are
    // used as they stand, which makes them samplers of the pixel stage.
    forEachSampler(list, [&](uint32_t sampler) { device.SetTexture(sampler, texture); });
}

void setTextureOnSamplersPoint(IDirect3DDevice9& device, RegisterListReader& list, IDirect3DBaseTexture9* texture) {
    forEachSampler(list, [&](uint32_t sampler) {
        device.SetTexture(sampler, texture);
        // These states belong to the sampler and not to the texture, so they stay for later draws
        // until they are set again.
        device.SetSamplerState(sampler, D3DSAMP_MINFILTER, D3DTEXF_POINT);
        device.SetSamplerState(sampler, D3DSAMP_MAGFILTER, D3DTEXF_POINT);
    });
}

}  // namespace renderer

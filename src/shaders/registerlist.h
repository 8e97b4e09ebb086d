#pragma once

#include "norvane/base.h"

#include <d3d9.h>
#include <span>
#include <string_view>

namespace renderer {

// Where a shader keeps a named value, as the byte lists that are written when the shader is made and walked before each
// draw. Lists carry neither names nor lengths: writer and reader go through the same values in the same order.
//
//   register list   one entry for each register set that the value is used in:
//                   kind (1 float, 2 integer, 3 bool; 0x80: another entry follows), register (2 bytes),
//                   and for matrices the number of registers (1 byte)
//   sampler list    sampler + 1 (0x80: another follows), a byte each;
//                   where textures can be either, 0x40 for one that is read as a cube
//
// A single 0 is an empty list: the shader does not use the value.

enum class ShaderStage : uint8_t { vertex, pixel };

// Reads lists one after the other. They come from cache files: what lies behind their end reads as 0, an empty list.
class RegisterListReader {
public:
    RegisterListReader() = default;
    explicit RegisterListReader(std::span<const uint8_t> bytes)
        : current_(bytes.data()), end_(bytes.data() + bytes.size()) {}
    explicit RegisterListReader(std::string_view bytes)
        : RegisterListReader(std::span(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size())) {}

    uint8_t readListByte() {
        if (current_ < end_) return *current_++;
        isCut_ = true;
        return 0;
    }
    uint16_t readRegister() {
        const uint8_t low = readListByte();
        return static_cast<uint16_t>(low | readListByte() << 8);
    }
    // A length among the lists: one byte, or 0xFF and four.
    uint32_t readListCount() {
        const uint8_t first = readListByte();
        if (first != 0xFF) return first;
        const uint32_t low = readRegister();
        return low | static_cast<uint32_t>(readRegister()) << 16;
    }
    // Passes an empty list, so that nobody computes a value for it.
    bool skipEmptyList() {
        if (current_ < end_ && *current_ != 0) return false;
        readListByte();
        return true;
    }
    void skip(uint32_t bytes) {
        isCut_ |= bytes > static_cast<size_t>(end_ - current_);
        current_ = isCut_ ? end_ : current_ + bytes;
    }
    bool operator==(const RegisterListReader&) const = default;  // at the same place
    bool atEnd() const { return current_ == end_; }
    bool isCut() const { return isCut_; }  // more was read than there is

private:
    const uint8_t* current_ = nullptr;
    const uint8_t* end_ = nullptr;
    bool isCut_ = false;
};

// The registers of an entry. The set is Direct3D's: 0 bool, 1 integer, 2 float.
struct ListedRegisters {
    uint32_t set;
    uint32_t first;
    uint32_t count;
};

// Reads one register list. Those of matrices and arrays have counts.
template <typename Use>
void forEachRegisters(RegisterListReader& list, bool hasCounts, Use&& use) {
    constexpr uint8_t another = 0x80;
    uint8_t kind = list.readListByte();
    while (kind) {
        const uint8_t set = kind & ~another;
        const uint16_t first = list.readRegister();
        use(ListedRegisters{set == 1 ? 2u : set == 2 ? 1u : 0u, first, hasCounts ? list.readListByte() : 1u});
        kind = kind & another ? list.readListByte() : 0;
    }
}

// Reads one list and sets the value into every register that it names. Missing components are (0, 0, 1); integers are
// cut towards zero; a bool is whether the first component is not 0. Matrices go column by column.
void setConstant(IDirect3DDevice9& device, ShaderStage stage, RegisterListReader& list, bool value);
void setConstant(IDirect3DDevice9& device, ShaderStage stage, RegisterListReader& list, int32_t value);
void setConstant(IDirect3DDevice9& device, ShaderStage stage, RegisterListReader& list, float value);
void setConstant(IDirect3DDevice9& device, ShaderStage stage, RegisterListReader& list, const CVector4& value);
void setConstant(IDirect3DDevice9& device, ShaderStage stage, RegisterListReader& list, const CVector3& value);
void setConstant(IDirect3DDevice9& device, ShaderStage stage, RegisterListReader& list, const ColorRGB& value);
void setConstant(IDirect3DDevice9& device, ShaderStage stage, RegisterListReader& list, const CMatrix& value);
void setConstant(IDirect3DDevice9& device, ShaderStage stage, RegisterListReader& list, const CMatrix4& value);

// Registers of one set, with the same conversions.
void setRegister(IDirect3DDevice9& device, ShaderStage stage, uint32_t registerSet, uint32_t index,
                 const CVector4& value);
void setRegisters(IDirect3DDevice9& device, ShaderStage stage, uint32_t registerSet, uint32_t first,
                  std::span<const CVector4> values);

// Reads one sampler list.
template <typename Use>
void forEachSampler(RegisterListReader& list, Use&& use) {
    constexpr uint8_t another = 0x80;
    uint8_t sampler = list.readListByte();
    while (sampler & ~another) {
        use((sampler & ~another) - 1u);
        sampler = sampler & another ? list.readListByte() : 0;
    }
}

template <typename Use>
void forEachTextureSampler(RegisterListReader& list, Use&& use) {
    constexpr uint32_t isCube = 0x40;
    forEachSampler(list, [&](uint32_t sampler) { use(sampler & ~isCube, (sampler & isCube) != 0); });
}

void setTextureOnSamplers(IDirect3DDevice9& device, RegisterListReader& list, IDirect3DBaseTexture9* texture);
// The same, read without filtering.
void setTextureOnSamplersPoint(IDirect3DDevice9& device, RegisterListReader& list, IDirect3DBaseTexture9* texture);

}  // namespace renderer

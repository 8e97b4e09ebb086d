#pragma once

#include "device/lifetime.h"

#include <array>
#include <optional>
#include <vector>

namespace device {

// How vertices lie in their streams.
class VertexDeclaration final : public Object<IDirect3DVertexDeclaration9> {
public:
    // The elements without the one that ends them, and the vertex format that they stand for, if any.
    VertexDeclaration(Device& device, std::vector<D3DVERTEXELEMENT9> elements, DWORD fvf = 0);

    HRESULT GetDeclaration(D3DVERTEXELEMENT9* elements, UINT* count) override;

    const std::vector<D3DVERTEXELEMENT9>& elements() const { return elements_; }
    // The element with that meaning, or null.
    const D3DVERTEXELEMENT9* find(BYTE usage, BYTE usageIndex) const {
        const uint8_t place = places_[usage][usageIndex];
        return place ? &elements_[place - 1] : nullptr;
    }
    DWORD fvf() const { return fvf_; }
    // Positions are pixels already, and no vertex shader runs.
    bool isTransformed() const { return transformed_; }

private:
    std::vector<D3DVERTEXELEMENT9> elements_;
    std::array<std::array<uint8_t, 16>, D3DDECLUSAGE_SAMPLE + 1> places_{};  // counted from 1, by usage and index
    DWORD fvf_;
    bool transformed_;
};

// What CreateVertexDeclaration is given, without the end. Nothing for a declaration that is not valid.
std::optional<std::vector<D3DVERTEXELEMENT9>> readDeclaration(const D3DVERTEXELEMENT9* elements);

// The elements that a vertex format stands for. A format need not have a position. Nothing for unknown flags.
std::optional<std::vector<D3DVERTEXELEMENT9>> declarationOfFormat(DWORD fvf);

}  // namespace device

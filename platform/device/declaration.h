#pragma once

#include "device/lifetime.h"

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
    DWORD fvf() const { return fvf_; }
    // Positions are pixels already, and no vertex shader runs.
    bool isTransformed() const { return transformed_; }

private:
    std::vector<D3DVERTEXELEMENT9> elements_;
    DWORD fvf_;
    bool transformed_;
};

// What CreateVertexDeclaration is given, without the end. Nothing for a declaration that is not valid.
std::optional<std::vector<D3DVERTEXELEMENT9>> readDeclaration(const D3DVERTEXELEMENT9* elements);

// The elements that a vertex format stands for. A format need not have a position. Nothing for unknown flags.
std::optional<std::vector<D3DVERTEXELEMENT9>> declarationOfFormat(DWORD fvf);

}  // namespace device

#pragma once

#include "counted.h"

#include <comptr.h>

#include <d3dx9.h>

#include <span>
#include <vector>

namespace mesh {

// Faces with an attribute each. The arrays in main memory are the mesh: locks hand them out and computations read them.
// The device's buffers follow them at the next drawing.
class Mesh final : public platform::Counted<ID3DXMesh> {
public:
    // The device may be null for a mesh in system memory. Sizes must have been checked: see D3DXCreateMeshFVF.
    Mesh(DWORD faces, DWORD vertices, DWORD options, DWORD fvf, IDirect3DDevice9* device);

    HRESULT createBuffers();

    D3DXVECTOR3 position(uint32_t vertex) const;
    std::vector<D3DXVECTOR3> positions() const;
    DWORD textureSets() const { return (fvf_ & 0xF00) / D3DFVF_TEX1; }
    D3DXVECTOR2 texturePlace(uint32_t vertex, DWORD set) const;
    uint32_t corner(size_t index) const;  // vertex of corner `index % 3` of face `index / 3`
    std::vector<uint32_t> corners() const;
    void setCorners(std::span<const uint32_t> corners);
    // Takes over a vertex of another mesh with the same format, but not where it lies on a texture.
    void setVertex(uint32_t vertex, const Mesh& source, uint32_t sourceVertex, DWORD set, D3DXVECTOR2 texturePlace);
    bool cornersAreValid() const;

    HRESULT GetDevice(IDirect3DDevice9** device) override;
    DWORD GetNumFaces() override { return static_cast<DWORD>(attributes_.size()); }
    DWORD GetNumVertices() override { return vertexCount_; }
    DWORD GetNumBytesPerVertex() override { return stride_; }
    DWORD GetFVF() override { return fvf_; }
    DWORD GetOptions() override { return options_; }
    HRESULT DrawSubset(DWORD attribute) override;
    HRESULT CloneMeshFVF(DWORD options, DWORD fvf, IDirect3DDevice9* device, ID3DXMesh** clone) override;
    HRESULT LockVertexBuffer(DWORD flags, void** data) override;
    HRESULT UnlockVertexBuffer() override { return S_OK; }
    HRESULT LockIndexBuffer(DWORD flags, void** data) override;
    HRESULT UnlockIndexBuffer() override { return S_OK; }
    HRESULT LockAttributeBuffer(DWORD flags, DWORD** data) override;
    HRESULT UnlockAttributeBuffer() override { return S_OK; }
    HRESULT GetAttributeTable(D3DXATTRIBUTERANGE* ranges, DWORD* count) override;
    HRESULT GenerateAdjacency(float epsilon, DWORD* adjacency) override;
    HRESULT OptimizeInplace(DWORD flags, const DWORD* adjacency, DWORD* newAdjacency, DWORD* faceRemap,
                            ID3DXBuffer** vertexRemap) override;

private:
    size_t texturePart(uint32_t vertex, DWORD set) const;  // where it begins
    bool hasWideIndices() const { return options_ & D3DXMESH_32BIT; }
    HRESULT updateBuffers();
    const std::vector<D3DXATTRIBUTERANGE>& ranges();

    ComPtr<IDirect3DDevice9> device_;
    DWORD options_;
    DWORD fvf_;
    DWORD vertexCount_;
    DWORD stride_;
    std::vector<std::byte> vertices_;
    std::vector<std::byte> indices_;  // 16 or 32 bits each
    std::vector<DWORD> attributes_;   // one a face

    std::vector<D3DXATTRIBUTERANGE> ranges_;  // runs of faces with the same attribute; empty when out of date
    ComPtr<IDirect3DVertexBuffer9> vertexBuffer_;
    ComPtr<IDirect3DIndexBuffer9> indexBuffer_;
    bool verticesChanged_ = true;
    bool indicesChanged_ = true;
};

// Bytes of a vertex; 0 for a format that meshes do not have.
DWORD vertexSize(DWORD fvf);

}  // namespace mesh

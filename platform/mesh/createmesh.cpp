/*
 * Builds sphere, box and cylinder meshes from generated shapes, and joins several meshes into one.
 * The shape functions check their arguments, then hand vertices and indices to one helper that
 * creates the mesh and fills it. Joining first adds up the sizes, then copies vertices, attributes
 * and corners part by part, moving positions and normals if transforms are given. The result
 * pointer is written only after the new mesh has been filled.
 */
#include "mesh/mesh.h"
#include "mesh/shapes.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

// Has to describe mesh::ShapeVertex exactly, since createShape copies those structs into the
// vertex buffer as they are.
constexpr DWORD shapeFormat = D3DFVF_XYZ | D3DFVF_NORMAL;

HRESULT createShape(IDirect3DDevice9* device, const mesh::Shape& shape, ID3DXMesh** result) {
    ComPtr<ID3DXMesh> created;
    // Three indices make a face, so 36 indices ask for 12 faces. Without D3DXMESH_32BIT the mesh
    // is limited to 16-bit indices, which is why isDivision bounds the rings.
    const HRESULT code =
        D3DXCreateMeshFVF(static_cast<DWORD>(shape.indices.size() / 3), static_cast<DWORD>(shape.vertices.size()),
                          D3DXMESH_MANAGED, shapeFormat, device, created.put());
    if (FAILED(code)) return code;
    void* vertices = nullptr;
    created->LockVertexBuffer(0, &vertices);
    std::ranges::copy(shape.vertices, static_cast<mesh::ShapeVertex*>(vertices));
    created->UnlockVertexBuffer();
    static_cast<mesh::Mesh&>(*created).setCorners(shape.indices);
    *result = created.detach();
    return S_OK;
}

// Whether a ring of slices and stacks makes a surface, with few enough vertices for 16-bit indices.
bool isDivision(UINT slices, UINT stacks, UINT fewestStacks) {
    // The product is taken in 64 bits, as 65536 by 65536 would wrap to 0 in 32 and pass. 255 by
    // 256 gives 65280 and is accepted; 256 by 256 gives 65536 and is refused.
    return slices >= 2 && stacks >= fewestStacks && uint64_t{slices} * stacks < 0xFFFF;
}

// Points are row vectors, so the translation sits in the fourth row. The fourth column is ignored:
// no division by w takes place.
D3DXVECTOR3 transformPoint(const D3DXVECTOR3& p, const D3DXMATRIX& matrix) {
    const auto& m = matrix.m;
    return {p.x * m[0][0] + p.y * m[1][0] + p.z * m[2][0] + m[3][0],
            p.x * m[0][1] + p.y * m[1][1] + p.z * m[2][1] + m[3][1],
            p.x * m[0][2] + p.y * m[1][2] + p.z * m[2][2] + m[3][2]};
}

// Normals stay upright on a stretched surface when they go through the transposed inverse: the cofactors over the
// determinant, of which only the sign counts here.
D3DXVECTOR3 transformNormal(const D3DXVECTOR3& n, const D3DXMATRIX& matrix) {
    const auto& m = matrix.m;
    const auto cofactor = [&](int row, int column) {
        // Counting onwards modulo 3 gives each cofactor its sign without a separate factor: for
        // row 0, column 1 it yields m12 * m20 - m10 * m22.
        const int r1 = (row + 1) % 3, r2 = (row + 2) % 3, c1 = (column + 1) % 3, c2 = (column + 2) % 3;
        return m[r1][c1] * m[r2][c2] - m[r1][c2] * m[r2][c1];
    };
    const auto component = [&](int column) {
        return n.x * cofactor(0, column) + n.y * cofactor(1, column) + n.z * cofactor(2, column);
    };
    const D3DXVECTOR3 result = {component(0), component(1), component(2)};
    const float determinant = m[0][0] * cofactor(0, 0) + m[0][1] * cofactor(0, 1) + m[0][2] * cofactor(0, 2);
    // A mirroring matrix has a negative determinant, and the negative length turns the normal
    // back. Scaling x by -1 leaves the cofactor sum of (1, 0, 0) at (1, 0, 0); divided by -1 it
    // becomes (-1, 0, 0).
    const float length = std::copysign(std::hypot(result.x, result.y, result.z), determinant);
    // A zero vector stays zero instead of becoming NaN.
    return length != 0 ? D3DXVECTOR3{result.x / length, result.y / length, result.z / length} : result;
}

}  // namespace

// The adjacency of the shapes is nobody's wish: whoever needs it asks the finished mesh.

HRESULT D3DXCreateSphere(IDirect3DDevice9* device, float radius, UINT slices, UINT stacks, ID3DXMesh** mesh,
                         ID3DXBuffer** adjacency) {
    // Written as !(radius >= 0), the test refuses NaN as well as negative values.
    if (adjacency || !(radius >= 0) || !isDivision(slices, stacks, 2)) return D3DERR_INVALIDCALL;
    return createShape(device, mesh::makeSphere(radius, slices, stacks), mesh);
}

HRESULT D3DXCreateBox(IDirect3DDevice9* device, float width, float height, float depth, ID3DXMesh** mesh,
                      ID3DXBuffer** adjacency) {
    if (adjacency) return D3DERR_INVALIDCALL;
    return createShape(device, mesh::makeBox(width, height, depth), mesh);
}

HRESULT D3DXCreateCylinder(IDirect3DDevice9* device, float radius1, float radius2, float length, UINT slices,
                           UINT stacks, ID3DXMesh** mesh, ID3DXBuffer** adjacency) {
    if (adjacency || !(radius1 >= 0) || !(radius2 >= 0) || !(length >= 0) || !isDivision(slices, stacks, 1)) {
        return D3DERR_INVALIDCALL;
    }
    return createShape(device, mesh::makeCylinder(radius1, radius2, length, slices, stacks), mesh);
}

HRESULT D3DXConcatenateMeshes(ID3DXMesh** meshes, UINT count, DWORD options, const D3DXMATRIX* transforms,
                              const D3DXMATRIX* textureTransforms, const D3DVERTEXELEMENT9* declaration,
                              IDirect3DDevice9* device, ID3DXMesh** result) {
    // At least one mesh is needed because the first one sets the format and stride for all.
    if (count == 0 || textureTransforms || declaration) return D3DERR_INVALIDCALL;
    const DWORD fvf = meshes[0]->GetFVF(), stride = meshes[0]->GetNumBytesPerVertex();
    DWORD faces = 0, vertices = 0;
    for (UINT i = 0; i < count; ++i) {
        if (meshes[i]->GetFVF() != fvf) return D3DERR_INVALIDCALL;
        faces += meshes[i]->GetNumFaces();
        vertices += meshes[i]->GetNumVertices();
    }
    ComPtr<ID3DXMesh> joined;
    if (const HRESULT code = D3DXCreateMeshFVF(faces, vertices, options, fvf, device, joined.put()); FAILED(code)) {
        return code;
    }

    void* locked = nullptr;
    DWORD* attributes = nullptr;
    joined->LockVertexBuffer(0, &locked);
    joined->LockAttributeBuffer(0, &attributes);
    auto* target = static_cast<std::byte*>(locked);
    std::vector<uint32_t> corners;
    uint32_t firstVertex = 0;
    for (UINT i = 0; i < count; ++i) {
        auto& part = static_cast<mesh::Mesh&>(*meshes[i]);
        void* source = nullptr;
        part.LockVertexBuffer(D3DLOCK_READONLY, &source);
        // Equal FVF codes mean equal strides, so whole vertices can be copied as bytes. The
        // transforms then work on the copy and leave the source unchanged.
        std::memcpy(target, source, size_t{part.GetNumVertices()} * stride);
        for (uint32_t vertex = 0; transforms && vertex < part.GetNumVertices(); ++vertex) {
            auto* vectors = reinterpret_cast<D3DXVECTOR3*>(target + size_t{vertex} * stride);
            vectors[0] = transformPoint(vectors[0], transforms[i]);
            if (fvf & D3DFVF_NORMAL) vectors[1] = transformNormal(vectors[1], transforms[i]);
        }
        target += size_t{part.GetNumVertices()} * stride;

        DWORD* partAttributes = nullptr;
        part.LockAttributeBuffer(D3DLOCK_READONLY, &partAttributes);
        // Attribute ids are kept, so faces of different parts with the same id end up in the same
        // subset.
        attributes = std::copy_n(partAttributes, part.GetNumFaces(), attributes);
        // Each part counts its vertices from 0. After a first part of 24 vertices, corner 5 of the
        // second becomes 29.
        for (const uint32_t corner : part.corners()) corners.push_back(firstVertex + corner);
        firstVertex += part.GetNumVertices();
    }
    static_cast<mesh::Mesh&>(*joined).setCorners(corners);
    *result = joined.detach();
    return S_OK;
}

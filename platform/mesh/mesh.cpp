/*
 * Keeps a triangle mesh as plain arrays and copies them to device buffers only when something is
 * drawn. Setters and writable locks mark what has changed and drop the cached runs of equal
 * attributes; DrawSubset then uploads the marked arrays and draws the runs that match.
 * OptimizeInplace sorts the faces so that an attribute ends up with one run. Constructor and
 * element accessors check nothing: D3DXCreateMeshFVF bounds the sizes beforehand, and
 * GenerateAdjacency and OptimizeInplace call cornersAreValid before corners serve as subscripts.
 */
#include "mesh/mesh.h"

#include "mesh/adjacency.h"
#include "mesh/optimize.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <numeric>

namespace mesh {
namespace {

template <typename Buffer>
HRESULT fill(Buffer& buffer, std::span<const std::byte> data) {
    void* target = nullptr;
    const HRESULT result = buffer.Lock(0, 0, &target, 0);
    if (FAILED(result)) return result;
    std::ranges::copy(data, static_cast<std::byte*>(target));
    return buffer.Unlock();
}

}  // namespace

DWORD vertexSize(DWORD fvf) {
    const DWORD texturePart = fvf & 0xF00;
    // Any bit besides position, normal, diffuse and the texture count makes the format unknown,
    // including those that give texture coordinates another size than two floats. That is why 8
    // bytes a set hold below: position, normal and one set make 12 + 12 + 0 + 8 = 32.
    if ((fvf & ~(D3DFVF_NORMAL | D3DFVF_DIFFUSE) & ~texturePart) != D3DFVF_XYZ || texturePart > D3DFVF_TEX8) return 0;
    return 12 + (fvf & D3DFVF_NORMAL ? 12 : 0) + (fvf & D3DFVF_DIFFUSE ? 4 : 0) + texturePart / D3DFVF_TEX1 * 8;
}

// Members are initialised in the order of their declaration: `options_` and `stride_` must stay
// before the arrays whose sizes depend on them. The arrays start zeroed, so each face begins with
// attribute 0.
Mesh::Mesh(DWORD faces, DWORD vertices, DWORD options, DWORD fvf, IDirect3DDevice9* device)
    : device_(device),
      options_(options),
      fvf_(fvf),
      vertexCount_(vertices),
      stride_(vertexSize(fvf)),
      vertices_(size_t{vertices} * stride_),
      indices_(size_t{faces} * 3 * (hasWideIndices() ? 4 : 2)),
      attributes_(faces) {}

// Only allocates. The changed flags stay set, so the contents follow in updateBuffers. Without a
// device this fails, and so does drawing such a mesh.
HRESULT Mesh::createBuffers() {
    if (!device_) return D3DERR_INVALIDCALL;
    const HRESULT result = device_->CreateVertexBuffer(static_cast<UINT>(vertices_.size()), 0, fvf_, D3DPOOL_MANAGED,
                                                       vertexBuffer_.put(), nullptr);
    if (FAILED(result)) return result;
    return device_->CreateIndexBuffer(static_cast<UINT>(indices_.size()), 0,
                                      hasWideIndices() ? D3DFMT_INDEX32 : D3DFMT_INDEX16, D3DPOOL_MANAGED,
                                      indexBuffer_.put(), nullptr);
}

HRESULT Mesh::updateBuffers() {
    HRESULT result = vertexBuffer_ && indexBuffer_ ? S_OK : createBuffers();
    // A flag falls only when its copy succeeded, so a failed upload is tried again at the next
    // drawing.
    if (SUCCEEDED(result) && verticesChanged_) {
        result = fill(*vertexBuffer_, vertices_);
        verticesChanged_ = FAILED(result);
    }
    if (SUCCEEDED(result) && indicesChanged_) {
        result = fill(*indexBuffer_, indices_);
        indicesChanged_ = FAILED(result);
    }
    return result;
}

D3DXVECTOR3 Mesh::position(uint32_t vertex) const {
    D3DXVECTOR3 position;
    std::memcpy(&position, &vertices_[size_t{vertex} * stride_], sizeof position);
    return position;
}

std::vector<D3DXVECTOR3> Mesh::positions() const {
    std::vector<D3DXVECTOR3> positions(vertexCount_);
    for (uint32_t vertex = 0; vertex < vertexCount_; ++vertex) positions[vertex] = position(vertex);
    return positions;
}

size_t Mesh::texturePart(uint32_t vertex, DWORD set) const {
    // Texture coordinates close a vertex, so the place is counted back from the start of the next
    // one. With a stride of 40 and two sets, set 0 of vertex 1 begins at 2 * 40 - 2 * 8 = 64.
    // `set` must be below textureSets().
    return (size_t{vertex} + 1) * stride_ - (textureSets() - set) * sizeof(D3DXVECTOR2);
}

D3DXVECTOR2 Mesh::texturePlace(uint32_t vertex, DWORD set) const {
    D3DXVECTOR2 place;
    std::memcpy(&place, &vertices_[texturePart(vertex, set)], sizeof place);
    return place;
}

void Mesh::setVertex(uint32_t vertex, const Mesh& source, uint32_t sourceVertex, DWORD set, D3DXVECTOR2 texturePlace) {
    std::memcpy(&vertices_[size_t{vertex} * stride_], &source.vertices_[size_t{sourceVertex} * stride_], stride_);
    // Must follow the copy of the whole vertex, which would overwrite it.
    std::memcpy(&vertices_[texturePart(vertex, set)], &texturePlace, sizeof texturePlace);
    verticesChanged_ = true;
}

uint32_t Mesh::corner(size_t index) const {
    return hasWideIndices() ? reinterpret_cast<const uint32_t*>(indices_.data())[index]
                            : reinterpret_cast<const uint16_t*>(indices_.data())[index];
}

std::vector<uint32_t> Mesh::corners() const {
    std::vector<uint32_t> corners(attributes_.size() * 3);
    for (size_t i = 0; i < corners.size(); ++i) corners[i] = corner(i);
    return corners;
}

void Mesh::setCorners(std::span<const uint32_t> corners) {
    if (hasWideIndices()) {
        std::ranges::copy(corners, reinterpret_cast<uint32_t*>(indices_.data()));
    } else {
        // Narrowing loses nothing for valid corners: a mesh with 16-bit indices has at most 0xFFFF
        // vertices.
        std::ranges::copy(corners, reinterpret_cast<uint16_t*>(indices_.data()));
    }
    indicesChanged_ = true;
    ranges_.clear();
}

bool Mesh::cornersAreValid() const {
    for (size_t i = 0; i < attributes_.size() * 3; ++i) {
        if (corner(i) >= vertexCount_) return false;
    }
    return true;
}

const std::vector<D3DXATTRIBUTERANGE>& Mesh::ranges() {
    if (!ranges_.empty()) return ranges_;
    for (uint32_t face = 0; face < attributes_.size(); ++face) {
        // Faces need not be sorted: attributes 0, 0, 1, 0 give three runs, so one attribute may
        // have several.
        if (face == 0 || attributes_[face] != attributes_[face - 1]) {
            ranges_.push_back({attributes_[face], face, 0, corner(size_t{face} * 3), 1});
        }
        D3DXATTRIBUTERANGE& range = ranges_.back();
        ++range.FaceCount;
        for (size_t i = size_t{face} * 3; i < size_t{face} * 3 + 3; ++i) {
            // A run starts as its first corner alone. Corners 7, 3, 5 widen it from start 7, count
            // 1 to start 3, count 5. Both ends are worked out before either is stored, because the
            // last one needs the old start.
            const uint32_t first = std::min(range.VertexStart, corner(i));
            const uint32_t last = std::max(range.VertexStart + range.VertexCount - 1, corner(i));
            range.VertexStart = first;
            range.VertexCount = last - first + 1;
        }
    }
    return ranges_;
}

HRESULT Mesh::GetDevice(IDirect3DDevice9** device) {
    *device = ComPtr(device_).detach();
    return S_OK;
}

HRESULT Mesh::DrawSubset(DWORD attribute) {
    if (const HRESULT result = updateBuffers(); FAILED(result)) return result;
    device_->SetFVF(fvf_);
    device_->SetStreamSource(0, vertexBuffer_.get(), 0, stride_);
    device_->SetIndices(indexBuffer_.get());
    HRESULT result = S_OK;
    for (const D3DXATTRIBUTERANGE& range : ranges()) {
        if (range.AttribId != attribute || FAILED(result)) continue;
        result = device_->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, range.VertexStart, range.VertexCount,
                                               range.FaceStart * 3, range.FaceCount);
    }
    return result;
}

HRESULT Mesh::CloneMeshFVF(DWORD options, DWORD fvf, IDirect3DDevice9* device, ID3DXMesh** clone) {
    if (fvf != fvf_) return D3DERR_INVALIDCALL;  // nobody asks for other vertices
    ComPtr<ID3DXMesh> copy;
    const HRESULT result = D3DXCreateMeshFVF(GetNumFaces(), vertexCount_, options, fvf, device, copy.put());
    if (FAILED(result)) return result;
    Mesh& target = static_cast<Mesh&>(*copy);
    target.vertices_ = vertices_;
    target.attributes_ = attributes_;
    // Goes through 32-bit numbers because the two meshes may differ in index width.
    target.setCorners(corners());
    *clone = copy.detach();
    return S_OK;
}

HRESULT Mesh::LockVertexBuffer(DWORD flags, void** data) {
    // Noted here because unlocking does nothing. Writes must be finished before the next drawing,
    // which uploads the array and lowers the flag.
    if (!(flags & D3DLOCK_READONLY)) verticesChanged_ = true;
    *data = vertices_.data();
    return S_OK;
}

HRESULT Mesh::LockIndexBuffer(DWORD flags, void** data) {
    if (!(flags & D3DLOCK_READONLY)) {
        indicesChanged_ = true;
        ranges_.clear();
    }
    *data = indices_.data();
    return S_OK;
}

HRESULT Mesh::LockAttributeBuffer(DWORD flags, DWORD** data) {
    if (!(flags & D3DLOCK_READONLY)) ranges_.clear();
    *data = attributes_.data();
    return S_OK;
}

HRESULT Mesh::GetAttributeTable(D3DXATTRIBUTERANGE* table, DWORD* count) {
    // `table` needs room for every run; a call with null in its place gives the count first.
    if (table) std::ranges::copy(ranges(), table);
    if (count) *count = static_cast<DWORD>(ranges().size());
    return S_OK;
}

HRESULT Mesh::GenerateAdjacency(float epsilon, DWORD* adjacency) {
    if (!cornersAreValid()) return D3DERR_INVALIDCALL;
    std::ranges::copy(findAdjacency(positions(), corners(), epsilon), adjacency);
    return S_OK;
}

// Sorts the faces by attribute, and those of one attribute so that the vertex cache serves them well. Vertices stay
// where they are. The adjacency is of no use for that, and nobody asks for the changed one or for the ways of faces and
// vertices.
HRESULT Mesh::OptimizeInplace(DWORD flags, const DWORD*, DWORD* newAdjacency, DWORD* faceRemap,
                              ID3DXBuffer** vertexRemap) {
    constexpr DWORD both = D3DXMESHOPT_ATTRSORT | D3DXMESHOPT_VERTEXCACHE;
    if ((flags & both) != both || newAdjacency || faceRemap || vertexRemap || !cornersAreValid()) {
        return D3DERR_INVALIDCALL;
    }
    std::vector<uint32_t> sorted(attributes_.size());
    std::iota(sorted.begin(), sorted.end(), 0);
    std::ranges::stable_sort(sorted, {}, [&](uint32_t face) { return attributes_[face]; });

    std::vector<uint32_t> result, part;
    result.reserve(sorted.size() * 3);
    for (auto first = sorted.begin(); first != sorted.end();) {
        const DWORD attribute = attributes_[*first];
        const auto last =
            std::find_if(first, sorted.end(), [&](uint32_t face) { return attributes_[face] != attribute; });
        part.clear();
        for (auto face = first; face != last; ++face) {
            for (size_t i = 0; i < 3; ++i) part.push_back(corner(size_t{*face} * 3 + i));
        }
        // The numbers returned count faces within `part`, not within the mesh.
        for (const uint32_t face : orderFaces(part, vertexCount_)) {
            result.insert(result.end(), &part[size_t{face} * 3], &part[size_t{face} * 3] + 3);
        }
        first = last;
    }
    // Only now, since the loop looks attributes up by old face numbers. Attributes 1, 0, 1 put
    // face 1 first and faces 0 and 2 behind it, which fits the sorted 0, 1, 1. setCorners then
    // drops the outdated runs.
    std::ranges::sort(attributes_);
    setCorners(result);
    return S_OK;
}

}  // namespace mesh

HRESULT D3DXCreateMeshFVF(DWORD faces, DWORD vertices, DWORD options, DWORD fvf, IDirect3DDevice9* device,
                          ID3DXMesh** mesh) {
    // 64 bits keep the products below from wrapping before they are compared.
    const uint64_t stride = mesh::vertexSize(fvf), indexSize = options & D3DXMESH_32BIT ? 4 : 2;
    constexpr uint64_t largest = std::numeric_limits<UINT>::max();
    if (!mesh || stride == 0 || faces == 0 || vertices == 0 || vertices * stride > largest ||
        indexSize * 3 * faces > largest || (indexSize == 2 && vertices > 0xFFFF)) {
        return D3DERR_INVALIDCALL;
    }
    const auto created = ComPtr<mesh::Mesh>::adopt(new mesh::Mesh(faces, vertices, options, fvf, device));
    // Here a failed allocation shows at once; other meshes get their buffers at the first drawing.
    if ((options & D3DXMESH_MANAGED) == D3DXMESH_MANAGED) {
        if (const HRESULT result = created->createBuffers(); FAILED(result)) return result;
    }
    // `created` drops its reference on return; this one belongs to the caller.
    created->AddRef();
    *mesh = created.get();
    return S_OK;
}

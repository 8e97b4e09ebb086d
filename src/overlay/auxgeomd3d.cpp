/*
 * Draws a D3DX mesh in one colour or lit from one direction, whole or a single group of it, and
 * finds where a ray meets its faces or edges. The constructor sorts the mesh by group and keeps
 * the group ids and the bounds, on which the draw methods and pick rely afterwards. Each draw
 * holds its device states only for its own scope. A pick asks the bounds first and looks at
 * triangles only when the ray meets them.
 */
#include "overlay/auxgeomd3d.h"

#include "core/internalresources.h"
#include "core/scopedrenderstate.h"
#include "geomath/raytests.h"
#include "overlay/auxgeometrymanager.h"
#include "overlay/edgepicker.h"

namespace renderer {

namespace {

// The positions and indices of a mesh, while this lives.
class LockedMesh {
public:
    // Both buffers stay locked for reading until the destructor. The options of the mesh tell
    // whether its indices have 16 or 32 bits, which corner must know to step through them.
    explicit LockedMesh(ID3DXMesh& mesh)
        : mesh_(mesh), stride_(mesh.GetNumBytesPerVertex()), wide_(mesh.GetOptions() & D3DXMESH_32BIT) {
        mesh.LockVertexBuffer(D3DLOCK_READONLY, &vertices_);
        mesh.LockIndexBuffer(D3DLOCK_READONLY, &indices_);
    }
    ~LockedMesh() {
        mesh_.UnlockIndexBuffer();
        mesh_.UnlockVertexBuffer();
    }
    // A copy would unlock the same buffers a second time.
    LockedMesh(const LockedMesh&) = delete;
    LockedMesh& operator=(const LockedMesh&) = delete;

    // Takes the position to be the first element of a vertex. With a stride of 24 bytes, vertex 2
    // is read at byte 48.
    const CVector3& position(size_t vertex) const {
        return *reinterpret_cast<const CVector3*>(static_cast<const std::byte*>(vertices_) + vertex * stride_);
    }
    // `index` counts corners, not faces: face 4 has the corners 12, 13 and 14.
    const CVector3& corner(size_t index) const {
        return position(wide_ ? static_cast<const uint32_t*>(indices_)[index]
                              : static_cast<const uint16_t*>(indices_)[index]);
    }

private:
    ID3DXMesh& mesh_;
    size_t stride_;
    bool wide_;
    void* vertices_ = nullptr;
    void* indices_ = nullptr;
};

}  // namespace

// What a shape changes of the device while it draws.
class ShapeMesh::ScopedStates {
public:
    // CullMode::clockwise culls clockwise faces; a mode that is neither this nor standard culls
    // none.
    ScopedStates(IDirect3DDevice9& device, CullMode cullMode, bool wireframe)
        : fill_(device, D3DRS_FILLMODE, D3DFILL_WIREFRAME, D3DFILL_SOLID, wireframe),
          cull_(device, D3DRS_CULLMODE, cullMode == CullMode::clockwise ? D3DCULL_CW : D3DCULL_NONE, D3DCULL_CCW,
                cullMode != CullMode::standard) {}

private:
    ScopedRenderState fill_, cull_;
};

ShapeMesh::ShapeMesh(ComPtr<ID3DXMesh> mesh) : mesh_(std::move(mesh)) {
    // D3DX has an attribute table only for a mesh sorted by attribute, so this comes before
    // GetAttributeTable. D3DXMESHOPT_DONOTSPLIT keeps vertices shared by several groups from being
    // doubled.
    mesh_->OptimizeInplace(D3DXMESHOPT_ATTRSORT | D3DXMESHOPT_VERTEXCACHE | D3DXMESHOPT_DONOTSPLIT, nullptr, nullptr,
                           nullptr, nullptr);
    DWORD groupCount = 0;
    // Without a table to fill, the call only tells how many groups there are.
    mesh_->GetAttributeTable(nullptr, &groupCount);
    std::vector<D3DXATTRIBUTERANGE> groups(groupCount);
    mesh_->GetAttributeTable(groups.data(), &groupCount);
    for (const D3DXATTRIBUTERANGE& group : groups) groups_.push_back(group.AttribId);

    // Locked only now, since the optimization may reorder the buffers. The bounds start from
    // vertex 0; starting from zero would always draw the origin into them.
    const LockedMesh locked(*mesh_);
    CBounds3D bounds = {locked.position(0), locked.position(0)};
    for (DWORD vertex = 1; vertex < mesh_->GetNumVertices(); ++vertex) {
        bounds = {minimum(bounds.min, locked.position(vertex)), maximum(bounds.max, locked.position(vertex))};
    }
    bounds_ = aabbFromBounds(bounds);
}

void ShapeMesh::drawGroups() const {
    for (const DWORD group : groups_) mesh_->DrawSubset(group);
}

void ShapeMesh::draw(CDrawing& drawing, const ColorRGB& color, const CMatrix& world, bool wireframe) {
    const ScopedStates states(drawing.device(), cullMode_, wireframe);
    drawing.useColor(world, color);
    drawGroups();
}

void ShapeMesh::drawSubset(uint32_t group, CDrawing& drawing, const ColorRGB& color, const CMatrix& world,
                           bool wireframe) {
    const ScopedStates states(drawing.device(), cullMode_, wireframe);
    drawing.useColor(world, color);
    mesh_->DrawSubset(group);
}

// Sets its own pair of shaders in place of useColor, with the light in the constants of the vertex
// shader.
void ShapeMesh::drawLit(CDrawing& drawing, const ColorRGB& ambient, const CMatrix& world, const CVector3& direction,
                        const ColorRGB& color, bool wireframe) {
    IDirect3DDevice9& device = drawing.device();
    const ScopedStates states(device, cullMode_, wireframe);
    const InternalResources& internals = drawing.shapes().core().internals();
    device.SetVertexShader(internals.litDirectional());
    setVertexShaderMatrix(device, drawing.projectionOf(world));
    setLitDirConstants(device, ambient, color, direction);
    device.SetPixelShader(internals.diffuseColor());
    drawGroups();
}

bool ShapeMesh::pick(const CRay3D& ray, bool edges, float* distance) {
    if (!testRayAabb(ray, bounds_)) return false;
    return edges ? pickEdges(ray, distance) : pickFaces(ray, distance);
}

// A failed D3DXIntersect leaves `hit` at FALSE and so counts as a miss.
bool ShapeMesh::pickFaces(const CRay3D& ray, float* distance) {
    const auto toD3DX = [](const CVector3& v) { return D3DXVECTOR3{v.x, v.y, v.z}; };
    const D3DXVECTOR3 origin = toD3DX(ray.origin), direction = toD3DX(ray.direction);
    BOOL hit = FALSE;
    D3DXIntersect(mesh_.get(), &origin, &direction, &hit, nullptr, nullptr, nullptr, distance, nullptr, nullptr);
    return hit != FALSE;
}

// Tests the three edges of each triangle that does not face away from the ray. An edge between two
// such triangles is tested twice.
bool ShapeMesh::pickEdges(const CRay3D& ray, float* distance) {
    const LockedMesh locked(*mesh_);
    EdgePicker picker(ray);
    for (size_t i = 0; i < size_t{mesh_->GetNumFaces()} * 3; i += 3) {
        const CVector3 corners[] = {locked.corner(i), locked.corner(i + 1), locked.corner(i + 2)};
        const CVector3 normal = cross(corners[1] - corners[0], corners[2] - corners[0]);
        if (dot(normal, ray.direction) > 0) continue;  // on the far side
        // The remainder closes the triangle: edge 2 runs from corner 2 back to corner 0.
        for (int edge = 0; edge < 3; ++edge) picker.test(corners[edge], corners[(edge + 1) % 3]);
    }
    return picker.result(distance);
}

}  // namespace renderer

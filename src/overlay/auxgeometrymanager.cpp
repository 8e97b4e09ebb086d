/*
 * Builds the shapes for overlays: D3DX primitives, meshes from the host's triangles, and sets of
 * edges. Meshes go through callD3DX, directly or by way of createMesh, which fills a new mesh from
 * vertices and indices; edges are joined into flat arrays and end in createEdges. Both report
 * failure as std::runtime_error, which shapeOrNull turns into null at the border to the host. The
 * sphere for drawings is the one shape the manager keeps for itself.
 */
#include "overlay/auxgeometrymanager.h"

#include "foundation/math.h"
#include "geomath/edgemeshbuilder.h"
#include "overlay/auxgeomcomplex.h"
#include "overlay/auxgeomd3d.h"
#include "overlay/auxgeomedges.h"
#include "textures/texturedata.h"
#include "textures/texturelibrary.h"

#include <cstring>
#include <numeric>

namespace renderer {

namespace {

constexpr DWORD shapeFormat = D3DFVF_XYZ | D3DFVF_NORMAL;
// Position and normal of three floats each, as in `shapeFormat`. Whole arrays of ShapeVertex are
// copied to and from vertex buffers, so the two layouts must stay equal.
static_assert(sizeof(ShapeVertex) == 24);

// Copies a mesh that D3DX made, in `shapeFormat`. A mesh from createMesh must not come here, since
// its indices have 32 bits.
ShapeGeometry readGeometry(ID3DXMesh& mesh) {
    ShapeGeometry geometry;
    void* data = nullptr;
    mesh.LockVertexBuffer(D3DLOCK_READONLY, &data);
    const auto* vertices = static_cast<const ShapeVertex*>(data);
    geometry.vertices.assign(vertices, vertices + mesh.GetNumVertices());
    mesh.UnlockVertexBuffer();
    mesh.LockIndexBuffer(D3DLOCK_READONLY, &data);
    const auto* indices = static_cast<const uint16_t*>(data);  // as all shapes of D3DX have them
    geometry.indices.assign(indices, indices + size_t{mesh.GetNumFaces()} * 3);
    mesh.UnlockIndexBuffer();
    return geometry;
}

// Direct3D multiplies row vectors from the left, so the translation stands in the last row.
D3DXMATRIX moveAlongZ(float distance) {
    return {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, distance, 1}}};
}

class CAuxGeomSphere final : public CAuxGeomD3D<IAuxGeomSphere> {
public:
    CAuxGeomSphere(CAuxGeometryManager& manager, ComPtr<ID3DXMesh> mesh)
        : CAuxGeomD3D(std::move(mesh)), manager_(manager) {}

    // Reads the vertices back from the mesh, so the sphere keeps no second copy of them. The new
    // mesh is separate and leaves the sphere as it is.
    IAuxGeomMesh* createCubeTextureMesh(const uint64_t& texture) override {
        return manager_.createCubeTextureMesh(readGeometry(shape_.mesh()), texture);
    }

private:
    // Not owned: the manager must still live when a mesh is asked for.
    CAuxGeometryManager& manager_;
};

// The host gets null where something cannot be created. Only a lack of memory goes on to it.
template <typename Create>
auto shapeOrNull(Create&& create) -> decltype(create()) {
    try {
        return create();
    } catch (const std::runtime_error&) {
        return nullptr;
    }
}

template <typename Index>
std::vector<CVector3> collectCorners(const CVector3* positions, uint32_t triangleCount, const Index* indices,
                                     uint32_t stride) {
    std::vector<CVector3> corners(size_t{triangleCount} * 3);
    for (size_t i = 0; i < corners.size(); ++i) {
        // `stride` is in bytes and may cover more than the position: with 32, index 3 is read at
        // byte 96.
        const auto* position = reinterpret_cast<const std::byte*>(positions) + size_t{indices[i]} * stride;
        // Copied by bytes, since a stride from outside need not keep the floats aligned.
        std::memcpy(&corners[i], position, sizeof(CVector3));
    }
    return corners;
}

// Nothing for a mesh whose faces name vertices that it does not have.
std::vector<CVector3> collectCorners(IBaseMesh& mesh) {
    const std::span indices(mesh.getFaces(), size_t{mesh.getFaceCount()} * 3);
    // The maximum may only be taken of a range that is not empty.
    if (indices.empty() || std::ranges::max(indices) >= mesh.getVertexCount()) return {};
    return collectCorners(mesh.getVertices(), mesh.getFaceCount(), mesh.getFaces(), sizeof(CVector3));
}

// Adds a closed ring in the plane of the two given coordinates. With radius 2 and 4 segments the
// points are (2, 0), (0, 2), (-2, 0) and (0, -2), up to rounding.
void addCircle(CEdgeMeshBuilder& builder, float radius, uint32_t segments, float CVector3::*first,
               float CVector3::*second) {
    // Edges count from the first point of this ring. If the builder already holds 4 points, a ring
    // of 4 segments gets the edges 4-5, 5-6, 6-7 and 7-4, the last closed by the remainder.
    const auto base = static_cast<uint32_t>(builder.points.size());
    const float step = 6.2831855f / static_cast<float>(segments);
    for (uint32_t i = 0; i < segments; ++i) {
        CVector3 point;
        point.*first = radius * std::cos(static_cast<float>(i) * step);
        point.*second = radius * std::sin(static_cast<float>(i) * step);
        builder.points.push_back(point);
        builder.edges.insert(builder.edges.end(), {base + i, base + (i + 1) % segments});
    }
}

}  // namespace

// Calls must stand inside shapeOrNull, or the exception reaches the host.
template <typename Create>
ComPtr<ID3DXMesh> CAuxGeometryManager::callD3DX(CreationSite site, Create&& create) {
    ComPtr<ID3DXMesh> mesh;
    const HRESULT result = core_.createWithRecovery(RendererDevice::Recovery::retry, site,
                                                    [&] { return create(core_.device(), mesh.put()); });
    if (FAILED(result)) throw std::runtime_error("can't create mesh");
    return mesh;
}

ComPtr<ID3DXMesh> CAuxGeometryManager::createMesh(CreationSite site, const ShapeGeometry& geometry,
                                                  std::span<const uint32_t> groupSizes) {
    const auto faces = static_cast<DWORD>(geometry.indices.size() / 3);
    const auto vertices = static_cast<DWORD>(geometry.vertices.size());
    ComPtr<ID3DXMesh> mesh = callD3DX(site, [&](IDirect3DDevice9* device, ID3DXMesh** created) {
        // Direct3D keeps a system copy of managed meshes, so they survive a reset of the device.
        // With 32-bit indices a mesh may have more than 65536 vertices.
        return D3DXCreateMeshFVF(faces, vertices, D3DXMESH_MANAGED | D3DXMESH_32BIT, shapeFormat, device, created);
    });
    void* data = nullptr;
    mesh->LockVertexBuffer(0, &data);
    std::ranges::copy(geometry.vertices, static_cast<ShapeVertex*>(data));
    mesh->UnlockVertexBuffer();
    mesh->LockIndexBuffer(0, &data);
    std::ranges::copy(geometry.indices, static_cast<uint32_t*>(data));
    mesh->UnlockIndexBuffer();

    DWORD* groups = nullptr;
    mesh->LockAttributeBuffer(0, &groups);
    // Gives faces to groups in order. The attribute ids must be in place before ShapeMesh sorts by
    // them.
    uint32_t face = 0;
    for (uint32_t group = 0; group < groupSizes.size(); ++group) {
        // Never writes beyond the last face: for 10 faces, sizes of 4 and 8 give faces 0 to 3 to
        // group 0 and 4 to 9 to group 1.
        const uint32_t size = std::min(groupSizes[group], faces - face);
        std::fill_n(groups + face, size, group);
        face += size;
    }
    mesh->UnlockAttributeBuffer();
    return mesh;
}

IAuxGeomSphere* CAuxGeometryManager::createSphere(float radius, uint32_t tessellation) {
    return shapeOrNull([&] {
        return new CAuxGeomSphere(
            *this, callD3DX({"auxgeomsphere", 16}, [&](IDirect3DDevice9* device, ID3DXMesh** mesh) {
                return D3DXCreateSphere(device, radius, tessellation, tessellation, mesh, nullptr);
            }));
    });
}

IAuxGeometry* CAuxGeometryManager::unitSphere() {
    // Created at the first request. A failure is not remembered, so the next call tries again. The
    // manager keeps ownership; callers must not release what they get.
    if (!unitSphere_) unitSphere_.reset(createSphere(1, 8));
    return unitSphere_.get();
}

IAuxGeomBox* CAuxGeometryManager::createBox(const CVector3& halfExtents) {
    return shapeOrNull([&] {
        return new CAuxGeomD3D<IAuxGeomBox>(
            callD3DX({"auxgeombox", 8}, [&](IDirect3DDevice9* device, ID3DXMesh** mesh) {
                // D3DX takes full sizes: half extents of (1, 2, 3) make a box of 2 by 4 by 6.
                return D3DXCreateBox(device, 2 * halfExtents.x, 2 * halfExtents.y, 2 * halfExtents.z, mesh, nullptr);
            }));
    });
}

IAuxGeomCylinder* CAuxGeometryManager::createCylinder(float length, float startRadius, float endRadius) {
    return shapeOrNull([&] {
        return new CAuxGeomD3D<IAuxGeomCylinder>(
            callD3DX({"auxgeomcylinder", 9}, [&](IDirect3DDevice9* device, ID3DXMesh** mesh) {
                // The start lies at the negative end of the z axis, with 8 sides and one segment
                // along the length.
                return D3DXCreateCylinder(device, startRadius, endRadius, length, 8, 1, mesh, nullptr);
            }));
    });
}

IAuxGeomCapsule* CAuxGeometryManager::createCapsule(float radius, float length, uint32_t tessellation) {
    return shapeOrNull([&] {
        // Only a source of vertices, released once the capsule has been built from them.
        const ComPtr<ID3DXMesh> sphere =
            callD3DX({"auxgeomcapsule", 12}, [&](IDirect3DDevice9* device, ID3DXMesh** mesh) {
                return D3DXCreateSphere(device, radius, tessellation, tessellation, mesh, nullptr);
            });
        return new CAuxGeomD3D<IAuxGeomCapsule>(
            createMesh({"auxgeomcapsule", 64}, makeCapsule(readGeometry(*sphere), length)));
    });
}

IAuxGeomArrow* CAuxGeometryManager::createArrow(float shaftLength, float shaftWidth, float headLength, float headWidth,
                                                bool centered) {
    return shapeOrNull([&] {
        const ComPtr<ID3DXMesh> shaft = callD3DX({"auxgeomarrow", 11}, [&](IDirect3DDevice9* device, ID3DXMesh** mesh) {
            return D3DXCreateBox(device, shaftWidth, shaftWidth, shaftLength, mesh, nullptr);
        });
        const ComPtr<ID3DXMesh> head = callD3DX({"auxgeomarrow", 12}, [&](IDirect3DDevice9* device, ID3DXMesh** mesh) {
            // A cylinder whose far radius is 0 is a cone, with its tip towards positive z.
            return D3DXCreateCylinder(device, headWidth / 2, 0, headLength, 8, 1, mesh, nullptr);
        });
        // D3DX centres both parts on the origin, so each is moved by its own centre. For a shaft
        // of 6 and a head of 2, `middle` is 4 and the centres are 3 and 7: the shaft spans 0 to 6,
        // the head 6 to 8. Centred, the arrow spans -4 to 4 and the parts still meet, at 2.
        const float middle = centered ? 0 : (shaftLength + headLength) / 2;
        const D3DXMATRIX places[] = {moveAlongZ(middle - headLength / 2), moveAlongZ(middle + shaftLength / 2)};
        // In the same order as `places`, which D3DX matches by position.
        ID3DXMesh* parts[] = {shaft.get(), head.get()};
        return new CAuxGeomD3D<IAuxGeomArrow>(
            callD3DX({"auxgeomarrow", 12}, [&](IDirect3DDevice9* device, ID3DXMesh** mesh) {
                return D3DXConcatenateMeshes(parts, 2, D3DXMESH_MANAGED, places, nullptr, nullptr, device, mesh);
            }));
    });
}

// Every three corners make a face of their own and `groupSizes` counts these faces, so the order
// of the corners decides which group a face gets.
IAuxGeomMesh* CAuxGeometryManager::createFlatMesh(std::span<const CVector3> corners,
                                                  std::span<const uint32_t> groupSizes) {
    return shapeOrNull([&] {
        return new CAuxGeomD3D<IAuxGeomMesh>(createMesh({"auxgeommesh", 53}, makeFlatMesh(corners), groupSizes));
    });
}

IAuxGeomMesh* CAuxGeometryManager::createMeshFromSimpleMesh(ISimpleMesh* mesh) {
    // collectCorners keeps the order of the faces, so the counts of the mesh still fit.
    return createFlatMesh(collectCorners(*mesh), {mesh->getGroupFaceCounts(), mesh->getGroupCount()});
}

IAuxGeomMesh* CAuxGeometryManager::createMeshFromBaseMesh(IBaseMesh* mesh) {
    return createFlatMesh(collectCorners(*mesh));
}

IAuxGeomMesh* CAuxGeometryManager::createMesh32(uint32_t, const CVector3* positions, uint32_t triangleCount,
                                                const uint32_t* indices, uint32_t stride) {
    return createFlatMesh(collectCorners(positions, triangleCount, indices, stride));
}

IAuxGeomMesh* CAuxGeometryManager::createMesh16(uint32_t, const CVector3* positions, uint32_t triangleCount,
                                                const uint16_t* indices, uint32_t stride) {
    return createFlatMesh(collectCorners(positions, triangleCount, indices, stride));
}

IAuxGeomMesh* CAuxGeometryManager::createCubeTextureMesh(const ShapeGeometry& sphere, uint64_t texture) {
    const std::shared_ptr<const CTextureDataCube> picture = textures_.getCubeTextureData(texture);
    // Without data for the texture the caller gets null before any mesh is made.
    if (!picture) return nullptr;
    return createFlatMesh(displaceByBrightness(sphere, [&](const CVector3& direction) {
        const ColorRGBA color = picture->sample(direction);
        // Only the colour counts; alpha is dropped.
        return ColorRGB{color.r, color.g, color.b};
    }));
}

IAuxGeomComplex* CAuxGeometryManager::createComplex(uint32_t count, IAuxGeometry* const* parts,
                                                    const CMatrix* placements) {
    return new CAuxGeomComplex({parts, count}, placements);
}

// Joins the meshes into one set with a group for each, so group 2 is the third mesh. A mesh
// without edges still takes its group and keeps the later numbers in step.
IAuxGeometryEdges* CAuxGeometryManager::createEdgesFromMeshes(uint32_t count, IEdgeMesh* const* meshes) {
    CEdgeMeshBuilder joined;
    std::vector<uint32_t> groupSizes;
    for (IEdgeMesh* mesh : std::span(meshes, count)) {
        // Taken before the points of this mesh are added. After a mesh of 5 points, edge 0-1 of
        // the next becomes 5-6.
        const auto base = static_cast<uint32_t>(joined.points.size());
        for (const uint32_t point : std::span(mesh->getEdges(), size_t{mesh->getEdgeCount()} * 2)) {
            joined.edges.push_back(base + point);
        }
        joined.points.insert(joined.points.end(), mesh->getPoints(), mesh->getPoints() + mesh->getPointCount());
        groupSizes.push_back(mesh->getEdgeCount());
    }
    return createEdges(joined.getPointCount(), joined.getPoints(), joined.getEdges(), count, groupSizes.data());
}

IAuxGeometryEdges* CAuxGeometryManager::createEdgesFromMesh(IEdgeMesh* mesh) {
    const uint32_t edgeCount = mesh->getEdgeCount();
    return createEdges(mesh->getPointCount(), mesh->getPoints(), mesh->getEdges(), 1, &edgeCount);
}

// The sizes alone say how much of `edges` is read: sizes of 3 and 2 mean 5 edges, so 10 indices.
IAuxGeometryEdges* CAuxGeometryManager::createEdges(uint32_t pointCount, const CVector3* points, const uint32_t* edges,
                                                    uint32_t groupCount, const uint32_t* groupSizes) {
    const std::span groups(groupSizes, groupCount);
    // Summed as size_t, the type of the start value, and not in the 32 bits of a single size.
    const size_t edgeCount = std::accumulate(groups.begin(), groups.end(), size_t{0});
    return shapeOrNull([&] {
        return new CAuxGeomEdges(core_.vertexBuffers(), core_.indexBuffers(), {points, pointCount},
                                 {edges, edgeCount * 2}, groups);
    });
}

// Three rings around the origin, one in each plane of two axes, together as one group. With 0
// segments there are no edges, and the result is null.
IAuxGeometryEdges* CAuxGeometryManager::createCircles(float radius, uint32_t segments) {
    CEdgeMeshBuilder builder;
    addCircle(builder, radius, segments, &CVector3::x, &CVector3::y);
    addCircle(builder, radius, segments, &CVector3::x, &CVector3::z);
    addCircle(builder, radius, segments, &CVector3::y, &CVector3::z);
    // The points are copied into buffers during the call, so the local builder may end here.
    return createEdgesFromMesh(&builder);
}

}  // namespace renderer

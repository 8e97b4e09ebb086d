/*
 * Declares the factory for shapes and edges that overlays draw. The create methods hand new
 * objects to the caller, while unitSphere lends out one that the manager keeps. Meshes pass
 * through the private helpers, which throw on failure; the edges do not need them. Core and
 * texture library are only referenced and must outlive the manager.
 */
#pragma once

#include "core/core.h"
#include "norvane/auxgeometry.h"
#include "overlay/shapegeometry.h"

#include <d3dx9.h>

namespace renderer {

class CTextureLibrary;

class CAuxGeometryManager final : public IAuxGeometryManager {
public:
    CAuxGeometryManager(Core& core, CTextureLibrary& textures) : core_(core), textures_(textures) {}

    // Shapes get from a drawing to the internal shaders through this.
    Core& core() const { return core_; }

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    IAuxGeomSphere* createSphere(float radius, uint32_t tessellation) override;
    IAuxGeomBox* createBox(const CVector3& halfExtents) override;
    IAuxGeomCapsule* createCapsule(float radius, float length, uint32_t tessellation) override;
    IAuxGeomCylinder* createCylinder(float length, float startRadius, float endRadius) override;
    IAuxGeomArrow* createArrow(float shaftLength, float shaftWidth, float headLength, float headWidth,
                               bool centered) override;
    IAuxGeomMesh* createMeshFromSimpleMesh(ISimpleMesh* mesh) override;
    IAuxGeomMesh* createMeshFromBaseMesh(IBaseMesh* mesh) override;
    IAuxGeomMesh* createMesh32(uint32_t vertexCount, const CVector3* positions, uint32_t triangleCount,
                               const uint32_t* indices, uint32_t stride) override;
    IAuxGeomMesh* createMesh16(uint32_t vertexCount, const CVector3* positions, uint32_t triangleCount,
                               const uint16_t* indices, uint32_t stride) override;
    IAuxGeomComplex* createComplex(uint32_t count, IAuxGeometry* const* parts, const CMatrix* placements) override;
    IAuxGeometryEdges* createEdgesFromMeshes(uint32_t count, IEdgeMesh* const* meshes) override;
    IAuxGeometryEdges* createEdgesFromMesh(IEdgeMesh* mesh) override;
    // `edges` holds two indices into `points` for each edge, and `groupSizes` counts edges, group
    // after group.
    IAuxGeometryEdges* createEdges(uint32_t pointCount, const CVector3* points, const uint32_t* edges,
                                   uint32_t groupCount, const uint32_t* groupSizes) override;
    IAuxGeometryEdges* createCircles(float radius, uint32_t segments) override;

    // For drawings, which need one again and again. Null when it cannot be created.
    IAuxGeometry* unitSphere();
    // For the sphere that asks for it.
    IAuxGeomMesh* createCubeTextureMesh(const ShapeGeometry& sphere, uint64_t texture);

private:
    // Runs `create` with the device and a place for the mesh, and throws std::runtime_error if
    // that fails. Defined in the source file, so it can be used only there.
    template <typename Create>
    ComPtr<ID3DXMesh> callD3DX(CreationSite site, Create&& create);
    // `groupSizes` are numbers of faces; without them all faces are of group 0.
    ComPtr<ID3DXMesh> createMesh(CreationSite site, const ShapeGeometry& geometry,
                                 std::span<const uint32_t> groupSizes = {});
    // Takes three corners a face, shared by no other face. Gives null on failure, unlike
    // createMesh, which throws.
    IAuxGeomMesh* createFlatMesh(std::span<const CVector3> corners, std::span<const uint32_t> groupSizes = {});

    Core& core_;
    CTextureLibrary& textures_;
    // Empty until the first call of unitSphere, and still empty after a failed one.
    ReleasePtr<IAuxGeometry> unitSphere_;
};

}  // namespace renderer

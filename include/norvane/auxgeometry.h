#pragma once

#include "norvane/drawing.h"
#include "norvane/mesh.h"

// Shapes to look at and to pick: for debugging, and for the handles of an editor. The manager comes from
// `IRenderer::getAuxGeometryManager`. What it creates belongs to the host; null when it cannot be created.

namespace renderer {

// Which side of their faces shapes leave out: what the device is set to, those that run clockwise, or none.
enum class CullMode : uint32_t { standard = 0, clockwise = 1, none = 2 };

struct IAuxGeometry : IGeneric {
    static constexpr uint32_t id = 0x59f08819;

    virtual void setCullMode(CullMode mode) = 0;
    virtual void draw(IDrawing* drawing, const ColorRGB& color, const CMatrix& world, bool wireframe) = 0;
    // The faces of one group of the mesh that the shape was made of.
    virtual void drawSubset(uint32_t group, IDrawing* drawing, const ColorRGB& color, const CMatrix& world,
                            bool wireframe) = 0;
    // With one light; its direction is that in the shape's own space.
    virtual void drawLit(IDrawing* drawing, const ColorRGB& ambient, const CMatrix& world, const CVector3& direction,
                         const ColorRGB& color, bool wireframe) = 0;
    virtual void getBounds(CAabb3D* bounds) = 0;
    // Whether a ray in the shape's space, of unit direction, meets a face or comes near an edge that faces it. The
    // distance may be null.
    virtual bool pick(const CRay3D& ray, bool edges, float* distance) = 0;
};

struct IAuxGeomBox : IAuxGeometry {
    static constexpr uint32_t id = 0xc7b48068;
};
struct IAuxGeomCapsule : IAuxGeometry {
    static constexpr uint32_t id = 0x094bb1c3;
};
struct IAuxGeomCylinder : IAuxGeometry {
    static constexpr uint32_t id = 0x7c21aa14;
};
struct IAuxGeomArrow : IAuxGeometry {
    static constexpr uint32_t id = 0x1340b46b;
};
struct IAuxGeomMesh : IAuxGeometry {
    static constexpr uint32_t id = 0xc3248864;
};
struct IAuxGeomSphere : IAuxGeometry {
    static constexpr uint32_t id = 0xa2f0957c;
    // The sphere with each point as far out as a cube texture of the library is bright there. Null without the texture,
    // or when it is black.
    virtual IAuxGeomMesh* createCubeTextureMesh(const uint64_t& texture) = 0;
};
struct IAuxGeomComplex : IAuxGeometry {
    static constexpr uint32_t id = 0x3a83978c;
};

// Lines between points, in groups.
struct IAuxGeometryEdges : IGeneric {
    static constexpr uint32_t id = 0x53d3840d;

    virtual void draw(IDrawing* drawing, const ColorRGB& color, const CMatrix& world) = 0;
    virtual void drawGroup(uint32_t group, IDrawing* drawing, const ColorRGB& color, const CMatrix& world) = 0;
    virtual void getBounds(CAabb3D* bounds) = 0;
    virtual bool pick(const CRay3D& ray, float* distance) = 0;
};

struct IAuxGeometryManager : IBase {
    static constexpr uint32_t id = 0xbe1aab86;

    virtual IAuxGeomSphere* createSphere(float radius, uint32_t tessellation) = 0;
    virtual IAuxGeomBox* createBox(const CVector3& halfExtents) = 0;
    // Along y. `length` is that of the straight part.
    virtual IAuxGeomCapsule* createCapsule(float radius, float length, uint32_t tessellation) = 0;
    // Along z, around the origin.
    virtual IAuxGeomCylinder* createCylinder(float length, float startRadius, float endRadius) = 0;
    // Along +z, from the origin unless `centered`.
    virtual IAuxGeomArrow* createArrow(float shaftLength, float shaftWidth, float headLength, float headWidth,
                                       bool centered) = 0;
    virtual IAuxGeomMesh* createMeshFromSimpleMesh(ISimpleMesh* mesh) = 0;
    virtual IAuxGeomMesh* createMeshFromBaseMesh(IBaseMesh* mesh) = 0;
    // `stride` is the number of bytes from one position to the next. Nobody checks that the indices name positions.
    virtual IAuxGeomMesh* createMesh32(uint32_t vertexCount, const CVector3* positions, uint32_t triangleCount,
                                       const uint32_t* indices, uint32_t stride) = 0;
    virtual IAuxGeomMesh* createMesh16(uint32_t vertexCount, const CVector3* positions, uint32_t triangleCount,
                                       const uint16_t* indices, uint32_t stride) = 0;
    // Several shapes as one, which from then on owns them. Those that are null are left out; `placements` may be null.
    virtual IAuxGeomComplex* createComplex(uint32_t count, IAuxGeometry* const* parts, const CMatrix* placements) = 0;
    virtual IAuxGeometryEdges* createEdgesFromMeshes(uint32_t count, IEdgeMesh* const* meshes) = 0;  // a group each
    virtual IAuxGeometryEdges* createEdgesFromMesh(IEdgeMesh* mesh) = 0;
    virtual IAuxGeometryEdges* createEdges(uint32_t pointCount, const CVector3* points, const uint32_t* edges,
                                           uint32_t groupCount, const uint32_t* groupSizes) = 0;
    // Three circles around the origin, in the planes of the axes.
    virtual IAuxGeometryEdges* createCircles(float radius, uint32_t segments) = 0;
};

}  // namespace renderer

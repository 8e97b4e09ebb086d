/*
 * Puts one mesh implementation behind several shape interfaces. ShapeMesh owns the mesh and does
 * the drawing and picking; CAuxGeomD3D is a thin template that forwards the calls of its interface
 * to the ShapeMesh it holds. Cull mode, group ids and bounds belong to the shape and apply to all
 * its later calls.
 */
#pragma once

#include "norvane/auxgeometry.h"
#include "overlay/drawing.h"

#include <comptr.h>
#include <d3dx9.h>

#include <vector>

namespace renderer {

// The mesh of a shape: draws and picks it.
class ShapeMesh {
public:
    explicit ShapeMesh(ComPtr<ID3DXMesh> mesh);

    void setCullMode(CullMode mode) { cullMode_ = mode; }
    void draw(CDrawing& drawing, const ColorRGB& color, const CMatrix& world, bool wireframe);
    // `group` is the attribute id of the faces, not a position in `groups_`.
    void drawSubset(uint32_t group, CDrawing& drawing, const ColorRGB& color, const CMatrix& world, bool wireframe);
    void drawLit(CDrawing& drawing, const ColorRGB& ambient, const CMatrix& world, const CVector3& direction,
                 const ColorRGB& color, bool wireframe);
    const CAabb3D& bounds() const { return bounds_; }
    // `ray` must be in the space of the mesh, as no world matrix is applied. With `edges`, only
    // edges count as hits, not the faces between them.
    bool pick(const CRay3D& ray, bool edges, float* distance);

    ID3DXMesh& mesh() { return *mesh_; }

private:
    class ScopedStates;

    void drawGroups() const;
    bool pickFaces(const CRay3D& ray, float* distance);
    bool pickEdges(const CRay3D& ray, float* distance);

    CullMode cullMode_ = CullMode::standard;
    ComPtr<ID3DXMesh> mesh_;
    // The attribute ids found after sorting, one for each range of the attribute table.
    std::vector<DWORD> groups_;
    // Computed once in the constructor, so changing the vertices through mesh() would leave it
    // stale.
    CAabb3D bounds_;
};

// A shape under its own interface.
template <typename Interface>
class CAuxGeomD3D : public Interface {
public:
    explicit CAuxGeomD3D(ComPtr<ID3DXMesh> mesh) : shape_(std::move(mesh)) {}

    // Both ids give the address of the IAuxGeometry part; other ids give null.
    void* query(uint32_t wanted) override {
        return wanted == Interface::id || wanted == IAuxGeometry::id ? static_cast<IAuxGeometry*>(this) : nullptr;
    }
    void setCullMode(CullMode mode) override { shape_.setCullMode(mode); }
    // The cast is unchecked: `drawing` must not be null and must be a CDrawing.
    void draw(IDrawing* drawing, const ColorRGB& color, const CMatrix& world, bool wireframe) override {
        shape_.draw(static_cast<CDrawing&>(*drawing), color, world, wireframe);
    }
    void drawSubset(uint32_t group, IDrawing* drawing, const ColorRGB& color, const CMatrix& world,
                    bool wireframe) override {
        shape_.drawSubset(group, static_cast<CDrawing&>(*drawing), color, world, wireframe);
    }
    void drawLit(IDrawing* drawing, const ColorRGB& ambient, const CMatrix& world, const CVector3& direction,
                 const ColorRGB& color, bool wireframe) override {
        shape_.drawLit(static_cast<CDrawing&>(*drawing), ambient, world, direction, color, wireframe);
    }
    void getBounds(CAabb3D* bounds) override { *bounds = shape_.bounds(); }
    bool pick(const CRay3D& ray, bool edges, float* distance) override { return shape_.pick(ray, edges, distance); }

protected:
    // Protected so that a shape with further methods can reach the mesh.
    ShapeMesh shape_;
};

}  // namespace renderer

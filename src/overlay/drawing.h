/*
 * Declares a drawing that is tied to one camera and draws in single colours. Its view is fixed
 * when it is constructed, and the shapes it draws share that view. It also lends its device,
 * matrices and colour set-up, so that a shape which is handed the drawing can draw itself with
 * them.
 */
#pragma once

#include "norvane/drawing.h"

#include <d3d9.h>

#include <vector>

namespace renderer {

class CAuxGeometryManager;
struct ICamera;

class CDrawing final : public IDrawing {
public:
    CDrawing(CAuxGeometryManager& shapes, ICamera& camera);

    // Shaders for positions in the space of `world`, drawn in one colour.
    void useColor(const CMatrix& world, const ColorRGB& color);
    CMatrix4 projectionOf(const CMatrix& world) const;

    // This and the next are lent without a new reference.
    IDirect3DDevice9& device() const { return device_; }
    const CAuxGeometryManager& shapes() const { return shapes_; }

    // Answers to its own interface alone and gives null for other numbers.
    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    IRenderer* getRenderer() override;
    // Points into this object, so it is valid only as long as the drawing is.
    const CViewFrustum* getViewFrustum() override { return &viewFrustum_; }
    void drawPoint(const CVector3& point, const ColorRGB& color, DepthMode depth) override;
    void drawPoints(const CVector3* points, uint32_t count, const ColorRGB& color, DepthMode depth) override;
    void drawLine(const CVector3& start, const CVector3& end, const ColorRGB& color, DepthMode depth) override;
    void drawLines(const CVector3* points, uint32_t lineCount, const ColorRGB& color, DepthMode depth) override;
    void drawLineStrip(const CVector3* points, uint32_t lineCount, const ColorRGB& color, DepthMode depth) override;
    void drawLineFan(const CVector3* points, uint32_t lineCount, const ColorRGB& color, DepthMode depth) override;
    void drawSphere(const Sphere& sphere, const ColorRGB& color, DepthMode depth) override;
    void drawObbCorners(const CObb3D& box, const ColorRGB& color, float fraction, DepthMode depth) override;
    void drawTriangle(const CVector3& a, const CVector3& b, const CVector3& c, const ColorRGB& color, bool wireframe,
                      DepthMode depth) override;
    void drawTriangles(const CVector3* points, uint32_t count, const ColorRGB& color, bool wireframe,
                       DepthMode depth) override;

private:
    void drawPrimitives(D3DPRIMITIVETYPE type, const CVector3* points, uint32_t count, const ColorRGB& color,
                        DepthMode depth, bool wireframe = false);

    // The manager and the device are held by reference and have to outlive the drawing.
    CAuxGeometryManager& shapes_;
    IDirect3DDevice9& device_;
    // World to clip space, taken from the camera in the constructor and not changed afterwards.
    CMatrix4 viewProjection_;
    CViewFrustum viewFrustum_;
    // Scratch space of drawLineFan, kept so that repeated fans can reuse the memory.
    std::vector<CVector3> fan_;
};

}  // namespace renderer
